#pragma once
// What the benchmark's firmware and its host agree on. The firmware speaks through its log.

#include <cstdint>

inline constexpr std::uint32_t lent_buffer_size = 20480, lent_buffers = 4;

inline constexpr char figure_mark[] = "| "; ///< begins a line of the results
inline constexpr char pools_ready[] = "the pools are ready\n";
inline constexpr char all_within_limits[] = "finished: good\n",
                      some_above_limits[] = "finished: bad\n";
