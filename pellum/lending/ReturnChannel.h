#pragma once
// The firmware's end of "BUF_T2H", and the messages in shared memory that go out on it. A message
// is free, somebody's, or out until the host acknowledges it. Any task may use this.

#include "pellum/lending/wire.h"
#include "pellum/link/CChannelManager.h"

namespace pellum {

class ReturnChannel {
  public:
    using Ticket = std::size_t; ///< the right to one message

    ReturnChannel(CChannelManager* chMan, std::size_t index);
    ~ReturnChannel();
    ReturnChannel(const ReturnChannel&) = delete;
    ReturnChannel& operator=(const ReturnChannel&) = delete;

    std::size_t Depth() const { return queueDepth_; } ///< tickets are below this
    Ticket Take();                                    ///< waits for one
    void Give(Ticket ticket);                         ///< unused
    /// Waits for room in the ring.
    void Send(Ticket ticket, const pellumInterProcMsg& message, std::uint32_t argument);

    SEMA Signal() const { return signalT2H_; } ///< acknowledgements have come
    void Collect();                            ///< takes them

    int Info(PellumPrinter print) const;

  private:
    bool Place(Ticket ticket, std::uint32_t argument);
    void Acknowledged(std::uint64_t pointer, std::uint32_t param2);

    CChannelManager* const chMan_;
    const std::size_t index_;
    const std::size_t queueDepth_;
    pellumInterProcMsg* pMsg_;
    Ticket* places_; ///< of the queue
    bool* out_;
    PELLUMQUEUE queue_; ///< of free tickets
    SEMA signalT2H_ = 0;
    sIOPChannel* ch_;
};

/// How long a sender waits before it retries a full ring: a millisecond.
int retry_time();

} // namespace pellum
