// The machine "ICFlash": one or two pre-flashes under which the 3A measure, a dark pause, the main
// flash under the sensor's pulse, and a rest for the strobe.
//
// The actions write flash.record, and each frame gets a copy when it is prepared.

#include "camera/filters/IC/core/common.h"

using fsm::on, fsm::state;
using enum ic::FlashState;
using enum ic::FlashEvent;

// clang-format off
constinit const sCFSMElem CImageCaptureAbrin::icFSMDefinitionFlash[] = {
    sCFSMElem::Header("ICFlash"),
    state<STROBE_OFF>,
        on<STROBE_FRAMEDONE,           STROBE_OFF,                         &Self::FSMFlashOffFrameDone>,
        on<STROBE_START,               STROBE_IDLE>,
    state<STROBE_IDLE>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_FRAMEDONE,           STROBE_PREFLASH1,                   &Self::FSMFlashPreflash1Start>,
    state<STROBE_PREFLASH1>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_AE_UPDATED,          STROBE_PREFLASH1,                   &Self::FSMFlashPreflash1AEUpdate>,
        on<STROBE_AWB_UPDATED,         STROBE_PREFLASH1,                   &Self::FSMFlashPreflash1AWBUpdate>,
        on<STROBE_DO_PREFLASH2,        STROBE_PREFLASH2,                   &Self::FSMFlashPreflash2Start>,
        on<STROBE_PREFLASH_DONE,       STROBE_MAINFLASH_DELAY,             &Self::FSMPreflashDone>,
    state<STROBE_PREFLASH2>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_AE_UPDATED,          STROBE_PREFLASH2,                   &Self::FSMFlashPreflash2AEUpdate>,
        on<STROBE_AF_UPDATED,          STROBE_PREFLASH2,                   &Self::FSMFlashPreflashAFUpdate>,
        on<STROBE_AWB_UPDATED,         STROBE_PREFLASH2,                   &Self::FSMFlashPreflash2AWBUpdate>,
        on<STROBE_PREFLASH_DONE,       STROBE_MAINFLASH_DELAY,             &Self::FSMPreflashDone>,
    state<STROBE_MAINFLASH_DELAY>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_DELAY_DONE,          STROBE_MAINFLASH_W_AE_DONE,         &Self::FSMPMainflashDelayDone>,
    state<STROBE_MAINFLASH_W_AE_DONE>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_AE_UPDATED,          STROBE_MAINFLASH_W_AEUPDATE_SENT,   &Self::FSMPMainflashAEDone>,
    state<STROBE_MAINFLASH_W_AEUPDATE_SENT>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_FRAME_LOST,          STROBE_W_LINK,                      &Self::FSMFlashFrameLost>,
        on<STROBE_3A_SETTING_APPLIED,  STROBE_W_CONTEXT_SWITCH_DONE>,
        on<STROBE_CONTEXT_SWITCH_DONE, STROBE_W_3A_APPLED>,
    state<STROBE_W_CONTEXT_SWITCH_DONE>,
        on<STROBE_FRAMEDONE,           STROBE_W_CONTEXT_SWITCH_DONE>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_FRAME_LOST,          STROBE_W_LINK,                      &Self::FSMFlashFrameLost>,
        on<STROBE_RVSYNC,              STROBE_W_CONTEXT_SWITCH_DONE>,
        on<STROBE_CONTEXT_SWITCH_DONE, STROBE_W_FULLY_EXPOSED_FRAME_START, &Self::FSMFlashMainFlashSettingApplied>,
    state<STROBE_W_3A_APPLED>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_FRAME_LOST,          STROBE_W_LINK,                      &Self::FSMFlashFrameLost>,
        on<STROBE_3A_SETTING_APPLIED,  STROBE_W_FULLY_EXPOSED_FRAME_START, &Self::FSMFlashMainFlashSettingApplied>,
    state<STROBE_W_FULLY_EXPOSED_FRAME_START>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_FRAME_LOST,          STROBE_W_LINK,                      &Self::FSMFlashFrameLost>,
        on<STROBE_RVSYNC,              STROBE_MAINFLASH_AE>,
    state<STROBE_MAINFLASH_AE>,
        on<STROBE_FRAMEDONE,           STROBE_MAINFLASH_AE,                &Self::FSMFlashMainFlash1FrameDone>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_FRAME_LOST,          STROBE_W_LINK,                      &Self::FSMFlashFrameLost>,
        on<STROBE_MAINFLASH_AE_DONE,   STROBE_MAINFLASH_AWB,               &Self::FSMFlashMainFlash1Done>,
    state<STROBE_MAINFLASH_AWB>,
        on<STROBE_FRAMEDONE,           STROBE_MAINFLASH_AWB,               &Self::FSMFlashMainFlash2FrameDone>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_FRAME_LOST,          STROBE_W_LINK,                      &Self::FSMFlashFrameLost>,
        on<STROBE_STOP,                STROBE_CHARGING,                    &Self::FSMFlashMainFlash2Done>,
    state<STROBE_W_LINK>,
        on<STROBE_FRAMEDONE,           STROBE_PENDING_ON_CHARGING,         &Self::FSMFlashRepeat>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
    state<STROBE_CHARGING>,
        on<STROBE_FRAMEDONE,           STROBE_CHARGING,                    &Self::FSMFlashOffFrameDone>,
        on<STROBE_DELAY_DONE,          STROBE_OFF,                         &Self::FSMFlashOffFrameDone>,
        on<STROBE_START,               STROBE_PENDING_ON_CHARGING>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
    state<STROBE_PENDING_ON_CHARGING>,
        on<STROBE_FRAMEDONE,           STROBE_PENDING_ON_CHARGING,         &Self::FSMFlashOffFrameDone>,
        on<STROBE_RESET,               STROBE_OFF,                         &Self::FSMFlashReset>,
        on<STROBE_STOP,                STROBE_CHARGING,                    &Self::FSMFlashWithdraw>,
        on<STROBE_DELAY_DONE,          STROBE_IDLE>,
    sCFSMElem::End(),
};
// clang-format on

namespace {

using enum ic::Flash::Phase;

/// In these modes the stabiliser changes its control for the still, and needs time to settle.
constexpr bool stabiliser_switches(ic::u32 mode) { return mode == 1 || mode == 8; }

/// The output stays on for so many, without a pulse.
constexpr ic::u32 frames_without_pulse = 4;

/// The host can set the period, and less than two frames would leave none for the still.
ic::u32 frames_lit() { return std::max(CStrobeDriver::strobe_hi_period_frames, 2u) - 1; }

} // namespace

void CImageCaptureAbrin::FlashDescribe(sMetaData& meta) {
    const CImageCaptureAbrin& lit = FlashCamera();
    const sFlashMetaData& record = meta.flash = lit.flash.record;
    meta.strobeActive = record.active;
    meta.strobeRequest =
        record.active ? static_cast<u16>(std::max(record.flashPhase, record.measurementPhase)) : 0;
    meta.tm.bFlashCapture = record.flashState;
    if (&lit == this && record.active) meta.flash.kind = 1;
    if (flash.focusWanted) meta.af.flashFocusCanStart = 1, meta.af.flashFocusDone = 0;
}

/// One that the 3A don't answer would never end: its light would burn on, and a held sender would
/// keep even the stop out. Frames at rest have no statistics to answer.
void CImageCaptureAbrin::FlashAge() {
    constexpr u32 usualRate = 30 * 256;
    // In seconds: 240 frames, but no less because the sensor is fast.
    const double patience = 240 * 256.0 / std::clamp(currentFrameRate, 256u, usualRate);
    const double age = ic::seconds(IspTimeCodeGet() - flash.strobeTimes[0]);
    if (!flash.record.active || (age < patience && !Rests())) return;
    PELLUM_ERROR(debugLevel_, "%s: nobody measures the flash, it ends without a still", NameGet());
    hFSMFlash.Post(STROBE_RESET);
}

/// The 3A have stopped. What they have measured is enough for a main flash that has begun.
void CImageCaptureAbrin::FlashGiveUp() {
    if (hFSMFlash.In(STROBE_IDLE, STROBE_PREFLASH1, STROBE_PREFLASH2, STROBE_MAINFLASH_DELAY,
                     STROBE_MAINFLASH_W_AE_DONE, STROBE_W_LINK))
        hFSMFlash.Post(STROBE_RESET);
    else if (hFSMFlash.In(STROBE_PENDING_ON_CHARGING))
        hFSMFlash.Post(STROBE_STOP); // the strobe still needs its rest
}

void CImageCaptureAbrin::FlashDelayStart(u32 milliseconds) {
    PELLUM_CHECK_TEXT(ASSERT, "handle != NULL", pTimer != nullptr);
    port::start_timer(pTimer, std::max(milliseconds, 1u), 0, semaArray[ic::flashDelaySema]);
}

/// A light of one colour is told the light that the scene is shown in, which in the dark isn't what
/// white balance has measured.
void CImageCaptureAbrin::StrobeColorMatch() {
    const sAWBMetaData& awb = currSetting->awb;
    const eFlashLEDType type = hStrobe->GetLEDType();
    const bool plain = type == FLASH_LED_TYPE_GPIO || type == FLASH_LED_TYPE_SINGLE_LED ||
                       type == FLASH_LED_TYPE_DISPLAY;
    hStrobe->SetCCT(plain ? awb.illuminantCCT : ic::gain16(awb.cct), currSetting->ae.luxLevel);
}

void CImageCaptureAbrin::FlashWhitePointRecord(u32 currents) {
    sFlashMetaData& record = flash.record;
    hStrobe->GetWhitePointProjector(currents, &record.intensity, &record.warmFraction,
                                    &record.ledType, &record.ledCalib);
}

void CImageCaptureAbrin::FlashEnd() {
    // In its rest the light is out already, and what shines is another camera's torch.
    if (HasFlash() && flash.record.active) hStrobe->Standby(true);
    if (hSensor != nullptr && streaming) hSensor->FlashOutRequest(false);
    flash.record = {};
    flash.record.flashPhase = flash.record.measurementPhase = flash.record.exposurePhase = done;
    flash.inProgress = flash.focusWanted = flash.contextSwitchNeeded = false;
}

void CImageCaptureAbrin::FSMFlashReset() {
    port::stop_timer(pTimer);
    port::clear(semaArray[ic::flashDelaySema]);
    FlashEnd();
    FSMFlashOffFrameDone();
    Answer(ic::Awaited::flash);
}

void CImageCaptureAbrin::FSMFlashWithdraw() {
    flash.inProgress = false;
    flash.record.active = 0;
}

void CImageCaptureAbrin::FSMFlashOffFrameDone() {
    constexpr u32 usualMode = 4;
    if (stabiliser_switches(ois.mode) && hOis != nullptr) {
        TriggerOisModeSwitchExit();
        ois.mode = usualMode;
    }
    if (std::exchange(flash.supplyTold, false)) ic::rail_on(0, POWER_RAIL_FLASH);
}

// --- pre-flashes ---------------------------------------------------------------------------------

void CImageCaptureAbrin::FSMFlashPreflash1Start() {
    TracePoint(KTRACE_EVENT_PREFLASH1_START);
    ic::rail_off(0, POWER_RAIL_FLASH);
    flash.supplyTold = true;
    flash.afDone = 0;
    flash.strobeTimes = {IspTimeCodeGet(), 0};
    FSMFlashPreflashCommon();
    sFlashMetaData& record = flash.record;
    record.flashPhase = record.exposurePhase = preflash1;
    record.active = 1;
    record.kind = flash.request.multiCamera;
    record.redEyeMode = flash.request.auxFrameType;
}

void CImageCaptureAbrin::FSMFlashPreflashCommon() {
    flash.record.flashRatioA = flash.record.flashRatioB = ic::unity;
    if (!HasFlash()) return;
    StrobeColorMatch();
    const u32 main = hStrobe->GetCStrMax();
    FlashWhitePointRecord(main);
    hStrobe->SetPreFlash(hStrobe->GetCPreMax());
    TracePoint(KTRACE_EVENT_PREFLASH_ON);
    // The host's limit may have left less of it.
    flash.record.flashRatioA = hStrobe->gStrLookup(hStrobe->GetCPreMax(), main);
}

void CImageCaptureAbrin::FSMFlashPreflashAEUpdate(u32 phase, u32 measurement) {
    TracePoint(phase == settle1 ? KTRACE_EVENT_PREFLASH1_AE_DONE : KTRACE_EVENT_PREFLASH2_AE_DONE);
    flash.record.flashPhase = phase;
    flash.record.measurementPhase = measurement;
}

void CImageCaptureAbrin::FSMFlashPreflash1AEUpdate() {
    FSMFlashPreflashAEUpdate(settle1, preflash1);
}

void CImageCaptureAbrin::FSMFlashPreflash2AEUpdate() {
    FSMFlashPreflashAEUpdate(settle2, preflash2);
}

void CImageCaptureAbrin::FSMFlashPreflash1AWBUpdate() {
    TracePoint(KTRACE_EVENT_PREFLASH1_AWB_DONE);
    flash.record.measurementPhase = settle1;
    const bool focuses = flash.request.autofocus && hAutoFocus != nullptr;
    hFSMFlash.Post(focuses ? STROBE_DO_PREFLASH2 : STROBE_PREFLASH_DONE);
}

void CImageCaptureAbrin::FSMFlashPreflash2Start() {
    TracePoint(KTRACE_EVENT_PREFLASH2_START);
    flash.focusWanted = true;
    flash.afDone = 0;
}

void CImageCaptureAbrin::FSMFlashPreflashAFUpdate() {
    if (std::exchange(flash.afDone, 0) == 0) return;
    TracePoint(KTRACE_EVENT_PREFLASH_AF_DONE);
    FSMFlashPreflashCommon();
    flash.record.flashPhase = flash.record.exposurePhase = preflash2;
}

void CImageCaptureAbrin::FSMFlashPreflash2AWBUpdate() {
    TracePoint(KTRACE_EVENT_PREFLASH2_AWB_DONE);
    flash.record.measurementPhase = settle2;
    hFSMFlash.Post(STROBE_PREFLASH_DONE);
}

void CImageCaptureAbrin::FSMPreflashDone() {
    constexpr u32 settling = 50; // ms
    TracePoint(KTRACE_EVENT_PREFLASH_DONE);
    if (HasFlash()) {
        TracePoint(KTRACE_EVENT_PREFLASH_TORCH_OFF);
        hStrobe->Standby(true);
        flash.strobeTimes[1] = IspTimeCodeGet();
    }
    flash.record.exposurePhase = dark;
    const u32 mode = flash.request.stabiliserBracketingMode;
    const bool switches = stabiliser_switches(mode) && hOis != nullptr;
    if (switches) TriggerOisModeSwitchEnter(mode);
    FlashDelayStart(std::max<u32>(flash.request.delay, switches ? settling : 0));
}

// --- the main flash ------------------------------------------------------------------------------

void CImageCaptureAbrin::FSMPMainflashDelayDone() {
    TracePoint(KTRACE_EVENT_MAINFLASH_DELAY_DONE);
    TracePoint(KTRACE_EVENT_MAIN_FLASH_AE);
    flash.record.flashPhase = mainFlash;
}

/// The time between two frames is for the trigger. With the pulse's registers it can be too short.
void CImageCaptureAbrin::FSMPMainflashAEDone() {
    if (!flash.contextSwitchNeeded) hFSMFlash.Post(STROBE_CONTEXT_SWITCH_DONE);
    TracePoint(KTRACE_EVENT_MAIN_FLASH_AE_DONE);
    // A reset would take the pulse with it.
    flash.pulseIsSet =
        !IsBeingProgrammed() && CStrobeDriver::strobe_hi_period_frames != frames_without_pulse;
    if (flash.pulseIsSet) FlashPulseConfigure();
}

/// The host's, if it asks for one: most leave the field empty, and nobody wants a dark flash.
ic::u32 CImageCaptureAbrin::MainFlashLevel(u32 most) const {
    constexpr u32 automatic = 0xFFFF;
    const u32 wanted = flash.request.mainFlashLevel, scale = flash.aeRecord.flashPowerScale;
    if (wanted != 0 && wanted != automatic) return wanted;
    return scale != 0 ? hStrobe->AdjustMainFlash(ic::gain16(scale), most) : most;
}

/// The frame that starts next is exposed already. The pulse is for the one after it.
void CImageCaptureAbrin::FSMFlashMainFlashSettingApplied() {
    TracePoint(KTRACE_EVENT_MAIN_FLASH_ON);
    flash.record.exposurePhase = mainFlash;
    if (HasFlash()) {
        const u32 most = hStrobe->GetCStrMax();
        hStrobe->SetStrobe(MainFlashLevel(most));
        unsigned int total = 0, cool = 0;
        hStrobe->LEDConvertStrobeRegisterToCurrents(most, &total, &cool);
        hStrobe->StrobeCurrentSet(static_cast<u16>(total), static_cast<u16>(cool));
        FlashWhitePointRecord(most);
    }
    if (CStrobeDriver::strobe_hi_period_frames == frames_without_pulse) {
        hSensor->FlashOutRequest(true);
        return;
    }
    if (!flash.pulseIsSet) FlashPulseConfigure();
    hSensor->FlashOutTrigger();
}

/// The pulse counts from the start of the first row's exposure. It covers all rows' exposures, or
/// in slow sync lies at the end of the time that they have in common.
void CImageCaptureAbrin::FlashPulseConfigure() {
    constexpr float lead = 1800, tail = 600; // µs
    const sAEFlashRecord& plan = flash.aeRecord;
    // The sensor reads all its rows, whatever the crop.
    const u32 readout = arch::saturate<u32>(hSensor->MicrosecondPerHLineGet() *
                                            static_cast<float>(SensorConfig().height));
    if (!plan.flashTimed) {
        // Another configuration may have made it longer than planned. Ahead of the photograph, the
        // record still tells the frame before it.
        const u32 integration = flash.pulseIsSet
                                    ? plan.exposureUs
                                    : std::max(plan.exposureUs, currSetting->ae.integrationTimeUs);
        const auto lit = static_cast<float>(integration + readout);
        return hSensor->FlashOutPulseConfig(-lead, lead + lit + tail);
    }
    // The sensor's longest frame may cut the exposure, and gain makes up for that. So the pulse
    // keeps its share of it.
    const u32 longest = MicrosecondsOf(AdjustExposure(ic::none32, LongestFrame())),
              integration = std::min(plan.exposureUs, longest),
              on = static_cast<u32>(
                  ic::quotient(u64{plan.flashDelayUs} * integration, plan.exposureUs)),
              margin = plan.flashTimingA;
    CLogger::Print("%s: Slow sync integration %d us, onTime %d us margin %d", NameGet(),
                   integration, on, margin);
    if (readout + margin + on > integration)
        PELLUM_ERROR(debugLevel_, "%s: FlashOn(%d) too long,  exposure(%d), readout %u margin %d",
                     NameGet(), on, integration, readout, margin);
    hSensor->FlashOutPulseConfig(static_cast<float>(integration) - static_cast<float>(margin + on),
                                 static_cast<float>(on));
}

void CImageCaptureAbrin::FSMFlashMainFlash1FrameDone() {
    if (const std::size_t rows = exposure.aeUpdateQueue.UpdateQueueSize())
        PELLUM_MESSAGE(debugLevel_, "Main flash exposure setting delayed %d frame",
                       static_cast<int>(rows));
    PELLUM_CHECK_TEXT(ASSERT, "h->hSensor->ExposureUpdateDelayGet() == 1",
                      hSensor->ExposureUpdateDelayGet() == 1);
    TracePoint(KTRACE_EVENT_MAIN_FLASH_AE_APPLIED);
    hFSMFlash.Post(STROBE_MAINFLASH_AE_DONE);
}

void CImageCaptureAbrin::FSMFlashMainFlash1Done() {
    TracePoint(KTRACE_EVENT_MAIN_FLASH_AWB);
    sFlashMetaData& record = flash.record;
    record.mainFlashValues[0] = flash.aeRecord.mainFlashBrightnessDiff;
    record.mainFlashValues[1] = flash.aeRecord.mainFlashBrightness;
    record.flashValue = flash.aeRecord.sceneBrightness;
    record.measurementPhase = mainFlash;
    flash.awbReceived = false;
    flash.framesLeft = frames_lit();
    ++record.mainFlashFired;
    record.flashState = flash.framesLeft == 1;
}

void CImageCaptureAbrin::FSMFlashMainFlash2FrameDone() {
    if (--flash.framesLeft == 0) {
        TracePoint(KTRACE_EVENT_MAIN_FLASH_STOP);
        return hFSMFlash.Post(STROBE_STOP);
    }
    ++flash.record.mainFlashFired;
    if (flash.framesLeft != 1) return;
    if (!flash.awbReceived)
        PELLUM_ERROR(debugLevel_, "%s Missing AWB for the flash image. ", NameGet());
    TracePoint(KTRACE_EVENT_MAIN_FLASH_TAKE_FINAL);
    flash.record.flashPhase = done;
    flash.record.flashState = 1;
}

void CImageCaptureAbrin::FSMFlashMainFlash2Done() {
    TracePoint(KTRACE_EVENT_MAIN_FLASH_OFF);
    if (HasFlash()) {
        constexpr u32 usualRest = 200; // ms
        unsigned int duration = 0, dutyPercent = 0;
        hStrobe->DurationGet(&duration, &dutyPercent);
        const u64 rest = ic::quotient(u64{flash.record.mainFlashFired} * 256 * 1000 * 100,
                                      u64{dutyPercent} * currentFrameRate);
        FlashDelayStart(duration != ic::none32 ? static_cast<u32>(rest) : usualRest);
    } else {
        hFSMFlash.Post(STROBE_DELAY_DONE);
        Answer(ic::Awaited::flash);
    }
    FlashEnd();
    TracePoint(KTRACE_EVENT_FLASH_CAPTURE_DONE);
}

// --- a photograph that is lost -------------------------------------------------------------------

/// The flash begins anew. Meanwhile the history and focus count on it, but exposure and white
/// balance have to come back from this one.
void CImageCaptureAbrin::FSMFlashFrameLost() {
    PELLUM_ERROR(debugLevel_, "%s: the flash's frame is lost", NameGet());
    FlashEnd();
    flash.inProgress = true;
    flash.record.active = 1;
    flash.request.autofocus = 0; // the lens has stayed where it was
}

/// After the strobe's rest, and only once: its current may be what breaks the link.
void CImageCaptureAbrin::FSMFlashRepeat() {
    constexpr u32 restPerFrame = 10;
    FlashDelayStart(static_cast<u32>(
        ic::quotient(u64{restPerFrame} * frames_lit() * 256'000, currentFrameRate)));
    if (std::exchange(flash.repeated, true)) hFSMFlash.Post(STROBE_STOP);
}
