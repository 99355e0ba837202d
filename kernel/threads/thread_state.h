#pragma once
// The ways in which a thread stops by its own or another's wish, and comes back.

struct kor_thread;

/// Only a runnable thread can be suspended. The calling one returns when somebody resumes it.
void _kor_thread_suspend(kor_thread* thread);
/// For a suspended or waiting thread. Others are left alone: a thread that is blocked on a lock or
/// a semaphore goes on only through that.
void _kor_thread_resume(kor_thread* thread);
/// The calling thread waits until its wait object is cleared; not at all when it is already.
void _kor_thread_wait();
