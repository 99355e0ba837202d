#pragma once

#include <cstdint>

/// A property of the service "wakehint" in the counting firmware.
struct MotionCost {
    static constexpr std::uint32_t property = 0x7000;

    std::uint64_t instructions; ///< of the thread "vqa", since the property was first read
    std::uint64_t stack_used, stack_size;
};

/// Prints its figures. False when one is missed.
bool measure_attitude_filter();
