#pragma once
// What the benchmark's firmware counts.

#include <cstdint>

enum Operation : std::uint32_t { message, command, buffer };

constexpr std::uint32_t result_of(Operation operation, bool among_many) {
    return 2 * operation + (among_many ? 1 : 0);
}

/// Counts everything. The results' registers have been mapped.
void count_operations();
