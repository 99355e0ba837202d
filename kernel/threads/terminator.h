#pragma once
// The end of threads. A thread can't free the stack that it stands on, so it hands itself to the
// terminator's thread. In an image without a terminator, an entry that returns stops the firmware.

#include "kernel/threads/thread.h"

/// What a thread's KOR_THREAD_USER_VALUE means to the terminator. The function, if any, is called
/// when the thread is gone, with the thread list locked: it must neither create nor join threads.
struct kor_termination_callback {
    void (*function)(std::uint32_t id, void* argument);
    void* argument;
};

/// Starts the thread "Terminator". KOR_ST_NOT_PRESENT when it can't be created.
kor_status KOR_terminator_thread_init(void* stack, std::size_t stack_size, std::uint32_t priority);
/// Ends it, so that its stack may be freed. No other thread may be ending.
void KOR_terminator_thread_uninit();
/// Null while there is none.
kor_thread* _kor_terminator_thread();

/// Ends the calling thread. Returns only to the boot context (KOR_ST_NOT_PRESENT), and to a thread
/// that somebody resumes before it is reaped.
kor_status _kor_thread_terminate_self();

/// Waits until the thread has been reaped; returns at once if that has happened. KOR_ST_OVERLAP
/// when another thread waits for it already.
kor_status KOR_thread_join(kor_thread* thread);
