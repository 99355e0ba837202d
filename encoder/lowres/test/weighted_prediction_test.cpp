/*
 * Feeds small hand-made histograms through WeightedPrediction and checks the weights, offsets and
 * flags that land in the table. Weigh() runs the whole sequence for one reference: statistics of
 * both pictures, neutral table, then computeWeights. The later tests call the class directly, to
 * cover several references in both lists and the values coded in the slice header.
 */
#include "encoder/lowres/weighted_prediction.h"

#include <array>
#include <gtest/gtest.h>
#include <memory>
#include <vector>

namespace {

using Histogram = std::array<std::uint32_t, WeightedPrediction::bins>;

/// Bins and how many samples they hold.
Histogram Samples(std::initializer_list<std::pair<std::uint32_t, std::uint32_t>> counts) {
    Histogram histogram = {};
    for (const auto& [bin, count] : counts)
        histogram[bin] = count;
    return histogram;
}

struct Result {
    int weight, offset;
    bool flag;
    bool operator==(const Result&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Result& r) {
        return out << "weight " << r.weight << ", offset " << r.offset << ", flag " << r.flag;
    }
};

/// Weight of a P slice's only reference.
Result Weigh(const Histogram& picture, const Histogram& reference, std::uint8_t log2Denominator,
             std::uint32_t bitDepth = 8) {
    const auto prediction = std::make_unique<WeightedPrediction>();
    prediction->derive_async_wp_params(picture, 5, bitDepth);
    prediction->derive_async_wp_params(reference, 4, bitDepth);
    MIREL_PRED_WEIGHT_TABLE table = {};
    table.luma_log2_weight_denom = log2Denominator;
    WeightedPrediction::initWeights(table, 0, -1);
    // Only the first entry is read, since a P slice with one reference never gets to the others.
    // It names slot 4, where the reference was stored; the picture itself is in slot 5.
    const std::array<std::uint32_t, 3> slots = {4, 0, 0};
    prediction->computeWeights(bitDepth, false, slots, 5, table, 0, -1, SLICE_TYPE_P);
    return {table.LumaWeightL0[0], table.luma_offset_l0[0], table.luma_weight_l0_flag[0] != 0};
}

TEST(WeightedPrediction, FlatReferencesGetAnOffset) {
    // A flat reference has no contrast to scale, so the weight stays at 64. The means differ by
    // 100.4 - 90 = 10.4, which gives 10.
    EXPECT_EQ(Weigh(Samples({{100, 6}, {101, 4}}), Samples({{90, 10}}), 6), (Result{64, 10, true}));
    // Toward zero: -1.6 with a half added.
    EXPECT_EQ(Weigh(Samples({{88, 6}, {89, 4}}), Samples({{90, 10}}), 6), (Result{64, -1, true}));
    EXPECT_EQ(Weigh(Samples({{90, 10}}), Samples({{90, 10}}), 6), (Result{64, 0, false}));
    // Further than the table reaches.
    EXPECT_EQ(Weigh(Samples({{200, 10}}), Samples({{70, 10}}), 6), (Result{64, 127, true}));
    // An empty histogram counts as unknown, not as black, so nothing is changed.
    EXPECT_EQ(Weigh(Samples({{200, 10}}), Histogram{}, 6), (Result{64, 0, false}));
}

TEST(WeightedPrediction, ContrastGivesTheWeight) {
    const Histogram bright = Samples({{40, 10}, {120, 10}, {200, 10}});
    const Histogram half = Samples({{20, 10}, {60, 10}, {100, 10}});
    // Means are 60 and 120, mean deviations 26.7 and 53.3: half the contrast gives 32 of 64, and
    // 60 - 120 * 32 / 64 leaves no offset.
    EXPECT_EQ(Weigh(half, bright, 6), (Result{32, 0, true}));
    EXPECT_EQ(Weigh(half, bright, 0), (Result{1, -59, true}));    // too coarse for a weight
    EXPECT_EQ(Weigh(bright, half, 6), (Result{127, 1, true}));    // as far as it goes
    // The weight is first cut to 127 with offset 1, which moves 40 to 41 and 200 to 199. That is
    // farther than the untouched reference, so the neutral pair wins; its 128 is stored as 127
    // with the flag clear.
    EXPECT_EQ(Weigh(bright, bright, 7), (Result{127, 0, false})); // 128 doesn't fit

    // The smallest weights are raised: their inverse has to fit into the hardware.
    const Histogram wide = Samples({{0, 100}, {250, 100}});
    // Deviation is about 0.05 against 125 for the wide one. That rounds to weight 0, which isn't
    // raised.
    const Histogram narrow = Samples({{125, 199}, {130, 1}, {120, 1}});
    // A deviation of 4 against 125 would give weights 4, 2 and 1; each is lifted to a sixteenth of
    // its denominator.
    for (const auto& [denominator, weight] : {std::pair{7, 8}, {6, 4}, {5, 2}})
        EXPECT_EQ(Weigh(Samples({{100, 100}, {108, 100}}), wide, std::uint8_t(denominator)).weight,
                  weight);
    EXPECT_EQ(Weigh(narrow, wide, 6).weight, 0);
}

TEST(WeightedPrediction, KeepsWhatIsCloser) {
    // The same picture but for a bright corner: moving all of it would be wrong.
    const Histogram before = Samples({{50, 1000}, {60, 1000}, {70, 1000}});
    // The corner lifts the mean from 60 to 79 and the deviation from 6.7 to 34.2, which suggests
    // weight 127 and offset -39. Those send 50, 60 and 70 to 60, 80 and 100: a histogram distance
    // of 4200, against 600 without any weights.
    const Histogram after = Samples({{50, 900}, {60, 900}, {70, 900}, {250, 300}});
    EXPECT_EQ(Weigh(after, before, 6), (Result{64, 0, false}));
}

TEST(WeightedPrediction, TenBitsUseTheWholeScale) {
    // Bins are four values wide; offsets are coded on the 8-bit scale.
    EXPECT_EQ(Weigh(Samples({{200, 10}}), Samples({{190, 10}}), 6, 10).offset, 10);
    // The four values inside a bin add a little deviation of their own, so the ratio is 201 / 401
    // rather than exactly a half. Hence the tolerance below.
    const Histogram bright = Samples({{140, 10}, {190, 10}, {240, 10}});
    const Histogram half = Samples({{70, 10}, {95, 10}, {120, 10}});
    const Result result = Weigh(half, bright, 6, 10);
    EXPECT_NEAR(result.weight, 32, 1);
    EXPECT_TRUE(result.flag);
}

TEST(WeightedPrediction, ListsAndTheirReferences) {
    const auto prediction = std::make_unique<WeightedPrediction>();
    prediction->derive_async_wp_params(Samples({{100, 10}}), 0, 8);
    for (std::uint32_t slot = 1; slot < 4; ++slot)
        prediction->derive_async_wp_params(Samples({{100 - slot, 10}}), slot, 8);
    // 2 + 16 wraps round to slot 2. Slots 1 to 3 are darker than slot 0 by 1, 2 and 3, so each
    // offset tells which slot it came from.
    const std::array<std::uint32_t, 3> slots = {1, 2 + 16, 3};
    const auto offsets = [&](SliceType type, int l0, int l1) {
        MIREL_PRED_WEIGHT_TABLE table = {};
        table.luma_log2_weight_denom = 6;
        prediction->computeWeights(8, false, slots, 0, table, l0, l1, type);
        return std::vector<int>{table.luma_offset_l0[0], table.luma_offset_l0[1],
                                table.luma_offset_l0[2], table.luma_offset_l1[0],
                                table.luma_offset_l1[1]};
    };
    EXPECT_EQ(offsets(SLICE_TYPE_P, 2, 1), (std::vector{1, 2, 0, 0, 0}));
    EXPECT_EQ(offsets(SLICE_TYPE_B, 0, 1), (std::vector{1, 0, 0, 3, 3}));
    // -1 leaves list 0 empty, and 100 is cut to sixteen references.
    EXPECT_EQ(offsets(SLICE_TYPE_B, -1, 100), (std::vector{0, 0, 0, 3, 3}));
}

TEST(WeightedPrediction, SyntaxElements) {
    HEVC_SLICE_HEADER_PARAMS slice = {};
    slice.slice_type = SLICE_TYPE_B;
    slice.num_ref_idx_l1_active_minus1 = 1;
    MIREL_PRED_WEIGHT_TABLE& table = slice.wp;
    table.luma_log2_weight_denom = 6;
    table.chroma_log2_weight_denom = 5;
    table.luma_weight_l0_flag[0] = 1;
    table.LumaWeightL0[0] = 70;
    table.chroma_weight_l1_flag[1] = 1;
    table.ChromaWeightL1[1][0] = 32; // changes nothing
    // The neutral weight leaves mid-grey at 128, so the offset is coded unchanged. Weight 40 of 32
    // moves it to 160, and 5 becomes 5 + 160 - 128 = 37.
    table.ChromaOffsetL1[1][0] = -7;
    table.ChromaWeightL1[1][1] = 40;
    table.ChromaOffsetL1[1][1] = 5;
    WeightedPrediction::finalizeWeightsSEs(slice);
    EXPECT_EQ(table.delta_chroma_log2_weight_denom, -1);
    EXPECT_EQ(table.delta_luma_weight_l0[0], 6);
    EXPECT_EQ(table.delta_chroma_weight_l1[1][0], 0);
    EXPECT_EQ(table.delta_chroma_offset_l1[1][0], -7);
    EXPECT_EQ(table.ChromaOffsetL1[1][0], -7);
    EXPECT_EQ(table.delta_chroma_weight_l1[1][1], 8);
    EXPECT_EQ(table.delta_chroma_offset_l1[1][1], 37);
    EXPECT_EQ(table.ChromaOffsetL1[1][1], 5);

    table.chroma_log2_weight_denom = 0;
    table.ChromaWeightL1[1][0] = 127;
    WeightedPrediction::finalizeWeightsSEs(slice);
    // Weight 127 over a denominator of 1 takes mid-grey to 16256. The delta stops at 511, and the
    // offset recomputed from it stops at -128.
    EXPECT_EQ(table.delta_chroma_offset_l1[1][0], 511);
    EXPECT_EQ(table.ChromaOffsetL1[1][0], -128);
}

} // namespace
