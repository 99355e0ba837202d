#include "kernel/native/start.h"

#include "arch/native/memory.h"
#include "arch/translation.h"
#include "kernel/boot/processor_kind.h"
#include "kernel/boot/start.h"
#include "kernel/memory/memory_map.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "kernel/port.h"
#include "kernel/power/power_context.h"
#include "kernel/threads/stack_watermark.h"

#include <algorithm>

extern "C" std::byte _kor_page_tables[];

namespace {

// Of this process only the part after its own memory is free for mappings, whatever the image's
// record says about the address space.
constexpr std::uintptr_t free_space = arch::native::mapping_space.begin;
constexpr std::uintptr_t megabyte = 1 << 20;
constexpr kor_vm_range memory_map[] = {
    {kor_vm::general, free_space, free_space + 64 * megabyte},
    {kor_vm::devices, free_space + 64 * megabyte, free_space + 128 * megabyte},
    {kor_vm::remote, free_space + 128 * megabyte, free_space + 384 * megabyte},
    {kor_vm::space_2, free_space + 384 * megabyte, free_space + 512 * megabyte},
    {kor_vm::space_4, free_space + 512 * megabyte, free_space + 640 * megabyte},
};
static_assert(free_space + 640 * megabyte <= arch::native::mapping_space.end);

} // namespace

extern "C" char __executable_start, etext, __data_start, end;

kor_image_extent _kor_port_image_extent() {
    const auto address = [](const char& place) { return reinterpret_cast<std::uintptr_t>(&place); };
    return {address(__executable_start), address(etext), address(__data_start), address(end)};
}

std::span<const kor_vm_range> _kor_port_memory_map() { return memory_map; }

void _kor_native_start() {
    if (arm_resume_flag == KOR_RESUME_PENDING) _kor_native_resume();
    _kor_native_install_vectors();
    _kor_arch_cpu_tune();
    _kor_stack_fill(_kor_init_stack, KOR_image.layout.init_stack_size);

    kor_layout layout = KOR_image.layout;
    layout.lower_bits = std::clamp(layout.lower_bits, 31u, 36u); // registers may lie above memory
    layout.upper_bits = 0;
    const auto pool = reinterpret_cast<std::uintptr_t>(_kor_page_tables);
    const kor_translation_tables tables(layout, {pool, pool, layout.page_tables, 0});
    _kor_mmu_configure(layout);
    arch::set_translation_table(arch::Half::lower, tables.top_table(0));
    arch::set_system_control(arch::system_control() | arch::system_control_bits::translation);
    _kor_start_services(tables);
}
