#pragma once
// Sends one block at a time through a serial port, without making its run loop wait.

#include "alwayson/OSPRY/serial/OSPRYPinDevice.h"

class OSPRYTransaction {
  public:
    /// On the run loop: the block is out, or OSPRY_ERR_TIMEOUT.
    using Completion = void (*)(void* context, OSPRYResult result);

    /// The limit is in microseconds.
    OSPRYTransaction(OSPRYPinDevice& port, std::uint64_t timeLimit)
        : port_(port), time_limit_(timeLimit) {}

    void start(RunLoop* loop, Completion completion, void* context);
    /// OSPRY_ERR_BUSY before the completion of the block before. The bytes last until theirs.
    OSPRYResult submit(OSPRYBytes bytes);
    /// Drops the rest of a block; no completion follows.
    void abort();

  private:
    void push();

    OSPRYPinDevice& port_;
    const std::uint64_t time_limit_;
    Completion completion_ = nullptr;
    void* context_ = nullptr;
    TimerRunLoopEventSource transmit_timer_;
    OSPRYBytes rest_;
    std::optional<std::uint64_t> deadline_; ///< while it is busy
};
