/*
 * Turns the end of a timer into event bits: the callback posts the object's event to its word, and
 * the thread that owns the word does the work.
 */
#include "graphics/core/event_timer.h"

namespace graphics {

constinit EventTimer kqoProgressTimer(kqoMainEvents, main_event::check_progress);
constinit EventTimer kqoPowerPeriodTimer(kqoPowerEvents, bit(PowerEvent::period_over));
constinit EventTimer kqoPowerWakeTimer(kqoPowerEvents, bit(PowerEvent::off_phase_over));
constinit EventTimer kqoDitherTimer(kqoPowerEvents, bit(PowerEvent::dither));
constinit EventTimer kqoPowerGuardTimer(kqoPowerEvents, bit(PowerEvent::guard_time_over));

void EventTimer::kqoPowerEventCallback(void* timer) {
    const auto& self = *static_cast<EventTimer*>(timer);
    kqoPostEvent(self.word_, self.event_);
}

void EventTimer::prepare() {
    timer_.callback = kqoPowerEventCallback;
    timer_.argument = this;
    // Set before the timer starts, so that even an immediate expiry finds it true in take().
    armed_ = true;
}

void EventTimer::arm(std::uint64_t microseconds) {
    prepare();
    KOR_timer_call_after(&timer_, microseconds);
}

void EventTimer::arm_periodically(std::uint64_t microseconds) {
    if (microseconds == 0) return cancel();
    prepare();
    KOR_timer_call_every(&timer_, microseconds);
}

void EventTimer::cancel() {
    // An event that is already posted can't be recalled, but take() then returns false for it.
    armed_ = false;
    KOR_timer_cancel(&timer_);
}

} // namespace graphics
