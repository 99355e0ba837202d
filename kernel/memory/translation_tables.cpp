#include "kernel/memory/translation_tables.h"

#include "arch/translation.h"
#include "kernel/abort.h"

namespace {

constexpr std::uint64_t valid = 1;
constexpr std::uint64_t table_or_page = 2;  // above the last level a table, there a page
constexpr std::uint64_t accessed = 1 << 10; // set in whatever was mapped once, accessible or not
constexpr std::uint64_t address_mask = 0x0000fffffffff000;
/// Rights and software bits may change under a running program, everything else may not.
constexpr std::uint64_t changes_in_place = 3ull << 6 | 0x3full << 53;

constexpr bool is_table(std::uint64_t descriptor) {
    return (descriptor & (valid | table_or_page)) == (valid | table_or_page);
}

/// Two different translations of one address must never be in use at once.
void replace(std::uint64_t& entry, std::uint64_t descriptor, std::uintptr_t address) {
    const bool both_valid = (entry & descriptor & valid) != 0;
    if (both_valid && ((entry ^ descriptor) & ~changes_in_place) != 0) {
        entry = 0;
        arch::translation_invalidate(address);
    }
    entry = descriptor;
}

/// The largest block that the architecture knows: 1 GB with 4 KB pages, 32 MB with 16 KB pages.
constexpr unsigned largest_block(unsigned page_shift) { return page_shift == 12 ? 30 : 25; }

} // namespace

struct kor_translation_tables::Change {
    const Space& space;
    std::uint64_t offset; ///< physical minus virtual address, or keep_physical
    kor_mapping mapping;
    bool removes;
};

kor_translation_tables::kor_translation_tables(const kor_layout& layout, const kor_table_pool& pool)
    : pool_(pool), page_shift_(layout.page_shift) {
    const std::uint32_t bits[] = {layout.lower_bits, layout.upper_bits};
    for (unsigned half = 0; half < 2; ++half) {
        if (bits[half] == 0) continue;
        Space& space = spaces_[half];
        space.bits = static_cast<std::uint8_t>(bits[half]);
        space.start = half == 0 ? 0 : ~std::uintptr_t{0} << bits[half];
        unsigned shift = page_shift_;
        while (shift + index_bits() < bits[half])
            shift += index_bits();
        space.top_shift = static_cast<std::uint8_t>(shift);
        space.table = take_table();
    }
}

const kor_translation_tables::Space* kor_translation_tables::find(std::uintptr_t address,
                                                                  std::size_t size) const {
    for (const Space& space : spaces_) {
        if (space.bits == 0) continue;
        const std::size_t length = std::size_t{1} << space.bits;
        if (address - space.start < length && size <= length - (address - space.start))
            return &space;
    }
    return nullptr;
}

std::uint64_t* kor_translation_tables::entries(std::uint64_t table) const {
    return reinterpret_cast<std::uint64_t*>(table - pool_.physical + pool_.address);
}

std::uint64_t kor_translation_tables::take_table() {
    if (pool_.used == pool_.pages)
        KOR_abort("MMU out of tables: %zu,%zu,%u", pool_.used, pool_.pages, page_shift_);
    const std::uint64_t table = pool_.physical + (pool_.used++ << page_shift_);
    volatile std::uint64_t* const words = entries(table); // no memset: it needs cached memory
    for (std::size_t i = 0; i < std::size_t{1} << index_bits(); ++i)
        words[i] = 0;
    return table;
}

/// Turns the block into a table of the same content.
std::uint64_t kor_translation_tables::split(std::uint64_t block, unsigned shift) {
    const std::uint64_t table = take_table();
    const unsigned lower_shift = shift - index_bits();
    if (lower_shift == page_shift_ && (block & valid)) block |= table_or_page;
    for (std::uint64_t i = 0; i < std::uint64_t{1} << index_bits(); ++i)
        entries(table)[i] = block + (i << lower_shift);
    return table;
}

void kor_translation_tables::apply(const Change& change, std::uint64_t table, unsigned shift,
                                   std::uintptr_t address, std::uintptr_t last) {
    const std::uintptr_t entry_mask = (std::uintptr_t{1} << shift) - 1;
    const bool keeps = change.offset == keep_physical;
    for (;;) {
        const std::uintptr_t entry_last = address | entry_mask;
        const std::uintptr_t piece_last = entry_last < last ? entry_last : last;
        std::uint64_t& entry = entries(table)[index(change.space, address, shift)];
        const std::uint64_t old = entry;
        const std::uint64_t physical = keeps ? old & address_mask : address + change.offset;
        const bool at_last_level = shift == page_shift_;
        const bool fits =
            at_last_level ||
            (shift <= largest_block(page_shift_) && !is_table(old) && (address & entry_mask) == 0 &&
             piece_last == entry_last && (physical & entry_mask) == 0);

        if (old == 0 && (keeps || change.removes)) {
            // nothing there, and nothing to come
        } else if (fits) {
            std::uint64_t descriptor = 0;
            if (!change.removes) {
                descriptor = physical | change.mapping.bits | accessed;
                if (change.mapping.accessible)
                    descriptor |= at_last_level ? valid | table_or_page : valid;
            }
            replace(entry, descriptor, address);
        } else {
            if (!is_table(old)) {
                const std::uint64_t lower = old ? split(old, shift) : take_table();
                replace(entry, lower | valid | table_or_page, address);
            }
            apply(change, entry & address_mask, shift - index_bits(), address, piece_last);
        }
        if (piece_last == last) return;
        address = piece_last + 1;
    }
}

void kor_translation_tables::map(std::uint64_t physical, std::uintptr_t address, std::size_t size,
                                 kor_mapping mapping) {
    if (size == 0) return;
    const Space& space = *find(address, size);
    const std::uint64_t offset = physical == keep_physical ? keep_physical : physical - address;
    apply({space, offset, mapping, false}, space.table, space.top_shift, address,
          address + size - 1);
    arch::translation_invalidate_all();
}

void kor_translation_tables::unmap(std::uintptr_t address, std::size_t size) {
    if (size == 0) return;
    const Space& space = *find(address, size);
    apply({space, 0, {}, true}, space.table, space.top_shift, address, address + size - 1);
    arch::translation_invalidate_all();
}

kor_translation_tables::Entry kor_translation_tables::find_entry(std::uintptr_t address) const {
    const Space* const space = find(address, 1);
    if (!space) return {0, page_shift_};
    std::uint64_t table = space->table;
    for (unsigned shift = space->top_shift;; shift -= index_bits()) {
        const std::uint64_t descriptor = entries(table)[index(*space, address, shift)];
        if (shift == page_shift_ || !is_table(descriptor)) return {descriptor, shift};
        table = descriptor & address_mask;
    }
}
