/*
 * Works out what light the lasers gave from two records: the latest two pulses, and a history of
 * currents with the newest first. `strobe()` sets an alarm for a pulse's end, where `ring()` adds
 * up the light, warms the module and tells the callbacks. `look_back()` matches pulses with
 * currents for both `ring()` and `charge()`.
 */
#include "chip/devices/projector/pulsed_laser.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace chip {

namespace {

constexpr std::size_t states_kept = 64;

double seconds(std::uint64_t from, std::uint64_t until) {
    return until > from ? static_cast<double>(until - from) / 24e6 : 0;
}

} // namespace

void PulsedLaser::strobe(std::uint64_t from, std::uint64_t until) {
    if (const std::uint64_t now = clock_.now(); latest_.until > now) {
        // A pulse that hasn't begun shrinks to nothing here, and `ring()` then finds no charge and
        // tells nobody.
        latest_ = {std::min(latest_.from, now), now};
        ring();
    }
    former_ = std::exchange(latest_, {from, until});
    clock_.set_alarm(*this, until);
}

void PulsedLaser::drive(const Currents& currents) {
    if (currents == states_.front().currents) return;
    states_.push_front({clock_.now(), currents});
    // The oldest states go first, so `look_back()` finds no current for times before those kept.
    if (states_.size() > states_kept) states_.pop_back();
}

PulsedLaser::Currents PulsedLaser::charge(std::uint64_t from, std::uint64_t until) const {
    Currents sum = {};
    for (const Pulse& pulse : {latest_, former_})
        look_back({std::max(from, pulse.from), std::min(until, pulse.until)},
                  [&](const Currents& currents, double time) {
                      for (std::size_t i = 0; i < channels; ++i)
                          sum[i] += time * currents[i];
                  });
    return sum;
}

void PulsedLaser::look_back(const Pulse& pulse,
                            const std::function<void(const Currents&, double)>& take) const {
    std::uint64_t until = pulse.until;
    // Going back in time, each state lasts until the next newer one began. For a pulse from 100 to
    // 200 and states from 150 and 0, the first gets 150 to 200, the second 100 to 150.
    for (const State& state : states_) {
        const double time = seconds(std::max(state.start, pulse.from), until);
        if (time > 0) take(state.currents, time);
        if (state.start <= pulse.from) break;
        until = std::min(until, state.start);
    }
}

void PulsedLaser::ring() {
    Light light = {latest_.from, latest_.until, {}, {}, {}, 0};
    look_back(latest_, [&](const Currents& currents, double time) {
        for (std::size_t i = 0; i < channels; ++i) {
            if (currents[i] <= 0) continue;
            light.charges[i] += time * currents[i];
            light.widths[i] += time * 1e6;
            light.peaks[i] = std::max(light.peaks[i], currents[i]);
        }
    });
    light.charge = std::accumulate(light.charges.begin(), light.charges.end(), 0.0);
    // Past this point the pulse has a length above zero, which `milliamperes()` divides by.
    if (light.charge == 0) return;
    // The judge sees the module's warmth without this pulse, `on_light` sees it with it.
    if (judge_) judge_(light);
    set_warmth(warmth() + degrees_a_charge * light.charge);
    ++pulses;
    if (on_light) on_light(light);
}

double PulsedLaser::warmth() const {
    // Worked out when asked for: after `cooling_seconds`, about 37% of the stored warmth is left.
    return warmth_ * std::exp(-seconds(warmed_, clock_.now()) / cooling_seconds);
}

void PulsedLaser::set_warmth(double degrees) {
    warmth_ = degrees;
    warmed_ = clock_.now();
}

} // namespace chip
