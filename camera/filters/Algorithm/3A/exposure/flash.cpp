// A still with a flash: settle and save the exposure, measure under one or two pre-flashes, expose
// the main flash, and go back.

#include "camera/filters/Algorithm/3A/exposure/AEChannel.h"

using aaa::exposure::request_all, aaa::exposure::unity;

bool AEChannel::CmdMainFlashParamsSet(const sAEMainFlashParams& params) {
    if (!pCAE->SetMainFlashParamsSet(params)) return false;
    preflashRuns[0] = {params.uMinRunCntPreflash1, params.uMaxRunCntPreflash1};
    preflashRuns[1] = {params.uMinRunCntPreflash2, params.uMaxRunCntPreflash2};
    return true;
}

void AEChannel::CmdMainFlashParamsGet(sAEMainFlashParams& params) const {
    params.uMinRunCntPreflash1 = preflashRuns[0].least;
    params.uMaxRunCntPreflash1 = preflashRuns[0].most;
    params.uMinRunCntPreflash2 = preflashRuns[1].least;
    params.uMaxRunCntPreflash2 = preflashRuns[1].most;
    pCAE->GetMainFlashParams(params);
}

/// Each flash is announced with it. A bracket knows no pre-flash, and neither may meet the other.
/// A flash under way keeps what it has been announced with.
bool AEChannel::CmdManualFlashExposureSet(const sAEFlashManualExposure& manual) {
    constexpr u32 longestRest = 240; // of the strobe, after the last flash
    const bool measuring = State() >= STATE_AE_PREFLASH1 && State() <= STATE_AE_SUSPEND2;
    if (bracketingActive || measuring) return false;
    flashDue = longestRest;
    manualFlash = manual.enable != 0;
    pCAE->SetManualFlashExposure(manual);
    return true;
}

/// Counts a run.
bool AEChannel::HasConverged() {
    runsLeft.least -= runsLeft.least != 0;
    runsLeft.most -= runsLeft.most != 0;
    bool stable, overexposed, underexposed;
    pCAE->GetStability(stable, overexposed, underexposed);
    return runsLeft.least == 0 && (stable || overexposed || underexposed || runsLeft.most == 0);
}

// --- before the flash ----------------------------------------------------------------------------

/// A locked or biased exposure doesn't tell the room's light, so that has to be found first.
void AEChannel::CmdConvergeSaveAEParam(bool immediate) {
    constexpr u8 longest = 4;
    if (Flashes() && !stopped) return; // what it has saved is still needed
    ShowsBracket() ? pCAE->AmbientParamsSet(beforeBracket) : pCAE->StoreAEParamsAmbient();
    const bool settled = !lock && !immediate && !ShowsBracket() && pCAE->GetExposureBias() == unity;
    // Who follows another camera measures nothing, nor does anybody by dots.
    if (stopped || !masterCam || !Measures() || settled || State() != STATE_AE_NORMAL ||
        !owner.WaitForFrames(*this))
        return pCAE->StoreAEParamsWithFlashOff();
    pCAE->SetExposureBiasInternal(unity, biasTransition, false);
    pCAE->SetFlashRestorePending(true);
    runsLeft = {0, immediate ? u8{0} : longest};
    Post(EV_FORCE_TO_STABLE);
}

void AEChannel::SettlingEnd() {
    pCAE->SetFlashRestorePending(false);
    BiasRestore();
    HeldRestore();
    Post(EV_FORCE_TO_STABLE_DONE);
}

int AEChannel::FSMForceToStable() {
    if (!Process(Purpose::settle)) {
        if (masterCam && Measures()) return 0;
        // Since it was asked, another camera has taken the lead, or the projector plays only dots.
        pCAE->StoreAEParamsWithFlashOff();
        SettlingEnd();
        owner.EndWait(*this, true);
        return 0;
    }
    const bool converged = HasConverged();
    if (converged) {
        pCAE->StoreAEParamsWithFlashOff();
        SettlingEnd();
        // What follows at once, a lock or a burst, is to find the preview's exposure.
        SendDue();
        NumberResult();
    }
    if (runsLeft.most + 1 == preflashRuns[0].most) frame->result.updateFlags |= request_all;
    PostResult();
    if (converged) owner.EndWait(*this, true);
    return 0;
}

// --- pre-flashes ---------------------------------------------------------------------------------

void AEChannel::InitForPreflash(bool first) {
    flashDue = 0;
    if (first) { // its frame still has the preview's exposure
        pCAE->SetCurrentEITUpdateParam(frame->meta.ae);
        pCAE->StoreAEParamsAmbient();
        if (lockPending) CompleteLock();
        pCAE->BeginFlash();
    }
    firstPreflash = first;
    runsLeft = preflashRuns[!first];
    flashRatioA = frame->meta.flash.flashRatioA;
    flashRatioB = frame->meta.flash.flashRatioB;
    restoreQueued = false;
    pCAE->SetExposureBiasInternal(unity, biasTransition, false);
    pCAE->SetFlashRestorePending(true);
}

int AEChannel::FSMProcessPreflash() {
    if (!Process(Purpose::preflash)) return 0;
    sAEMetaDataExt& result = frame->result;
    result.flashUpdate = HasConverged() || manualFlash;
    if (result.flashUpdate) {
        pCAE->StoreAEParamsWithPreflash();
        pCAE->GetBrightnessDiff(flashRatioA, flashRatioB, firstPreflash);
        pCAE->GetMainFlashBrightnessInfo(result.flashRecord.mainFlashBrightness,
                                         result.flashRecord.mainFlashBrightnessDiff);
    }
    result.updateFlags |= AE_REQUEST_FLASH;
    PostResult();
    return 0;
}

int AEChannel::FSMCheckAEDone() {
    if (!frame->result.flashUpdate) return 0;
    Post(firstPreflash ? EV_AE_SUSPEND1 : EV_AE_SUSPEND2);
    pCAE->SetFlashRestorePending(false);
    AE_MESSAGE("%s: AE%d finished!", NameGet(), firstPreflash ? 1 : 2);
    return 0;
}

// --- the main flash ------------------------------------------------------------------------------

int AEChannel::FSMCalcParamsMainFlash() {
    constexpr u8 forMainFlash = 2;
    HostLockedSet(false);
    if (bFirstFrame || !IsApplied()) {
        AE_MESSAGE("%s: Calc Main: Frame skipped.", NameGet());
        return 0;
    }
    sAEMetaDataExt& result = frame->result;
    pCAE->AdjustParamsForMainFlash(result);
    pCAE->GetMetaData(frame->meta, result, frame->hostAE, &frame->meta.flash);
    pCAE->GetMainFlashBrightnessInfo(result.flashRecord.mainFlashBrightness,
                                     result.flashRecord.mainFlashBrightnessDiff);
    pCAE->ManualFlashExposureOverride(result);
    result.flashUpdate = forMainFlash;
    result.updateFlags = request_all | AE_REQUEST_FLASH;
    result.counter = ++updatesSent;

    // A timed flash lights one frame, so the way back has to follow it at once.
    restoreQueued = result.flashRecord.flashTimed;
    if (restoreQueued) {
        pCAE->AddRestoreParamsForMainFlash(result, lock ? &lock->held : nullptr);
        updatesSent += result.bracketFrameCount - 1;
    }
    ProcessMatchingSlave();
    AE_MESSAGE("%s: Calc Main: Exp %d, AGain %#X, DGain %#X, VFrmHeight %d\n", NameGet(),
               result.exposure, result.gainAnalog, result.gainDigi, result.vFrameSize);
    PostResult();
    return 0;
}

int AEChannel::FSMSkipFrameUnderMainFlash() {
    Process(Purpose::skip);
    HostLockedSet(false);
    PostResult();
    return 0;
}

int AEChannel::FSMFlashRestore() {
    sAEMetaDataExt& result = frame->result;
    // The next one may have been announced under its light, or this one may begin anew.
    flashDue = std::max<u32>(flashDue, FlashBeginsAnew());
    pCAE->SetFlashRestorePending(false);
    BiasRestore();
    EstimateSceneBrightness();
    HostLockedSet(false);
    pCAE->SetRequestCounter(updatesSent);
    pCAE->RestoreFlashOffAEParams(frame->meta, result, frame->hostAE, lock ? &lock->held : nullptr,
                                  &frame->meta.flash);
    restorePending = true;
    // A batch has one ratio for all its frames, and the pre-flash has changed it.
    const bool isBack = result.ev0Ratio == frame->meta.ae.ev0Ratio;
    if (std::exchange(restoreQueued, false) && isBack) {
        result.updateFlags = 0;
        result.ev0Ratio = unity;
    } else {
        result.updateFlags |= request_all;
    }
    NumberResult();
    ProcessMatchingSlave();
    PostResult();
    return 0;
}
