// Built for memory that behaves like a device: no unaligned accesses, no vector registers.

#include "platform/lindu/translation.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "arch/translation.h"

namespace lindu {

namespace {

// 36 bits of address in pages of 16 KiB through the lower half only; the walks are cached and not
// shared; 40 bits of physical address.
constexpr std::uint64_t control = 0x20f808f1c;
// One byte for each memory type: 0 cached, 1 device, 2 uncached inside; 5 device without any
// liberty.
constexpr std::uint64_t attributes = 0xf0f404ff;

} // namespace

using namespace arch::system_control_bits;

void stop_translation() {
    const std::uint64_t value = arch::system_control();
    arch::set_system_control(value & ~(translation | data_cache | instruction_cache));
    arch::translation_invalidate_all();
    arch::barrier();
}

void start_translation(std::uint64_t tables) {
    const arch::IrqMask mask;
    stop_translation(); // whatever the start has used
    arch::set_memory_attributes(attributes);
    arch::set_translation_control(control);
    arch::set_translation_table(arch::Half::lower, tables);
    arch::set_translation_table(arch::Half::upper, 0);
    arch::translation_invalidate_all();
    arch::instruction_cache_invalidate();
    arch::set_system_control(arch::system_control() | translation | data_cache | instruction_cache);
    arch::barrier();
}

} // namespace lindu
