#pragma once
// What differs between the detection's modes.

#include "alwayson/proximity/wire.h"

struct QuentiModeTraits {
    std::uint32_t period;   ///< of its scans, in microseconds
    std::uint8_t residency; ///< the state in which its time is booked
    std::uint8_t code;      ///< the state that it reports for "near"

    static constexpr QuentiModeTraits of(zeph::proximity::Mode mode) {
        using enum zeph::proximity::Mode;
        // clang-format off
        switch (mode) {
        case monitor:        return {50'000, 8, 2};
        case active:         return {16'667, 2, 1};
        case triggered:      return {13'333, 9, 1};
        case high_frequency: return {13'333, 10, 0};
        case low_power:      return {333'333, 4, 2};
        case packet:         return {16'667, 6, 16};
        case special:        return {16'667, 0, 0};
        default:             return {0, 0, 0};
        }
        // clang-format on
    }
};
