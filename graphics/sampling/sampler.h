#pragma once
// Samples of the GPU's performance counters: at the boundaries of work, and in between. The GPU's
// own timeline block writes other samples by itself; marks tell it what they belong to.

#include "graphics/wire/command.h"

#include <cstdint>

namespace graphics {

void kqoInitSampler();

enum class Mark : std::uint8_t { periodic, begin, end, blocks };
inline constexpr std::uint32_t no_data_master = 3;

struct Sample {
    Mark mark;
    std::uint32_t data_master = no_data_master;
    std::uint32_t flags = 0;
    std::uint32_t value = ~0u;
    std::uint32_t identifier = ~0u;
    const wire::Command* work = nullptr;
};
/// Takes the command lock unless the caller has it.
void kqoSampleCounters(const Sample& sample);

/// Under the command lock.
struct SamplerState {
    std::uint32_t open_marks; ///< a bit for each slot; as long as there is one the thread samples
    bool deferred_start;      ///< the thread has something to do
    std::uint32_t value;      ///< of the mark that was opened last
    std::uint32_t counter_blocks;
};
extern SamplerState kqoSampler;

/// The next sample has nothing to be compared with.
void forget_last_sample();

/// Closes all marks, and lets the thread come to rest.
void stop_sampler();
/// Lets the thread come to rest once nobody wants samples any more.
void let_sampler_finish();

} // namespace graphics
