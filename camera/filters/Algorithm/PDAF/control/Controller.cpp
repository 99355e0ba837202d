/*
 * Turns a scene's defocus into one decision per frame: lead the lens, keep it still, lock it, or
 * leave it to a contrast search. run() fills an Output in a fixed order: aim() sets the target and
 * the clock of time on target, countWork() counts tiles, and update() judges the measurement and
 * settles the status, through followLock() if a lock was asked for. Then the sweep trigger is
 * either bypassed or run. The request, the lock, the clock and the smoothed values live on between
 * frames; focusNow() starts a lock afresh, while reset() leaves request and lock alone.
 */
#include "camera/filters/Algorithm/PDAF/control/Controller.h"

#include "arch/saturate.h"
#include "camera/filters/Algorithm/PDAF/control/lines.h"
#include "camera/records/focus_pixels/curve.h"
#include "pellum/check.h"

namespace PDAF {
namespace {

constexpr int lens_positions = 255;
constexpr float noisy = 10;
constexpr int whole_scan = 128; // tiles

/// When the tiles are enough to lead the lens by, for each Intent, as tuned. To abort a search that
/// is under way takes more.
struct Params {
    int confidenceEnter, confidenceAbort, validEnter, validAbort;
    // With 0 the budget is 0 as well, and no wait follows a search.
    int dutyCycle; ///< scans after a search before the next decision
};
constexpr Params params[2] = {{5000, 20000, 4, 6, 0}, {10000, 20000, 4, 8, 0}};

bool on_target(float position, float target, float tolerance) {
    // The lens can't pass its ends, so a target at or beyond one is met only there, whatever the
    // tolerance: for a target of 258, position 254 is off and 255 is on.
    if (target <= 0) return position == 0;
    if (target >= lens_positions) return position == lens_positions;
    return position - target >= -tolerance && position - target <= tolerance;
}

void stay(Output& output) { output.focusPosGoal = output.focusPos; }

/// A search has to find what phase detection can't.
void drop_target(Output& output) {
    stay(output);
    output.target = static_cast<float>(output.focusPos);
    output.levelFloor = output.level = 0;
    output.controlFlag = Output::noControl;
    std::ranges::fill(output.outputCurve, CurvePoint());
    output.validPercent = output.fixedPercent = 100;
    output.focusStable = output.forcedTrigger = false;
    output.available = true;
}

} // namespace

void Controller::reset() {
    inFocusStartTime_ = 0;
    forced = false;
    sweepTrigger_ = {};
    // Negative means no value yet; the next one is then taken whole instead of being blended in.
    smoothedConfidence_ = smoothedValid_ = -1;
}

void Controller::focusNow(std::uint64_t time, const PDAFCommandFocusNow& command) {
    constexpr std::uint32_t log_command = 0x40;
    if ((logFlags & log_command) != 0) command.print();
    PELLUM_CHECK_TEXT(ASSERT, "false", command.focusingMode <= PDAFCommandFocusNow::LOCK_WHEN_DONE);
    request_ = command;
    lock_ = {};
    // Time on target under an earlier request mustn't count as stable for this one.
    inFocusStartTime_ = 0;
    if (command.focusingMode == PDAFCommandFocusNow::CONTINUOUS) return;
    constexpr int least = 16;
    lock_.requestTime = time;
    // A coverage of 50 percent asks for 64 tiles; 10 percent would be 12 and is raised to 16.
    lock_.scanGoal = lock_.scanRemaining =
        std::max(static_cast<int>(command.minScanCoverage) * whole_scan / 100, least);
}

Output Controller::run(const FocusTuning& tuning, bool newRequest, Intent intent,
                       const FrameInfo& frameInfo, const SceneDefocus& cells,
                       const SceneDefocus& profiles, int tiles, std::uint64_t time) {
    constexpr std::uint32_t log_watch = 0x80;
    const int roiClass = class_of(cells.roiType);
    PELLUM_CHECK_TEXT(ASSERT, "false", intent <= PHOTO && roiClass < ROI_CLASSES);
    const FocusTuning::Control& control =
        (roiClass == USER_CLASS ? tuning.userControl : tuning.control)[intent];

    Output output;
    output.status = Status::TRACKING;
    output.frameInfo = frameInfo;
    output.focusPos = frameInfo.focusPosition;
    output.focusPosGoal = frameInfo.lensGoal;
    output.controlFlag = control.controlFlag;
    std::ranges::copy(control.outputCurve, output.outputCurve);
    output.fixedPercent = 100;
    // The order matters: update() reads the clock that aim() starts or clears, and the tile counts
    // that countWork() has just brought up to date.
    aim(control, intent, cells.defocus, time, output);
    countWork(intent, frameInfo, newRequest, tiles, time);
    update(intent, cells, time, output);

    const bool isTapToFocus = cells.roiType == RoiType::TAP,
               isPreFlash = frameInfo.flashState == FlashState::PREFLASH;
    // A tap or a preflash bypasses the trigger even without data, and the output keeps what
    // update() has put there.
    if (isTapToFocus || isPreFlash || output.status != Status::NO_DATA) {
        const auto letter = [](bool it) { return it ? "Y" : "N"; };
        const Lines lines((logFlags & log_watch) != 0, frameInfo.channel, ":Corr ");
        lines("[0] bypassed  (flow != NO_DATA) = %s isTapToFocus = %s isPreFlash = %s",
              letter(output.status != Status::NO_DATA), letter(isTapToFocus), letter(isPreFlash));
        sweepTrigger_.bypass(intent, profiles);
    } else {
        // A lock that hands over to a search has to get it.
        const bool yields = output.forcedTrigger;
        // This clears forcedTrigger along with the target, hence the copy taken before and merged
        // back after.
        drop_target(output);
        sweepTrigger_.run(logFlags, intent, profiles, output);
        output.forcedTrigger |= yields;
    }
    return output;
}

/// Where the lens should go, and whether it is there.
void Controller::aim(const FocusTuning::Control& control, Intent intent, float defocus,
                     std::uint64_t time, Output& output) {
    const FrameInfo& frame = output.frameInfo;
    const auto fps = static_cast<float>(frame.fps()), noise = frame.noise(),
               position = static_cast<float>(output.focusPos);
    float tolerance = 1;
    output.levelFloor = control.levelFloor;
    output.level = std::max<int>(control.levelFloor,
                                 arch::saturate<int>(EstimateCurve(control.levelCurve, fps)));
    output.rateFactor = EstimateCurve(control.rateCurve, control.rateUsesNoise ? noise : fps);
    if (frame.hasShiftMap()) {
        if (intent == VIDEO) {
            output.rateFactor = fps / 5;
            if (noise > noisy) tolerance = 1.8f;
        } else {
            output.rateFactor = noise > noisy ? 2.8f : 2.3f;
        }
    }
    // Defocus is counted in lens positions, relative to where the lens is now.
    output.target = defocus + position;
    if (!on_target(position, output.target, tolerance)) {
        inFocusStartTime_ = 0;
        return;
    }
    // On target this replaces whatever rate was chosen above. At 30 fps it is 10, where video with
    // a shift map would have had 6.
    output.rateFactor = fps / 3;
    if (inFocusStartTime_ == 0) inFocusStartTime_ = time;
}

void Controller::countWork(Intent intent, const FrameInfo& frame, bool newRequest, int tiles,
                           std::uint64_t time) {
    const auto work = static_cast<std::uint64_t>(tiles);
    if (frame.searches()) {
        // Each frame of a search starts the count anew, so afterwards it holds the tiles measured
        // since the search's last frame.
        workCount_ = work;
        workBudget_ = static_cast<std::uint64_t>(params[intent].dutyCycle * whole_scan);
    } else {
        workCount_ += work;
    }
    if (request_.focusingMode == PDAFCommandFocusNow::CONTINUOUS) return;
    // The time limit thus runs from the first frame after the request, not from the call of
    // focusNow().
    if (newRequest) lock_.requestTime = time;
    lock_.scanRemaining = std::max(lock_.scanRemaining - tiles, 0);
}

/// The smaller the region, the fewer tiles can be asked for.
Controller::Trust Controller::judge(Intent intent, bool searches, const SceneDefocus& cells) const {
    const Params& it = params[intent];
    Trust trust = {{it.confidenceEnter, it.confidenceAbort}, {it.validEnter, it.validAbort}};
    const int roiClass = class_of(cells.roiType);
    if (roiClass != DEFAULT_CLASS) {
        constexpr int most = 10;
        // A user region of 24 tiles gives 6 to enter and 12 to abort, with half the usual
        // confidence. With 4 tiles it gives 1 and 2, with a quarter of it. Below 4 it gives 0, and
        // since the limits are inclusive, one valid tile is still needed.
        const int enter = std::min(cells.total / (roiClass == USER_CLASS ? 4 : 3), most);
        const int part = enter > 1 ? 2 : 4;
        trust.valid = {enter, 2 * enter};
        trust.confidence = {it.confidenceEnter / part, it.confidenceAbort / part};
    }
    trust.lowConf = trust.confidence.missedBy(cells.totalConf, searches);
    trust.lowTiles = trust.valid.missedBy(cells.totalValid, searches);
    trust.useFallback = trust.lowConf || trust.lowTiles || forced;
    return trust;
}

void Controller::update(Intent intent, const SceneDefocus& cells, std::uint64_t time,
                        Output& output) {
    const bool searches = output.frameInfo.searches();
    const Trust trust = judge(intent, searches, cells);
    // `forced` is left out: the output can say that there was enough to see while the status is
    // NO_DATA.
    output.available = !trust.lowConf && !trust.lowTiles;
    output.validPercent = arch::saturate<std::uint32_t>(
        static_cast<float>(cells.totalValid) * 100 / static_cast<float>(std::max(cells.total, 1)));
    logTrust(trust, cells, output);
    if (trust.useFallback) output.status = Status::NO_DATA;

    const std::uint64_t onTarget = inFocusStartTime_ != 0 ? time - inFocusStartTime_ : 0;
    const bool dutyCycle = workBudget_ != 0 && workCount_ <= workBudget_;
    const bool continuous = request_.focusingMode == PDAFCommandFocusNow::CONTINUOUS;
    output.focusStable = onTarget >= request_.minOnTargetDurationToBeStable;
    if (!continuous) {
        followLock(trust.useFallback, time, output);
    } else if (output.status == Status::NO_DATA) {
        output.focusStable = false;
        stay(output);
    }
    logState(onTarget, time, dutyCycle, output);

    // Until the tiles since a search exceed the budget, phase detection holds back. After that
    // both counters are cleared, which ends the wait until another search sets a budget.
    if (continuous && dutyCycle) {
        output.status = Status::NO_DATA;
        output.focusStable = false;
        inFocusStartTime_ = 0;
        stay(output);
    } else {
        workCount_ = workBudget_ = 0;
    }
    // Comes after all other choices of a goal, so that none of them moves the lens during the
    // strobe.
    if (output.frameInfo.flashState == FlashState::STROBE) stay(output);

    const auto smooth = [](float& smoothed, int value) {
        const auto now = static_cast<float>(value);
        // From 8000 a new value of 6400 leads to 7900, and the fall returned is 1500. A rise gives
        // a negative number, which passes the checks below.
        smoothed = smoothed < 0 ? now : (15 * smoothed + now) / 16;
        return arch::saturate<int>(smoothed - now); // how far it has fallen
    };
    const int lostConfidence = smooth(smoothedConfidence_, cells.totalConf),
              lostValid = smooth(smoothedValid_, cells.totalValid);
    // Video without a region aborts at 20000 and 6, so up to 22000 and 7 count as little. Marginal
    // means tracking with both that low, though neither has dropped suddenly: by 7333 and 2 at
    // most.
    const int littleConfidence = trust.confidence.abort * 11 / 10,
              littleValid = trust.valid.abort * 5 / 4;
    output.marginal = output.status == Status::TRACKING && cells.totalConf <= littleConfidence &&
                      cells.totalValid <= littleValid && lostConfidence <= littleConfidence / 3 &&
                      lostValid <= littleValid / 3;
    logResult(onTarget, time, dutyCycle, output);
}

/// First the region is looked at, then the lens goes there, by a search if need be, and stays.
void Controller::followLock(bool useFallback, std::uint64_t time, Output& output) {
    const FrameInfo& frame = output.frameInfo;
    const bool scanning = lock_.scanRemaining > 0;
    const bool awaitsFlash = frame.flashFocusCanStart == 0 &&
                             frame.flashState == FlashState::PREFLASH &&
                             output.status == Status::NO_DATA;
    const bool hold = !forced && (scanning || awaitsFlash);
    const bool late = time - lock_.requestTime > request_.timeLimit;
    // Looks at the yield of earlier frames, as the flag is set only two lines below. A search seen
    // in the very frame that yields doesn't count yet.
    lock_.didYieldToFallback |= lock_.yieldToFallback && frame.searches();
    // These flags stay set until the next focusNow(). Once completed, a lock no longer yields,
    // even if the measurement gets worse or `forced` is set; once it has yielded, being stable no
    // longer completes it.
    lock_.completed |= !forced && (late || (output.focusStable && !lock_.yieldToFallback));
    lock_.yieldToFallback |= useFallback && !lock_.completed && !hold;
    // Time on target begins to count only when enough tiles have been looked at.
    if (scanning) inFocusStartTime_ = 0;

    if (hold) {
        output.status = Status::PENDING;
        output.focusStable = false;
    } else if (lock_.yieldToFallback) {
        output.status = Status::NO_DATA;
        output.focusStable = false;
        // Asks in every frame until a search has been seen to run, then no more.
        output.forcedTrigger = !lock_.didYieldToFallback;
        stay(output);
    } else if (lock_.completed) {
        output.status = Status::LOCKED;
        output.focusStable = true;
        stay(output);
    }
}

} // namespace PDAF
