/*
 * Turns an interval, the calibration and the present gain into the sensor's register settings. A
 * new interval stops the chip, picks a mode with its limits of gain and time, recomputes the
 * thresholds and starts the chip again; applyGain() and applyBoost() do less when only one setting
 * changes. gain_, cycles_, boost_ and the thresholds are shared with the code that judges each
 * conversion. Readings reach that code through a bus script that setUp() queues.
 */
#include "alwayson/light/ALSCT720.h"

#include "alwayson/services.h"
#include "arch/saturate.h"

namespace {

ALSCT720 light_service({OSPRYBoard::light, zeph::board::light_sensors[0].address_byte,
                        OSPRYBoard::light_pin});
ALSCT720 second_light_service({OSPRYBoard::second_light, zeph::board::light_sensors[1].address_byte,
                               OSPRYBoard::second_light_pin});

} // namespace

constinit OSPRYService* const OSPRY_services::light = &light_service;
constinit OSPRYService* const OSPRY_services::second_light = &second_light_service;

OSPRYResult ALSCT720::init(RunLoop* loop) {
    const OSPRYResult result = ALSZephDriver::init(loop);
    ALS_LOG("%s: result = 0x%x\n", "init", result);
    return result;
}

OSPRYResult ALSCT720::probe(RunLoop*, std::uint32_t*) {
    constexpr int attempts = 10;
    std::uint8_t identity = 0;
    for (int attempt = 0; attempt < attempts; ++attempt)
        if (readRegister(ct720::identity, OSPRY_room_of(identity)) == OSPRY_OK) break;
    const bool found = (identity & ct720::identity_bits) == ct720::identity_value;
    if (found) readRegister(ct720::identifier, OSPRY_room_of(identity_.identifier));
    OSPRY_log(OSPRY_level::information, "ALS", __LINE__, "%s device %sfound.", "CT720",
              found ? "" : "NOT ");
    return found ? OSPRY_OK : OSPRY_ERR_UNSUPPORTED;
}

OSPRYResult ALSCT720::setUp(RunLoop* loop) {
    ALS_LOG("%s", "start");
    interrupt_.init<&ALSCT720::handleInterrupt>(this);
    loop->addEventSource(&interrupt_);
    retry_.init<&ALSCT720::configureAgain>(this);
    retry_.stop();
    loop->addEventSource(&retry_);
    // One status byte and four counts of two bytes, nine in all, in the layout that
    // handleInterrupt() reads into.
    bus_->queueRegisterRead(ct720::status, 1 + sizeof(Counts));
    bus_->queueWrite(ct720::clear_interrupt, ct720::both_interrupts);
    const auto signal = [](void* source) { static_cast<RunLoopEventSource*>(source)->signal(); };
    bus_->commitScript({.completion = {signal, &interrupt_}, .entries = 4, .onPin = true});
    identity_ = {identity_.identifier, "Talquin2", "CT720", "0"};
    return OSPRY_OK;
}

// --- the calibration --------------------------------------------------------------------------

OSPRYResult ALSCT720::loadALSCalibrationData(OSPRYBytes bytes) {
    using namespace zeph::light;
    const char* const name = record->name;
    auto block = OSPRYRequest{bytes}.read<CalibrationBlock>();
    if (bytes.size() != sizeof block) {
        ALS_LOG("%s: Unexpected calibration data size %d.", name, static_cast<int>(bytes.size()));
        return OSPRY_ERR_GENERAL;
    }
    if (block.channel_count != channels) {
        ALS_LOG("%s: Unexpected number of channels (%d) in calibration data.", name,
                block.channel_count);
        return OSPRY_ERR_GENERAL;
    }
    // A zero interval would be a divisor below, and the gains become indices into gain_scales_.
    // These checks precede the first assignment, so a refused block leaves the former calibration
    // in force.
    if (block.long_interval == 0 ||
        std::max({block.long_gain, block.medium_gain, block.short_gain}) >= gains)
        return OSPRY_ERR_GENERAL;

    for (int channel = 0; channel < block.channel_count; ++channel)
        ALS_LOG("%s: Lux coefficient: Channel[%d]=%d/65536", name, channel,
                block.lux_coefficients[channel]);
    ALS_LOG("%s: Channel offset compensation enabled: R=%d/255 G=%d/255 B=%d/255 C=%d/255", name,
            block.records[red].compensation, block.records[green].compensation,
            block.records[blue].compensation, block.records[clear].compensation);
    // Keeps the hint's interval under the limit of the medium mode: with a short_interval of 100,
    // a hint of 100 or 300 becomes 50.
    if (block.wake_hint_interval >= block.short_interval)
        block.wake_hint_interval = block.short_interval / 2;
    calibration_ = block;
    takeGainSteps();

    constexpr float longest_time = 700; // milliseconds
    const float most = longest_time / block.long_interval;
    // Level 0 is the plain time, level 2 stretches long_interval to 700 ms, and level 1 lies
    // halfway. A long_interval of 200 gives 1, 2.25 and 3.5.
    boost_factors_ = {1, 1 + (most - 1) / 2, most};
    reference_gain_ = block.long_gain;
    dynamic_control_ = true;
    ALS_LOG("%s: ALS sensor is calibrated \n", name);
    return OSPRY_OK;
}

// Multiplies the steps up into factors relative to gain 0: steps of 2 and 1.9 give 1, 2 and 3.8.
// calibrate() divides two of them to convert a count from one gain to another.
void ALSCT720::takeGainSteps() {
    gain_scales_[0].fill(1);
    for (std::size_t gain = 1; gain < gain_scales_.size(); ++gain) {
        int thousandths[zeph::light::channels];
        for (std::size_t channel = 0; channel < zeph::light::channels; ++channel) {
            const float step =
                calibration_->records[channel].steps[gain - 1] / calibration_->scale_one;
            gain_scales_[gain][channel] = gain_scales_[gain - 1][channel] * step;
            thousandths[channel] = static_cast<int>(step * 1000);
        }
        ALS_LOG("%s: Gain[%d->%d] scale factor R channel: %d/1000, G channel: %d/1000, B channel: "
                "%d/1000, C channel: %d/1000",
                record->name, static_cast<int>(gain - 1), static_cast<int>(gain), thousandths[0],
                thousandths[1], thousandths[2], thousandths[3]);
    }
}

// --- the chip's settings ----------------------------------------------------------------------

std::uint32_t ALSCT720::cyclesIn(std::uint64_t microseconds) {
    // Rounds down, but not to zero, as calibrate() divides by the cycles. With at most 255, the
    // register's 256 - cycles_ stays between 1 and 255.
    return static_cast<std::uint32_t>(
        std::clamp<std::uint64_t>(microseconds / ct720::cycle_time, 1, 255));
}

bool ALSCT720::integratesFor(std::uint32_t microseconds) const {
    return cyclesIn(microseconds) == cyclesIn(interval_); // whatever the dark has made of it
}

std::uint32_t ALSCT720::boostedTime(std::uint8_t level) const {
    return arch::saturate<std::uint32_t>(boost_factors_[level] * static_cast<float>(interval_));
}

OSPRYResult ALSCT720::setSensorEnabled(bool on) {
    // A retry still pending would start the chip again after it has been turned off.
    retry_.cancel();
    if (on) {
        ALS_LOG("%s - Enabling the sensor.", record->name);
        if (const OSPRYResult result = put(ct720::wait, 0)) return result;
    } else {
        ALS_LOG("%s - Disabling the sensor.", record->name);
    }
    const std::uint8_t running =
        ct720::running | (lowest_gain_ < gain_ ? ct720::saturation_interrupt : 0);
    if (const OSPRYResult result = put(ct720::enable, on ? running : 0)) return result;
    powered_ = on;
    // Throws away readings made before the stop. handleInterrupt() labels a reading with the gain
    // and time in force when it takes it, and those may be new by then.
    while (!on && bus_->runScriptRead({})) {
    }
    return OSPRY_OK;
}

OSPRYResult ALSCT720::stop() {
    if (const OSPRYResult result = setSensorEnabled(false)) return result;
    return put(ct720::clear_interrupt, ct720::both_interrupts);
}

/// Leaves the sensor running.
OSPRYResult ALSCT720::configureSensor() {
    // Expects a stopped sensor; the callers run stop() first. The time register takes 256 less the
    // cycles, so 220 cycles are written as 36.
    ALS_LOG("%s - Configure sensor with gain %d and integration time %u", record->name, gain_,
            integrationTime());
    if (const OSPRYResult result =
            put(ct720::integration, static_cast<std::uint8_t>(256 - cycles_)))
        return result;
    if (const OSPRYResult result = put(ct720::gain, gain_)) return result;
    return setSensorEnabled(true);
}

OSPRYResult ALSCT720::setALSReportInterval(std::uint32_t microseconds) {
    if (const OSPRYResult result = stop()) return result;
    boost_ = 0;
    interval_ = microseconds;
    ALS_LOG("%s: setting report interval %u us \n", record->name, interval_);
    cycles_ = cyclesIn(interval_);
    if (test_mode_) {
        highest_gain_ = zeph::light::gains - 1;
        boost_limit_ = highest_boost;
    } else if (calibration_) {
        chooseOperatingMode();
    }
    updateDynamicGainThresholds();
    ALS_LOG("%s: _integTimeReg = 0x%x", record->name, 256 - cycles_);
    return configureSensor();
}

// Needs a calibration. Longer intervals allow more boost: two levels, one, or none. The automatic
// control may go four gains below the chosen one, so a choice of 5 gives 1 to 5, and 2 gives 0 to
// 2.
void ALSCT720::chooseOperatingMode() {
    const auto choose = [this](OperatingMode mode, std::uint8_t gain, std::uint8_t boosts) {
        constexpr int gain_range = 4;
        operating_mode_ = mode;
        highest_gain_ = gain_ = gain;
        lowest_gain_ = static_cast<std::uint8_t>(std::max(gain - gain_range, 0));
        boost_limit_ = boosts;
    };
    if (interval_ == 0) {
        operating_mode_ = OperatingMode::off;
    } else if (interval_ >= calibration_->long_interval * 1000u) {
        choose(OperatingMode::long_interval, calibration_->long_gain, highest_boost);
    } else if (interval_ >= calibration_->short_interval * 1000u) {
        choose(OperatingMode::medium_interval, calibration_->medium_gain, 1);
    } else {
        constexpr std::uint32_t shortest = 100'000;
        choose(OperatingMode::short_interval, calibration_->short_gain, 0);
        // Integrates for at least 100 ms even if the host asks for 50. interval_ keeps the 50,
        // which integratesFor() compares with later requests.
        cycles_ = cyclesIn(std::max(interval_, shortest));
    }
}

void ALSCT720::updateDynamicGainThresholds() {
    // The limit grows fourfold with each gain below the reference, for up to three: 40, 160, 640,
    // 2560.
    low_threshold_ = 40u << 2 * std::clamp(reference_gain_ - gain_, 0, 3);
    // Four fifths of full scale: 65535 would give 52428.
    high_threshold_ = ct720::full_scale(cycles_) - ct720::full_scale(cycles_) / 5;
    ALS_LOG("%s: high threshold=%d, low threshold=%d \n", record->name, high_threshold_,
            low_threshold_);
}

// Also what a retry calls. gain_, boost_ and cycles_ already hold the wanted values by then, so it
// completes a failed change of boost as well.
OSPRYResult ALSCT720::applyGain() {
    updateDynamicGainThresholds();
    if (const OSPRYResult result = stop()) return result;
    return configureSensor();
}

// Sets level and cycles before using the bus, so that a retry through applyGain() writes the same
// time. Level 0 restores the unboosted one.
OSPRYResult ALSCT720::applyBoost(std::uint8_t level) {
    boost_ = level;
    cycles_ = cyclesIn(boostedTime(level));
    if (const OSPRYResult result = stop()) return result;
    return configureSensor();
}

void ALSCT720::alsWakeUpCallback() {
    ALS_LOG("%s: ALS WAKEUP _powerON = %d, _wakeHintMode = %d", record->name, powered_,
            wake_hint_mode_);
    // While a retry is pending the sensor can be off and still be in use; a hint then mustn't
    // replace the interval.
    const bool is_in_use = powered_ || retry_.enabled;
    if (!calibration_ || calibration_->wake_hint_interval == 0 || wake_hint_mode_ || is_in_use)
        return;
    // Cleared by the first published report, or by an interval of 0 from the host.
    wake_hint_mode_ = setALSReportInterval(calibration_->wake_hint_interval * 1000u) == OSPRY_OK;
    updateResidency();
}
