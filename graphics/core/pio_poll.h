#pragma once
// Waiting for a register with a time after which somebody gets to know.

#include "graphics/wire/host_config.h"

#include <cstdint>

namespace graphics {

struct PollTarget {
    wire::Window window;
    std::uint32_t offset;
    std::uint32_t expected;
    std::uint32_t mask;
    const char* name = nullptr; ///< who waits
};
/// Waits until the masked register has the value. After so many microseconds the firmware stops, if
/// the host wants that, or says so in the log and waits on, until the GPU is halted.
void kqoPIOPoll(const PollTarget& target, std::uint32_t microseconds);

} // namespace graphics
