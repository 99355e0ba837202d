// Whole H.264 sessions through firmware and model, with ffmpeg as their judge.

#include "encoder/target/test/firmware.h"
#include "encoder/test/judge.h"
#include "encoder/test/recording.h"

#include <gtest/gtest.h>

namespace {

using chip::SessionSettings;
using chip::video_of;

// Encodes short sessions with one feature or a mix of them switched on, and checks that the
// streams decode and have the expected shape. Most of them are rows of a table: a row changes the
// common settings, directly or through the hooks that edit the INIT and ENCODE commands, and one
// parameterised test judges them alike. The tests after it compare sizes or pictures between
// sessions. A test that runs several sessions in turn stops each before it starts the next.
class H264Streams : public EncoderFirmware {
  protected:
    /// The bytes of a whole session.
    std::size_t bytesOf(const SessionSettings& settings, unsigned pictures) {
        // EXPECT is used because ASSERT can't return from a function that has a result. After a
        // failure the size is still returned, and the caller's comparison goes on with it.
        Recording recording(system, settings);
        EXPECT_TRUE(recording.record(pictures));
        EXPECT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
        return recording.stream().size();
    }
};

// One row of the table. The change is a plain function pointer, so a lambda given here can't
// capture anything.
struct StreamCase {
    const char* name;
    void (*change)(SessionSettings&);
    // The slices expected in each frame, counted over all its runs. It doesn't set anything, so a
    // row that changes the slices has to state the outcome here too.
    std::size_t slices = 1;
};

// GoogleTest finds this by the argument's type and prints the name, where it would otherwise dump
// the bytes of the struct.
void PrintTo(const StreamCase& test, std::ostream* out) { *out << test.name; }

// The mode is a template argument so that the inner lambda can use it without a capture and the
// function still fits StreamCase::change.
template <std::uint32_t mode>
void lowerStaticAreas(SessionSettings& settings) {
    settings.rate_control = MIREL_RC_ON;
    settings.adjust_init = [](uCMirelCmd& init) {
        video_of(init).rc.bEnableQPMod = 1;
        video_of(init).rc.eStaticAreasLowQpSel = mode;
    };
}

// Fills the six 4x4 lists with values that differ by list and place: list 0 holds 10 to 25, list 5
// holds 15 to 30. Lists or entries that were mixed up would so give another picture.
void scaleAndOffset(uCMirelCmd& init) {
    H264_SEQUENCE_HEADER_PARAMS& sps = init.avcInit.sps;
    sps.seq_scaling_matrix_present_flag = 1;
    for (unsigned list = 0; list < 6; ++list) {
        sps.seq_scaling_list_present_flag[list] = 1;
        for (unsigned i = 0; i < 16; ++i)
            sps.ScalingList4x4[list][i] = static_cast<std::int16_t>(10 + list + i);
    }
    // The two chroma planes get different offsets, so that an exchange of them shows.
    init.avcInit.pps.chroma_qp_index_offset[0] = -4;
    init.avcInit.pps.second_chroma_qp_index_offset[0] = 3;
    init.avcInit.pps.transform_8x8_mode_flag = 1;
    // This starts the slices' QPs from 24 instead of 26: a slice of QP 28 has to code a delta of
    // 4.
    init.avcInit.pps.pic_init_qp_minus26 = -2;
}

/// Nothing of this is in a stream of the Main profile.
void askForMoreThanMainProfile(uCMirelCmd& init) {
    // The full set of tools is asked for first, and the profile is lowered afterwards, so the
    // command contradicts itself on purpose.
    scaleAndOffset(init);
    init.avcInit.sps.profile_idc = 77;
    // Zero would mean monochrome, which the Main profile can't signal either.
    init.avcInit.sps.chroma_format_idc = 0;
    video_of(init).mode_8x8_transform = 1;
}

/// Most lists are what the default or the list before says.
void codeTwoScalingLists(uCMirelCmd& init) {
    scaleAndOffset(init);
    H264_SEQUENCE_HEADER_PARAMS& sps = init.avcInit.sps;
    // Lists 1 and 4 remain. By the standard's rules for a sequence, lists 0 and 3 become the
    // default ones, and 2 and 5 repeat 1 and 4. The values of the absent lists stay in the
    // command, so using them in spite of the flags would disagree with the stream.
    for (const unsigned list : {0, 2, 3, 5})
        sps.seq_scaling_list_present_flag[list] = 0;
    init.avcInit.pps.pic_scaling_matrix_present_flag = 1;
}

/// The host may leave the table of ids empty, or name the set at some place of it.
template <std::uint32_t place>
void useAnotherPictureSet(SessionSettings& settings) {
    // The set's id is 3, but its offsets lie at the given place. With place 2 the table says
    // pps_ids[2] = 3, so the offsets must be looked up at 2 and not at 3. With place 0 the table
    // is left as it is.
    settings.adjust_init = [](uCMirelCmd& init) {
        H264_PICTURE_HEADER_PARAMS& pps = init.avcInit.pps;
        pps.pic_parameter_set_id = 3;
        pps.chroma_qp_index_offset[place] = -8;
        pps.second_chroma_qp_index_offset[place] = 5;
        if (place != 0) video_of(init).pps_ids[place] = 3;
    };
    // The slice must name the same id, since a decoder finds the picture set by it.
    settings.adjust_encode = [](uCMirelCmd& it) { it.avcEncode.slice.pic_parameter_set_id = 3; };
}

// clang-format off
const StreamCase kStreamCases[] = {
    {"Cabac", [](auto&) {}},
    {"CabacWithOtherTables", [](auto& s) {
        s.adjust_encode = [](uCMirelCmd& it) { it.avcEncode.slice.cabac_init_idc = 1; }; }},
    {"Cavlc", [](auto& s) { s.cabac = false, s.qp = 16; }},
    {"HostsReferences", [](auto& s) { s.rate_control = MIREL_RC_OFF; }},
    {"HostsBFrames", [](auto& s) {
        s.rate_control = MIREL_RC_OFF, s.b_frames = 2, s.references = 2, s.search = true; }},
    {"RateControl", [](auto& s) { s.rate_control = MIREL_RC_ON; }},
    {"OneBFrame", [](auto& s) { s.b_frames = 1, s.cabac = false; }},
    {"TwoBFrames", [](auto& s) { s.b_frames = 2, s.rate_control = MIREL_RC_ON; }},
    {"ThreeBFrames", [](auto& s) { s.b_frames = 3; }},
    {"TwoReferences", [](auto& s) { s.references = 2; }},
    {"Search", [](auto& s) { s.search = true, s.b_frames = 1, s.rate_control = MIREL_RC_ON; }},
    {"NoOverlap", [](auto& s) { s.overlap = false; }},
    {"LookAhead", [](auto& s) { s.look_ahead = 3, s.rate_control = MIREL_RC_ON; }},
    {"LookAheadWithBFrames", [](auto& s) {
        s.look_ahead = 4, s.b_frames = 2, s.rate_control = MIREL_RC_ON; }},
    {"StaticAreas", lowerStaticAreas<1>},
    {"StaticAreasByTask", lowerStaticAreas<2>},
    {"ThreeSlices", [](auto& s) { s.slices = 3; }, 3},
    {"PreparedHeaders", [](auto& s) {
        s.slices = 3, s.cabac = false, s.qp = 38, s.idr_period = 2;
        s.adjust_init = [](uCMirelCmd& init) {
            video_of(init).rc.usageMode = 1;
            // Their zeros look like a start code's.
            init.avcInit.sps.log2_max_frame_num_minus4 = 12;
            // Twelve makes both fields 16 bits wide, the most that the standard allows. A frame
            // number of 1 is then fifteen zeros and a one, which calls for emulation prevention
            // bytes in the slice headers.
            init.avcInit.sps.log2_max_pic_order_cnt_lsb_minus4 = 12; }; }, 3},
    {"SlicesWithinRows", [](auto& s) {
        // The picture has 11 by 9 macroblocks. Its 99 macroblocks make 24 slices of four and a
        // last one of three, and many of them start in the middle of a row.
        s.adjust_encode = [](uCMirelCmd& it) { it.avcEncode.slice.macroblocksPerSlice = 4; }; }, 25},
    {"NoFilter", [](auto& s) { s.deblocking = false; }},
    {"AnotherFilterWithinSlices", [](auto& s) {
        s.qp = 38, s.slices = 3, s.b_frames = 1;
        s.adjust_encode = [](uCMirelCmd& it) {
            // Two means that edges between slices stay unfiltered while those within are filtered,
            // which differs from the usual filter only because there are several slices.
            it.avcEncode.slice.disable_deblocking_filter_idc = 2;
            it.avcEncode.slice.slice_alpha_c0_offset_div2 = 3;
            it.avcEncode.slice.slice_beta_offset_div2 = -2; }; }, 3},
    {"Weights", [](auto& s) {
        s.b_frames = 1, s.references = 2;
        s.adjust_init = [](uCMirelCmd& init) {
            init.avcInit.pps.weighted_pred_flag = init.avcInit.pps.weighted_bipred_idc = 1; };
        s.adjust_encode = [](uCMirelCmd& it) {
            MIREL_PRED_WEIGHT_TABLE& wp = it.avcEncode.slice.wp;
            // The denominators make 32 the neutral weight for luma and 16 the one for chroma.
            wp.luma_log2_weight_denom = 5, wp.chroma_log2_weight_denom = 4;
            for (int i = 0; i < 2; ++i) { // the second's are given, but not coded
                wp.luma_weight_l0_flag[i] = wp.chroma_weight_l0_flag[i] = i == 0;
                // A luma sample of 100 is predicted as (100 * 30 + 16 >> 5) + 7 = 101.
                wp.LumaWeightL0[i] = 30, wp.luma_offset_l0[i] = 7;
                for (int k = 0; k < 2; ++k) wp.ChromaWeightL0[i][k] = 17, wp.ChromaOffsetL0[i][k] = -8 + k; } }; }},
    {"WeightsWithSevenBits", [](auto& s) {
        s.adjust_init = [](uCMirelCmd& init) { init.avcInit.pps.weighted_pred_flag = 1; };
        s.adjust_encode = [](uCMirelCmd& it) {
            MIREL_PRED_WEIGHT_TABLE& wp = it.avcEncode.slice.wp;
            // Where no weight is coded the standard infers 1 << 7 = 128, one more than the largest
            // weight that can be coded.
            wp.luma_log2_weight_denom = wp.chroma_log2_weight_denom = 7; }; }},
    {"Cropping", [](auto& s) { s.width = 170, s.height = 130; }},
    {"ScalingListsAndOffsets", [](auto& s) { s.adjust_init = scaleAndOffset; }},
    {"OffsetsOfASetWithoutAPlace", useAnotherPictureSet<0>},
    {"OffsetsOfTheThirdSet", useAnotherPictureSet<2>},
    {"TwoScalingLists", [](auto& s) { s.adjust_init = codeTwoScalingLists; }},
    {"MainProfile", [](auto& s) { s.adjust_init = askForMoreThanMainProfile; }},
    {"NoMcpuMode", [](auto& s) { s.no_mcpu_mode = true, s.slices = 3; }, 3},
    {"NoMcpuModeWithSearch", [](auto& s) { s.no_mcpu_mode = s.search = true; }},
    {"NoController", [](auto& s) { s.mcpu_controller = false, s.b_frames = 1; }},
    {"NeitherOfThem", [](auto& s) { s.no_mcpu_mode = true, s.mcpu_controller = false; }},
    {"TwoRunsWithSearch", [](auto& s) {
        // 288 lines are 18 rows of macroblocks, which are coded in two runs. A run starts a slice
        // of its own, hence two slices although the settings don't ask for more.
        s.height = 288, s.context_rows = 8, s.search = true, s.b_frames = 1; }, 2},
    {"TwoRunsWithoutController", [](auto& s) {
        s.height = 288, s.context_rows = 8, s.mcpu_controller = s.cabac = false; }, 2},
    {"ThreeRunsOfTwoSlices", [](auto& s) {
        // The 26 rows take three runs, and the boundary between the two slices asked for falls
        // inside a run. That makes four slices, not three times two.
        s.width = 192, s.height = 416, s.context_rows = 8, s.slices = 2;
        s.rate_control = MIREL_RC_ON; }, 4},
};
// clang-format on

class H264Stream : public H264Streams, public testing::WithParamInterface<StreamCase> {};

TEST_P(H264Stream, IsRight) {
    // With an IDR period of 13 this leads past the second IDR picture, so its P and B frames are
    // tested too.
    constexpr unsigned pictures = 19;
    SessionSettings settings{.width = 176, .height = 144, .bitrate = 600'000, .idr_period = 13};
    // The row comes last, so it can override the common size, bitrate and period.
    GetParam().change(settings);
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(pictures));

    // Rate control picks the QPs itself, so the highest one is gathered from the frames and handed
    // to the check of the stream.
    int highestQp = 0;
    unsigned run = 0, longestRun = 0;
    const unsigned macroblocks = settings.columns() * settings.rows();
    for (const Recording::Frame& frame : recording.frames()) {
        EXPECT_EQ(frame.slices.size(), GetParam().slices) << frame.number;
        const CODED_DATA_COUNTERS& counted = frame.counters;
        EXPECT_EQ(counted.ui16_I_MbCnt + counted.ui16_Inter_MbCnt, macroblocks) << frame.number;
        // The counters are sums over macroblocks, and the division gives their mean, rounded down.
        // At QP 28 the sum is 99 * 28 = 2772. One macroblock that is a step too low already gives
        // 27, while one that is a step too high isn't noticed.
        const int qp = (counted.ui32_QpyInter + counted.ui32_QpyIntra) / macroblocks;
        highestQp = std::max(highestQp, qp);
        if (settings.rate_control != MIREL_RC_ON) {
            EXPECT_EQ(qp, settings.qp) << frame.number;
        }
        // Any other frame type ends the run. The longest run is compared, because groups may be
        // cut short by an IDR picture or the end.
        run = frame.type == FRAME_TYPE_B ? run + 1 : 0;
        longestRun = std::max(longestRun, run);
    }
    EXPECT_EQ(longestRun, settings.b_frames);
    recording.expectRight(highestQp);
}

INSTANTIATE_TEST_SUITE_P(, H264Stream, testing::ValuesIn(kStreamCases));

TEST_F(H264Streams, APictureThatComesAgainIsTakenFromTheSecondReference) {
    std::size_t bytes[2];
    // The first session can refer to the previous picture only, the second also to the one before
    // it.
    for (const unsigned references : {1, 2}) {
        Recording recording(system, {.width = 176, .height = 144, .references = references});
        // Even and odd pictures alternate between two images, so each picture equals the one two
        // before it and not its neighbour.
        recording.clip = [](unsigned n) {
            return chip::numbered_picture(176, 144, n % 2 * 9, n % 2);
        };
        ASSERT_TRUE(recording.record(8));
        recording.expectRight();
        // The last picture is number 7, which repeats number 5. With two references nearly nothing
        // is left to code.
        bytes[references - 1] = recording.frames().back().bytes;
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
    EXPECT_LT(10 * bytes[1], bytes[0]);
}

TEST_F(H264Streams, PcmIntraFramesEqualTheirSource) {
    for (const bool cabac : {false, true}) {
        Recording recording(system, {.width = 64,
                                     .height = 48,
                                     .idr_period = 2,
                                     .cabac = cabac,
                                     .adjust_init = [](uCMirelCmd& init) {
                                         video_of(init).enable_IPCM_in_IntraSlice = 1;
                                     }});
        ASSERT_TRUE(recording.record(4));
        recording.expectRight();
        // Pictures 0 and 2 are intra frames and must come back bit for bit. The P frames between
        // them must differ, which shows that the lossless coding is confined to intra frames.
        for (const unsigned number : {0, 1, 2, 3})
            EXPECT_EQ(recording.reconstructions[number] == recording.sources[number],
                      number % 2 == 0);
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

// The default picture is 22 macroblocks wide and 18 rows high. The last run takes the two rows
// left over instead of leaving them to a third.
TEST_F(H264Streams, AContextHeightOf8CutsEighteenRowsInto8And10) {
    Recording recording(system, {.context_rows = 8});
    ASSERT_TRUE(recording.record(2));
    recording.expectRight();
    std::vector<std::int64_t> firstRows;
    // Parameter sets have no such field and are passed over. Macroblock 176 starts row 176 / 22 =
    // 8.
    for (const judge::Unit& unit : judge::trace(judge::Codec::H264, recording.stream()))
        if (unit.has("first_mb_in_slice"))
            firstRows.push_back(unit.value("first_mb_in_slice") / 22);
    EXPECT_EQ(firstRows, (std::vector<std::int64_t>{0, 8, 0, 8}));
}

TEST_F(H264Streams, BytesFallAsTheQpRises) {
    // Any real size passes the first comparison, and half the maximum is far from overflowing.
    std::size_t before = SIZE_MAX / 2;
    // Twelve steps of QP make the quantiser four times as coarse, so asking for less than half the
    // bytes leaves ample room.
    for (const int qp : {16, 28, 40}) {
        const std::size_t bytes = bytesOf({.width = 176, .height = 144, .qp = qp}, 10);
        EXPECT_LT(2 * bytes, before) << qp;
        before = bytes;
    }
}

class H264Rate : public H264Streams, public testing::WithParamInterface<std::tuple<int, bool>> {};

// A session at a fixed QP gives a bitrate that is known to suit these pictures. Rate control then
// gets that bitrate as its target and must meet it.
TEST_P(H264Rate, IsThatOfAFixedQpAfterTenSeconds) {
    const auto [qp, useCavlcBits] = GetParam();
    constexpr unsigned seconds = 10, steadySeconds = 2;
    SessionSettings settings{.width = 176, .height = 144, .qp = qp, .idr_period = 60};
    const std::size_t steady = bytesOf(settings, steadySeconds * settings.frame_rate);

    settings.rate_control = MIREL_RC_ON;
    // The settings are used again, so the old QP must not give the answer away: 30 is six steps
    // from both 24 and 36.
    settings.qp = 30;
    // Bytes over two seconds become bits per second: 150,000 bytes make 600,000.
    settings.bitrate = static_cast<std::uint32_t>(8 * steady / steadySeconds);
    settings.adjust_init = [use = useCavlcBits](uCMirelCmd& init) {
        video_of(init).rc.bUseCAVLCBits = use;
    };
    const double rate = 8.0 * bytesOf(settings, seconds * settings.frame_rate) / seconds;
    // The mean covers the whole ten seconds, so what is spent while the control settles counts as
    // well.
    EXPECT_NEAR(rate / settings.bitrate, 1, 0.1) << settings.bitrate;
}

INSTANTIATE_TEST_SUITE_P(, H264Rate, testing::Combine(testing::Values(24, 36), testing::Bool()));

} // namespace
