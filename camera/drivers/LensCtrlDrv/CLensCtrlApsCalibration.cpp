// What a focus finds out at its start: whether its sensors work, and by how much they have shifted.

#include "arch/saturate.h"
#include "camera/devices/CAutoFocusDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>

// Checks the sensors for saturation, presses the lens against its stop to learn how far the
// measured heights have shifted, and, while the focus runs, compares the height that the drive
// implies with the measured one. ApsOffsetSelectCorrMode picks which of these run; they then
// advance sample by sample, with their state in saturation_, endStop_ and monitor_. A failure that
// may change the mode sets its bits in apsStatusFlags before APSDoModeSwitch, which copies them,
// and ApsStartupCalStatsSet takes its snapshot last.
#define SAY(verbose, ...) ((verbose) ? CLogger::Print(__VA_ARGS__) : 0)

namespace {

constexpr float strong = 2, strongest = 2.5f; ///< g, of a shake

/// The search for the stop counts from a coil without a current, which is another code for each
/// chip.
void drive_from_rest(CAutoFocusDevice& lens, int command) {
    // With a zero code of 512, for example, a command of -100 is sent as 412.
    lens.ApsSetRawActuatorValue(static_cast<std::int16_t>(command + lens.APSGetZeroCode()));
}

} // namespace

// Settings that a host gave to endStop_ and monitor_ are lost here, so they must be written
// afterwards, as ApsOffsetCalParamSet does. isFast and isUpward survive, as they come from the
// module's record and not from a run.
void CLensCtrlApsDrv::ResetCalibrations() {
    saturation_.Restart();
    EndStop afresh;
    afresh.isFast = endStop_.isFast;
    afresh.isUpward = endStop_.isUpward;
    // Drives end at 1022, so from 0 a step of 1200 reaches the clamp in EndStopPress at once.
    if (afresh.isFast) afresh.coarseStep = 1200;
    endStop_ = afresh;
    monitor_ = {};
    hardSaturation_ = false;
}

// Replaces the running calibrations by one row of the table. Mode 1 asks for the search for the
// stop and the saturation check; mode 3 adds a monitor that estimates an offset without correcting
// by it. A mode past the table counts as 0.
void CLensCtrlApsDrv::ApsOffsetSelectCorrMode(std::uint32_t mode) {
    struct Scheme {
        bool endStop, saturation, monitor, calculates, corrects;
    };
    constexpr Scheme schemes[] = {{false, false, false, false, false},
                                  {true, true, false, false, false},
                                  {false, true, true, true, true},
                                  {true, true, true, true, false},
                                  {true, true, true, true, true}};
    if (mode >= std::size(schemes)) {
        CLogger::Print("%s: Invalid Offset estimate calibration mode %u\n",
                       "ApsOffsetSelectCorrMode", mode);
        mode = 0;
    }
    const Scheme& it = schemes[mode];
    const bool monitored = monitor_.enabled;
    const float applied = monitor_.applied; // and the lens would jump without it
    ResetCalibrations();
    // With both equal, the drift that CheckConvergence tests is measured from the offset already
    // in force, not from 0.
    monitor_.applied = monitor_.reference = applied;
    apsOffsetCorrMode = mode;
    endStop_.requested = it.endStop;
    if (it.saturation) saturation_.requested = true;
    // In mode 1 a monitor that was on stays on, but without calculating, so it prints its figures
    // and estimates nothing.
    monitor_.enabled = mode == 1 ? monitored : it.monitor;
    monitor_.calculates = it.calculates;
    monitor_.corrects = it.corrects;
}

// A snapshot, not a live view: the flags and apsStartupCalDone must have their final values before
// the call, or the host goes on reading the old ones.
void CLensCtrlApsDrv::ApsStartupCalStatsSet() {
    if (!HasAps()) return;
    Trace("ApsStartupCalStatsSet");
    sLCApsStartupCalStats& it = apsStartupCalStats;
    it = {};
    it.done = apsStartupCalDone;
    it.runMode = RunMode();
    it.hardSaturation = hardSaturation_;
    pAF->ApsGetZOffsetEst(&it.offset, &it.offsetA, &it.offsetB);
    it.sameOffset = it.offset;
    it.rotationVariance = endStop_.rotation.Variance();
    it.accelerationVariance = endStop_.acceleration.Variance();
    it.accelerationMax = motion_.accelerationMax;
    it.gravityRange = std::max(0.0f, endStop_.gravityMax - endStop_.gravityMin);
    it.status = apsStatusFlags;
    it.largestWest = saturation_.LargestWest();
    it.largestEast = saturation_.LargestEast();
    it.largestCode = std::max(it.largestWest, it.largestEast);
}

// --- the sensors ---------------------------------------------------------------------------------

void CLensCtrlApsDrv::ApsSaturationCheck() {
    using enum SaturationCheck::Result;
    const auto [low, high] = saturation_.CodeLimits();
    SAY(apsCalVerbose, "%s: ch%d: apse %d, apsw%d, lim: [%d, %d]\n", __func__, channel, apsRawEast,
        apsRawWest, low, high);
    const SaturationCheck::Result result = saturation_.Step(apsRawWest, apsRawEast);
    if (result != saturated && result != at_the_end) return;
    // The flags come before APSDoModeSwitch, which copies them into statusAtSwitch_. The snapshot
    // comes after it, as the switch may set apsStartupCalDone.
    apsStatusFlags |= sensorsSaturated;
    if (result == at_the_end) {
        apsStatusFlags |= sensorAtItsEnd;
        hardSaturation_ = true;
    }
    SAY(apsCalVerbose, "%s: ch%d: sensors saturated E(%d, %d), W(%d,%d) <-> [%d, %d]\n", __func__,
        channel, saturation_.East().min, saturation_.East().max, saturation_.West().min,
        saturation_.West().max, low, high);
    APSDoModeSwitch(false);
    ApsStartupCalStatsSet();
}

// --- the stop: the lens is pressed against it, and what the sensors say there is known -----------

void CLensCtrlApsDrv::ApsEndStopCalibration() {
    // One call is one sample. The readings are pushed before the command moves, so that
    // EndStopPress judges windows that include the newest one.
    EndStop& it = endStop_;
    it.height.Push(static_cast<float>(apsEndStopFeedback) / 256);
    it.acceleration.Push(motion_.acceleration);
    it.rotation.Push(motion_.rotation);
    it.gravityMin = std::min(it.gravityMin, motion_.gravity);
    it.gravityMax = std::max(it.gravityMax, motion_.gravity);
    SAY(apsCalVerbose,
        "%s: ch%d #%d: going down slowly Bz %d, ze_SS %.2f, ze_RMS %.2f zdata %.2f Mavg %.2f, max "
        "%.2f\n",
        __func__, channel, it.sample, it.command, static_cast<double>(it.height.Mean()),
        static_cast<double>(it.height.Variance()), apsEndStopFeedback / 256.0,
        static_cast<double>(it.acceleration.Mean()), static_cast<double>(motion_.accelerationMax));

    // A begun of 0 means that the first command is not settled yet; EndStopFirstCommand does
    // nothing at sample 0, so a settled one can't look like that. With begun 5 and wait 10,
    // pressing starts at sample 15.
    if (it.begun == 0)
        EndStopFirstCommand();
    else if (it.sample >= it.begun + it.wait)
        EndStopPress();
    if (it.requested && it.sample >= it.duration) EndStopFailed();
    ++it.sample;
}

// Asks the driver for a command near the stop until it calls one valid or firstPhase has run out.
// begun then marks the sample from which the wait counts.
void CLensCtrlApsDrv::EndStopFirstCommand() {
    EndStop& it = endStop_;
    if (it.sample == 0) return;
    if (it.sample == 1 && !apsArcControlDisable) {
        RingingControl(true);
        SAY(apsCalVerbose, "%s: ch%d #%d: ARC turned ON\n", __func__, channel, it.sample);
    }
    std::int16_t command = it.command;
    const bool last = it.sample >= it.firstPhase;
    const bool valid = pAF->ApsGetBzNearEndStop(&command, &it.predicted, last);
    SAY(apsCalVerbose, "%s: ch%d #%d: got first command %d (ES %d), valid: %d\n", __func__, channel,
        it.sample, command, it.predicted, valid);
    if (it.sample == 1 || command != it.command) {
        it.command = command;
        it.drive = command;
        drive_from_rest(*pAF, it.command);
        SAY(apsCalVerbose, "%s: ch%d #%d: sent command %d \n", __func__, channel, it.sample,
            command);
    }
    if (!valid && !last) return;
    SAY(apsCalVerbose, "%s: ch%d #%d: sent first command %d\n", __func__, channel, it.sample,
        it.command);
    it.begun = it.sample;
}

void CLensCtrlApsDrv::EndStopPress() {
    constexpr float nearby = 10, fineStep = 0.5f, farthestCode = 1022;
    constexpr unsigned until_pressed = 72;
    EndStop& it = endStop_;
    // Once it is there, it presses on slowly.
    it.isNear |= std::abs(it.drive - it.predicted) <= nearby;
    const float step = it.isNear ? fineStep : it.coarseStep;
    // drive is a float because command would lose the half steps: going up, 100, 100.5 and 101 are
    // sent as 100, 100 and 101.
    it.drive = std::clamp(it.drive + step * static_cast<float>(it.Direction()), -farthestCode,
                          farthestCode);
    it.command = static_cast<std::int16_t>(it.drive);
    drive_from_rest(*pAF, it.command);

    // The lens needs time to reach the stop, so with begun 5 and wait 10, sample 88 is the first
    // to be judged. A shake or an unsteady height also rules a sample out.
    const float variance = it.height.Variance();
    if (it.sample <= it.begun + it.wait + until_pressed || variance >= it.stillVariance ||
        it.acceleration.Mean() >= strong || motion_.accelerationMax >= strongest)
        return;
    if (variance < it.bestVariance) {
        it.bestVariance = variance;
        it.bestHeight = it.height.Mean();
    }
    // With a duration of 200, samples 199 and 200 can end the search well. If both were ruled out
    // above, EndStopFailed follows, even if an earlier window was still.
    if (it.sample + 2 > it.duration) EndStopFound();
}

void CLensCtrlApsDrv::EndStopFound() {
    EndStop& it = endStop_;
    it.requested = it.running = false;
    // ApsAutoModeUpdate asks for a new search while this is false, so it is set whether or not the
    // offset then proves acceptable.
    apsStartupCalDone = true;
    if (!apsArcControlDisable) {
        RingingControl(false);
        SAY(apsCalVerbose, "%s: ch%d #%d: ARC turned OFF\n", __func__, channel, it.sample);
    }
    // The driver takes what an earlier search has found off its heights; this one replaces that.
    float earlier = 0, offset = 0;
    pAF->ApsGetZOffsetEstBesc(nullptr, &earlier, nullptr);
    // If the earlier search left 3 and the lens now reads 5, the stop lies at 8 on the scale
    // without that correction.
    pAF->ApsSetZOffsetBottomStop(it.bestHeight + earlier);
    SAY(apsCalVerbose, "%s: ch%d #%d: endstop detected Bz %d, ze_SS %f. ze_RMS %f\n", __func__,
        channel, it.sample, it.command, static_cast<double>(it.bestHeight),
        static_cast<double>(it.bestVariance));
    pAF->ApsGetZOffsetEst(&offset, nullptr, nullptr);
    if (std::abs(offset) <= monitor_.limit) {
        // While this flag is set, ApsInnerLoopSet refuses to close the loop; an acceptable offset
        // lifts that. Clearing the status also drops calibrationPending.
        apsInnerLoopOpened = false;
        apsStatusFlags = 0;
        ApsStartupCalStatsSet();
    } else {
        OffsetFailed();
    }
}

void CLensCtrlApsDrv::EndStopFailed() {
    EndStop& it = endStop_;
    it.requested = it.running = false;
    apsStatusFlags |= calibrationTimeout;
    if (it.acceleration.Mean() > strong || motion_.accelerationMax > strongest)
        apsStatusFlags |= timeoutInMotion;
    SAY(apsCalVerbose, "%s: ch%d #%d: endstop timeout: Bz %d, ze_SS %f. ze_RMS %f\n", __func__,
        channel, it.sample, it.command, static_cast<double>(it.height.Mean()),
        static_cast<double>(it.height.Variance()));
    if (!apsArcControlDisable) RingingControl(false);
    APSDoModeSwitch(false);
    ApsStartupCalStatsSet();
}

// Also reached from APSEstimateOffset. There the switch, if it takes place, clears
// monitor_.enabled, by which the monitor learns that it must stop.
void CLensCtrlApsDrv::OffsetFailed() {
    apsStatusFlags |= offsetTooLarge;
    APSDoModeSwitch(false);
    ApsStartupCalStatsSet();
}

// --- while it runs: the drive says where the lens should be, if it is calm -----------------------

void CLensCtrlApsDrv::ApsUpdateStabilityMonitor(int target, int zG, int z, int valid) {
    // Counts of samples since the target last changed. Heights come in 1/256, so longStep stands
    // for a step of 20.
    constexpr unsigned settles = 4, ranges = 16, steady = 25, overshoots = 32;
    constexpr int longStep = 20 << 8;
    Monitor& it = monitor_;
    if (!it.enabled) return;
    const float height = static_cast<float>(z) / 256, drawn = static_cast<float>(zG) / 256;
    const auto print = [&](const char* prefix) {
        SAY(apsMonitorVerbose,
            "ch%d SM: %szt: %.2f, z: %.2f, zG=%.2f, SS=%.2f, R= %.2f, gSS=%.2f, gR= %.2f, ofs= "
            "%.2f, Ov= %.2f, pOv= %.2f,m=%.2f\n",
            channel, prefix, target / 256.0, static_cast<double>(height),
            static_cast<double>(drawn), static_cast<double>(it.z.Mean()),
            static_cast<double>(it.z.Variance()), static_cast<double>(it.zG.Mean()),
            static_cast<double>(it.zG.Variance()), static_cast<double>(it.applied),
            static_cast<double>(it.overshoot), static_cast<double>(it.normalisedOvershoot),
            static_cast<double>(motion_.acceleration * motion_.acceleration));
    };
    if (!it.calculates) return print("d: ");

    if (target != it.target) {
        // Taken as doubles, the difference of two far targets can't overflow; it is capped when it
        // becomes an integer again.
        it.step = arch::saturate<std::int32_t>(static_cast<double>(target) - it.target);
        it.target = target;
        it.z = it.zG = {};
        it.peak = height;
        it.min = it.max = it.overshoot = it.normalisedOvershoot = it.estimate = 0;
        it.isOvershootOver = it.isSteady = false;
        it.samples = 0;
    }
    it.z.Push(height);
    it.zG.Push(drawn);
    if (it.samples >= ranges) {
        it.min = it.samples == ranges ? height : std::min(it.min, height);
        it.max = it.samples == ranges ? height : std::max(it.max, height);
    }
    if (it.samples >= settles && !it.isOvershootOver) {
        const bool up = it.step > 0;
        it.peak = up ? std::max(it.peak, height) : std::min(it.peak, height);
        // isSteady can first turn true at sample 25, after this block, so the overshoot gets its
        // value between samples 26 and 32.
        if (it.isSteady) it.overshoot = up ? it.peak - it.z.Mean() : it.z.Mean() - it.peak;
        // The result is in percent of the step, whose length is in 1/256, hence 25600. An
        // overshoot of 1.5 after a step of 30, or 7680, gives 5.
        const double length = std::abs(static_cast<double>(it.step));
        it.normalisedOvershoot =
            length > longStep ? static_cast<float>(it.overshoot * 25600.0 / length) : 0;
        if (motion_.hold > 1) {
            it.isOvershootOver = true;
            SAY(apsMonitorVerbose, "ch %d OVERSHOOT DETECTION DSIABLED FOR THIS STEP\n", channel);
        } else if (it.samples >= overshoots) {
            it.isOvershootOver = true;
            SAY(apsMonitorVerbose, "ch %d OVERSHOOT DETECTION STOPPPED FOR THIS STEP\n", channel);
        }
    }
    if (it.samples >= steady) {
        it.isSteady = motion_.hold <= 1 && it.zG.Variance() < 2 && it.z.Variance() < 4;
        if (!it.isSteady)
            SAY(apsMonitorVerbose,
                "ch %d SS DSIABLED DUE TO MOTION %d &  z - RMS %d Bz - RMS: %d\n", channel,
                motion_.hold, static_cast<int>(it.z.Variance()),
                static_cast<int>(it.zG.Variance()));
    }
    const float offset = it.zG.Mean() - it.z.Mean();
    if (it.isSteady && valid >= 1) {
        SAY(apsMonitorVerbose, "ch %d SS VALID OFFSET %f GCOLValid %d\n", channel,
            static_cast<double>(offset), valid);
        it.estimate = offset;
        APSEstimateOffset(valid);
        if (!it.enabled) return; // it was too large
    } else {
        SAY(apsMonitorVerbose, "ch %d Estimate skipped: mot: %d,  valid %d, tmp %f\n", channel,
            motion_.hold, valid, static_cast<double>(offset));
    }
    ++it.samples;
    // This goes first: it clears calculates when it finishes, so a success in the last permitted
    // sample isn't reported as a timeout.
    CheckConvergence();
    CheckTimeout(valid);
    print("");
}

// Adds a fraction of the remaining gap to the offset: with a gain of 0.01, a gap of 4 moves
// applied by 0.04. The first phase takes readings with a valid of 1 or more, the second just those
// with 1, later ones none.
void CLensCtrlApsDrv::APSEstimateOffset(int valid) {
    Monitor& it = monitor_;
    if (it.estimate == 0 || !(it.phase == 0 || (it.phase == 1 && valid == 1))) return;
    ++it.corrections;
    it.applied += it.estimate * it.gain;
    pAF->ApsSetZOffsetEst(-it.applied);
    pAF->apsControl.useOffsetEstimate = it.corrects;
    if (it.corrects) {
        float offset = 0;
        pAF->ApsGetZOffsetEst(&offset, nullptr, nullptr);
        if (std::abs(offset) > it.limit) OffsetFailed();
    }
    // This keeps the farthest excursion of the round, so an offset that swings out and comes back
    // doesn't pass as settled.
    it.drift = std::max(it.drift, std::abs(it.reference - it.applied));
    SAY(apsMonitorVerbose, "ch %d SM2: Offset applied %f #########\n", channel,
        static_cast<double>(-it.applied));
}

/// Coarsely first, then finely.
void CLensCtrlApsDrv::CheckConvergence() {
    // A round is 200 corrections. The offset must stray by less than 5 in a round to end the first
    // phase, and by less than 2 to end the second. While there is motion, the round isn't judged
    // and grows longer.
    constexpr unsigned enough = 200;
    Monitor& it = monitor_;
    if (it.corrections < enough || motion_.hold != 0) return;
    if (it.phase > 0) it.gain = 0.01f;
    if (it.drift < (it.phase == 0 ? 5.0f : 2.0f)) {
        SAY(apsMonitorVerbose, "ch %d STOPPED STOPPED (TIME %d) %d\n", channel, it.validSamples,
            it.phase);
        if (it.phase++ > 0) {
            it.calculates = it.corrects = it.enabled = false;
            apsInnerLoopOpened = false;
            apsStatusFlags = 0;
            apsStartupCalDone = true;
            ApsStartupCalStatsSet();
        }
    }
    it.corrections = 0;
    it.drift = 0;
    it.reference = it.applied;
}

// Samples whose valid isn't 1 don't use up the time. Clearing calculates makes the report come
// once, while enabled stays on, so the monitor goes on printing. A timeout of 0 ends the
// calibration at its first sample.
void CLensCtrlApsDrv::CheckTimeout(int valid) {
    Monitor& it = monitor_;
    if (it.validSamples < it.timeout) it.validSamples += valid == 1;
    if (it.validSamples < it.timeout || !it.calculates) return;
    it.calculates = it.corrects = false;
    if (it.phase > 0) {
        apsStatusFlags |= fineTimeout;
    } else {
        float offset = 0;
        pAF->ApsGetZOffsetEst(&offset, nullptr, nullptr);
        SAY(apsMonitorVerbose, "ch %d OFFSETTIMEOUT (wrt MI) %f\n", channel,
            static_cast<double>(offset));
        apsStatusFlags |= calibrationTimeout | (motion_.hold >= 3 ? timeoutInMotion : 0u);
    }
    ApsStartupCalStatsSet();
}

#undef SAY
