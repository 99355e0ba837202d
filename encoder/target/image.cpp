// The kernel's record, and what the image tells about itself. The address space:
//
//   0x00000000  the image    0x02000000  registers    0x04000000  the host's memory

#include "kernel/image.h"

#include "encoder/board.h"
#include "kernel/memory/vm.h"
#include "pellum/version_record.h"

namespace {

// With 16 KiB pages (page_shift 14) a table of 2048 eight-byte entries maps 2048 * 16 KiB = 32
// MiB, which is this span.
constexpr std::uintptr_t kTableSpan = 32 << 20, kRemoteTables = 8;
// The last number of a row is an end, not a size: general runs from 0x02000000 to 0x04000000, and
// remote from there to 10 * 32 MiB = 0x14000000, which makes 256 MiB.
constexpr kor_vm_range kMemoryMap[] = {
    {kor_vm::general, kTableSpan, 2 * kTableSpan},
    {kor_vm::remote, 2 * kTableSpan, (2 + kRemoteTables) * kTableSpan},
};

// page_tables follows kRemoteTables (8 + 6 = 14), so a wider remote range brings its tables along.
// With 32 lower_bits a pointer fits the 32-bit addresses that pellum::board puts in messages.
constexpr kor_image kImage{
    .client_version = "encoder-fw",
    .layout = {.init_stack_size = 0x4000,
               .irq_stack_size = 0x4000,
               .page_shift = 14,
               .lower_bits = 32,
               .upper_bits = 0,
               .page_tables = kRemoteTables + 6,
               .memory_map = kMemoryMap,
               .heap_size = 0xE0000},
    .platform = {.wrapper = encoder_board::wrapper,
                 .core = encoder_board::core,
                 .devices = kor_standard_devices},
};

} // namespace

KOR_IMAGE(kImage)

extern "C" constinit const sVersionRecord version_record = {
    .ram_base = 0,
    .ram_size = encoder_board::ram_size,
    .shared_base = encoder_board::shared_base,
    .shared_size = encoder_board::shared_size,
    .disclaimer = "Made for one tablet's video encoder",
    .application = "encoder-fw",
    .compile_mode = "all",
    .link_date = "Oct 31 2019", // placeholders from here on
    .link_time = "00:00:00",
    .device = "vireo64",
    .release = "1.0",
    .repository_names = "",
    .repository_versions = "",
    .toolchain_name = "gcc",
    .toolchain_version = __VERSION__,
    .toolchain_type = "",
    .extra_heap_size_min = encoder_board::extra_heap_size_min,
    .unused = 0,
};
