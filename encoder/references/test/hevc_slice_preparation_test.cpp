#include "encoder/references/hevc_short_term_set.h"
#include "encoder/references/hevc_slice_preparation.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <span>

namespace {

TEST(HevcReferenceNumbers, ReferencesTakeNumbersOfTwoBits) {
    std::uint32_t l0[4] = {5, 1, 5, 7};
    std::uint32_t l1[4] = {};
    EXPECT_TRUE(constrain_mb_ref_id_map_bitdepth_bslice(l0, 4, l1, 0));
    EXPECT_THAT(l0, testing::ElementsAre(0, 1, 0, 2));

    std::uint32_t b0[4] = {6};
    std::uint32_t b1[4] = {6, 2};
    EXPECT_TRUE(constrain_mb_ref_id_map_bitdepth_bslice(b0, 1, b1, 2));
    EXPECT_THAT(b0, testing::ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(b1, testing::ElementsAre(0, 2, 0, 0));

    std::uint32_t many0[4] = {4, 5, 6, 7};
    std::uint32_t many1[4] = {8};
    EXPECT_FALSE(constrain_mb_ref_id_map_bitdepth_bslice(many0, 4, many1, 1));
}

class HevcSlicePreparation : public testing::Test {
  protected:
    /// Prepares a frame that refers to the given pictures.
    void Prepare(std::uint32_t type, std::uint32_t number, std::initializer_list<std::int32_t> l0,
                 std::initializer_list<std::int32_t> l1 = {}) {
        EncodingContext& context = common.contexts[0];
        context.frame.frameNumber = number;
        context.frame.frameType = type;
        context.frame.PicOrderCntVal = std::int32_t(number);
        context.references = {};
        context.references.nonReference = nonReference;
        const auto fill = [](ReferencePicture* picture, std::initializer_list<std::int32_t> pocs) {
            for (const std::int32_t poc : pocs)
                *picture++ = {{1, 1, 1}, poc, std::uint32_t(poc)};
        };
        fill(context.references.l0, l0);
        fill(context.references.l1, l1);
        slice = {};
        slice.slice_temporal_mvp_enabled_flag = 1;
        slice.collocated_from_l0_flag = 1;
        EXPECT_EQ(MIREL_HEVC_PrepareSliceHeader(&common, &pps, &slice, 0, false, lastCraPoc), 0);
    }

    sCommonParams common = {};
    HEVC_PICTURE_HEADER_PARAMS pps = {};
    HEVC_SLICE_HEADER_PARAMS slice = {};
    std::uint8_t nonReference = 0;
    std::int32_t lastCraPoc = 0;
};

TEST_F(HevcSlicePreparation, KindsOfFrames) {
    const struct {
        std::uint32_t type, number;
        std::uint16_t temporalId;
        std::uint8_t nonReference;
        std::int32_t lastCraPoc;
        std::uint32_t nalUnitType;
    } cases[] = {
        {FRAME_TYPE_IDR, 0, 0, 0, 0, 20}, {FRAME_TYPE_I, 8, 0, 0, 0, 21},
        {FRAME_TYPE_P, 9, 0, 1, 8, 1},    {FRAME_TYPE_P, 9, 2, 1, 8, 2},
        {FRAME_TYPE_P, 9, 2, 0, 8, 3},    {FRAME_TYPE_B, 7, 0, 1, 8, 8},
        {FRAME_TYPE_B, 7, 1, 0, 8, 9},    {FRAME_TYPE_B, 10, 1, 1, 8, 2},
    };
    common.ui32InitialQpP = 31;
    pps.init_qp_minus26 = 2;
    for (const auto& test : cases) {
        common.contexts[0].frame.temporalId = test.temporalId;
        nonReference = test.nonReference;
        lastCraPoc = test.lastCraPoc;
        Prepare(test.type, test.number, {0}, {8});
        EXPECT_EQ(slice.nal_unit_type, test.nalUnitType);
        if (test.type == FRAME_TYPE_P) {
            EXPECT_EQ(slice.slice_qp_delta, 3);
        }
    }
}

TEST_F(HevcSlicePreparation, MotionVectorsScaleWithDistance) {
    EXPECT_EQ(MotionVectorScale(2, 1), 512);
    EXPECT_EQ(MotionVectorScale(-4, 8), -128);
    EXPECT_EQ(MotionVectorScale(5, 0), 0);
    EXPECT_EQ(MotionVectorScale(1000, 1), 4095);

    Prepare(FRAME_TYPE_IDR, 0, {});
    Prepare(FRAME_TYPE_P, 1, {0});
    common.contexts[1].frame.frameNumber = 4; // the search is at the next IDR frame already
    common.contexts[1].frame.frameType = FRAME_TYPE_IDR;
    PrepareHevcSliceHeaderForSearch(common, &pps, &slice, 1, false);
    EXPECT_EQ(common.hevc.pass[0].idrBase, 0u);
    Prepare(FRAME_TYPE_P, 3, {1, 0});
    // Numbers 1 and 0 are the references' own. From a distance of 2 to one of 3 and back.
    EXPECT_EQ(slice.mb_ref_id_map, 1u);
    EXPECT_EQ(slice.distance_scale[4 * 1 + 0], MotionVectorScale(3, 2));
    EXPECT_EQ(slice.distance_scale[4 * 0 + 1], MotionVectorScale(2, 3));
    // The co-located picture is 1, whose vectors span one picture.
    EXPECT_EQ(slice.collocated_distance_scale[4 * 0 + 1], MotionVectorScale(2, 1));
    EXPECT_EQ(slice.collocated_distance_scale[4 * 0 + 0], MotionVectorScale(3, 1));
    // That of the next frame has two references, whose numbers are 1 and 0.
    Prepare(FRAME_TYPE_P, 4, {3});
    EXPECT_EQ(slice.collocated_ref_id_map, 1u);
    // The search may have taken other references: its factors would be wrong for the pipe's.
    std::ranges::fill(slice.collocated_distance_scale, std::int16_t{0});
    PrepareHevcSliceHeaderForSearch(common, &pps, &slice, 0, false);
    EXPECT_THAT(slice.collocated_distance_scale, testing::Each(0));
}

TEST_F(HevcSlicePreparation, NoMotionIsTakenOverFromAPictureThatIsForgotten) {
    Prepare(FRAME_TYPE_IDR, 0, {});
    Prepare(FRAME_TYPE_P, 8, {0});
    EXPECT_EQ(slice.slice_temporal_mvp_enabled_flag, 1);
    Prepare(FRAME_TYPE_P, 24, {8}); // after a pause: it takes the other one's place
    EXPECT_EQ(slice.slice_temporal_mvp_enabled_flag, 0);
    slice.slice_temporal_mvp_enabled_flag = 1;
    PrepareHevcSliceHeaderForSearch(common, &pps, &slice, 0, false); // leaves that to the pipe
    EXPECT_EQ(slice.slice_temporal_mvp_enabled_flag, 1);
    Prepare(FRAME_TYPE_P, 25, {24});
    EXPECT_EQ(slice.slice_temporal_mvp_enabled_flag, 1);
}

TEST(HevcShortTermSet, LongTermReferencesStandInForPicturesOfTheSet) {
    NamedPictures named;
    for (const std::int32_t poc : {9, 8, 4, 3})
        named.Add(poc, true);
    const HEVC_SHORT_TERM_RPS planned = ShortTermSet(10, named);

    // Two neighbours go: the picture behind them is as far away as before.
    HEVC_SHORT_TERM_RPS set = WithoutLongTermPictures(planned, 10, 4, 8);
    EXPECT_THAT(std::span(set.delta_poc_s0_minus1, set.num_negative_pics),
                testing::ElementsAre(0, 5));
    // None does: the last one makes room.
    set = WithoutLongTermPictures(planned, 10, 7, 7);
    EXPECT_THAT(std::span(set.DeltaPocS0, set.NumNegativePics), testing::ElementsAre(-1, -2, -6));
    // There is no long-term picture yet.
    set = WithoutLongTermPictures(planned, 10, 4, -1);
    EXPECT_EQ(set.NumNegativePics, 4u);
}

TEST(HevcShortTermSet, PredictedSetsAreDerivedAsTheStandardSays) {
    HEVC_SPS_SHORT_TERM_RPS sets = {};
    sets.num_short_term_ref_pic_sets = 2;
    // The first: 4 and 2 before, 4 after. The second belongs to the picture 2 later: the same
    // pictures and the first set's own, without the farthest.
    sets.rps[0].num_negative_pics = 2;
    sets.rps[0].delta_poc_s0_minus1[0] = 1;
    sets.rps[0].delta_poc_s0_minus1[1] = 1;
    sets.rps[0].used_by_curr_pic_s0_flag[0] = 1;
    sets.rps[0].num_positive_pics = 1;
    sets.rps[0].delta_poc_s1_minus1[0] = 3;
    HEVC_SHORT_TERM_RPS& second = sets.rps[1];
    second.inter_ref_pic_set_prediction_flag = 1;
    second.delta_rps_sign = 1;
    second.abs_delta_rps_minus1 = 1;
    second.used_by_curr_pic_flag[0] = 1; // 2 before becomes 4 before
    second.used_by_curr_pic_flag[2] = 1; // 4 after becomes 2 after
    second.use_delta_flag[3] = 1;        // the first set's own picture, unused
    ASSERT_TRUE(DeriveShortTermSets(sets));
    EXPECT_EQ(second.NumNegativePics, 2u);
    EXPECT_EQ(second.DeltaPocS0[0], -2);
    EXPECT_FALSE(second.UsedByCurrPicS0[0]);
    EXPECT_EQ(second.DeltaPocS0[1], -4);
    EXPECT_TRUE(second.UsedByCurrPicS0[1]);
    EXPECT_EQ(second.NumPositivePics, 1u);
    EXPECT_EQ(second.DeltaPocS1[0], 2);

    sets.rps[0].num_negative_pics = 17;
    EXPECT_FALSE(DeriveShortTermSets(sets));
    sets = {};
    sets.num_short_term_ref_pic_sets = 65;
    EXPECT_FALSE(DeriveShortTermSets(sets));
}

} // namespace
