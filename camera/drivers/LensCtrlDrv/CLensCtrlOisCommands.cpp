// What hosts set and ask, and the stops.

#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlOisDrv.h"
#include "camera/records/host/sections.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <utility>

// --- stops ---------------------------------------------------------------------------------------

OisStops OisStops::Within(int farthest) const {
    // Each side is narrowed by itself: with stops of 30000 and -20000, a farthest of 25600 leaves
    // 25600 and -20000.
    return {std::min(xMax, farthest), std::max(xMin, -farthest), std::min(yMax, farthest),
            std::max(yMin, -farthest)};
}

// A margin above half the span makes the upper and lower stops cross, and Limited then settles on
// the lower one. With 100 and -100, a margin of 30 gives 70 and -70.
OisStops OisStops::Inside(int margin) const {
    return {xMax - margin, xMin + margin, yMax - margin, yMin + margin};
}

/// A module's stops may contradict each other; then the lower ones hold.
sLCOISPosition OisStops::Limited(sLCOISPosition it) const {
    // Taking min before max is what lets the lower stop win: with xMax -10 and xMin 10, an x of 0
    // becomes -10 and then 10. std::clamp would be undefined for such crossed bounds.
    return {std::max(std::min(it.x, xMax), xMin), std::max(std::min(it.y, yMax), yMin)};
}

// Starts from defaults, lets the device overwrite them, bounds the result to 256000 either way and
// then takes off the electrostatic buffer. Without a device the defaults of 25600 either way are
// the answer.
OisStops CLensCtrlOisDrv::HardStops(bool video) const {
    constexpr int usual = 25600, farthest = 1000 << 8;
    OisStops it = {usual, -usual, usual, -usual};
    if (pOis == nullptr) return it;
    pOis->OisHardStopLimitsGet(&it.xMax, &it.xMin, &it.yMax, &it.yMin, video);
    const auto sane = [=](int place) { return std::clamp(place, -farthest, farthest); };
    it = {sane(it.xMax), sane(it.xMin), sane(it.yMax), sane(it.yMin)};
    if (!dynamicElectrostaticBuffer) return it;
    const auto& [xPositive, xNegative, yPositive, yNegative] = oisDynamicEsBuffer;
    // The buffers are distances inwards from both ends: with 512 at each, 25600 and -25600 become
    // 25088 and -25088.
    return {it.xMax - xPositive, it.xMin + xNegative, it.yMax - yPositive, it.yMin + yNegative};
}

OisStops CLensCtrlOisDrv::OisHardStopPosGet(bool limited) const {
    constexpr int middle = 25600;
    // LC_OIS_MODE_VIDEO alone asks for the video stops; LC_OIS_MODE_VIDEO_LIMITED gets the same
    // ones as the still modes.
    const OisStops stops = HardStops(oisMode == LC_OIS_MODE_VIDEO);
    return limited ? stops.Within(middle) : stops;
}

bool CLensCtrlOisDrv::KeepsToTheMiddle() const {
    switch (oisMode) {
    case LC_OIS_MODE_STILL:
    case LC_OIS_MODE_GRAVITY:
    case LC_OIS_MODE_DEGRADED:
        return true;
    case LC_OIS_MODE_REST:
        return !oisManualTarget;
    default:
        return false;
    }
}

// In these modes EndTemporaryMode leaves oisTarget alone instead of restoring the saved one.
bool CLensCtrlOisDrv::IsSteeredByMotion() const {
    return oisMode == LC_OIS_MODE_STILL || oisMode == LC_OIS_MODE_DEGRADED ||
           oisMode == LC_OIS_MODE_VIDEO || oisMode == LC_OIS_MODE_VIDEO_LIMITED;
}

int CLensCtrlOisDrv::OisEndstopGet(sLCOisEndstop& stops) {
    if (pOis == nullptr) return missing;
    const OisStops it = HardStops(false);
    stops = {it.xMax, it.xMin, it.yMax, it.yMin};
    return 0;
}

// --- places and codes ----------------------------------------------------------------------------

int CLensCtrlOisDrv::OisPositionSet(std::int32_t x, std::int32_t y) {
    if (pOis == nullptr) return missing;
    Trace("OisPositionSet");
    pOisModel->ResetEsDetection();
    // No loop runs in direct mode to follow oisTarget, so the move is ordered at once; elsewhere
    // the call just stores targets.
    if (oisMode == LC_OIS_MODE_DIRECT) {
        int appliedX, appliedY;
        pOis->OisMoveToPosition(x, y, &appliedX, &appliedY);
    }
    oisManualTarget = true;
    // The place is kept as asked, before limiting, so that OisModeSet can limit it afresh when the
    // host chooses rest later.
    hostPlace_ = oisHostTarget = {x, y};
    const bool limited = oisMode == LC_OIS_MODE_STILL || oisMode == LC_OIS_MODE_DEGRADED;
    oisTarget = OisHardStopPosGet(limited).Limited(oisHostTarget);
    // EndTemporaryMode restores from beforeSwitch_, so a place set during a still would be lost if
    // it went into oisTarget alone.
    if (oisModeSwitchRequested) // it goes there once the still is over
        beforeSwitch_.target = HardStops(false).Limited(oisHostTarget),
        beforeSwitch_.isManual = true;
    internalMeta.lensOisStatus |= oisWasCommanded;
    return 0;
}

int CLensCtrlOisDrv::OisPositionGet(sLCOisPosition& position) {
    if (pOis == nullptr) return missing;
    position = {oisPosition.x,
                oisPosition.y,
                {static_cast<std::uint16_t>(oisHall1), static_cast<std::uint16_t>(oisHall2)}};
    internalMeta.lensOisStatus |= oisWasCommanded;
    return 0;
}

int CLensCtrlOisDrv::OisActuatorSet(std::int16_t x, std::int16_t y) {
    if (pOis == nullptr) return missing;
    Trace("OisActuatorSet");
    // exchange yields the mode being left. Coming from off, the bias must be up before the raw
    // codes are written.
    if (std::exchange(oisMode, LC_OIS_MODE_DIRECT) == LC_OIS_MODE_OFF) pOis->SetOISBias(true);
    ForgetStills();
    pOisModel->ResetEsDetection();
    pOis->OisSetRawActuatorValue(x, y);
    internalMeta.lensOisStatus |= oisWasCommanded;
    return 0;
}

int CLensCtrlOisDrv::OisActuatorGet(sLCOisActuator& codes) {
    if (pOis == nullptr) {
        CLogger::Print("%s: Error, OIS Missing\n", __func__);
        return missing;
    }
    pOis->OisGetRawActuatorValue(&codes.a, &codes.b);
    return 0;
}

int CLensCtrlOisDrv::OisActivePreviewLimitSet(std::int32_t limit) {
    if (pOis == nullptr) return missing;
    oisStrokeLimit = std::max(limit, 0);
    return 0;
}

// --- switches ------------------------------------------------------------------------------------

int CLensCtrlOisDrv::OisBoostModeSet(eLCOpticalImageStabilizationBoostMode mode) {
    if (pOis == nullptr) return missing;
    // The chip hears of a change between zero and nonzero only; going from one nonzero mode to
    // another just updates oisBoostMode.
    if ((std::exchange(oisBoostMode, mode) != 0) != (mode != 0))
        pOis->GaldrinBoostEnable(mode != 0);
    return 0;
}

int CLensCtrlOisDrv::OisBoostModeGet(eLCOpticalImageStabilizationBoostMode& mode) const {
    mode = oisBoostMode;
    return pOis != nullptr ? 0 : missing;
}

int CLensCtrlOisDrv::OisAfeBiasOn(bool on) {
    if (pOis == nullptr) return missing;
    pOis->SetOISBias(on);
    return 0;
}

int CLensCtrlOisDrv::OisTemperatureGet(std::uint16_t& celsius) {
    return pOis != nullptr ? pOis->OisTemperatureGet(&celsius) : missing;
}

void CLensCtrlOisDrv::OisVerboseFlag(bool on) {
    oisVerbose = on;
    if (!on || pOis == nullptr) return;
    pOisModel->Info();
    pOis->Info();
}

void CLensCtrlOisDrv::OisSetFFWOverride(bool on) {
    if (pOisModel != nullptr) pOisModel->SetUseFFWOverride(on);
}

// Input and output disturbance exclude each other: setting either one clears the other.
void CLensCtrlOisDrv::OisOutputDisturbanceSet(std::int32_t x, std::int32_t y) {
    oisOutputDisturbance = {x, y};
    oisInputDisturbance = {};
}

void CLensCtrlOisDrv::OisInputDisturbanceSet(std::int32_t x, std::int32_t y) {
    oisInputDisturbance = {x, y};
    oisOutputDisturbance = {};
}

sLCOISPosition CLensCtrlOisDrv::GetLensPosition() {
    if (pOis == nullptr) return {};
    sLCOISPosition position = {};
    const bool runs = isOisStarted_; // then its loops go on
    // A stopped device is reset and started just for this reading, and reset again afterwards. If
    // the first reset fails, the caller gets zeros, which look like a centred lens.
    if (!runs && pOis->Reset() != 0) return {};
    pOis->SetOISBias(true);
    if (!runs) pOis->Start();
    pellum::port::sleep(5);
    pOis->OisGetPosition(&position.x, &position.y, true);
    // This overwrites the result of the read above, which has to come first because this call
    // returns the last position.
    pOis->OisGetLastPositionWoFudge(&position.x, &position.y);
    if (!runs) pOis->Reset();
    // The bias goes off again unless a capture is running in a mode other than off.
    pOis->SetOISBias(runs && oisMode != LC_OIS_MODE_OFF);
    return position;
}
