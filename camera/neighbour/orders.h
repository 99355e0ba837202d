#pragma once
// What the host can have a station do, in the host's buffer. The answer comes in the same shape.

#include <cstdint>

namespace neighbour {

enum class Verb : std::uint32_t {
    bind,   ///< to the rings
    unbind, ///< answers when the endpoint is idle
    ping,
    lend,      ///< a block, in which the buffers of later messages lie
    take_back, ///< that block
    send,      ///< one load, `count` times; `result` is how many were refused
    exchange,  ///< `count` loads, `window` at a time; answers when all have come back
    hold,      ///< what arrives stays; otherwise it goes back at once
    give_back, ///< all that was held, and from now on
    listen,    ///< `count` 0: the manager stops, and leaves its ring alone
    report,    ///< only the answer
    describe,  ///< the manager prints itself
};

struct Rings {
    std::uint32_t read, read_length;
    std::uint32_t write, write_length;
    std::uint32_t doorbell, doorbell_bit;
};

/// A message's. Buffers lie one behind the other from the start of the block on.
struct Load {
    std::uint32_t buffers = 0;
    std::uint32_t sub_packet = 0; ///< bytes, each its own number
};
inline constexpr std::uint32_t buffer_size = 0x800;
inline constexpr std::uint32_t block_size = 8 * buffer_size;

struct Order {
    Verb verb;
    Load load = {};
    std::uint32_t count = 1;
    std::uint32_t window = 1;
    Rings rings = {};

    // The answer.
    std::int32_t result = 0;
    std::uint32_t block = 0; ///< its address, after lend
    std::uint32_t state = 0; ///< of the endpoint
    std::uint32_t arrived = 0;
    Load last = {}; ///< of the latest arrival; the sub-packet as far as it is right
};

} // namespace neighbour
