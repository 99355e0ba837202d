#pragma once
// Drives a pin for a set time, and tells by the processor's counter how long that really was: a
// reference against which a chip's oscillator can be trimmed.

#include "alwayson/kernel/gpio.h"
#include "kernel/threads/workloop.h"

class dev_timing_source {
  public:
    /// What the counter is taken to count in a second.
    static constexpr std::uint32_t clock = 0x16e4000;

    /// The pin is an output that reads back, and low between pulses.
    constexpr dev_timing_source(dev_gpio& controller, std::uint32_t pin)
        : controller_(controller), pin_(pin) {}

    /// Signals the source when the pulse is over.
    void start(std::uint32_t microseconds, kor_event_source* finished);
    /// Flips the pin, and answers the counter at that moment.
    std::uint64_t toggle();

    std::uint64_t began_at = 0, ended_at = 0; ///< by the counter

  private:
    dev_gpio& controller_;
    const std::uint32_t pin_;
    kor_event_source* finished_ = nullptr;
    kor_timer timer_{};
};
