// Whole H.265 sessions through firmware and model, with ffmpeg as their judge.

#include "encoder/registers.h"
#include "encoder/target/test/firmware.h"
#include "encoder/test/judge.h"

#include <gtest/gtest.h>

namespace {

using chip::SessionSettings;
using chip::video_of;

// Each row of a table changes one 176x144 base session. IsRight records 19 pictures of it and
// holds the firmware's reports, its writes to the QP register and the stream's headers against the
// settings. What SessionSettings has no member for goes in by two hooks: adjust_init edits the
// INIT command, adjust_encode the command of a picture. The change comes before the Recording is
// made, and the register watch before the first picture, so that no write is missed. Three tests
// of their own follow, for slice filters, header extensions and the coding order of a pyramid.
struct HevcCase {
    const char* name;
    // A plain function pointer: it takes lambdas without captures and instances of the templates
    // below alike, so whatever a case needs to know must be in its code or its template argument.
    void (*change)(SessionSettings&);
    // How many slices each frame must report, dependent segments counted too. It is what comes
    // out, not what was asked for: NoController sets three slices and still expects the one of
    // this default.
    std::size_t segments = 1;
};

// GoogleTest finds this by the argument's type and shows the name beside the test's number;
// without it the report would have the bytes of the struct.
void PrintTo(const HevcCase& test, std::ostream* out) { *out << test.name; }

// The mode is a template argument because HevcCase::change passes nothing but the settings.
template <std::uint32_t mode>
void modulateQp(SessionSettings& settings) {
    settings.rate_control = MIREL_RC_ON;
    settings.adjust_init = [](uCMirelCmd& init) {
        MIREL_FW_RC_PARAMS& rc = video_of(init).rc;
        // The 1 runs through the whole chain, so all five switches go on together, and the two
        // cases that use this differ in eStaticAreasLowQpSel alone.
        rc.bEnableQPMod = rc.bFlatAreaLowQpEn = rc.vQPMod = rc.lvQPMod = rc.deRQPMod = 1;
        rc.eStaticAreasLowQpSel = mode;
    };
}

// It takes the place of an adjust_init set before, as there is one such hook. It leaves `search`
// as it is, so the range can be tried without that.
template <std::uint16_t range>
void searchInRange(SessionSettings& settings) {
    settings.adjust_init = [](uCMirelCmd& init) { video_of(init).search_range = range; };
}

/// The pipe knows only the chroma offsets of these, and no decoder of the Main profile any.
void askForRangeExtension(uCMirelCmd& init) {
    HEVC_PICTURE_HEADER_PARAMS& pps = init.hevcInit.pps;
    // In H.265 the second flag is read only after the first is set, so one without the other would
    // ask for nothing.
    pps.pps_extension_flag = pps.pps_range_extension_flag = 1;
    // The PPS carries the larger block size only when transform skip is enabled, hence both.
    pps.transform_skip_enabled_flag = pps.log2_max_transform_skip_block_size_minus2 = 1;
    pps.cross_component_prediction_enabled_flag = pps.chroma_qp_offset_list_enabled_flag = 1;
}

// With three B frames this makes the middle one come before its neighbours: 0 4 2 1 3 where it
// would be 0 4 1 2 3. The last test of this namespace shows both orders.
void makePyramid(uCMirelCmd& init) { video_of(init).RpsOption = 0; }

// clang-format off
const HevcCase kHevcCases[] = {
    {"FixedQp", [](auto&) {}},
    {"HostsReferences", [](auto& s) { s.rate_control = MIREL_RC_OFF, s.qp = 16; }},
    {"HostsBFrames", [](auto& s) {
        s.rate_control = MIREL_RC_OFF, s.b_frames = 2, s.references = 2, s.search = true; }},
    {"RateControl", [](auto& s) { s.rate_control = MIREL_RC_ON; }},
    {"OneBFrame", [](auto& s) { s.b_frames = 1; }},
    {"TwoBFrames", [](auto& s) { s.b_frames = 2, s.rate_control = MIREL_RC_ON; }},
    {"ThreeBFrames", [](auto& s) { s.b_frames = 3; }},
    {"Pyramid", [](auto& s) {
        s.b_frames = 3, s.rate_control = MIREL_RC_ON, s.adjust_init = makePyramid; }},
    {"PyramidWithSearch", [](auto& s) { s.b_frames = 3, s.search = true, s.adjust_init = makePyramid; }},
    {"TemporalLayers", [](auto& s) { s.temporal_layers = 2, s.rate_control = MIREL_RC_ON; }},
    {"TemporalLayersOfBFrames", [](auto& s) { s.temporal_layers = 2, s.b_frames = 1; }},
    {"LongTermReferences", [](auto& s) { s.long_term_period = 4, s.references = 2; }},
    {"ThreeReferencesAndBFrames", [](auto& s) { s.references = 3, s.b_frames = 1; }},
    {"FourReferences", [](auto& s) { s.references = 4, searchInRange<6>(s); }},
    {"OnePictureInTwoSlots", searchInRange<4>},
    {"OpenGroups", [](auto& s) {
        s.b_frames = 2, s.adjust_init = [](uCMirelCmd& init) { video_of(init).bFrameTypeOption = 0; }; }},
    {"IntraOnly", [](auto& s) { s.idr_period = 1; }},
    {"Search", [](auto& s) { s.search = true, s.b_frames = 1, s.rate_control = MIREL_RC_ON; }},
    {"GlobalMotion", [](auto& s) {
        s.search = true;
        s.adjust_init = [](uCMirelCmd& init) {
            // The session enables global motion once, in INIT, and each picture then asks for it
            // in its own command, so this case needs both hooks.
            video_of(init).bGlobalMotionEn = 1, video_of(init).search_range = 7; };
        s.adjust_encode = [](uCMirelCmd& it) { it.hevcEncode.picture.bGlobalMotion = 1; }; }},
    {"NoOverlap", [](auto& s) { s.overlap = false; }},
    {"LookAhead", [](auto& s) { s.look_ahead = 3, s.rate_control = MIREL_RC_ON; }},
    {"LookAheadWithBFrames", [](auto& s) {
        s.look_ahead = 4, s.b_frames = 2, s.rate_control = MIREL_RC_ON; }},
    {"QpModulation", modulateQp<1>},
    {"StaticAreasByTask", modulateQp<2>},
    {"ThreeSlices", [](auto& s) { s.slices = 3; }, 3},
    {"DependentSegments", [](auto& s) { s.segment_rows = 2; }, 3},
    {"SegmentsWithinSlices", [](auto& s) { s.slices = 2, s.segment_rows = 2; }, 4},
    {"SegmentsOfSoManyBlocks", [](auto& s) {
        // A segment ends after 12 blocks. Three are expected, so the base picture must have 25 to
        // 36 blocks; another picture size in IsRight may need another count here.
        s.adjust_encode = [](uCMirelCmd& it) { it.hevcEncode.slice.sliceInsertionCtuNum = 12; }; }, 3},
    {"Cropping", [](auto& s) { s.width = 200, s.height = 120; }},
    {"SecondPpsWithOwnWeights", [](auto& s) {
        s.own_scaling = true, s.qp = 22;
        s.adjust_encode = [](uCMirelCmd& it) { it.hevcEncode.picture.scalingWeightMode = 0; }; }},
    {"SecondPpsWithOffsetsThatWereNeverSet", [](auto& s) {
        s.own_scaling = true;
        s.adjust_init = [](uCMirelCmd& init) {
            HEVC_PICTURE_HEADER_PARAMS& pps = init.hevcInit.pps;
            // Element 1 belongs to the second PPS; the first one's offsets, in element 0, stay as
            // they were. The cast is there because the offsets are signed.
            pps.pps_cb_qp_offset[1] = pps.pps_cr_qp_offset[1] =
                static_cast<std::int32_t>(NOT_GIVEN); }; }},
    {"IntraOnlyWithTwoPpsInTurn", [](auto& s) {
        s.own_scaling = true, s.idr_period = 1, s.qp = 22;
        s.adjust_encode = [](uCMirelCmd& it) {
            // Even pictures take PPS 0 and odd ones PPS 1. With an IDR period of 1 none of them
            // refers to a picture that was coded with the other PPS.
            it.hevcEncode.slice.slice_pic_parameter_set_id =
                it.hevcEncode.picture.sFrameInfo.frameNumber % 2; }; }},
    {"FastPathWithTwoPpsInTurn", [](auto& s) {
        s.own_scaling = true, s.qp = 22;
        s.adjust_encode = [](uCMirelCmd& it) {
            it.hevcEncode.picture.bAllowPipe4PFrame = 1;
            // The same turns as above, but with the base session's IDR period of 13, so that
            // pictures refer to ones coded with the other PPS.
            it.hevcEncode.slice.slice_pic_parameter_set_id =
                it.hevcEncode.picture.sFrameInfo.frameNumber % 2; }; }},
    {"DefaultScalingLists", [](auto& s) {
        // The case switches scaling on and supplies no lists, for which H.265 has default ones.
        s.adjust_init = [](uCMirelCmd& init) { init.hevcInit.sps.scaling_list_enabled_flag = 1; };
        s.adjust_encode = [](uCMirelCmd& it) { it.hevcEncode.picture.scalingWeightMode = 1; }; }},
    {"OffsetsAndTools", [](auto& s) {
        s.adjust_init = [](uCMirelCmd& init) {
            HEVC_PICTURE_HEADER_PARAMS& pps = init.hevcInit.pps;
            // An init_qp_minus26 of -2 makes 24 the QP from which the slices count their own
            // difference.
            pps.pps_cb_qp_offset[0] = -4, pps.pps_cr_qp_offset[0] = 3, pps.init_qp_minus26 = -2;
            pps.cabac_init_present_flag = pps.transform_skip_enabled_flag = 1;
            // Without this flag a slice header has no room for the slice_cb_qp_offset below. The
            // two offsets add up: -4 of the PPS and 6 of the slice give 2 for Cb, within the -12
            // to 12 that H.265 allows.
            pps.pps_slice_chroma_qp_offsets_present_flag = 1;
            init.hevcInit.sps.sample_adaptive_offset_enabled_flag = 1;
            init.hevcInit.sps.amp_enabled_flag = 1; };
        s.adjust_encode = [](uCMirelCmd& it) {
            // Both flags depend on INIT: cabac_init_flag is coded only with
            // cabac_init_present_flag, slice_sao_luma_flag only with
            // sample_adaptive_offset_enabled_flag.
            it.hevcEncode.slice.cabac_init_flag = it.hevcEncode.slice.slice_sao_luma_flag = 1;
            it.hevcEncode.slice.slice_cb_qp_offset = 6; }; }},
    {"FieldsThatTheHeadersLeaveOut", [](auto& s) {
        s.deblocking = false, s.weighted_prediction = true;
        s.adjust_encode = [](uCMirelCmd& it) {
            HEVC_SLICE_HEADER_PARAMS& slice = it.hevcEncode.slice;
            // The commands fill in these fields although the case's INIT enables neither SAO nor
            // cabac_init_flag. A header that wrote them all the same would shift whatever follows,
            // and a decoder would misread the slice.
            slice.cabac_init_flag = slice.slice_sao_luma_flag = slice.slice_sao_chroma_flag = 1;
            slice.slice_deblocking_filter_disabled_flag = 0;
            it.hevcEncode.picture.scalingWeightMode = 2;
            // The luma denominator is 2^5 = 32, the chroma one 2^(5+1) = 64. So the weights in the
            // next line are 30/32 for luma and 65/64 for Cr, just off 1 on either side.
            slice.wp.luma_log2_weight_denom = 5, slice.wp.delta_chroma_log2_weight_denom = 1;
            slice.wp.LumaWeightL0[0] = 30, slice.wp.ChromaWeightL0[0][1] = 65; }; }},
    {"RangeExtension", [](auto& s) {
        s.adjust_init = [](uCMirelCmd& init) {
            askForRangeExtension(init);
            // VPS and SPS each have a copy of the profile, and the two have to agree. 4 is the
            // range extensions' profile_idc, and flag 4 says the same among the compatibility
            // flags. The loop goes over pointers, as a list of the structures themselves would
            // change copies.
            for (auto* const it : {&init.hevcInit.vps.PTL, &init.hevcInit.sps.PTL})
                it->general_profile_idc = 4, it->general_profile_compatibility_flag[4] = 1; }; }},
    {"RangeExtensionInTheMainProfile", [](auto& s) { s.adjust_init = askForRangeExtension; }},
    {"WeightsWithSevenBits", [](auto& s) {
        s.weighted_prediction = true, s.b_frames = 1, s.rate_control = MIREL_RC_OFF;
        // With a denominator of 2^7 a weight of 1 is written as 128, which no longer fits a signed
        // byte.
        s.adjust_encode = [](uCMirelCmd& it) { it.hevcEncode.slice.wp.luma_log2_weight_denom = 7; }; }},
    {"NoMcpuMode", [](auto& s) { s.no_mcpu_mode = true, s.slices = 3; }, 3},
    {"NoController", [](auto& s) { s.mcpu_controller = false, s.b_frames = 1, s.slices = 3; }},
    {"NeitherOfThem", [](auto& s) { s.no_mcpu_mode = true, s.mcpu_controller = false; }},
    {"TwoRunsWithSearch", [](auto& s) {
        s.height = 288, s.context_rows = 8, s.search = s.weighted_prediction = true, s.b_frames = 1; }, 2},
    {"ARunThatBeginsASlice", [](auto& s) { s.width = 64, s.height = 288, s.context_rows = 9; }, 2},
    {"ThreeRunsOfTwoSlices", [](auto& s) {
        // Two slices and three runs give four segments: one at the top, one at the second slice,
        // and one at each of the two later runs, which begin inside a slice.
        s.width = 96, s.height = 416, s.context_rows = 8, s.slices = 2;
        s.rate_control = MIREL_RC_ON; }, 4},
};
// clang-format on

class HevcStream : public EncoderFirmware, public testing::WithParamInterface<HevcCase> {};

TEST_P(HevcStream, IsRight) {
    SessionSettings settings{.codec = MIREL_CODEC_HEVC,
                             .width = 176,
                             .height = 144,
                             .bitrate = 600'000,
                             .idr_period = 13};
    // The change comes last and may replace any of the base values, size and IDR period included.
    // The checks below therefore read the settings and not the numbers above.
    GetParam().change(settings);
    int highestQp = 0;
    // The model calls this for register writes while it records; the lambda refers to highestQp,
    // which has to outlive the recording.
    system.board.hardware().watch([&](std::uint32_t address, std::uint32_t value) {
        if (address == encoder_reg::hevc::qp) highestQp = std::max<int>(highestQp, value);
    });
    Recording recording(system, settings);
    // 19 pictures reach beyond the IDR period of 13, so the base session has a second IDR picture,
    // number 13, with five more after it.
    ASSERT_TRUE(recording.record(19)) << system.log;

    unsigned run = 0, longestRun = 0;
    for (const Recording::Frame& frame : recording.frames()) {
        EXPECT_EQ(frame.slices.size(), GetParam().segments) << frame.number;
        // Firmware counts in macroblocks of 16x16, and a block of the settings' grid has four of
        // them. Intra and inter together must cover the whole picture, also where cropping hides
        // some of it.
        EXPECT_EQ(frame.counters.ui16_I_MbCnt + frame.counters.ui16_Inter_MbCnt,
                  4 * settings.columns() * settings.rows());
        // Counts B frames in a row, in the order of the recording: P B B P B B gives 0 1 2 0 1 2,
        // so the longest run is 2, which must be b_frames.
        run = frame.type == FRAME_TYPE_B || frame.type == FRAME_TYPE_B_NON_REFERENCE ? run + 1 : 0;
        longestRun = std::max(longestRun, run);
    }
    EXPECT_EQ(longestRun, settings.b_frames);
    // Rate control chooses QPs of its own; in the other modes none may go beyond the QP that was
    // set.
    if (settings.rate_control != MIREL_RC_ON) {
        EXPECT_EQ(highestQp, settings.qp);
    }
    // The judge gets the highest QP that was really written, since under rate control settings.qp
    // says little about it.
    recording.expectRight(highestQp);

    std::int64_t highestLayer = 0, longTermPictures = 0, hasQpDeltas = 0;
    for (const judge::Unit& unit : judge::trace(judge::Codec::H265, recording.stream())) {
        highestLayer = std::max(highestLayer, unit.value("nuh_temporal_id_plus1") - 1);
        longTermPictures += unit.value("num_long_term_pics");
        hasQpDeltas |= unit.value("cu_qp_delta_enabled_flag");
    }
    // The setting is the highest layer's id and not the number of layers: 2 stands for the ids 0,
    // 1 and 2.
    EXPECT_EQ(highestLayer, settings.temporal_layers);
    // The sum depends on the length of the clip, so what counts is whether there were any
    // long-term pictures at all.
    EXPECT_EQ(longTermPictures > 0, settings.long_term_period > 0);
    namespace reg = encoder_reg::hevc;
    // The register still holds what was written to it last, so the headers' flag, gathered over
    // the whole stream, is compared with the hardware's last setting.
    EXPECT_EQ(hasQpDeltas, reg::pps::qpDelta.of(system.board.hardware().peek(reg::PPS)));
}

INSTANTIATE_TEST_SUITE_P(, HevcStream, testing::ValuesIn(kHevcCases));

TEST_F(EncoderFirmware, SlicesHaveFiltersOfTheirOwnThatReachAcrossThem) {
    chip::SessionSettings settings = small();
    settings.codec = MIREL_CODEC_HEVC;
    // Deblocking gets stronger as QP rises, so at 38 the offsets below make a clear difference to
    // the pictures.
    settings.qp = 38, settings.slices = 3, settings.b_frames = 1;
    settings.adjust_init = [](uCMirelCmd& init) {
        init.hevcInit.pps.pps_loop_filter_across_slices_enabled_flag = 1;
        // The PPS must permit the override, or the slice headers could not carry
        // deblocking_filter_override_flag and the two offsets.
        init.hevcInit.pps.deblocking_filter_override_enabled_flag = 1;
    };
    settings.adjust_encode = [](uCMirelCmd& it) {
        HEVC_SLICE_HEADER_PARAMS& slice = it.hevcEncode.slice;
        slice.slice_loop_filter_across_slices_enabled_flag = 1;
        slice.deblocking_filter_override_flag = 1;
        // Both offsets are coded in halves: 3 means a beta offset of 6, and -2 a tc offset of -4.
        slice.slice_beta_offset_div2 = 3;
        slice.slice_tc_offset_div2 = -2;
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(5)) << system.log;
    recording.expectRight(settings.qp, false); // the judge's threads leave out such offsets
}

TEST_F(EncoderFirmware, SliceHeadersEndWithTheHostsExtension) {
    chip::SessionSettings settings = small();
    settings.codec = MIREL_CODEC_HEVC;
    settings.adjust_init = [](uCMirelCmd& init) {
        // Only with this flag in the PPS does a slice header have an extension length at all.
        init.hevcInit.pps.slice_segment_header_extension_present_flag = 1;
    };
    settings.adjust_encode = [](uCMirelCmd& it) {
        HEVC_SLICE_HEADER_PARAMS& slice = it.hevcEncode.slice;
        // 256 is the most that H.265 allows, and one more than a byte can count.
        slice.slice_segment_header_extension_length = 256;
        std::ranges::fill(slice.slice_segment_header_extension_data_byte, 0x51);
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(2));
    recording.expectRight();
    for (const judge::Unit& unit : judge::trace(judge::Codec::H265, recording.stream()))
        if (unit.has("slice_type")) {
            // The first and the last byte show that the extension was neither shifted nor cut
            // short.
            EXPECT_EQ(unit.value("slice_segment_header_extension_data_byte[0]"), 0x51);
            EXPECT_EQ(unit.value("slice_segment_header_extension_data_byte[255]"), 0x51);
        }
}

TEST_F(EncoderFirmware, APyramidCodesItsMiddleBFrameFirst) {
    // Both sessions run on the same firmware, one after the other, hence the STOP at the end of
    // each round.
    for (const bool isPyramid : {false, true}) {
        chip::SessionSettings settings = small();
        settings.codec = MIREL_CODEC_HEVC;
        settings.b_frames = 3;
        if (isPyramid) settings.adjust_init = makePyramid;
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(9));
        std::string order;
        for (const auto& frame : recording.frames())
            order += std::to_string(frame.number);
        // Each digit is a picture's number, which works as there are fewer than ten. Nine pictures
        // are the IDR picture and two full groups of four: 4 comes before 1 2 3, and 8 before 5 6
        // 7. A pyramid takes 2 and 6 first among the B frames.
        EXPECT_EQ(order, isPyramid ? "042138657" : "041238567");
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

} // namespace
