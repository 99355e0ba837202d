#pragma once

#include <cstdint>

namespace graphics {

/// Looks whether the work on the GPU gets on, and does what else is due from time to time. On the
/// main thread, once for each period of the progress timer.
void KQOAcceleratorCheckGPUProgress(std::uint32_t, std::uint32_t*);

} // namespace graphics
