#pragma once

#include <cstdint>

namespace graphics {

/// Finds out what is wrong with the GPU. When it can't go on, tells the host, waits for that, and
/// puts the firmware's own state in order. On the recovery thread.
void KQOHALWaitForIdle();

/// Interrupt bits that have told of faults.
extern std::uint32_t kqoFaultStatus;

} // namespace graphics
