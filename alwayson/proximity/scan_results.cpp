// From a scan's counts to the reports.

#include "alwayson/proximity/QuentiService.h"
#include "alwayson/proximity/log.h"
#include "alwayson/proximity/modes.h"
#include "arch/saturate.h"

#include <bit>
#include <cmath>
#include <utility>

void QuentiService::scanFinished() {
    // Fetched before the state is looked at, so the front end finishes its scan even when the
    // result is then dropped because the service is no longer running.
    const VL62L0::Measurement measured = front_end_.finishScan();
    if (state_ != ScanState::running) return;
    state_ = ScanState::evaluating;
    QUENTI_LOG(debug, "Quenti scan %lu finish = %llu", static_cast<unsigned long>(scan_count_),
               Quenti_llu(measured.finishedAt));
    // A scan that coexistence_ refuses is dropped whole: evaluate() doesn't run, so neither the
    // detector nor the sequence number moves on.
    if (!coexistence_.accept(scan_start_, measured.finishedAt)) {
        QUENTI_LOG(information, "Current scan @(%llu) overlapped with Tarsa, discarding!",
                   Quenti_llu(scan_start_));
    } else if (measured.isValid) {
        // evaluate() raises sequence_, so the number is taken first. The clients then get the same
        // one as the reports published for this scan.
        const std::uint8_t sequence = sequence_;
        // The guard inside evaluate() is gone by now, so the clients are called without lock_
        // held.
        if (const auto value = evaluate(measured))
            clients_.sendState(sequence, scan_start_, *value);
    }
    // Reached whether the result was used, overlapped or invalid. Only a scan that ended outside
    // the running state skips it.
    configure();
}

/// Answers what the subscribers are to hear, if this scan is for them.
std::optional<std::uint16_t> QuentiService::evaluate(const VL62L0::Measurement& measured) {
    // Held until the return, through all the publishing. The helpers called from here rely on it
    // and don't take the lock themselves.
    const kor_lock_guard guard(lock_);
    // Kept for skipped and refused scans too, as raw rates times 1000 without the temperature
    // factor.
    last_rates_ = {measured.signal * 1000, measured.ambient * 1000};
    // The exchange clears the flag, so one request skips one scan.
    if (std::exchange(skips_scan_, false)) return std::nullopt; // it only counts for the gain
    const Evaluation evaluation = prepare(measured);
    detector_.filterEnabled = settings_.baseline_filter_enable;
    // A refused scan leaves sequence_, forces_report_ and pushes_packet_baseline_ as they are, so
    // a pending request waits for the next scan that is accepted.
    if (!detector_.detect(evaluation.scan)) return std::nullopt;

    // The first reference that isn't zero becomes the 100 percent mark, and nothing is divided by
    // it before then. With a first reference of 2, a later 2.1 is pushed as a drift of about 5.
    if (first_reference_ == 0) first_reference_ = measured.reference;
    if (first_reference_ != 0)
        statistics_.push(QuentiStatistics::reference_drift,
                         measured.reference / first_reference_ * 100 - 100);
    // The mode is tested first, so in other modes the request isn't used up and waits for a packet
    // scan.
    if (mode_ == Mode::packet && std::exchange(pushes_packet_baseline_, false))
        statistics_.push(QuentiStatistics::packet_baseline, evaluation.scan.signal);

    const auto overridden = [wanted = settings_.state_override](std::uint16_t state) {
        return wanted.is_on ? wanted.state : state;
    };
    // A high frequency scan repeats the last reported state, so such scans alone cause no change.
    // Otherwise the code is that of chosen_mode_, not of mode_, or 0 when nothing is near. An
    // override replaces any of these.
    const std::uint16_t state =
        overridden(mode_ == Mode::high_frequency ? reported_state_
                   : detector_.result.near       ? QuentiModeTraits::of(chosen_mode_).code
                                                 : 0);
    if (state != reported_state_) QUENTI_LOG(information, "Detection state change = 0x%X", state);
    // The exchange stands first so that it runs each time. Behind the other conditions it would be
    // skipped on a state change, and the request would cause a second report one scan later.
    if (std::exchange(forces_report_, false) || settings_.force_state_report ||
        state != reported_state_)
        publishState(state, detector_.result.distance);
    if (!(is_throttled_ && settings_.diagnostic_throttle)) publishDiagnostics(evaluation);
    // Raised only after the reports are out, so all reports of one scan carry the same number.
    ++sequence_;
    // Hands over the events and leaves an empty set, so none is counted twice.
    statistics_.push(std::exchange(detector_.events, {}));

    if (subscribers_ == 0 || uses_alternate_timing_) return std::nullopt;
    // The answer for the subscribers comes from the packet detector in whatever mode the scan was
    // made, and is subject to the same override as the published state.
    return overridden(detector_.detectPacket() ? QuentiModeTraits::of(Mode::packet).code : 0);
}

QuentiService::Evaluation QuentiService::prepare(const VL62L0::Measurement& measured) const {
    // A step of 0 means that the calibration has none, and the step the front end began with takes
    // its place.
    const int reference_step = calibration_.reference_step != 0 ? calibration_.reference_step
                                                                : front_end_.initialDelayStep();
    const int steps =
        settings_.temperature_compensation ? front_end_.delayStep() - reference_step : 0;
    // Joins the scale of 1000 with the temperature correction. Without compensation steps is 0 and
    // the factor is exactly 1000; otherwise the gain that the moved delay step brought is divided
    // out.
    const float factor = 1000 / (1 + vl62l0::gain_per_delay_step * static_cast<float>(steps));
    const float signal = measured.signal * factor, ambient = measured.ambient * factor;
    const auto [pulses, ambient_pulses] =
        vl62l0::Integration::of(front_end_.settings().shortIntegration);
    return {measured,
            {.time = scan_start_,
             .mode = mode_,
             .signal = signal / measured.weight,
             .ambient = ambient / measured.weight,
             .total = (signal + ambient) / measured.weight,
             .wholeAmbient = signal + ambient - measured.signal * 1000,
             .distance = correctDistance(measured.distance, signal / measured.weight),
             .weight = measured.weight,
             .duration = arch::saturate<std::uint16_t>(measured.duration),
             .integration = static_cast<std::uint8_t>(pulses / ambient_pulses),
             .alternateTiming = uses_alternate_timing_,
             .spreadOverride = overrides_spread_,
             .throttled = is_throttled_},
            signal + ambient};
}

/// What is no number stays so, and the detector refuses it.
float QuentiService::correctDistance(float raw, float signal) const {
    using namespace zeph::proximity;
    const std::uint8_t channel = front_end_.channel();
    // std::max returns its first argument when that is no number, so the order of the arguments
    // matters: the other way round, NaN would become 0 and pass for a distance.
    float distance = errors_.read().flags & error_flag::uncalibrated
                         ? raw + front_end_.nvm().distanceOffset
                         : std::max(raw + calibration_.distance_offsets[channel], 0.f);
    const float gain = calibration_.gain_factors[channel], scaled = signal * gain;
    // The measured distance is the mean of object and glass, weighted by signal, and this takes
    // the glass out. With scaled 100 at 42 mm and a glass of 20 at 10 mm: (4200 - 200) / 80 = 50
    // mm. If both bits are set, two_points wins.
    if (settings_.cross_talk & cross_talk::two_points) {
        const float glass = calibration_.cross_talk_rate * gain;
        distance =
            (scaled * distance - glass * calibration_.cross_talk_distance) / (scaled - glass);
    } else if (settings_.cross_talk & cross_talk::single_point) {
        // The same with the glass at distance 0: a scaled signal of 100 at 40 mm and a rate of 20
        // give 4000 / 80 = 50 mm.
        distance = scaled * distance / (scaled - calibration_.single_point_rate * gain);
    }
    // A signal close to that of the glass makes the divisor tiny, zero or negative, so the
    // quotient can be huge, infinite or below 0. The clamp bounds these and lets NaN through.
    return std::clamp(distance, 0.f, farthest);
}

// --- reports ----------------------------------------------------------------------------------

std::uint32_t QuentiService::statusWord() const {
    if (settings_.status_form != 0)
        return OSPRYRequest{OSPRY_bytes_of(errors_.read().counters)}.word();
    const Settings& s = settings_;
    std::uint32_t options = 0, bit = 0;
    // The place in this list is the bit number, so a new option belongs at the end. With only
    // cross_talk set, options is 1 << 3, which is bit 19 of the word.
    for (const std::uint8_t option :
         {s.spread_override_enable, s.recalibration_enable, s.temperature_compensation,
          s.cross_talk, s.alternate_timing_enable, s.trim_enable,
          static_cast<std::uint8_t>(s.window)})
        options |= std::uint32_t{option != 0} << bit++;
    return static_cast<std::uint32_t>(mode_.load()) | front_end_.interruptStatus() << 8 |
           options << 16 | event_bits_ << 24;
}

template <typename Report>
bool QuentiService::isEnabled() const {
    // StateReport is bit 0 of the mask, and the other reports follow by the distance of their ids
    // from its id.
    return settings_.input_mask >> (Report::id - zeph::proximity::StateReport::id) & 1;
}

template <typename Report>
void QuentiService::publishReport(Report report) {
    // The head is filled in here for every kind of report, so callers leave it empty. The status
    // word has to be read before the next line clears the event bits.
    report.head = {Report::id, sequence_, 0, statusWord(), scan_start_};
    // Only status form 0 carries the event bits. In the other form they stay until a report has
    // taken them along, and then only the first report shows them.
    if (settings_.status_form == 0) event_bits_ = 0;
    OSPRY_service_publish_event(record, 0, OSPRY_get_current_timestamp(), &report, sizeof report);
}

void QuentiService::publishState(std::uint16_t state, float distance) {
    using zeph::proximity::StateReport;
    // Stored even when the report is masked out, since evaluate() compares the next state with it.
    reported_state_ = state;
    if (!isEnabled<StateReport>()) return;
    const float limited = std::min(distance, zeph::proximity::farthest);
    publishReport(StateReport{{}, state, arch::saturate<std::uint16_t>(limited)});
}

zeph::proximity::ScanReport QuentiService::scanReport(const Evaluation& evaluation) const {
    const auto& [measured, scan, total] = evaluation;
    const auto& c = measured.counts;
    const bool filtered = settings_.cross_talk & zeph::proximity::cross_talk::report_filtered;
    // signal and ambient are the raw rates times 1000, the normalised ones are corrected for
    // temperature and divided by the weight, and total is corrected but not divided. The counts go
    // out in pairs: 0 with 3, 1 with 4, 2 with 5.
    return {.head = {},
            .distance = filtered ? detector_.result.distance : scan.distance,
            .raw_distance = measured.distance,
            .normalised_signal = scan.signal,
            .normalised_ambient = scan.ambient,
            .signal = measured.signal * 1000,
            .ambient = measured.ambient * 1000,
            .total = total,
            .whole_channels = measured.wholeChannels,
            .attenuated_channels = measured.attenuatedChannels,
            .gain_mask = front_end_.settings().gainMask,
            .delay_step = front_end_.delayStep(),
            .timing = front_end_.settings().timing.value(),
            .duration = scan.duration,
            .frequency =
                arch::saturate<std::uint16_t>(front_end_.oscillator().megahertz * 100 + 0.5f),
            .counts = {c[0], c[3], c[1], c[4], c[2], c[5]},
            .integration = scan.integration,
            .trim = front_end_.oscillator().trim,
            .reference_phase = arch::saturate<std::uint8_t>(measured.referencePhase + 0.5f),
            .unused = 0,
            .corrected_signal = detector_.corrected().signal,
            .reference = measured.reference * 1000,
            .saturation = detector_.corrected().saturation,
            .coexistence = snapshot_,
            .subscribers = subscribers_};
}

void QuentiService::publishDiagnostics(const Evaluation& evaluation) {
    using namespace zeph::proximity;
    if (isEnabled<DetectorReport>())
        publishReport(DetectorReport{
            {}, std::bit_cast<decltype(DetectorReport::record)>(detector_.record())});
    if (isEnabled<ScanReport>()) publishReport(scanReport(evaluation));
    if (isEnabled<RateReport>()) {
        const QuentiDetector::Scan& scan = evaluation.scan;
        // lost is the share of the counts that saturation took, so dividing by 1 - lost restores a
        // rate: 80 with a loss of 0.2 becomes 100.
        const auto [signal, scaled_total, lost] = detector_.corrected();
        publishReport(RateReport{{},
                                 scan.signal,
                                 scan.ambient,
                                 scan.total,
                                 signal,
                                 scan.ambient / (1 - lost),
                                 scan.total / (1 - lost),
                                 lost,
                                 scaled_total,
                                 evaluation.measured.wholeChannels});
    }
    if (isEnabled<GainReport>()) publishReport(gain_.report());
}
