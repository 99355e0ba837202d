#pragma once
// What the firmware of the demonstration and of the benchmark and their host agree on.

#include <cstdint>

namespace isp_demo {

inline constexpr std::uintptr_t power_manager = 0xfb704000;
/// A write here starts the host's count of instructions, the next one ends it.
inline constexpr std::uintptr_t stopwatch = 0xfb708000;

// The firmware speaks through its log.
inline constexpr char shown_mark[] = "| "; ///< begins a line that the host shows
/// A picture to be saved: its name, width, height and stride, and the addresses of its two planes.
inline constexpr char picture_line[] = "picture %31s %u %u %u %lx %lx\n";
inline constexpr char ended_well[] = "finished: good\n", ended_badly[] = "finished: bad\n";

} // namespace isp_demo
