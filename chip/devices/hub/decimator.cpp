/*
 * Turns sound pressure into samples the way a one-bit microphone and a three-stage decimator
 * would. start() reads the registers and works out factors, taps, gain and delay, so it has to run
 * before samples are asked for. next() then feeds modulator bits through the comb and both
 * filters, while next_roughly() applies just the overall gain and delay to the air.
 */
#include "chip/devices/hub/decimator.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace chip::hub {

namespace stage_registers = audio_registers::decimator;

void Decimator::Filter::push(double value) {
    if (taps.empty()) return;
    newest = (newest == 0 ? taps.size() : newest) - 1;
    // Both copies are written, so the taps.size() values from newest on are always contiguous, the
    // latest first. With 4 taps, newest goes from 0 to 3, entries 3 and 7 are written, and
    // output() reads 3 to 6.
    history[newest] = history[newest + taps.size()] = value;
}

double Decimator::Filter::output() const {
    const double *const tap = taps.data(), *const past = history.data() + newest;
    double sum = 0;
    for (std::size_t i = 0, count = taps.size(); i < count; ++i)
        sum += tap[i] * past[i];
    return sum;
}

void Decimator::start() {
    using namespace stage_registers;
    const auto setting = [this](unsigned stage) { return registers[stages] >> 8 * stage & 0x7f; };
    for (unsigned stage = 0; stage < 3; ++stage)
        factors_[stage] = registers[ratios] >> factor_shift(stage) & 0x3f;
    // The programmed total must agree with the product of the factors, less one. A factor of 0
    // can't pass, since 0 - 1 wraps far beyond ten bits.
    if (registers[enables] != all_stages || (registers[ratios] & 0x3ff) != ratio() - 1)
        factors_ = {};
    status = 0;
    order_ = std::clamp(setting(0), 1u, highest_order);
    std::ranges::fill(sums_, 0);
    std::ranges::fill(before_, 0);
    comb_gain_ = std::pow(factors_[0], order_);

    // The modulator's full scale is half of the bits' range, hence the 0.5.
    gain_ = 0.5;
    delay_ = order_ * (factors_[0] - 1.0) / 2;
    std::uint64_t word = coefficients;
    // Here bits is the spacing of a filter's inputs. After a comb factor of 16, a filter with 31
    // taps adds 16 * 30 / 2 = 240 bits of delay.
    for (std::uint32_t stage = 1, bits = factors_[0]; stage < 3; bits *= factors_[stage++]) {
        Filter& filter = filters_[stage - 1];
        filter = {std::vector<double>(setting(stage)), std::vector<double>(2 * setting(stage))};
        for (double& tap : filter.taps)
            tap = 1.0 * static_cast<std::int32_t>(registers[std::exchange(word, word + 4)]) / unity;
        gain_ *= std::accumulate(filter.taps.begin(), filter.taps.end(), 0.0);
        delay_ += bits * (setting(stage) - 1.0) / 2;
    }
}

/// The air is heard once for each output of the comb; in between it goes in a straight line.
double Decimator::comb(double from, double to) {
    Modulator modulator = modulator_;
    std::uint64_t a = sums_[0], b = sums_[1], c = sums_[2], d = sums_[3], e = sums_[4];
    const double step = (to - from) / factors_[0];
    // The assignments run from right to left, so each sum takes in the one before it, already
    // updated.
    for (std::uint32_t bits = factors_[0]; bits > 0; --bits)
        e += d += c += b += a += modulator.step(from += step);
    modulator_ = modulator;
    sums_[0] = a, sums_[1] = b, sums_[2] = c, sums_[3] = d, sums_[4] = e;

    // Only the first order_ sums count. With order 1 and factor 4, the bits 1, 1, -1, 1 add up to
    // 2, which gives 0.5.
    std::uint64_t value = sums_[order_ - 1];
    for (std::uint32_t i = 0; i < order_; ++i)
        value -= std::exchange(before_[i], value);
    return static_cast<std::int64_t>(value) / comb_gain_;
}

double Decimator::saturated(double value, unsigned stage) {
    if (std::abs(value) <= 1) return value;
    status |= stage_registers::saturation(stage);
    return value > 0 ? 1 : -1;
}

double Decimator::next(const Air& air, double end, double bit_time) {
    const double comb_time = bit_time * factors_[0];
    // Time is moved on before each listening, so the last one falls exactly on end. Factors of 16,
    // 4 and 2 need eight comb outputs for a sample.
    double time = end - bit_time * ratio();
    for (std::uint32_t i = 0; i < factors_[2]; ++i) {
        for (std::uint32_t j = 0; j < factors_[1]; ++j) {
            const double heard =
                std::clamp(air(time += comb_time), -Modulator::loudest, Modulator::loudest);
            filters_[0].push(comb(std::exchange(pressure_, heard), heard));
        }
        filters_[1].push(saturated(filters_[0].output(), 1));
    }
    return saturated(filters_[1].output(), 2);
}

double Decimator::next_roughly(const Air& air, double end, double bit_time) {
    return saturated(gain_ * air(end - delay_ * bit_time), 1);
}

} // namespace chip::hub
