/*
 * Carries finished messages to the host and keeps account of who owns the shared memory they lie
 * in. A ticket is an index into pMsg_: Take gets one from the queue of free tickets, Send copies
 * the message to that place and puts its address on the ring, and an acknowledgement brings the
 * ticket back to the queue. Take and Send collect acknowledgements themselves while they wait, so
 * neither depends on another task to make progress.
 */
#include "pellum/lending/ReturnChannel.h"

#include "arch/processor.h"
#include "arch/tag.h"
#include "pellum/board.h"
#include "pellum/check.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/host_check.h"
#include "pellum/make.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <numeric>
#include <utility>

namespace pellum {

// Counted in units of time_unit_us: 1000 when the unit is 1 us, 1 when it is 1000 us.
int retry_time() { return static_cast<int>(1000 / profile.time_unit_us); }

ReturnChannel::ReturnChannel(CChannelManager* chMan, std::size_t index)
    : chMan_(chMan), index_(index), queueDepth_(chMan->Size(index) + 1) {
    constexpr std::uint32_t tag = arch::tag("MISC");
    PELLUM_CHECK(ASSERT, queueDepth_ > 1);
    pMsg_ = static_cast<pellumInterProcMsg*>(
        CSharedMemory::Malloc(queueDepth_ * sizeof(pellumInterProcMsg), tag));
    PELLUM_CHECK(ASSERT, pMsg_ != 0);

    // The queue uses places_ as its storage and starts full, with the tickets 0 to queueDepth_ - 1
    // in order.
    places_ = create_array<Ticket>("places_ != 0", queueDepth_);
    out_ = create_array<bool>("out_ != 0", queueDepth_);
    std::iota(places_, places_ + queueDepth_, Ticket{0});
    queue_ = CQueuePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, queue_ != (PELLUMQUEUE)0);
    queue(queue_).define(sizeof(Ticket), queueDepth_, places_, queueDepth_);

    signalT2H_ = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, signalT2H_ != 0);
    ch_ = chMan->RegisterByIndex(index, signalT2H_);
    PELLUM_CHECK_TEXT(ASSERT, "h->chT2H != 0", ch_ != nullptr);
}

// The host may still be reading messages that are out, and whoever has the channel next would take
// their acknowledgements for wrong ones.
ReturnChannel::~ReturnChannel() {
    constexpr int patience = 100; // tries: a host that has gone shall not keep the firmware
    Collect();
    for (int i = 0; i < patience && IOProcessorChannelStats(ch_).receive >= 0; ++i) {
        port::sleep(retry_time());
        Collect();
    }
    // The channel goes first, since it knows the semaphore, which the pool may hand to somebody
    // else next.
    chMan_->Unregister(ch_);
    port::clear(signalT2H_);
    CSemaphorePool::Instance()->Return(signalT2H_);
    CQueuePool::Instance()->Return(queue_);
    delete[] out_;
    delete[] places_;
    CSharedMemory::Free(pMsg_);
}

// Who waits collects for himself: the manager's task may be waiting for a descriptor that comes
// only with his next release, or be the one who waits here.
ReturnChannel::Ticket ReturnChannel::Take() {
    // The first try doesn't wait, so Collect runs only after the queue was found empty.
    Ticket ticket;
    for (int timeout = 0; !queue(queue_).take(&ticket, timeout); timeout = retry_time())
        Collect();
    return ticket;
}

void ReturnChannel::Give(Ticket ticket) { queue(queue_).put(&ticket); }

void ReturnChannel::Send(Ticket ticket, const pellumInterProcMsg& message, std::uint32_t argument) {
    pMsg_[ticket] = message;
    if (Place(ticket, argument)) return;
    for (Collect(); !Place(ticket, argument); Collect())
        port::sleep(retry_time());
}

bool ReturnChannel::Place(Ticket ticket, std::uint32_t argument) {
    const port::Section section; // it is out before its acknowledgement is seen
    // A refused send leaves the ticket unmarked, and Send tries again with the same one.
    return out_[ticket] = IOProcessorChannelSend(ch_, board.address_of(&pMsg_[ticket]),
                                                 sizeof(pellumInterProcMsg), argument) == 0;
}

void ReturnChannel::Collect() {
    std::uint64_t address;
    std::uint32_t size, argument;
    while (IOProcessorChannelReceive(ch_, &address, &size, &argument) == 0)
        Acknowledged(address, argument);
}

void ReturnChannel::Acknowledged(std::uint64_t pointer, std::uint32_t param2) {
    // There is no return here: an acknowledgement without the flag still counts.
    PELLUM_HOST_CHECK(PELLUM_INTERPROC_BUFF_ACK_FLAG_CHECK(param2));
    if (pointer == 0) return;
    const std::uint64_t first = board.address_of(pMsg_);
    PELLUM_HOST_CHECK(pointer >= first, return );
    // The division rounds down: 452 bytes past the first message gives ticket 1, which the
    // comparison below refuses because message 1 begins at 448.
    const Ticket ticket = (pointer - first) / sizeof(pellumInterProcMsg);
    PELLUM_HOST_CHECK(ticket < queueDepth_, return );
    const bool messageIsOut = [&] {
        const arch::IrqMask mask;
        // Tests and clears the mark in one step, so that a second acknowledgement finds false and
        // can't queue the ticket twice.
        return pointer == board.address_of(&pMsg_[ticket]) && std::exchange(out_[ticket], false);
    }();
    PELLUM_HOST_CHECK(messageIsOut, return );
    Give(ticket);
}

int ReturnChannel::Info(PellumPrinter print) const {
    return print("  chManT2H = %p, [%s], index = %d\n", static_cast<void*>(chMan_),
                 chMan_->NameGet(), static_cast<int>(index_));
}

} // namespace pellum
