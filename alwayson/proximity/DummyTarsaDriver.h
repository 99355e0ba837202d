#pragma once
// Plays the projector's part on a timer, for testing without a camera.

#include "alwayson/proximity/QuentiTarsaCoexManager.h"

class DummyTarsaDriver {
  public:
    explicit DummyTarsaDriver(QuentiTarsaCoexManager& manager) : manager_(manager) {}

    /// From one thread only. Its run loop is made at the first use.
    OSPRYResult configure(const zeph::proximity::SimulatedWindows& wanted);

  private:
    void tick();

    QuentiTarsaCoexManager& manager_;
    RunLoop* loop_ = nullptr;
    DelayedRunLoopEventSource timer_;
    std::uint64_t period_ = 0, window_ = 0, first_at_ = 0;
    bool armed_ = false, in_window_ = false;
    alignas(16) std::byte stack_[3072]; ///< a log line and an interrupt take half of it
};
