/*
 * Describes the address space as a list of regions, builds the translation tables from it and
 * later changes the access to parts of it. BSP_mmu_init has to run first, since MMUReconfigure and
 * MMUPhysicalAddress work on the tables it builds. New descriptors are cleaned out of the data
 * cache before the hardware is made to use them.
 */
#include "platform/lindu/memory.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "arch/translation.h"
#include "pellum/check.h"
#include "pellum/hardware/CMMU.h"
#include "platform/lindu/page_tables.h"
#include "platform/lindu/registers.h"
#include "platform/lindu/translation.h"

#include <algorithm>

namespace lindu {

ExtraHeap extra_heap;

namespace {

PageTables tables;

void clean(std::span<const std::uint64_t> entries) {
    arch::data_cache_range(arch::CacheOperation::clean,
                           reinterpret_cast<std::uintptr_t>(entries.data()), entries.size_bytes());
}

} // namespace

std::uint64_t translation_base() { return tables.root(); }

// The order of the rows matters. Where alias is 0, both views of a range have the same address and
// the earlier row wins: code is then cached and executable, shared memory uncached.
std::array<sMMURegion, 9> memory_regions(bool wiring, std::uint64_t alias) {
    constexpr std::uint64_t code = ram_base + page_size;
    constexpr std::uint64_t code_size = ram_size - page_size;
    // Devices below 4 GiB, and the 32 MiB with everything around the processor.
    constexpr std::uint64_t low_devices = 0xf0000000 | shared_base;
    constexpr std::uint64_t devices = 0x22a000000;
    // With wiring, shared memory isn't block mappable either, so it gets page entries and
    // MMUReconfigure can open it in steps of 16 KiB.
    const auto shared = [&](ARM_MEMORY_REGION_ATTRIBUTES attributes) {
        return wiring ? ARM_MEMORY_NO_ACCESS : attributes;
    };
    return {{
        // Whoever follows a null pointer shall find nothing.
        {ram_base, ram_base, page_size, false, true, ARM_MEMORY_NO_ACCESS},
        {code, code, code_size, true, true, ARM_MEMORY_CACHED},
        {code, code | alias, code_size, false, true, ARM_MEMORY_UNCACHED},
        {shared_base, shared_base, shared_size, false, !wiring, shared(ARM_MEMORY_UNCACHED)},
        {shared_base, shared_base | alias, shared_size, false, !wiring, shared(ARM_MEMORY_CACHED)},
        {low_devices, low_devices, 0x0ff00000 - shared_base, false, true, ARM_MEMORY_DEVICE},
        {devices, devices, slot_size, false, true, ARM_MEMORY_DEVICE},
        {performance_monitor, performance_monitor, page_size, false, true, ARM_MEMORY_DEVICE},
        {console_uart, console_uart, page_size, false, true, ARM_MEMORY_DEVICE},
    }};
}

} // namespace lindu

using namespace lindu;

std::uint64_t BSP_SHARED_CACHED_VIRTUAL_VP(std::uint64_t address) { return address | alias_bit; }

void BSP_mmu_init(bool wiring) {
    const bool built = tables.build(memory_regions(wiring, alias_bit));
    PELLUM_CHECK_TEXT(ASSERT, "MasterTable", built);
    clean({reinterpret_cast<const std::uint64_t*>(tables.root()),
           tables.size() / sizeof(std::uint64_t)});
    start_translation(tables.root());
}

int MMUReconfigure(const sMMURegion& region) {
    const arch::IrqMask mask;
    const std::span<const std::uint64_t> changed = tables.reconfigure(region);
    if (changed.empty()) return 0;
    clean(changed);
    // The new descriptors have to be in memory before the old translations are dropped; otherwise
    // the processor could load the old ones again.
    arch::barrier();
    arch::translation_invalidate_all();
    return 0;
}

/// All devices are mapped from the start, each at its own address.
std::uintptr_t CMMU::MapDevice(std::uint64_t address, std::size_t length) {
    // The length is compared first, so the last subtraction can't wrap. In a region of 0x4000
    // bytes, 0x1000 bytes fit at offset 0x3000 but not at 0x3004.
    const auto holds_it = [&](const sMMURegion& region) {
        return region.attributes == ARM_MEMORY_DEVICE && address >= region.virtualBase &&
               length <= region.length && address - region.virtualBase <= region.length - length;
    };
    return std::ranges::any_of(memory_regions(false, alias_bit), holds_it) ? address : 0;
}

std::uint64_t MMUPhysicalAddress(std::uint64_t virtualAddress) {
    return tables.physical(virtualAddress);
}
