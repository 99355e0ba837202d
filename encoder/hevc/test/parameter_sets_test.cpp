/*
 * Checks the parameter sets that a session writes, by putting them in front of the slices of a
 * stream from another encoder and decoding the result. The fixture encodes that stream, takes its
 * records over and lets the session write its headers from them; a test changes some records,
 * calls prepare and looks at the status, the bits or the decoded pictures. Since the slices stay
 * as they were, pictures that come out equal show that the new sets mean the same to a decoder.
 * The cropping test at the end stands alone and needs no stream.
 */
#include "encoder/bits/test/hevc_rehead.h"
#include "encoder/hevc/cropping.h"
#include "encoder/hevc/parameter_sets.h"
#include "encoder/hevc/quantisation_matrices.h"
#include "encoder/test/printed.h"

#include <gtest/gtest.h>
#include <memory>

using namespace judge;

namespace {

constexpr std::uint32_t kIds[HevcParameterSets::kMaxPps] = {0, 1, 2, 3, 4, 5, 6, 7, 8};

/// A stream from outside whose records our session takes over.
class HevcSession : public testing::Test {
  protected:
    // The stream is encoded at the first call and then shared by the tests as a constant, since
    // encoding it is the slow part.
    static const Bytes& original() {
        static const Bytes stream = encode(Codec::H265, "testsrc2=size=136x72:rate=10", 6,
                                           "scaling-list=default:keyint=4:bframes=1");
        return stream;
    }

    // The flags are set after the run because they go into the records that it provides. Both are
    // on by default here; a test that wants headers from the host clears them itself.
    HevcSession() {
        stream.run();
        stream.sps->bFWCreatesHeader = stream.pps->bFWCreatesHeader = 1;
    }

    MirelStatus prepare(std::uint32_t num_pps) {
        return sets->prepare(*stream.vps, *stream.sps, *stream.pps, *stream.rps, kIds, num_pps,
                             false);
    }

    /// The session's parameter sets with the slices of the original.
    Bytes withSlices() const {
        // Needs a successful prepare first, as the size and the bytes come from what the session
        // has written last.
        Bytes bytes(sets->headers().bits() / 8);
        sets->headers().copy(bytes);
        // In H.265 the unit's type is in the six bits above the lowest bit of its first byte.
        // Types below 32 are slices: 0x26 gives 19 and is kept, while 0x40 gives 32, a video
        // parameter set, and is left out, as are the other sets of the old stream.
        for (const Bytes& unit : stream.units)
            if (unit[0] >> 1 < 32) append(bytes, unit);
        return bytes;
    }

    HevcRehead stream{original()};
    std::unique_ptr<HevcParameterSets> sets = std::make_unique<HevcParameterSets>();
};

/// The decoder's way from coded differences to a matrix.
template <std::uint32_t Size>
void expectMatrix(const Unit& pps, int size, int matrix,
                  const std::uint8_t (&expected)[Size][Size]) {
    const std::string place = "[" + std::to_string(size) + "][" + std::to_string(matrix) + "]";
    // The first difference counts from 8. The two larger sizes (2 and 3) code a separate DC value,
    // less 8, and their first difference counts from that instead.
    std::int64_t last = 8;
    if (size >= 2) {
        last = 8 + pps.value("scaling_list_dc_coef_minus8[" + std::to_string(size - 2) + "][" +
                             std::to_string(matrix) + "]");
        EXPECT_EQ(last, 16);
    }
    int i = 0;
    // Coefficients come along diagonals, each walked from its lower left end to its upper right.
    // With Size 4 there are 7 of them; the fifth has (x, y) = (1,3), (2,2), (3,1), as its places
    // with x or y of 4 lie outside. Those are skipped before i moves on, so i counts coded values
    // only.
    for (std::uint32_t diagonal = 0; diagonal < 2 * Size - 1; ++diagonal)
        for (std::uint32_t x = 0; x <= diagonal; ++x) {
            const std::uint32_t y = diagonal - x;
            if (x >= Size || y >= Size) continue;
            last += pps.value("scaling_list_delta_coeff" + place + "[" + std::to_string(i++) + "]");
            // The coded differences add up modulo 256, so only the low byte of the sum is
            // compared.
            ASSERT_EQ(last & 0xFF, expected[y][x]) << place << ' ' << x << ' ' << y;
        }
}

} // namespace

TEST_F(HevcSession, writesNinePictureParameterSetsWithItsOwnMatrices) {
    ASSERT_EQ(prepare(9), MIREL_STATUS_SUCCESS);
    const Report written = inspect(Codec::H265, withSlices());
    EXPECT_EQ(written.pictures, stream.report.pictures);

    int count = 0;
    for (const Unit& unit : written.units) {
        if (unit.value("nal_unit_type") != 34) continue;
        EXPECT_EQ(unit.value("pps_pic_parameter_set_id"), count);
        EXPECT_EQ(unit.value("pps_scaling_list_data_present_flag"), count != 0);
        // The count goes up here for each picture parameter set, so it is both the expected id
        // above and the total below. Only the last set has its matrices compared, the one with id
        // 8.
        if (count++ != 8) continue;
        for (int matrix = 0; matrix < 6; ++matrix) {
            expectMatrix(unit, 0, matrix, matrix < 3 ? kIntraMatrix4x4 : kInterMatrix4x4);
            // Matrices 0 to 2 are intra and 3 to 5 inter. The largest size codes one matrix of
            // each kind, 0 and 3, so the others end at size 2.
            for (int size = 1; size <= (matrix % 3 == 0 ? 3 : 2); ++size)
                expectMatrix(unit, size, matrix, matrix < 3 ? kIntraMatrix8x8 : kInterMatrix8x8);
        }
    }
    EXPECT_EQ(count, 9);

    // The exact size must be enough and one byte less must not be.
    const std::uint32_t size = sets->headers().bits() / 8;
    EXPECT_EQ(sets->headers().fits(size), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(sets->headers().fits(size - 1), MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);
    EXPECT_EQ(prepare(10), MIREL_STATUS_INVALID_PARAMETERS);

    // The record itself is changed too: a picture parameter set can't bring matrices when the
    // sequence has them switched off, so prepare must leave the flag at 0.
    stream.sps->scaling_list_enabled_flag = 0;
    ASSERT_EQ(prepare(2), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(stream.pps->pps_scaling_list_data_present_flag, 0);
}

// Flags and lengths here announce parts for which the records hold no data. Written as they stand,
// they would make a decoder read what follows at the wrong place; so the pictures must stay the
// same, and the one warning must be all that is printed.
TEST_F(HevcSession, announcesNothingThatTheRecordsDontHave) {
    const Printed printed;
    HEVC_VIDEO_HEADER_PARAMS& vps = *stream.vps;
    vps.vps_timing_info_present_flag = 1;
    vps.vps_num_units_in_tick = vps.vps_time_scale = 1;
    vps.vps_num_hrd_parameters = 2;
    vps.cprms_present_flag[1] = 1;
    vps.vps_extension_flag = 1;
    vps.extension.vps_sub_layers_max_minus1_present_flag = vps.extension.vps_vui_present_flag = 1;
    vps.extension.view_id_len = vps.extension.vps_non_vui_extension_length = 3;
    HEVC_SEQUENCE_HEADER_PARAMS& sps = *stream.sps;
    sps.VUI.overscan_info_present_flag = sps.VUI.vui_timing_info_present_flag = 1;
    sps.sps_extension_flag = 1;
    stream.pps->pps_extension_flag = 1;
    stream.pps->pps_multilayer_extension_flag = 1;
    stream.pps->pps_extension_6bits = 63;
    ASSERT_EQ(prepare(1), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(pictures(Codec::H265, withSlices()), stream.report.pictures);
    EXPECT_EQ(printed.text(), "MIREL WARN: Possible wrong encode of VPS \n");
}

// The value 2 has its lowest bit clear, so a flag written by cutting its byte down to one bit
// would turn into 0. The bytes must equal those for the value 1.
TEST_F(HevcSession, takesAnyValueButZeroForASetFlag) {
    HEVC_SEQUENCE_HEADER_PARAMS& sps = *stream.sps;
    HEVC_PICTURE_HEADER_PARAMS& pps = *stream.pps;
    const auto writeWith = [&](std::uint8_t set) {
        stream.vps->vps_timing_info_present_flag = set;
        sps.ConfWindowParams.conformance_window_flag = sps.scaling_list_enabled_flag = set;
        sps.pcm_enabled_flag = sps.VUI.vui_parameters_present_flag = set;
        pps.cu_qp_delta_enabled_flag = pps.deblocking_filter_control_present_flag = set;
        EXPECT_EQ(prepare(2), MIREL_STATUS_SUCCESS);
        return withSlices();
    };
    EXPECT_EQ(writeWith(2), writeWith(1));
}

/// Rate control takes these bits off what a frame cost: the start code, and each byte that prevents
/// emulation.
TEST_F(HevcSession, countsTheBitsThatAreNotPayload) {
    stream.vps->vps_timing_info_present_flag = 1;
    stream.vps->vps_num_units_in_tick = stream.vps->vps_time_scale = 1; // 31 zero bits each
    ASSERT_EQ(prepare(1), MIREL_STATUS_SUCCESS);
    const std::vector<Bytes> payloads = split(withSlices());
    // What a header's length has beyond its payload is its overhead in bits. The long runs of
    // zeros in the timing fields need more bytes against emulation than the sequence's profile
    // does, hence the next comparison.
    EXPECT_EQ(stream.vps->epc, stream.vps->header_len - 8 * payloads[0].size());
    EXPECT_GT(stream.vps->epc, stream.sps->epc);
    EXPECT_EQ(stream.sps->epc, 32u + 3 * 8); // its profile: 60 00 00 03 00 90 00 00 03 00 00 03 00
    // Just the start code of four bytes.
    EXPECT_EQ(stream.pps->epc, 32u);
}

TEST_F(HevcSession, checksHeadersThatTheHostWrote) {
    ASSERT_EQ(prepare(1), MIREL_STATUS_SUCCESS);
    // With only one of the two flags cleared, the host and the firmware would each write part of
    // the headers, and that is refused.
    stream.pps->bFWCreatesHeader = 0;
    EXPECT_EQ(prepare(1), MIREL_STATUS_INVALID_PARAMETERS);
    stream.sps->bFWCreatesHeader = 0;
    stream.pps->header_len = 1024 * 8;
    EXPECT_EQ(prepare(1), MIREL_STATUS_SUCCESS);
    // A header may have up to 1024 bytes. One length at a time goes over that and is then put
    // back, so a refusal can only come from the length under test.
    for (std::uint32_t* length :
         {&stream.vps->header_len, &stream.sps->header_len, &stream.pps->header_len}) {
        const std::uint32_t before = *length;
        *length = 1025 * 8;
        EXPECT_EQ(prepare(1), MIREL_STATUS_INVALID_PARAMETERS);
        *length = before;
    }
}

// The offsets count in chroma samples: with 4:2:0 a bottom offset of 4 takes 8 luma rows off 1088,
// with 4:2:2 it needs 8 for the same. The 1080 rows left are 67 whole macroblocks, rounded down,
// and 135 units of 8. The last case leaves 1086 rows, where 67 is again rounded down but 136 is
// rounded up, and no width, as 4000 columns are more than 1920. Without chroma, 8 samples each way
// hide no whole macroblock row or column that is worth dropping, and the full picture is expected.
TEST(HevcCropping, leavesWhatShowsSomething) {
    struct Case {
        std::uint32_t chroma, right, bottom;
        ValidArea expected;
    };
    const Case cases[] = {
        {1, 0, 4, {120, 67, 8040, 240, 135, 1, 2}},  {2, 0, 8, {120, 67, 8040, 240, 135, 1, 2}},
        {3, 16, 0, {119, 68, 8092, 238, 136, 1, 0}}, {0, 8, 8, {120, 68, 8160, 240, 136, 0, 0}},
        {1, 2000, 1, {0, 67, 0, 0, 136, 1, 2}}, // more than there is
    };
    auto sps = std::make_unique<HEVC_SEQUENCE_HEADER_PARAMS>();
    sps->pic_width_in_luma_samples = 1920;
    sps->pic_height_in_luma_samples = 1088;
    sps->ConfWindowParams = {1, 6, 0, 6, 0};
    for (const Case& test : cases) {
        const Printed printed(true);
        sps->chroma_format_idc = test.chroma;
        sps->ConfWindowParams.conf_win_right_offset = test.right;
        sps->ConfWindowParams.conf_win_bottom_offset = test.bottom;
        EXPECT_EQ(GetPicCropInfoFlag(*sps, 120, 68), test.expected) << test.chroma;
        EXPECT_EQ(printed.count("originalMBWidthHeight 120,68\n"), 1);
    }
    // The offsets of the last case are still in the record; with the flag off they must have no
    // effect.
    sps->ConfWindowParams.conformance_window_flag = 0;
    EXPECT_EQ(GetPicCropInfoFlag(*sps, 120, 68), (ValidArea{120, 68, 8160, 240, 136, 0, 0}));
}
