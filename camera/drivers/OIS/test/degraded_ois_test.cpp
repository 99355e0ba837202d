#include "camera/drivers/OIS/DegradedOISMode.h"

namespace {

using Params = DegradedOISModeConfigParams;
using enum DegradedOISMode::Status;

TEST(DegradedOis, ItCorrectsForMotionButNotForTheBiasThatItHasLearnt) {
    constexpr float bias = 500, target = 7;
    const struct {
        void (*edit)(Params&);
        int samples;  ///< of normal running
        float shake;  ///< meanwhile
        float motion; ///< afterwards, for 0.2 s
        DegradedOISMode::Status status;
        float correction;
    } rows[] = {
        {[](Params&) {}, 400, 100, 0, filteredBiasCorrection, 0},
        {[](Params&) {}, 400, 100, 100, filteredBiasCorrection, 16.63f},
        {[](Params& it) { it.filterCorrection = false; }, 400, 100, 100, biasCorrection, 20},
        {[](Params& it) { it.filterCorrection = it.useBiasSlope = false; }, 400, 0, 0,
         biasCorrection, 100},
        {[](Params& it) { it.bestWindow = true; }, 400, 100, 0, filteredBiasCorrection, 0},
        {[](Params&) {}, 200, 0, 100, residual, 20},   // too early
        {[](Params&) {}, 400, 300, 100, residual, 20}, // not still
        {[](Params&) {}, 400, 500, 100, withoutBias, 0},
    };
    const auto it = std::make_unique<DegradedOISMode>("Degraded", nullptr);
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        Params params;
        row.edit(params);
        it->setParams(&params);
        float x = 0, y = 0;
        const auto update = [&](std::uint32_t mode, float rate) {
            const DegradedOISModeInputs inputs = {mode, rate, -rate, target, -target};
            it->update(&inputs, &x, &y);
        };
        for (int i = 0; i < row.samples; ++i)
            update(7, bias + (i % 2 ? row.shake : -row.shake));
        EXPECT_EQ(std::pair(it->status(), x), std::pair(normal, target));
        update(8, bias);
        EXPECT_EQ(it->status(), entered);
        for (int i = 0; i < 40; ++i)
            update(8, bias + row.motion);
        EXPECT_EQ(it->status(), row.status);
        EXPECT_NEAR(x - target, row.correction, 0.2);
        EXPECT_EQ(y, -x);
    }
}

TEST(DegradedOis, WithBadParametersItLeavesTheTargetsAlone) {
    const std::pair<void (*)(Params&), std::uint32_t> rows[] = {
        {[](Params& it) { it.window = 60; }, DegradedOISMode::badWindow},
        {[](Params& it) { it.window = 240; }, DegradedOISMode::badWindow},
        {[](Params& it) { it.meansKept = 16; }, DegradedOISMode::badHistory},
        {[](Params& it) { it.correctionFilter.a[0] = 0; }, DegradedOISMode::badFilter},
        {[](Params& it) { it.sampleRate = 0; }, DegradedOISMode::badLimits},
    };
    const auto it = std::make_unique<DegradedOISMode>("Degraded", nullptr);
    for (const auto& [edit, error] : rows) {
        Params params;
        edit(params);
        it->setParams(&params);
        const DegradedOISModeInputs inputs = {7, 0, 0, 1, 1};
        float x = 5;
        it->update(&inputs, &x, &x);
        EXPECT_EQ(it->errors(), error | DegradedOISMode::notReady);
        EXPECT_EQ(x, 5);
    }
}

} // namespace
