#pragma once
// The control processor's own power. It may go off only after the GPU.

#include <cstdint>

namespace graphics {

/// From now on the kernel tells of its power states.
void follow_local_power();

/// The GPU is off: lets a processor go that waits for it, and returns when that is back. Without
/// one the processor stays awake for a moment, in case that there is more work.
void kqoReleaseLocalPowerDown();
/// The GPU is on: whoever wants to sleep from now on has to wait again.
void hold_local_power();

/// A value that some hosts have for the power manager.
void set_power_manager_value();

/// Lets everybody go who waits for a GPU that has failed.
void signal_local_power_release();

} // namespace graphics

/// The kernel tells how deeply the processor may sleep from now on: 0 without power.
void KOR_platform_set_minimum_power_state(std::uint32_t state);
