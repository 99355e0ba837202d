#pragma once
// How the benchmark's firmware tells its host what it has counted: tenths of an instruction.

#include <cstdint>

inline constexpr std::uint64_t results_address = 0x240000000;

enum Operation : std::uint32_t { plain_command, filter_setting, filter_query, operations };
