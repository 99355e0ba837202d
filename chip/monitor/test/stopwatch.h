#pragma once
// What stopwatch.cpp and its host share.

#include <cstdint>

namespace stopwatch {

/// Registers of the host's model. A write to `work` makes it calculate for a long time.
enum Register : std::uint64_t {
    work = 0,
    physical_ticks = 8,
    virtual_ticks = 16,
    longest_step = 24
};
constexpr std::uint64_t address = 0x200000000;

constexpr std::uint32_t physical_period = 24'000, virtual_period = 48'000;

} // namespace stopwatch
