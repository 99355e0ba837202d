/*
 * Picks the channel mask for the next scan by moving through a table of masks, so that three times
 * the signal plus the ambient rate keeps to a budget. choose() predicts the brightness at another
 * step from the ratio of the two weights, then moves down when over budget or up when well below
 * target. The step and the measured effect of the last change carry over between calls, until
 * restart() returns to the first step.
 */
#include "alwayson/proximity/AdaptiveGain.h"

#include <algorithm>
#include <utility>

namespace {

/// By rising weight.
constexpr std::uint8_t gain_masks[] = {128, 192, 224, 48, 240, 40, 56, 36, 52, 44,
                                       252, 18,  26,  14, 65,  53, 19, 23, 255};
// choose() stops going down at step 2, so the first two masks are never picked.
constexpr std::size_t lowest_gain_step = 2, highest_gain_step = std::size(gain_masks) - 1;
constexpr float brightness_budget = 24000, brightness_target = 18000;

} // namespace

float ChannelWeights::of(std::uint8_t mask) const {
    float sum = 0;
    for (std::size_t group = 0; group < groups.size(); ++group)
        if (mask >> group & 1) sum += groups[group];
    return sum;
}

// Takes greedily, without looking for the best fill: weights 5, 4, 3 and a budget of 8 take 5,
// skip 4 and take 3, which gives mask 0b101. The count must not exceed the number of groups.
std::uint8_t ChannelWeights::within(float budget, std::size_t count) const {
    std::uint8_t mask = 0;
    for (std::size_t group = 0; group < count; ++group) {
        if (groups[group] <= 0 || groups[group] > budget) continue;
        budget -= groups[group];
        mask |= 1 << group;
    }
    return mask;
}

std::uint8_t ChannelWeights::lightest() const {
    const auto least = std::ranges::min_element(
        groups, {}, [](float weight) { return std::pair(weight <= 0, weight); });
    return static_cast<std::uint8_t>(1 << (least - groups.begin()));
}

void AdaptiveGain::restart() {
    step_ = first_step;
    ratio_ = 1;
    restarts_ = true;
    has_changed_ = has_ratio_ = false;
}

std::uint8_t AdaptiveGain::choose(const ChannelWeights& weights, Rates latest) {
    // The first mask after a restart goes out without a look at the rates.
    if (std::exchange(restarts_, false)) return gain_masks[step_];
    const auto weight = [&](std::size_t step) {
        // The look-ahead reaches two steps past the current one, so steps beyond the table count
        // as the last.
        return weights.of(gain_masks[std::min(step, highest_gain_step)]);
    };
    const std::size_t start = step_;
    const float before = std::exchange(brightness_, 3 * latest.signal + latest.ambient),
                used = weight(start);
    const auto expected = [&](std::size_t step) { return weight(step) * brightness_ / used; };
    has_ratio_ = has_changed_ && before > 0;
    // A step down that cut the brightness from 30000 to 15000 gives 0.5 and halves the target
    // below, so the gain doesn't climb straight back.
    if (has_ratio_) ratio_ = std::clamp(brightness_ / before, 0.09f, 1.f);
    target_ = brightness_target * ratio_ * used / weight(start + 1);

    if (brightness_ > brightness_budget && start > lowest_gain_step) {
        // With 30000 at weight 10, a step of weight 9 predicts 27000 and is passed over; one of
        // weight 8 predicts 24000, which is within the budget, and ends the descent.
        do
            --step_;
        while (step_ > lowest_gain_step && expected(step_) > brightness_budget);
    } else if (brightness_ < target_ && start < highest_gain_step) {
        ratio_ = 1;
        for (; step_ < highest_gain_step; ++step_) {
            // Goes up one step only if the brightness expected there is still below the target for
            // the step after it.
            target_ = brightness_target * used / weight(step_ + 2);
            if (!(expected(step_ + 1) < target_)) break;
        }
    }
    has_changed_ = step_ != start;
    return gain_masks[step_];
}

zeph::proximity::GainReport AdaptiveGain::report() const {
    return {{},         restarts_,         gain_masks[step_], static_cast<std::uint8_t>(step_),
            has_ratio_, brightness_budget, target_,           brightness_,
            ratio_,     !has_changed_};
}
