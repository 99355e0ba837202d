/*
 * Checks the slice header fields that are derived from a context's frame record and its
 * references. The fixture keeps one session, and code() fills context 1 and prepares a frame, so
 * frame_num, idr_pic_id and the picture order carry over from call to call, and the order of the
 * calls is part of each test. Other tests put a look-ahead pass or a second context in between, or
 * leave out an argument.
 */
#include "encoder/avc/slice_preparation.h"
#include "encoder/test/printed.h"

#include <gtest/gtest.h>
#include <memory>

namespace {

class SlicePreparation : public testing::Test {
  protected:
    /// Codes one frame of the session; its references are the pictures with these frame numbers.
    H264_SLICE_HEADER_PARAMS& code(std::uint32_t type, std::uint32_t number,
                                   bool nonReference = false, std::vector<std::int32_t> l0 = {},
                                   std::vector<std::int32_t> l1 = {}) {
        auto& [frame, references] = common.contexts[1];
        frame.frameNumber = number;
        frame.frameType = type;
        // The record stays in the context between calls, so a shorter list would otherwise keep
        // entries of the frame before.
        references = {};
        references.nonReference = nonReference;
        for (std::size_t i = 0; i < l0.size(); ++i)
            references.l0[i] = {{0x1000, 0, 0}, l0[i], 0};
        for (std::size_t i = 0; i < l1.size(); ++i)
            references.l1[i] = {{0x1000, 0, 0}, l1[i], 0};
        EXPECT_EQ(MIREL_H264_PrepareSliceHeader(&common, &pps, &slice, 1, false), 0);
        return slice;
    }

    // Has to be declared before `common`, which is bound to the object it owns, because members
    // are initialised in this order.
    std::unique_ptr<sCommonParams> session = std::make_unique<sCommonParams>();
    sCommonParams& common = *session;
    H264_PICTURE_HEADER_PARAMS pps{};
    H264_SLICE_HEADER_PARAMS slice{};
};

} // namespace

TEST_F(SlicePreparation, numbersFramesAsADecoderCountsThem) {
    struct Step {
        std::uint32_t type, number;
        bool nonReference;
        std::uint32_t frame_num, pic_order_cnt_lsb, nal_ref_idc, idr_pic_id;
    };
    // frame_num goes up after a reference frame, so the non-reference frame 2 and frame 3 both
    // have 2. pic_order_cnt_lsb is the distance from the last IDR frame, 10 - 9 = 1 for frame 10,
    // and idr_pic_id flips so that neighbouring IDR frames differ.
    const Step steps[] = {
        {FRAME_TYPE_IDR, 0, false, 0, 0, 1, 0},
        {FRAME_TYPE_P, 1, false, 1, 1, 1, 0},
        {FRAME_TYPE_P, 2, true, 2, 2, 0, 0},
        {FRAME_TYPE_P, 3, false, 2, 3, 1, 0}, // the one before wasn't counted
        {FRAME_TYPE_P, 4, false, 3, 4, 1, 0},
        {FRAME_TYPE_B_NON_REFERENCE, 5, true, 4, 5, 0, 0},
        {FRAME_TYPE_I, 6, false, 4, 6, 1, 0},
        {FRAME_TYPE_B, 7, false, 5, 7, 1, 0},
        {FRAME_TYPE_P, 8, true, 6, 8, 0, 0},
        {FRAME_TYPE_IDR, 9, false, 0, 0, 1, 1},
        {FRAME_TYPE_P, 10, false, 1, 1, 1, 1},
        {FRAME_TYPE_IDR, 11, false, 0, 0, 1, 0},
    };
    for (const Step& step : steps) {
        SCOPED_TRACE(step.number);
        const H264_SLICE_HEADER_PARAMS& coded =
            code(step.type, step.number, step.nonReference, {0}, {0});
        EXPECT_EQ(coded.frame_num, step.frame_num);
        EXPECT_EQ(coded.pic_order_cnt_lsb, step.pic_order_cnt_lsb);
        EXPECT_EQ(coded.nal_ref_idc, step.nal_ref_idc);
        EXPECT_EQ(coded.idr_pic_id, step.idr_pic_id);
        EXPECT_EQ(coded.nal_unit_type, step.type == FRAME_TYPE_IDR ? 5u : 1u);
    }

    // The look-ahead pass codes the same pictures in between and must not disturb the count.
    common.dpbPassIndex = 1;
    code(FRAME_TYPE_IDR, 20);
    code(FRAME_TYPE_P, 21, true, {20});
    common.dpbPassIndex = 0;
    // Frame 11 was an IDR frame, so 12 gets frame_num 1. Had the IDR frame 20 been counted as
    // well, idr_pic_id would have flipped once more and be 0 for frame 13.
    EXPECT_EQ(code(FRAME_TYPE_P, 12, false, {11}).frame_num, 1u);
    EXPECT_EQ(code(FRAME_TYPE_IDR, 13).idr_pic_id, 1u);
}

TEST_F(SlicePreparation, theSearchMayReachAnIdrFrameBeforeThePipe) {
    code(FRAME_TYPE_IDR, 0);
    code(FRAME_TYPE_P, 1, false, {0});
    common.contexts[0].frame.frameNumber = 3;
    common.contexts[0].frame.frameType = FRAME_TYPE_IDR;
    H264_SLICE_HEADER_PARAMS searched{};
    // Context 0 is already at the IDR frame 3 while context 1 still has frame 2 to code. Frame 2
    // must go on counting from the IDR frame 0, which gives 2 for both fields.
    MIREL_H264_PrepareSliceHeader(&common, &pps, &searched, 0, true);
    EXPECT_EQ(code(FRAME_TYPE_P, 2, false, {1}).frame_num, 2u);
    EXPECT_EQ(slice.pic_order_cnt_lsb, 2u);
}

TEST_F(SlicePreparation, describesReferencesAndQuantiser) {
    common.ui32InitialQpP = 30;
    common.ui32InitialQpB = 33;
    pps.pic_init_qp_minus26 = 2;
    code(FRAME_TYPE_IDR, 0);
    EXPECT_EQ(slice.num_ref_idx_l0_active_minus1, -1);

    code(FRAME_TYPE_P, 8, false, {0, 4});
    EXPECT_EQ(slice.num_ref_idx_l0_active_minus1, 1);
    EXPECT_EQ(slice.num_ref_idx_l1_active_minus1, -1);
    // Two references differ from the single one that the zeroed picture parameters announce, so
    // the slice overrides them. The B frame further down has one in each list and needs no
    // override.
    EXPECT_EQ(slice.num_ref_idx_active_override_flag, 1u);
    // The deltas count from 26 + 2 = 28, the QP that the picture parameters start with.
    EXPECT_EQ(slice.slice_qp_delta, 30 - 28);

    code(FRAME_TYPE_B, 4, false, {0}, {8});
    EXPECT_EQ(slice.slice_type, std::uint32_t(SLICE_TYPE_B));
    // Frame 4 is 4 frames after one reference, and the two references are 8 apart: 256 * 4 / 8 =
    // 128.
    EXPECT_EQ(slice.direct_mode[0], 128); // half way
    EXPECT_EQ(slice.direct_mode[4], 0xFF);
    EXPECT_EQ(slice.num_ref_idx_active_override_flag, 0u);
    EXPECT_EQ(slice.slice_qp_delta, 33 - 28);

    common.ui32RCFlag = 1;
    common.currentQp[0] = 40;
    code(FRAME_TYPE_P, 9); // a frame for which no reference was found
    // A P frame without references still announces one, whereas the IDR frame above has -1.
    EXPECT_EQ(slice.num_ref_idx_l0_active_minus1, 0);
    // With rate control on, currentQp takes the place of ui32InitialQpP, so 40 counts and not 30.
    EXPECT_EQ(slice.slice_qp_delta, 40 - 28);
}

TEST_F(SlicePreparation, leavesTheRecordAloneWhenSomethingIsMissing) {
    const Printed printed;
    SlicePerFrameFields fields{};
    // This type is unknown to the function. It matters for the last call, since the others stop at
    // a missing argument.
    fields.frameType = 5;
    slice.frame_num = 77;
    EXPECT_EQ(MIREL_H264_PrepareSliceHeader(nullptr, &pps, &slice, 0, false), 1);
    prepareSliceHeaderForFW(common, nullptr, &slice, &fields, 0, false);
    prepareSliceHeaderForFW(common, &pps, nullptr, &fields, 0, false);
    prepareSliceHeaderForFW(common, &pps, &slice, nullptr, 0, false);
    prepareSliceHeaderForFW(common, &pps, &slice, &fields, 0, false);
    EXPECT_EQ(slice.frame_num, 77u);
    // A prepared record has 0xFF here, as the previous test expects, so the 0 shows that the
    // function returned before it filled anything in.
    EXPECT_EQ(slice.direct_mode[4], 0);
    EXPECT_EQ(printed.text(), "MIREL ERROR: MIREL_H264_PrepareSliceHeader pEncParams == NULL\n"
                              "MIREL ERROR: prepareSliceHeaderForFW with pps = NULL \n"
                              "MIREL ERROR: prepareSliceHeaderForFW with slice_header = NULL \n"
                              "MIREL ERROR: prepareSliceHeaderForFW with s = NULL \n"
                              "MIREL ERROR: prepareSliceHeaderForFW frametype not recognized\n");
}
