/*
 * Plans the motion along one axis as a list of legs, latest first. draw() takes the state of the
 * leg in force, releases it towards the new target and adds a leg for each flight between stops,
 * so legs may start in the future. place() picks a leg by its start and evaluates its swing. A
 * later draw() or hold() replaces what was planned from then on.
 */
#include "chip/devices/actuator/lens_track.h"

#include <algorithm>
#include <cmath>

namespace chip {

namespace {

constexpr double ticks_a_second = 24e6;
constexpr std::size_t legs_kept = 512;
constexpr unsigned most_contacts = 8;

double seconds(std::uint64_t ticks) { return static_cast<double>(ticks) / ticks_a_second; }

/// When the lens meets a stop, or a negative time.
double contact(const Swing& swing, double target, double period, LensStops stops) {
    const double step = period / 32;
    const auto is_free = [&](double time) {
        const double place = target + swing.place(time);
        return place >= stops.low && place <= stops.high;
    };
    for (double time = 0; time < 100 * period; time += step) {
        const double reach = swing.reach(time);
        if (target - reach >= stops.low && target + reach <= stops.high) break;
        if (is_free(time + step)) continue;
        double before = time, behind = time + step;
        // Twenty halvings narrow the step to about a millionth, and `before` stays on the free
        // side.
        for (unsigned halving = 0; halving < 20; ++halving) {
            const double middle = (before + behind) / 2;
            (is_free(middle) ? before : behind) = middle;
        }
        return before;
    }
    return -1;
}

} // namespace

const LensTrack::Leg& LensTrack::leg(std::uint64_t time) const {
    const auto found = std::ranges::find_if(legs_, [&](const Leg& it) { return it.start <= time; });
    return found != legs_.end() ? *found : legs_.back();
}

double LensTrack::place(std::uint64_t time) const {
    const Leg& it = leg(time);
    return it.target + it.swing.place(seconds(time > it.start ? time - it.start : 0));
}

void LensTrack::forget_from(std::uint64_t now) {
    // A leg that starts right at `now` goes as well, but one is left so that leg() has something
    // to return.
    while (legs_.size() > 1 && legs_.front().start >= now)
        legs_.pop_front();
    if (legs_.size() > legs_kept) legs_.pop_back();
}

void LensTrack::hold(std::uint64_t now, double place) {
    forget_from(now);
    legs_.push_front({now, {}, place});
}

void LensTrack::draw(std::uint64_t now, double target, const Suspension& suspension,
                     LensStops stops) {
    const Leg& old = leg(now);
    // Read before forget_from(), which may drop the very leg that `old` refers to. States count
    // from the target, so 5 above 100 becomes 25 above 80.
    Suspension::State state = suspension.state(old.swing, seconds(now - old.start));
    const double shift = old.target - target;
    state.place += shift;
    for (double& grip : state.grips)
        grip += shift;
    forget_from(now);

    for (unsigned contacts = 0;; ++contacts) {
        const double place = std::clamp(target + state.place, stops.low, stops.high);
        // On a stop with the target at or beyond it, the lens stays: with a stop at 450 and a
        // target of 500 it ends at 450.
        const bool is_pressed =
            (place == stops.low && target <= place) || (place == stops.high && target >= place);
        // A stop takes the speed, so the next flight starts from rest there.
        if (place != target + state.place || contacts > 0) {
            state.place = place - target;
            state.speed = 0;
        }
        if (is_pressed || contacts == most_contacts) {
            legs_.push_front({now, {}, place});
            return;
        }
        const Swing swing = suspension.release(state);
        legs_.push_front({now, swing, target});
        const double time = contact(swing, target, suspension.period(), stops);
        if (time < 0) return;
        state = suspension.state(swing, time);
        // A contact ends where it was found, a little before the stop.
        state.place = (state.speed < 0 ? stops.low : stops.high) - target;
        // The extra tick makes the next leg start later than this one even if the contact comes
        // within the same tick.
        now += static_cast<std::uint64_t>(time * ticks_a_second) + 1;
    }
}

} // namespace chip
