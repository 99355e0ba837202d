#pragma once
// What the scheduler asks of the processor: a place to keep a stopped thread, and a way to go on
// with another one. `aarch64/` keeps registers, `native/` a context inside a Linux process.
//
// Threads are switched in two places. On the way out of an interrupt the exception return goes on
// with whatever frame is current by then (_kor_arch_svc_handler chooses it). A thread that gives up
// the processor by itself calls _kor_frame_switch, which is far cheaper: a call has saved most
// registers already.

#include <cstddef>
#include <cstdint>
#include <span>

#ifdef FW_IMAGE
#include "kernel/aarch64/frame.h"
#else
#include "kernel/native/frame.h"
#endif

/// Where a new thread starts. It must not return.
using kor_trampoline = void (*)(void* argument, void (*entry)(void*));

/// Fills a zeroed frame so that its first run calls trampoline(argument, entry) on the given stack
/// with interrupts unmasked.
void _kor_frame_prepare(kor_frame* frame, kor_trampoline trampoline, void (*entry)(void*),
                        void* argument, std::byte* stack_base, std::size_t stack_size);

/// The thread of this frame will never run again.
void _kor_frame_release(kor_frame* frame);

/// From now on what runs since the start is a thread, kept in this zeroed frame.
void _kor_frame_adopt_boot_context(kor_frame* frame);

/// The frame that the next exception saves into and its return restores from: replacing it on the
/// way out of an exception is the thread switch. Null until the boot context has become a thread.
kor_frame* _kor_frame_current();
void _kor_frame_set_current(kor_frame* frame);

// For crash logs.
/// Where the stopped context would have gone on.
std::uint64_t _kor_frame_program_counter(const kor_frame* frame);
/// The registers as the host's tools know them. Empty without a frame, and where there are none.
std::span<const std::byte> _kor_frame_registers(const kor_frame* frame);
/// True when it wasn't a thread's code that was stopped.
bool _kor_frame_is_in_kernel(const kor_frame* frame);
/// The 16 bytes that tell this image from all others.
const std::byte* _kor_arch_image_uuid();

extern "C" {
/// Keeps the calling thread in the current frame, makes `next` current and goes on there. Returns
/// when the caller's frame has become current again. Thread context, IRQ masked before and after.
void _kor_frame_switch(kor_frame* next);

/// The scheduler's choice, for the way out of an exception: makes the frame of the thread to go on
/// with current. Exception context.
void _kor_arch_svc_handler();

/// The end of every way to stop.
[[noreturn]] void _kor_halt();

/// Sleeps until an interrupt is pending, in the way that this kind of processor needs.
void _kor_arch_wait_for_interrupt();

/// Serves an interrupt, in exception context. Not zero when a thread switch was asked for: the
/// choice above follows at once.
std::uint32_t _kor_arch_interrupt();
/// Serves a fast interrupt, which the host raises to get a crash report.
void _kor_arch_fast_interrupt();
}
