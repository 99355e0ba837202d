#pragma once
// Foreground is work of every class but the least urgent. Performance follows it alone.

#include <cstdint>

namespace graphics {

/// Work of this class starts, or with `starting` false something may have ended. On the main
/// thread.
void kqoAccountActiveTime(bool starting, std::uint32_t priority_class);

// Parts of it, for those who know what is the case. For the power thread, too, which may have
// interrupted the main thread: whoever changes the times masks interrupts.
void enter_foreground_idle();
void leave_foreground_idle();

} // namespace graphics
