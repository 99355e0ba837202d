/*
 * Counts outgoing messages and tells the host of them through one doorbell bit. With a cadence, a
 * send in thread context only raises pending_, and a later DoorBellCoalesce() rings for the whole
 * count.
 */
#include "pellum/link/CRealChannel.h"

#include "arch/processor.h"
#include "pellum/board.h"
#include "pellum/hardware/CIPIManager.h"

CRealChannel::CRealChannel(const char* name, CObject* parent, int priority, bool hostView,
                           unsigned doorbell, std::span<const chDescriptor> channels)
    : CChannelManager(name, parent, channels.size()), doorbell_(doorbell) {
    DoorBellSet(DoorBellRingThrottled, this);
    for (std::size_t index = 0; index < channels.size(); ++index)
        Init(index, channels[index]);
    const int group = static_cast<int>(doorbell);
    Spawn(priority, hostView ? group - 1 : group + static_cast<int>(pellum::board.first_doorbell));
    Start();
}

// Stops here because the overrides of this class are gone once its destructor has ended.
CRealChannel::~CRealChannel() { Stop(); }

// Masking interrupts is enough to count, and the report of a fatal exception may ring, too.
void CRealChannel::DoorBellRingThrottled(void* channel) {
    auto* const it = static_cast<CRealChannel*>(channel);
    {
        const arch::IrqMask mask;
        ++it->pending_;
    }
    if (it->Cadence() == 0 || !arch::in_thread_context()) it->DoorBellCoalesce();
}

void CRealChannel::DoorBellCoalesce() {
    {
        // Test and reset share one mask, so a message counted in between can't be lost. Three
        // counted messages give one ring.
        const arch::IrqMask mask;
        if (pending_ == 0) return;
        pending_ = 0;
    }
    CIPIManager::Instance()->Set(doorbell_);
}

void CRealChannel::SignalManage() { CIPIManager::Instance()->Clear(doorbell_); }
