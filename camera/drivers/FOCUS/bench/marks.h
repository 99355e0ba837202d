#pragma once
// The benchmarks' firmwares write here before and after their rounds.

#include <cstdint>

inline constexpr std::uint64_t mark_address = 0x22BAB3F00;
enum BenchMark : std::uint32_t {
    begin_row,
    position_row, ///< measure and drive a lens along three axes
    focus_row,    ///< the loop around that, for the focus alone
    both_loops_row,
    single_row, ///< measure and drive a lens that only focuses
    end_of_bench
};
/// On bus 1, and the streams' beside them.
inline constexpr std::uint8_t lens_address = 0x3C, single_address = 0x0C;
inline constexpr unsigned bench_rounds = 200;
