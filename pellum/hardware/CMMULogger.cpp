/*
 * Records wiring requests in one of two ways, chosen at construction. Without tracking, Remember()
 * fills a ring with the latest operations. With it, the table holds the ranges in use, and
 * LogEnter() hands each request to Wire() or Unwire() in a strict image, to Add() or Remove() in
 * others. The strict pair searches the table first, stops at contradictions, and answers bits that
 * tell the caller which pages are affected. A top request makes a block; other requests make
 * regions, which may lie in a block. LogEnter() takes no lock, so its callers must take turns.
 */
#include "pellum/hardware/CMMULogger.h"

#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"

#include <algorithm>
#include <numeric>

// Both arrays are sized by logDepth_. Members are initialised in the order of their declaration,
// so it has to be declared ahead of them.
CMMULogger::CMMULogger(bool tracking, std::size_t wiringPageSize)
    : logDepth_(tracking && !pellum::profile.strict ? depthForHost : usualDepth),
      logEntry_(pellum::create_array<Entry>("CMMULogger::logEntry != 0", logDepth_)),
      order_(pellum::create_array<std::uint16_t>("CMMULogger::order != 0", logDepth_)),
      wiringPageSize_(wiringPageSize), tracking_(tracking) {
    // Starts with every slot number in its own place. The numbers have 16 bits, so the depth must
    // not exceed 65536.
    std::iota(order_, order_ + logDepth_, 0);
}

CMMULogger::~CMMULogger() {
    delete[] order_;
    delete[] logEntry_;
}

unsigned CMMULogger::LogEnter(eLogOperation operation, std::uint64_t address,
                              std::uint64_t physical, std::size_t length, std::size_t kind,
                              std::size_t line) {
    const Request request{address, length, kind, line};
    // The ring knows nothing of how ranges relate to each other, so the answer has no bits set.
    if (!tracking_) {
        Remember(operation, request, physical);
        return 0;
    }
    PELLUM_CHECK_TEXT(ASSERT, "virtualAddr", address != 0);
    const bool wires = operation == LOG_OPERATION_WIRED;
    PELLUM_CHECK_TEXT(ASSERT,
                      "(operation == LOG_OPERATION_WIRED) || (operation == LOG_OPERATION_UNWIRED)",
                      wires || operation == LOG_OPERATION_UNWIRED);
    ++counters_[operation];
    if (!pellum::profile.strict) return wires ? Add(request, physical) : Remove(request);
    return wires ? Wire(request, physical) : Unwire(request);
}

void CMMULogger::Remember(eLogOperation operation, const Request& request, std::uint64_t physical) {
    Entry& entry = logEntry_[write_];
    entry.operation = operation;
    entry.virtualAddr = request.address;
    entry.physical = physical;
    entry.length = request.length;
    entry.line = request.line;
    entry.quiet = false;
    // The oldest operation is overwritten once the ring is full, while logTot_ goes on counting.
    // With a depth of 4 and slot 0 as the start, the sixth operation lands in slot 1 and logTot_
    // is 6.
    write_ = (write_ + 1) % logDepth_;
    ++counters_[operation];
    ++logTot_;
}

// --- tracking -----------------------------------------------------------------------------------

unsigned CMMULogger::Wire(const Request& request, std::uint64_t physical) {
    const Found found = LogSearchWired(request);
    const bool quiet = (request.kind & pellum::wire_kind::quiet) != 0;
    // The region is in the table already, so it gets another reference instead of another slot. It
    // must still belong to the same block as when it was entered.
    if (found.index != logDepth_) {
        Entry& entry = logEntry_[found.index];
        Require(found.parent == entry.parent, "parent == pEntry->parent", found.index, request);
        ++entry.refCount;
        entry.line = request.line;
        // Stays quiet only while every request for the region is; a single one that isn't makes it
        // appear in the short report, too.
        entry.quiet = entry.quiet && quiet;
        return found.bits;
    }

    Require(found.free != logDepth_, "0", found.free, request); // too many regions
    // A block has to lie clear of everything that is wired. The search stops at any overlap with a
    // top request, so no parent can have been found here.
    if (request.is_top())
        Require(found.parent == logDepth_, "parent == logDepth", found.free, request);
    Record(found, request, physical);
    return found.bits;
}

void CMMULogger::Record(const Found& found, const Request& request, std::uint64_t physical) {
    // A block is its own parent, and a region outside any block has logDepth_ as its parent. With
    // a block in slot 2, a region inside it gets parent 2 and raises the block's child count by
    // one.
    if (!request.is_top() && found.parent != logDepth_) ++logEntry_[found.parent].child;
    logEntry_[found.free] = {.operation = LOG_OPERATION_WIRED,
                             .virtualAddr = request.address,
                             .physical = physical,
                             .length = request.length,
                             .refCount = 1,
                             .parent = request.is_top() ? found.free : found.parent,
                             .child = 0,
                             .line = request.line,
                             .quiet = (request.kind & pellum::wire_kind::quiet) != 0};
    // While tracking, logTot_ is the end of the slots used so far, not a count of ranges. If slot
    // 1 of three is freed and filled again, it stays 3.
    logTot_ = std::max(logTot_, found.free + 1);
}

unsigned CMMULogger::Unwire(const Request& request) {
    const Found found = LogSearchUnwired(request);
    Require(found.index != logDepth_, "0", found.index, request);
    Entry& entry = logEntry_[found.index];
    Require(entry.refCount != 0, "pEntry->refCount", found.index, request);
    // Without the same bit CMMU::Unwire() leaves the pages mapped. Of a region wired twice, the
    // first unwiring ends here with one reference left.
    if (--entry.refCount != 0) return found.bits & ~same;

    if (!request.is_top() && entry.parent != logDepth_) {
        Entry& parent = logEntry_[entry.parent];
        Require(parent.child != 0, "parentEntry->child", found.index, request);
        --parent.child;
        entry = {};
        return found.bits & ~same; // the block keeps the pages
    }
    // A block can't go before its regions: their parent would then be an empty slot, or whichever
    // range takes that slot next.
    Require(entry.child == 0, "!pEntry->child", found.index, request);
    // Address 0 marks the slot as free for the searches, and the next wiring may take it.
    entry = {};
    return found.bits;
}

/// Whether a region beside the request lies in its first or last page.
unsigned CMMULogger::SharedPage(const Entry& entry, const Request& request) const {
    const auto page = [this](std::uint64_t address) { return address / wiringPageSize_; };
    // Only for ranges that don't overlap the request. The end lies behind the last byte, hence the
    // - 1: with pages of 0x4000, a request that ends at 0x18000 reaches page 5 and shares nothing
    // with an entry from 0x18000 on, but one that ends at 0x18100 reaches page 6 and does.
    if (request.end() <= entry.virtualAddr)
        return page(request.end() - 1) == page(entry.virtualAddr) ? last_shared : 0;
    return page(entry.end() - 1) == page(request.address) ? first_shared : 0;
}

CMMULogger::Found CMMULogger::LogSearchWired(const Request& request) const {
    PELLUM_CHECK_TEXT(PRE, "logTot <= logDepth", logTot_ <= logDepth_);
    Found found(logDepth_);
    // The loop goes on after a match, since a neighbour in the same page or a contradiction may be
    // in any later slot.
    for (std::size_t index = 0; index < logTot_; ++index) {
        const Entry& entry = logEntry_[index];
        if (entry.virtualAddr == 0) {
            // Slots are visited in ascending order, so this keeps the lowest free one and the
            // table stays short.
            found.free = std::min(found.free, index);
            continue;
        }
        if (request.end() <= entry.virtualAddr || entry.end() <= request.address) {
            found.bits |= SharedPage(entry, request);
            continue;
        }
        const bool is_same = entry.virtualAddr == request.address && entry.length == request.length;
        const bool encloses = entry.virtualAddr <= request.address && request.end() <= entry.end();
        // A request that reaches beyond the entry on either side stops here, even if it covers the
        // entry completely. Overlap() doesn't return.
        if (!encloses) Overlap(entry, request);
        Require(!request.is_top(), "0", index, request);
        // Only a block may contain a smaller range. Two regions are therefore either equal or
        // apart, also within one block.
        if (!is_same) Require(index == entry.parent, "index == pEntry->parent", index, request);
        // A region can meet both its block and its own earlier entry, in either order. Both must
        // name the same parent: the block in slot 2 names itself, and its region in slot 5 names 2
        // as well.
        Require(found.parent == logDepth_ || found.parent == entry.parent,
                is_same ? "(*parent == logDepth) || (*parent == pEntry->parent)"
                        : "(*parent == logDepth) || (*parent == index)",
                index, request);
        found.parent = entry.parent;
        found.bits |= is_same ? same : inside;
        // A block may have exactly the range of the region asked for. It isn't the entry whose
        // references count, so the region still gets a slot of its own.
        if (is_same && entry.parent != index) {
            Require(found.index == logDepth_, "*indexOut == logDepth", index, request);
            found.index = index;
        }
    }
    if (found.free == logDepth_) found.free = logTot_; // may be logDepth_: full
    return found;
}

CMMULogger::Found CMMULogger::LogSearchUnwired(const Request& request) const {
    PELLUM_CHECK_TEXT(PRE, "logTot <= logDepth", logTot_ <= logDepth_);
    Found found(logDepth_);
    for (std::size_t index = 0; index < logTot_; ++index) {
        const Entry& entry = logEntry_[index];
        if (entry.virtualAddr == 0) continue;
        if (request.end() <= entry.virtualAddr || entry.end() <= request.address) {
            found.bits |= SharedPage(entry, request);
            continue;
        }
        const bool is_block = entry.parent == index;
        if (entry.virtualAddr == request.address && entry.length == request.length) {
            // Set before the kinds are compared, so a block of equal range leaves this bit, too.
            // Unwire() clears it again when the region belongs to a block.
            found.bits |= same;
            if (is_block != request.is_top()) continue; // a block and a region fill the same pages
            Require(found.index == logDepth_, "*indexOut == logDepth", index, request);
            found.index = index;
            continue;
        }
        // Regions inside a block that goes are found as its children.
        if (request.is_top() && entry.parent != logDepth_ && !is_block) continue;
        // What is left here differs from the request in its range. Only a block around the request
        // is allowed; anything else stops the image.
        const bool encloses = entry.virtualAddr <= request.address && request.end() <= entry.end();
        if (!encloses) Overlap(entry, request);
        Require(is_block, "pEntry->parent == index", index, request);
        found.bits |= inside;
    }
    return found;
}

void CMMULogger::ReportOverlap(const Entry& entry, const Request& request) const {
    // Tells the two kinds of overlap apart in the report: the request covers the entry completely,
    // or they merely cut into each other.
    const bool request_encloses =
        request.address <= entry.virtualAddr && entry.end() <= request.end();
    CLogger::Print("rc: %d, virtualAddr: 0x%p, length: %zu, flag: 0x%zx\n",
                   request_encloses ? 4 : 0x8000, reinterpret_cast<void*>(request.address),
                   request.length, request.kind);
    for (std::size_t index = 0; index < logTot_; ++index) {
        const Entry& it = logEntry_[index];
        CLogger::Print("Entry %zu: start: %p, length: %zu, refcount: %zu, parent: %zu\n", index,
                       reinterpret_cast<void*>(it.virtualAddr), it.length, it.refCount, it.parent);
    }
}

void CMMULogger::Overlap(const Entry& entry, const Request& request) const {
    ReportOverlap(entry, request);
    // The entry must be an element of logEntry_, as its slot number is computed from its address.
    Require(false, "0", static_cast<std::size_t>(&entry - logEntry_), request);
    // Holds only as long as check_failed() doesn't return; the searches rely on it, for they have
    // no way to go on after an overlap.
    __builtin_unreachable();
}

/// Reports everything before it stops.
void CMMULogger::Require(bool condition, const char* text, std::size_t index,
                         const Request& request) const {
    if (condition) return;
    const char* const task = CTaskPool::Instance()->AbsoluteLabelGet(pellum::port::self());
    CLogger::Print("===> CMMU_LOGGER_PELLUM_ASSERT from %s\n", task);
    CLogger::Print("CMMU_LOGGER_PELLUM_ASSERT:%d [%zu] vir = %p, length = 0x%zx\n", __LINE__, index,
                   reinterpret_cast<void*>(request.address), request.length);
    MmuLog(true, CLogger::Print);
    CLogger::Print("<=== CMMU_LOGGER_PELLUM_ASSERT from %s\n", task);
    // File and line are those of this function for every caller, so the text, the slot and the
    // ranges printed above have to show which rule was broken.
    pellum::check_failed(pellum::Check::ASSERT, __FILE__, __LINE__, text);
}

// --- reports ------------------------------------------------------------------------------------

std::size_t CMMULogger::BaseRegionLength(std::uint64_t address) const {
    if (!tracking_ || address == 0) return 0;
    // Only the start address of a block is found, not an address within it and not a region that
    // starts there.
    for (std::size_t index = 0; index < logTot_; ++index)
        if (logEntry_[index].virtualAddr == address && logEntry_[index].parent == index)
            return logEntry_[index].length;
    // An unknown address stops a strict image; the others answer 0. No slot is concerned, so
    // logDepth_ stands in for the index.
    if (pellum::profile.strict) Require(false, "0", logDepth_, {address, 0, 0, 0});
    return 0;
}

void CMMULogger::MmuLog(bool all, PellumPrinter printer) const {
    // Indexed by an entry's operation, so the names must keep the order of the enumerators.
    constexpr const char* names[] = {"WIRED", "UNWIRED", "F_WIRING", "F_UNWIRING"};
    if (printer == nullptr) return;
    // In the ring logTot_ counts all operations and can exceed the number of slots.
    const std::size_t shown = std::min(logTot_, logDepth_);
    if (shown == 0) {
        printer("  LOG: There no wiring/unwiring operations\n");
        return;
    }
    printer("  Buffers operations = %zu\n", logTot_);
    printer("      Wired: successful = %zu, failed = %zu\n", counters_[LOG_OPERATION_WIRED],
            counters_[LOG_OPERATION_F_WIRING]);
    printer("    UnWired: successful = %zu, failed = %zu\n", counters_[LOG_OPERATION_UNWIRED],
            counters_[LOG_OPERATION_F_UNWIRING]);
    printer("  LOG: Last %zu operations [total = %zu]:\n", shown, logTot_);
    // Goes from the highest slot down. The test precedes the decrement, so slot 0 is still printed
    // and the unsigned index never wraps inside the body.
    for (std::size_t index = shown; index-- > 0;) {
        const Entry& entry = logEntry_[index];
        if (entry.virtualAddr == 0 || (entry.quiet && !all)) continue;
        printer("  [%4zu] :[%4zu] %10s : vir = %p, phy = %p, len = %#08x [%zu], %d, %d, %d\n",
                index, entry.parent, names[entry.operation],
                reinterpret_cast<void*>(entry.virtualAddr), reinterpret_cast<void*>(entry.physical),
                static_cast<unsigned>(entry.length), entry.length, static_cast<int>(entry.refCount),
                static_cast<int>(entry.child), static_cast<int>(entry.line));
    }
}
