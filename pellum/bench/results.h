#pragma once
// How the benchmark's firmware tells its host what it has counted.

#include <cstdint>

inline constexpr std::uint64_t results_address = 0x240000000;

enum class Operation : std::uint32_t { message, command, buffer };

/// Where a result is written: tenths of an instruction for one operation.
constexpr std::uint64_t result_offset(Operation operation, bool among_many) {
    return static_cast<std::uint64_t>(operation) * 8 + (among_many ? 4 : 0);
}

/// Counts everything and writes it to the results device, which the image has mapped there.
void count_operations(std::uintptr_t results);
