#pragma once

#include <cstdint>

namespace graphics {

/// Looks whether the work on the GPU gets on, and does what else is due from time to time. On the
/// main thread, once for each period of the progress timer.
void KQOAcceleratorCheckGPUProgress(std::uint32_t, std::uint32_t*);

/// Compute work that was stopped for more urgent graphics work may go on, if that is done.
void release_compute();

} // namespace graphics
