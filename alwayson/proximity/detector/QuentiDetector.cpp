#include "alwayson/proximity/detector/QuentiDetector.h"

#include "alwayson/proximity/detector/attenuation.h"

#include <cmath>
#include <utility>

namespace {

namespace detector_status = zeph::proximity::status;

constexpr float unknown_level = 1e9f, usual_entry_level = 200;
constexpr float least_confidence = 3, most_confidence = 88;
/// mm: up to the first something comes near. It has left beyond one of the others, by how sure that
/// is.
constexpr float near_base = 50, far_base = 90, far_target = 100;
/// Scaled excesses: that above which an object surely covers the glass, and that of a mark on it.
constexpr float covering_excess = 600, smudge_excess = 250;

void add_sample(zeph::proximity::Accumulator& to, float value, float weight) {
    to.sum += value * weight;
    to.weights += weight;
    ++to.count;
    if (!(to.weights > 0)) return;
    to.mean = to.sum / to.weights;
    to.spread = std::sqrt(1 / to.weights);
}

float certainty(float deviation) { return deviation > 0 ? 1 / (deviation * deviation) : 0; }

} // namespace

void QuentiDetector::History::push(float value) {
    const float last_step = value - latest, step_before = latest - before;
    median = hasValues ? std::clamp(value, std::min(latest, before), std::max(latest, before))
                       : value / 2;
    rise = std::max(last_step, 0.f) + std::max(step_before, 0.f);
    riseStart = step_before > 0 ? before : last_step > 0 ? latest : 0;
    before = std::exchange(latest, value);
    hasValues = true;
}

void QuentiDetector::Ring::add(std::uint64_t now, float confidence) {
    if (now - openedAt < 1'000'000) {
        slots[current] += confidence;
        ++count;
        return;
    }
    // A second without a sample doesn't count as a quiet one.
    slots[current] = count != 0 ? slots[current] / static_cast<float>(count) : most_confidence;
    current = (current + 1) % size;
    slots[current] = 0;
    count = 0;
    openedAt = now;
    if (marked == current) marked = none;
}

bool QuentiDetector::Ring::isQuiet() const {
    if (marked != none && (current - marked + size) % size <= 2) return true;
    for (int ahead = 1; ahead <= 5; ++ahead)
        if (slots[(current + ahead) % size] < 20) return true;
    return false;
}

void QuentiDetector::mark(std::uint32_t bit, bool isSet) {
    record_.status = isSet ? record_.status | bit : record_.status & ~bit;
}

void QuentiDetector::reload(const zeph::proximity::Calibration& calibration) {
    signals_ = distances_ = {};
    approach_ = {};
    ring_ = {};
    record_.approach = record_.confidence = 0;
    curve_ = quenti::SaturationCurve::fit(calibration);
    record_.fitted_delay = curve_.fittedDelay;
    if (record_.countdown == 0) latch();

    const float cross_talk = calibration.cross_talk_rate;
    cross_talk_distance_ = calibration.cross_talk_distance;
    record_.scale =
        calibration.scale_signal == cross_talk ? 1 : 130 / (calibration.scale_signal - cross_talk);
    base_level_ = std::clamp(
        record_.scale * (calibration.dark_signal - cross_talk) * 0.898f - 22.25f, 90.f, 260.f);
    record_.filter_threshold = base_level_ - 10;
}

// --- the baseline -----------------------------------------------------------------------------

void QuentiDetector::holdOn() {
    hold_start_ = scan_.time;
    hold_ = true;
    mark(detector_status::hold);
}

/// Gives the baseline up, so that the next scans find it anew.
void QuentiDetector::latch() {
    record_.countdown = 1;
    record_.uncertainty = unknown_level;
    holdOn();
}

void QuentiDetector::filterStep() {
    if (!filterEnabled) return;
    if (std::exchange(restartRequested, false)) {
        if (record_.countdown == 0) latch();
        mark(detector_status::restarted);
    }
    mark(detector_status::was_accumulating, record_.countdown > 0);
    if (record_.countdown == 0) {
        track();
    } else {
        const bool was_outlier = accumulate();
        approach_ = {};
        approach_time_ = scan_.time;
        ring_ = {};
        record_.approach = 0;
        record_.near_threshold = near_base;
        record_.far_threshold = far_base;
        record_.confidence = least_confidence;
        if (record_.countdown == 0) finishAccumulation(was_outlier);
    }
    record_.baseline = std::max(record_.baseline, 0.f);
    mark(detector_status::noisy, noisy_);
}

/// Falls quickly and rises slowly, as only an object makes the signal jump up.
void QuentiDetector::track() {
    constexpr float rise_a_second = 10;
    float& baseline = record_.baseline;
    const float excess = scan_.signal - baseline;
    if (near_ && (inActiveMode() || record_.scale * excess >= covering_excess)) return;
    if (low_ratio_ && high_ambient_) return;

    const float margin = low_ratio_ ? 4 * record_.noise : 0;
    if (excess < -margin) {
        baseline += (excess + margin) / 2;
        record_.uncertainty = record_.noise;
        record_.entry_level = usual_entry_level;
        record_.filter_threshold = base_level_ - 10;
        mark(detector_status::lowered);
    } else if (excess > margin) {
        baseline += rise_a_second * static_cast<float>(scan_.time - previous_time_) / 1e6f;
        mark(detector_status::raised);
    }
}

bool QuentiDetector::restartFrom(const zeph::proximity::Accumulator& accumulator,
                                 std::uint32_t bit) {
    if (!(scan_.signal > accumulator.mean + 4 * (accumulator.spread + record_.noise))) return false;
    record_.baseline = accumulator.mean;
    record_.uncertainty = accumulator.spread;
    record_.entry_level = usual_entry_level;
    mark(bit);
    return true;
}

/// True when the scan stands out from those before it: something has come.
bool QuentiDetector::accumulate() {
    const float noise = record_.noise;
    accumulating_ = true;
    // Without the settings made for it, no scan would count that ends the flag.
    noisy_ = (noisy_ && scan_.spreadOverride) ||
             (low_ratio_ && (high_ambient_ || noise / (scan_.alternateTiming ? 6 : 1) >= 8));
    if (noisy_ && !scan_.spreadOverride) {
        events.noisyScan = true;
        return false;
    }
    if (scan_.alternateTiming) return false;

    --record_.countdown;
    bool is_outlier = restartFrom(record_.plain, detector_status::plain_restart);
    if (record_.corrected.spread < record_.plain.spread)
        is_outlier |= restartFrom(record_.corrected, detector_status::corrected_restart);
    if (is_outlier) return true;
    if (!low_ratio_) {
        record_.baseline = scan_.signal;
        record_.uncertainty = noise;
        record_.entry_level = usual_entry_level;
        return false;
    }

    zeph::proximity::Accumulator& used = noisy_ ? record_.corrected : record_.plain;
    if (noisy_)
        add_sample(used, corrected_.signal,
                   certainty(noise / (1 - corrected_.saturation)) / (scan_.ambient > 8000 ? 4 : 1));
    else
        add_sample(used, scan_.signal, certainty(noise));
    record_.baseline = used.mean;
    record_.uncertainty = used.spread;
    if (used.spread > 1) ++record_.countdown;
    return false;
}

void QuentiDetector::finishAccumulation(bool afterOutlier) {
    if (const std::int32_t samples = record_.plain.count + record_.corrected.count; samples != 0)
        events.samples[(record_.corrected.count != 0 ? 2 : 0) + afterOutlier] =
            static_cast<float>(samples);
    record_.filter_threshold =
        std::max(base_level_ / 2, base_level_ - std::max(4 * record_.uncertainty, 10.f));
    record_.plain = {.mean = record_.plain.mean};
    record_.corrected = {.mean = record_.corrected.mean};
    accumulating_ = noisy_ = false;
}

// --- a scan -----------------------------------------------------------------------------------

bool QuentiDetector::detect(const Scan& scan) {
    if (!(scan.weight > 0) || scan.duration == 0 || scan.signal < 0 || scan.ambient < 0 ||
        !std::isfinite(scan.signal + scan.ambient + scan.total + scan.distance))
        return false;
    take(scan);
    if (scan.mode == Mode::packet) {
        result.near = detectPacket();
        result.hold = false; // it would keep the front end from being recalibrated
    } else if (scan.throttled) {
        if (scan.ambient > 200) holdOn();
        mark(detector_status::throttled);
        setResult();
    } else {
        decide();
    }
    return true;
}

void QuentiDetector::take(const Scan& scan) {
    previous_time_ = std::exchange(scan_, scan).time;
    const float n = scan.integration;
    record_.weight = scan.weight;
    record_.noise = std::sqrt((n + 1) * ((n + 1) * (2.f / 3) * scan.ambient + scan.signal) * 1000 /
                              (scan.weight * scan.duration * n));
    corrected_ = curve_.lookUp(scan.total, scan.signal);
    record_.saturation = corrected_.saturation;
    record_.scaled_total = corrected_.scaled_total;

    const float ratio = scan.ambient == 0 ? scan.signal : scan.signal / scan.ambient;
    low_ratio_ = low_ratio_ ? ratio <= 1 : ratio < 0.5f;
    high_ambient_ = scan.wholeAmbient > 20000;
    record_.status = 0;
    mark(detector_status::low_ratio, low_ratio_);
    mark(detector_status::high_ambient, high_ambient_);
}

bool QuentiDetector::detectPacket() {
    record_.excess = record_.scale * scan_.signal;
    const bool is_near =
        !low_ratio_ && (record_.packet_state != 0 ? scan_.signal >= 1000 : scan_.signal > 1500);
    record_.packet_state = is_near;
    return is_near;
}

void QuentiDetector::decide() {
    filterStep();
    measureExcess();
    decideNear();
    updateConfidence();
    const bool quiet = ring_.isQuiet();
    mark(detector_status::not_quiet, !quiet);
    followApproach(quiet);

    minimum_excess_ = 0;
    if (inActiveMode() && record_.approach < 0) {
        (quiet ? events.quietLatch : events.otherLatch) = true;
        if (record_.countdown == 0) {
            latch();
            mark(detector_status::latched);
            filterStep();
            minimum_excess_ = record_.scale > 0 ? 29 / record_.scale : 29;
        }
    }
    trackMinimum();
    hold_ &= scan_.time - hold_start_ <= 500'000 && record_.countdown != 0;
    setResult();
    result.near = near_;
    result.distance = record_.distance;
}

void QuentiDetector::measureExcess() {
    const float signal = scan_.signal, excess = signal - record_.baseline;
    const float doubt = record_.noise + record_.uncertainty;
    signals_.push(signal);
    record_.excess = record_.scale * excess;
    record_.noise_threshold = 4 * doubt;

    below_ = !(excess > 0) || excess < record_.noise_threshold || excess < minimum_excess_;
    if (scan_.alternateTiming) {
        well_above_ = excess > 3 * doubt;
        if (well_above_) below_ = excess < 5 * record_.noise_threshold;
    } else if (below_) {
        well_above_ = false;
    }
    mark(detector_status::below, below_);

    using zeph::proximity::farthest;
    distances_.push(below_ ? farthest
                           : (signal * scan_.distance - record_.baseline * cross_talk_distance_) /
                                 excess);
    record_.distance = below_ ? farthest : distances_.median;
}

void QuentiDetector::decideNear() {
    if (!near_) {
        near_ = record_.distance <= record_.near_threshold && record_.excess > record_.entry_level;
    } else if (below_) {
        if (record_.countdown == 0 && approach_.active) {
            latch();
            filterStep();
        }
        near_ = false;
    } else {
        near_ = approach_.active || record_.distance <= record_.far_threshold;
    }
    mark(detector_status::near, near_);
}

void QuentiDetector::updateConfidence() {
    const float sure_excess = record_.excess - 4 * record_.scale * record_.uncertainty;
    record_.confidence = std::clamp(sure_excess / quenti::attenuation(record_.distance),
                                    least_confidence, most_confidence);
    record_.near_threshold = near_base;
    record_.far_threshold =
        far_base + (far_target - far_base) * record_.confidence / most_confidence;

    if (signals_.riseStart < 1000 && signals_.rise > 53) {
        ring_.marked = ring_.current;
        mark(detector_status::slot_marked);
    }
    ring_.add(scan_.time, record_.confidence);
}

/// After a touch, an excess that stays small for long enough is taken for a mark on the glass.
void QuentiDetector::followApproach(bool quiet) {
    const float full_time = quiet ? 1200 : 2000, least_time = quiet ? 200 : 500; // milliseconds
    const float level = quiet ? record_.filter_threshold : smudge_excess, excess = record_.excess;
    approach_.strong |= excess > 1000;
    approach_.close |= record_.distance < 15;
    if (!approach_.active && approach_.strong && approach_.close) {
        approach_.active = true;
        record_.approach = full_time;
    }
    if (!near_) {
        approach_ = {};
    } else if (approach_.active && excess > level) {
        record_.approach = full_time;
    } else if (approach_.active) {
        const auto passed = static_cast<float>((scan_.time - approach_time_) / 1000);
        const float ratio = std::max(excess, 0.f) / level;
        record_.approach -=
            full_time * passed / (least_time + 1 + (full_time - least_time) * ratio) + 1;
    }
    if (record_.scale * record_.baseline > 150) {
        record_.near_threshold = 30;
        record_.far_threshold = 80;
        mark(detector_status::strong_baseline);
    }
    approach_time_ = scan_.time;
    mark(detector_status::approach_active, approach_.active);
    mark(detector_status::strong, approach_.strong);
    mark(detector_status::close, approach_.close);
}

void QuentiDetector::trackMinimum() {
    if (std::exchange(minimumResetRequested, false)) record_.minimum = unknown_level;
    const bool has_left = inActiveMode() && std::exchange(was_near_, near_) && !near_;
    const float level = scan_.signal + 4 * record_.noise;
    if (!high_ambient_) record_.minimum = has_left ? level : std::min(record_.minimum, level);
}

void QuentiDetector::setResult() {
    mark(detector_status::accumulating, accumulating_);
    mark(detector_status::well_above, well_above_);
    mark(detector_status::hold, hold_);
    result.wantsNormalTiming = accumulating_ || well_above_;
    result.noisy = noisy_;
    result.hold = hold_;
}
