/*
 * Queues update, readback and copy commands to a register DMA engine and keeps track of which are
 * done. The public calls check sizes, bring the cache in line with memory and hand a command to
 * Submit, which starts the engine under the mutex. Commands with a callback or a waiter also get a
 * ring entry and ask for an interrupt. The interrupt handler matches the engine's completion
 * counter with those entries in order, runs the callbacks and wakes whoever waits in
 * AwaitCompletions.
 */
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "camera/drivers/PIODMA/piodma_registers.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "pellum/board.h"
#include "pellum/hardware/CISRManager.h"

#include <span>

namespace {

namespace pio {

using namespace piodma_registers;

constexpr std::uint32_t all_interrupts = 0x3F;
constexpr std::uint32_t free_slots = 0x3F, counter_mask = 0x3F;
constexpr unsigned counter_shift = 16;
// Init writes these shifted right by 4, so that an address above 32 bits fits a register:
// 0x22B800000 becomes 0x22B80000. The last four are zero and are written too.
constexpr std::uint64_t window_bases[8] = {piodma::isp_block, 0x22B900000, 0x22BA00000,
                                           0x22B400000};

// A command word holds the start bit, the operation from bit 1, the interrupt request in bit 4 and
// the length from bit 8. An update of 16 words with an interrupt is 0x1011.
constexpr std::uint32_t start = 1, update = 0 << 1, readback = 1 << 1, copy = 2 << 1;
constexpr std::uint32_t interrupt = 1 << 4;
constexpr unsigned length_shift = 8;

constexpr unsigned first_line = 16;
/// One for the command that is announced, one for the command that waits for it.
constexpr std::uint32_t last_slots = 2;

} // namespace pio

// Takes the size in words and passes it on in bytes.
void maintain_cache(arch::CacheOperation operation, unsigned long addr, unsigned int words) {
    PELLUM_CHECK_TEXT(ASSERT, "addr != NULL", addr != 0);
    arch::data_cache_range(operation, addr, std::size_t{words} * 4);
}

std::span<const std::uint32_t> list_words(unsigned long list, unsigned int size) {
    PELLUM_CHECK_TEXT(ASSERT, "addr != NULL", list != 0);
    return {reinterpret_cast<const std::uint32_t*>(list), size};
}

// Looks at the first word alone. An empty list counts as not classic, which keeps the callers from
// reading a header that isn't there.
bool is_classic(std::span<const std::uint32_t> list) {
    return !list.empty() && !PIODMA_Generic_PacketHeader_u::starts_with(list.front());
}

} // namespace

// The base address selects the engine, and with it the instance slot and the interrupt line; each
// slot must still be free.
CPIODMA::CPIODMA(const char* name, CObject* parent, void* base)
    : CDeviceDriver(name, parent, base), index_((size_t)base == ISP_PIODMA_BASE_ADDR ? 0 : 1) {
    if (index_ == 0) {
        PELLUM_CHECK(ASSERT, NULL == pInstance);
    } else {
        PELLUM_CHECK(ASSERT, (size_t)base == ISP_PIODMA_BASE_ADDR_2);
        PELLUM_CHECK(ASSERT, NULL == pInstance2);
    }
    Init(false);
}

// The interrupt goes first, because the handler works on this object.
CPIODMA::~CPIODMA() {
    CISRManager::Instance()->Mask(pio::first_line + index_);
    CISRManager::Instance()->Unregister(pioIntId);
    PELLUM_CHECK_TEXT(ASSERT, index_ == 0 ? "NULL != pInstance" : "NULL != pInstance2",
                      Slot() != nullptr);
    Slot() = nullptr;
}

void CPIODMA::Init(bool again) {
    const CScopedLock lock(mutex_);
    CISRManager& interrupts = *CISRManager::Instance();
    const unsigned line = pio::first_line + index_;
    // The old handler has to be gone before the counts change, since it reads and advances them.
    if (again) {
        interrupts.Mask(line);
        interrupts.Unregister(pioIntId);
    }
    // Starting from the engine's present counter keeps earlier completions from being taken for
    // new ones. Setting completed_ to submitted_ drops the outstanding ring entries without
    // running their callbacks.
    lastCounter_ = CompletionCounter();
    completed_ = submitted_;
    waitPending_ = false;
    pioIntId = interrupts.Register(line, ISR, this);
    PELLUM_CHECK(ASSERT, pioIntId != 0);
    interrupts.Unmask(line);

    Registers().read(pio::interrupt_enable);
    Registers().write(pio::interrupt_enable, pio::all_interrupts);
    for (std::size_t i = 0; i < std::size(pio::window_bases); ++i)
        Registers().write(pio::windows + 4 * i,
                          static_cast<std::uint32_t>(pio::window_bases[i] >> 4));
    Slot() = this;
}

// Six bits wide, so it wraps from 63 to 0; only differences between two readings mean something.
std::uint32_t CPIODMA::CompletionCounter() const {
    return Registers().read(pio::status) >> pio::counter_shift & pio::counter_mask;
}

int CPIODMA::UpdatePIO(unsigned long list, unsigned int packetSize, void* context,
                       Callback callback, bool cleanList) {
    PELLUM_CHECK(ASSERT, PIODMA_CMD_SIZE_MAX_VALUE >= packetSize);
    // The first packet's header and values must fit in the list: a count of 8 needs at least 9
    // words. Lists that start with a generic packet skip this check.
    if (const auto words = list_words(list, packetSize); is_classic(words)) {
        const std::uint32_t tempCount = PIODMA_PacketHeader_u{words.front()}.count() - 1;
        PELLUM_CHECK(ASSERT, (tempCount + 1 + 1) <= packetSize);
    }
    if (cleanList) maintain_cache(arch::CacheOperation::clean, list, packetSize);
    return Submit({.word = pio::update | packetSize << pio::length_shift,
                   .source = list,
                   .context = context,
                   .callback = callback});
}

int CPIODMA::ReadbackPIO(unsigned long list, unsigned int srcPacketSize, unsigned long destination,
                         unsigned int dstPacketSize, void* context, Callback callback,
                         bool cleanList, bool invalidateDestination) {
    PELLUM_CHECK(ASSERT, PIODMA_CMD_SIZE_MAX_VALUE >= srcPacketSize);
    // Each header comes back with its registers' values, so headers for 4 and 16 registers need 5
    // + 17 = 22 words. The sum has 64 bits because a long list of large counts would overflow 32.
    if (const auto words = list_words(list, srcPacketSize); is_classic(words)) {
        std::uint64_t tempCount = 0;
        for (const std::uint32_t word : words)
            tempCount += PIODMA_PacketHeader_u{word}.count() + 1;
        PELLUM_CHECK(ASSERT, (tempCount) <= dstPacketSize);
    }
    if (cleanList) maintain_cache(arch::CacheOperation::clean, list, srcPacketSize);
    // Done before the engine starts, so that no dirty line is written back over its results later.
    if (invalidateDestination)
        maintain_cache(arch::CacheOperation::clean_invalidate, destination, dstPacketSize);
    return Submit({.word = pio::readback | srcPacketSize << pio::length_shift,
                   .source = list,
                   .destination = destination,
                   .context = context,
                   .callback = callback});
}

int CPIODMA::Memcpy(unsigned long source, unsigned long destination, unsigned int size,
                    void* context, Callback callback, bool cleanSource, bool invalidateDestination,
                    bool wait) {
    // The length of a copy counts bytes.
    PELLUM_CHECK_TEXT(ASSERT, "PIODMA_CMD_SIZE_MAX_VALUE >= size",
                      PIODMA_CMD_SIZE_MAX_VALUE / 4 >= size);
    if (cleanSource) maintain_cache(arch::CacheOperation::clean, source, size);
    if (invalidateDestination)
        maintain_cache(arch::CacheOperation::clean_invalidate, destination, size);
    // The size limit above keeps 4 * size within the length field: at most 0xFFFFF words, or
    // 0x3FFFFC bytes.
    return Submit({.word = pio::copy | 4 * size << pio::length_shift,
                   .source = source,
                   .destination = destination,
                   .context = context,
                   .callback = callback,
                   .wait = wait});
}

// The queue never runs out of slots: the command that finds only two asks to be announced, and the
// next submitter waits for that.
int CPIODMA::Submit(const Command& command) {
    // Held during the waits below as well, so a throttled submitter also holds back those behind
    // it.
    const CScopedLock lock(mutex_);
    const RegisterBlock registers = Registers();
    const std::uint32_t slots = registers.read(pio::status) & pio::free_slots;
    PELLUM_CHECK_TEXT(ASSERT, "status.f.Free", slots != 0);
    const bool throttle = slots == pio::last_slots && !waitPending_;
    const bool notify = throttle || command.wait;
    // The ring count before this command's own entry: what a submitter waits for when the throttle
    // was set by a command before it.
    const std::uint32_t earlier = submitted_;

    std::uint32_t word = command.word | pio::start;
    // The entry must be in the ring before the engine starts, as the interrupt may come at once.
    // Commands without an entry don't ask for an interrupt, which keeps counter and ring in step.
    if (notify || command.callback != nullptr) {
        completions_[submitted_++ % completions_.size()] = {command.callback, command.context,
                                                            notify};
        word |= pio::interrupt;
    }
    // The engine needs the board's address for a firmware pointer; the high word is written as
    // zero.
    const auto write_address = [&](std::uintptr_t offset, unsigned long address) {
        registers.write(offset, pellum::board.address_of(reinterpret_cast<void*>(address)));
        registers.write(offset + 4, 0);
    };
    write_address(pio::source, command.source);
    if (command.destination != 0) write_address(pio::destination, command.destination);
    arch::barrier(); // the engine must find what was written for it
    registers.write(pio::command, word);

    // Commands finish in order, so waiting for this one covers the earlier ones too.
    if (command.wait)
        AwaitCompletions(submitted_);
    else if (waitPending_)
        AwaitCompletions(earlier);
    // A command that has waited for itself leaves nothing for the next submitter to wait for.
    waitPending_ = throttle && !command.wait;
    return 0;
}

// The count decides, not the signal: that may be an earlier command's.
void CPIODMA::AwaitCompletions(std::uint32_t count) {
    // The signed difference stays right when the counts wrap: with completed_ at 0xFFFFFFFF and
    // count at 1 it is -2, so the wait goes on.
    while (static_cast<std::int32_t>(completed_ - count) < 0) {
        const int rc = pellum::port::wait(piodmanotify_, PELLUM_FOR_EVER);
        PELLUM_CHECK(ASSERT, PELLUM_OK == rc);
    }
}

int CPIODMA::ISR(void* driver) {
    CPIODMA& self = *static_cast<CPIODMA*>(driver);
    // Acknowledged before the counter is read: a completion that comes in between is counted now,
    // and its own interrupt then finds nothing left to do.
    self.Registers().acknowledge(pio::interrupt_status);
    const std::uint32_t counter = self.CompletionCounter();
    // One interrupt may stand for several completions. The mask handles the wrap: from 62 to 1
    // gives 3.
    for (std::uint32_t n = (counter - self.lastCounter_) & pio::counter_mask; n > 0; --n) {
        const std::uint32_t next = self.completed_;
        const Completion& done = self.completions_[next % self.completions_.size()];
        if (done.callback != nullptr) done.callback(done.context);
        // Advanced after the callback and before the signal, so a waiter that sees the count knows
        // the callback has returned, and a woken one finds the new count.
        self.completed_ = next + 1;
        if (done.notify) pellum::port::signal(self.piodmanotify_);
    }
    self.lastCounter_ = counter;
    return 0;
}
