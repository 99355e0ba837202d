// The focus hint's rows of the host's two debug sections.

#include "camera/drivers/Algorithm/3A/focus/report_rows.h"
#include "camera/filters/Algorithm/3A/focus/state.h"

namespace af {
namespace {

using aaa::focus::put;
using ContrastDebug = sCIspMetaDataSharedCBAFDebug;

void report_motion(ContrastDebug& to, const FocusHint& hint) {
    const Motion& it = hint.motion;
    put(to.newestGravity, std::array{it.gravity.x, it.gravity.y, it.gravity.z});
    put(to.previousGravity, std::array{it.previous.x, it.previous.y, it.previous.z});
    // The ring is copied as it lies, not in order of time, so it can be read only together with
    // its index: the newest value is in slot (index - 1) modulo 32, which is slot 7 for an index
    // of 40.
    put(to.motionRing, it.ring);
    to.motionIndex = it.index;
    put(to.orientations, it.orientations);
    to.orientationIndex = it.orientationIndex;
    to.orientation = it.orientation;
    to.stability = it.stability;
    put(to.gravityLog, it.log);
    to.gravityLogCount = it.logCount;
    to.gravityLogAtReference = hint.gravityLogAtReference;
    // Both motion values are those the hint has kept. They aren't worked out again from the ring
    // here, so they show what the hint had stored.
    to.sustainedMotion = hint.sustainedMotion;
    to.recentMotion = hint.recentMotion;
}

void report_tuning(ContrastDebug& to, const HintTuning& it) {
    // One set of limits serves two rows. The score's row takes them as whole numbers, which drops
    // any fraction, while the luma's row keeps them as floats; the single tolerance below likewise
    // fills a field for each.
    const auto [below, above, floor] = it.limits;
    put(to.scoreLimits, std::array{u64(below), u64(above)});
    to.scoreFloor = u64(floor);
    put(to.lumaLimits, std::array{float(below), float(above), float(floor)});
    to.scoreTolerance = to.lumaTolerance = it.tolerance;
    to.weightFraction = it.weightFraction;
    to.aeStableFrames = it.aeStableFrames;
    to.settleFrames = it.settleFrames;
    to.outOfBandFrames = it.outOfBandFrames;
    to.mutedFrameLimit = it.mutedFrameLimit;
    to.motionThreshold = it.motionThreshold;
    to.scanAngleLimit = it.scanAngleLimit;
    to.sizeSimilarity = it.sizeSimilarity;
    to.targetBandFactor = it.targetBandFactor;
    to.targetFramesMultiplier = it.targetFramesMultiplier;
}

void report_windows(ContrastDebug& to, const FocusHint& hint) {
    to.windowCount = hint.windowCount;
    // Derived here, as the hint keeps no such flag: the weights count as uniform when every window
    // is in use.
    to.uniformWeights = hint.windowCount == CAF_WINDOWS;
    // Runs over all windows and not just the first windowCount, so a reader has to take the count
    // into account.
    for (std::size_t i = 0; i < CAF_WINDOWS; ++i) {
        // These names bind by the order of the members, not by what they are called. Reordering
        // the members would swap values without an error wherever the types agree. The blur
        // histories go out in report_blur.
        const auto& [score, luma, blur, weight, voteWeight] = hint.windows[i];
        to.windowWeight[i] = weight;
        put(to.scoreSamples[i], score.samples);
        to.scoreMean[i] = score.mean;
        to.scoreReference[i] = score.reference;
        to.scoreBandMean[i] = score.band.mean;
        to.scoreDeviation[i] = score.band.deviation;
        to.scoreLow[i] = score.band.low;
        to.scoreHigh[i] = score.band.high;
        put(to.lumaSamples[i], luma.samples);
        to.lumaMean[i] = luma.mean;
        to.lumaReference[i] = luma.reference;
        to.lumaBandMean[i] = luma.band.mean;
        to.lumaDeviation[i] = luma.band.deviation;
        to.lumaLow[i] = luma.band.low;
        to.lumaHigh[i] = luma.band.high;
    }
}

void report_watch(ContrastDebug& to, const FocusHint& hint, const aaa::Services& clock) {
    const auto microseconds_of = [&](Interval span) {
        // An end of 0 gives 0 µs. Without the test, a start of 500 with no end would wrap to a
        // span of 4294966796 time codes.
        return span.end != 0 ? clock.microseconds(u32(span.end - span.start)) : 0;
    };
    const FocusHint::Watch& it = hint.watch;
    to.referenceValid = it.referenceValid;
    to.aeStableCount = it.aeStableCount;
    to.settleCount = it.settleCount;
    to.outOfBandCount = it.outOfBandCount;
    to.scoreStableCount = it.scoreStableCount;
    to.lumaStableCount = it.lumaStableCount;
    to.hintScanAngle = it.scanAngle;
    // The raw time codes go out beside the microseconds, so an interval without an end can be told
    // from one of no length: its start is there and its end is 0.
    put(to.lockTimes, std::array{it.lock.start, it.lock.end});
    to.lockUs = microseconds_of(it.lock);
    put(to.hintScanTimes, std::array{hint.scan.start, hint.scan.end});
    to.hintScanUs = microseconds_of(hint.scan);
    to.totalWeight = hint.weights.total;
    to.changedWeight = hint.weights.changed;
    to.scoreStableWeight = hint.weights.scoreStable;
    to.lumaStableWeight = hint.weights.lumaStable;
    to.totalGain = hint.totalGain;
    to.lux = hint.lux;
    to.frameRate = hint.frameRate;
    to.sizeSimilar = hint.target.sizeSimilar;
}

void report_plan(ContrastDebug& to, const SearchPlan& it) {
    to.positionCount = it.positions.count;
    // The full table of 256 goes out, and the count above tells how much of it is the search.
    // These are the positions after any narrowing; the plan's `whole` isn't reported.
    put(to.searchPositions, it.positions.table);
    to.lowestPosition = it.lowest;
    to.highestPosition = it.highest;
    to.macroFreeStart = it.macro_free_start;
    to.scanStart = it.scanStart;
    to.scanEnd = it.scanEnd;
    to.secondStart = it.secondStart;
    // Worked out from the two starts, so it holds for the values reported beside it: a second
    // start above the first makes it false.
    to.includeEnd = it.IncludesEnd();
    to.linearSpacing = it.spacing.linear;
    put(to.spacing, std::array{it.spacing.knee, it.spacing.firstSlope, it.spacing.secondSlope});
    // The near end comes first, as fractions of the highest position: {1, 0.5} when the search is
    // kept to near subjects, {0.4, 0} for far ones.
    put(to.restrictedRange, std::array{it.nearEnd, it.farEnd});
    to.restricted = it.restricted;
}

// The trigger time is handed in because it belongs to the hint and not to Hinting; below it is
// paired with the start time.
void report_decisions(ContrastDebug& to, const Hinting& it, u64 triggerTime) {
    // The fixed 0 holds the second slot, so that `toPass` and `received` stay in the third and
    // fourth.
    put(to.marks, std::array<u8, 4>{it.refocus, 0, it.toPass, it.received});
    to.seen = it.delay.seen;
    to.requestSum = it.delay.requestSum;
    to.mutedFrames = it.delay.frames;
    to.narrowToPhase = it.narrowToPhase;
    to.flashSetUp = it.flashSetUp;
    // The cast compiles only while the settings are trivially copyable and exactly ten bytes long,
    // so a member added there has to be matched here.
    put(to.matrixSettings, std::bit_cast<std::array<u16, 5>>(it.matrix));
    to.qualityFloor = it.qualityFloor;
    to.bestPosSelectMode = it.bestPosSelectMode;
    to.pauseTime = it.pauseTime;
    to.pauseUs = it.pauseUs;
    put(to.startTimes, std::array{triggerTime, it.startTime});
    to.startUs = it.startUs;
    to.mutedAtStart = it.mutedAtStart;
    // Hosts know these by their values only.
    to.spareCount = to.constant0 = 0;
    to.constant85 = 85;
    put(to.noIdentifiers, std::array{-1, -1});
    put(to.noTimes, std::array<u64, 2>{});
}

void report_blur(sCIspMetaDataSharedBlurAFDebug& to, const FocusHint& hint) {
    const HintTuning& tuning = hint.tuning;
    const auto [below, above, floor] = tuning.metricLimits;
    to.hintValid = 1;
    // The extent limit fills the first two of the five slots, and the three metric limits follow.
    put(to.limits, std::array{tuning.extentLimit, tuning.extentLimit, below, above, floor});
    for (std::size_t metric = 0; metric < hint.metrics; ++metric) {
        for (std::size_t i = 0; i < CAF_WINDOWS; ++i) {
            const History<double>& it = hint.windows[i].blur[metric];
            put(to.metrics[metric].samples[i], it.samples);
            to.metrics[metric].mean[i] = it.mean;
            to.metrics[metric].reference[i] = it.reference;
            // The band's values are indexed by metric, then kind, then window: mean and deviation
            // in one table, low and high in the other. The samples, mean and reference sit in a
            // record for each metric instead.
            to.bandMoments[metric][0][i] = it.band.mean;
            to.bandMoments[metric][1][i] = it.band.deviation;
            to.bands[metric][0][i] = it.band.low;
            to.bands[metric][1][i] = it.band.high;
        }
    }
    put(to.stableCounts, hint.metricStableCount);
    put(to.changedWeight, hint.weights.metricChanged);
    put(to.stableWeight, hint.weights.metricStable);
    to.motionSeen = hint.marks.motionSeen;
}

} // namespace
} // namespace af

// Fills whichever sections the caller has, from the same state, which it only reads. The contrast
// section takes the motion, tuning, windows, watch, plan and decisions; the blur section takes the
// metric histories, and `blurFocus` passes straight through from the caller.
void UpdateFocusHintHostMetaData(sCIspMetaDataSharedCBAFDebug* contrast,
                                 sCIspMetaDataSharedBlurAFDebug* blur,
                                 const sCAFCameraFocusState& state, bool blurFocus) {
    if (contrast != nullptr) {
        af::report_motion(*contrast, state.hint);
        af::report_tuning(*contrast, state.hint.tuning);
        af::report_windows(*contrast, state.hint);
        af::report_watch(*contrast, state.hint, state.all.services);
        af::report_plan(*contrast, state.plan);
        af::report_decisions(*contrast, state.hinting, state.hint.triggerTime);
    }
    if (blur == nullptr) return;
    af::report_blur(*blur, state.hint);
    blur->blurFocus = blurFocus;
}
