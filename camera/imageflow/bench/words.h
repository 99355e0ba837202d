#pragma once
// What the benchmark's firmware and its host agree on, besides the words of its log.

#include <cstdint>

inline constexpr std::uint32_t lent_buffer_size = 20480, lent_buffers = 4;
inline constexpr char pools_ready[] = "the pools are ready\n";
