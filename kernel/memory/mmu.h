#pragma once
// Mapping by page number. A page has the size that the image's record gives.

#include "kernel/image.h"
#include "kernel/memory/mapping.h"
#include "kernel/status.h"

#include <cstddef>
#include <cstdint>

/// Translation control and memory attributes for the layout. Uses no data: translation may be off.
void _kor_mmu_configure(const kor_layout& layout);

/// Takes over the tables that the start code has built.
void _kor_mmu_init(const kor_translation_tables& tables);
const kor_translation_tables& _kor_mmu_tables();

inline constexpr std::uint64_t KOR_MMU_KEEP_PHYSICAL = ~std::uint64_t{0};

/// With KOR_MMU_KEEP_PHYSICAL in place of the physical page only the attributes of the range
/// change.
kor_status KOR_mmu_map(std::uint64_t physical_page, std::uintptr_t virtual_page, std::size_t count,
                       std::uint32_t flags);
kor_status KOR_mmu_unmap(std::uintptr_t virtual_page, std::size_t count);

/// The page's flags and how many address bits its descriptor covers. Without the read bit the page
/// is not accessible.
std::uint32_t _kor_mmu_lookup(std::uintptr_t virtual_page, std::uint64_t* physical);
bool _kor_mmu_is_readable(std::uintptr_t address);
bool _kor_mmu_is_executable(std::uintptr_t address);

/// The physical address of a page as the processor sees it; all ones when it is not mapped.
std::uint64_t _kor_arch_virt_to_phys(std::uintptr_t page);

inline std::size_t KOR_mmu_get_page_size() { return KOR_image.layout.page_size(); }
inline std::uintptr_t KOR_mmu_page_for_address(std::uintptr_t address) {
    return address >> KOR_image.layout.page_shift;
}
inline std::size_t KOR_mmu_pages_for_size(std::size_t size) {
    return (size + KOR_mmu_get_page_size() - 1) >> KOR_image.layout.page_shift;
}
inline std::uintptr_t KOR_mmu_page_for_ptr(const void* pointer) {
    return KOR_mmu_page_for_address(reinterpret_cast<std::uintptr_t>(pointer));
}
inline void* KOR_mmu_ptr_for_page(std::uintptr_t page) {
    return reinterpret_cast<void*>(page << KOR_image.layout.page_shift);
}
