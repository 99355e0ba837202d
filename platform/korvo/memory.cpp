// The framework's memory manager on the kernel's page tables and heap.

#include "arch/round_up.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/vm.h"
#include "pellum/hardware/CMMU.h"
#include "platform/korvo/port.h"

// Empty until ExtraHeapAdd fills it. overlaps() is then false for every address, as none is below
// 0.
korvo::Range korvo::extra_heap;

namespace {

constexpr std::uint32_t uncached_flags = kor_map::read_write_all | kor_map::outer_write_back;
constexpr std::uint32_t heap_mark = 0x1000000; // one of the descriptor's free bits

kor_status map(std::uint64_t physical, std::uintptr_t address, std::size_t size,
               std::uint32_t flags) {
    return KOR_mmu_map(KOR_mmu_page_for_address(physical), KOR_mmu_page_for_address(address),
                       KOR_mmu_pages_for_size(size), flags);
}

} // namespace

// The kernel has built the tables.
void BSP_mmu_init(bool) { CMMU::wiringPageSize = KOR_mmu_get_page_size(); }

// The result is the kernel's status as an int, for unmapping as for mapping.
int MMUReconfigure(const sMMURegion& region) {
    if (region.attributes == ARM_MEMORY_NO_ACCESS)
        return static_cast<int>(KOR_mmu_unmap(KOR_mmu_page_for_address(region.virtualBase),
                                              KOR_mmu_pages_for_size(region.length)));
    // An attribute that is neither cached nor device ends up uncached; no access has been dealt
    // with above.
    const std::uint32_t flags = region.attributes == ARM_MEMORY_CACHED   ? kor_vm::memory_flags
                                : region.attributes == ARM_MEMORY_DEVICE ? kor_vm::device_flags
                                                                         : uncached_flags;
    return static_cast<int>(map(region.physical, region.virtualBase, region.length, flags));
}

std::uint64_t MMUPhysicalAddress(std::uint64_t virtualAddress) {
    // Stays 0 unless the kernel writes a translation, as its status is not passed on.
    std::uint64_t physical = 0;
    KOR_vm_virt_to_phys(virtualAddress, &physical);
    return physical;
}

// Rounds inwards, so that no page is mapped which the range covers only in part. With pages of
// 4096 bytes, address 0x1234 and length 0x5000 give 0x2000 to 0x6000, four pages. A range without
// a whole page adds nothing.
void CMMU::WireHeap(std::uint64_t address, std::size_t length) {
    const std::uint64_t start = arch::round_up(address, wiringPageSize);
    const std::uint64_t end = (address + length) / wiringPageSize * wiringPageSize;
    if (start >= end) return;
    const std::uintptr_t place = korvo::take_heap_space(start, end - start);
    // The heap learns of the pages by their virtual place, and only after the mapping has
    // succeeded, because an allocator may write into a new pool at once.
    if (map(start, place, end - start, kor_vm::memory_flags | heap_mark) == KOR_ST_OK)
        KOR_heap_add_pool(reinterpret_cast<void*>(place), end - start);
}

std::uintptr_t CMMU::MapDevice(std::uint64_t address, std::size_t length) {
    return KOR_vm_map_device(address, length);
}
