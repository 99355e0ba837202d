// A side-by-side picture passes its curves at half its size. Its fine band joins it behind them,
// and must be given what they would have done to it.

#include "arch/saturate.h"
#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/IspEngine/AlgoMisc/IspMath.h"

#include <algorithm>
#include <utility>

namespace {

using IspMath::EvenlySpaced;
using IspMath::LinearInterpolate;

constexpr std::int32_t curve_points = 257, curve_step = 256, cell_step = 2048, full_level = 65535;
using Levels = std::array<std::int32_t, curve_points>;

std::int32_t through_table(const std::uint32_t* table, std::int32_t level) {
    return table != nullptr ? EvenlySpaced<curve_points, 8>(table, level) : level;
}
std::int32_t through_cell(const std::uint16_t* cell, std::int32_t level) {
    return cell != nullptr ? EvenlySpaced<AlgoMisc::cellPoints, 11>(cell, level) : level;
}

/// Those of a curve's points from `first` to `last` at which it has risen.
struct RisingPoints {
    RisingPoints(const Levels& curve, std::int32_t first, std::int32_t last) {
        for (std::int32_t i = first; i <= std::max(first, last); ++i)
            if (count == 0 || curve[i] > y[count - 1]) {
                x[count] = curve_step * i;
                y[count++] = curve[i];
            }
    }
    LinearInterpolate<std::int32_t> curve() const { return {{x.data(), count}, {y.data(), count}}; }
    LinearInterpolate<std::int32_t> inverse() const {
        return {{y.data(), count}, {x.data(), count}};
    }

    Levels x, y;
    std::size_t count = 0;
};

/// At each of a cell's levels, from the curve that reaches them.
void write_slopes(const Levels& curve, float weight, std::uint16_t* out) {
    constexpr std::int32_t reach = 8192; // to each side
    const auto [least, first_most] =
        std::pair(std::ranges::min(curve), std::ranges::max_element(curve));
    const std::int32_t most = *first_most;
    // The toe and the shoulder are left out: the rest is continued in their place.
    auto last = static_cast<std::int32_t>(first_most - curve.begin());
    while (last > 0 && std::int64_t{curve[last - 1]} * 100 > std::int64_t{most} * 99)
        --last;
    const RisingPoints kept(curve, std::max((last + 7) / 12 - 1, 0), last);
    if (kept.count < 2) return void(std::fill_n(out, AlgoMisc::cellPoints, 0));

    // The slope is known at every step of the curve, and lies on a straight line between them.
    auto place_of = kept.inverse(), below = kept.curve(), middle = kept.curve(),
         above = kept.curve();
    std::int32_t step = -2;
    float level[2] = {}, slope[2] = {}, slopes[AlgoMisc::cellPoints];
    for (std::int32_t j = 0; j < std::ssize(slopes); ++j) {
        const std::int32_t wanted =
            std::clamp(place_of(cell_step * j) / curve_step, 0, curve_points - 2);
        for (step = std::max(step, wanted - 2); step < wanted;) {
            const std::int32_t x = curve_step * (++step + 1);
            level[0] = std::exchange(level[1], float(middle(x)));
            slope[0] = std::exchange(slope[1], weight * float(above(x + reach) - below(x - reach)) /
                                                   (2 * reach));
        }
        const float along =
            level[1] > level[0] ? (float(cell_step * j) - level[0]) / (level[1] - level[0]) : 0;
        slopes[j] = slope[0] + (slope[1] - slope[0]) * along;
    }

    // Levels that the curve never gives get next to nothing.
    const std::int32_t top = most / cell_step;
    for (std::int32_t j = 0; j < std::ssize(slopes); ++j) {
        const bool before_top = j + 1 == top && top + 1 < std::ssize(slopes);
        const float share =
            (cell_step * j < least || j > top ? 0.01f : 1) * (before_top ? 0.5f : 1);
        out[j] = arch::saturate<std::uint16_t>(slopes[j] * share * 1024 + 0.5f);
    }
}

} // namespace

void AlgoMisc::CalcSBMwMixLut(const std::uint32_t* lutA, const std::uint32_t* lutB,
                              const std::uint16_t* curve, const std::uint16_t* pClrProcLTMwMixLut,
                              std::uint16_t* out) const {
    constexpr std::int32_t all = 32768;
    PELLUM_CHECK(ASSERT, pClrProcLTMwMixLut);
    Levels levels, weights;
    for (std::int32_t i = 0; i < curve_points; ++i)
        levels[i] = through_table(lutB, through_table(lutA, through_cell(curve, curve_step * i)));
    const RisingPoints kept(levels, 0, curve_points - 1);
    const std::size_t uniqueCnt = kept.count;
    PELLUM_CHECK(ASSERT, uniqueCnt > 1);

    // Rounding leaves equal levels where the curve is nearly flat; the first of them counts.
    std::size_t knots = 0;
    auto smoothed = kept.curve();
    for (std::int32_t i = 0; i < curve_points; ++i)
        if (const std::int32_t level = smoothed(curve_step * i);
            knots == 0 || level > levels[knots - 1]) {
            levels[knots] = level;
            weights[knots++] = pClrProcLTMwMixLut[i];
        }
    LinearInterpolate<std::int32_t> weight({levels.data(), knots}, {weights.data(), knots});
    for (std::int32_t i = 0; i < curve_points; ++i)
        out[i] = static_cast<std::uint16_t>(std::clamp(weight(curve_step * i), 0, all));
}

void AlgoMisc::CalcHPPGridLut(const sCalcHPPGridLutConfig& config, std::uint32_t stride,
                              std::uint16_t* out, float gain, bool useLTM) const {
    const float strength = std::max(float(config.strength) / 4096, 1.0f / 255);
    const float weight = IspMath::OverGain({1.35f, 1, 0.65f, 0.3f}, gain);
    const auto scaled = [&](std::int32_t level) {
        return std::min(arch::saturate<std::int32_t>(float(level) * strength), full_level);
    };
    Levels before, behind;
    for (std::int32_t i = 0; i < curve_points; ++i) {
        before[i] =
            config.curveA != nullptr ? std::int32_t(config.curveA[i] & 0x1FFFF) : curve_step * i;
        if (strength < 1) before[i] = scaled(before[i]);
    }

    const std::uint16_t *last_cell = nullptr, *last_slopes = nullptr;
    for (std::size_t row = 0; row < config.gridHeight; ++row)
        for (std::size_t column = 0; column < config.gridWidth; ++column) {
            const std::uint16_t* const cell =
                !useLTM ? nullptr
                        : config.ltmCells + row * (config.ltmStride / 2) + column * cellPoints;
            std::uint16_t* const slopes = out + row * (stride / 2) + column * cellPoints;
            if (last_slopes != nullptr &&
                (!useLTM || std::equal(cell, cell + cellPoints, last_cell))) {
                std::copy_n(last_slopes, cellPoints, slopes);
                continue;
            }
            for (std::int32_t i = 0; i < curve_points; ++i) {
                const std::int32_t mapped = std::max(through_cell(cell, before[i]), 0);
                behind[i] = through_table(config.curveB, strength > 1 ? scaled(mapped) : mapped);
            }
            write_slopes(behind, weight, slopes);
            last_cell = cell;
            last_slopes = slopes;
        }
}
