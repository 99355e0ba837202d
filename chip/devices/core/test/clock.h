/*
 * A clock that stands still until advance() moves it, stopping at alarms on the way.
 */
#pragma once

#include "chip/alarms.h"

/// Time that the test moves on.
class ManualClock : public chip::Clock {
  public:
    std::uint64_t now() override { return time_; }
    void set_alarm(chip::Alarm& alarm, std::uint64_t time) override { alarms_.set(alarm, time); }
    void advance(std::uint64_t ticks) {
        // Jumps to the next alarm or the end, whichever is nearer, but at least one tick, so an
        // alarm already due can't stall the loop.
        for (const auto end = time_ + ticks; time_ != end; alarms_.ring(time_))
            time_ = std::min(end, std::max(time_ + 1, alarms_.next()));
    }

  private:
    std::uint64_t time_ = 0;
    chip::Alarms alarms_;
};
