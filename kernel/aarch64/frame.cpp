#include "kernel/aarch64/symbols.h"
#include "kernel/port.h"

namespace {
// Backtraces end where a frame pointer has this value.
constexpr std::uint64_t backtrace_stop_marker = 0x7777777777777700;
constexpr std::uint64_t floating_point_enabled = 0x300000;
} // namespace

void _kor_frame_prepare(kor_frame* frame, kor_trampoline trampoline, void (*entry)(void*),
                        void* argument, std::byte* stack_base, std::size_t stack_size) {
    frame->x[0] = reinterpret_cast<std::uintptr_t>(argument);
    frame->x[1] = reinterpret_cast<std::uintptr_t>(entry);
    frame->x[29] = backtrace_stop_marker;
    frame->sp = (reinterpret_cast<std::uintptr_t>(stack_base) + stack_size) & ~std::uintptr_t{15};
    frame->pc = reinterpret_cast<std::uintptr_t>(trampoline);
    frame->pstate = PSTATE_THREAD;
    frame->fp_enable = floating_point_enabled;
}

void _kor_frame_release(kor_frame*) {}

void _kor_frame_adopt_boot_context(kor_frame* frame) {
    frame->fp_enable = floating_point_enabled;
    _kor_frame_set_current(frame);
}

std::uint64_t _kor_frame_program_counter(const kor_frame* frame) { return frame->pc; }

std::span<const std::byte> _kor_frame_registers(const kor_frame* frame) {
    return std::as_bytes(std::span(frame, frame ? 1 : 0));
}

bool _kor_frame_is_in_kernel(const kor_frame* frame) {
    constexpr std::uint64_t level = 3 << 2, own_stack_pointer = 1;
    return frame && (frame->pstate & level) && (frame->pstate & own_stack_pointer);
}

const std::byte* _kor_arch_image_uuid() {
    constexpr std::size_t place = 16;
    return _kor_boot_header + place;
}
