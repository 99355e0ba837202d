#include "camera/filters/Algorithm/3A/focus/hint/FocusHint.h"

namespace af {

namespace {

/// Why no score is inside its band; the host sees it as the band's lower end.
enum : s64 { kept_shaking = 1, shook = 2, other_scene_during_scan = 3 };

/// Five columns of three windows.
constexpr u8 centre_weighted[CAF_WINDOWS - 1] = {2, 8, 16, 8, 2, 4, 16, 16, 16, 4, 2, 8, 16, 8, 2};

bool has_target(const _FE_3A_Stats_Fiske& stats) {
    return stats.faceAFSize && stats.faceAFWindow < CAF_WINDOWS;
}

/// A face's window counts alone; the floating one never does.
bool is_watched(const _FE_3A_Stats_Fiske& stats, u32 window) {
    const bool active =
        stats.faceAFSize ? window == stats.faceAFWindow : bool(stats.afWindowSize[window]);
    return active && window != stats.floatingAFWindow;
}

/// Whose blur tells about the watched windows. Nothing: it isn't known, as with a very large face,
/// and the scores decide.
std::optional<eBlurMObject> blur_object(const HintFrame& frame) {
    if (frame.version != HintVersion::v3) return {};
    const sBlurMFrame& it = frame.blur.frame;
    const eBlurMObject object = has_target(frame.stats) ? BLURM_FD
                                : it.isTTF              ? BLURM_TTF
                                                        : BLURM_DEFAULT;
    const bool measured = it.useLvl < BLURM_LEVELS && it.levels[it.useLvl].enable[object] == 1;
    return measured ? std::optional(object) : std::nullopt;
}

/// What the last search has looked at: the words of the AF record's snapshot.
struct SearchedTarget {
    u16 x, y, width, height, window;
};
SearchedTarget searched_target(const sMetaData& meta) {
    return std::bit_cast<SearchedTarget>(meta.af.roiSnapshot);
}

float diagonal_of(float width, float height) { return std::sqrt(width * width + height * height); }

bool is_busy(const HintFrame& frame) { return frame.searching || frame.meta.af.focusStatus != 0; }

bool is_like(u64 before, u64 after) {
    constexpr u32 step = 2; // in the dark, lux are coarse
    const auto [less, more] = std::minmax(before, after);
    return more <= less * 5 / 4 + step;
}

} // namespace

/// A zoom cuts the windows to what the sensor still reads. Those of faces come and go.
FocusHint::Scene FocusHint::Scene::of(const HintFrame& frame) {
    const _FE_3A_Stats_Fiske& stats = frame.stats;
    Scene it = {frame.conditions.lux};
    for (u32 window = 0; window < CAF_WINDOWS; ++window)
        if (window != stats.faceAFWindow && window != stats.floatingAFWindow)
            it.area += stats.afWindowSize[window].area();
    return it;
}

/// In another light, such as behind a hand, or in other windows, the lens has found a place for
/// another scene.
bool FocusHint::Scene::IsLike(Scene other) const {
    return is_like(lux, other.lux) && is_like(area, other.area);
}

bool FocusHint::GetFocusHint(const HintFrame& frame) {
    const bool first = frame.version == HintVersion::v1;
    BeginFrame(frame);
    if (is_busy(frame) || (first && frame.phaseInProcess)) {
        if (frame.searching && frame.measured) {
            const Scene seen = Scene::of(frame);
            if (!searched_) searched_ = seen;
            hasSceneChanged_ |= !searched_->IsLike(seen);
        }
        watch = {};
        return false;
    }
    if (frame.lock && watch.lock.start == 0) watch.lock.start = frame.now;
    if (!(first ? DecideV1(frame) : DecideV2(frame))) return false;
    triggerTime = frame.now;
    ResetFocusHintParams();
    return true;
}

void FocusHint::ResetFocusHintParams() {
    watch = {};
    marks = {};
    motion.logCount = 0;
    searched_.reset();
    hasSceneChanged_ = false;
}

void FocusHint::Pause() {
    watch = {.referenceValid = watch.referenceValid,
             .hasBlurBands = watch.hasBlurBands,
             .scanAngle = watch.scanAngle,
             .lock = {}};
}

void FocusHint::BeginFrame(const HintFrame& frame) {
    if (frame.version == HintVersion::v3)
        tuning.UpdateFocusHintTuningV3(frame.conditions);
    else
        tuning.UpdateFocusHintTuningV1(frame.conditions);

    const _FE_3A_Stats_Fiske& stats = frame.stats;
    windowCount = 0;
    for (u32 window = 0; window < CAF_WINDOWS; ++window)
        windowCount += is_watched(stats, window);
    if (frame.version != HintVersion::v1) TrackTarget(frame);

    const sAEMetaData& ae = frame.meta.ae;
    totalGain = float(u64{ae.gainAnalog} * ae.gainSensor * ae.gainDigi) / (1 << 24);
    lux = frame.conditions.lux;
    frameRate = frame.conditions.frameRate;
    if (frame.gravity)
        motion.Take(*frame.gravity, frame.rear, tuning.motionThreshold,
                    frame.meta.af.focusStatus != 0);
    recentMotion = motion.Recent();
    sustainedMotion = motion.Sustained();
}

void FocusHint::TrackTarget(const HintFrame& frame) {
    constexpr u32 frames_after_appearing = 10;
    target.width.Enter(frame.stats.faceAFSize.width);
    target.height.Enter(frame.stats.faceAFSize.height);
    const SearchedTarget searched = searched_target(frame.meta);
    const float size = diagonal_of(target.width.Mean(), target.height.Mean());
    const float then = diagonal_of(searched.width, searched.height);
    const float share = float(tuning.sizeSimilarity) / 100;

    const bool present = has_target(frame.stats);
    target.sizeSimilar = present && then >= size * share && size >= then * share;
    if (present && !target.present) marks.targetAppeared = true;
    // While the lens moves, only a large face is measured: one that is missing may still be there.
    target.present = present || (target.present && is_busy(frame));
    if (marks.targetAppeared) tuning.outOfBandFrames = frames_after_appearing;
}

// --- the steps that the versions share -----------------------------------------------------------

/// Enters the frame. False: the histories still hold frames of the search.
bool FocusHint::Settle(const HintFrame& frame) {
    constexpr s64 largest_score = INT64_MAX / 8; // seven of them add up
    const sAFMetaData& applied = frame.meta.af;
    const std::optional<eBlurMObject> object = blur_object(frame);
    ++watch.scoreCount;
    watch.blurCount = object ? watch.blurCount + 1 : 0;
    // Scores lie by rank among the windows in use, brightness by number.
    for (u32 number = 0, rank = 0, watched = 0; number < CAF_WINDOWS; ++number) {
        const s64 score = applied.windowScores[rank];
        rank += bool(frame.stats.afWindowSize[number]);
        if (!is_watched(frame.stats, number)) continue;
        const sBlurMTileScores& tile = frame.blur.tiles[watched];
        Window& window = windows[watched++];
        window.score.Enter(std::clamp<s64>(score, 0, largest_score));
        window.luma.Enter(applied.windowMeans[AF_STAT_BAYER_Y][number]);
        if (!object) continue;
        window.blur[0].Enter(tile.blurExtent[*object] - tile.blurConf[*object]);
        window.blur[1].Enter(tile.sharpnessL1[*object]);
        window.blur[2].Enter(tile.sharpnessL2[*object]);
    }
    if (watch.settleCount >= tuning.settleFrames) return true;
    ++watch.settleCount;
    return false;
}

void FocusHint::Average() {
    for (Window& window : Counted()) {
        window.score.Average();
        window.luma.Average();
        for (History<double>& metric : window.blur)
            metric.Average();
    }
}

void FocusHint::CountExposure(const HintFrame& frame) {
    watch.aeStableCount = frame.exposureStable ? watch.aeStableCount + 1 : 0;
}

/// The bands are laid once, when exposure has come to rest.
bool FocusHint::HaveReference(const HintFrame& frame) {
    if (watch.referenceValid) return true;
    if (watch.aeStableCount < tuning.aeStableFrames) return false;
    // One blurred frame from before the search would make the bands so wide that nothing leaves
    // them.
    if (watch.scoreCount < Samples<s64>::length) return false;
    watch.scanAngle = frame.scanAngle;
    scan = frame.scan;
    gravityLogAtReference = std::exchange(motion.logCount, 0);
    // What was measured before the search would be in them, too.
    watch.hasBlurBands = watch.blurCount >= Samples<double>::length;
    watch.hasBlurBands ? SetAcceptableFocusBandsV3() : SetAcceptableFocusBands();
    watch.referenceValid = true;
    const Scene seen = Scene::of(frame);
    const Scene searched = std::exchange(searched_, {}).value_or(seen);
    const bool hasChanged = std::exchange(hasSceneChanged_, false) || !searched.IsLike(seen);
    // A hand may come during one search and go during the next. More often, and the lens would hunt
    // for as long as a lamp flickers.
    constexpr unsigned most_repeats = 2;
    repeats_ = hasChanged && repeats_ < most_repeats ? repeats_ + 1 : 0;
    const bool hasTurned = watch.scanAngle > tuning.scanAngleLimit && !IsAccepted();
    if (!hasTurned && repeats_ == 0) return true;
    if (frame.version == HintVersion::v1)
        EmptyBands(other_scene_during_scan);
    else
        marks.motionSeen = true;
    return true;
}

void FocusHint::SetAcceptableFocusBands() {
    const auto [below, above, floor] = tuning.limits;
    for (Window& window : Counted()) {
        window.score.SetBand({std::trunc(below) / 100, std::trunc(above) / 100, floor / 100});
        window.luma.SetBand({below / 100, above / 100, floor / 100});
    }
    // Beside a face the others don't count, but they do as soon as it has left.
    for (std::size_t i = 0; i < CAF_WINDOWS; ++i) {
        const bool even = windowCount == CAF_WINDOWS || i >= std::size(centre_weighted);
        windows[i].weight = even ? 1 : centre_weighted[i];
        windows[i].voteWeight = float(windows[i].weight);
    }
}

void FocusHint::SetAcceptableFocusBandsV3() {
    SetAcceptableFocusBands();
    for (Window& window : Counted()) {
        // The first metric is a difference: it may well be negative, and has no floor.
        History<double>::Band& band = window.blur[0].band;
        window.blur[0].SetBand({tuning.extentLimit, tuning.extentLimit, 0});
        band.low = band.mean - tuning.extentLimit * band.deviation;
        window.blur[1].SetBand(tuning.metricLimits);
        window.blur[2].SetBand(tuning.metricLimits);
    }
}

void FocusHint::EmptyBands(s64 reason) {
    for (Window& window : Counted()) {
        window.score.band.low = reason;
        window.score.band.high = 0;
        window.weight = 1;
    }
}

bool FocusHint::Locked(const HintFrame& frame) {
    if (frame.lock) watch.lock.end = frame.now;
    return frame.lock;
}

bool FocusHint::Exceeds(u64 weight) const {
    return weights.total == 0 || weight > u64(tuning.weightFraction * float(weights.total));
}

/// Weighs the windows, and counts the frames in which enough of them are stable.
template <typename Changed>
bool FocusHint::EnoughChanged(Changed changed) {
    weights = {};
    for (const Window& window : Counted()) {
        const bool scoreStable = window.score.IsStable(tuning.tolerance);
        const bool lumaStable = window.luma.IsStable(tuning.tolerance);
        weights.total += window.weight;
        weights.scoreStable += scoreStable * window.weight;
        weights.lumaStable += lumaStable * window.weight;
        if (changed(window, scoreStable, lumaStable)) weights.changed += window.weight;
    }
    watch.scoreStableCount = Exceeds(weights.scoreStable) ? watch.scoreStableCount + 1 : 0;
    watch.lumaStableCount = Exceeds(weights.lumaStable) ? watch.lumaStableCount + 1 : 0;
    return Exceeds(weights.changed);
}

/// After a change of roles, a second of stable scores will do, too.
bool FocusHint::IsOverdue() const {
    return watch.outOfBandCount >= tuning.outOfBandFrames ||
           (marks.roleChange && watch.scoreStableCount >= frameRate / 256u);
}

// --- V1 ------------------------------------------------------------------------------------------

bool FocusHint::DecideV1(const HintFrame& frame) {
    if (Shakes()) {
        if (watch.referenceValid) EmptyBands(shook);
        return false;
    }
    if (!Settle(frame) || frame.panning) return false;
    Average();
    CountExposure(frame);
    if (!HaveReference(frame) || Locked(frame)) return false;
    if (KeepsShaking()) EmptyBands(kept_shaking);
    if (const std::optional<bool> due = DecideByTarget(frame)) return *due;

    const bool changed = EnoughChanged([](const Window& it, bool scoreStable, bool lumaStable) {
        return it.score.IsOutside() && scoreStable && lumaStable;
    });
    watch.outOfBandCount = changed ? watch.outOfBandCount + 1 : 0;
    return changed && IsOverdue();
}

/// A face that has kept its size has kept its distance, so its band is wider. Nothing: the windows
/// decide as usual.
std::optional<bool> FocusHint::DecideByTarget(const HintFrame& frame) {
    const SearchedTarget searched = searched_target(frame.meta);
    const u32 height = frame.stats.faceAFSize.height, then = searched.height;
    const bool was = target.present;
    target.present = frame.stats.faceAFWindow != FE_STATS_NO_WINDOW && height != 0;
    if (!target.present) return {};
    // A run that begins right behind another may lack the face, though it is there.
    if ((searched.window == FE_STATS_NO_WINDOW && !IsAccepted()) || (then == 0 && !was))
        return true;
    const u32 percent = tuning.sizeSimilarity;
    if (percent * height / 100 >= then || percent * then / 100 >= height)
        return marks.roleChange ? std::optional(true) : std::nullopt;

    const Window& window = windows[0];
    const double factor = tuning.targetBandFactor, tolerance = factor * tuning.tolerance;
    const bool changed = window.score.IsOutside(factor) && window.score.IsStable(tolerance) &&
                         window.luma.IsStable(tolerance);
    watch.outOfBandCount = changed ? watch.outOfBandCount + 1 : 0;
    return changed &&
           watch.outOfBandCount >= tuning.targetFramesMultiplier * tuning.outOfBandFrames;
}

// --- V2 and V3 -----------------------------------------------------------------------------------

bool FocusHint::DecideV2(const HintFrame& frame) {
    if (!watch.referenceValid && (KeepsShaking() || Shakes())) marks.motionSeen = true;
    CountExposure(frame);
    if (!Settle(frame)) return false;
    Average();
    if (!HaveReference(frame) || Locked(frame)) return false;
    if (KeepsShaking() || Shakes()) marks.motionSeen = true;
    if (Shakes() || frame.panning) return false;

    // Blur may be measured only after the reference was laid: phase detection has just lost track,
    // say. That alone is no change of scene.
    const bool byBlur = watch.hasBlurBands && blur_object(frame).has_value();
    const bool changed = EnoughChanged([&](const Window& it, bool scoreStable, bool lumaStable) {
        if (byBlur) return BlurChanged(it, frame.conditions.video);
        return marks.motionSeen ||
               (lumaStable && (it.luma.IsOutside(tuning.lumaFactor) ||
                               (it.score.IsOutside(tuning.scoreFactor) && scoreStable)));
    });
    for (std::size_t i = 0; byBlur && i < metrics; ++i)
        metricStableCount[i] = Exceeds(weights.metricStable[i]) ? metricStableCount[i] + 1 : 0;

    if (!changed && !marks.targetAppeared) {
        watch.outOfBandCount = 0;
        return false;
    }
    ++watch.outOfBandCount;
    // A face that has kept its size is still sharp, if the search has seen it undisturbed.
    const bool undisturbed = watch.scanAngle <= tuning.scanAngleLimit && repeats_ == 0;
    const bool sharpFace = !marks.targetAppeared && target.sizeSimilar && undisturbed;
    return !sharpFace && IsOverdue();
}

/// For video a metric must have come to rest, too.
bool FocusHint::BlurChanged(const Window& window, bool video) {
    bool any = false;
    for (std::size_t i = 0; i < metrics; ++i) {
        const History<double>& metric = window.blur[i];
        const bool stable = metric.IsStable(video ? tuning.metricTolerance : tuning.tolerance);
        const bool changed = marks.motionSeen || (metric.IsOutside() && (stable || !video));
        weights.metricStable[i] += stable * window.weight;
        weights.metricChanged[i] += changed * window.weight;
        any = any || changed;
    }
    return any;
}

} // namespace af
