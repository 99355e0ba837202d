#pragma once

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

/// Looks whether the work on the GPU gets on, and does what else is due from time to time. On the
/// main thread, once for each period of the progress timer.
void KQOAcceleratorCheckGPUProgress(std::uint32_t, std::uint32_t*);

/// Whether the host wants work to be watched at all.
inline bool has_progress_checks() {
    return kqoHostConfig.progress_period && kqoHostConfig.check_interval;
}

/// Compute work that was stopped for more urgent graphics work may go on, if that is done.
void release_compute();

} // namespace graphics
