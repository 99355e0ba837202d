// From the reset's code to the firmware's. Until the memory has a description it behaves like a
// device, which takes no unaligned accesses: the first thing here is such a description.

#include "platform/lindu/start.h"

#include "arch/processor.h"
#include "arch/translation.h"
#include "pellum/memory/heap.h"
#include "platform/lindu/memory.h"
#include "rtxc/exception.h"

#include <algorithm>
#include <array>

// From the linker script.
extern std::byte __bss_start[], __bss_end[], __data_start[], __data_end[], __data_copy[];
extern std::byte __heap_start[];
extern std::byte __text_start[], __text_end[], __cstring_start[], __cstring_end[], __const_start[],
    __const_end[], __common_start[], __common_end[], __noinit_start[], __noinit_end[];
extern "C" void (*const __init_array_start[])();
extern "C" void (*const __init_array_end[])();
extern std::byte __thread_pointer[];
extern std::byte lindu_boot_stacks[];

// Loaded with the image, and never touched by a start.
[[gnu::section(".restart")]] std::uint64_t bsp_restart_cntr = 0;
std::uint64_t suspended = 0;

const std::uint64_t lindu::alias_bit = 1ull << 32;

namespace {

// The RAM at its own address, uncached, in the pages that the reset has chosen.
constexpr std::uint64_t early_page = 1 << 16;
alignas(4096) constexpr auto early_table = [] {
    constexpr std::uint64_t page = 3, uncached = 2 << 2, accessed = 1 << 10;
    std::array<std::uint64_t, 512> entries{};
    for (std::uint64_t i = 0; i < lindu::ram_size / early_page; ++i)
        entries[i] = i * early_page | page | uncached | accessed;
    return entries;
}();

void describe_memory() {
    arch::set_translation_table(arch::Half::lower,
                                reinterpret_cast<std::uintptr_t>(early_table.data()));
    arch::translation_invalidate_all();
    arch::set_system_control(arch::system_control() | arch::system_control_bits::translation);
}

/// Memory as the image has it, however often it has started.
void cinitialize() {
    const std::size_t size = static_cast<std::size_t>(__data_end - __data_start);
    if (bsp_restart_cntr == 0)
        std::copy_n(__data_start, size, __data_copy);
    else
        std::copy_n(__data_copy, size, __data_start);
    std::fill(__bss_start, __bss_end, std::byte{0});
    ++bsp_restart_cntr;
    BSP_heap_init(__heap_start, lindu::ram_base + lindu::ram_size -
                                    reinterpret_cast<std::uintptr_t>(__heap_start));
}

std::size_t length(const std::byte* begin, const std::byte* end) {
    return static_cast<std::size_t>(end - begin);
}

} // namespace

extern "C" void low_level_init() { BSP_exception_register(nullptr); }

extern "C" [[noreturn]] void cstartup() {
    describe_memory();
    asm volatile("msr tpidr_el0, %0" ::"r"(__thread_pointer));
    cinitialize();
    rtxc::boot_stacks = {reinterpret_cast<std::uintptr_t>(lindu_boot_stacks),
                         reinterpret_cast<std::uintptr_t>(__noinit_end)};
    for (const auto* constructor = __init_array_start; constructor != __init_array_end;
         ++constructor)
        (*constructor)();
    firmware_main();
    for (;;)
        arch::relax();
}

lindu::ImageSections lindu::image_sections() {
    return {.text = length(__text_start, __text_end),
            .cstring = length(__cstring_start, __cstring_end),
            .constant = length(__const_start, __const_end),
            .data = length(__data_start, __data_end),
            .bss = length(__bss_start, __common_start),
            .common = length(__common_start, __common_end),
            .noinit = length(__noinit_start, __noinit_end)};
}
