// What hosts set and ask.

#include "arch/saturate.h"
#include "camera/common/services/CLensService.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"
#include "camera/wire/properties.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

// Turns a host's requests into targets, codes, modes and calibration settings, and hands back what
// was measured. Heights, distances and gains come in 1/256. ApsPositionSet, ApsDistanceSet and
// ApsActuatorSet store what the lens should do without sending a move themselves, while
// recalibrations go straight to the focus device. Many calls return -1 where the module lacks what
// they need. Settings for the start's calibrations must be written after their mode is chosen, as
// that choice resets them.
constexpr int no_aps = -1;

/// A host's recalibration has one such block for each rear module.
struct RecalibrationBlock {
    // The first block follows 4 bytes, and the second begins right after it, at 29, so the two
    // need 54 bytes.
    static constexpr std::size_t size = 25, first = 4, second = first + size;
    const std::uint8_t* bytes;

    // The high byte comes first: 0x01 0x80 gives 384, and 0xFF 0x00 gives -256 through Signed.
    std::uint16_t Big(unsigned at) const {
        return static_cast<std::uint16_t>(bytes[at] << 8 | bytes[at + 1]);
    }
    std::int16_t Signed(unsigned at) const { return static_cast<std::int16_t>(Big(at)); }
    // Here the low byte comes first, unlike in the fields of two bytes. The last byte is made
    // unsigned before its shift, as 0x80 and above would reach the sign bit of an int.
    std::int32_t Little(unsigned at) const {
        return static_cast<std::int32_t>(bytes[at] | bytes[at + 1] << 8 | bytes[at + 2] << 16 |
                                         std::uint32_t{bytes[at + 3]} << 24);
    }
};

template <std::size_t N>
constexpr bool is_one_of(int value, const int (&values)[N]) {
    return std::ranges::find(values, value) != std::end(values);
}

} // namespace

// --- where the lens should be, and where it is ---------------------------------------------------

int CLensCtrlApsDrv::ApsPositionSet(std::int32_t height) {
    Trace("ApsPositionSet");
    // A height beyond farthest is clamped, not refused, and the call still returns 0.
    apsTarget = apsTargetOL = apsILTarget = std::clamp(height, -farthest, farthest);
    // The model may want another gain at this height. ApsILGainSet ignores it if it is 0 or the
    // chip's loop isn't closed.
    if (pApsModel != nullptr)
        ApsILGainSet(arch::saturate<std::uint32_t>(
            pApsModel->ModifyControllerForTemperture(static_cast<float>(apsTarget) / 256) * 256));
    if (IsLooped(RunMode())) TellPosition();
    return 0;
}

/// Whoever asks for the lens's logical position gets that of its height.
void CLensCtrlApsDrv::TellPosition() const {
    int top = 0, bottom = 0;
    if (IsClosed(RunMode()))
        pAF->APSGetLinearEnds(&top, &bottom);
    else
        pAF->APSGetGCOLLinearEnds(&top, &bottom);
    // With ends of 0 and 51200, a target of 12800 has a share of 0.25, which is sent as 63. Equal
    // ends give no finite share, but the test below then drops it.
    const double share =
        (static_cast<double>(apsTarget) - bottom) / (static_cast<double>(top) - bottom);
    if (top > bottom)
        pAF->CurrentPositionSet(static_cast<std::uint16_t>(255 * std::clamp(share, 0.0, 1.0)));
}

void CLensCtrlApsDrv::AimAtDistance() {
    // The driver takes the reciprocal of the distance, scaled by 2 to the 24th: a target of 25600
    // is 100 and gives 167772. The least that ApsDistanceSet admits is 1, whose 16777216 still
    // fits an int.
    const double centimetres = apsObjectDistanceTarget / 256.0;
    apsTarget = apsTargetOL =
        pAF->APSGetPositionFromObjectDistance(static_cast<int>(0x1p24 / centimetres));
}

int CLensCtrlApsDrv::ApsPositionGet(sLCApsPosition& position) const {
    Trace("ApsPositionGet");
    // The status is the copy that APSDoModeSwitch made, not the live flags, so it keeps the reason
    // for the last switch, or for one that was called for but not carried out.
    position = {.position = apsPosition,
                .endStopFeedback = apsEndStopFeedback,
                .east = apsRawEast,
                .west = apsRawWest,
                .reserved = {},
                .status = statusAtSwitch_,
                .temperature = arch::saturate<std::int32_t>(temperatureFiltered * 256),
                .oisX = 0,
                .oisY = 0};
    if (pOis != nullptr) OisPlaceGet(position.oisX, position.oisY);
    return 0;
}

/// A distance of less than 1 has no height; the old one stays.
int CLensCtrlApsDrv::ApsDistanceSet(std::int32_t distance) {
    Trace("ApsDistanceSet");
    if (!HasApsOrGcol() || distance < 256) return no_aps;
    apsObjectDistanceTarget = distance;
    AimAtDistance();
    if (IsLooped(RunMode())) TellPosition();
    return 0;
}

int CLensCtrlApsDrv::ApsDistanceGet(sLCApsDistance& distance) const {
    Trace("ApsDistanceGet");
    distance = {apsObjectDistance, apsFocusPosition};
    return 0;
}

int CLensCtrlApsDrv::ApsGetEFL(std::uint32_t& focalLength) {
    Trace("ApsGetEFL");
    if (!HasApsOrGcol()) return no_aps;
    focalLength = static_cast<std::uint32_t>(pAF->ApsGetEFL());
    return 0;
}

// --- the chip ------------------------------------------------------------------------------------

int CLensCtrlApsDrv::ApsActuatorSet(std::int16_t code) {
    Trace("ApsActuatorSet");
    // The code is stored and marked as due, not sent. These three modes become LC_APS_MODE_CODE
    // directly in the service and not through ApplyMode, so nothing else here would restore the
    // damping.
    const eLCAbsolutePositionSystemMode mode = RunMode();
    if (mode == LC_APS_MODE_CODE || mode == LC_APS_MODE_CODE_TOO || mode == LC_APS_MODE_HELD)
        CLensService::instance->SetApsRunMode(channel, LC_APS_MODE_CODE);
    if (mode == LC_APS_MODE_HELD) RingingControl(true); // that mode had damped the lens by itself
    if (!HasApsOrGcol()) return no_aps;
    apsRawActuatorValue = code;
    isCodeDue_ = true;
    return 0;
}

int CLensCtrlApsDrv::ApsActuatorGet(std::int16_t& code) {
    if (!HasApsOrGcol()) {
        CLogger::Print("%s: Error, APS Missing\n", __func__);
        return no_aps;
    }
    pAF->APSGetRawActuatorValue(&code);
    return 0;
}

int CLensCtrlApsDrv::ApsAfeBiasOn(bool on) {
    Trace("ApsAfeBiasOn");
    pAF->SetAPSBias(on);
    return 0;
}

/// In either order: the driver stops at limits that are the wrong way round.
int CLensCtrlApsDrv::AFSearchLimitsSet(std::uint32_t lower, std::uint32_t upper) {
    Trace("AFSearchLimitsSet");
    if (!HasApsOrGcol()) return no_aps;
    pAF->ClosedLoopFocusSearchLimitsSet(std::max(lower, upper), std::min(lower, upper));
    return 0;
}

// --- calibrations that come later than the factory's ---------------------------------------------

int CLensCtrlApsDrv::ApsFocusOffsetOverwrite(std::int32_t offset, bool persistent) {
    Trace("ApsFocusOffsetOverwrite");
    if (!HasApsOrGcol()) return no_aps;
    pAF->SetRecalibratedOffsetValue(offset, persistent);
    return 0;
}

// The temperature comes in 1/256 of a degree, so 6400 is 25. The fourth argument is ignored. The
// driver's last argument is false here, but true for the records that ApsReCalSet takes.
int CLensCtrlApsDrv::ApsRawOffset(std::int16_t west, std::int16_t east, std::int16_t celsius,
                                  std::int16_t, std::int16_t drive, std::int32_t x,
                                  std::int32_t y) {
    Trace("ApsRawOffset");
    if (!HasAps()) return no_aps;
    pAF->SetRecalibratedApsRawOffsetValue(west, east, static_cast<float>(celsius) / 256, drive, x,
                                          y, false);
    return 0;
}

int CLensCtrlApsDrv::ApsReCalSet(const void* info, std::uint64_t size) {
    Trace("ApsReCalSet");
    using Block = RecalibrationBlock;
    // The size must cover both blocks, even where the first is the one to be read.
    if (pSensor == nullptr || info == nullptr || size < Block::second + Block::size) return -1;
    const int project = pSensor->GetProjectID();
    // Project 13 is in both lists: its version 22 reads the second block, its other versions the
    // first.
    const bool isSecond = is_one_of(project, {14, 24, 26, 36, 54}) ||
                          (project == 13 && pSensor->GetProjectVer() == 22);
    if (isSecond || is_one_of(project, {13, 23, 25, 35, 44})) {
        const Block it = {static_cast<const std::uint8_t*>(info) +
                          (isSecond ? Block::second : Block::first)};
        apsRecalRecord = {.type = it.bytes[0],
                          .west = it.Signed(5),
                          .east = it.Signed(3),
                          .drive = it.Signed(7),
                          .temperature = static_cast<float>(it.Big(9)) / 256,
                          .oisX = static_cast<float>(it.Signed(17)) / 16,
                          .oisY = static_cast<float>(it.Signed(19)) / 16,
                          .focusOffset = it.Little(13)};
    }
    // The record is parsed before this test, so it is kept even where there are no sensors to
    // apply it to.
    if (!HasAps()) return no_aps;

    const RecalibrationRecord& it = apsRecalRecord;
    const auto take_raw = [&](std::int16_t drive, int x, int y) {
        pAF->SetRecalibratedApsRawOffsetValue(it.west, it.east, it.temperature, drive, x, y, true);
    };
    // The type decides which parts of the record count: the focus offset, the sensors' readings or
    // both. A type without a case changes nothing and still returns 0.
    switch (it.type) {
    case 1:
        pAF->SetRecalibratedOffsetValue(it.focusOffset, true);
        break;
    case 3:
        take_raw(0, 0, 0);
        break;
    case 4:
        take_raw(0, 0, 0);
        pAF->SetRecalibratedOffsetValue(it.focusOffset, false);
        break;
    case 5:
        pAF->UseNominalEFL();
        pAF->SetRecalibratedOffsetValue(it.focusOffset, false);
        take_raw(0, 0, 0);
        pAF->SetEFLTemperatureCoe(0);
        break;
    case 7: {
        // Projects outside the list pass 0 for both places. For the others, a field of 32 was read
        // as 2 and goes on as 512.
        int x = 0, y = 0;
        if (is_one_of(project, {23, 24, 25, 35, 36, 44, 54})) {
            x = static_cast<int>(it.oisX * 256);
            y = static_cast<int>(it.oisY * 256);
            if (pOis != nullptr) pOis->OisGetPositionWoFudge(x, y, &x, &y);
        }
        take_raw(it.drive, x, y);
        break;
    }
    case 8:
        take_raw(it.drive, 0, 0);
        pAF->SetRecalibratedOffsetValue(it.focusOffset, false);
        break;
    }
    return 0;
}

// --- the start's calibrations --------------------------------------------------------------------

int CLensCtrlApsDrv::ApsOffsetCorrModeSet(eLCAPSOffsetCorrScheme mode) {
    Trace("ApsOffsetCorrModeSet");
    if (!HasAps()) return no_aps;
    ApsOffsetSelectCorrMode(mode);
    return 0;
}

int CLensCtrlApsDrv::ApsOffsetCalParamSet(const sLCApsOffsetEstCal& settings) {
    Trace("ApsOffsetCalParamSet");
    if (!HasAps()) return no_aps;
    // The order matters: choosing the mode resets endStop_ and monitor_, and forcing the backup
    // mode withdraws requests. The host's values would be lost if they were written sooner.
    ApsOffsetSelectCorrMode(settings.mode);
    ApsOffsetForceBackupMode(settings.forceBackupMode != 0);
    endStop_.requested = settings.requestEndStop != 0;
    if (endStop_.requested) apsStatusFlags &= 0xFFFF & ~calibrationPending;

    monitor_.limit = static_cast<float>(settings.offsetLimit) / 256;
    monitor_.timeout = settings.timeout;
    saturation_.marginHigh = std::clamp(settings.marginHigh, 0, SaturationCheck::lastCode);
    saturation_.marginLow = std::clamp(settings.marginLow, 0, SaturationCheck::lastCode);
    endStop_.duration = settings.duration;
    endStop_.firstPhase = settings.firstCommand;
    endStop_.wait = settings.wait;
    endStop_.coarseStep = static_cast<float>(settings.coarseStep);
    endStop_.stillVariance = static_cast<float>(settings.stillVariance) / 256;
    return 0;
}

int CLensCtrlApsDrv::ApsOffsetCalParamGet(sLCApsOffsetEstCal& settings) const {
    Trace("ApsOffsetCalParamGet");
    if (!HasAps()) return no_aps;
    // Tells what is in force, not what was last sent: an invalid mode reads back as 0, and so does
    // requestEndStop once the search has ended.
    settings = {.mode = eLCAPSOffsetCorrScheme{apsOffsetCorrMode},
                .forceBackupMode = apsForceBackupMode,
                .requestEndStop = endStop_.requested,
                .reserved = {},
                .timeout = monitor_.timeout,
                .offsetLimit = arch::saturate<std::int32_t>(monitor_.limit),
                .marginHigh = saturation_.marginHigh,
                .marginLow = saturation_.marginLow,
                .duration = endStop_.duration,
                .firstCommand = endStop_.firstPhase,
                .wait = endStop_.wait,
                .coarseStep = arch::saturate<std::uint32_t>(endStop_.coarseStep),
                .stillVariance = arch::saturate<std::uint32_t>(endStop_.stillVariance)};
    return 0;
}

int CLensCtrlApsDrv::ApsStartupCalStatsGet(sLCApsStartupCalStats& stats) const {
    Trace("ApsStartupCalStatsGet");
    if (!HasAps()) return no_aps;
    // This is the copy from the last ApsStartupCalStatsSet; nothing is measured or brought up to
    // date here.
    stats = apsStartupCalStats;
    return 0;
}

// --- switches ------------------------------------------------------------------------------------

void CLensCtrlApsDrv::ApsOffsetCalculationEnable(bool on) {
    monitor_.calculates = on;
    if (on) apsStatusFlags &= 0xFFFF & ~calibrationPending;
}

void CLensCtrlApsDrv::EnableOffsetCorrection(bool on) {
    // Correcting needs estimates, so turning it on turns on the calculation too. Turning it off
    // leaves the calculation running.
    monitor_.corrects = on;
    if (on) ApsOffsetCalculationEnable(true);
}

void CLensCtrlApsDrv::ApsOffsetForceBackupMode(bool on) {
    // This is set before the switch, since ApsAutoModeUpdate reads it on the way. Taking it back
    // doesn't change the mode, which waits for the next update.
    apsForceBackupMode = on;
    if (!on) return;
    monitor_.corrects = false;
    apsStatusFlags |= backupForced;
    APSDoModeSwitch(true);
}

void CLensCtrlApsDrv::ApsVerboseFlag(bool on) {
    apsVerbose = on;
    if (!on || pApsModel == nullptr) return;
    pApsModel->Info();
    pAF->Info();
}

void CLensCtrlApsDrv::ApsControlArchSet(std::uint32_t architecture) {
    if (pApsModel == nullptr) return;
    pApsModel->SetControlArch(architecture);
    apsFeedForwardEnable = pApsModel->QueryFFWDEnabled();
    isTakenOver_ = true;
}

// The value is kept in 1/256 and divided where it is used, so 384 is a gain of 1.5. It then wins
// over the gains in ApsILGainSet and ApsInnerLoopCheckSettle, until ApsInitParameter drops the
// override.
void CLensCtrlApsDrv::ApsILGainSetManual(std::uint32_t gain) {
    apsILGainOverride = true;
    apsILGainOverrideValue = static_cast<float>(gain);
    pAF->ApsInnerLoopGainSet(apsILGainOverrideValue / 256);
}

void CLensCtrlApsDrv::SettingSet(std::uint32_t property, std::uint32_t value) {
    // The two arrays run in parallel, so a new switch needs its property at the same index. An
    // unknown property is ignored.
    bool* const switches[] = {&apsMonitorVerbose, &apsCalVerbose, &apsModeSwitchPending,
                              &printsModeSwitches_};
    constexpr std::uint32_t properties[] = {
        camera::property::focus_monitor_texts, camera::property::focus_calibration_texts,
        camera::property::focus_mode_switch, camera::property::focus_mode_texts};
    const auto it = std::ranges::find(properties, property);
    if (it != std::end(properties)) *switches[it - properties] = value != 0;
}
