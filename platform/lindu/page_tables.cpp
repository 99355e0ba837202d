/*
 * Turns a list of regions into a master table and the page tables below it, then looks up and
 * changes single descriptors. build checks the regions, allocate decides for each slot whether one
 * master entry is enough and lays out the memory, and fill writes the descriptors. The lookups go
 * through the master table, so build must have succeeded before them. An entry of 0 counts as
 * unclaimed.
 */
#include "platform/lindu/page_tables.h"

#include "arch/round_up.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

namespace lindu {

namespace {

// Descriptor bits.
constexpr std::uint64_t valid = 1;
constexpr std::uint64_t table_or_page = 2; ///< in the master table a table, below it a page
constexpr std::uint64_t unprivileged = 1 << 6;
constexpr std::uint64_t outer_shareable = 2 << 8;
constexpr std::uint64_t accessed = 1 << 10;
constexpr std::uint64_t never_executed = 3ull << 53;
constexpr std::uint64_t memory_type(std::uint64_t index) { return index << 2; }
constexpr std::uint64_t table_entry = accessed | outer_shareable | table_or_page | valid;

// Natively tables lie far beyond the 36 bits of the processor's memory.
constexpr std::uint64_t address_bits = 0x0000ffffffffc000;
constexpr std::uint64_t slot_bits = address_bits & ~(slot_size - 1);
constexpr std::uint64_t end_of_addresses = 1ull << 36;

// No access is 0, without even the valid bit; the address beside it in a descriptor survives for a
// later change. Only the default case looks at executable, the other kinds can't be executed.
constexpr std::uint64_t attributes(const sMMURegion& region) {
    const std::uint64_t data = unprivileged | accessed | never_executed | valid;
    switch (region.attributes) {
    case ARM_MEMORY_NO_ACCESS:
        return 0;
    case ARM_MEMORY_UNCACHED:
        return data | memory_type(2);
    case ARM_MEMORY_DEVICE:
        return data | memory_type(5);
    default:
        return region.executable ? accessed | outer_shareable | valid : data | outer_shareable;
    }
}

constexpr bool is_table(std::uint64_t entry) { return (entry & table_or_page) != 0; }
constexpr std::size_t slot_of(std::uint64_t address) { return address / slot_size; }
// Address 0x02008000 falls in slot 1, page 2.
constexpr std::size_t page_of(std::uint64_t address) { return address % slot_size / page_size; }

constexpr bool can_be_mapped(const sMMURegion& region) {
    // A stray low bit in one of the three shows up in the combined value. The length is compared
    // before it is subtracted, so a sum that wraps round can't slip through.
    const std::uint64_t parts = region.virtualBase | region.physical | region.length;
    return parts % page_size == 0 && region.length <= end_of_addresses &&
           region.virtualBase <= end_of_addresses - region.length;
}

/// What the regions need of each slot.
enum class Need : std::uint8_t { nothing, block, table };

} // namespace

PageTables::~PageTables() { std::free(memory_); }

bool PageTables::build(std::span<const sMMURegion> regions) {
    if (!std::ranges::all_of(regions, can_be_mapped) || !allocate(regions)) return false;
    for (const sMMURegion& region : regions)
        fill(region);
    return true;
}

/// A slot is one block when a single region has it, or several that don't differ.
bool PageTables::allocate(std::span<const sMMURegion> regions) {
    struct Slot {
        Need need = Need::nothing;
        std::uint64_t attributes = 0;
    };
    auto* const slots = static_cast<Slot*>(std::calloc(entries, sizeof(Slot)));
    if (slots == nullptr) return false;
    for (const sMMURegion& region : regions) {
        if (region.length == 0) continue;
        const std::uint64_t wanted = attributes(region);
        const bool joins = wanted != 0 && (wanted & never_executed) == 0;
        const std::size_t last = slot_of(region.virtualBase + region.length - 1);
        for (std::size_t i = slot_of(region.virtualBase); i <= last; ++i) {
            // In slot 0 of the firmware's map the page at 0 comes first, with attributes 0. The
            // code region differs, so the slot becomes a table, and it stays one because agrees is
            // false from then on.
            const bool agrees =
                slots[i].need == Need::nothing ||
                (slots[i].need == Need::block && joins && slots[i].attributes == wanted);
            slots[i] = {region.blockMappable && agrees ? Need::block : Need::table, wanted};
        }
    }

    total_ = 1 + static_cast<std::size_t>(std::count_if(slots, slots + entries, [](const Slot& it) {
                 return it.need == Need::table;
             }));
    // One page more than needed leaves room to round the start up to 16 KiB. memory_ keeps
    // malloc's own pointer for free.
    memory_ = static_cast<std::byte*>(std::malloc((total_ + 1) * page_size));
    if (memory_ != nullptr) {
        tables_ = reinterpret_cast<std::uint64_t*>(arch::round_up(memory_, page_size));
        std::memset(tables_, 0, size());
        // Starts at the master table and moves on before each use, so the page tables follow it in
        // the order of their slots.
        std::uint64_t next = root();
        for (std::size_t i = 0; i < entries; ++i)
            if (slots[i].need == Need::table) tables_[i] = (next += page_size) | table_entry;
    }
    std::free(slots);
    return memory_ != nullptr;
}

void PageTables::fill(const sMMURegion& region) {
    const std::uint64_t wanted = attributes(region);
    const std::uint64_t end = region.virtualBase + region.length;
    std::uint64_t step;
    for (std::uint64_t address = region.virtualBase; address < end; address += step) {
        const std::uint64_t physical = region.physical + (address - region.virtualBase);
        std::uint64_t& master = tables_[slot_of(address)];
        step = page_size;
        if (is_table(master)) {
            // A page that nobody can reach keeps its place, too.
            std::uint64_t& page = entry(address);
            if (page == 0) page = physical | wanted | table_or_page;
        } else {
            // A block starts on a 32 MiB boundary, so the lower bits of physical are dropped, and
            // the entry covers the whole slot even if the region is smaller.
            if (master == 0) master = (physical & slot_bits) | wanted;
            // From 0x03000000 the step is 0x01000000, which leads to the next slot at 0x04000000.
            step = slot_size - address % slot_size;
        }
    }
}

std::uint64_t& PageTables::entry(std::uint64_t address) {
    std::uint64_t& master = tables_[slot_of(address)];
    if (!is_table(master)) return master;
    auto* const table = reinterpret_cast<std::uint64_t*>(master & address_bits);
    return table[page_of(address)];
}
std::uint64_t PageTables::descriptor(std::uint64_t address) const {
    return const_cast<PageTables*>(this)->entry(address);
}

std::span<const std::uint64_t> PageTables::reconfigure(const sMMURegion& region) {
    constexpr std::uint64_t kept = address_bits | table_or_page;
    const std::uint64_t wanted = attributes(region);
    const std::uint64_t* first = nullptr;
    const std::uint64_t* last = nullptr;
    const std::uint64_t end = (region.virtualBase + region.length) & ~(page_size - 1);
    for (std::uint64_t at = region.virtualBase & ~(page_size - 1); at < end; at += page_size) {
        std::uint64_t& it = entry(at);
        // Uncached access turns the page entry 0x01004002 into 0x006000000100444b: the address and
        // the page bit stay, the attributes are replaced. In a block the first step changes the
        // master entry and the later ones find nothing new.
        const std::uint64_t changed = (it & kept) | wanted;
        if (it == 0 || it == changed) continue; // no region is there, or nothing new
        it = changed;
        // Master entries lie in memory before all page tables, so the order of the visits needn't
        // be the order in memory.
        first = first == nullptr ? &it : std::min<const std::uint64_t*>(first, &it);
        last = std::max<const std::uint64_t*>(last, &it);
    }
    return first == nullptr ? std::span<const std::uint64_t>{} : std::span(first, last + 1);
}

std::uint64_t PageTables::physical(std::uint64_t address) const {
    const bool has_pages = is_table(tables_[slot_of(address)]);
    const std::uint64_t unit = has_pages ? page_size : slot_size;
    // The low 14 bits of the address pass through for a page, the low 25 for a block. Attributes
    // aren't looked at, so a page without access still gives its physical address.
    return (descriptor(address) & address_bits & ~(unit - 1)) | address % unit;
}

} // namespace lindu
