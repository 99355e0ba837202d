#include "camera/drivers/Algorithm/3A/focus/Tracking.h"

namespace aaa::focus {

namespace {

constexpr std::size_t top_speed = 10; ///< its steps limit those of all others
constexpr u32 step_override_bits = 0xf00;
constexpr s16 override_probe_step = 4, least_climb_step = 6;

// Percent by which a score must change to count.
constexpr u64 probe_change = 5, steep_change = 7;
constexpr double past_peak_drop = 3, blur_change = 4;

constexpr u8 most_flat_rounds = 9, most_reversals = 2;
/// A plain run goes on reversing as long as the score falls, which at an end of the range, or in
/// fading light, is for ever.
constexpr u8 hopeless_turns = 8;

/// Whole percent of `base`.
u64 percent_apart(u64 score, u64 base) {
    return quotient((std::max(score, base) - std::min(score, base)) * 100, base);
}

double blur_percent_apart(const Measurement& one, const Measurement& base) {
    const double sharpness = base.blur[sharpness_L1];
    return sharpness != 0 ? std::abs(one.blur[sharpness_L1] - sharpness) * 100 / sharpness : 0;
}

} // namespace

void Tracking::Start(eAFPeakTrackingType type) {
    core_.BeginScan();
    run_.blurWaits = 0;
    run_.steps.Forget();
    run_.state.peakTracking = AF_TRACKING_START;
    type_ = type;
    roundIsNew_ = skipFinalRecord_ = false;
}

u16 Tracking::LensTarget() const {
    return run_.state.peakTracking == AF_TRACKING_PROBING ? run_.probe.lensTarget
                                                          : run_.bestScanPos;
}

void Tracking::Process(const TrackingOptions& options, const Optics& optics) {
    const TrackingOptions before = options_;
    options_ = options;
    options_.useExcludedWindow = options.useExcludedWindow && core_.frame.hasExcludedWindow;
    modes_ = core_.Possible(options.modes);
    // The filter bank has been switched, another part of the picture is measured, or blur results
    // have begun: what comes doesn't continue the curve. When blur results stop, the contrast of
    // the whole run is there to go on with.
    const ePeakTrackingAFState& state = run_.state.peakTracking;
    const bool begins = state == AF_TRACKING_START;
    const bool breaksOff = before.modes.newStats != modes_.newStats ||
                           before.useExcludedWindow != options_.useExcludedWindow ||
                           (!before.modes.blurMMode && modes_.blurMMode);
    if (breaksOff && state > AF_TRACKING_START && state < AF_TRACKING_SETTLING) Start(type_);
    // While the lens moves, only a large face is measured: one that is missing may still be there.
    if (begins || core_.frame.roi) run_.roiSnapshot = core_.frame.roi;
    if (modes_.blurMMode) {
        core_.SetBlurMObjectIdForAf(state == AF_TRACKING_PROBING && probeIndex_ == 0);
        const bool measures = state == AF_TRACKING_PROBING ||
                              (state == AF_TRACKING_CLIMBING && modes_.adaptiveSearch);
        if (measures && !core_.decideBlurMDataValid(optics)) return;
    }
    if (state != AF_TRACKING_START) ++run_.log.index;
    Measure();
    Step(optics);
    run_.previous = now_;
}

void Tracking::Measure() {
    const Frame& frame = core_.frame;
    const Scores& scores = options_.useExcludedWindow ? frame.excludedAverage : frame.weighted;
    now_ = {modes_.newStats ? scores : Scores{.main = scores.main}};
    if (modes_.blurMMode) now_.blur = frame.detail.blur[run_.blurObjectId].average;
}

void Tracking::Step(const Optics& optics) {
    ePeakTrackingAFState& state = run_.state.peakTracking;
    switch (state) {
    case AF_TRACKING_IDLE:
        return;
    case AF_TRACKING_START:
        Begin(optics);
        [[fallthrough]];
    case AF_TRACKING_REVERSED:
    case AF_TRACKING_PROBE_AGAIN:
        return BeginRound(optics);
    case AF_TRACKING_PROBING:
        return TakeProbe();
    case AF_TRACKING_CLIMB_FROM_PROBE:
    case AF_TRACKING_CLIMB_FROM_END:
        return BeginClimb(optics);
    case AF_TRACKING_CLIMBING:
        return Climb();
    case AF_TRACKING_GIVEN_UP:
        skipFinalRecord_ = true;
        [[fallthrough]];
    case AF_TRACKING_SETTLING:
        SettleStep();
        state = run_.bestScanPos == finalTarget_ ? AF_TRACKING_ARRIVED : AF_TRACKING_SETTLING;
        return;
    case AF_TRACKING_ARRIVED:
        state = AF_TRACKING_DONE;
        run_.scanEndTime = core_.services.time_code();
        return;
    case AF_TRACKING_DONE:
        return End();
    }
}

template <std::size_t capacity>
void Tracking::Store(Table<capacity>& table, std::size_t position) {
    table.StoreGravity(position, core_.services);
    table.StoreContrast(position, core_.frame, now_, modes_);
    if (modes_.blurMMode) table.StoreBlur(position, core_.frame);
}

// --- steps ---

std::size_t Tracking::SpeedIndex() const {
    return modes_.adaptiveSearch ? top_speed : options_.speed;
}

s16 Tracking::FromTable(const Optics& optics, u32 step) const {
    return modes_.newStats ? optics.Scaled(step) : limited_step(step);
}

s16 Tracking::Slowed(s16 step) const {
    if (!options_.slowDown) return step;
    return limited_step(s64(step / (options_.gainLevel < 16 ? 1.3 : 1.1)));
}

s16 Tracking::ProbeStep(const Optics& optics) const {
    if (modes_.adaptiveSearch) {
        constexpr u16 slow_motion = 240 << 8;
        const bool finest = run_.params.trackingSpeedSelect && optics.frameRate < slow_motion;
        return finest ? run_.steps.minStepSize : run_.steps.resetStepSize;
    }
    const auto& speeds = core_.speedTable->speed;
    const s16 step = SpeedIndex() > top_speed ? override_probe_step
                                              : FromTable(optics, speeds[SpeedIndex()].probeStep);
    return Slowed(std::min(step, FromTable(optics, speeds[top_speed].probeStep)));
}

/// The steeper the hill, the shorter the step.
s16 Tracking::PlainStep() {
    if (percent_apart(now_.main, run_.previous.main) >= steep_change)
        climbStep_ = s16(climbStep_ * 4 / 5);
    return climbStep_ = std::max(climbStep_, least_climb_step);
}

s16 Tracking::AdaptiveStep() {
    StepRule& steps = run_.steps;
    const StepRule::Climb climb = {adaptiveCount_++, run_.bestScanPos, direction_, now_,
                                   run_.previous,    run_.peak};
    if (modes_.blurMMode) {
        steps.GetPeakTrackingStepSizeFromBlurMSharpnessCurve(climb);
        return steps.blurStepSize;
    }
    steps.GetPeakTrackingStepSizeFromFocusCurve(climb);
    return steps.stepSize;
}

// --- the probe ---

void Tracking::Begin(const Optics& optics) {
    flatRounds_ = reversals_ = turnsAtEnds_ = 0;
    if ((options_.speed & step_override_bits) != 0) stepOverride_ = u8(options_.speed);
    climbStep_ = SpeedIndex() > top_speed
                     ? limited_step(stepOverride_)
                     : FromTable(optics, core_.speedTable->speed[SpeedIndex()].climbStep);
    const u16 start = run_.bestScanPos = limited_position(options_.startPos);
    const bool low = !modes_.newStats        ? start < 150
                     : modes_.adaptiveSearch ? start < 128
                                             : start <= climbStep_ + run_.params.defaultPosition;
    direction_ = hinted(options_.startDir, low ? up : down);
}

void Tracking::BeginRound(const Optics& optics) {
    if (modes_.adaptiveSearch)
        run_.steps.InitAdaptiveStepSizeParams(optics, run_.params.tensorProfile, modes_.blurMMode,
                                              false);
    step_ = ProbeStep(optics);
    roundStart_ = run_.bestScanPos;
    const int end = roundStart_ + step_ * direction_ * int(probe_positions - 1);
    if (end < 0 || end > last_code) {
        roundStart_ = limited_position(end);
        Reverse();
    }
    Probe& probe = run_.probe;
    for (std::size_t i = 0; i < probe_positions; ++i)
        probe.positions[i] = limited_position(roundStart_ + direction_ * int(i) * step_);
    probe.lensTarget = roundStart_;
    probeIndex_ = 0;
    roundIsNew_ = true;
    run_.peak = now_;
    run_.state.peakTracking = AF_TRACKING_PROBING;
}

void Tracking::Reverse() {
    direction_ = opposite(direction_);
    ++reversals_;
    flatRounds_ = 0;
}

/// Contrast and blur each have their own.
void Tracking::NoteExtremes() {
    const bool first = probeIndex_ == 0 && flatRounds_ == 0;
    const Scores& scores = now_;
    if (first || now_.main < lowest_.main) static_cast<Scores&>(lowest_) = scores;
    if (first || now_.main > highest_.main) {
        static_cast<Scores&>(highest_) = scores;
        highestAt_ = run_.probe.lensTarget;
    }
    const double sharpness = now_.blur[sharpness_L1];
    if (first || sharpness < lowest_.blur[sharpness_L1]) lowest_.blur = now_.blur;
    if (first || sharpness > highest_.blur[sharpness_L1]) highest_.blur = now_.blur;
}

void Tracking::TakeProbe() {
    roundIsNew_ = false;
    NoteExtremes();
    Store(core_.history.probe, probeIndex_);
    const bool last = probeIndex_ + 1 == probe_positions;
    bool gives_up, rises, falls;
    if (modes_.adaptiveSearch) {
        if (last) core_.Vote(step_, modes_.blurMMode, false);
        gives_up = last && reversals_ > most_reversals;
        // Far out of focus the filters read 0, and small steps wouldn't get out of there.
        rises = last && (run_.probe.rises() || run_.probe.seesNothing());
        falls = last && run_.probe.falls();
    } else {
        gives_up = options_.returnToLast;
        rises = percent_apart(now_.main, lowest_.main) >= probe_change;
        falls = modes_.blurMMode ? blur_percent_apart(now_, highest_) > blur_change
                                 : percent_apart(now_.main, highest_.main) >= probe_change;
    }

    if (gives_up) return HeadFor(run_.lastFramePos, AF_TRACKING_GIVEN_UP);
    if (rises) return LeaveProbe(AF_TRACKING_CLIMB_FROM_PROBE);
    if (falls) {
        LeaveProbe(AF_TRACKING_REVERSED);
        Reverse();
        if (reversals_ >= hopeless_turns) HeadFor(highestAt_, AF_TRACKING_SETTLING);
        return;
    }
    if (last) return EndRound();
    run_.probe.lensTarget = run_.probe.positions[++probeIndex_];
}

/// The contrast has neither risen nor fallen.
void Tracking::EndRound() {
    if (reversals_ > most_reversals || flatRounds_ >= most_flat_rounds)
        return HeadFor(run_.lastFramePos, AF_TRACKING_GIVEN_UP);
    ++flatRounds_;
    const bool sharper = modes_.blurMMode && !modes_.adaptiveSearch &&
                         blur_percent_apart(now_, lowest_) > blur_change;
    LeaveProbe(sharper ? AF_TRACKING_CLIMB_FROM_PROBE : AF_TRACKING_PROBE_AGAIN);
}

void Tracking::LeaveProbe(ePeakTrackingAFState next) {
    run_.bestScanPos = run_.probe.lensTarget;
    run_.state.peakTracking = next;
}

// --- the climb ---

void Tracking::BeginClimb(const Optics& optics) {
    adaptiveCount_ = 0;
    const s16 longest = FromTable(optics, core_.speedTable->speed[top_speed].climbStep);
    step_ = modes_.adaptiveSearch ? AdaptiveStep() : Slowed(std::min(climbStep_, longest));
    const bool from_probe = run_.state.peakTracking == AF_TRACKING_CLIMB_FROM_PROBE;
    numHillTrackPos_ = from_probe ? probeIndex_ + 1 : 0;
    core_.history.AdoptProbe(numHillTrackPos_);
    std::copy_n(run_.probe.positions.begin(), numHillTrackPos_, hillTrackPos_.begin());
    if (!from_probe) AddHillPoint();
    run_.peak = highest_;
    run_.bestScanPos = limited_position(run_.bestScanPos + step_ * direction_);
    run_.state.peakTracking = AF_TRACKING_CLIMBING;
}

void Tracking::AddHillPoint() {
    if (numHillTrackPos_ == AF_MAX_HILL_POS) {
        core_.history.DropOldest();
        std::shift_left(hillTrackPos_.begin(), hillTrackPos_.end(), 1);
        --numHillTrackPos_;
    }
    Store(core_.history.scan, numHillTrackPos_);
    hillTrackPos_[numHillTrackPos_++] = run_.bestScanPos;
}

Selector Tracking::SelectorOverHill() {
    return core_.SelectorOver(Positions(hillTrackPos_).first(numHillTrackPos_),
                              modes_.adaptiveSearch);
}

void Tracking::Climb() {
    step_ = modes_.adaptiveSearch ? AdaptiveStep() : PlainStep();
    AddHillPoint();
    const bool seems_past = modes_.adaptiveSearch && SeemsPastPeak();
    if (modes_.adaptiveSearch ? reversals_ > most_reversals : options_.returnToLast)
        return HeadFor(run_.lastFramePos, AF_TRACKING_SETTLING);

    if (modes_.blurMMode ? now_.blur[sharpness_L1] > run_.peak.blur[sharpness_L1]
                         : now_.main > run_.peak.main)
        run_.peak = now_;
    else if (HasPassedPeak(seems_past))
        return SettleOnPeak();
    CheckForPeakTrackingLimits(run_.bestScanPos + direction_ * step_);
}

bool Tracking::SeemsPastPeak() {
    const Selector selector = SelectorOverHill();
    const StepRule::Trail& trail = run_.steps.trail;
    return modes_.blurMMode
               ? selector.tensorBlurMSharpnessEarlyOut(run_.blurObjectId) || trail.blurPeakPassed
               : selector.tensorFocusEarlyOut() || trail.peakPassed;
}

/// For a score that is no new peak.
bool Tracking::HasPassedPeak(bool seemsPast) const {
    constexpr std::size_t fewest_points = 5;
    if (modes_.adaptiveSearch) return seemsPast && numHillTrackPos_ >= fewest_points;
    if (modes_.blurMMode) return blur_percent_apart(now_, run_.peak) >= blur_change;
    return double(run_.peak.main - now_.main) * 100 > double(run_.peak.main) * past_peak_drop;
}

/// At an end of the range a hill of two points starts again from there; a longer one must do.
void Tracking::CheckForPeakTrackingLimits(int next) {
    if (next < 0 || next > last_code) {
        if (numHillTrackPos_ > 2 || ++turnsAtEnds_ >= hopeless_turns) return SettleOnPeak();
        direction_ = opposite(direction_);
        run_.state.peakTracking = AF_TRACKING_CLIMB_FROM_END;
    }
    run_.bestScanPos = limited_position(next);
}

// --- the end ---

void Tracking::SettleOnPeak() {
    const Selector selector = SelectorOverHill();
    u16 peak = 0;
    if (!modes_.adaptiveSearch) {
        if (modes_.newStats) peak = selector.tensorSingleWinFocusLensPosPeakTracking();
        // Beside a score of 0, as behind a hand, no Gaussian fits.
        if (!is_found(peak)) peak = PeakPredict(selector.scan.main(), selector.scan.positions);
    } else {
        peak = modes_.blurMMode ? PredictByBlur(selector) : PredictByContrast(selector);
        if (!is_found(peak)) peak = run_.bestScanPos;
    }
    run_.afMaxScanAngle = GetMaxGravityAngle(selector.scan.gravity());
    HeadFor(peak, AF_TRACKING_SETTLING);
}

u16 Tracking::PredictByContrast(const Selector& selector) const {
    if (modes_.afTileMode && core_.frame.FaceHasTiles()) {
        const u16 peak = selector.tensorFocusLensPositionAFTiles(face_grid);
        return selector.IsBacked(peak) ? peak : selector.tensorFocusLensPositionAFTiles(0);
    }
    const u16 peak = selector.tensorSingleWinFocusLensPosPeakTracking();
    return selector.IsBacked(peak) ? peak : selector.tensorFocusLensPosition();
}

/// A face has a single tile.
u16 Tracking::PredictByBlur(const Selector& selector) const {
    const u16 peak = selector.tensorFocusLensPositionBlurM(run_.blurObjectId);
    if (run_.blurObjectId != BLURM_FD) return peak;
    return steadied(peak, selector.tensorFocusLensPositionBlurM(BLURM_DEFAULT));
}

void Tracking::HeadFor(u16 target, ePeakTrackingAFState state) {
    finalTarget_ = target;
    run_.state.peakTracking = state;
    SettleStep();
}

/// Three fifths of the way, so that the picture doesn't jump.
void Tracking::SettleStep() {
    constexpr int longest = 64;
    const int way = finalTarget_ - run_.bestScanPos;
    const int step = std::min(std::abs(way) * 60 / 100 + 1, longest);
    run_.bestScanPos = u16(run_.bestScanPos + std::clamp(way, -step, step));
}

void Tracking::End() {
    if (!skipFinalRecord_) {
        core_.RecordEnd(now_, modes_.newStats, run_.bestScanPos);
        if (modes_.blurMMode) run_.lastFrameScore.blur = now_.blur;
    }
    run_.state.peakTracking = AF_TRACKING_IDLE;
}

} // namespace aaa::focus
