// From the first instruction in the kernel's own address space to the application's main.

#include "arch/processor.h"
#include "arch/round_up.h"
#include "arch/translation.h"
#include "kernel/aarch64/stack_guard.h"
#include "kernel/aarch64/start.h"
#include "kernel/aarch64/symbols.h"
#include "kernel/abort.h"
#include "kernel/boot/patchbay.h"
#include "kernel/boot/processor_kind.h"
#include "kernel/boot/start.h"
#include "kernel/memory/mmu.h"
#include "kernel/port.h"
#include "kernel/power/power_context.h"

#include <algorithm>
#include <cstring>

extern "C" int application_main(int) asm("main");

namespace {

/// Clears memory around the stack in use.
void clear(std::byte* from, std::byte* to) {
    std::byte* const before_stack = std::clamp<std::byte*>(_kor_init_stack_start, from, to);
    std::byte* const after_stack = std::clamp<std::byte*>(_kor_init_stack_end, from, to);
    std::memset(from, 0, static_cast<std::size_t>(before_stack - from));
    std::memset(after_stack, 0, static_cast<std::size_t>(to - after_stack));
}

void clear_zero_filled_data() {
    auto* const given = reinterpret_cast<std::byte*>(_kor_patch__zerofill_start.get());
    std::byte* const start = given ? given : _kor_zerofill_start;
    const std::size_t length = _kor_patch__zerofill_length.get();
    clear(start, length ? start + length : start + (_kor_zerofill_end - _kor_zerofill_start));
}

/// The loader wants the data segment to run elsewhere and has left the copying to the kernel. The
/// patches are there already, for they have told so.
void relocate_data_segment(const kor_start_record& start, kor_translation_tables& tables) {
    if (_kor_patch__dseg_relocate.get() != 1) return;
    std::byte* const first = _kor_patchbay_end;
    // What follows has no content to copy: the page tables and the stacks are in use by now.
    const std::size_t length = std::min(_kor_patch__dseg_copy_length.get(),
                                        static_cast<std::size_t>(_kor_boot - _kor_data_segment));
    const std::size_t skipped = static_cast<std::size_t>(first - _kor_data_segment);
    if (length <= skipped) return;
    if (const std::uint64_t source = _kor_patch__dseg_virt_source.get()) {
        std::memcpy(first, reinterpret_cast<std::byte*>(source) + skipped, length - skipped);
        return;
    }
    if (start.text_offset == start.data_offset) return; // it lies where it was loaded

    // Through a window of one page after the image.
    constexpr auto memory = *kor_descriptor::from_flags(kor_map::read | kor_map::write_back);
    const std::size_t page = KOR_image.layout.page_size();
    const auto image_end = reinterpret_cast<std::uintptr_t>(__image_end);
    const std::uintptr_t window = arch::round_up(image_end, page);
    const auto segment = reinterpret_cast<std::uintptr_t>(_kor_data_segment);
    for (std::size_t at = 0; at < length; at += page) {
        tables.map(segment + at + start.text_offset, window, page, memory);
        const std::size_t from = std::max(at, skipped), to = std::min(at + page, length);
        if (from < to)
            std::memcpy(_kor_data_segment + from,
                        reinterpret_cast<std::byte*>(window) + (from - at), to - from);
    }
    tables.unmap(window, page);
}

} // namespace

extern "C" [[noreturn]] void _kor_arm_start_bootstrap_area(kor_start_record* start) {
    ARCH_WRITE(vbar_el1, reinterpret_cast<std::uintptr_t>(_kor_arch_vectors));
    ARCH_WRITE(tpidr_el0, reinterpret_cast<std::uintptr_t>(_kor_thread_pointer));
    _kor_frame_set_current(nullptr);
    arch::instruction_barrier();
    arch::serror_enable();

    clear_zero_filled_data();
    relocate_data_segment(*start, start->tables);
    std::memcpy(_kor_data_start, _kor_data_source,
                static_cast<std::size_t>(_kor_data_end - _kor_data_start));
    arm_hb_sleep_count = arm_hb_wake_count = 0; // they outlive a sleep, but not a cold start
    _kor_arch_cpu_tune();                       // not earlier: it may stop, which needs the data
    if (const std::uint32_t frequency = _kor_patch_armv8_timer_frequency.get())
        ARCH_WRITE(cntfrq_el0, frequency);

    _kor_start_services(start->tables);
    _kor_stack_guard_init();
    for (auto initialiser = _kor_initialisers_start; initialiser != _kor_initialisers_end;
         ++initialiser)
        (*initialiser)();
    application_main(0);
    _kor_abort_with_code(kor_abort_code::main_returned);
}
