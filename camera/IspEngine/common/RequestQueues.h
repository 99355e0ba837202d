#pragma once
// The requests of the server or of the execution loop: a pool of records, and a FIFO for each queue
// of each priority, in which requests wait for the hardware. Not thread-safe.

#include "camera/common/HeapArray.h"
#include "pellum/containers/CPool.h"
#include "pellum/filters/CPipe.h"
#include "pellum/make.h"

#include <cstring>

template <typename Request>
class RequestQueues {
  public:
    RequestQueues(unsigned int maxPriorityNbrIn, unsigned int maxFifoNbrPerPriorityIn,
                  unsigned int avgFifoDepth)
        : maxPriorityNbr(maxPriorityNbrIn), maxFifoNbrPerPriority(maxFifoNbrPerPriorityIn),
          maxFifoNbr(maxPriorityNbr * maxFifoNbrPerPriority), total_(maxFifoNbr * avgFifoDepth),
          pool_(Checked(avgFifoDepth), sizeof(Request), alignof(Request)),
          pReqFifo(maxFifoNbr, "NULL != pReqFifo") {
        for (unsigned int i = 0; i < maxFifoNbr; ++i)
            pReqFifo[i] = pellum::make<CFifo>("pReqFifo[i] != 0", total_);
    }
    /// Requests that still wait are dropped.
    ~RequestQueues() {
        for (unsigned int i = 0; i < maxFifoNbr; ++i)
            while (const void* const request = pReqFifo[i]->Get())
                pool_.Return(request);
    }

    Request* New(const Request& request) {
        void* const pItem = pool_.Get();
        PELLUM_CHECK(ASSERT, NULL != pItem);
        return new (pItem) Request(request);
    }
    void Delete(const Request* request) { pool_.Return(request); }

    /// True when nobody waits before it and `reserve` got its hardware. Otherwise it waits.
    bool Admit(Request* request, unsigned int priorityId, unsigned int queueId, auto reserve) {
        const unsigned int fifoId = queueId + maxFifoNbrPerPriority * priorityId;
        PELLUM_CHECK(ASSERT, fifoId < maxFifoNbr);
        if (pReqFifo[fifoId]->Size() == 0 && reserve(*request)) return true;
        const int result = pReqFifo[fifoId]->Put(request);
        PELLUM_CHECK(ASSERT, 0 == result);
        return false;
    }

    /// Runs the first request of each FIFO, if `reserve` gets its hardware. FIFO 1 has the pairs of
    /// jobs with two sources, and gets two turns.
    void Rescan(auto reserve, auto run) {
        for (unsigned int i = 0; i < maxFifoNbr; ++i)
            for (int turn = 0; turn < (i == 1 ? 2 : 1); ++turn)
                if (Head(i) != nullptr && reserve(*Head(i)))
                    run(static_cast<Request*>(pReqFifo[i]->Get()));
    }

    const Request* Head(unsigned int fifoId) const {
        return static_cast<const Request*>(pReqFifo[fifoId]->PeekByIndex(0));
    }
    int InfoUse(PellumPrinter print) const {
        const std::size_t out = pool_.Outstanding();
        return print("  out = %zu, avail = %zu\n", out, total_ - out);
    }

    const unsigned int maxPriorityNbr, maxFifoNbrPerPriority, maxFifoNbr;

  private:
    int Checked(unsigned int avgFifoDepth) const {
        PELLUM_CHECK(ASSERT, maxPriorityNbr > 0 && maxFifoNbrPerPriority > 0 && avgFifoDepth > 0);
        return static_cast<int>(total_);
    }

    const std::size_t total_;
    CPool pool_;
    const HeapArray<std::unique_ptr<CFifo>> pReqFifo;
};

/// Posts a record as a data message, and waits for room.
template <typename Record>
int PostRecord(CPipe& pipe, std::size_t sequence, const Record& record) {
    pellumMsg message = {};
    static_assert(sizeof(record) <= sizeof(message.data));
    message.header = pellumMsgHeader(pellumMsgKind::data, sequence, sizeof(record));
    std::memcpy(&message.data, &record, sizeof(record));
    return pipe.Post(&message, PELLUM_FOR_EVER);
}

template <typename Record>
Record ReceivedRecord(std::size_t size, const void* data) {
    PELLUM_CHECK(ASSERT, size == sizeof(Record));
    Record record;
    std::memcpy(&record, data, sizeof(record));
    return record;
}
