#pragma once
// What the benchmark's firmware counts.

#include <cstdint>

enum Operation : std::uint32_t {
    take_and_give,
    give_to_waiter,
    yield,
    allocate_and_free,
    send_and_receive,
};
