#pragma once
// Samples of the GPU's performance counters.

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

void kqoInitSampler();

enum class Mark : std::uint8_t { periodic, begin, end, block };
struct Sample {
    Mark mark;
    std::uint32_t data_master; ///< 3: of none
    std::uint32_t flags;
    std::uint32_t value;
    std::uint32_t identifier;
    const std::byte* work; ///< the work's record, or null
};
/// At the boundaries of work, and in between. Takes the command lock unless the caller has it.
void kqoSampleCounters(const Sample& sample);

/// What a begin mark of a command stream has opened. Under the command lock.
struct SamplerState {
    bool active;
    bool deferred_start; ///< the thread samples while a mark is open
    std::uint32_t value;
    std::uint32_t identifier;
};
extern SamplerState kqoSampler;

/// At every power-up while the host samples: the counters, and the timeline.
void kqoSetUpCounters();
void kqoStartCounterBlock();
void kqoStopCounterSampling();

/// Lets the thread come to rest when sampling has been switched off.
void let_sampler_finish();

} // namespace graphics
