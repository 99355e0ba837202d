#include "arch/processor.h"
#include "arch/translation.h"

#include <array>

extern "C" void (*const __init_array_start[])();
extern "C" void (*const __init_array_end[])();

/// What the image does.
void firmware_main(std::uint64_t argument);

namespace {

// Every address is its own: memory below 4 GiB, devices above, in steps of 1 GiB. Without
// translation all memory would behave like a device, which forbids unaligned accesses.
constexpr std::uint64_t step = 1ull << 30;
constexpr std::uint64_t attributes = 0xff; // index 0: cached memory; index 1: devices
alignas(4096) constexpr auto table = [] {
    std::array<std::uint64_t, 512> entries{};
    constexpr std::uint64_t block = 1, accessed = 1 << 10, shared = 3 << 8, device = 1 << 2;
    for (std::uint64_t i = 0; i < entries.size(); ++i)
        entries[i] = i * step | block | accessed | shared | (i < 4 ? 0 : device);
    return entries;
}();

void translate_addresses() {
    // 39 bits of address in the lower half, none in the upper one; walks are cached and shared.
    constexpr std::uint64_t control = 25 | 1 << 8 | 1 << 10 | 3 << 12 | 1 << 23 | 2ull << 32;
    arch::set_memory_attributes(attributes);
    arch::set_translation_control(control);
    arch::set_translation_table(arch::Half::lower, reinterpret_cast<std::uintptr_t>(table.data()));
    arch::translation_invalidate_all();
    using namespace arch::system_control_bits;
    arch::set_system_control(arch::system_control() | translation | data_cache | instruction_cache);
}

} // namespace

extern "C" [[noreturn]] void rtxc_bare_start(std::uint64_t argument) {
    translate_addresses();
    for (const auto* constructor = __init_array_start; constructor != __init_array_end;
         ++constructor)
        (*constructor)();
    firmware_main(argument);
    arch::stop();
}
