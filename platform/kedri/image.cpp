// The kernel's record. The address space:
//
//   0x0_00000000  the image          0x1_01000000  shared memory, cached
//   0x0_01000000  shared memory      0x2_81000000  registers
//   0x0_e0000000  the heap's pages   0x3_00000000  what the kernel maps

#include "kernel/image.h"

#include "kernel/memory/vm.h"
#include "platform/kedri/registers.h"

namespace {

constexpr std::uintptr_t kernel_space = 0x300000000, table_span = 32 << 20;
constexpr kor_vm_range memory_map[] = {
    {kor_vm::general, kernel_space, kernel_space + table_span},
    {kor_vm::remote, kernel_space + table_span, kernel_space + 2 * table_span},
};

// Tables are never given back, and the host may name any address in the window: there are enough
// for both views of all of it.
constexpr std::uint32_t page_tables = 2 * (kedri::shared_size / table_span + 1) + 16;

constexpr kor_image image{
    .client_version = "neural-fw",
    .layout = {.init_stack_size = 0x8000,
               .irq_stack_size = 0x4000,
               .page_shift = 14,
               .lower_bits = 36,
               .upper_bits = 0,
               .page_tables = page_tables,
               .memory_map = memory_map},
    .platform = {.wrapper = kedri::wrapper, .core = kedri::core, .devices = kor_standard_devices},
};

} // namespace

KOR_IMAGE(image)
