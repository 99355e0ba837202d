/*
 * Shares a fixed amount of brightness among the 32 bins of an input range; the running sum of the
 * shares is a tone curve. A histogram first becomes gains, and scaleToFitRange() then turns gains
 * and weights into shares with the wanted sum. If the curve lifts a highlight to its target or
 * past it, the ranges below and above are fitted again, each to its own total. levelSmooth() works
 * on whole curves, knot by knot across the grid of blocks.
 */
#include "camera/drivers/Algorithm/LTM/LTM51/allocation.h"

#include "camera/drivers/Algorithm/3A/common/arithmetic.h"
#include "camera/drivers/Algorithm/LTM/LTM51/tone_model.h"
#include "camera/numerics/curves.h"

#include <cmath>
#include <numeric>

namespace ltm {

namespace {

Bins gains_for(const Budget& budget, const Bins& histogram, const Bins& floor) {
    Bins gains;
    // An evenly filled histogram has 1/32 in each bin and gets 1 throughout. A bin with 1/64 gets
    // 0.5, and a crowded one no more than 1.
    for (std::size_t i = 0; i < bins; ++i)
        gains[i] = std::min(1.0f, bins * histogram[i]);
    for (int pass = 0; pass < 4; ++pass)
        smooth(gains, budget.side, gains.front(), gains.back());
    // Few pixels count for more above the level that will be white.
    const float knee = bins / budget.headroom;
    // With a headroom of 4 the knee is 8: up to the eighth bin the budget's exponent holds, and
    // from the 24th on it is 0.25, which turns a gain of 1/16 into 0.5.
    for (std::size_t i = 0; i < bins; ++i) {
        const float above = std::clamp((float(i + 1) - knee) / (2 * knee), 0.0f, 1.0f);
        gains[i] =
            std::max(aaa::power(gains[i], 0.25f * above + budget.exponent * (1 - above)), floor[i]);
    }
    return gains;
}

} // namespace

void scaleToFitRange(std::span<float> alloc, const float* lower, const float* source,
                     const float* weights, float total) {
    float asked = 0, lifted = 0, all = 0;
    for (std::size_t i = 0; i < alloc.size(); ++i) {
        asked += weights[i] * source[i];
        lifted += weights[i] * std::max(lower[i], source[i]);
        all += weights[i];
    }
    // Weights {1, 1}, source {0.5, 0.25} and lower {0.5, 0.5} give the sums 0.75, 1 and 2. A total
    // of 0.6 scales the source by 0.8; 0.875 goes halfway to the floor, {0.5, 0.375}; 1.5 goes
    // halfway from the floor to 1, {0.75, 0.75}; 3 gives 1.5 to both.
    for (std::size_t i = 0; i < alloc.size(); ++i) {
        const float floor = std::max(lower[i], source[i]);
        float gain = floor;
        if (total < asked)
            gain = source[i] * total / asked;
        else if (total < lifted)
            gain = source[i] + (floor - source[i]) * (total - asked) / (lifted - asked);
        else if (total > lifted && total <= all)
            gain = floor + (1 - floor) * (total - lifted) / (all - lifted);
        else if (total > lifted && all > 0)
            gain = total / all;
        alloc[i] = gain * weights[i];
    }
}

Knots brightnessAllocTone(const Budget& budget, const Bins& histogram, Highlight highlight,
                          const Bins& gradient, Bins lower, const Bins& floor) {
    Bins gains = gains_for(budget, histogram, floor), weights = gradient, alloc;
    const auto fit = [&](std::size_t first, std::size_t end, float total) {
        scaleToFitRange(std::span(alloc).subspan(first, end - first), &lower[first], &gains[first],
                        &weights[first], total);
    };
    fit(0, bins, budget.total);

    if (highlight.level > 0 && highlight.level < 0.9999f) {
        const auto split = std::size_t(bins * highlight.level);
        // A level of 0.6 lies at 19.2, so bin 19 is cut: 0.2 of it is below the highlight and 0.8
        // above.
        const float below = bins * highlight.level - float(split), lowerThere = lower[split];
        const float reached =
            std::accumulate(&alloc[0], &alloc[split], 0.0f) + below * alloc[split];
        if (reached - highlight.target > -0.0001f) {
            // The two sides are fitted apart; each has its share of the part that the highlight is
            // in.
            const auto share = [&](float part) {
                lower[split] = part * lowerThere;
                weights[split] = part * gradient[split];
            };
            share(1 - below);
            // The upper side comes first, since the ramp below changes the gain of the split bin
            // and the lower fit overwrites its share.
            fit(split, bins, budget.total - highlight.target);
            const float upperShare = alloc[split];

            // The gains lead up to the slope above, so that the curve has no kink.
            const float level =
                camera::look_up(budget.inverse, highlight.target / budget.total * bins);
            const float slope = (1 - level) / (1 - highlight.level);
            for (std::size_t k = 0; k <= split; ++k)
                if (gains[k] < slope) gains[k] += (slope - gains[k]) * float(k) / float(split + 1);
            share(below);
            fit(0, split + 1, highlight.target);
            alloc[split] += upperShare;
        }
    }
    Knots curve = {};
    // The cap keeps rounding errors in the sum from taking the curve beyond the total.
    for (std::size_t k = 0; k < bins; ++k)
        curve[k + 1] = std::min(curve[k] + alloc[k], budget.total);
    return curve;
}

void levelSmooth(PerBlock<Knots>& curves, bool strong) {
    const auto filter = [&](std::size_t first, std::size_t step, std::size_t count) {
        for (std::size_t k = 1; k < bins; ++k) {
            // Sized for a row but used for columns too, so LTM_BLOCKS_Y must not be larger than
            // LTM_BLOCKS_X.
            float line[LTM_BLOCKS_X];
            for (std::size_t i = 0; i < count; ++i)
                line[i] = curves[first + i * step][k];
            smooth({line, count}, strong ? 1.0f / 3 : 0.25f, line[0], line[count - 1]);
            for (std::size_t i = 0; i < count; ++i)
                curves[first + i * step][k] = line[i];
        }
    };
    // The outer rows and columns are filtered twice.
    const auto twice_outside = [](std::size_t n, std::size_t count) {
        return std::clamp<std::size_t>(n, 1, count) - 1;
    };
    for (int pass = 0; pass <= int{strong}; ++pass) {
        for (std::size_t n = 0; n < LTM_BLOCKS_Y + 2; ++n)
            filter(twice_outside(n, LTM_BLOCKS_Y) * LTM_BLOCKS_X, 1, LTM_BLOCKS_X);
        for (std::size_t n = 0; n < LTM_BLOCKS_X + 2; ++n)
            filter(twice_outside(n, LTM_BLOCKS_X), LTM_BLOCKS_X, LTM_BLOCKS_Y);
    }
}

} // namespace ltm
