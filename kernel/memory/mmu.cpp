#include "kernel/memory/mmu.h"

#include "arch/processor.h"
#include "arch/translation.h"
#include "kernel/abort.h"

namespace {

kor_translation_tables tables;

/// One half's fields of the translation control register.
constexpr std::uint64_t half_control(std::uint32_t bits, std::uint64_t granule) {
    constexpr std::uint64_t no_walks = 1 << 7;
    constexpr std::uint64_t write_back_walks = 5 << 8; // inner and outer
    return (bits ? 64 - bits : no_walks | 25) | write_back_walks | granule << 14;
}

} // namespace

void _kor_mmu_configure(const kor_layout& layout) {
    const bool small = layout.page_shift == 12;
    const std::uint64_t physical_size = arch::physical_address_size();
    arch::set_memory_attributes(kor_descriptor::memory_attributes);
    arch::set_translation_control(half_control(layout.lower_bits, small ? 0 : 2) |
                                  half_control(layout.upper_bits, small ? 2 : 1) << 16 |
                                  physical_size << 32);
}

void _kor_mmu_init(const kor_translation_tables& started) {
    const kor_layout& layout = KOR_image.layout;
    if (layout.page_shift != 12 && layout.page_shift != 14)
        KOR_abort("MMU invalid page size: %x", layout.page_size());
    if (started.size(0) + started.size(1) == 0)
        KOR_abort("MMU addr size 0=%zu 1=%zu", started.size(0), started.size(1));
    tables = started;
}

const kor_translation_tables& _kor_mmu_tables() { return tables; }

kor_status KOR_mmu_map(std::uint64_t physical_page, std::uintptr_t virtual_page, std::size_t count,
                       std::uint32_t flags) {
    const unsigned shift = KOR_image.layout.page_shift;
    const std::uintptr_t address = virtual_page << shift;
    if (!tables.covers(address, count << shift)) return KOR_ST_NOT_SUPPORTED;
    const auto mapping = kor_descriptor::from_flags(flags);
    if (!mapping) return KOR_ST_INVALID_ARGUMENT;
    // More than an address field would change rights.
    const std::uint64_t physical_end = std::uint64_t{1} << (kor_descriptor::address_bits - shift);
    if (physical_page != KOR_MMU_KEEP_PHYSICAL &&
        (physical_page >= physical_end || count > physical_end - physical_page))
        return KOR_ST_INVALID_ARGUMENT;

    const arch::IrqMask masked;
    tables.map(physical_page == KOR_MMU_KEEP_PHYSICAL ? kor_translation_tables::keep_physical
                                                      : physical_page << shift,
               address, count << shift, *mapping);
    return KOR_ST_OK;
}

kor_status KOR_mmu_unmap(std::uintptr_t virtual_page, std::size_t count) {
    const unsigned shift = KOR_image.layout.page_shift;
    const std::uintptr_t address = virtual_page << shift;
    if (!tables.covers(address, count << shift)) return KOR_ST_NOT_SUPPORTED;
    const arch::IrqMask masked;
    tables.unmap(address, count << shift);
    return KOR_ST_OK;
}

std::uint32_t _kor_mmu_lookup(std::uintptr_t virtual_page, std::uint64_t* physical) {
    const std::uintptr_t address = virtual_page << KOR_image.layout.page_shift;
    const auto [descriptor, shift] = tables.find_entry(address);
    if (physical) *physical = kor_descriptor::address(descriptor, shift, address);
    return kor_descriptor::to_flags(descriptor) | shift << kor_map::shift_position;
}
bool _kor_mmu_is_readable(std::uintptr_t address) {
    return _kor_mmu_lookup(KOR_mmu_page_for_address(address), nullptr) & kor_map::read;
}
bool _kor_mmu_is_executable(std::uintptr_t address) {
    return _kor_mmu_lookup(KOR_mmu_page_for_address(address), nullptr) & kor_map::can_execute;
}

std::uint64_t _kor_arch_virt_to_phys(std::uintptr_t page) {
    return arch::translate(page << KOR_image.layout.page_shift);
}
