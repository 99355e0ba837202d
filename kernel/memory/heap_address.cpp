/*
 * Picks the address at which the heap is used. Without randomisation that is the linked one;
 * otherwise the same physical memory is mapped again behind a reserved gap of varying length, and
 * the linked mapping's whole pages are removed. From then on the heap must be reached through the
 * returned address.
 */
#include "kernel/memory/heap_address.h"

#include "kernel/abort.h"
#include "kernel/boot/patchbay.h"
#include "kernel/image.h"
#include "kernel/memory/vm.h"

namespace {

constexpr std::uintptr_t alignment = 64;

/// Whole pages only: the first and the last one may hold other data, too.
void remove_linked_mapping(std::uintptr_t begin, std::size_t size) {
    const std::size_t in_page = KOR_mmu_get_page_size() - 1;
    // With 4096-byte pages, 0x3000 bytes from 0x1040 unmap 0x2000 up to 0x4000.
    const std::uintptr_t first = KOR_mmu_page_for_address(begin + in_page);
    const std::uintptr_t end = KOR_mmu_page_for_address(begin + size);
    const kor_status status = KOR_mmu_unmap(first, end - first);
    KOR_ASSERT("heap", status == KOR_ST_OK);
}

} // namespace

std::byte* _kor_heap_address() {
    const kor_layout& layout = KOR_image.layout;
    if (layout.heap_randomisation == 0) return _kor_heap;
    const auto linked = reinterpret_cast<std::uintptr_t>(_kor_heap);
    if (linked % alignment || layout.heap_size % alignment) KOR_abort("!ASLRHeapAlign");

    // What is reserved first moves what is mapped next.
    const std::uint64_t pages = _kor_patch__kor_stack_guard.get() % layout.heap_randomisation;
    if (pages) KOR_vm_allocate_virtual_space(kor_vm::space_2, pages * layout.page_size());
    std::uint64_t physical = 0;
    // The translation needs the linked mapping, which therefore goes last.
    KOR_vm_virt_to_phys(linked, &physical);
    const std::uintptr_t new_heap =
        _kor_vm_map(kor_vm::space_2, physical, layout.heap_size, kor_vm::memory_flags);
    KOR_ASSERT("heap", new_heap);
    remove_linked_mapping(linked, layout.heap_size);
    return reinterpret_cast<std::byte*>(new_heap);
}
