#include "graphics/core/mapping.h"

#include "arch/processor.h"
#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "kernel/abort.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"
#include "kernel/sync/lock.h"

namespace graphics {

using wire::MemoryDescriptor;

namespace {

[[noreturn]] void give_up(std::uintptr_t address, std::uint64_t physical, std::uint32_t page_count,
                          bool cacheable, kor_status status) {
    KOR_abort("Unable to map VA_%lX to PA_%llX num_pages:%u $:%u, status:0x%X",
              static_cast<unsigned long>(address), static_cast<unsigned long long>(physical),
              page_count, cacheable, status);
}

} // namespace

void kqoMapPages(std::uintptr_t address, std::uint32_t page_count, std::uint64_t physical,
                 bool cacheable) {
    if (page_count == 0) return;
    const std::uint32_t type = cacheable ? kor_map::write_back : kor_map::outer_write_back;
    const std::uintptr_t first_page = KOR_mmu_page_for_address(address);
    const kor_status status = KOR_mmu_map(KOR_mmu_page_for_address(physical), first_page,
                                          page_count, kor_map::read_write_all | type);
    if (status != KOR_ST_OK) give_up(address, physical, page_count, cacheable, status);
    // What the cache holds for this memory may be older than what the host has written there.
    if (cacheable)
        KOR_dcache_invalidate(reinterpret_cast<const void*>(first_page * wire::host_page),
                              page_count * wire::host_page);
}

void unmap_pages(std::uintptr_t address, std::uint32_t page_count) {
    if (page_count == 0) return;
    const kor_status status = KOR_mmu_unmap(KOR_mmu_page_for_address(address), page_count);
    if (status != KOR_ST_OK)
        KOR_abort("Unable to unmap VA_%lX num_pages:%u, status:0x%X",
                  static_cast<unsigned long>(address), page_count, status);
}

void map_memory(const MemoryDescriptor& description) {
    kqoMapPages(description.address, description.page_count,
                std::uint64_t{description.physical} << MemoryDescriptor::physical_shift,
                description.flags & MemoryDescriptor::cacheable);
}

void map_registers(wire::Window number) {
    const auto index = static_cast<std::size_t>(number);
    const std::uint64_t physical = kqoHostConfig.windows[index].physical;
    const std::uint32_t size = kqoHostConfig.windows[index].size;
    // In a space of their own, if the image has one.
    std::uintptr_t address = _kor_vm_map(kor_vm::devices, physical, size, kor_vm::device_flags);
    if (address == 0) address = _kor_vm_map(kor_vm::general, physical, size, kor_vm::device_flags);
    if (address == 0)
        give_up(0, physical, static_cast<std::uint32_t>(KOR_mmu_pages_for_size(size)), false,
                KOR_ST_NO_MEMORY);
    kqoRegisterWindows[index] = address;
    kqoInitRecord->host_config->windows[index].address = address;
}

void kqoMapRegisterWindows() {
    map_registers(wire::Window::power_manager);
    for (const std::size_t index : {6, 7, 5, 8, 10, 2, 12})
        if (kqoHostConfig.windows[index].physical) map_registers(static_cast<wire::Window>(index));
}

void kqoProcessMapRequests() {
    // The kernel's power thread comes here, too.
    static kor_lock lock;
    const kor_lock_guard guard(lock);
    wire::RingControl& control = *kqoMapRequestRing->control;
    const std::uint32_t end = control.write;
    std::uint32_t read = control.read;
    if (end == read) return;
    arch::memory_barrier(); // the requests are no older than the index
    if (end >= wire::ring_size || read >= wire::ring_size) {
        kqoLogPrintf("ERROR: map request ring at %u of %u", read, end);
        return;
    }
    for (; read != end; read = wire::next_index(read)) {
        const MemoryDescriptor request = kqoMapRequestRing->requests[read];
        if (request.flags & MemoryDescriptor::map)
            map_memory(request);
        else
            unmap_pages(request.address, request.page_count);
    }
    control.read = end;
}

} // namespace graphics
