/*
 * Hands out ranges of memory_space in whole granules, each with a closed gap behind it. lend() and
 * share() let find_room() choose and record a range and then open it; take_back() and the
 * destructor close it. When nothing fits, the range is empty and nothing is recorded.
 */
#include "chip/native/lender.h"

#include "arch/round_up.h"

#include <stdexcept>

namespace chip {

using arch::native::memory_space;
using arch::native::Range;

namespace {

constexpr std::size_t granule = 16 * 1024; // the largest page size of the firmwares
// Whoever writes past the end of a block meets closed memory first.
constexpr std::size_t gap = granule;

} // namespace

Lender::~Lender() {
    for (const auto& [address, range] : lent_)
        close_memory(range);
}

Range Lender::lend(std::size_t size) {
    const Range range = find_room(size);
    if (range.size() != 0) open_memory(range);
    return range;
}

Range Lender::share(std::byte* memory, std::size_t size) {
    const Range range = find_room(size);
    if (range.size() != 0) open_memory(range, memory);
    return range;
}

Range Lender::find_room(std::size_t size) {
    // Huge sizes are refused before they are rounded up, which could overflow.
    if (size == 0 || size > memory_space.size()) return {};
    const std::size_t rounded = arch::round_up(size, granule);
    std::uintptr_t begin = memory_space.begin;
    for (const auto& [address, range] : lent_) {
        // The first hole that is large enough wins. 20 KiB become 32 and need 48 up to the next
        // block, gap included. The subtraction can't wrap, as blocks lie at least a gap apart in
        // the map's order.
        if (address - begin >= rounded + gap) break;
        begin = range.end + gap;
    }
    const Range found{begin, begin + rounded};
    if (found.end > memory_space.end) return {};
    lent_.emplace(begin, found);
    return found;
}

void Lender::take_back(std::uintptr_t address) {
    const auto it = lent_.find(address);
    if (it == lent_.end()) throw std::logic_error("memory that wasn't lent is taken back");
    close_memory(it->second);
    lent_.erase(it);
}

} // namespace chip
