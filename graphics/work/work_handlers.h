#pragma once
// Work on its way to the data masters and back. On the main thread.

#include "graphics/core/shared.h"

#include <cstdint>
#include <span>

namespace graphics {

void kqoInitDataMasters();  ///< at the start
void kqoResetDataMasters(); ///< after a loss of power
/// Starts the handlers anew if the host has asked for it.
void kqoResetWorkHandlers();

/// Whether work of this kind may start now.
bool kqoCanStartWork(DataMaster kind);

/// Why a data master is stopped.
enum class StopReason : std::uint32_t { compute = 1, vertex = 3, pixel = 7 };
/// Asks the GPU to stop what it runs, or only the channel's work, and waits until it has heard.
void kqoStopDataMaster(DataMaster kind, wire::Channel* work, StopReason reason);
/// False when no compute work runs.
bool kqoStopComputeForGraphics();

/// What runs, the oldest first. Either list may be absent. Answers how many there are.
std::uint32_t kqoFindOldestWork(DataMaster kind, std::span<wire::Channel*> channels,
                                std::span<wire::Command*> commands);

wire::QueueTable& queue_table(DataMaster kind);
/// The record in the channel's ring that a queue works on, null when there is none.
wire::Command* command_of(const wire::QueueEntry& work);

/// Moves entries back that the command-stream processor has released; true when none is left.
bool release_queue_entries(DataMaster kind);

} // namespace graphics
