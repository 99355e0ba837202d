#pragma once
// The benchmark's firmware writes to a mark before and after the rounds of each operation, and its
// host counts the instructions in between.

#include <cstdint>

inline constexpr std::uint64_t marks_address = 0x22BAB3F00;
inline constexpr std::uint8_t bench_device = 0x10; ///< on bus 1
inline constexpr unsigned bench_rounds = 200;

enum BusOperation : std::uint32_t { waited_write, queued_write, waited_read, bus_operations };
