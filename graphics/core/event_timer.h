#pragma once
// A timer that gives a thread an event when the time is over.

#include "graphics/core/events.h"
#include "kernel/time/timer.h"

#include <cstdint>

namespace graphics {

class EventTimer {
  public:
    constexpr EventTimer(kqoEventWord& word, std::uint32_t event) : word_(word), event_(event) {}

    void arm(std::uint64_t microseconds);
    /// Again and again; never with a period of 0.
    void arm_periodically(std::uint64_t microseconds);
    void cancel();
    bool is_armed() const { return armed_; }
    /// For the event's handler: false when the timer was cancelled after it had gone off.
    bool take() {
        const bool was_armed = armed_;
        armed_ = false;
        return was_armed;
    }

  private:
    static void kqoPowerEventCallback(void* timer);
    void prepare();

    kqoEventWord& word_;
    std::uint32_t event_;
    kor_timer timer_{};
    bool armed_ = false;
};

/// Asks the main thread to see whether the GPU gets on. Runs while the GPU is on.
extern EventTimer kqoProgressTimer;

// The power thread's timers.
extern EventTimer kqoPowerPeriodTimer, kqoPowerWakeTimer, kqoDitherTimer, kqoPowerGuardTimer;

} // namespace graphics
