/*
 * Turns requests to wire and unwire address ranges into changes of the page mapping. Wire() and
 * Unwire() take the lock, have the logger enter the request, and decide from the bits it answers
 * whether pages must change. WireShared() and UnwireShared() apply them to both views of shared
 * memory in a strict image and leave the work to WireRange() and UnwireRange() in others. Lock()
 * asserts that the logger exists, so InitLogger() has to come first.
 */
#include "pellum/hardware/CMMU.h"

#include "arch/cache.h"
#include "arch/round_up.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>

using pellum::board;

CMMU* CMMU::instance = nullptr;
std::size_t CMMU::wiringPageSize = 16384;
std::size_t CMMU::cacheLineSize = 1;

namespace {

std::uint64_t value(const void* address) { return reinterpret_cast<std::uintptr_t>(address); }

void check_shared(std::uint64_t shAddr, std::size_t length) {
    PELLUM_CHECK_TEXT(PRE, "shAddr >= VP(sys_shared_base)", shAddr >= board.shared_base);
    PELLUM_CHECK_TEXT(PRE, "shAddr < VP(sys_shared_base+sys_shared_size)",
                      board.shares(shAddr, length));
}

} // namespace

CMMU::CMMU(const char* name, CObject* parent, bool pageWiring, bool mmuLogger)
    : CObject(name, parent), pageWiring_(pageWiring), mmuLoggerOn_(mmuLogger) {
    PELLUM_CHECK(PRE, instance == NULL, (void)0);
    // Page wiring relies on what the logger finds. Without tracking LogEnter() answers 0, so
    // Unwire() would never see a range that it may unmap.
    PELLUM_CHECK(PRE, !pageWiring || mmuLoggerOn_ == true, (void)0);
    instance = this;
    BSP_mmu_init(pageWiring);
    cacheLineSize = std::max<std::size_t>(arch::data_cache_line(), 1);
}

CMMU::~CMMU() {
    delete pMMULogger_;
    // The lock is acquired at the first request, so there may be none to give back.
    if (lock_ != 0) CResourcePool::Instance()->ObjectReturn(lock_);
    instance = nullptr;
}

void CMMU::InitLogger() {
    PELLUM_CHECK_TEXT(PRE, "pMMULogger == NULL", pMMULogger_ == nullptr, return );
    pMMULogger_ = pellum::create<CMMULogger>("pMMULogger != NULL", mmuLoggerOn_, wiringPageSize);
}

/// There are no locks yet when the manager is built.
PELLUMMUTEX CMMU::Lock() {
    if (lock_ == 0) lock_ = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, "(PELLUMMUTEX)0 != lock", lock_ != 0);
    PELLUM_CHECK_TEXT(ASSERT, "pMMULogger != NULL", pMMULogger_ != nullptr);
    return lock_;
}

int CMMU::Wire(std::uint64_t virtualAddr, std::uint64_t physicalAddr, std::size_t length,
               ARM_MEMORY_REGION_ATTRIBUTES attributes, std::size_t kind, std::size_t line) {
    // The length is tested before the addresses: an empty range succeeds even at address null, and
    // leaves no entry in the logger.
    if (length == 0) return 0;
    if (virtualAddr == 0 || physicalAddr == 0) return null_address;
    const CScopedLock guard(Lock());
    const unsigned found =
        pMMULogger_->LogEnter(LOG_OPERATION_WIRED, virtualAddr, physicalAddr, length, kind, line);
    // The same range, or one around it, is wired already, so its pages are mapped and the logger's
    // entry is all that is needed.
    const bool is_mapped = (found & (CMMULogger::same | CMMULogger::inside)) != 0;
    if (!pageWiring_ || is_mapped) return 0;
    // Whole pages are mapped. With pages of 0x4000, address 0x14100 and length 0x4000 give offset
    // 0x100, base 0x14000 and length 0x8000. The physical address is rounded down by itself, so
    // both addresses must have the same offset in their page.
    const std::size_t offset = virtualAddr % wiringPageSize;
    return MMUReconfigure({.physical = physicalAddr - physicalAddr % wiringPageSize,
                           .virtualBase = virtualAddr - offset,
                           .length = arch::round_up(offset + length, wiringPageSize),
                           .executable = false,
                           .blockMappable = true,
                           .attributes = attributes});
}

int CMMU::Unwire(std::uint64_t virtualAddr, std::size_t length, std::size_t kind,
                 std::size_t line) {
    if (length == 0) return 0;
    if (virtualAddr == 0) return null_address;
    const CScopedLock guard(Lock());
    const unsigned found =
        pMMULogger_->LogEnter(LOG_OPERATION_UNWIRED, virtualAddr, 0, length, kind, line);
    // In a strict image the logger withholds the same bit while other references, or the block
    // around a region, still need the pages.
    if (!pageWiring_ || (found & CMMULogger::same) == 0) return 0;
    const std::size_t offset = virtualAddr % wiringPageSize;
    std::uint64_t begin = virtualAddr - offset;
    std::uint64_t end = begin + arch::round_up(offset + length, wiringPageSize);
    // Pages that a neighbour uses too stay mapped. If 0x14100 to 0x18100 goes while another range
    // starts at 0x18200, end drops from 0x1c000 to 0x18000 and only the page at 0x14000 is
    // unmapped.
    if ((found & CMMULogger::last_shared) != 0) end -= wiringPageSize;
    if ((found & CMMULogger::first_shared) != 0) begin += wiringPageSize;
    // For a single page shared on both sides begin ends up one page above end, so a test for
    // equality wouldn't do.
    if (begin >= end) return 0; // neighbours keep all of it
    return MMUReconfigure({.physical = MMUPhysicalAddress(begin),
                           .virtualBase = begin,
                           .length = end - begin,
                           .executable = false,
                           .blockMappable = true,
                           .attributes = ARM_MEMORY_NO_ACCESS});
}

int CMMU::WireShared(const void* address, std::size_t length, std::size_t kind, std::size_t line,
                     bool force) {
    if (length == 0) return 0;
    if (!pellum::profile.strict) return WireRange(value(address), length, kind, line, force);
    if (address == nullptr) return null_address;
    check_shared(value(address), length);
    // Both views lead to the same physical memory, which is why the second Wire() passes the
    // address itself as the physical one, not the alias.
    const std::uint64_t own = value(address), cached = board.cached_alias(own);
    const int result = Wire(own, own, length, ARM_MEMORY_UNCACHED, kind, line);
    if (result != 0 || cached == own) return result;
    return Wire(cached, own, length, ARM_MEMORY_CACHED, kind, line);
}

int CMMU::UnwireShared(const void* address, std::size_t length, std::size_t kind,
                       std::size_t line) {
    if (length == 0) return 0;
    if (!pellum::profile.strict) return UnwireRange(value(address), length, kind, line);
    if (address == nullptr) return null_address;
    check_shared(value(address), length);
    const std::uint64_t own = value(address), cached = board.cached_alias(own);
    const int result = Unwire(own, length, kind, line);
    // Where the alias is the address itself just one wiring was made; a second Unwire() would take
    // away a reference that nobody added.
    if (result != 0 || cached == own) return result;
    return Unwire(cached, length, kind, line);
}

std::size_t CMMU::BaseRegionLength(const void* address) const {
    PELLUM_CHECK_TEXT(ASSERT, "pMMULogger != NULL", pMMULogger_ != nullptr);
    return pMMULogger_->BaseRegionLength(value(address));
}

void CMMU::MmuLog(bool all, PellumPrinter printer) const {
    PELLUM_CHECK_TEXT(ASSERT, "pMMULogger != NULL", pMMULogger_ != nullptr);
    pMMULogger_->MmuLog(all, printer);
}

int CMMU::Info() const {
    const int result = CObject::Info();
    MmuLog(true, Outputter());
    return result;
}
