#pragma once
// What a time-of-flight projector shows of itself, so that the host can tell whether it is safe.

#include <cstddef>
#include <cstdint>

struct sCIspTofProjectorCompliance {
    static constexpr std::uint8_t noBank = 4;

    struct Measured {
        float volts, value;
    };

    std::uint8_t bank; ///< from the host: whose headroom it wants
    std::uint8_t intensity;
    std::uint8_t reserved0[10];
    Measured trace; ///< over the lens, in ohms
    float headroom;
    Measured fifths;     ///< channel 8
    Measured shunt;      ///< channel 3
    Measured thermistor; ///< in degrees Celsius
    Measured chip;
    std::uint32_t reserved1;
    std::uint8_t arming, faults[3], sequencer, armingType;
    std::uint8_t reserved2[2];
};
static_assert(offsetof(sCIspTofProjectorCompliance, trace) == 12 &&
              offsetof(sCIspTofProjectorCompliance, fifths) == 24 &&
              offsetof(sCIspTofProjectorCompliance, chip) == 48 &&
              offsetof(sCIspTofProjectorCompliance, arming) == 60 &&
              offsetof(sCIspTofProjectorCompliance, armingType) == 65);
