#pragma once
// Time slices, for images that ask for them: runnable threads of one priority take turns.

#include <cstdint>

/// Like _kor_scheduler_init, and from now on no thread keeps its equals waiting for longer than the
/// quantum, in microseconds. The timers must have started before two equals are runnable.
void _kor_scheduler_init_quantum(std::uint32_t flags, std::uint64_t quantum);
