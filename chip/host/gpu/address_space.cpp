/*
 * Builds a GPU address space from three levels of page tables in the coprocessor's memory. map
 * hands out rising addresses, last_entry walks down to a page's entry and makes missing tables on
 * the way, and each change raises a counter in the context's translation word.
 */
#include "chip/host/gpu/address_space.h"

#include "chip/devices/gpu/layout.h"

namespace chip {

using namespace gpu_layout;

GpuAddressSpace::GpuAddressSpace(GpuHost& host, std::uint32_t context)
    : host_(host), context_(context),
      first_table_(lend_for_gpu(host.coprocessor, page_size).address) {
    (*host.memory.view(host.shared.area->page_tables))[context] = first_table_;
}

std::uint64_t GpuAddressSpace::map(std::uint64_t physical, std::size_t size) {
    const std::uint64_t first = next_address_;
    for (std::size_t offset = 0; offset < size; offset += page_size, next_address_ += page_size)
        map_page(next_address_, physical + offset);
    // A size one byte over a page maps two pages and skips a third address; a size of 0 maps
    // nothing but still uses up one.
    next_address_ += page_size; // whatever runs over the end faults
    return first;
}

void GpuAddressSpace::map_page(std::uint64_t address, std::uint64_t physical) {
    last_entry(address) = physical | valid;
    note_change(3);
}

void GpuAddressSpace::unmap_page(std::uint64_t address) {
    last_entry(address) = 0;
    note_change(3);
}

template <typename Entry>
Entry& GpuAddressSpace::entry(std::uint64_t table, std::uint64_t index) {
    const auto entries = host_.coprocessor.memory(table, page_size);
    return reinterpret_cast<Entry*>(entries.data())[index & index_mask];
}

std::uint64_t& GpuAddressSpace::last_entry(std::uint64_t address) {
    constexpr unsigned packed = first_address_shift - first_entry_shift;
    auto& first = entry<std::uint32_t>(first_table_, address >> first_index_shift);
    // The 32-bit entry holds the table's address shifted right by packed; the lookup of the second
    // table shifts it back.
    if (!(first & valid)) first = static_cast<std::uint32_t>(make_table(1) >> packed | valid);
    auto& second = entry<std::uint64_t>(std::uint64_t{first & first_address_mask} << packed,
                                        address >> second_index_shift);
    if (!(second & valid)) second = make_table(2) | valid;
    return entry<std::uint64_t>(second & address_mask, address >> page_shift);
}

/// For an entry of this level.
std::uint64_t GpuAddressSpace::make_table(unsigned level) {
    note_change(level);
    return lend_for_gpu(host_.coprocessor, page_size).address;
}

/// The firmware compares a word with a counter for each level. One that runs over counts for the
/// level above, which covers it.
void GpuAddressSpace::note_change(unsigned level) {
    // Level 3 counts from bit 0, level 2 from bit 12, level 1 from bit 22, so 4096 changes of
    // pages carry one into level 2.
    constexpr unsigned counter_shifts[] = {22, 12, 0};
    (*host_.memory.view(host_.shared.area->translation_words))[context_] +=
        1u << counter_shifts[level - 1];
}

} // namespace chip
