/*
 * Borrows memory from the host by messages on one channel. A request with a zero address and a
 * size asks for a block, one with an address gives that block back, and one with neither names a
 * known block by its handle. The allocating and freeing calls reach the object through instance,
 * so it must exist first. Under mutex_ they send with Ask() and hand a granted block to Take(),
 * which checks and wires it, while Release() unwires before it gives back. The mutex matters
 * because requests share signal_ and the channel.
 */
#include "pellum/link/CSharedMemory.h"

#include "arch/processor.h"
#include "arch/round_up.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/host_check.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <limits>

namespace port = pellum::port;
using pellum::board;

CSharedMemory* CSharedMemory::instance = nullptr;

namespace {

bool is_aligned(const void* pointer) {
    return reinterpret_cast<std::uintptr_t>(pointer) % CMMU::CacheLineSize() == 0;
}

constexpr const char* alignment_text = "ALIGN_DOWN(pointer, CMMU::CacheLineSize()) == pointer";

} // namespace

CSharedMemory::CSharedMemory(const char* name, CObject* parent, CChannelManager* chMan,
                             std::size_t index)
    : CObject(name, parent), chMan_(chMan), signal_(CSemaphorePool::Instance()->ObjectAcquire()),
      mutex_(CResourcePool::Instance()->ObjectAcquire()) {
    instance = this;
    PELLUM_CHECK_TEXT(ASSERT, "mmu", CMMU::Instance() != nullptr);
    PELLUM_CHECK(ASSERT, signal_ != 0);
    PELLUM_CHECK(ASSERT, mutex_ != (PELLUMMUTEX)0);
    ch_ = chMan->RegisterByIndex(index, signal_);
    PELLUM_CHECK(ASSERT, ch_ != 0);
}

// The channel goes first: it was registered with signal_, which must not return to the pool while
// a message could still signal it.
CSharedMemory::~CSharedMemory() {
    chMan_->Unregister(ch_);
    CResourcePool::Instance()->ObjectReturn(mutex_);
    port::clear(signal_); // polled answers leave their signals
    CSemaphorePool::Instance()->Return(signal_);
    instance = nullptr;
}

// Sends one request and takes the next message as its answer, so the caller must hold mutex_. The
// signal is cleared before the send; cleared later, it could wipe out the signal of this very
// answer and leave a sleeper waiting.
CSharedMemory::Message CSharedMemory::Ask(const Message& request, Wait wait) {
    port::clear(signal_);
    const int rc = IOProcessorChannelSend(ch_, request.address, request.size, request.argument);
    PELLUM_CHECK(ASSERT, rc == 0);
    chMan_->DoorBellNow(); // a start has dozens of requests, each of which waits for the host
    Message answer;
    std::uint64_t address;
    // The receive decides, not the signal: a stray wake-up just leads to one more look at the
    // ring.
    while (IOProcessorChannelReceive(ch_, &address, &answer.size, &answer.argument) != 0) {
        if (wait == Wait::asleep)
            port::wait(signal_, PELLUM_FOR_EVER);
        else
            arch::relax();
    }
    answer.address = static_cast<std::uint32_t>(address);
    return answer;
}

/// The block of an answer, ready for use; null when the host has refused.
void* CSharedMemory::Take(const Message& answer, std::size_t size, Wait wait) {
    if (answer.address == 0) return nullptr;
    void* const pointer = board.pointer_to(answer.address);
    // A block that fails a check here goes back to the host by Ask() directly, since the caller
    // already holds the mutex that Release() takes.
    PELLUM_HOST_CHECK(is_aligned(pointer) && board.takes(answer.address, size),
                      Ask({answer.address, 0, 0}, wait);
                      return nullptr);
    const int rc = CMMU::Instance()->WireShared(pointer, size, pellum::wire_kind::top, __LINE__);
    PELLUM_CHECK(ASSERT, rc == 0, Ask({answer.address, 0, 0}, wait); return nullptr);
    ++successful_;
    ++outstanding_;
    return pointer;
}

void* CSharedMemory::Allocate(std::size_t size, std::uint32_t word, std::uint32_t* pHandler,
                              Wait wait) {
    const std::size_t page = CMMU::WiringPageSize();
    // The host reads sizes in 32 bits.
    if (size > std::numeric_limits<std::uint32_t>::max() - page) return nullptr;
    const std::size_t rounded = arch::round_up(size, page);
    const CScopedLock guard(instance->mutex_);
    const Message answer = instance->Ask({0, static_cast<std::uint32_t>(rounded), word}, wait);
    void* const pointer = instance->Take(answer, rounded, wait);
    if (pointer != nullptr && pHandler != nullptr) *pHandler = answer.argument;
    return pointer;
}

void CSharedMemory::Release(void* pointer, Wait wait) {
    CMMU& mmu = *CMMU::Instance();
    const CScopedLock guard(instance->mutex_);
    // The caller passes no length, so the MMU's own record of the region gives it. Unwiring comes
    // before Ask(), because afterwards the block is the host's again.
    const int rc =
        mmu.UnwireShared(pointer, mmu.BaseRegionLength(pointer), pellum::wire_kind::top, __LINE__);
    PELLUM_CHECK(ASSERT, rc == 0);
    instance->Ask({board.address_of(pointer), 0, 0}, wait);
    --instance->outstanding_;
}

void* CSharedMemory::Malloc(std::size_t size, std::uint32_t tag, std::uint32_t* pHandler,
                            eCacheMode mode) {
    // A size of zero would give a message with neither address nor size, which is the form that
    // Remap() uses.
    PELLUM_CHECK(ASSERT, size != 0, return nullptr);
    std::uint32_t word = 0;
    const int rc = mode == CACHE_MODE_LEGACY   ? EncodeLegacy(tag, &word, mode)
                   : mode == CACHE_MODE_PACKED ? Encode5bPacking(tag, &word, mode)
                                               : -1;
    // A tag that can't be encoded doesn't cost the caller the block: the request then goes out
    // with the word 0.
    PELLUM_CHECK(ASSERT, rc == 0, word = 0);
    return Allocate(size, word, pHandler, Wait::asleep);
}

void CSharedMemory::Free(void* pointer) {
    if (pointer == nullptr) return;
    PELLUM_CHECK_TEXT(ASSERT, alignment_text, is_aligned(pointer));
    Release(pointer, Wait::asleep);
}

void* CSharedMemory::MallocSynchronous(std::size_t size, std::uint32_t tag) {
    PELLUM_CHECK(ASSERT, size != 0, return nullptr);
    return Allocate(size, tag, nullptr, Wait::polling);
}

void CSharedMemory::FreeSynchronous(void* pointer) {
    if (pointer == nullptr) return;
    PELLUM_CHECK_TEXT(ASSERT, alignment_text, is_aligned(pointer));
    Release(pointer, Wait::polling);
}

// Asks with the handle alone and expects it back in the answer. The caller gets the size as the
// host states it, while whole pages are wired. UnRemap() gives the block back by the same message
// as Free().
void* CSharedMemory::Remap(std::uint32_t handle, std::size_t* pSize) {
    PELLUM_CHECK(ASSERT, pSize != 0);
    *pSize = 0;
    const CScopedLock guard(instance->mutex_);
    const Message answer = instance->Ask({0, 0, handle}, Wait::asleep);
    PELLUM_CHECK_TEXT(ASSERT, "handler == memHandler", answer.argument == handle, (void)0);
    *pSize = answer.size;
    return instance->Take(answer, arch::round_up(answer.size, CMMU::WiringPageSize()),
                          Wait::asleep);
}

void CSharedMemory::UnRemap(void* pointer) {
    if (pointer != nullptr) Release(pointer, Wait::asleep);
}

// Clears the top bit, which Encode5bPacking() sets, so the two forms of the word can't be
// confused.
int CSharedMemory::EncodeLegacy(std::uint32_t tag, std::uint32_t* word, eCacheMode mode) {
    *word = tag;
    if (mode != CACHE_MODE_LEGACY) return -1;
    *word = tag & 0x7fffffff;
    return 0;
}

// Packs letters into 5 bits each from the last character up, with the mode from bit 20 and bit 31
// as the mark. The tag 'ABCD' gives 4, 3 << 5, 2 << 10 and 1 << 15, together 0x8864, and with mode
// 1 the word 0x80108864.
int CSharedMemory::Encode5bPacking(std::uint32_t tag, std::uint32_t* word, eCacheMode mode) {
    constexpr std::uint32_t packed = 1u << 31, text = (1u << 20) - 1;
    constexpr std::uint32_t last_mode = 14;
    *word = tag;
    if (mode > last_mode) return -1;
    std::uint32_t letters = 0;
    unsigned shift = 0;
    for (std::uint32_t rest = tag; rest != 0; rest >>= 8, shift += 5) {
        const std::uint32_t character = rest & 0xff;
        const std::uint32_t letter = character & ~0x20u; // the same in both cases
        if (letter >= 'A' && letter <= 'Z')
            letters |= (letter - 'A' + 1) << shift;
        else if (character != '0')
            return -1;
    }
    *word = packed | mode << 20 | (letters & text);
    return 0;
}

int CSharedMemory::Info() const {
    const PellumPrinter print = Outputter();
    CObject::Info();
    // Remapped blocks count here too, since Take() counts for both ways of getting one.
    print("  Total number of successful allocations = %zu\n", successful_);
    return print("  Number of outstanding allocations = %zu\n", outstanding_);
}
