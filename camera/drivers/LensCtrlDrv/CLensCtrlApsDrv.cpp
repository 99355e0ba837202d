// With the lens and its capture, and the modes. The samples, the start's calibrations and the
// host's commands are in files of their own.

#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"

#include "camera/common/services/CLensService.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/inner_loop_machine.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/optics_calibration.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {

// Sets up the focus from the module's calibration record, chooses its mode and controller, and
// runs the chip's inner loop through a state machine. ApsInit has to come first, as it settles
// what the module can do and creates the machine. A request goes from ApsModeSet through
// ApsAutoModeUpdate, which replaces what the module can't do, to ApplyMode, which sets bias, loop,
// controller and damping. The mode in force lives in CLensService and the requested one in
// apsMode, while apsInnerLoopOpened and apsForceBackupMode keep the loop from closing.
constexpr std::uint32_t no_controller = CApsModelDrv::none;

} // namespace

CLensCtrlApsDrv::CLensCtrlApsDrv(const char* name, CObject* parent, CAutoFocusDevice* af,
                                 COisDevice* ois, CImageSensor* sensor, std::uint32_t ch)
    : CObject(name, parent), pAF(af), pOis(ois), pSensor(sensor), channel(ch) {
    PELLUM_CHECK(ASSERT, NULL != pAF);
    pAF->SessionBegin();
    // Without sensors there is no model. HasAps tests for both, so a model that could not be made
    // has the same effect as missing sensors.
    if (!pAF->HasAps()) return;
    char model[nameSize];
    std::snprintf(model, sizeof(model), "ApsModel%u", channel);
    pApsModel = pellum::try_make<CApsModelDrv>(model, this);
}

CLensCtrlApsDrv::~CLensCtrlApsDrv() {
    // The machine was given a pointer to this driver, so it must not outlive it.
    if (m_apsFSMInnerLoop != nullptr) CFSM::instance->Delete(m_apsFSMInnerLoop);
}

bool CLensCtrlApsDrv::HasAps() const { return pAF->HasAps() && pApsModel != nullptr; }

std::int32_t CLensCtrlApsDrv::Neutral() const {
    return std::clamp(static_cast<std::int32_t>(pAF->ApsGetNeutralPositionValue(false)), -farthest,
                      farthest);
}

void CLensCtrlApsDrv::Trace(const char* operation) const {
    PELLUM_MESSAGE(debugLevel_, "%s *****LC DEBUG***** %s\n", NameGet(), operation);
}

// --- with the lens and its capture ---------------------------------------------------------------

void CLensCtrlApsDrv::ApsInit() {
    // Gives the module's calibration record to the device and then to the model. A blank record
    // costs the module its sensors, so HasAps may answer differently after that, which is why it
    // is asked again further down.
    hasGcol_ = pAF->HasGcol();
    if (!HasApsOrGcol()) {
        CLogger::Print("ch %d APS/GCOL not available !!!!\n", channel);
        return;
    }
    // With this record the sensor completes the focus's, as by how heat changes the focal length.
    if (HasAps()) {
        const auto extrinsic = pellum::try_make<sExtBaseCalData>();
        if (pSensor == nullptr || extrinsic == nullptr ||
            pSensor->ExtBaseCalDataGet(extrinsic.get()) != 0)
            CLogger::Print("ch %d Blank Extrinsic Cal data\n", channel);
        else
            pSensor->ExtBaseCalDataSet(extrinsic.get());
    }
    const auto cal = pellum::try_make<sApsCalData>();
    if (cal == nullptr) return;
    const bool known = pSensor != nullptr && pSensor->ApsCalDataGet(cal.get()) == 0;
    // Of a blank memory the sensor makes a record of zeros.
    const bool blank = HasAps() && cal->ProjectVersion == 0 && cal->CameraBuild == 0;
    if (known && !blank) {
        pAF->APSCalibrationDataSet(cal.get());
    } else if (blank) {
        CLogger::Print("ch %d APS Cal data blank. Disabling APS !!!!\n", channel);
        pAF->ApsEnabledSet(0);
    } else {
        CLogger::Print("ch %d GCOL Cal data blank. Disabling GCOL !!!!\n", channel);
        hasGcol_ = false;
    }
    // The device is asked again, since the record or the switching off may have changed its
    // answer. A false from above stays false.
    hasGcol_ &= pAF->HasGcol();
    if (!HasAps()) return;

    if (const CLensService* const lenses = CLensService::instance) {
        float x = 0, y = 0;
        lenses->GetOisNeutralPosition(&x, &y);
        pAF->SetOisNeutralPosition(x, y);
    }
    pApsModel->SetCalibrationData(cal.get());
    if (debugLevel_ == 50) pApsModel->Info();
    // A repeated ApsInit keeps the machine it has. Without a controller for the inner loop there
    // is none, and InnerLoopPost and InnerLoopState allow for that.
    if (pAF->ApsInnerLoopControllerGet() != CAutoFocusDevice::noApsController &&
        m_apsFSMInnerLoop == nullptr) {
        using It = CLensCtrlApsDrv;
        static constexpr auto machine =
            inner_loop_machine<&It::ApsInnerLoopEnable, &It::ApsInnerLoopDisable,
                               &It::ApsInnerLoopClose>("FSMApsInnerLoop");
        m_apsFSMInnerLoop = CFSM::instance->Create(machine.data(), this, 0, 8, 64, 10);
        PELLUM_CHECK(ASSERT, m_apsFSMInnerLoop != 0);
    }
    if (debugLevel_ == 50) pAF->Info();
}

void CLensCtrlApsDrv::ResetInnerLoopState() {
    apsILReference = apsDriveBase = apsILTarget = apsTargetOLCorrection = 0;
    apsILSettleCount = 0;
}

void CLensCtrlApsDrv::ApsInitParameter() {
    if (HasAps()) {
        // This is a copy, so the model keeps the full gain, which ApsInnerLoopCheckSettle fetches
        // later. A gain of 1.5 starts out as 0.5.
        sInnerLoopParams loop = pApsModel->QueryInnerLoopParam();
        if (loop.used != 0) {
            // The full gain comes when the loop closes.
            apsInnerLoopGain = loop.gain /= 3;
            pAF->ApsInnerLoopParamSet(&loop);
        }
        const auto cal = pellum::try_make<sApsCalData>();
        if (cal != nullptr && pSensor != nullptr && pSensor->ApsCalDataGet(cal.get()) == 0) {
            apsArcControlDisable = cal->useOffsetFeedback != 0;
            // Both must be set before ResetCalibrations, which keeps them and derives coarseStep
            // from isFast.
            endStop_.isFast = cal->useBescDirect != 0;
            endStop_.isUpward = cal->topStopSide != 0;
        }
        saturation_ = {};
        ResetCalibrations();
        apsStartupCalStats = {};
        apsStartupCalDone = false;
        // ResetCalibrations has put monitor_.applied back, and the driver's offset has to start
        // afresh with it.
        pAF->ApsSetZOffsetEst(0);
        pAF->apsControl.offsetEstimateExtra = 0;
    }
    if (!HasApsOrGcol()) {
        CLogger::Print("ch %d APS not available !!!!\n", channel);
        return;
    }
    apsVerbose = false;
    const auto creep = static_cast<std::uint32_t>(pAF->ApsGcolControllerGet());
    apsOLModelEnable = pApsModel != nullptr && pApsModel->HasController(creep);
    apsFeedForwardEnable = pApsModel != nullptr && pApsModel->QueryFFWDEnabled();
    apsTarget = apsTargetOL = Neutral();
    apsObjectDistanceTarget = 25600;
    apsOutputDisturbance = apsInputDisturbance = apsDriveError = 0;
    apsFocusPosition = apsObjectDistance = 0;
    apsRawWest = apsRawEast = 0;
    temperatureFiltered = -200;
    ResetInnerLoopState();
    apsForceBackupMode = apsInnerLoopOpened = closesInnerLoop_ = false;
    InnerLoopPost(INNER_LOOP_DISABLE);
    // Stays until a calibration is asked for, or until one that succeeds clears the whole status.
    apsStatusFlags = calibrationPending;
    statusAtSwitch_ = 0;
    apsILGainOverride = false;
    apsILGainOverrideValue = 0;
    afTestScriptRunning = false;
}

void CLensCtrlApsDrv::ApsStart(bool keepTarget) {
    // A sleep may have ended a loop that damped the lens by itself.
    if (RunMode() == LC_APS_MODE_OFF && !isDamped_) RingingControl(true);
    // Without sensors there is no controller to prepare, so reading the present code is all there
    // is to do.
    if (!HasAps()) return pAF->APSGetRawActuatorValue(&apsRawActuatorValue);
    ApsSelectControllerRunTime();
    const sInnerLoopParams& loop = pApsModel->QueryInnerLoopParam();
    if (loop.used != 0) pAF->ApsInnerLoopGainSet(apsInnerLoopGain = loop.gain / 3);
    ResetInnerLoopState();
    if (!keepTarget) apsTarget = Neutral();
    // A calibration that is about to run no longer counts as pending. If none is asked for, the
    // flag stays for the host to see.
    if (!apsStartupCalDone && (endStop_.requested || monitor_.enabled))
        apsStatusFlags &= 0xFFFF & ~calibrationPending;
    apsOutputDisturbance = apsInputDisturbance = 0;
    CAutoFocusDeviceInfoGet info = {};
    pAF->AFDeviceInfoGet(&info);
    apsRawActuatorValue = info.rawDrive;
    // isStarted_ lets ApplyMode power the loop for a mode chosen later; a mode chosen before the
    // start gets its power below.
    isStarted_ = isTakenOver_ = true;
    if (RunMode() != 0) PowerInnerLoop();
}

void CLensCtrlApsDrv::ApsStop() {
    isStarted_ = false;
    if (!HasAps()) return;
    InnerLoopPost(INNER_LOOP_POWEROFF);
    saturation_.running = endStop_.running = false;
    pApsModel->ResetController();
    if (tsdCount == 0) return;
    // Cleared first, as ApsAutoModeUpdate would otherwise turn the automatic mode into
    // LC_APS_MODE_GCOL.
    apsForceBackupMode = false;
    ApsModeSet(LC_APS_MODE_AUTO);
}

// --- modes ---------------------------------------------------------------------------------------

eLCAbsolutePositionSystemMode CLensCtrlApsDrv::RunMode() const {
    // Without the service the mode reads as 0, the one in which ApplyMode takes the bias away.
    return CLensService::instance != nullptr ? CLensService::instance->GetApsRunMode(channel)
                                             : eLCAbsolutePositionSystemMode{};
}

int CLensCtrlApsDrv::ApsModeSet(eLCAbsolutePositionSystemMode mode) {
    if (mode >= LC_APS_MODE_TOT) return -1;
    // Kept as requested even if another mode ends up running; APSDoModeSwitch later tests whether
    // this was the automatic one.
    apsMode = mode;
    Trace("ApsModeSet");
    return ApsAutoModeUpdate(mode);
}

int CLensCtrlApsDrv::ApsRequestedModeGet(eLCAbsolutePositionSystemMode& mode) const {
    mode = apsMode;
    return 0;
}

int CLensCtrlApsDrv::ApsModeGet(eLCAbsolutePositionSystemMode& mode) const {
    mode = RunMode();
    return 0;
}

int CLensCtrlApsDrv::ApsAutoModeUpdate(std::uint32_t value) {
    // Turns a request into a mode that the module can run. LC_APS_MODE_CLOSED_LOOP without a base
    // controller becomes LC_APS_MODE_GCOL, and then 0 if the module has neither sensors nor GCOL.
    // apsMode is left alone, so ApsRequestedModeGet still gives the request.
    if (value >= LC_APS_MODE_TOT) return -1;
    eLCAbsolutePositionSystemMode mode{value};
    // A chip may measure heights, but move by codes alone.
    const bool movesToHeights = HasApsOrGcol() && pAF->HasGcol();
    // A module whose memory names no controller stays in open loop.
    const bool closes = movesToHeights && HasAps() && pApsModel->HasBaseController();
    if (!closes && (value == LC_APS_MODE_AUTO || value == LC_APS_MODE_CLOSED_LOOP ||
                    value == LC_APS_MODE_DISTANCE))
        mode = LC_APS_MODE_GCOL;
    if (mode == LC_APS_MODE_AUTO) {
        if (!apsStartupCalDone) {
            // Until the start's calibration is done, this asks for the search for the stop and the
            // saturation check. The pending switch lets a failure of either fall back to
            // LC_APS_MODE_GCOL.
            ApsOffsetSelectCorrMode(1);
            apsModeSwitchPending = true;
        }
        // RunMode still gives the old mode here, so the loop may not be enabled yet. The wish
        // stays in closesInnerLoop_, and ApplyMode posts the event once the new mode is in force.
        ApsInnerLoopSet(!apsInnerLoopOpened);
        mode = apsInnerLoopOpened ? LC_APS_MODE_GCOL : LC_APS_MODE_CLOSED_LOOP;
    }
    if (apsForceBackupMode) {
        CLogger::Print("%s Force backup mode\n", NameGet());
        mode = LC_APS_MODE_GCOL;
    }
    const bool takesHeights = IsLooped(mode) || mode == LC_APS_MODE_HELD;
    // Without sensors a chip has no loop that damps its lens.
    if (!HasAps() && IsUndamped(mode)) mode = {};
    if (!movesToHeights && (takesHeights || !HasAps())) mode = {};
    // A measurement leaves them off.
    if (mode != 0 && HasAps()) pAF->SetAPSBias(true);
    ApplyMode(mode);
    return 0;
}

void CLensCtrlApsDrv::RingingControl(bool on) {
    // Remembered so that ApplyMode and ApsStart can tell whether the damping has to be turned on
    // again.
    isDamped_ = on;
    pAF->ARCOnOff(on);
    pAF->FocusISRCEnableSet(on);
}

void CLensCtrlApsDrv::ApplyMode(eLCAbsolutePositionSystemMode mode) {
    // The service learns the new mode first, because ApsSelectControllerRunTime reads it back
    // through RunMode. The loop's events come before that choice too, as it also depends on the
    // machine's state. The same mode again changes nothing, so repeated requests don't disturb a
    // running loop.
    const eLCAbsolutePositionSystemMode old = RunMode();
    if (mode == old || CLensService::instance == nullptr) return;
    CLensService::instance->SetApsRunMode(channel, mode);
    isTakenOver_ |= !IsClosed(old) || !IsClosed(mode); // otherwise it is the same loop
    if (pApsModel != nullptr) pApsModel->SetMode(mode);
    if (old == 0 && HasAps()) pAF->SetAPSBias(true);
    if (mode == 0) {
        pAF->SetAPSBias(false);
        ApsOffsetSelectCorrMode(0);
        closesInnerLoop_ = false;
    }
    // It would take the others' codes for places.
    InnerLoopPost(IsClosed(mode) && closesInnerLoop_ ? INNER_LOOP_ENABLE : INNER_LOOP_DISABLE);
    // The host may choose a mode before the capture starts, or after.
    if (mode != 0 && isStarted_) PowerInnerLoop();
    ApsSelectControllerRunTime();

    // A controller damps the lens by itself; otherwise the chip does.
    const bool controls = IsUndamped(mode) || (apsOLModelEnable && mode != 0 &&
                                               (!IsUndamped(old) || mode == LC_APS_MODE_GCOL));
    if (controls && !(IsUndamped(old) && IsUndamped(mode))) {
        RingingControl(false);
        pAF->apsControl.apsGravityLimitEnable = false;
    } else if (!controls && (mode != 0 || IsUndamped(old) || !isDamped_)) {
        RingingControl(true);
        pAF->apsControl.apsGravityLimitEnable = !IsUndamped(old) || mode != LC_APS_MODE_GCOL;
    }
}

void CLensCtrlApsDrv::APSDoModeSwitch(bool force) {
    // Copied even if no switch follows, so that ApsPositionGet reports the reason either way.
    statusAtSwitch_ = apsStatusFlags;
    if (!force && !(apsModeSwitchPending && apsMode == LC_APS_MODE_AUTO)) return;
    apsModeSwitchPending = false;
    if (RunMode() != LC_APS_MODE_GCOL) {
        if (!force) {
            // Keeps ApsInnerLoopSet from closing the loop until a calibration succeeds or
            // ApsInitParameter starts afresh. A forced switch needs no such mark, since
            // apsForceBackupMode blocks the loop by itself.
            apsInnerLoopOpened = true;
            closesInnerLoop_ = false;
            InnerLoopPost(INNER_LOOP_DISABLE);
        }
        if (printsModeSwitches_)
            CLogger::Print("%s: ********** ch %d aps mode switched to %d\n", "APSDoModeSwitch",
                           channel, LC_APS_MODE_GCOL);
        ApsAutoModeUpdate(LC_APS_MODE_GCOL);
    }
    // The calibrations end here even if the mode was already the right one. As apsStartupCalDone
    // is set too, the next automatic mode doesn't begin a failed calibration again.
    monitor_.z = monitor_.zG = {};
    monitor_.enabled = monitor_.corrects = false;
    endStop_.requested = endStop_.running = false;
    saturation_.requested = saturation_.running = false;
    apsStartupCalDone = true;
}

// --- controllers ---------------------------------------------------------------------------------

void CLensCtrlApsDrv::ApsSelectControllerRunTime() {
    if (!HasAps()) return;
    // In LC_APS_MODE_GCOL the creep controller is taken if there is one. Otherwise a loop that is
    // closed, or was when it stopped, gets the inner controller, and the rest get the general one.
    // If the number found is no_controller, the present controller stays.
    const auto creep = static_cast<std::uint32_t>(pAF->ApsGcolControllerGet());
    const auto inner = static_cast<std::uint32_t>(pAF->ApsInnerLoopControllerGet());
    const int state = InnerLoopState();
    const bool loops = state == INNER_LOOP_STOPPED_CLOSED || state == INNER_LOOP_CLOSED;
    const std::uint32_t version = RunMode() == LC_APS_MODE_GCOL && creep != no_controller ? creep
                                  : loops && inner != no_controller
                                      ? inner
                                      : static_cast<std::uint32_t>(pAF->ApsControllerGet());
    if (version != no_controller) ApsSelectController(version);
}

void CLensCtrlApsDrv::ApsSelectController(std::uint32_t version) {
    Trace("ApsSelectController");
    if (version >= no_controller) {
        CLogger::Print("%s: Ver %d out of range\n", "ApsSelectController", version);
    } else if (pApsModel == nullptr) {
        CLogger::Print("%s: Model not avaliable\n", "ApsSelectController");
    } else if (pApsModel->SelectedControllerVer() != version) {
        // Reached for a change of version alone, so choosing the same controller again doesn't
        // make it take over the lens anew.
        pApsModel->SelectController(version);
        apsFeedForwardEnable = pApsModel->QueryFFWDEnabled();
        isTakenOver_ = true;
    }
}

// --- the chip's own loop -------------------------------------------------------------------------

int CLensCtrlApsDrv::StateOf(void* machine) {
    // Stands for the state of a missing machine, so that callers can compare states without
    // testing for null.
    return machine != nullptr ? CFSM::Get(machine) : 0x7FFFFFFF;
}

int CLensCtrlApsDrv::InnerLoopState() const { return StateOf(m_apsFSMInnerLoop); }

int CLensCtrlApsDrv::InnerLoopPost(InnerLoopEvent event) {
    return m_apsFSMInnerLoop != nullptr ? CFSM::PostCallback(m_apsFSMInnerLoop, event, nullptr) : 0;
}

void CLensCtrlApsDrv::PowerInnerLoop() {
    // A loop that already has power gets no second event, so ApsStart and ApplyMode may both call
    // this.
    const int state = InnerLoopState();
    if (state == INNER_LOOP_STOPPED_OPEN || state == INNER_LOOP_STOPPED_CLOSED)
        InnerLoopPost(INNER_LOOP_POWERON);
}

int CLensCtrlApsDrv::ApsInnerLoopSet(bool close) {
    // A refusal returns 0 and leaves closesInnerLoop_ as it was.
    if (close && (apsInnerLoopOpened || apsForceBackupMode)) return 0;
    closesInnerLoop_ = close;
    const int result =
        InnerLoopPost(close && IsClosed(RunMode()) ? INNER_LOOP_ENABLE : INNER_LOOP_DISABLE);
    ApsSelectControllerRunTime();
    return result;
}

int CLensCtrlApsDrv::ApsInnerLoopEnable() {
    // An unsuitable controller is reported but doesn't prevent the enabling; a refusal by the
    // device gives -1.
    if (!pApsModel->QueryUseWithInnerLoop())
        CLogger::Print("%s: invalid CLOSE Loop controller %d\n", __func__,
                       pApsModel->SelectedControllerVer());
    if (pAF->ApsInnerLoopEnable(true) != 0) {
        CLogger::Print("%s: ENABLE failed\n", __func__);
        return -1;
    }
    apsInnerLoopSettleCount = 0;
    return 0;
}

int CLensCtrlApsDrv::ApsInnerLoopDisable() {
    if (pApsModel->QueryUseWithInnerLoop())
        CLogger::Print("%s: invalid OPEN Loop controller %d\n", __func__,
                       pApsModel->SelectedControllerVer());
    // Read before the loop is opened, as it decides whether the lens has to be caught at the end.
    // A height still being read at that moment was asked for under the closed loop, so it is
    // marked as outdated.
    const bool held = InnerLoopState() == INNER_LOOP_CLOSED;
    isHeightOutdated_ = held && apsReadState == ReadState::outstanding;
    const int opened = pAF->ApsInnerLoopClose(false);
    if (opened != 0) CLogger::Print("%s: OPEN failed\n", "ApsInnerLoopOpen");
    // Tried even if the opening failed; either failure makes the result -1.
    const int disabled = pAF->ApsInnerLoopEnable(false);
    if (disabled != 0) CLogger::Print("%s: DISABLE failed\n", __func__);
    int applied; // the coil has no code of its own yet
    if (held) pAF->APSMoveToPositionOL(apsPosition, &applied);
    return opened == 0 && disabled == 0 ? 0 : -1;
}

int CLensCtrlApsDrv::ApsInnerLoopClose() {
    isHeightOutdated_ = apsReadState == ReadState::outstanding;
    if (pAF->ApsInnerLoopClose(true) == 0) return 0;
    CLogger::Print("%s: CLOSE failed\n", __func__);
    return -1;
}

void CLensCtrlApsDrv::ApsInnerLoopCheckSettle(bool force) {
    constexpr unsigned patience = 20;
    if (!HasAps() || InnerLoopState() != INNER_LOOP_SETTLING) return;
    // The device is asked at counts 0, 20, 40 and so on, but not during a calibration, unless
    // force is set.
    const bool asks = force || (apsInnerLoopSettleCount % patience == 0 && !IsCalibrating());
    if (!asks || !pAF->ApsInnerLoopSettled(apsInnerLoopSettleCount)) {
        ++apsInnerLoopSettleCount;
        return;
    }
    // The full gain or the override replaces the third with which the loop started.
    apsInnerLoopGain =
        apsILGainOverride ? apsILGainOverrideValue / 256 : pApsModel->QueryInnerLoopParam().gain;
    pAF->ApsInnerLoopGainSet(apsInnerLoopGain);
    // Posted before the controller is chosen, since that choice looks at the machine's state.
    InnerLoopPost(INNER_LOOP_CLOSE);
    ApsSelectControllerRunTime();
    apsInnerLoopSettleCount = 0;
}

void CLensCtrlApsDrv::ApsILGainSet(std::uint32_t gainQ8) {
    constexpr float noticeable_gain = 0.2f;
    // A controller for an open loop knows none.
    if (!HasAps() || gainQ8 == 0 || InnerLoopState() != INNER_LOOP_CLOSED) return;
    float gain = static_cast<float>(gainQ8) / 256;
    if (apsILGainOverride) {
        PELLUM_WARNING(debugLevel_, "%s: %s: Override enabled: IL gain new %f override %f\n",
                       NameGet(), __func__, static_cast<double>(gain),
                       static_cast<double>(apsILGainOverrideValue / 256));
        gain = apsILGainOverrideValue / 256;
    }
    // From a gain of 1.0, a request of 282, or 1.10, is skipped, while 320, or 1.25, goes through.
    // Skipped requests leave apsInnerLoopGain alone, so a slow change is sent once it adds up.
    if (std::abs(gain - apsInnerLoopGain) > noticeable_gain)
        pAF->ApsInnerLoopGainSet(apsInnerLoopGain = gain);
}
