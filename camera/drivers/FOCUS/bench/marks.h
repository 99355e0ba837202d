#pragma once
// The benchmark's firmware writes here before and after its rounds.

#include <cstdint>

inline constexpr std::uint64_t mark_address = 0x22BAB3F00;
inline constexpr std::uint8_t lens_address = 0x3C; ///< on bus 1, and the stream's beside it
inline constexpr unsigned bench_rounds = 200;
