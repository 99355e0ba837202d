#pragma once
// What the scheduler asks of the processor: a place to keep a stopped thread, and a way to enter
// the kernel so that another thread may leave it. `aarch64/` saves registers in its exception
// vectors; `native/` switches contexts inside a Linux process.

#include <cstddef>
#include <cstdint>

#ifdef FW_IMAGE
#include "kernel/aarch64/frame.h"
#else
#include "kernel/native/frame.h"
#endif

/// Fills a zeroed frame so that its first run calls trampoline(argument, entry) on the given stack.
void _kor_frame_prepare(kor_frame* frame, void (*trampoline)(void* argument, void (*entry)(void*)),
                        void (*entry)(void*), void* argument, std::byte* stack_base,
                        std::size_t stack_size);

/// The frame that the next exception saves into and its return restores from: replacing it on the
/// way out of an exception is the thread switch. Null until the boot context has become a thread.
kor_frame* _kor_frame_current();
void _kor_frame_set_current(kor_frame* frame);

/// The system call: enters _kor_arch_svc_handler in exception context and returns when the calling
/// thread runs again.
void _kor_service_call();
