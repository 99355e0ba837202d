#include "chip/devices/projector/pulsed_laser.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace chip {

namespace {

constexpr std::size_t states_kept = 64;

double seconds(std::uint64_t from, std::uint64_t until) {
    return until > from ? static_cast<double>(until - from) / 24e6 : 0;
}

} // namespace

void PulsedLaser::strobe(std::uint64_t from, std::uint64_t until) {
    if (until <= until_) return;
    if (from > until_) from_ = from;
    until_ = until;
    clock_.set_alarm(*this, until);
}

void PulsedLaser::drive(const Currents& currents) {
    if (currents == states_.front().currents) return;
    states_.push_front({clock_.now(), currents});
    if (states_.size() > states_kept) states_.pop_back();
}

PulsedLaser::Currents PulsedLaser::charge(std::uint64_t from, std::uint64_t until) const {
    from = std::max(from, from_);
    until = std::min(until, until_);
    Currents sum = {};
    for (const State& state : states_) {
        const double time = seconds(std::max(state.start, from), until);
        for (std::size_t i = 0; i < channels; ++i)
            sum[i] += time * state.currents[i];
        if (state.start <= from) break;
        until = std::min(until, state.start);
    }
    return sum;
}

void PulsedLaser::ring() {
    const Currents all = charge(from_, until_);
    const Light light = {from_, until_, all, std::accumulate(all.begin(), all.end(), 0.0)};
    if (light.charge == 0) return;
    set_warmth(warmth() + degrees_a_charge * light.charge);
    ++pulses;
    if (on_light) on_light(light);
}

double PulsedLaser::warmth() const {
    return warmth_ * std::exp(-seconds(warmed_, clock_.now()) / cooling_seconds);
}

void PulsedLaser::set_warmth(double degrees) {
    warmth_ = degrees;
    warmed_ = clock_.now();
}

} // namespace chip
