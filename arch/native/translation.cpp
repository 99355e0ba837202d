#include "arch/translation.h"

#include "arch/native/page_tables.h"

#include <algorithm>
#include <vector>

namespace arch {

namespace native {
namespace {

PageTables tables;
std::uint64_t system_bits = 0;

bool translates() { return (system_bits & system_control_bits::translation) != 0; }

/// What the processor remembers of the tables: mapped spans in ascending order, without overlaps.
/// Pointers into them work, with their rights.
std::vector<Span> shown;

std::vector<Span>::iterator first_reaching(std::uint64_t address) {
    return std::ranges::lower_bound(shown, address, {}, &Span::last);
}

/// Only the part of this process that is free for it takes part: the program and its stacks stay as
/// they are.
void show(const Span& span) {
    std::uint64_t address = std::max(span.begin, std::uint64_t{memory_space.begin});
    const std::uint64_t end = std::min(span.last, std::uint64_t{mapping_space.end - 1}) + 1;
    while (address < end) {
        const std::size_t left = end - address;
        const Run run = span.mapped ? same_from(span.at(address), left) : Run{left, false};
        if (run.is_open)
            show_memory(address, span.at(address), run.size, span.writable, span.cached);
        else
            hide_memory(address, run.size);
        address += run.size;
    }
}

void remember(const Span& span) {
    auto it = first_reaching(span.begin);
    const bool is_known = it != shown.end() && it->begin <= span.last;
    if (!is_known && !span.mapped) return;
    if (is_known && it->begin <= span.begin && it->last >= span.last && it->agrees_with(span))
        return;

    while (it != shown.end() && it->begin <= span.last) {
        const Span old = *it;
        it = shown.erase(it);
        if (old.begin < span.begin) it = shown.insert(it, old.part(old.begin, span.begin - 1)) + 1;
        if (old.last > span.last) it = shown.insert(it, old.part(span.last + 1, old.last));
    }
    if (span.mapped) shown.insert(it, span);
    show(span);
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
    remember({memory_space.begin, memory_space.end - 1, memory_space.begin, true, true});
}

} // namespace

std::uint64_t bus_address(std::uintptr_t address) {
    if (!translates()) return address;
    const auto it = first_reaching(address);
    if (it != shown.end() && it->contains(address)) return it->at(address);
    return is_always_mapped(address) ? address : not_mapped;
}

bool is_cached(std::uintptr_t address) {
    const auto it = first_reaching(address);
    return translates() && it != shown.end() && it->contains(address) && it->cached;
}

void show_anew(Range physical) {
    if (shown.empty() && !translates()) show_flat();
    for (const Span& span : shown) {
        const std::uint64_t begin = std::max(span.physical, std::uint64_t{physical.begin});
        const std::uint64_t last = std::min(span.at(span.last), std::uint64_t{physical.end - 1});
        if (begin <= last)
            show(span.part(span.begin + (begin - span.physical),
                           span.begin + (last - span.physical)));
    }
}

void reset_translation() {
    set_system_control(0);
    tables = {};
}

} // namespace native

using namespace native;

std::uint64_t translation_table(Half half) { return tables.roots[static_cast<unsigned>(half)]; }
void set_translation_table(Half half, std::uint64_t physical) {
    tables.roots[static_cast<unsigned>(half)] = physical;
}
std::uint64_t translation_control() { return tables.control; }
void set_translation_control(std::uint64_t value) { tables.control = value; }
std::uint64_t memory_attributes() { return tables.attributes; }
void set_memory_attributes(std::uint64_t value) { tables.attributes = value; }
std::uint64_t system_control() { return system_bits; }

void set_system_control(std::uint64_t value) {
    const bool translated = translates();
    system_bits = value;
    if (translates() == translated) return;
    forget_all();
    if (translates())
        translation_invalidate_all();
    else
        show_flat();
}

void translation_invalidate(std::uintptr_t address) {
    if (translates()) remember(tables.find(address));
}

void translation_invalidate_all() {
    if (translates()) tables.visit(remember);
}

std::uint64_t physical_address_size() { return 2; } // 40 bits

std::uint64_t translate(std::uintptr_t address) {
    if (!translates()) return address;
    const Span span = tables.find(address);
    if (span.mapped) return span.at(address);
    return is_always_mapped(address) ? address : not_mapped;
}

} // namespace arch
