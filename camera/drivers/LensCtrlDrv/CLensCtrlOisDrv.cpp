// With the lens and its capture, the modes, and the loop that the chip closes by itself.

#include "camera/drivers/LensCtrlDrv/CLensCtrlOisDrv.h"

#include "camera/common/services/CLensService.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/inner_loop_machine.h"
#include "camera/records/lens/stabiliser_calibration.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTimerPool.h"

#include <algorithm>
#include <cstdio>
#include <utility>

namespace {

/// The loop doesn't run in these.
bool is_direct(std::uint32_t mode) { return mode == LC_OIS_MODE_DIRECT || mode == LC_OIS_MODE_OFF; }

/// The sensor's, or an empty one.
std::unique_ptr<sOisCalData> calibration_of(CImageSensor* sensor) {
    // Null means that there was no memory for the record, so callers must check for it; a missing
    // sensor still gives a record.
    auto data = pellum::try_make<sOisCalData>();
    if (data != nullptr && sensor != nullptr) sensor->OisCalDataGet(data.get());
    return data;
}

} // namespace

CLensCtrlOisDrv::CLensCtrlOisDrv(const char* name, CObject* parent, CAutoFocusDevice* af,
                                 COisDevice* ois, CImageSensor* sensor, std::uint32_t ch,
                                 SEMA modeSwitch)
    : CLensCtrlApsDrv(name, parent, af, ois, sensor, ch), oisModeSwitchSema(modeSwitch) {
    // The model is made only when there is a device, which is why most methods check pOis and then
    // use pOisModel without a check of its own.
    if (pOis == nullptr) return;
    char model[nameSize];
    std::snprintf(model, sizeof(model), "OisModel%u", channel);
    pOisModel = pellum::make<COisModelDrv>("pOisModel != 0", model, this);
}

CLensCtrlOisDrv::~CLensCtrlOisDrv() {
    // Stopped before it goes back to the pool, or it could still fire on this driver's semaphore
    // after its return. It is null if OisInit never got as far as acquiring it.
    if (pOisModeSwitchTimer != nullptr) {
        pellum::port::stop_timer(pOisModeSwitchTimer);
        CTimerPool::Instance()->Return(pOisModeSwitchTimer);
    }
    if (m_oisFSMInnerLoop != nullptr) CFSM::instance->Delete(m_oisFSMInnerLoop);
}

// --- with the lens and its capture ---------------------------------------------------------------

void CLensCtrlOisDrv::OisInit() {
    if (pOis == nullptr) {
        CLogger::Print("ch %d OIS not available !!!!\n", channel);
        return;
    }
    const std::unique_ptr<sOisCalData> data = calibration_of(pSensor);
    // Leaving here means no timer and no state machine: OisInnerLoopPost then drops its events,
    // but BeginModeSwitchTimer still insists on the timer.
    if (data == nullptr) return;
    pOis->OisCalibrationDataSet(data.get());
    pOisModel->SetCalibrationData(data.get());
    if (debugLevel_ == 50) {
        pOisModel->Info();
        pOis->Info();
    }
    pOisModeSwitchTimer = CTimerPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, pOisModeSwitchTimer != 0);
    pDegradedOisMode = pellum::try_make<DegradedOISMode>("DegradedOISMode", this);
    // A chip without a controller of its own gets no machine. The other methods needn't ask about
    // this, since OisInnerLoopPost ignores events when m_oisFSMInnerLoop is null.
    if (pOis->OisControllerVersionILGet() != COisDevice::noOisController) {
        using It = CLensCtrlOisDrv;
        // Enable, disable and close are handed over as the machine's actions; the rest of the
        // driver posts events instead of calling them.
        static constexpr auto machine =
            inner_loop_machine<&It::OisInnerLoopEnable, &It::OisInnerLoopDisable,
                               &It::OisInnerLoopClose>("FSMOisInnerLoop");
        m_oisFSMInnerLoop = CFSM::instance->Create(machine.data(), this, 0, 8, 64, 10);
        PELLUM_CHECK(ASSERT, m_oisFSMInnerLoop != 0);
    }
}

void CLensCtrlOisDrv::OisInitParameter() {
    // Going through the setter, rather than writing zero to the field, also switches the boost off
    // in the chip if it was on.
    OisBoostModeSet({});
    oisMode = LC_OIS_MODE_OFF;
    if (pOis == nullptr) {
        CLogger::Print("ch %d OIS not available !!!!\n", channel);
        return;
    }
    const std::unique_ptr<sOisCalData> data = calibration_of(pSensor);
    // Without a record both features stay off, and HardStops then applies no buffer.
    esDetectionEnable = data != nullptr && (data->flags & OIS_CAL_STOP_DETECTION) != 0;
    dynamicElectrostaticBuffer =
        data != nullptr && (data->flags & OIS_CAL_DYNAMIC_STOP_BUFFER) != 0;
    oisDynamicEsBuffer = {};

    // The loop is told to open before its parameters and controller are replaced below.
    OisInnerLoopPost(INNER_LOOP_DISABLE);
    sInnerLoopParams x = {}, y = {};
    pOisModel->QueryInnerLoopParam(&x, &y);
    // A memory may name such controllers for a chip that has no loop of its own.
    if (m_oisFSMInnerLoop != nullptr && x.used != 0 && y.used != 0) {
        pOis->OisInnerLoopParamSet(&x, &y);
        OisSelectController(static_cast<std::uint32_t>(pOis->OisControllerVersionILGet()));
    }
    float neutralX = 0, neutralY = 0;
    pOis->GetNeutralOisPosition(&neutralX, &neutralY);
    if (CLensService::instance != nullptr)
        CLensService::instance->SetOisNeutralPosition(neutralX, neutralY);

    oisVerbose = oisManualTarget = oisSafeMode = false;
    hostPlace_.reset();
    ForgetStills();
    oisTarget = oisPosition = oisHostTarget = oisWindupCorrection = {};
    oisOutputDisturbance = oisInputDisturbance = {};
    restX_ = restY_ = {};
    oisGravityOffset = oisMotionCentre = oisExtendedTarget = {};
    // 1, 0, 0, 0 is the identity quaternion, meaning no rotation; all zeros would not be a
    // rotation at all.
    oisReferenceQuat = oisAbwcReferenceQuat = {1, 0, 0, 0};
    oisDegradedReferenceQuat = oisRateReferenceQuat = {1, 0, 0, 0};
    lastMotionSampleTime = 0;
    // This is 12800, half the usual stop of 25600 in HardStops, and holds until
    // OisActivePreviewLimitSet replaces it.
    oisStrokeLimit = 50 << 8;
    oisSettlingRequest = false;
    oisSettling = {};
    OisFrameStart();
    constexpr float threshold = 0.0261799f, gain = 1.5f, slowest = 0.6f, fastest = 15;
    constexpr ABWC_Worker_Parameters following = {threshold, gain, slowest, fastest, //
                                                  threshold, gain, slowest, fastest, //
                                                  threshold, gain, slowest, fastest};
    initAdaptiveBandwidthControllerWorkers(&abwcWorkers, &following);
    pOisModel->ResetEsDetection();
}

void CLensCtrlOisDrv::OisStart() {
    if (pOis == nullptr) return;
    isOisStarted_ = true;
    oisModeSwitchBusy = false; // its timer ends with the last capture
    // Enable goes before power-on, the same order as in EngageMode. Safe mode skips the enable.
    if (!oisSafeMode && pOisModel->QueryUseWithInnerLoop()) OisInnerLoopPost(INNER_LOOP_ENABLE);
    oisOutputDisturbance = oisInputDisturbance = oisWindupCorrection = {};
    // In a direct mode nothing is powered on here; if the host picks another mode during the
    // capture, EngageMode posts the event, since isOisStarted_ is already set.
    if (!is_direct(oisMode)) OisInnerLoopPost(INNER_LOOP_POWERON);
}

void CLensCtrlOisDrv::OisStop() {
    if (pOis == nullptr) return;
    isOisStarted_ = false;
    if (oisModeSwitchRequested) EndTemporaryMode(); // the last frame of its burst won't come
    OisInnerLoopPost(INNER_LOOP_POWEROFF);
    pOisModel->ResetController();
    // With a tsdCount of zero, safe mode outlasts the stop, and OisModeSet goes on forcing direct
    // mode until OisInitParameter clears the flag.
    if (tsdCount != 0) oisSafeMode = false;
}

// --- modes ---------------------------------------------------------------------------------------

int CLensCtrlOisDrv::OisModeSet(eLCOpticalImageStabilizationMode mode) {
    if (pOis == nullptr || mode >= LC_OIS_MODE_TOT) return missing;
    Trace("OisModeSet");
    if (oisSafeMode) mode = LC_OIS_MODE_DIRECT;
    // This runs while the old mode is still set, so coming from direct mode the lens moves at
    // once. It also makes the centre the host's place, to which a later rest returns.
    if (mode == LC_OIS_MODE_CENTRED) OisPositionSet(0, 0);
    // Rest takes the lens back to the place the host last named. If it has named none since
    // OisInitParameter, target and manual flag stay as they are.
    if (mode == LC_OIS_MODE_REST && hostPlace_) {
        oisManualTarget = true;
        oisTarget = HardStops(false).Limited(*hostPlace_);
    }
    ForgetStills(); // what the host chooses outlives them
    // Choosing the current mode again spares model and chip, but the target changes above have
    // already taken effect.
    if (std::exchange(oisMode, mode) == mode) return 0;
    pOisModel->ResetEsDetection();
    EngageMode();
    return 0;
}

/// Model and chip follow the mode.
void CLensCtrlOisDrv::EngageMode() {
    pOisModel->SetMode(oisMode);
    // Safe mode counts as off here, so the bias goes down although oisMode says direct. Plain
    // direct mode opens the loop too but keeps the bias, which raw moves need.
    const bool isOff = oisMode == LC_OIS_MODE_OFF || oisSafeMode;
    if (isOff || is_direct(oisMode)) {
        OisInnerLoopPost(INNER_LOOP_DISABLE);
    } else {
        if (pOisModel->QueryUseWithInnerLoop()) OisInnerLoopPost(INNER_LOOP_ENABLE);
        // The host may choose a mode before the capture starts, or after.
        if (isOisStarted_) OisInnerLoopPost(INNER_LOOP_POWERON);
    }
    pOis->SetOISBias(!isOff);
}

int CLensCtrlOisDrv::OisModeGet(eLCOpticalImageStabilizationMode& mode) const {
    mode = oisMode;
    return pOis != nullptr ? 0 : missing;
}

void CLensCtrlOisDrv::BeginModeSwitchTimer() {
    constexpr std::uint32_t milliseconds = 50;
    PELLUM_CHECK_TEXT(ASSERT, "handle != NULL", pOisModeSwitchTimer != nullptr);
    // A second switch within the 50 ms restarts the wait instead of letting the earlier one run
    // out.
    pellum::port::stop_timer(pOisModeSwitchTimer);
    pellum::port::start_timer(pOisModeSwitchTimer, milliseconds, 0, oisModeSwitchSema);
}

void CLensCtrlOisDrv::OisModeSwitchEnter(std::uint32_t mode) {
    if (pOis == nullptr) return;
    // Must be read before the next line clears oisModeSwitchArmed. For two entries with no exit or
    // arming between them, the first gives false and the second true.
    anotherStillFollows_ = oisModeSwitchRequested && !oisModeSwitchArmed;
    oisModeSwitchArmed = false;
    if (mode == oisMode) {
        PELLUM_WARNING(debugLevel_, "%s: %s: Mode switch to same mode", NameGet(), __func__);
        return;
    }
    PELLUM_CHECK(ASSERT, mode == LC_OIS_MODE_STILL || mode == LC_OIS_MODE_DEGRADED);
    // Of two switches in a row, the first knows where to return.
    if (!std::exchange(oisModeSwitchRequested, true))
        beforeSwitch_ = {oisMode, oisTarget, oisManualTarget};
    // Leaving rest and returning to it both mark the switch as busy; OisStart clears the mark for
    // the next capture.
    if (oisMode == LC_OIS_MODE_REST) oisModeSwitchBusy = true;
    oisMode = eLCOpticalImageStabilizationMode{mode};
    // The host's target must not hold the lens during the still. The flag was saved in
    // beforeSwitch_ and comes back with EndTemporaryMode.
    oisManualTarget = false;
    pOisModel->ResetEsDetection();
    // From off or direct, the loop and the bias still have to be brought up. From video, say, they
    // are already set, and the chip is left alone.
    if (is_direct(beforeSwitch_.mode)) EngageMode();
    BeginModeSwitchTimer();
}

/// The lens goes back to where the host held it, unless it follows the motion anyway.
void CLensCtrlOisDrv::EndTemporaryMode() {
    // beforeSwitch_ is read after this call, so ForgetStills has to leave it intact.
    ForgetStills();
    oisMode = beforeSwitch_.mode;
    oisManualTarget = beforeSwitch_.isManual;
    // A lens held at 4000 in rest goes back to 4000, or to the place OisPositionSet stored
    // meanwhile. After video the current target stays, since motion moves it on from there.
    if (!IsSteeredByMotion()) oisTarget = beforeSwitch_.target;
    if (is_direct(oisMode)) {
        EngageMode();
        pOis->OisStandby();
    }
    pOisModel->ResetEsDetection();
}

void CLensCtrlOisDrv::OisModeSwitchExit() {
    oisModeSwitchArmed = false;
    // Without a switch under way beforeSwitch_ holds nothing current, so restoring from it would
    // bring back a stale mode.
    if (pOis == nullptr || !oisModeSwitchRequested) return;
    EndTemporaryMode();
    if (oisMode == LC_OIS_MODE_REST) oisModeSwitchBusy = true;
    // OisStop ends the mode through EndTemporaryMode directly and so starts no timer.
    BeginModeSwitchTimer();
}

// --- controllers and the chip's own loop ---------------------------------------------------------

void CLensCtrlOisDrv::OisSelectController(std::uint32_t version) {
    Trace("OisSelectController");
    // The unsigned type lets one comparison catch negative versions too: -1 from the device
    // arrives as 4294967295.
    if (version >= COisModelDrv::none) {
        PELLUM_ERROR(debugLevel_, "%s: ver %d out of range\n", __func__, version);
    } else if (pOisModel == nullptr) {
        CLogger::Print("%s: Model not avaliable\n", __func__);
    } else if (pOisModel->SelectedControllerVer() != version) {
        // Resetting only on a real change keeps the state of a controller that is selected again
        // while it works.
        pOisModel->SelectController(version);
        pOisModel->ResetController();
    }
}

int CLensCtrlOisDrv::OisSafeControllerSelect() {
    constexpr std::uint32_t safe = 0;
    if (pOis == nullptr) return missing;
    // Selects controller 0 and opens the loop, but leaves oisSafeMode as it is.
    OisSelectController(safe);
    OisInnerLoopSet(false); // of which it knows nothing
    return 0;
}

void CLensCtrlOisDrv::OisInnerLoopPost(InnerLoopEvent event) {
    if (m_oisFSMInnerLoop != nullptr) CFSM::PostCallback(m_oisFSMInnerLoop, event, nullptr);
}

bool CLensCtrlOisDrv::OisInnerLoopIsClosed() const {
    const int state = OisInnerLoopState();
    // Settling already counts as closed, so a caller that needs a settled loop must compare
    // OisInnerLoopState itself.
    return state == INNER_LOOP_STOPPED_CLOSED || state == INNER_LOOP_SETTLING ||
           state == INNER_LOOP_CLOSED;
}

void CLensCtrlOisDrv::OisInnerLoopSet(bool close) {
    // Safe mode refuses to close the loop, yet opening it goes through.
    if (close && oisSafeMode) return;
    OisInnerLoopPost(close ? INNER_LOOP_ENABLE : INNER_LOOP_DISABLE);
}

int CLensCtrlOisDrv::OisInnerLoopEnable() {
    // A controller that doesn't suit the loop is logged, and enabling goes on regardless; a
    // failure of the chip is what returns -1.
    if (!pOisModel->QueryUseWithInnerLoop())
        CLogger::Print("%s: invalid CLOSE Loop controller %d\n", __func__,
                       pOisModel->SelectedControllerVer());
    if (pOis->OisInnerLoopEnable(true) != 0) {
        CLogger::Print("%s: ENABLE failed\n", __func__);
        return -1;
    }
    oisInnerLoopSettleCount = 0;
    return 0;
}

int CLensCtrlOisDrv::OisInnerLoopDisable() {
    if (pOisModel->QueryUseWithInnerLoop())
        CLogger::Print("%s: invalid OPEN Loop controller %d\n", __func__,
                       pOisModel->SelectedControllerVer());
    // The loop is opened before it is disabled. If opening fails, the method returns without
    // touching the enable or isOutdated_.
    if (pOis->OisInnerLoopClose(false) != 0) {
        CLogger::Print("%s: OPEN failed\n", "OisInnerLoopOpen");
        return -1;
    }
    // A read still outstanding was begun while the loop was in its former state, so its result is
    // marked as outdated.
    isOutdated_ = oisReadState == ReadState::outstanding;
    if (pOis->OisInnerLoopEnable(false) != 0) {
        CLogger::Print("%s: DISABLE failed\n", __func__);
        return -1;
    }
    return 0;
}

int CLensCtrlOisDrv::OisInnerLoopClose() {
    // Set before the chip is told, so the mark stands even if closing fails.
    isOutdated_ = oisReadState == ReadState::outstanding;
    if (pOis->OisInnerLoopClose(true) == 0) return 0;
    CLogger::Print("%s: CLOSE failed\n", __func__);
    return -1;
}

void CLensCtrlOisDrv::OisInnerLoopCheckSettle() {
    constexpr unsigned patience = 20;
    if (pOis == nullptr || OisInnerLoopState() != INNER_LOOP_SETTLING) return;
    // The chip is asked on counts 0, 20, 40 and so on, and the passes between only count. A yes
    // posts the close event and returns the count to 0; a no counts on, so the next question comes
    // 20 passes later.
    if (oisInnerLoopSettleCount % patience == 0 &&
        pOis->OisInnerLoopSettled(oisInnerLoopSettleCount)) {
        OisInnerLoopPost(INNER_LOOP_CLOSE);
        oisInnerLoopSettleCount = 0;
    } else {
        ++oisInnerLoopSettleCount;
    }
}
