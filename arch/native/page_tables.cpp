/*
 * Reads the firmware's translation tables as the processor's table walk would. shape() takes page
 * size and address width from the control value; find() follows one address down to its entry, and
 * visit() goes through both halves in ascending order and hands on joined spans. Both build on
 * Table, which reads one level through the cache where that holds it and treats a table outside
 * memory as empty.
 */
#include "arch/native/page_tables.h"

#include "arch/native/caches.h"

namespace arch::native {

namespace {

constexpr std::uint64_t valid = 1;
constexpr std::uint64_t table_or_page = 2; // above the last level a table, there a page
constexpr std::uint64_t read_only = 1 << 7;
constexpr std::uint64_t address_mask = 0x0000fffffffff000;

/// Inner caches only: what lies outside of them the devices share.
bool is_cached(std::uint64_t attributes, std::uint64_t entry) {
    // Bits 2 to 4 of the entry choose one of eight bytes in `attributes`: index 1 takes bits 8 to
    // 15. A byte of 0xff counts as cached, while 0x44 and 0x04 don't.
    const std::uint64_t type = attributes >> 8 * (entry >> 2 & 7) & 0xff;
    return (type & 0xf0) != 0 && (type & 0xf) != 0 && (type & 0xf) != 4;
}

/// The walk goes through the cache.
const std::byte* walk_view(std::uint64_t physical, std::size_t size) {
    const std::byte* const memory = host_view(physical, size);
    return memory != nullptr && is_in_cache(physical) ? cache_view(physical) : memory;
}

/// One table. Its entries stand for 1 << shift bytes each.
struct Table {
    const std::uint64_t* entries; ///< null where the table lies outside memory: it is all holes
    unsigned shift;
    unsigned page_shift;
    std::uint64_t attributes;

    Table(std::uint64_t physical, unsigned entry_bits, unsigned entry_shift, unsigned page,
          std::uint64_t types)
        : entries(reinterpret_cast<const std::uint64_t*>(
              walk_view(physical & address_mask, sizeof(std::uint64_t) << entry_bits))),
          shift(entry_shift), page_shift(page), attributes(types) {}

    std::uint64_t entry(std::size_t index) const { return entries == nullptr ? 0 : entries[index]; }
    bool is_table(std::uint64_t entry) const {
        return shift != page_shift && (entry & (valid | table_or_page)) == (valid | table_or_page);
    }
    // A table fills one page with entries of 8 bytes: 4 KiB pages give 9 bits a level, and shifts
    // go 39, 30, 21, 12.
    Table next(std::uint64_t entry) const {
        const unsigned bits = page_shift - 3;
        return {entry, bits, shift - bits, page_shift, attributes};
    }
    Span span(std::uint64_t entry, std::uint64_t address) const {
        const std::uint64_t offset = (1ull << shift) - 1;
        // The second bit must be set at the last level and clear above it, where it would mean a
        // table. With shift 21, address 0x40212345 lies in the span from 0x40200000 to 0x403fffff.
        const bool is_mapped =
            (entry & valid) != 0 && ((entry & table_or_page) != 0) == (shift == page_shift);
        return {address & ~offset,        address | offset, entry & address_mask & ~offset,
                (entry & read_only) == 0, is_mapped,        is_cached(attributes, entry)};
    }
};

/// Hands on what it is given with neighbours joined.
class Joiner {
  public:
    explicit Joiner(const std::function<void(const Span&)>& visitor) : visitor_(visitor) {}
    // The last span has no successor to push it out, so it reaches the visitor here. The visitor
    // is held by reference and must outlive the joiner.
    ~Joiner() { flush(); }

    void add(const Span& span) {
        const bool joins = !empty_ && joined_.last + 1 == span.begin && joined_.agrees_with(span);
        if (joins) {
            joined_.last = span.last;
            return;
        }
        flush();
        joined_ = span;
        empty_ = false;
    }

  private:
    void flush() {
        if (!empty_) visitor_(joined_);
    }

    const std::function<void(const Span&)>& visitor_;
    Span joined_;
    bool empty_ = true;
};

void visit_table(const Table& table, std::size_t entries, std::uint64_t address, Joiner& joiner) {
    const std::uint64_t size = 1ull << table.shift;
    for (std::size_t index = 0; index < entries;) {
        const std::uint64_t entry = table.entry(index), begin = address;
        const bool is_table = table.is_table(entry);
        // Most entries continue the one before, and are passed over at once.
        do {
            ++index;
            // Wraps to 0 after the last entry of the upper half; `address - 1` below is then still
            // the right last address.
            address += size;
        } while (!is_table && index < entries &&
                 table.entry(index) == (entry == 0 ? 0 : entry + (address - begin)));
        if (is_table) {
            visit_table(table.next(entry), std::size_t{1} << (table.page_shift - 3), begin, joiner);
            continue;
        }
        Span span = table.span(entry, begin);
        span.last = address - 1;
        joiner.add(span);
    }
}

} // namespace

// The top table takes the bits that are left over. With 4 KiB pages and 9 bits a level, 39 bits
// start at shift 30, and 40 bits at shift 39 with a table of two entries.
unsigned PageTables::Shape::top_shift() const {
    unsigned shift = page_shift;
    while (shift + bits_a_level() < bits)
        shift += bits_a_level();
    return shift;
}

PageTables::Shape PageTables::shape(Half half) const {
    constexpr unsigned lower_pages[] = {12, 16, 14, 0};
    constexpr unsigned upper_pages[] = {0, 14, 12, 16};
    constexpr unsigned most_bits = 48;
    const bool upper = half == Half::upper;
    const std::uint64_t fields = upper ? control >> 16 : control;
    // The two halves number the page sizes differently; 0 marks a number without a page size, and
    // such a half isn't walked.
    const unsigned page_shift = (upper ? upper_pages : lower_pages)[fields >> 14 & 3];
    const unsigned bits = 64 - (fields & 0x3f);
    const bool is_walked = (fields >> 7 & 1) == 0 && page_shift != 0 && bits <= most_bits;
    // A size field of 25 leaves 39 bits, and the upper half then begins at 0xffffff8000000000. The
    // mask on the shift count matters for a field of 0, where shifting by 64 would be undefined.
    return {page_shift, is_walked ? bits : 0, upper ? ~0ull << (bits & 63) : 0};
}

Span PageTables::find(std::uint64_t address) const {
    const Half half = address >> 63 == 0 ? Half::lower : Half::upper;
    const Shape it = shape(half);
    // For an address below the upper half's base the subtraction wraps to a huge number, so one
    // comparison covers both ends.
    if (it.bits == 0 || address - it.base >= 1ull << it.bits) return {address, address};
    const unsigned top = it.top_shift();
    Table table(roots[static_cast<unsigned>(half)], it.bits - top, top, it.page_shift, attributes);
    std::uint64_t index = (address - it.base) >> top;
    // Ends at the last level at the latest, since is_table() is false there whatever the entry
    // holds.
    for (;;) {
        const std::uint64_t entry = table.entry(index);
        if (!table.is_table(entry)) return table.span(entry, address);
        table = table.next(entry);
        index = address >> table.shift & ((1ull << it.bits_a_level()) - 1);
    }
}

void PageTables::visit(const std::function<void(const Span&)>& visitor) const {
    // One joiner serves both halves and hands on its last span when it goes out of scope.
    Joiner joiner(visitor);
    for (const Half half : {Half::lower, Half::upper}) {
        const Shape it = shape(half);
        if (it.bits == 0) continue;
        const unsigned top = it.top_shift();
        const Table table(roots[static_cast<unsigned>(half)], it.bits - top, top, it.page_shift,
                          attributes);
        visit_table(table, std::size_t{1} << (it.bits - top), it.base, joiner);
    }
}

} // namespace arch::native
