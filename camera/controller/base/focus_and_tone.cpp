// What the controller tells the filters for focus, lens shading and tone.

#include "camera/bases/CICBase.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/3A/CLTM.h"
#include "camera/filters/Algorithm/3A/CToneCurve.h"
#include "camera/filters/Algorithm/LensShading/CLSC.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/records/host/metadata.h"
#include "camera/wire/properties.h"

using camera::must;

// --- focus ---------------------------------------------------------------------------------------

void CDSControllerBase::DefaultSetupAF(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    const sFocusPeakTrackingSpeedTable* const ptSpeedTable = Tuning(ch).PeakTrackingSpeedTable();
    PELLUM_CHECK(ASSERT, ptSpeedTable != 0);
    must(chDescr.hAF->FocusPeakTrackingSpeedTableSet(ch, ptSpeedTable));
    // In thousandths of the picture, this leaves a margin of 50 on each side, since 50 + 900 =
    // 950.
    chDescr.windowAF[0] = {50, 50, 900, 900};
    chDescr.windowAFFlags[0] = true;
    // To phase detection, which keeps the last session's tap, that window would be another one.
    must(hPDAF->setUserDefinedROI(ch, {}, {}, true));
    must(hPDAF->setVisibleRect(ch, {}));
    // The host may have this section on since an earlier session.
    std::uint32_t shown = CISP_META_DATA_FOCUS_PIXELS;
    // The variable goes in as the section that is asked about and comes back as its switch, so it
    // has to be set before the call.
    must(chDescr.hIC->PropertyRead(ch, camera::property::metadata_section, &shown));
    must(hPDAF->setDebug(ch, 1, shown != 0));
}

int CDSControllerBase::AFTriggerSet(const sCIspCmdDestination& dest) {
    // A trigger counts for the group when the command says so, or when cameras run in step and
    // one-shot focus is set to be shared.
    const bool group = dest.group || (msSyncActive && groupOneShotAF);
    // All cameras share the switch: a front one mustn't take the rear pair's focus apart.
    const bool rearPair = RunsInStep(WIDE_CAM_CH) || RunsInStep(TELE_CAM_CH);
    // A front camera's own trigger is dropped with a 0, so the caller sees success although the
    // property hasn't been written. A grouped trigger goes through from any camera.
    if (!group && rearPair && !camera::is_rear(dest.channel)) return 0;
    return channelInfo[dest.channel].hAF->PropertyWrite(dest.channel, AF_PROPERTY_MULTI_CAMERA,
                                                        group, PELLUM_FOR_EVER);
}

int CDSControllerBase::AFOneShot(std::size_t ch) {
    const Channel& chDescr = channelInfo[ch];
    // The flag is worked out anew before each one-shot, and is true while auto exposure is off or
    // held. A later change of either reaches the filter only with the next one-shot.
    must(chDescr.hIC->HighFPSAFRestoreAEEnable(ch, !chDescr.aeEnabled || chDescr.aeSuspended));
    return chDescr.hAF->OneShot(ch, true);
}

int CDSControllerBase::AFPeakTrackingEnable(std::size_t ch, bool on) {
    return channelInfo[ch].hAF->PeakTrackingEnable(ch, on, true);
}

int CDSControllerBase::AFPeakTrackingStart(std::size_t ch, std::uint32_t first,
                                           std::uint32_t second) {
    return channelInfo[ch].hAF->PeakTrackingStart(ch, first, second, true);
}

int CDSControllerBase::AFFocusModeSet(std::size_t ch, std::uint16_t mode) {
    return channelInfo[ch].hAF->FocusModeSet(ch, mode, true);
}

int CDSControllerBase::AFFocusModeGet(std::size_t ch, std::uint16_t* mode) {
    return channelInfo[ch].hAF->FocusModeGet(ch, mode);
}

int CDSControllerBase::AFOverrideFocusPos(std::size_t ch, std::uint16_t position) {
    return channelInfo[ch].hAF->FocusPosOverride(ch, position, true);
}

bool CDSControllerBase::WindowParamsValidate(const sCIspRectNormalized& window) {
    constexpr int whole = 1000;
    // True means that the window can't be used. An empty one fails, and so does x = 600 with a
    // width of 500, as 1100 is past the edge. A window that ends exactly at 1000 passes.
    return window.width == 0 || window.height == 0 || window.x + window.width > whole ||
           window.y + window.height > whole;
}

// --- lens shading --------------------------------------------------------------------------------

void CDSControllerBase::DefaultSetupLSC(std::size_t ch) {
    CLSC& shading = *channelInfo[ch].hLSC;
    CSensorTuningParam& tuning = Tuning(ch);
    must(shading.LensShadingEnableSet(true, true));
    // The host's table outlives its session, and the filter doesn't.
    if (channelInfo[ch].aeCustomTable.HasOwnShading())
        shading.LensShadingModulationModeSelect(LS_MODULATION_BUILT_IN);
    // The tuning may have no table, and then none is set here. The lux table goes along with the
    // main one and isn't set by itself.
    if (const sLSCModulationTable* const table = tuning.LSCModulationTable())
        must(shading.LensShadingModulationTableSet(table, tuning.LSCLuxModulationTable()));
    must(shading.ALSCOperationModeSet(eALSCOpMode{0}, true));
    must(shading.ALSCCTFilterSet(eALSCCCTFilter{1}, true));
    must(shading.ALSCCTThresholdSet(50, true));
    must(shading.ALSCCTConvSpeedSet(64, 256, true));
    // The last call leaves this part switched off. The mode, filter, threshold and speed set above
    // are then already in place for whoever enables it.
    must(shading.ALSEnableSet(false, eCIspALSMethod{1}, true));
}

// --- tone ----------------------------------------------------------------------------------------

void CDSControllerBase::DefaultSetupToneCurve(std::size_t ch) {
    constexpr std::uint32_t low_limit_property = 0xA21, high_limit_property = 0xA22;
    CToneCurve& curve = *channelInfo[ch].hGammaCurve;
    CSensorTuningParam& tuning = Tuning(ch);
    const sToneCurveLuxAdapationTable* const tables = tuning.ToneCurveLuxAdapationTable();
    const sToneCurveLuxAdapationTableBias* const biases = tuning.ToneCurveLuxAdaptationTableBias();
    // Entry k of one array belongs to entry k of the other, so the curve gets them only when both
    // exist. Each has to hold TONE_CURVE_PARAM_TOT entries.
    if (tables != nullptr && biases != nullptr)
        for (std::uint32_t k = 0; k < TONE_CURVE_PARAM_TOT; ++k)
            must(curve.LuxAdaptationTableSet(eToneCurveParam{k}, &tables[k], &biases[k]));

    int low = 0, high = 0;
    // Without limits in the tuning, both properties keep what they have. The zeros above must not
    // be written in their place.
    if (tuning.ExposureLimit(&low, &high) != 0) return;
    curve.PropertyWrite(low_limit_property, static_cast<std::uint32_t>(low), PELLUM_FOR_EVER);
    curve.PropertyWrite(high_limit_property, static_cast<std::uint32_t>(high), PELLUM_FOR_EVER);
}

int CDSControllerBase::ToneCurveEnable(std::size_t ch, bool on) {
    Channel& chDescr = channelInfo[ch];
    // The wish is noted before the choice of filter, whichever of the two makes the curve now.
    // LTMRGBToneCurveEnable and ToneCurveHold read it later to decide whether a curve has to run.
    chDescr.toneCurveEnabled = on;
    if (on) chDescr.toneCurveSuspended = false; // it ends a hold
    // Both flags have to be set for the local tone mapping to be the one that makes the curve.
    // Otherwise the order goes to the tone-curve filter.
    if (chDescr.ltmRgbToneCurveEnabled && chDescr.ltmEnabled)
        return on ? chDescr.hLTM->StartRGBToneCurve() : chDescr.hLTM->StopRGBToneCurve();
    return on ? chDescr.hGammaCurve->UpdateResume(true) : chDescr.hGammaCurve->UpdateSuspend(true);
}

/// While the local tone mapping makes the curve, this is for the time after.
int CDSControllerBase::ToneCurveHold(Channel& chDescr, bool hold) {
    if (chDescr.ltmRgbToneCurveEnabled && chDescr.ltmEnabled) {
        // It has begun under the hold, with its default curve.
        const bool ends = !hold && std::exchange(chDescr.toneCurveSuspended, false);
        // Only the end of a real hold starts the curve, and only if it is enabled. The exchange
        // clears the flag, so a second release does nothing. A new hold isn't noted on this path
        // and gives 0.
        return ends && chDescr.toneCurveEnabled ? chDescr.hLTM->StartRGBToneCurve() : 0;
    }
    chDescr.toneCurveSuspended = hold;
    return hold ? chDescr.hGammaCurve->UpdateSuspend(true)
                : chDescr.hGammaCurve->UpdateResume(true);
}

/// Stills wait for its tables only while it makes some.
int CDSControllerBase::LTMRun(const Channel& chDescr, bool on) {
    const int rc = on ? chDescr.hLTM->Start() : chDescr.hLTM->Stop();
    // The wait for tables changes only after the filter has started or stopped. If that fails, the
    // still path keeps its former setting.
    return rc != 0 ? rc : hAlgoControl->LTMTablesEnable(chDescr.id, on);
}

/// The local tone mapping then makes the curve, in place of the tone-curve filter.
int CDSControllerBase::LTMRGBToneCurveEnable(std::size_t ch, bool on) {
    Channel& chDescr = channelInfo[ch];
    PELLUM_TRACE(debugLevel_, " ch=%ld, enable=%d", static_cast<long>(ch), on);
    // This refusal comes before any flag changes. Switching off is let through even when the local
    // tone mapping is off.
    if (on && !chDescr.ltmEnabled) return Refuse(chDescr, "the local tone mapping is off");
    chDescr.ltmRgbToneCurveEnabled = on;
    chDescr.hLTM->EnableRGBToneCurve(on);
    const int rc = hAlgoControl->LTMRGBToneCurveEnable(ch, on);
    const bool adapts = chDescr.toneCurveEnabled && !chDescr.toneCurveSuspended;
    // With the curve disabled or held, only the choice of filter is recorded. The curve starts
    // later, from ToneCurveEnable or at the end of the hold in ToneCurveHold.
    if (on && !adapts) return rc;
    if (on) {
        // The tone-curve filter is suspended before the other starts, so that the two don't both
        // adapt the curve.
        chDescr.hGammaCurve->UpdateSuspend(true);
        return chDescr.hLTM->StartRGBToneCurve();
    }
    // The tone-curve filter takes over again only if the curve is enabled and not held. The other
    // one's curve is stopped in either case.
    if (adapts) chDescr.hGammaCurve->UpdateResume(true);
    return chDescr.hLTM->StopRGBToneCurve();
}
