#pragma once
// What the benchmark's firmware counts.

#include <cstdint>

enum Result : std::uint32_t { decimation, noise_table, geometry, mappings, gravity, heap_bytes };
