#include "alwayson/OSPRY/serial/OSPRYTransaction.h"

#include "alwayson/kernel/log.h"

void OSPRYTransaction::start(RunLoop* loop, Completion completion, void* context) {
    completion_ = completion;
    context_ = context;
    transmit_timer_.init<&OSPRYTransaction::push>(this);
    loop->addEventSource(&transmit_timer_);
}

OSPRYResult OSPRYTransaction::submit(OSPRYBytes bytes) {
    if (deadline_) return OSPRY_ERR_BUSY;
    rest_ = bytes;
    deadline_ = OSPRY_get_current_timestamp() + time_limit_;
    transmit_timer_.enable();
    transmit_timer_.signal();
    return OSPRY_OK;
}

void OSPRYTransaction::abort() {
    transmit_timer_.cancel();
    deadline_.reset();
}

void OSPRYTransaction::push() {
    constexpr std::uint64_t fifo_time = 750; // microseconds, in which a full FIFO surely empties
    rest_ = rest_.subspan(port_.write(rest_, false));
    if (!rest_.empty() && OSPRY_get_current_timestamp() < *deadline_)
        return transmit_timer_.arm(fifo_time, 0);
    deadline_.reset();
    completion_(context_, rest_.empty() ? OSPRY_OK : OSPRY_ERR_TIMEOUT);
}
