#include "arch/translation.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace arch {

namespace native {
namespace {

struct Registers {
    std::uint64_t tables[2] = {};
    std::uint64_t control = 0;
    std::uint64_t attributes = 0;
    std::uint64_t system = 0;
    bool translates() const { return (system & system_control_bits::translation) != 0; }
};
Registers registers;

/// A range of virtual addresses and what they lead to.
struct Span {
    std::uint64_t begin = 0;
    std::uint64_t end = 0; ///< 0 at the very top of the address space
    std::uint64_t physical = 0;
    bool writable = false;
    bool mapped = false;

    std::uint64_t last() const { return end - 1; }
    bool contains(std::uint64_t address) const { return address >= begin && address <= last(); }
    std::uint64_t at(std::uint64_t address) const { return physical + (address - begin); }
    Span part(std::uint64_t from, std::uint64_t to) const {
        return {from, to, at(from), writable, mapped};
    }
    bool shows_the_same_as(const Span& other) const {
        return at(other.begin) == other.physical && writable == other.writable;
    }
};

// --- the tables, as the kernel wrote them --------------------------------------------------------

struct Geometry {
    unsigned page_shift = 0;
    unsigned address_bits = 0;
    std::uint64_t base = 0; ///< first virtual address
    unsigned bits_a_level() const { return page_shift - 3; }
};

Geometry geometry(Half half) {
    constexpr unsigned lower_pages[] = {12, 16, 14, 0};
    constexpr unsigned upper_pages[] = {0, 14, 12, 16};
    const std::uint64_t control = registers.control;
    if (half == Half::lower) {
        const unsigned bits = 64 - (control & 0x3f);
        return {lower_pages[control >> 14 & 3], bits, 0};
    }
    const unsigned bits = 64 - (control >> 16 & 0x3f);
    return {upper_pages[control >> 30 & 3], bits, ~0ull << bits};
}

bool is_walked(Half half) {
    const unsigned disabled = half == Half::lower ? 7 : 23;
    return (registers.control >> disabled & 1) == 0 && geometry(half).page_shift != 0 &&
           geometry(half).address_bits <= 48;
}

std::uint64_t descriptor(std::uint64_t table, std::uint64_t index) {
    std::uint64_t value = 0;
    const std::byte* const place = host_view(table + index * sizeof value, sizeof value);
    if (place != nullptr) std::memcpy(&value, place, sizeof value);
    return value;
}

/// The page, block or hole of the tables that `address` lies in.
Span walk(Half half, std::uint64_t address) {
    constexpr std::uint64_t valid = 1, table_or_page = 2, read_only = 1 << 7;
    constexpr std::uint64_t address_mask = 0x0000fffffffff000;
    const Geometry shape = geometry(half);
    std::uint64_t table = registers.tables[static_cast<unsigned>(half)] & address_mask;
    unsigned above = shape.address_bits; // the bits that this level's table tells apart end here
    unsigned shift = shape.page_shift;
    while (shift + shape.bits_a_level() < above)
        shift += shape.bits_a_level();
    for (;; above = shift, shift -= shape.bits_a_level()) {
        const std::uint64_t index = (address >> shift) & ((1ull << (above - shift)) - 1);
        const std::uint64_t entry = descriptor(table, index);
        const bool is_page_level = shift == shape.page_shift;
        const bool goes_on = (entry & table_or_page) != 0;
        if ((entry & valid) != 0 && goes_on && !is_page_level) {
            table = entry & address_mask & ~((1ull << shape.page_shift) - 1);
            continue;
        }
        const std::uint64_t size = 1ull << shift;
        const std::uint64_t begin = address & ~(size - 1);
        return {begin, begin + size, entry & address_mask & ~(size - 1), (entry & read_only) == 0,
                (entry & valid) != 0 && goes_on == is_page_level};
    }
}

Half half_of(std::uint64_t address) { return address >> 63 == 0 ? Half::lower : Half::upper; }

Span look_up(std::uint64_t address) {
    const Half half = half_of(address);
    const Geometry shape = geometry(half);
    const bool covered = is_walked(half) && address - shape.base < 1ull << shape.address_bits;
    return covered ? walk(half, address) : Span{address, address + 1};
}

// --- what the processor remembers of them, and shows ---------------------------------------------

/// By address, without overlaps; mapped ones only.
std::vector<Span> shown;

std::vector<Span>::iterator first_ending_after(std::uint64_t address) {
    return std::ranges::lower_bound(shown, address, {}, &Span::last);
}

/// Makes pointers into the span work, or fault. Only the part of this process that is free for it
/// takes part: the program and its stacks stay as they are.
void show(const Span& span) {
    const std::uint64_t end = std::min(span.last(), std::uint64_t{mapping_space.end - 1}) + 1;
    std::uint64_t address = std::max(span.begin, std::uint64_t{memory_space.begin});
    while (address < end) {
        const Run run = same_from(span.at(address), end - address);
        if (span.mapped && run.is_open)
            show_memory(address, span.at(address), run.size, span.writable);
        else
            hide_memory(address, run.size);
        address += run.size;
    }
}

/// The tables now say this about the span.
void remember(const Span& span) {
    auto it = first_ending_after(span.begin);
    const bool is_known = it != shown.end() && it->begin <= span.last();
    if (!span.mapped && !is_known) return;
    if (span.mapped && is_known && it->begin <= span.begin && it->last() >= span.last() &&
        it->shows_the_same_as(span))
        return;

    while (it != shown.end() && it->begin <= span.last()) {
        const Span old = *it;
        it = shown.erase(it);
        if (old.begin < span.begin) it = shown.insert(it, old.part(old.begin, span.begin)) + 1;
        if (old.last() > span.last()) it = shown.insert(it, old.part(span.end, old.end));
    }
    if (span.mapped) {
        const bool grows = it != shown.begin() && std::prev(it)->end == span.begin &&
                           std::prev(it)->shows_the_same_as(span);
        if (grows)
            std::prev(it)->end = span.end;
        else
            shown.insert(it, span);
    }
    show(span);
}

void remember_all(Half half) {
    if (!is_walked(half)) return;
    const Geometry shape = geometry(half);
    const std::uint64_t last = shape.base + ((1ull << shape.address_bits) - 1);
    for (std::uint64_t address = shape.base;;) {
        const Span span = walk(half, address);
        remember(span);
        if (span.last() >= last) return;
        address = span.end;
    }
}

void forget_all() {
    for (Span& span : shown) {
        span.mapped = false;
        show(span);
    }
    shown.clear();
}

/// Without translation every address is its own.
void show_flat() {
    constexpr Span flat{memory_space.begin, memory_space.end, memory_space.begin, true, true};
    remember(flat);
}

} // namespace

std::uint64_t bus_address(std::uintptr_t address) {
    if (!registers.translates()) return address;
    const auto it = first_ending_after(address);
    if (it != shown.end() && it->contains(address)) return it->at(address);
    return is_always_mapped(address) ? address : not_mapped;
}

void show_anew(Range physical) {
    if (shown.empty() && !registers.translates()) show_flat();
    for (const Span& span : shown) {
        const std::uint64_t begin = std::max(span.physical, std::uint64_t{physical.begin});
        const std::uint64_t end =
            std::min(span.at(span.last()), std::uint64_t{physical.end - 1}) + 1;
        if (begin < end)
            show(span.part(span.begin + (begin - span.physical),
                           span.begin + (end - span.physical)));
    }
}

void reset_translation() {
    if (registers.translates()) forget_all();
    registers = {};
    show_flat();
}

} // namespace native

using namespace native;

std::uint64_t translation_table(Half half) { return registers.tables[static_cast<unsigned>(half)]; }
void set_translation_table(Half half, std::uint64_t physical) {
    registers.tables[static_cast<unsigned>(half)] = physical;
}
std::uint64_t translation_control() { return registers.control; }
void set_translation_control(std::uint64_t value) { registers.control = value; }
std::uint64_t memory_attributes() { return registers.attributes; }
void set_memory_attributes(std::uint64_t value) { registers.attributes = value; }
std::uint64_t system_control() { return registers.system; }

void set_system_control(std::uint64_t value) {
    const bool translated = registers.translates();
    registers.system = value;
    if (registers.translates() == translated) return;
    forget_all();
    if (registers.translates())
        translation_invalidate_all();
    else
        show_flat();
}

void translation_invalidate(std::uintptr_t address) {
    if (registers.translates()) remember(look_up(address));
}

void translation_invalidate_all() {
    if (!registers.translates()) return;
    remember_all(Half::lower);
    remember_all(Half::upper);
}

std::uint64_t physical_address_size() { return 2; } // 40 bits

std::uint64_t translate(std::uintptr_t address) {
    if (registers.translates()) {
        const Span span = look_up(address);
        if (span.mapped) return span.at(address);
    }
    return !registers.translates() || is_always_mapped(address) ? address : not_mapped;
}

} // namespace arch
