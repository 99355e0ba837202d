// The capture filter's share in steadying the lens: it paces the reading of positions while the
// host drives the actuator itself. The closed loops are the lens controller's.

#include "camera/filters/IC/core/common.h"

#include "camera/filters/IC/algorithms/corrections.h"
#include "camera/filters/LensController/CLensController.h"

using fsm::on, fsm::state;
using enum ic::ApsEvent;
using enum ic::ApsState;
using enum ic::OisEvent;
using enum ic::OisState;

// clang-format off
constinit const sCFSMElem CImageCaptureAbrin::icFSMDefinitionOIS[] = {
    sCFSMElem::Header("IC-OIS"),
    state<OIS_IDLE>,
        on<OIS_START,              OIS_WAIT_NEXT>,
        on<OIS_HALL_POS_AVAILABLE, OIS_IDLE>,
    state<OIS_WAIT_NEXT>,
        on<OIS_STOP,               OIS_IDLE>,
        on<OIS_NEXT,               OIS_WAIT_HALL_POS, &Self::FSMSOisEventProcessNext>,
    state<OIS_WAIT_HALL_POS>,
        on<OIS_STOP,               OIS_IDLE>,
        on<OIS_NEXT,               OIS_WAIT_HALL_POS, &Self::FSMSOisEventNextDropped>,
        on<OIS_HALL_POS_AVAILABLE, OIS_WAIT_NEXT,     &Self::FSMSOisEventHallReady>,
    sCFSMElem::End(),
};

constinit const sCFSMElem CImageCaptureAbrin::icFSMDefinitionAPS[] = {
    sCFSMElem::Header("IC-APS"),
    state<APS_IDLE>,
        on<APS_START,             APS_WAIT_NEXT>,
        on<APS_APS_POS_AVAILABLE, APS_IDLE>,
    state<APS_WAIT_NEXT>,
        on<APS_STOP,              APS_IDLE>,
        on<APS_NEXT,              APS_WAIT_APS_POS, &Self::FSMSApsEventProcessNext>,
    state<APS_WAIT_APS_POS>,
        on<APS_STOP,              APS_IDLE>,
        on<APS_NEXT,              APS_WAIT_APS_POS, &Self::FSMSApsEventNextDropped>,
        on<APS_APS_POS_AVAILABLE, APS_WAIT_NEXT>,
    sCFSMElem::End(),
};
// clang-format on

void CImageCaptureAbrin::OisStart(u32 rate) {
    if (ois.oisTimer == nullptr) ois.oisTimer = CSystemConfigurator::Instance()->ISPTimerGet();
    if (ois.oisTimer == nullptr) return;
    hOis->ControllerHandleSet(semaArray[ic::i2cSema]);
    hFSMOis.Post(ic::OisEvent::OIS_START);
    OisLoopRateAdjust(rate);
    ois.samples = 0;
    ois.state = ois.overridden;
}

int CImageCaptureAbrin::OisLoopRateAdjust(u32 rate) {
    PELLUM_CHECK_TEXT(ASSERT, "oisTimer != 0", ois.oisTimer != nullptr);
    const auto tick = [](unsigned long, void* filter) {
        static_cast<CImageCaptureAbrin*>(filter)->Signal(ic::oisTimerSema);
    };
    ois.oisTimer->Stop();
    return ois.oisTimer->Start(static_cast<u32>(ic::quotient(1'000'000'000, rate)),
                               CISPTimer::endless, tick, this);
}

void CImageCaptureAbrin::OisStop() {
    if (ois.oisTimer == nullptr) return;
    ic::timer_return(ois.oisTimer);
    ois.state = ois.stopped;
    hOis->OisStandby();
    hFSMOis.Post(ic::OisEvent::OIS_STOP);
}

void CImageCaptureAbrin::FSMSOisEventProcessNext() { hOis->OisTriggerPositionRead(); }
void CImageCaptureAbrin::FSMSApsEventProcessNext() { hAutoFocus->APSTriggerPositionRead(); }

void CImageCaptureAbrin::FSMSOisEventHallReady() {
    int x = 0, y = 0;
    hOis->OisGetPosition(&x, &y, false);
    ois.noGel.Add(static_cast<std::int16_t>(x / 256), static_cast<std::int16_t>(y / 256));
    ++ois.samples;
}

void CImageCaptureAbrin::OisModeSwitchSend(u32 mode, bool enter) {
    const u32 message[] = {ois.mode = mode, enter};
    if (streaming && outputPipe_[CIC_OUTPUT_LC] != nullptr &&
        !PostData(outputPipe_[CIC_OUTPUT_LC], message, sizeof(message)))
        PELLUM_WARNING(debugLevel_, "%s: Not able to send message to LensController!\n", NameGet());
}

void CImageCaptureAbrin::NoGelDetection() {
    if (ois.state == ois.stopped || ois.noGelDetected || ++ois.noGelFrames <= ois.noGelFrameLimit ||
        !ois.noGel.Swings(ois.noGelThreshold))
        return;
    PELLUM_WARNING(debugLevel_, "%s: the lens swings as if it had no gel", NameGet());
    if (hLensController != nullptr) hLensController->OisSafeControllerSelect(channel);
    ois.noGelFrames = 0;
    ois.noGelDetected = true;
}

void CImageCaptureAbrin::GaldrinBoostModeProcess() {
    const std::optional<u32> request = std::exchange(ois.boostRequest, {});
    if (request && hOis != nullptr && (std::exchange(ois.boost, *request) != 0) != (*request != 0))
        hOis->GaldrinBoostEnable(*request != 0);
}

void CImageCaptureAbrin::CameraAlignmentCalibrationDataSet(const void* data, std::size_t size) {
    if (data == nullptr || size < ic::alignment_record_size)
        return CAMERA_REFUSE("%s: an alignment of %zu bytes", NameGet(), size);
    std::array<u8, ic::alignment_identity_size> identity = {};
    if (hSensor != nullptr) hSensor->NVMDataGet(0, identity.data(), identity.size(), false);
    ois.alignment = ic::alignment_angles(
        camera::load<std::array<u8, ic::alignment_record_size>>(data), identity);
}
