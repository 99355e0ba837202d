#pragma once
// How the benchmark's firmware tells its host what it has counted.

#include <cstdint>

inline constexpr std::uint64_t results_address = 0x2f0000000;

/// The offset of a result: tenths of an instruction for each operation.
enum class Operation : std::uint32_t {
    take_and_give = 0,
    give_to_waiter = 4,
    yield = 8,
    allocate_and_free = 12,
    send_and_receive = 16,
};
