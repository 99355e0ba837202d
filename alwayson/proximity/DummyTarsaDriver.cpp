/*
 * Imitates the projector by calling the coexistence manager's session and window handlers from a
 * timer. configure() sets the timing and starts the session; tick() then alternates between
 * opening and closing a window, and ends the session at the first close after disarming.
 */
#include "alwayson/proximity/DummyTarsaDriver.h"

#include "alwayson/proximity/log.h"

OSPRYResult DummyTarsaDriver::configure(const zeph::proximity::SimulatedWindows& wanted) {
    constexpr std::uint32_t priority = 14;
    if (wanted.open_percent > 99 || (wanted.enable && wanted.hertz == 0)) return OSPRY_ERR_GENERAL;
    if (!loop_) {
        loop_ = RunLoop::create("dummy_tarsa", stack_, sizeof stack_, priority);
        if (!loop_) return OSPRY_ERR_NO_MEMORY;
        timer_.init<&DummyTarsaDriver::tick>(this);
        loop_->addEventSource(&timer_);
    }
    // In microseconds, rounded down: 60 Hz gives 16666, of which 30 percent is a window of 4999.
    const std::uint64_t period = wanted.hertz != 0 ? 1'000'000 / wanted.hertz : 0;
    const std::uint64_t window = period * wanted.open_percent / 100;
    QUENTI_LOG(information, "Tarsa scan window : %llu, open window : %llu", Quenti_llu(window),
               Quenti_llu(period - window));
    QUENTI_LOG(information, "%s : %s", "enable", wanted.enable ? "true" : "false");

    // tick() runs on this loop, so it can't see a half-changed set of values.
    _kor_workloop_enter(loop_);
    armed_ = wanted.enable;
    if (armed_) {
        period_ = period;
        window_ = window;
        first_at_ = OSPRY_get_current_timestamp();
        // The session must be on before the first tick opens a window, as windowOpen() starts
        // scans only within a session.
        manager_.sessionOn(wanted.session_type, first_at_, period);
        timer_.cancel();
        timer_.interval = 0;
        // If a window is open already, this tick closes it; otherwise it opens the first.
        timer_.trigger();
    }
    _kor_workloop_leave(loop_);
    return OSPRY_OK;
}

void DummyTarsaDriver::tick() {
    constexpr std::uint8_t no_type = 255;
    const std::uint64_t now = OSPRY_get_current_timestamp();
    in_window_ = !in_window_;
    if (in_window_) {
        timer_.arm(window_, 0);
        return manager_.windowOpen(now, window_);
    }
    manager_.windowClose(now);
    // Counts from the session's start, so that late ticks don't add up: a close 5010 into a period
    // of 16666 waits 11656.
    if (armed_) return timer_.arm(period_ - (now - first_at_) % period_, 0);
    timer_.stop();
    // sessionOff() only logs the type, so it needs no real one.
    manager_.sessionOff(no_type, now);
}
