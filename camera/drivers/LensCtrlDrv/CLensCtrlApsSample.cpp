// One sample of the focus's loop.

#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"
#include "camera/records/motion.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// 2π · 1 Hz / 1000 Hz. Each sample takes over about 0.63 % of what is left, so a step needs some
// 160 samples to get two thirds of the way. Called at another rate, the same number means another
// corner frequency.
constexpr float one_hertz = 0.0062831854f; ///< of a low pass, at a thousand samples a second

float length(const _sVector3d& it) { return std::sqrt(it.x * it.x + it.y * it.y + it.z * it.z); }
float um(std::int32_t height) { return static_cast<float>(height) / 256; }
float q16(std::int32_t value) { return static_cast<float>(value) / 65536; }
/// Whatever a module's memory has made of them.
int sum(int a, int b) { return arch::saturate<int>(static_cast<double>(a) + b); }
// A double holds the difference of two ints exactly, so nothing overflows before saturate() brings
// the result back into an int's range.
int difference(int a, int b) { return arch::saturate<int>(static_cast<double>(a) - b); }

} // namespace

void FrameTally::Add(float value) {
    // The first value sets both bounds. Starting from the fields' 0 would leave the minimum of a
    // purely positive signal at 0.
    min = count == 0 ? value : std::min(min, value);
    max = count == 0 ? value : std::max(max, value);
    sum += value;
    squares += static_cast<double>(value) * value;
    ++count;
}

float FrameTally::Mean() const { return count != 0 ? static_cast<float>(sum / count) : 0.0f; }

float FrameTally::Deviation() const {
    if (count == 0) return 0;
    const double mean = sum / count;
    // The mean of the squares less the square of the mean, divided by the count and not by one
    // less: 1 and 3 give 10 / 2 - 2 * 2 = 1. For a nearly constant signal rounding can take this
    // slightly below 0, and the root would be NaN without the max.
    return static_cast<float>(std::sqrt(std::max(squares / count - mean * mean, 0.0)));
}

// The latest acceleration, the rotation and the hold carry over, since they describe the device
// and not the frame. Only the frame's maximum starts anew.
void CLensCtrlApsDrv::ApsFrameStart() {
    frame = {};
    motion_.accelerationMax = 0;
    apsSampleCount = 0;
}

// --- what is around the lens ---------------------------------------------------------------------

/// Until the image sensor tells one, a chip's thermometer does; most have none, and say 0.
void CLensCtrlApsDrv::FollowTemperature() {
    temperature = std::max(temperature, 1.0f);
    const float measured = sensorTemperatureValid ? 0 : pAF->GetLensTemperture();
    if (measured != 0) temperature = measured;
    // The first temperature is taken whole. From -200, a reading of 25 °C would move the filter by
    // only 1.4 °C in its first sample.
    if (temperatureFiltered < -100) temperatureFiltered = temperature;
    temperatureFiltered += (temperature - temperatureFiltered) * one_hertz;
    pAF->TemperatureSet(temperatureFiltered);
}

void CLensCtrlApsDrv::ApsMotionDataProcess(const sMotionDataMeta* motion) {
    constexpr float shake = 0.15f;
    constexpr unsigned calm_samples = 20;
    const float acceleration = length(motion->acceleration);
    // Without a valid acceleration the former values stay and the hold doesn't count down.
    // Gravity, below, is taken either way.
    if ((motion->accelerationFlag & 1) != 0 && acceleration > 0) {
        motion_.acceleration = acceleration;
        motion_.accelerationMax = std::max(motion_.accelerationMax, acceleration);
        motion_.rotation = length(motion->rotation);
        frame.acceleration.Add(acceleration);
        frame.rotation.Add(motion_.rotation);
        // At rest the length is 1 g. Comparing its square saves nothing in meaning but shifts the
        // bounds: up to about 0.92 g and from about 1.07 g on it counts as a shake, and 20 valid
        // calm samples must follow before the hold is 0 again.
        if (std::abs(acceleration * acceleration - 1) > shake)
            motion_.hold = calm_samples;
        else if (motion_.hold > 0)
            --motion_.hold;
    }
    motion_.gravity = motion->gravity.z;
    frame.gravity[0] += motion->gravity.x;
    frame.gravity[1] += motion->gravity.y;
    frame.gravity[2] += motion->gravity.z;
    if (pApsModel != nullptr) pApsModel->SetGravity(motion_.gravity);
}

// --- the sample ----------------------------------------------------------------------------------

int CLensCtrlApsDrv::I2CEventApsOnly() {
    apsReadState = ReadState::handled;
    const std::uint64_t timeCode = IspTimeCodeGet();
    // Taken before the script runs and handed on to RunAps(), so the sample's steps go by one mode
    // even if the script asks for another.
    const eLCAbsolutePositionSystemMode mode = RunMode();
    if (afTestScriptRunning) RunAFTestScript();

    FollowTemperature();

    std::int16_t west = 0, east = 0;
    int status = 0;
    // Fetched before the mode is looked at, as the temperature is followed: both happen even in
    // modes that need no sample.
    if (HasAps()) pAF->ApsGetRawSensorMeasurement(&west, &east, &status, false);
    if (!IsSampled(mode) || !HasApsOrGcol()) return 0;

    const CLensService* const lenses = CLensService::instance;
    float x = 0, y = 0;
    sApsPositionSample neighbour = {};
    if (lenses != nullptr) {
        const auto is_fresh = [&](std::uint64_t time) {
            // The age is unsigned: a time ahead of timeCode wraps round to a huge one and counts
            // as old, just as a time of 0 does once the clock has passed 30 ms.
            return timeCode - time < 30 * ISP_TIME_CODES_PER_MS;
        };
        std::uint64_t seen = 0;
        lenses->GetLatestXY(0, &x, &y, &seen);
        if (lenses->GetLatestApsPos(0, &neighbour) == 0 && is_fresh(neighbour.ispTimeStamp)) {
            pAF->ApsOisInterOffsetSet(neighbour.oisInteraction);
        } else {
            neighbour = {};                 // its focus is off,
            if (!is_fresh(seen)) x = y = 0; // and its stabiliser, which may run alone
        }
    }
    // Called even without a fresh neighbour. Its codes are then 0 and replace those of the last
    // sample.
    pAF->APSSetB1B2(neighbour.oisDrive1, neighbour.oisDrive2);
    // From µm to 8 fraction bits: 1.5 becomes 384. Nothing is published on this path, hence the
    // null and the two zero codes.
    RunAps(mode, arch::saturate<int>(x * 256), arch::saturate<int>(y * 256), neighbour.current,
           west, east, timeCode, nullptr, 0, 0);
    return 0;
}

void CLensCtrlApsDrv::RunAps(eLCAbsolutePositionSystemMode mode, int oisX, int oisY,
                             float crossAfCurrent, std::int16_t west, std::int16_t east,
                             std::uint64_t timeCode, CLensService* publishTo,
                             std::int16_t oisDrive1, std::int16_t oisDrive2) {
    if (!HasApsOrGcol()) return;
    // Drops exactly one measurement, since the exchange clears the flag. A dropped one isn't
    // tallied, logged or counted, and the coil keeps what it has.
    if (std::exchange(isHeightOutdated_, false)) return; // the next comes in a millisecond
    if (pApsModel != nullptr) pApsModel->SetTemperature(temperatureFiltered);

    int position = 0;
    pAF->APSDeltaGetPosition(&position, oisX, oisY, crossAfCurrent, false, false);
    pAF->APSGetRawActuatorValue(&apsDriveCurrent);
    apsRawEast = east;
    apsRawWest = west;
    apsOLPosition = static_cast<std::int32_t>(pAF->ApsLastTargetGet());
    apsEndStopFeedback = static_cast<std::int32_t>(pAF->ApsLastZGet());
    // The disturbance shifts the loop's feedback and the reported position alike, while the
    // unfiltered height stays as measured. The limited target begins as the plain one, so that
    // modes which limit nothing still log something sensible.
    Sample it = {.feedback =
                     sum(static_cast<int>(pAF->APSGetLastZFeedbackValue()), apsOutputDisturbance),
                 .unfiltered = static_cast<int>(pAF->ApsLastScaledGet()),
                 .validity = pAF->ApsLastDirectionGet(),
                 .limitedTarget = apsTarget};
    apsPosition = position = sum(position, apsOutputDisturbance);
    const bool isOpen = mode == LC_APS_MODE_GCOL || mode == LC_APS_MODE_VELOCITY;
    // In the open loops the optics are worked out from the place the open loop reckons with, not
    // from the measured one. Tally() makes the same choice.
    apsFocusPosition = pAF->APSGetOpticalFocusPosition(isOpen ? apsOLPosition : position);
    apsObjectDistance = pAF->APSGetObjectDistance(apsFocusPosition);

    if (publishTo != nullptr) {
        const sApsPositionSample sample = {
            pAF->GetAFCurrent(position), oisDrive1, oisDrive2,
            pAF->ApsOisInterOffsetGet(), timeCode,  q16(pAF->ApsGetEFL()),
            q16(apsFocusPosition)};
        publishTo->AddApsPos(channel, &sample);
    }
    // Before the target and the drive can change, so the frame's error compares this height with
    // the target that was in force until now.
    Tally(mode, position, it);
    if (mode == LC_APS_MODE_DISTANCE) AimAtDistance();

    // Must come before the calibrations and the move, which build on the reference and the drive
    // base that it sets.
    if (std::exchange(isTakenOver_, false)) TakeOver(mode, it.feedback);
    // Remembered because Calibrate() may end a calibration within this sample. Move() then runs at
    // once, and the closed loop has to start afresh instead of going on from values that predate
    // the calibration.
    const bool wasCalibrating = IsCalibrating();
    Calibrate(mode);
    if (!IsCalibrating()) Move(mode, it, wasCalibrating);
    // A slow average of what the feedback has beyond the drive, for the undamped modes and the
    // open loop. It is reckoned in float, so that extreme heights can't overflow on the way.
    if (IsUndamped(mode) ? mode != LC_APS_MODE_IDLE : mode == LC_APS_MODE_GCOL)
        apsTrackingErrorFiltered = arch::saturate<std::int32_t>(
            static_cast<float>(apsTrackingErrorFiltered) +
            (static_cast<float>(it.feedback) - static_cast<float>(it.drive) -
             static_cast<float>(apsTrackingErrorFiltered)) *
                one_hertz);
    if (apsVerbose) PrintSample(mode, it, timeCode);
    // After the move, so that the others learn of the place that belongs to the code as it is now.
    if (CLensService::instance != nullptr)
        CLensService::instance->SetLogicalOLPosFromDAC(channel,
                                                       pAF->GetLogicalOLPosFromCurrentDAC());
    Log(mode, it, timeCode);
    ++apsSampleCount;
}

// Whether a calibration runs is decided anew at each sample from its request. If the mode leaves
// the closed loop, it pauses with the request intact: the saturation check goes on later, the end
// stop's search begins again.
void CLensCtrlApsDrv::Calibrate(eLCAbsolutePositionSystemMode mode) {
    const bool isClosed = mode == LC_APS_MODE_CLOSED_LOOP || mode == LC_APS_MODE_DISTANCE ||
                          InnerLoopState() == INNER_LOOP_CLOSED;
    saturation_.running = isClosed && saturation_.requested;
    if (saturation_.running) ApsSaturationCheck();
    if (isClosed && endStop_.requested && !endStop_.running) { // from the start, if it was stopped
        endStop_.sample = endStop_.begun = 0;
        endStop_.isNear = false;
        endStop_.bestVariance = 1000;
    }
    endStop_.running = isClosed && endStop_.requested;
    if (endStop_.running)
        ApsEndStopCalibration();
    else if (isDamped_ && IsClosed(RunMode())) // the check above may have opened it
        RingingControl(false);                 // the host has called the search off
}

void CLensCtrlApsDrv::Move(eLCAbsolutePositionSystemMode mode, Sample& it, bool wasCalibrating) {
    switch (mode) {
    case LC_APS_MODE_GCOL:
        // Without the model the target goes to the coil as it is. With it, Step() replaces this
        // value; apsOLModelEnable may therefore be set only where there is a model.
        it.out = apsTargetOL;
        if (apsOLModelEnable) pApsModel->Step(apsTargetOL, it.feedback, &it.out, nullptr);
        pAF->APSMoveToPositionOL(it.out, &it.drive);
        apsDriveError = 0;
        apsDriveBase = it.drive;
        ApsUpdateStabilityMonitor(apsTargetOL, apsOLPosition, it.unfiltered, it.validity);
        break;
    case LC_APS_MODE_VELOCITY:
        pAF->APSMoveToPositionVelOL(apsTargetOL, &it.drive);
        apsDriveError = difference(apsTargetOL, it.drive);
        break;
    case LC_APS_MODE_HELD:
        pAF->APSMaintainDACVelOL();
        break;
    case LC_APS_MODE_CLOSED_LOOP:
    case LC_APS_MODE_DISTANCE:
        ClosedLoopStep(it, wasCalibrating);
        break;
    default: // the host has chosen a code
        // Target and place are the same here, since a code chosen by the host implies no height to
        // be reached. The monitor thus sees no error of the open loop.
        ApsUpdateStabilityMonitor(apsOLPosition, apsOLPosition, it.unfiltered, it.validity);
        // Once the coil has it, the chip may move it: gravity has limits, and the host may hold it.
        isCodeDue_ &= apsDriveCurrent != apsRawActuatorValue;
        // Sent at each sample until the chip reports the same code. If 300 is wanted and 280 is
        // read, 300 goes out; once 300 is read the flag falls, and the &= keeps it down even if
        // 290 is read later, until something sets it again.
        if (isCodeDue_) pAF->ApsSetRawActuatorValue(apsRawActuatorValue);
    }
}

/// Whoever has moved the lens before: the loop goes on from where that is.
void CLensCtrlApsDrv::TakeOver(eLCAbsolutePositionSystemMode mode, std::int32_t height) {
    isCodeDue_ = true;
    // Ahead of the check for a model, because a lens with only the open loop has none and still
    // needs this restart.
    pAF->VelOLRestart();
    if (pApsModel == nullptr) return;
    pApsModel->ResetController();
    // The open loop goes on from its own reckoning, the others from the measured height. While the
    // chip's loop settles nothing is begun, as that would set the settle count that
    // ClosedLoopStep() is waiting for back to 2.
    if (mode == LC_APS_MODE_GCOL)
        pApsModel->InitController(static_cast<float>(apsOLPosition));
    else if (InnerLoopState() != INNER_LOOP_SETTLING)
        BeginFrom(height);
}

/// The loop counts from there, and drives the lens for two samples as if it looked up.
void CLensCtrlApsDrv::BeginFrom(std::int32_t height) {
    apsILTarget = apsILReference = height;
    apsILSettleCount = 2;
    // The drive is counted from the neutral place: at a height of 100 µm with a neutral value of
    // 80 µm the base is 20 µm, or 5120. The controller's output is added to that, so the lens
    // needn't jump at the start.
    apsDriveBase = difference(height, static_cast<int>(pAF->ApsGetNeutralPositionValue(true)));
    apsDriveError = 0;
}

void CLensCtrlApsDrv::ClosedLoopStep(Sample& it, bool wasCalibrating) {
    constexpr int off_the_stop = 10 << 8;
    // The first sample after either calibration sends no drive of its own. The new reference lies
    // 10 µm from the feedback, on the side given by the module's direction: 25600 becomes 28160
    // upward, or 23040 otherwise.
    if (wasCalibrating) {
        pApsModel->ResetController(); // what it had added to the drive is in the new one
        BeginFrom(sum(it.feedback, endStop_.Direction() * off_the_stop));
        ApsInnerLoopCheckSettle(true);
        return;
    }
    // Nothing here lowers the count in this state, so the loop waits until it is 0 from elsewhere.
    // Then the present height becomes the reference and a drive of 0 is sent, with a base of 0 to
    // match. BeginFrom() has set the count to 2 again, which keeps the next sample from repeating
    // this.
    if (InnerLoopState() == INNER_LOOP_SETTLING) {
        if (apsILSettleCount != 0) return;
        BeginFrom(it.feedback);
        apsDriveBase = 0;
        pAF->APSMoveToPosition(0, &it.drive);
        return;
    }

    pAF->APSEndStopClampCompute(apsTarget, it.feedback, &it.limitedTarget);
    pApsModel->StepPARVO(apsOLPosition);
    const bool holds = apsILSettleCount > 0;
    // The controller works relative to the reference. With a reference of 25600, a feedback of
    // 26880, a limited target of 30720 and a drive error of 256, it gets 1280 as measured and 5120
    // - 256 = 4864 as wanted.
    const int measured = difference(it.feedback, apsILReference);
    int wanted = measured;
    if (!holds)
        // What the coil couldn't do must not be integrated.
        wanted = difference(difference(it.limitedTarget, apsILReference),
                            apsFeedForwardEnable ? 0 : apsDriveError);
    int ahead = 0;
    // Stepped even while holding, with wanted equal to measured, so the controller sees no error
    // but its state keeps up with the lens. The output is discarded below, which leaves the base
    // alone to drive.
    pApsModel->Step(wanted, measured, &it.out, &ahead);
    it.out = holds ? 0 : sum(it.out, apsInputDisturbance);
    if (holds) ahead = 0;
    // With feed-forward the coil gets the output and, separately, the height to aim for. Otherwise
    // the base carries the lens's place. Either way the drive error is what was asked less what
    // was given: 6000 asked and 5000 given leave 1000.
    if (apsFeedForwardEnable) {
        pAF->APSMoveToPosition(it.out, &it.drive, sum(apsILReference, ahead));
        apsDriveError = difference(it.out, it.drive);
    } else {
        const int drive = sum(apsDriveBase, it.out);
        pAF->APSMoveToPosition(drive, &it.drive);
        apsDriveError = difference(drive, it.drive);
    }
    // Lowered only after the drive, so a count of 2 gives two full samples of holding.
    if (holds) --apsILSettleCount;
    ApsUpdateStabilityMonitor(it.limitedTarget, apsOLPosition, it.unfiltered, it.validity);
}

// --- what the host is told -----------------------------------------------------------------------

void CLensCtrlApsDrv::Tally(eLCAbsolutePositionSystemMode mode, int position, const Sample& it) {
    const bool isOpen = mode == LC_APS_MODE_GCOL || mode == LC_APS_MODE_VELOCITY;
    const float place = um(isOpen ? apsOLPosition : position);
    frame.position.Add(place);
    frame.error.Add(um(apsTarget) - place);
    frame.measured.Add(um(position));
    frame.west.Add(apsRawWest);
    frame.east.Add(apsRawEast);
    // The magnitude, or currents in opposite directions would cancel out in the mean.
    frame.current.Add(std::abs(pAF->GetAFCurrent(position)));
    frame.unfiltered.Add(um(it.unfiltered));
    frame.openLoop.Add(um(apsOLPosition));
    frame.distance.Add(um(apsObjectDistance));
    frame.focalLength.Add(q16(pAF->ApsGetEFL()));
    frame.focusPosition.Add(q16(apsFocusPosition));
    frame.temperature.Add(temperatureFiltered);
    frame.distortion.Add(static_cast<float>(pAF->ApsGetDDF()));
    // The latest sample decides for the whole frame if the mode changes within it.
    frame.isClosedLoop = !isOpen;
}

void CLensCtrlApsDrv::PrintSample(eLCAbsolutePositionSystemMode mode, const Sample& it,
                                  std::uint64_t timeCode) {
    const double seconds = static_cast<double>(timeCode) / (1000.0 * ISP_TIME_CODES_PER_MS);
    const auto height = [](int value) { return value / 256.0; };
    // The same modes for which RunAps() keeps the tracking error: only there are the output and
    // the drive worth printing.
    if (IsUndamped(mode) ? mode != LC_APS_MODE_IDLE : mode == LC_APS_MODE_GCOL)
        CLogger::Print("CH = %u: APS:%4.4f, aps_w:%4d aps_e:%4d temp:%5.5f Est:%5.5f Targ:%f "
                       "OutC:%f Delta:%5.5f Drive:%5.5f Delta:%d\n",
                       channel, seconds, apsRawWest, apsRawEast,
                       static_cast<double>(temperatureFiltered), height(apsPosition),
                       height(apsTarget), height(it.out), height(apsDriveError), height(it.drive),
                       1);
    else
        CLogger::Print("CH = %u: APS t:%8.8f, aps_w:%4d aps_e:%4d temp: %5.5f Estimate:%5.5f "
                       "oFocusPos:%6f fDist:%6f Delta:%d\n",
                       channel, seconds, apsRawWest, apsRawEast,
                       static_cast<double>(temperatureFiltered), height(apsPosition),
                       apsFocusPosition / 65536.0, height(apsObjectDistance), 1);
}

// While a test script runs, the fields for the drive and the unfiltered height carry the two
// disturbances instead. Whoever reads the log has to know which it was.
void CLensCtrlApsDrv::Log(eLCAbsolutePositionSystemMode mode, const Sample& it,
                          std::uint64_t timeCode) {
    sApsLogEntry* const entry =
        pApsMetaLog != nullptr && apsMetaEnable ? NextEntry(*pApsMetaLog) : nullptr;
    sApsReducedLogEntry* const brief = pApsReducedMetaLog != nullptr && apsReducedMetaEnable
                                           ? NextEntry(*pApsReducedMetaLog)
                                           : nullptr;
    // Leaves before the chip's data are gathered when neither log has room or is wanted.
    if (entry == nullptr && brief == nullptr) return;

    CAutoFocusApsMetaDataSample device = {};
    pAF->APSInternalDataGet(&device);
    if (brief != nullptr) *brief = {sWordPair::of(timeCode), device.words[3]};
    if (entry == nullptr) return;
    // 8 fraction bits in 16 bits: 25.5 °C becomes 6528, and the range ends just short of 128 °C.
    const auto degrees = [](float celsius) { return arch::saturate<std::int16_t>(celsius * 256); };
    *entry = {.timeCode = sWordPair::of(timeCode),
              .target = mode == LC_APS_MODE_GCOL ? apsTargetOL : apsTarget,
              .position = apsPosition,
              .west = apsRawWest,
              .east = apsRawEast,
              .temperature = degrees(temperatureFiltered),
              .lensTemperature = degrees(pAF->GetLensTemperture()),
              .device0 = {device.words[0], device.words[1]},
              .out = it.out,
              .drive = afTestScriptRunning ? apsInputDisturbance : it.drive,
              .current = apsDriveCurrent,
              .reserved = 0,
              .device2 = {},
              .device12 = {device.words[12], device.words[13]},
              .limitedTarget = it.limitedTarget,
              .unfiltered = afTestScriptRunning ? apsOutputDisturbance : it.unfiltered,
              .device11 = device.words[11]};
    // The record's own array sets how many words are copied, starting with the third. Changing its
    // size changes what is read from the device's words, which must be long enough for it.
    std::copy_n(device.words + 2, std::size(entry->device2), entry->device2);
}
