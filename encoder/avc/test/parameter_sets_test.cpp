/*
 * Checks the sequence and picture headers that are prepared at a session's start, both those
 * written here and those that the host brings. The fixture sets up a small Baseline session, and
 * each test changes a few fields, calls prepare() and looks at the status or the bytes.
 */
#include "encoder/avc/parameter_sets.h"

#include <gmock/gmock.h>
#include <vector>

namespace {

class H264ParameterSets : public testing::Test {
  protected:
    H264ParameterSets() {
        sps.profile_idc = 66;
        sps.level_idc = 30;
        sps.pic_order_cnt_type = 2;
        sps.frame_mbs_only_flag = 1;
        sps.bFWCreatesHeader = pps.bFWCreatesHeader = 1;
    }

    MirelStatus prepare() { return prepareH264ParameterSets(sps, pps, headers); }

    H264_SEQUENCE_HEADER_PARAMS sps{};
    H264_PICTURE_HEADER_PARAMS pps{};
    SessionHeaders headers;
};

} // namespace

TEST_F(H264ParameterSets, reachTheHostBackToBack) {
    pps.transform_8x8_mode_flag = 1; // Baseline has no place for it
    ASSERT_EQ(prepare(), MIREL_STATUS_SUCCESS);
    std::vector<std::uint8_t> buffer(headers.bits() / 8);
    // Ten bytes of sequence header and eight of picture header make 18, so room for 17 must be
    // refused.
    EXPECT_EQ(headers.fits(std::uint32_t(buffer.size()) - 1), MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);
    headers.copy(buffer);
    EXPECT_THAT(buffer, testing::ElementsAre(0, 0, 0, 1, 0x27, 66, 0, 30, 0xDD, 0xC4, // sequence
                                             0, 0, 0, 1, 0x28, 0xCE, 0x38, 0x80));
}

TEST_F(H264ParameterSets, askForNoWeightsByDistance) {
    std::vector<std::uint8_t> written[2];
    for (const bool byDistance : {false, true}) {
        pps.weighted_bipred_idc = byDistance ? 2 : 0;
        ASSERT_EQ(prepare(), MIREL_STATUS_SUCCESS);
        written[byDistance].resize(headers.bits() / 8);
        headers.copy(written[byDistance]);
    }
    // Equal bytes show that a weighted_bipred_idc of 2 doesn't reach the stream.
    EXPECT_EQ(written[true], written[false]);
}

TEST_F(H264ParameterSets, thatOutgrowTheirAreaAreRefused) {
    sps.profile_idc = 244;
    sps.chroma_format_idc = 3;
    sps.seq_scaling_matrix_present_flag = 1;
    std::ranges::fill(sps.seq_scaling_list_present_flag, 1);
    // Jumping between 120 and 1 makes each coded difference 15 bits long, so a list of 64 takes
    // 120 bytes. Five such lists already exceed 512 bytes.
    for (auto& list : sps.ScalingList8x8)
        for (std::size_t i = 0; i < std::size(list); ++i)
            list[i] = i % 2 ? 1 : 120;
    EXPECT_EQ(prepare(), MIREL_STATUS_HEADER_BUFFER_TOO_SMALL);
    // A refused set must leave no half-written header behind.
    EXPECT_EQ(sps.header_len, 0u);
    EXPECT_THAT(sps.header_bytes, testing::Each(0));
}

TEST_F(H264ParameterSets, thatTheHostWroteAreChecked) {
    pps.bFWCreatesHeader = 0;
    EXPECT_EQ(prepare(), MIREL_STATUS_INVALID_PARAMETERS);
    sps.bFWCreatesHeader = 0;
    sps.header_len = 512 * 8;
    pps.header_len = 256 * 8;
    EXPECT_EQ(prepare(), MIREL_STATUS_SUCCESS);
    // Tries one byte too many for one length at a time and takes it back, so that the other length
    // can't be the cause of the refusal.
    for (std::uint32_t* length : {&sps.header_len, &pps.header_len}) {
        *length += 8;
        EXPECT_EQ(prepare(), MIREL_STATUS_INVALID_PARAMETERS);
        *length -= 8;
    }
}
