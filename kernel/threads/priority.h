#pragma once
// A thread is as urgent as the most urgent thread that it holds up. IRQ is masked.

#include <cstdint>

struct kor_thread;

/// Brings the effective priority up to date after a change of the locks that the thread holds or of
/// who waits for them, and that of whoever holds up the thread in turn.
void _kor_thread_update_priority(kor_thread* thread);
