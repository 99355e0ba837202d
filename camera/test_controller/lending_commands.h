#pragma once
// The test controller does with lent buffers, step by step, what filters do.

#include "camera/test_controller/test_commands.h"

#include <cstddef>

namespace camera {

struct LendingCommand {
    static constexpr std::uint32_t pools = 31;    ///< identifiers
    static constexpr std::uint32_t places = 128;  ///< for buffers that the firmware holds
    static constexpr std::uint32_t refused = ~0u; ///< as an answer
    static constexpr std::byte paint{0xc3};

    enum class Action : std::uint32_t {
        configure, ///< `pool` gets `count` descriptors for one plane of `value` bytes
        take,      ///< from `pool`, and paints `count` bytes of it. Answers its place, and its tag
        show,      ///< the buffers at `count` places, with pin `value`, and the tag as extra record
        release,   ///< the buffer at place `value`
        recycle,   ///< `value` is the mode of `pool`
        in_flight, ///< answers how many buffers of `pool` the host hasn't got back
        finish,    ///< all pools go, and their manager; the host has all buffers
    };

    TestOpcode opcode = TestOpcode::lending;
    Action action = {};
    std::uint32_t pool = 0;
    std::uint32_t value = 0; ///< also the answer
    std::uint32_t count = 0;
    std::uint32_t place[8] = {};
    std::uint64_t tag = 0;
};

} // namespace camera
