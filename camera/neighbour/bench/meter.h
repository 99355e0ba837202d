#pragma once
// Counts a firmware's instructions, as the line of its host's doorbell.

#include "chip/device.h"
#include "chip/monitor/instructions.h"
#include "chip/monitor/world.h"

#include <utility>

namespace neighbour {

/// A firmware rings its host's doorbell on its own processor, which is the one that counts.
struct Meter final : chip::Line {
    void set(bool level) override {
        if (std::exchange(rung, level) || !level) return;
        chip::monitor::count_instructions();
        instructions = static_cast<std::uint32_t>(chip::monitor::instructions());
        chip::monitor::world::call_host();
    }
    bool rung = false;
    std::uint32_t instructions = 0;
};

} // namespace neighbour
