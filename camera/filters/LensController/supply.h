#pragma once
// How much voltage the coils of the rear cameras' actuators need, from what they draw: their own
// resistance and that of the way to them.

#include "camera/system/traits/board_traits.h"

#include <cstdint>
#include <span>

/// In counts of 4.8/32768 A.
struct sDynamicVoltageCurrent {
    std::int16_t oisX, oisY, focus;
};

namespace lens {

/// The way of one module's current, in ohms at 25 °C.
struct SupplyPath {
    float coils[3]; ///< as in sDynamicVoltageCurrent
    float series;   ///< from where the modules' ways part
};

struct SupplyRow {
    camera::LensSupply boards;
    float common; ///< ohms that both modules share
    SupplyPath module[2];
};
extern const std::span<const SupplyRow> esko_supplies, fiske_supplies;

/// The supply's code, in steps of 6.25 mV above 1.8 V. `margin` is in volts.
int supply_code(const SupplyRow& board, const sDynamicVoltageCurrent (&currents)[2],
                float temperature, float margin);

} // namespace lens
