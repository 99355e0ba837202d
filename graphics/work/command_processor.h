#pragma once
// The interpreter of the host's command streams.

#include "graphics/core/gpu.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"

#include <cstdint>

namespace graphics {

/// Runs every queue that can go on. On the interrupt thread, under kqoInterruptLock.
void kqoProcessCommand();

/// The same, unless the GPU is halted, and out of the way of the counter sampler.
inline void process_commands() {
    if (kqoGPUHalted) return;
    if (!kqoInitRecord->sampling.enabled) return kqoProcessCommand();
    const kor_lock_guard guard(kqoCommandLock);
    kqoProcessCommand();
}

/// For failure reports: bit 0 while it runs, bits 1 to 3 the scheduler it is at.
std::uint32_t command_processor_state();

} // namespace graphics
