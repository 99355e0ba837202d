/*
 * Carries an exposure over to a partner sensor step by step: first times and frame length, then
 * the brightness ratio, then the limits on time and gain, and last the second exposure. The order
 * matters, since cutting time raises the gain that is limited next, and the second exposure is
 * derived from the finished first one. Wherever time is cut, analog gain makes up for it until it
 * saturates. A flicker step of 0 stands for no flicker throughout.
 */
#include "camera/filters/IC/algorithms/exposure_matching.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace ic {
namespace {

constexpr double gain_one = 256;
/// A time that was made of whole lines comes back as just as many.
constexpr double line_slack = 1e-6;

std::uint32_t whole(double value) { return arch::saturate<std::uint32_t>(value); }

/// A shorter exposure is made up for with gain.
void shorten(std::uint32_t& clocks, std::uint16_t& gain, double to) {
    // At least one clock remains, as the gain is divided by it.
    const std::uint32_t shorter = std::max(whole(to), 1u);
    if (shorter >= clocks) return;
    // Needs the old clocks, so it comes before they are replaced: 10000 clocks at gain 256 cut to
    // 4000 give gain 640.
    gain = arch::saturate<std::uint16_t>(double(gain) * clocks / shorter);
    clocks = shorter;
}

/// Whole periods of the light's flicker, if there is room for one.
double without_banding(double clocks, double step, double slack = 0) {
    // The slack is a share of a period and may round up past `clocks`: 1980 with step 1000 and
    // slack 0.025 gives 2000, without slack 1000.
    return step > 0 && step < clocks ? std::floor(clocks / step + slack) * step : clocks;
}

void ratio_apply(const MatchRules& rules, MatchedExposure& it) {
    constexpr double short_seconds = 8200e-6;
    const double before = it.clocks, ratio = rules.ratio;
    if (ratio < 1) {
        // Gain is lowered first and time only for what is left: 25600 clocks at gain 512 with
        // ratio 0.25 become 12800 at 256.
        const double gain = it.analogGain * ratio;
        if (gain < gain_one) it.clocks = whole(it.clocks / 256 * gain);
        it.analogGain = arch::saturate<std::uint16_t>(std::max(gain, gain_one));
        return;
    }
    // Either time takes at most `timeRatio`, or an exposure of up to 8.2 ms takes the whole ratio
    // and a longer one leaves it all to gain.
    const double inTime = !rules.sparesGain ? std::min(rules.ratio, rules.timeRatio)
                          : before <= rules.to.pixelClock * short_seconds ? ratio
                                                                          : 1;
    it.clocks =
        std::max(whole(std::min(inTime * before, double(rules.to.lineLength) * it.lines)), 1u);
    // Uses the clocks really reached, so gain also covers what the frame had no room for. Ratio 4
    // with 10000 clocks stretched to 20000 doubles the gain.
    it.analogGain = arch::saturate<std::uint16_t>(ratio * before / it.clocks * it.analogGain);
}

} // namespace

std::uint32_t SensorTiming::LinesWithin(double seconds) const {
    return whole(seconds * pixelClock / lineLength + line_slack);
}

std::uint32_t SensorTiming::LinesCovering(double seconds) const {
    // Slack is taken off before rounding up, or 100.0000001 lines would become 101.
    return whole(std::ceil(seconds * pixelClock / lineLength - line_slack));
}

MatchedExposure AdjustSlaveTiming(const MatchRules& rules, MatchedExposure it) {
    const auto& [from, to] = std::tie(rules.from, rules.to);
    const double clockRatio = double(to.pixelClock) / from.pixelClock;
    it.clocks = whole(it.clocks * clockRatio);
    it.second.clocks = whole(it.second.clocks * clockRatio);

    // Kept because the second exposure's lines are scaled by new over old length below.
    const std::uint64_t before = it.lines;
    const double seconds =
        std::max(from.Seconds(from.RoundDown(it.lines)), to.Seconds(to.shortestFrame));
    // For a time of 1000 lines and a frame step of 1, a follower gets 997 and a leader 1003. The
    // subtraction is unsigned, so the time must span at least the lead.
    it.lines = rules.toFollows ? to.RoundDown(to.LinesWithin(seconds) - follower_lead)
                               : to.RoundUp(to.LinesCovering(seconds)) + follower_lead;
    // Rounds to the nearest line: 500 of 2000 becomes 376 of 1503. The product is 64 bits wide so
    // that it can't overflow.
    it.second.lines = static_cast<std::uint32_t>(
        before != 0 ? (std::uint64_t{it.lines} * it.second.lines + before / 2) / before : 0);
    return it;
}

MatchedExposure AdjustSlaveExposure(const MatchRules& rules, const MatchedExposure& reference) {
    MatchedExposure it = AdjustSlaveTiming(rules, reference);
    shorten(it.clocks, it.analogGain, double(rules.to.lineLength) * it.lines);
    return it;
}

MatchedExposure ExposureMatching(const MatchRules& rules, const MatchedExposure& reference) {
    constexpr float second_share = 0.25f;
    constexpr double nearly_a_period = 0.025;
    const SensorTiming& to = rules.to;
    MatchedExposure it = AdjustSlaveTiming(rules, reference);
    ratio_apply(rules, it);

    // Half a period of the mains in clocks: at 100 MHz and 50 Hz (3276800) it is 1000000, or 10
    // ms.
    const double step = rules.flicker != 0 ? to.pixelClock * 32768.0 / rules.flicker : 0;
    if (rules.maxMicroseconds != 0) {
        const double limit =
            std::min<double>(to.pixelClock * 1e-6 * rules.maxMicroseconds, it.clocks);
        shorten(it.clocks, it.analogGain, without_banding(limit, step, nearly_a_period));
    }
    if (rules.maxGain != 0) {
        // With a limit, all three gains are folded into the analog one: 512, 512 and 256 make
        // 1024, and the others go back to 256.
        const std::uint64_t total =
            std::uint64_t{it.ispGain} * it.analogGain / 256 * it.sensorGain / 256;
        it.analogGain =
            static_cast<std::uint16_t>(std::min<std::uint64_t>({total, rules.maxGain, 0xFFFF}));
        it.sensorGain = it.ispGain = 256;
    }

    if (it.second.lines == 0 || it.second.lines >= it.lines) {
        it.second = {};
        return it;
    }
    // The first exposure must fit into the lines that the second leaves free.
    if (const double room = double(it.lines - it.second.lines) * to.lineLength; it.clocks > room)
        shorten(it.clocks, it.analogGain, without_banding(room, step));
    SetSifrParam(it, second_share, whole(double(it.second.lines) * to.lineLength), step);
    return it;
}

void SetSifrParam(MatchedExposure& it, float share, std::uint32_t longest, double step) {
    MatchedExposure::Second& second = it.second;
    // Light is counted in clocks at gain 256. ISP and sensor gain are left out, since both
    // exposures share them.
    const double light = std::floor(it.clocks * (it.analogGain / gain_one)), wanted = light * share;
    second.analogGain = 256;
    second.ispGain = it.ispGain;
    second.sensorGain = it.sensorGain;
    if (wanted < step) {
        // Less light than one period of the flicker gives: better too bright than banded.
        const double half = std::floor(step / 2), blend = (light - half) / (step - half);
        // With step 1000 and share 0.25, light 2000 gives 1000 clocks, 750 gives 468 or so and 400
        // gives 100. The blend avoids a jump between the ranges.
        second.clocks = whole(light >= step   ? step
                              : light >= half ? blend * light + (1 - blend) * wanted
                                              : wanted);
    } else {
        // Time and gain each take the root of the share; what would push gain below 256 goes to
        // time. 40000 clocks at 1024 with share 0.25 become 20000 at 512.
        const double root = std::sqrt(double{share}), gain = share / root * it.analogGain;
        double clocks = root * std::min(gain / gain_one, 1.0) * it.clocks;
        if (step > 0) clocks = std::ceil(clocks / step) * step;
        // Rounding up to a whole period may exceed the wanted light even at gain 256; then one
        // period less is used. As `wanted` is at least a step, one period remains.
        second.clocks = whole(clocks > wanted ? clocks - step : clocks);
        second.analogGain = second.clocks != 0
                                ? arch::saturate<std::uint16_t>(wanted * gain_one / second.clocks)
                                : 0;
    }
    if (second.clocks > longest)
        shorten(second.clocks, second.analogGain, without_banding(longest, step));
}

std::uint16_t intermediate_gain(const MatchedExposure& now, const MatchedExposure& next,
                                std::uint32_t maxGain) {
    const double between = (now.Product() + next.Product()) / 2;
    // No gain is given if the present clocks alone already reach the mean. 10000 clocks at gain
    // 256 on the way to a product of 30000 get 512.
    if (now.clocks == 0 || now.clocks >= between) return 0;
    const double gain = between * gain_one / now.clocks;
    return arch::saturate<std::uint16_t>(maxGain != 0 ? std::min<double>(gain, maxGain) : gain);
}

std::uint32_t following_frame_length(const SensorTiming& from, const SensorTiming& to,
                                     std::uint32_t lines) {
    // The inner minimum stops the unsigned subtraction at 0 for frames shorter than the lead.
    return std::max(to.LinesWithin(from.Seconds(lines - std::min(lines, follower_lead))),
                    to.shortestFrame);
}

} // namespace ic
