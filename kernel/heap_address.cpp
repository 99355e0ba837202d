#include "kernel/heap_address.h"

#include "kernel/abort.h"
#include "kernel/patchbay.h"
#include "kernel/vm.h"

std::byte* _kor_heap_place(std::byte* heap, std::size_t size) {
    const std::uint32_t range = KOR_image.layout.heap_randomisation;
    if (range == 0) return heap;
    const std::size_t page = KOR_mmu_get_page_size();
    const auto address = reinterpret_cast<std::uintptr_t>(heap);
    if (address % page != 0 || size % page != 0) KOR_abort("!ASLRHeapAlign");

    // Address space before the heap, never used, moves it and all mappings that follow.
    const std::size_t skipped = _kor_patch__kor_stack_guard.get() % range;
    if (skipped) KOR_vm_allocate_virtual_space(kor_vm::space_2, skipped * page);
    std::uint64_t physical = 0;
    KOR_vm_virt_to_phys(address, &physical);
    const std::uintptr_t new_heap =
        _kor_vm_map(kor_vm::space_2, physical, size, kor_vm::memory_flags);
    KOR_ASSERT("heap", new_heap);
    const kor_status status = KOR_mmu_unmap(KOR_mmu_page_for_address(address), size / page);
    KOR_ASSERT("heap", status == KOR_ST_OK);
    return reinterpret_cast<std::byte*>(new_heap);
}
