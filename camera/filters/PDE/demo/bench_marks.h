#pragma once
// The benchmark's firmware writes to a mark before and after an operation, and its host counts the
// instructions in between.

#include <cstdint>

inline constexpr std::uint64_t depth_marks_address = 0x22BAB3F00;
inline constexpr int depth_rounds = 20; ///< of frames and of pairs

enum DepthOperation : std::uint32_t {
    measured_frame,
    measured_pair,
    decoded_reference,
    depth_operations
};
