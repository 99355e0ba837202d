#pragma once
// The order of work among channels: a graph with a row for each channel that has work, and in it an
// entry for each command. On the main thread, unless a line says otherwise.

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

/// Takes over what the host has added to a channel, and to those that were waiting for it.
void kqoConsumeChannels(wire::Channel* channel, std::uint32_t row, DataMaster kind);

/// Whether a pass would find something: work that is ready for one of the data masters in the mask
/// (bit n: data master n), or work that is done.
bool stamps_can_progress(std::uint32_t open_data_masters);

/// Whether there is work that is ready, or done and not retired, for whichever data master.
bool has_open_stamps();

/// Submits what is ready and retires what is done, class by class, until more urgent work turns up.
/// False when there was nothing that could be done.
bool run_stamp_passes();
/// Only retires, but everything.
void free_all_stamps();

/// Passes over the work of one class for one data master. True when more urgent work has turned up:
/// the passes then start anew.
bool kqoDispatchStamps(std::uint32_t priority_class, DataMaster kind);
bool kqoFreeStamps(std::uint32_t priority_class, DataMaster kind);

/// The entry's work is done: what has waited for it may start. On any thread.
void complete_stamp(wire::kqoStampEntry& entry);

/// A render that has to run although its vertex work isn't done.
struct EarlyRender {
    std::uint32_t row, entry;
    std::uint32_t vertex_row;
};
/// On the interrupt thread.
void request_partial_render(std::uint32_t vertex_slot, const EarlyRender& render);

/// Forgets all work.
void reset_stamps();

/// What keeps work from going on until the host's queues are processed again.
struct kqoStampState {
    std::uint32_t host_requests; ///< that the host hasn't answered
    bool run_again;              ///< a barrier may open at any time
};
extern kqoStampState kqoStamps;

} // namespace graphics
