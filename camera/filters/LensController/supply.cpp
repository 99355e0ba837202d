/*
 * Works out the code for the voltage supply from a board's resistances, the currents of two
 * modules and the temperature. A caller picks a row from one of the two exported tables, and
 * supply_code finds the coil that needs the highest voltage, adds headroom and margin, and turns
 * the result into steps. Nothing is kept between calls.
 */
#include "camera/filters/LensController/supply.h"

#include <algorithm>
#include <cmath>

namespace lens {

namespace {

using camera::LensSupply;

constexpr SupplyRow esko[] = {
    {LensSupply::q36, 0.097f, {{{14, 14, 16}, 0.113f + 0.117f + 0.0653f + 0.1362f + 0.002f}, {}}},
    {LensSupply::q33, 0.08f, {{{14, 14, 16}, 0.085f + 0.122f + 0.1136f + 0.103f + 0.005f}, {}}},
    {LensSupply::q37,
     0.072f,
     {{{14, 14, 16}, 0.119f + 0.1f + 0.0613f + 0.0749f + 0.03f},
      {{13.131f, 13.988f, 13.338f}, 0.097f + 0.111f + 0.0537f + 0.0784f + 0.002f}}},
};
constexpr SupplyRow fiske[] = {
    {LensSupply::q5x,
     0.101f,
     {{{14, 14, 16}, 0.216f + 0.202f + 0.104f + 0.114f + 0.07f},
      {{13.131f, 13.988f, 13.338f}, 0.108f + 0.101f + 0.083f + 0.056f + 0.033f}}},
    {LensSupply::w59,
     0.086f,
     {{{14, 14, 16}, 0.163f + 0.115f + 0.083f + 0.115f + 0.033f}, {{14, 14, 16}, 0}}},
};

} // namespace

constinit const std::span<const SupplyRow> esko_supplies = esko, fiske_supplies = fiske;

int supply_code(const SupplyRow& board, const sDynamicVoltageCurrent (&currents)[2],
                float temperature, float margin) {
    constexpr float ampere = 4.8f / 32768, copper = 0.00404f, headroom = 0.1f + 0.2f;
    constexpr float lowest = 1.8f, highest = 3.0f, step = 0.00625f;
    const float warmth = (temperature - 25) * copper + 1;
    float drawn[2][3], sums[2] = {};
    for (const int m : {0, 1}) {
        const std::int16_t counts[] = {currents[m].oisX, currents[m].oisY, currents[m].focus};
        for (const int coil : {0, 1, 2})
            sums[m] += drawn[m][coil] = std::abs(static_cast<float>(counts[coil])) * ampere;
    }
    float volts = 0;
    for (const int m : {0, 1}) {
        // The shared stretch carries both modules' current, the stretch after the parting just its
        // own. A module left as {} has no resistance there, but its current still adds to the drop
        // in the common part.
        const float lost =
            (sums[0] + sums[1]) * warmth * board.common + sums[m] * warmth * board.module[m].series;
        for (const int coil : {0, 1, 2})
            volts = std::max(volts, headroom + lost +
                                        warmth * drawn[m][coil] * board.module[m].coils[coil]);
    }
    // Clamping first keeps the code within 0 and 192, and the cast rounds down: 2.1815 V gives
    // 61.04, so 61.
    return static_cast<int>((std::clamp(volts + margin, lowest, highest) - lowest) / step);
}

} // namespace lens
