// From a conversion's counts to a report, and to the settings of the next one.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/light/ALSCT720.h"
#include "arch/saturate.h"

#include <cmath>

namespace {

int in_thousandths(float value) { return arch::saturate<int>(value * 1000); }

} // namespace

void ALSCT720::handleInterrupt() {
    // Packed, because the script's nine bytes have no gap after the status.
    struct [[gnu::packed]] {
        std::uint8_t status;
        std::uint16_t red, green, blue, clear;
    } read{};
    unsigned results = 0;
    // Takes each reading that waits. When convert() changes a setting, stop() empties the queue,
    // so that no reading made with the old setting is taken for one with the new.
    for (std::uint64_t ticks = 0; bus_->runScriptRead(OSPRY_room_of(read), &ticks); ++results) {
        // Filled in before convert(), which may change gain_ and cycles_: the report has to name
        // the settings its counts were made with. Gain 3 gives a factor of 8.
        Report report{.time = OSPRY_ticks_to_us(ticks),
                      .status = read.status,
                      .gain_factor = static_cast<std::uint16_t>(1 << gain_),
                      .integration_time = integrationTime()};
        if (!convert(report, {read.red, read.green, read.blue, read.clear})) continue;
        if (!calibration_ && !test_mode_) continue;
        report.sequence = sequence_++;
        OSPRY_service_publish_event(record, 0, report.time, &report, sizeof report);
        // A report ends the wake hint's run, so the host's next interval can be applied again.
        wake_hint_mode_ = false;
    }
    bus_->kickScript();
    ALS_LOG("%s: result: %u (status=0x%x)", record->name, results, read.status);
}

/// False when there is nothing to tell the host.
bool ALSCT720::convert(Report& report, Counts counts) {
    // Overrides go in before everything else, so the lux and the control of the gain follow them
    // too.
    for (std::size_t channel = 0; channel < counts.size(); ++channel) {
        if (overrides_[channel].is_on) counts[channel] = overrides_[channel].value;
        report.values[channel] = counts[channel];
    }
    ALS_LOG("%s: read data: R=%d G=%d B=%d C=%d \n", record->name, counts[0], counts[1], counts[2],
            counts[3]);
    if (reports_offsets_) readOffsets(report);
    if (!(report.status & (ct720::valid | ct720::saturated))) return false;

    const bool is_saturated =
        (report.status & ct720::saturated) || std::ranges::max(counts) == UINT16_MAX;
    // Comes before any change of settings, as calibrate() divides by the present cycles_ and the
    // scale of the present gain_.
    if (!is_saturated) measure(report, counts);
    // stop() clears the interrupts on this way. A good reading is still reported, while a
    // saturated one is dropped in favour of the next, made at a lower setting.
    if (dynamic_control_ && updateDynamicIntegrationParameters(counts, is_saturated))
        return !is_saturated;
    if (is_saturated) {
        ALS_LOG("%s: full saturation, report maximum lux \n", record->name);
        report.colour_temperature = report.daylight;
        if (calibration_) report.lux = report.most_lux;
        for (std::size_t channel = 0; calibration_ && channel < counts.size(); ++channel)
            report.values[channel] = UINT32_MAX;
    }
    return put(ct720::clear_interrupt, ct720::both_interrupts) == OSPRY_OK;
}

void ALSCT720::readOffsets(Report& report) {
    Counts words{};
    readRegister(ct720::zero_offsets, OSPRY_room_of(words));
    for (std::size_t channel = 0; channel < words.size(); ++channel) {
        // Bit 15 is the sign, and the bits from 5 up are the size. 0x0060 gives 3; 0x8060 gives
        // 1027 with the sign in it, and 1024 - 1027 = -3 is cast to 253.
        const int value = words[channel] >> 5;
        report.offsets[channel] =
            static_cast<std::uint8_t>(words[channel] >> 15 ? 1024 - value : value);
    }
    ALS_LOG("%s::%s: AZ offsets:  R=%d G=%d B=%d C=%d \n", record->name, "handleInterrupt",
            report.offsets[0], report.offsets[1], report.offsets[2], report.offsets[3]);
}

/// The counts that the reference gain would give in the reference time.
ALSCT720::Values ALSCT720::calibrate(const Counts& counts) const {
    // The gain is converted first, then the offset comes off, in counts at the reference gain, and
    // the time is scaled last. With gain scales of 16 and 4, 100 counts, an offset of 10, and 50
    // cycles instead of 200: (400 - 10) * 4 = 1560.
    const std::uint32_t reference_cycles = cyclesIn(calibration_->long_interval * 1000u);
    const float scale = static_cast<float>(reference_cycles) / static_cast<float>(cycles_);
    ALS_LOG("%s: integCycles=%u referenceIntegCycles=%u scaleForIntegrationTime=%d/1000",
            record->name, cycles_, reference_cycles, in_thousandths(scale));
    Values values{};
    for (std::size_t channel = 0; channel < values.size(); ++channel) {
        const float used = gain_scales_[gain_][channel];
        if (used == 0) continue;
        const float value = gain_scales_[reference_gain_][channel] / used * counts[channel] -
                            calibration_->records[channel].offset;
        values[channel] = std::max(value, 0.f) * scale;
    }
    return values;
}

void ALSCT720::measure(Report& report, const Counts& counts) const {
    if (!calibration_) return;
    const zeph::light::CalibrationBlock& block = *calibration_;
    const auto real = [&](std::int32_t fixed) {
        return static_cast<float>(fixed) / block.coefficient_one;
    };
    const Values values = calibrate(counts);
    float sum = 0;
    for (std::size_t channel = 0; channel < values.size(); ++channel) {
        sum += real(block.lux_coefficients[channel]) * values[channel];
        // Raw mode keeps the counts here but still gets lux and colour temperature.
        if (!raw_mode_) report.values[channel] = arch::saturate<std::uint32_t>(values[channel]);
    }
    report.lux =
        std::fmin(std::fmax(block.lux_scale / block.scale_one * sum, 0.f), report.most_lux);

    const auto [r, g, b, c] = values;
    ALS_LOG("%s: lux=%d R=%d/1000 G=%d/1000 B=%d/1000 C=%d/1000", record->name,
            static_cast<int>(report.lux), in_thousandths(r), in_thousandths(g), in_thousandths(b),
            in_thousandths(c));
    // Takes each channel to hold the infrared once: red, green and blue together hold it three
    // times, and clear, otherwise their sum, once. Half the difference is one share: 110 + 90 + 70
    // - 250 = 20 gives 10.
    const float infrared = (r + g + b - c) / 2;
    if (r != infrared)
        report.colour_temperature = std::fmax(
            real(block.colour_offset) + real(block.colour_slope) * (b - infrared) / (r - infrared),
            0.f);
}

// --- the next conversion ----------------------------------------------------------------------

bool ALSCT720::switchGain(int step) {
    // The callers check the limits first. True is answered even if the bus fails, as gain_ has
    // changed and a retry is armed for 20 ms later.
    gain_ = static_cast<std::uint8_t>(gain_ + step);
    takeUp(applyGain());
    return true;
}

bool ALSCT720::switchBoost(int level) {
    const auto next = static_cast<std::uint8_t>(level);
    if (next > boost_)
        ALS_LOG("%s: increase integration time (%u -> %u) \n", record->name, integrationTime(),
                boostedTime(next));
    takeUp(applyBoost(next));
    return true;
}

bool ALSCT720::updateDynamicIntegrationParameters(const Counts& counts, bool isSaturated) {
    if (isSaturated) return leaveSaturation();
    // A boost starts only at the highest gain allowed, so it is undone before the gain is lowered
    // again.
    if (boost_ != 0) return followBoost(counts);
    const auto [least, most] = std::ranges::minmax(counts);
    if (lowest_gain_ < gain_ && most > high_threshold_) {
        ALS_LOG("%s: crossed high threshold - gain switched %d->%d \n", record->name, gain_,
                gain_ - 1);
        return switchGain(-1);
    }
    if (least >= low_threshold_) return false;
    if (gain_ < highest_gain_) return raiseGain(counts);
    return boost_limit_ != 0 && beginBoost(counts);
}

bool ALSCT720::leaveSaturation() {
    // Drops all levels of boost at once, as a saturated count doesn't tell how far over it was.
    if (boost_ != 0) {
        ALS_LOG("%s: saturation - cancel integration time boost (%d -> %d us) \n", record->name,
                integrationTime(), interval_);
        return switchBoost(0);
    }
    if (lowest_gain_ >= gain_) return false;
    ALS_LOG("%s: saturation decrease gain (%d -> %d) \n", record->name, gain_, gain_ - 1);
    return switchGain(-1);
}

bool ALSCT720::raiseGain(const Counts& counts) {
    for (std::size_t channel = 0; channel < counts.size(); ++channel) {
        // steps[gain_] leads from gain_ to the next one. Uncalibrated, a step is taken to double
        // the counts.
        const float step =
            calibration_ ? calibration_->records[channel].steps[gain_] / calibration_->scale_one
                         : 2;
        // A channel past the high threshold would have the gain lowered again by the next
        // conversion, back and forth. With a step of 2 and a threshold of 52428, a count of 26214
        // is accepted and 26215 refused.
        if (counts[channel] * step <= static_cast<float>(high_threshold_)) continue;
        ALS_LOG("%s: gain change (%d -> %d) refused. Could cross high threshold (%d).",
                record->name, gain_, gain_ + 1, high_threshold_);
        ALS_LOG("Channels: %d, %d, %d, %d", counts[0], counts[1], counts[2], counts[3]);
        return false;
    }
    ALS_LOG("%s: crossed low threshold - gain switched %d->%d \n", record->name, gain_, gain_ + 1);
    return switchGain(+1);
}

bool ALSCT720::beginBoost(const Counts& counts) {
    const float factor = boost_factors_[1];
    if (std::ranges::max(counts) * factor <= static_cast<float>(high_threshold_))
        return switchBoost(1);
    ALS_LOG("%s: integraion time change (%d -> %d) refused - could cross threshold (%d)",
            record->name, integrationTime(), boostedTime(1), high_threshold_);
    ALS_LOG("Channels: %d, %d, %d, %d. Scale factor * 1000: %u", counts[0], counts[1], counts[2],
            counts[3], in_thousandths(factor));
    return false;
}

bool ALSCT720::followBoost(const Counts& counts) {
    const auto outside = std::ranges::find_if(counts, [this](std::uint32_t count) {
        return count <= low_threshold_ || count > high_threshold_;
    });
    const bool any_below = outside != counts.end() && *outside <= low_threshold_;
    const bool hit = outside != counts.end() && !any_below;
    const auto [least, most] = std::ranges::minmax(counts);
    // The counts should stay above the low threshold without the boost, with 20 to spare against
    // flapping. For a threshold of 40 and a factor of 2.25 the limit is 110.
    const bool all_above = least > static_cast<float>(low_threshold_) * boost_factors_[boost_] + 20;
    ALS_LOG("%s allAbove=%d, anyBelow=%d, threshold hit=%d, level=%d, max=%d\n", record->name,
            all_above, any_below, hit, boost_, boost_limit_);
    if (all_above || hit) return switchBoost(boost_ - 1);
    if (!any_below || boost_ >= boost_limit_) return false;

    // Neighbouring levels differ by the ratio of their factors: from 2.25 to 3.5, 10000 counts
    // would become about 15556.
    const float expected = most * (boost_factors_[boost_ + 1] / boost_factors_[boost_]);
    if (expected <= static_cast<float>(high_threshold_)) return switchBoost(boost_ + 1);
    ALS_LOG("%s: increase of integration time refused - [%d] could backfire (%d->%d) \n",
            record->name, static_cast<int>(std::ranges::max_element(counts) - counts.begin()), most,
            static_cast<int>(expected));
    return false;
}
