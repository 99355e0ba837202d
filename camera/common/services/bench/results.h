#pragma once
// How the benchmark's firmware tells its host what it has counted: a word for each result.

#include <cstdint>

inline constexpr std::uint64_t results_address = 0x240000000;

enum Result : std::uint32_t {
    decimation,
    noise_table,
    geometry,
    mappings,
    gravity,
    heap_bytes,
    result_count
};
