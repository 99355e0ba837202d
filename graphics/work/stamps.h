#pragma once
// The order of work among channels. On the main thread.

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

/// Takes over what the host has added to a channel.
void kqoConsumeChannels(wire::Channel* channel, std::uint32_t row, DataMaster kind);

/// Whether a pass would find something: work that is ready for one of the data masters in the mask
/// (bit n: data master n), or work that is done.
bool stamps_can_progress(std::uint32_t open_data_masters);

/// Passes over the work of one class for one data master. True when more urgent work has turned up:
/// the passes then start anew.
bool kqoDispatchStamps(std::uint32_t priority_class, DataMaster kind);
bool kqoFreeStamps(std::uint32_t priority_class, DataMaster kind);

/// What keeps work from going on until the host's queues are processed again.
struct kqoStampState {
    std::uint32_t host_requests;    ///< that the host hasn't answered
    std::uint32_t blocked_channels; ///< whose barriers name a channel that isn't there yet
    bool run_again;                 ///< a barrier may open at any time
};
extern kqoStampState kqoStamps;

} // namespace graphics
