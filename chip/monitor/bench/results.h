#pragma once
// Where a benchmark's firmware writes what it has counted: a word for each result.

#include <cstdint>

namespace bench {

inline constexpr std::uint64_t results_address = 0x240000000;

}
