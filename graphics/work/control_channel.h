#pragma once
// The firmware's own channel. Only the command-stream processor may touch a slot, so a stop is a
// stream like any other, on a scheduler of its own. On the main thread, without a lock.

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

/// The slots that are to stop: all of a data master.
enum class StopReason : std::uint32_t { compute = 1, vertex = 3, pixel = 7 };
/// Asks the GPU to stop what it runs, or only the channel's work, and waits until it has heard.
void kqoStopDataMaster(DataMaster kind, wire::Channel* work, StopReason reason);
/// The compute work ends for good. False when none runs.
bool kqoStopComputeForGraphics();

} // namespace graphics
