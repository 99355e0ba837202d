/*
 * Hands lists of TDs to the task manager's queues and moves its events into ring buffers. A push
 * waits for the queue to drain, fills one of the queue's two slots with the NID and base
 * addresses, then writes the list's address, its size and last the push register. Whether a queue
 * is flushing is kept nowhere but in its priority register, which holds either the queue's normal
 * priority or the flush priority. The constructor resets the block and claims the single instance
 * pointer; the destructor gives it up.
 */
#include "neural/drivers/tm/CQelTMDrv.h"

#include "kernel/sync/wait.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "pellum/objects/CLogger.h"

namespace tmr = neural::reg::tm;

CQelTMDrv* CQelTMDrv::pInstance = nullptr;

namespace {

constexpr unsigned drain_reads = 10000; ///< how long a push waits for its queue to run empty
constexpr std::uint32_t watchdog_us = 2'000'000;
constexpr std::int64_t poll_us = 1000;
constexpr std::uint32_t split_stride = 512;
constexpr std::int64_t split_pause_us = 100'000;

void check_list(std::uint32_t addr, std::uint32_t size) {
    PELLUM_CHECK(PRE, 0 == (addr & 0xFF));
    // Start and end must share a 16 KiB page. 0x3F00 with 0xFC bytes passes, but with 0x100 the
    // end is 0x4000, already the next page, and the check fails.
    PELLUM_CHECK(PRE, ((addr + size) >> 14 << 14) == (addr >> 14 << 14));
    PELLUM_CHECK(PRE, 0 == (size & 0x3));
}

std::uint32_t slot_nid(std::uint32_t word) { return word >> 8 & 0xff; }

} // namespace

CQelTMDrv::CQelTMDrv(const char* name, CObject* parent, std::uintptr_t base)
    : CDeviceDriver(name, parent, base) {
    PELLUM_CHECK_TEXT(ASSERT, "pInstance == __null", pInstance == nullptr);
    pInstance = this;
    Reset();
}

CQelTMDrv::~CQelTMDrv() {
    PELLUM_CHECK_TEXT(ASSERT, "__null != pInstance", pInstance != nullptr);
    pInstance = nullptr;
}

bool CQelTMDrv::ParseTD(const void* pTD, std::size_t tdSize, NEXORegs_t* pOutNexo,
                        nexo_TD_HEADER_t* pOutTd) {
    PELLUM_CHECK_TEXT(PRE, "__null != pOutTd", pOutTd != nullptr);
    PELLUM_CHECK_TEXT(PRE, "__null != pTD && tdSize >= (sizeof(nexo_TD_HEADER_t) - 4)",
                      pTD != nullptr && tdSize >= neural::td::size_min, return false);
    PELLUM_CHECK_TEXT(PRE, "__null != pOutNexo", pOutNexo != nullptr);
    // parse checks a group's range before it calls back, so index stays below register_words. When
    // it answers false, groups before the bad one have already been stored.
    return neural::td::parse(
        {static_cast<const std::byte*>(pTD), tdSize}, *pOutTd,
        [&](std::uint32_t index, std::uint32_t value) { pOutNexo->word[index] = value; });
}

std::uint32_t CQelTMDrv::Queue(std::uint32_t queueId) const {
    PELLUM_CHECK(PRE, baseAddr_);
    PELLUM_CHECK(PRE, queueId < 8);
    // An offset from the driver's base, ready for Read and Write.
    return tmr::queue(queueId);
}

void CQelTMDrv::SetPriority(std::uint32_t queueId, std::uint32_t priority) {
    Write(Queue(queueId) + tmr::queue_priority, priority);
}

int CQelTMDrv::Reset() {
    for (std::uint32_t queueId = 0; queueId < tmr::queues; ++queueId) {
        SetPriority(queueId, queuePriority[queueId]);
        NEURAL_TRACE(debugLevel_, "Offset 0x%ld with value %d",
                     long{Queue(queueId) + tmr::queue_priority}, queuePriority[queueId]);
    }
    Write(tmr::error_config, tmr::error_config_value);
    Write(tmr::interrupt_enable, tmr::event_interrupt | tmr::debug_interrupt);
    return 0;
}

int CQelTMDrv::Info() const {
    for (std::uint32_t queueId = 0; queueId < tmr::queues; ++queueId)
        getTQCount(queueId);
    return 0;
}

// --- lists -------------------------------------------------------------------------------------

int CQelTMDrv::AddTDList(const sTDList& list, std::uint32_t queueId, std::uint32_t slot,
                         SEMA timeout, pellum::port::Timer* timer, bool split) {
    const std::uint32_t queue = Queue(queueId);
    PELLUM_CHECK(PRE, slot < 2);
    check_list(list.address, list.firstSize);
    const auto& bar = list.bar;
    NEURAL_TRACE_AS(255, debugLevel_, "bar: 0x%x, 0x%x, 0x%x, 0x%x, 0x%x, 0x%x, 0x%x, 0x%x\n",
                    bar[0], bar[1], bar[2], bar[3], bar[4], bar[5], bar[6], bar[7]);
    // The wait is bounded: after the last read the push goes ahead even if TDs are still pending.
    for (unsigned reads = 0; reads < drain_reads; ++reads)
        if (getTQCount(queueId) == 0) break;

    if (split) {
        // Each TD becomes a list of its own, 512 bytes after the one before, so the third lies at
        // +1024. All are pushed with the first one's size, NID and base addresses, with a pause
        // after each.
        for (std::uint32_t i = 0; i < list.count; ++i) {
            AddTDList({list.address + split_stride * i, list.nid, list.firstSize, 1, bar}, queueId,
                      slot, timeout, timer);
            KOR_scheduler_pause(split_pause_us);
        }
        return 0;
    }

    Write(queue + tmr::queue_prepare, 1);
    NEURAL_TRACE(debugLevel_, "Pushing a TD List with NID %d slot %d queue %d\n", list.nid, slot,
                 queueId);
    FillSlot(list, queueId, slot);
    Write(tmr::list_address, list.address);
    // Size in words less one, above the count: 3 TDs, the first of 64 bytes, give 15 << 16 | 3 =
    // 0xF0003.
    Write(tmr::list_size, (list.firstSize / 4 - 1) << 16 | list.count);
    // Comes last, since the slot, address and size have to be in place when the queue takes the
    // list.
    Write(tmr::list_push, queueId << 8 | queuePriority[queueId]);
    // Without a timer the list runs unwatched. The limit of 2 seconds is converted to the kernel's
    // time units.
    if (timer != nullptr)
        pellum::port::start_timer(timer, watchdog_us / pellum::profile.time_unit_us, 0, timeout);
    return 0;
}

void CQelTMDrv::FillSlot(const sTDList& list, std::uint32_t queueId, std::uint32_t slot) {
    const std::uint32_t queue = Queue(queueId);
    // slot ^ 1 turns 0 into 1 and 1 into 0.
    const tmr::Slot &own = tmr::slot[slot], &other = tmr::slot[slot ^ 1];
    Write(queue + own.nid, list.nid << 8 | tmr::nid_valid);
    for (std::uint32_t i = 0; i < tmr::bars; ++i)
        Write(queue + own.bar + 4 * i, list.bar[i]);
    // Here the size sits in the top byte: 64 bytes give 0x0F000000, and the largest TD, 1024
    // bytes, just fits as 255.
    Write(queue + own.size, (list.firstSize / 4 - 1) << 24);
    Write(queue + own.address, list.address);
    // Only the other slot's size and address are cleared; its NID and base addresses stay as they
    // were.
    Write(queue + other.size, 0);
    Write(queue + other.address, 0);

    const std::uint32_t first = Read(queue + tmr::slot[0].nid);
    const std::uint32_t second = Read(queue + tmr::slot[1].nid);
    // Two equal NIDs clash only while both are valid: 0x0501 twice is a duplicate, 0x0501 beside
    // 0x0500 is not.
    const bool duplicate = (first & second & tmr::nid_valid) && slot_nid(first) == slot_nid(second);
    if (duplicate) PELLUM_ERROR(debugLevel_, "Invalid BAR config. Duplicate NID");
    PELLUM_CHECK_TEXT(ASSERT, "0", !duplicate);
}

bool CQelTMDrv::ClearNID(std::uint32_t queueId, std::uint32_t slot, std::uint32_t nid) {
    PELLUM_CHECK(PRE, slot == 0 || slot == 1);
    const std::uint32_t offset = Queue(queueId) + tmr::slot[slot].nid;
    const std::uint32_t word = Read(offset);
    PELLUM_CHECK_TEXT(ASSERT, "regs.f.NID == nid", slot_nid(word) == nid);
    // Drops the valid bit but leaves the number: 0x0501 becomes 0x0500. The caller must name the
    // NID that the slot holds.
    Write(offset, word & ~tmr::nid_valid);
    return true;
}

std::uint32_t CQelTMDrv::getTQCount(std::uint32_t queueId) const {
    return Read(Queue(queueId) + tmr::queue_pending) & 0xffff;
}

// --- flushing and aborting ---------------------------------------------------------------------

bool CQelTMDrv::isQueueFlushing(std::uint32_t queueId) const {
    const std::uint32_t priority = Read(Queue(queueId) + tmr::queue_priority) & tmr::priority_mask;
    PELLUM_CHECK_TEXT(ASSERT,
                      "tqPrty.f.TQPriority == queuePriority[queueId] || "
                      "tqPrty.f.TQPriority == flushQueuePriority",
                      priority == queuePriority[queueId] || priority == flushQueuePriority);
    return priority == flushQueuePriority;
}

void CQelTMDrv::RaiseQueuePriorityForFlush(std::uint32_t queueId) {
    // A second raise is harmless and writes nothing.
    if (isQueueFlushing(queueId)) return;
    SetPriority(queueId, flushQueuePriority);
    PELLUM_CHECK_TEXT(POST, "tqPrty.f.TQPriority == flushQueuePriority", isQueueFlushing(queueId));
}

void CQelTMDrv::RestoreQueuePriorityFromFlush(std::uint32_t queueId) {
    if (isQueueFlushing(queueId)) SetPriority(queueId, queuePriority[queueId]);
}

void CQelTMDrv::DisableTQs() { Change(tmr::config, tmr::queues_enabled, 0); }
void CQelTMDrv::EnableTQs() { Change(tmr::config, 0, tmr::queues_enabled); }

void CQelTMDrv::waitTMIdle() const {
    std::uint32_t status;
    do {
        status = Read(tmr::status);
        // The pause comes before the test, so even an idle manager costs one interval. There is no
        // time limit.
        KOR_scheduler_pause(poll_us);
    } while (!(status & tmr::idle));
}

void CQelTMDrv::AbortTQ(std::uint32_t queueId) {
    // Queue 5 gives 0x15. The request bit reads as set until the abort is done, which the loop
    // waits for.
    Write(tmr::abort, tmr::abort_request | (queueId & 7));
    while (Read(tmr::abort) & tmr::abort_request)
        KOR_scheduler_pause(poll_us);
    // An abort also ends a flush, so the normal priority is put back.
    SetPriority(queueId, queuePriority[queueId]);
}

void CQelTMDrv::GetLastCommittedTDInfo(std::uint32_t* nid, std::uint32_t* tid) const {
    const _sEventInfo last{Read(tmr::last_committed)};
    *nid = last.nid();
    *tid = last.tid();
}

// --- events ------------------------------------------------------------------------------------

void CQelTMDrv::DrainEvents(CInterruptBuffer& ring) const {
    const std::uint32_t status = Read(tmr::interrupt_status);
    // Taken once, so events that arrive during the loop wait for the next drain. The mask would
    // let 127 through, but the FIFO holds 64.
    const std::uint32_t eventCount = Read(tmr::event_count) & tmr::event_count_mask;
    PELLUM_CHECK(ASSERT, eventCount <= 64);
    for (std::uint32_t i = 0; i < eventCount; ++i)
        ring.Put({Read(tmr::event), status, 0, 0});
}

void CQelTMDrv::DrainDebugEvents(CInterruptBuffer& ring) const {
    const std::uint32_t status = Read(tmr::interrupt_status);
    for (std::uint32_t left = Read(tmr::debug_count) & tmr::debug_count_mask; left > 0; --left) {
        // Reading the event takes it out and makes its time readable, so this read must come
        // before the two time words.
        const std::uint32_t word = Read(tmr::debug_event);
        const std::uint64_t low = Read(tmr::debug_time_low);
        const std::uint64_t high = Read(tmr::debug_time_high);
        // Both halves are 64 bits wide before the shift: high 1 and low 5 give 0x100000005.
        ring.Put({word, status, high << 32 | low, 0});
    }
}

void CQelTMDrv::Acknowledge(std::uint32_t interrupt) const {
    Change(tmr::interrupt_status, 0, interrupt);
}
