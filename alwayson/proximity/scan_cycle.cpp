// From one scan to the next: the mode, the front end's settings, and the time to start.

#include "alwayson/proximity/QuentiService.h"
#include "alwayson/proximity/log.h"
#include "alwayson/proximity/modes.h"

#include <utility>

namespace {

// Microseconds.
constexpr std::uint64_t diagnostic_period = 100'000, recalibration_period = 5'000'000,
                        trim_period = 10'000'000;
/// Bits of the status word's last byte.
constexpr std::uint8_t has_recalibrated = 1 << 0, has_trimmed = 1 << 1;

/// Whether the baseline that one mode has kept is too old or too rough for the next.
constexpr bool needs_new_baseline(zeph::proximity::Mode from, zeph::proximity::Mode to) {
    using enum zeph::proximity::Mode;
    // From low_power to active the baseline is made anew; from active to triggered it is kept.
    const bool from_slow = from == low_power || from == packet;
    if (to == monitor) return from == active || from == triggered || from_slow;
    if (to == active || to == special) return from_slow;
    return (to == triggered || to == high_frequency) && from == packet;
}

} // namespace

// One step of the cycle, by state_. A running scan is dealt with first, so a wanted configuration
// waits until it is over; when idle, only such a configuration does anything.
void QuentiService::runCycle() {
    if (state_ == ScanState::running) {
        const std::uint64_t now = OSPRY_get_current_timestamp();
        // A scan that has run this long goes to scanFinished; before that, the timer is set for
        // the rest.
        const std::uint64_t latest = scan_start_ + longestScan();
        // The end of a window has taken the timer away.
        return now < latest ? scan_timer_.arm(latest - now, 0) : scanFinished();
    }
    if (wants_configuration_) return configure();
    if (state_ != ScanState::waiting) return;
    coexistence_.mayStart() ? startScan() : schedule(false);
}

void QuentiService::startScan() {
    state_ = ScanState::starting;
    scan_timer_.cancel();
    scan_start_ = OSPRY_get_current_timestamp();
    ++scan_count_;
    QUENTI_LOG(debug, "Quenti scan %u start = %llu", scan_count_, Quenti_llu(scan_start_));
    // A start that fails goes back to waiting and is tried again a whole period later. After one
    // that succeeds, the timer marks the longest time that runCycle allows the scan.
    state_ = front_end_.startScan() == OSPRY_OK ? ScanState::running : ScanState::waiting;
    scan_timer_.arm(state_ == ScanState::waiting ? scanPeriod() : longestScan(), 0);
    const kor_lock_guard guard(lock_);
    snapshot_ = coexistence_.snapshot();
}

// --- the mode ---------------------------------------------------------------------------------

QuentiService::Mode QuentiService::chooseMode() {
    {
        // Masked so that the flag and the pending timer go together. Both are cleared before the
        // request is read, so a request that comes later wants a configuration anew.
        const arch::IrqMask masked;
        wants_configuration_ = false;
        request_timer_.clearPending();
    }
    const kor_lock_guard guard(lock_);
    const QuentiDetector::Result& found = detector_.result;
    const Mode before = chosen_mode_;
    const bool is_automatic = before == Mode::triggered || before == Mode::high_frequency;
    // Keeps the last mode that wasn't entered automatically, to go back to: active, then
    // triggered, then high_frequency still returns to active.
    if (!is_automatic) previous_mode_ = before;
    if (const auto requested = std::exchange(requested_mode_, std::nullopt)) {
        chosen_mode_ = *requested;
        if (chosen_mode_ == Mode::packet) forces_report_ = pushes_packet_baseline_ = true;
    } else if (is_automatic || before == Mode::active || before == Mode::low_power) {
        // A hold goes before mere nearness. From low_power only a hold leads on; nearness alone
        // leaves the mode as it is.
        chosen_mode_ = found.hold                                ? Mode::high_frequency
                       : found.near && before != Mode::low_power ? Mode::triggered
                                                                 : previous_mode_;
    }
    subscribers_ = clients_.stateSubscribers();
    // Subscribers need scans, so packet stands in for a mode without them. chosen_mode_ keeps the
    // mode itself, which returns when the last subscriber has gone.
    return subscribers_ != 0 && !scans(chosen_mode_) ? Mode::packet : chosen_mode_;
}

void QuentiService::switchPower(Mode next) {
    if (next == Mode::off) return noteFailure(front_end_.powerDown());
    noteFailure(front_end_.powerUp());
    // Without power there is nothing to calibrate; configure tries again the next time it runs.
    if (!front_end_.isPowered()) return;
    front_end_.recalibrateTiming();
    recalibrated_at_ = OSPRY_get_current_timestamp();
}

void QuentiService::enter(Mode next) {
    const kor_lock_guard guard(lock_);
    const Mode before = mode_.exchange(next);
    const std::uint64_t now = OSPRY_get_current_timestamp();
    residency_.enter(QuentiModeTraits::of(next).residency);
    if (next == Mode::off && reported_state_ != 0) {
        publishState(0, zeph::proximity::farthest);
        ++sequence_;
    }

    const bool begins = scans(next) && !scans(before);
    if (begins) {
        skips_scan_ = true;
        gain_.restart();
    } else if (!scans(next)) {
        detector_.result = {.distance = 0};
        scan_start_ = 0;
    }
    // Adds to the flag instead of replacing it, since resetFilters may have set it and the
    // detector not yet acted on it.
    detector_.restartRequested |= begins || needs_new_baseline(before, next);

    if (next == Mode::active && (begins || before == Mode::low_power || before == Mode::packet))
        active_since_ = now;
    // exchange empties active_since_, so only the first trigger is timed after active was entered
    // from low_power, packet or a mode without scans. Coming back from triggered doesn't start the
    // clock again. The figure is in milliseconds.
    if (next == Mode::triggered && active_since_)
        statistics_.push(QuentiStatistics::time_to_trigger,
                         static_cast<float>((now - *std::exchange(active_since_, {})) / 1000));
}

// --- the front end ----------------------------------------------------------------------------

std::uint8_t QuentiService::chooseGainMask() {
    using zeph::proximity::GainControl;
    constexpr std::uint8_t lightest_full_group = 16;
    const ChannelWeights& weights = front_end_.weights();
    const auto [kind, parameter] = settings_.gain;
    const auto greedily = [&, budget = parameter](std::size_t groups, std::uint8_t otherwise) {
        // 0 means that no mask fits the budget; the fallback then serves instead.
        const std::uint8_t mask = weights.within(budget, groups);
        return mask != 0 ? mask : otherwise;
    };
    switch (kind) {
    case GainControl::budget:
        return greedily(vl62l0::channel_groups, weights.lightest());
    case GainControl::adaptive:
        return gain_.choose(weights, last_rates_);
    case GainControl::mask:
        return parameter;
    case GainControl::budget_of_full_sets:
        return greedily(ChannelWeights::full_groups, lightest_full_group);
    // host_map ends up here too: every bit of the mask is set, and the host's channel map makes
    // the choice.
    default:
        return UINT8_MAX;
    }
}

/// All but the timing, which depends on the oscillator's channel.
VL62L0::Settings QuentiService::chooseSettings() {
    const kor_lock_guard guard(lock_);
    const std::uint64_t now = OSPRY_get_current_timestamp();
    // chooseTiming relies on this, so it must run later. With a configuration every 13333
    // microseconds, seven in a row are throttled, the last at 93331, and the eighth at 106664 is
    // not.
    is_throttled_ = mode_ == Mode::triggered && now - diagnostics_at_ <= diagnostic_period;
    if (mode_ == Mode::triggered && !is_throttled_) diagnostics_at_ = now;

    const bool overrides = settings_.spread_override_enable && detector_.result.noisy;
    // Stores the new state and compares the old one: the gain control starts anew here only when
    // an override ends.
    if (std::exchange(overrides_spread_, overrides) && !overrides) gain_.restart();
    const bool has_host_map = settings_.gain.kind == zeph::proximity::GainControl::host_map;
    return {.gainMask = chooseGainMask(),
            .shortIntegration = overrides || settings_.integration == 1,
            .window = overrides ? std::uint16_t{calibration_.window} : settings_.window,
            .channelMap = has_host_map ? settings_.channel_map : front_end_.nvm().defaultMap};
}

void QuentiService::maintainFrontEnd() {
    // Copies what it needs and lets go of the lock, so that the front end's work below doesn't
    // hold up the host's requests.
    KOR_lock_lock(&lock_);
    const std::uint8_t channel = settings_.oscillator_channel;
    const bool recalibrates = settings_.recalibration_enable && !detector_.result.hold;
    const bool trims = settings_.trim_enable;
    KOR_lock_unlock(&lock_);

    const std::uint64_t now = OSPRY_get_current_timestamp();
    const bool changes_channel = channel != front_end_.channel();
    if (changes_channel) front_end_.selectChannel(channel);
    // A new channel is trimmed at once, however recent the last trim was.
    if (trims && (changes_channel || now - trimmed_at_ > trim_period)) {
        front_end_.trimOscillator();
        trimmed_at_ = now;
        event_bits_ |= has_trimmed;
    }
    if (recalibrates && now - recalibrated_at_ > recalibration_period) {
        front_end_.recalibrateTiming();
        recalibrated_at_ = now;
        event_bits_ |= has_recalibrated;
    }
}

/// Short scans save power for as long as nothing is to be measured exactly.
QuentiService::Timing QuentiService::chooseTiming() {
    const kor_lock_guard guard(lock_);
    const bool detector_wants_normal =
        detector_.result.wantsNormalTiming || detector_.restartRequested;
    // Even when alternate timing is enabled, packet and subscribers outside special get the normal
    // one. So does a detector that wants it, unless the configuration is throttled.
    uses_alternate_timing_ = settings_.alternate_timing_enable && mode_ != Mode::packet &&
                             (subscribers_ == 0 || mode_ == Mode::special) &&
                             (is_throttled_ || !detector_wants_normal);
    if (uses_alternate_timing_) return settings_.alternate_timing;
    return settings_.normal_timing == Timing{} ? front_end_.defaultTiming()
                                               : settings_.normal_timing;
}

void QuentiService::configure() {
    const kor_lock_guard guard(configuration_lock_);
    state_ = ScanState::configuring;
    scan_timer_.cancel();
    const Mode next = chooseMode();
    const bool changes_mode = next != mode_;
    // A power-up that has failed is tried again.
    if (next == Mode::off ? changes_mode : !front_end_.isPowered()) switchPower(next);
    if (changes_mode) enter(next);

    // The order matters: chooseSettings reads the mode that enter has set, and chooseTiming needs
    // both is_throttled_ from here and the channel that maintainFrontEnd selects.
    VL62L0::Settings wanted = chooseSettings();
    if (scans(next)) maintainFrontEnd();
    wanted.timing = chooseTiming();
    if (next != Mode::off) front_end_.apply(wanted);
    schedule(changes_mode);
}

// --- the time ---------------------------------------------------------------------------------

std::uint64_t QuentiService::scanPeriod() const {
    return QuentiModeTraits::of(subscribers_ != 0 ? Mode::packet : mode_.load()).period;
}

void QuentiService::schedule(bool atOnce) {
    const std::uint64_t period = scanPeriod();
    state_ = period != 0 ? ScanState::waiting : ScanState::idle;
    coexistence_.setScans(period, front_end_.scanDuration());
    if (period == 0) return;

    const std::uint64_t now = OSPRY_get_current_timestamp();
    // An empty delay means that the plan gives no start, and none is armed. max keeps the unsigned
    // difference from wrapping: with a start at 1000000 and a period of 16667, 6667 remain at
    // 1010000 and 0 at 1020000.
    const std::optional<std::uint64_t> delay = coexistence_.isOn() ? coexistence_.plan()
                                               : atOnce            ? 0
                                                        : std::max(scan_start_ + period, now) - now;
    if (delay) *delay == 0 ? startScan() : scan_timer_.arm(*delay, 0);
}
