/*
 * Converts the chip's voltages to temperature and resistance, and its fuse and fault bits to a
 * state and texts.
 */
#include "camera/drivers/STROBE/laser/dunmor.h"

#include "arch/saturate.h"

#include <cmath>

namespace dunmor {

/// A thermistor of 10 kΩ at 25 degrees, under 15 kΩ and 1.8 V.
float module_celsius(float volts) {
    constexpr double beta = 3350.5, usual = 298.15, zero = 273.15;
    // The divider gives the resistance, here relative to 10 kΩ. At 0.72 V it is 10 kΩ, the
    // logarithm is 0 and the result 25 degrees.
    const double ratio = volts * 15'000 / (1.8 - volts) / 10'000;
    return static_cast<float>(beta * usual / (std::log(ratio) * usual + beta) - zero);
}

// The trace is the upper part of a divider above 25 kΩ: 0.9 V means 25 kΩ, and 0 V gives infinity.
float trace_ohms(float volts) { return static_cast<float>(25'000 / volts * (1.8 - volts)); }

bool is_whole(float volts) {
    const float ohms = trace_ohms(volts);
    return volts != 0 && ohms != 0 && std::isfinite(ohms);
}

std::uint8_t scaled(std::uint16_t intensity, float scale) {
    return arch::saturate<std::uint8_t>(static_cast<float>(intensity) * scale);
}

// In the order of State. unknown has no name here, so it must not be used as an index.
const char* const state_names[] = {"UNARMED", "ARMED", "SOFT BRICKED", "HARD BRICKED"};

State state_of(std::uint8_t fuses, std::span<const std::uint8_t, 3> faults) {
    constexpr std::uint8_t trace_test = 0x40;
    if ((faults[0] | faults[1] | faults[2]) == 0) return armed;
    const bool is_hard = (fuses & 0x3F) != 0;
    // The trace test alone doesn't make a soft brick: a first register of 0x40 is hard_bricked
    // with a fuse set, and unknown without.
    if (!is_hard && ((faults[0] & ~trace_test) | faults[1] | (faults[2] & 0x03)) != 0)
        return soft_bricked;
    if (is_hard && ((faults[0] & trace_test) | (faults[2] & 0x7E)) != 0) return hard_bricked;
    return unknown;
}

const char* const fault_texts[3][8] = {
    {"RDF_LO (Tamper trace)", "RDF_HI (Tamper trace)", "OCP", "PLM", "TFP_HI (Over Temp)",
     "TFP_LO (Under Temp)", "BIST_RDF", "BIST_OCP"},
    {"VDDA UVLO (Under-voltage)", "VLDO UVLO (Under-voltage)",
     "VDDLASER UVLO (Under-voltage) - Expected on Dunmor fault...", "VDDLASER OVLO (Over-voltage)",
     "Clock", "Soft Start", "Slow Discharge",
     "Current DAC Limit (IDAC_LIM) - Expected on Dunmor fault..."},
    {"Input (WILL) - Expected on Dunmor fault...", "NVM", "RDF Hard Window Low",
     "RDF Hard Window High", "VF", "VF BIST", "Brick", nullptr}};

} // namespace dunmor
