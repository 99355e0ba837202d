/*
 * Finds the memory behind a GPU address. find() splits off the offset within the page, translate()
 * looks the page up among those remembered or walks three levels of tables, and entry() reads one
 * table entry from the coprocessor's memory.
 */
#include "chip/devices/gpu/mmu.h"

#include "chip/devices/gpu/layout.h"

#include <cstring>
#include <utility>

namespace chip {

using namespace gpu_layout;

void GpuMmu::invalidate_all() {
    for (Context& context : contexts_)
        context.pages.clear();
}

void GpuMmu::reset() {
    contexts_ = {};
    fault_.reset();
}

std::optional<std::uint32_t> GpuMmu::take_fault() { return std::exchange(fault_, std::nullopt); }

template <typename Entry>
std::optional<Entry> GpuMmu::entry(std::uint64_t table, std::uint64_t index) {
    const auto place = coprocessor_.memory(table + index * sizeof(Entry), sizeof(Entry));
    Entry value = 0;
    // A table at address 0 counts as absent, like one where there is no memory: the entry stays 0
    // and is therefore invalid.
    if (table != 0 && !place.empty()) std::memcpy(&value, place.data(), sizeof value);
    return value & valid ? std::optional(value) : std::nullopt;
}

std::optional<std::uint64_t> GpuMmu::translate(Context& context, std::uint64_t page) {
    if (const auto known = context.pages.find(page); known != context.pages.end())
        return known->second;
    const auto first = entry<std::uint32_t>(context.tables, page >> first_index_shift & index_mask);
    if (!first) return std::nullopt;
    const auto second =
        entry<std::uint64_t>(std::uint64_t{*first >> first_entry_shift} << first_address_shift,
                             page >> second_index_shift & index_mask);
    if (!second) return std::nullopt;
    const auto third =
        entry<std::uint64_t>(*second & address_mask, page >> page_shift & index_mask);
    if (!third) return std::nullopt;
    // Only successes are remembered, so a page mapped after a failed access is found without an
    // invalidation.
    return context.pages[page] = *third & address_mask;
}

std::byte* GpuMmu::find(std::uint32_t context, std::uint64_t address, std::size_t size) {
    const std::uint64_t offset = address % page_size;
    const auto page = translate(contexts_[context % context_count], address - offset);
    // Neighbouring pages may lie apart in memory, so 8 bytes at offset 0x3ffc, which would end at
    // 0x4004, are a fault.
    if (page && offset + size <= page_size)
        if (const auto place = coprocessor_.memory(*page + offset, size); !place.empty())
            return place.data();
    if (!fault_) fault_ = context;
    // Cleared each time, so that what one failed access wrote isn't read by the next.
    nowhere_ = {};
    return reinterpret_cast<std::byte*>(nowhere_.data());
}

} // namespace chip
