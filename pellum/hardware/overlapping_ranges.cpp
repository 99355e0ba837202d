// Wiring in images that aren't strict: ranges may lie anywhere in the shared window, in and across
// each other. A page stays mapped as long as any wired range touches it.

#include "arch/round_up.h"
#include "pellum/board.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>
#include <cstring>
#include <utility>

using pellum::board;
using Pages = CMMULogger::Pages;

namespace {

// The kernel's status codes.
constexpr int bad_argument = static_cast<int>(0x80000001);
constexpr int no_memory = static_cast<int>(0x80000005);
constexpr int mapping_failed = static_cast<int>(0x80020012);

// Widens a range to whole pages: with pages of 0x1000, address 0x1800 and length 0x1000 give
// [0x1000, 0x3000).
Pages pages_of(std::uint64_t address, std::size_t length, std::size_t page) {
    return {address - address % page, arch::round_up(address + length, page)};
}

/// The firmware's own memory lies below the window and is always mapped.
int answer_outside_window(std::uint64_t address, std::size_t length) {
    // Compares the length with the room below the window instead of adding it to the address, so a
    // huge length can't wrap around.
    const bool is_own = address < board.shared_base && length <= board.shared_base - address;
    return address != 0 && is_own ? 0 : bad_argument;
}

// Changes the pages at their own address, uncached, and at their cached alias. If the first change
// fails the alias isn't touched; if both addresses are the same, one change is enough.
int change_both_views(const Pages& pages, bool reachable) {
    const std::size_t length = pages.end - pages.begin;
    const auto change = [&](std::uint64_t at, ARM_MEMORY_REGION_ATTRIBUTES attributes) {
        return MMUReconfigure({.physical = pages.begin,
                               .virtualBase = at,
                               .length = length,
                               .executable = false,
                               .blockMappable = true,
                               .attributes = reachable ? attributes : ARM_MEMORY_NO_ACCESS});
    };
    const std::uint64_t alias = board.cached_alias(pages.begin);
    void* const own = reinterpret_cast<void*>(pages.begin);
    if (const int status = change(pages.begin, ARM_MEMORY_UNCACHED); status != 0) {
        CLogger::Print("sts 0x%x %p, 0x%lx\n", static_cast<unsigned>(status), own, length);
        CMMU::Instance()->Log(CLogger::Print);
        return mapping_failed;
    }
    if (alias == pages.begin || change(alias, ARM_MEMORY_CACHED) == 0) return 0;
    if (reachable)
        CLogger::Print("Failed to map shared cached %p -> %p\n", own,
                       reinterpret_cast<void*>(alias));
    else
        CLogger::Print("Failed to unmap shared cached %p\n", reinterpret_cast<void*>(alias));
    return mapping_failed;
}

/// Moves [begin, end) by one place, up or down. Each command of the host's comes here, and memmove
/// goes byte by byte between places that aren't aligned alike.
template <int step>
void shift(std::uint16_t* begin, std::uint16_t* end) {
    std::uint16_t block[32];
    // Moving up starts with the last block and moving down with the first, so no index is
    // overwritten before it is read. With 70 indices two blocks of 32 go this way and memmove
    // takes the remaining 6.
    while (end - begin >= std::ssize(block)) {
        std::uint16_t* const from =
            step > 0 ? end -= std::ssize(block) : std::exchange(begin, begin + std::ssize(block));
        std::memcpy(block, from, sizeof(block));
        std::memcpy(from + step, block, sizeof(block));
    }
    std::memmove(begin + step, begin, static_cast<std::size_t>(end - begin) * sizeof(*begin));
}

} // namespace

// --- the manager --------------------------------------------------------------------------------

int CMMU::WireRange(std::uint64_t address, std::size_t length, std::size_t kind, std::size_t line,
                    bool force) {
    if (address == 0 || !board.shares(address, length))
        return answer_outside_window(address, length);
    const CScopedLock guard(Lock());
    const unsigned found =
        pMMULogger_->LogEnter(LOG_OPERATION_WIRED, address, address, length, kind, line);
    if ((found & CMMULogger::full) != 0) return no_memory;
    const bool is_mapped = (found & (CMMULogger::same | CMMULogger::inside)) != 0;
    // Pages need mapping only if no wired range already covers the whole request. `force` maps
    // them regardless, even without page wiring.
    if (!force && (!pageWiring_ || is_mapped)) return 0;

    Pages pages = pages_of(address, length, wiringPageSize);
    // A page shared with a neighbour is mapped already. If [0x1000, 0x1800) is wired and [0x1800,
    // 0x3800) comes, only [0x2000, 0x4000) is left to map. A single page shared on both sides
    // makes begin pass end, and nothing is mapped.
    if (pageWiring_ && (found & CMMULogger::first_shared) != 0) pages.begin += wiringPageSize;
    if (pageWiring_ && (found & CMMULogger::last_shared) != 0) pages.end -= wiringPageSize;
    const int result = pages.begin < pages.end ? change_both_views(pages, true) : 0;
    // Takes the record back, so a failed request leaves no user behind. UnwireRange locks again
    // while this guard is held, so the lock has to allow nesting.
    if (result != 0) UnwireRange(address, length, kind, line);
    return result;
}

int CMMU::UnwireRange(std::uint64_t address, std::size_t length, std::size_t kind,
                      std::size_t line) {
    if (address == 0 || !board.shares(address, length))
        return answer_outside_window(address, length);
    const CScopedLock guard(Lock());
    const unsigned found =
        pMMULogger_->LogEnter(LOG_OPERATION_UNWIRED, address, 0, length, kind, line);
    // Remove leaves `same` set only when the last user has gone; until then the pages stay mapped.
    if (!pageWiring_ || (found & CMMULogger::same) == 0) return 0;

    // The range has left the registry by now, so only other ranges can keep its pages. Each gap
    // between them is unmapped by itself, and the search goes on behind it.
    for (Pages rest = pages_of(address, length, wiringPageSize); rest.begin < rest.end;) {
        const Pages unused = pMMULogger_->FirstUnused(rest);
        if (unused.begin >= unused.end) break;
        if (const int result = change_both_views(unused, false); result != 0) return result;
        rest.begin = unused.end;
    }
    return 0;
}

// --- its registry -------------------------------------------------------------------------------

/// In the order of their addresses, all ranges that may touch the pages.
std::span<const std::uint16_t> CMMULogger::Near(Pages pages) const {
    // The order is by first address only, so a long range that begins earlier may still reach in.
    // Looking back by the longest length finds it: with longest_ 0x3000 and pages [0x5000,
    // 0x6000), candidates begin from 0x2000 up to below 0x6000. Some may not touch the pages, so
    // callers check each one.
    const auto first_from = [this](std::uint64_t address) {
        return std::ranges::lower_bound(
            order_, order_ + ranges_, address, {},
            [this](std::uint16_t n) { return logEntry_[n].virtualAddr; });
    };
    return {first_from(pages.begin - std::min<std::uint64_t>(pages.begin, longest_)),
            first_from(pages.end)};
}

// Sorts each nearby entry into one of four cases: apart, crossing, same or enclosing. An exact
// match ends the search; otherwise the last enclosing entry in address order becomes the parent.
CMMULogger::Found CMMULogger::Search(const Request& request, bool reports) const {
    Found found(logDepth_);
    const Entry* crossed = nullptr;
    for (const std::size_t index :
         Near(pages_of(request.address, request.length, wiringPageSize_))) {
        const Entry& entry = logEntry_[index];
        if (request.end() <= entry.virtualAddr || entry.end() <= request.address) {
            found.bits |= SharedPage(entry, request);
        } else if (entry.virtualAddr > request.address || request.end() > entry.end()) {
            crossed = &entry;
        } else if (entry.length == request.length && (entry.parent == index) == request.is_top()) {
            // A block and a range of the same extent are two entries: each goes by itself.
            found.bits |= same;
            found.index = index;
            return found;
        } else {
            found.bits |= inside;
            found.parent = index;
        }
    }
    if (reports && crossed != nullptr) ReportOverlap(*crossed, request);
    // The place behind the indices in use holds the next free one. With every entry taken, `free`
    // keeps logDepth_, which Add answers with `full`.
    if (ranges_ != logDepth_) found.free = order_[ranges_];
    return found;
}

unsigned CMMULogger::Add(const Request& request, std::uint64_t physical) {
    const Found found = Search(request, true);
    if (found.index != logDepth_) {
        Entry& entry = logEntry_[found.index];
        ++entry.refCount;
        entry.line = request.line;
        // Stays quiet only as long as every user asks for it.
        entry.quiet = entry.quiet && (request.kind & pellum::wire_kind::quiet) != 0;
        return found.bits;
    }
    if (found.free == logDepth_) {
        ++counters_[LOG_OPERATION_F_WIRING];
        return full;
    }
    // An empty range at the address makes the end of Near the first entry that begins there or
    // later, which is where the new index belongs.
    const std::span before = Near({request.address, request.address});
    std::uint16_t* const place = order_ + (std::to_address(before.end()) - order_);
    // This overwrites the first free place, whose index Search has already put into found.free.
    shift<1>(place, order_ + ranges_);
    *place = static_cast<std::uint16_t>(found.free);
    ++ranges_;
    longest_ = std::max(longest_, request.length);
    Record(found, request, physical);
    return found.bits;
}

unsigned CMMULogger::Remove(const Request& request) {
    const Found found = Search(request, false);
    if (found.index == logDepth_) return found.bits;
    Entry& entry = logEntry_[found.index];
    if (--entry.refCount != 0) return found.bits & ~same;

    // Ranges inside this one begin within its extent, so Near finds them all. They lose their
    // parent before the entry can be reused for another range.
    const std::span near = Near({request.address, request.end()});
    for (const std::size_t index : near)
        if (index != found.index && logEntry_[index].parent == found.index)
            logEntry_[index].parent = logDepth_;
    if (entry.parent != logDepth_ && entry.parent != found.index) --logEntry_[entry.parent].child;
    std::uint16_t* const place =
        order_ + (std::to_address(std::ranges::find(near, found.index)) - order_);
    shift<-1>(place + 1, order_ + ranges_);
    // The freed index becomes the first free one, so the next Add takes it again.
    order_[--ranges_] = static_cast<std::uint16_t>(found.index);
    entry = {};
    return found.bits;
}

// Walks the ranges in address order and pushes begin past the pages each one uses, until a gap
// opens. For [0x1000, 0x5000) with [0x1800, 0x2800) and [0x4000, 0x4800) wired, the answer is
// [0x3000, 0x4000). Without a gap begin reaches or passes end, so callers must test for begin >=
// end.
Pages CMMULogger::FirstUnused(Pages among) const {
    for (const std::size_t index : Near(among)) {
        const Entry& entry = logEntry_[index];
        const Pages used = pages_of(entry.virtualAddr, entry.length, wiringPageSize_);
        if (used.begin > among.begin) return {among.begin, used.begin};
        among.begin = std::max(among.begin, used.end);
    }
    return among;
}
