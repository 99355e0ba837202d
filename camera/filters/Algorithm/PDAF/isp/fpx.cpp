// Crosstalk between a focus pixel and its four neighbours.

#include "camera/filters/Algorithm/PDAF/isp/words.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/focus_pixels/settings.h"
#include "pellum/check.h"

#include <iterator>

namespace PDAF::ISP {

// Fills the words that switch the crosstalk block and lay its calibration maps under the window.
// Gen() turns the block off under binning and calls GenTables() only on request; otherwise the
// earlier table stays. Steps and starts are fractions of a map cell, with 26 and 10 fraction bits.
void FPX::Gen(const Sensor& sensor, const Input& input) {
    PELLUM_CHECK(PRE, (input.startX % 2) == 0);
    PELLUM_CHECK(PRE, (input.startY % 2) == 0);
    const bool binned = input.binningX > 1 || input.binningY > 1;
    set_bits(control, 0, 3, 4u | (input.enable && !binned));
    if (input.loadTables) GenTables(sensor.pUnit);
    set_bits(shift, 0, 4, 10);
    // The maps span the sensor in 8 cells each way.
    const int cellX = (sensor.pDescr->sizeX + 7) / 8, cellY = (sensor.pDescr->sizeY + 7) / 8;
    set_bits(gridStepX, 0, 26, static_cast<std::uint32_t>((input.binningX << 26) / cellX));
    set_bits(gridStepY, 0, 26, static_cast<std::uint32_t>((input.binningY << 26) / cellY));
    set_pair(gridStart, 14, input.startX * 1024 / cellX, input.startY * 1024 / cellY);
}

void FPX::GenTables(const SensorUnit* unit) {
    if (unit == nullptr) {
        std::fill_n(crosstalk, std::size(crosstalk), 0u);
        return;
    }
    const std::int16_t* next = unit->nvm.xtalk[0][0][0];
    // The pointer runs through the maps in storage order. Masking to a byte keeps a negative
    // value's sign bits out of the product: -11 becomes 0xF5F5F5.
    for (std::uint32_t& entry : crosstalk)
        set_bits(entry, 0, 24, (*next++ & 0xFFu) * 0x010101);
}

} // namespace PDAF::ISP
