// What the controller tells the white-balance filter: its tuning, and the modules' calibration.

#include "camera/bases/CICBase.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/wire/properties.h"

using camera::must, camera::unit_ratio;

namespace {

constexpr sCIspColorCalRatios no_bias = {unit_ratio, unit_ratio, unit_ratio, unit_ratio};

constexpr sCIspColorCalRatios ratios_of(const std::uint16_t (&values)[4]) {
    return {values[0], values[1], values[2], values[3]};
}

/// A later calibration of two cameras together replaces one pair or both.
sCIspColorCalRatios with_dual_calibration(sCIspColorCalRatios ratios, const sCICHwInfo& hw) {
    if (hw.dualCalMode != 0) {
        ratios.hiCCTrg = hw.dualCal[0];
        ratios.hiCCTbg = hw.dualCal[1];
    }
    if (hw.dualCalMode == 2) {
        ratios.lowCCTrg = hw.dualCal[2];
        ratios.lowCCTbg = hw.dualCal[3];
    }
    return ratios;
}

} // namespace

int CDSControllerBase::AWBEnable(std::size_t ch, bool on) {
    Channel& chDescr = channelInfo[ch];
    chDescr.awbEnabled = on;
    if (!on) {
        chDescr.hIC->PropertyWrite(ch, camera::property::flash_unmeasured, 0);
        chDescr.hAE->FlashDrop(ch);
        // Or the history would wait for the frames of a flash that was still to begin.
        if (RunsInStep(ch)) hTimeMachine->PropertyWrite(ch, ISP_PROPERTY_TM_MULTICAM_SYNC_MASK, 0);
    }
    if (chDescr.hAWB == nullptr) return 0;
    const int rc =
        on ? chDescr.hAWB->ChannelStart(ch) : chDescr.hAWB->ChannelStop(ch, PELLUM_FOR_EVER);
    return rc | hAlgoControl->SuspendAWB(ch, !on);
}

int CDSControllerBase::AWBSuspend(std::size_t ch, bool suspend) {
    CAWBVemra& filter = *channelInfo[ch].hAWB;
    const int rc = suspend ? filter.UpdateSuspend(ch, true) : filter.UpdateResume(ch, true);
    return rc != 0 ? rc : hAlgoControl->SuspendAWB(ch, suspend);
}

void CDSControllerBase::DefaultSetupAWB(std::size_t ch) {
    constexpr sBTRGB16 gains_under_flash = {6816, 4096, 6464};
    const Channel& chDescr = channelInfo[ch];
    if (chDescr.hAWB == nullptr) return;
    CAWBVemra& balance = *chDescr.hAWB;
    sCICHwInfo hw = {};
    must(chDescr.hIC->HwInfoGet(ch, &hw, false));
    const sCIspColorCalRatios bias = hw.absCalValid ? no_bias : ratios_of(hw.calBias);
    must(balance.SensorCalBiasSet(ch, bias));
    must(balance.SensorCalBiasChannelSet(ch, bias));

    if (const sAWBTuningParams* const tuning = Tuning(ch).AWBParameters()) {
        const sAWBTuningParams& it = *tuning;
        must(balance.CCMDesatThresholdSet(ch, it.gainThreshold, it.desatOffset, it.desatExponent));
        must(balance.PFMixThresholdSet(ch, it.gainThreshold, it.darkTileLevel));
        must(balance.FDAWBEnableSet(ch, it.fdAWBEnable));
        must(balance.SpatialCCMEnableSet(ch, it.spatialCCMEnable));
        must(balance.FlickerAWBEnableSet(ch, it.flickerAWBEnable));
        must(balance.UnlockWPEnableSet(ch, it.unlockWPEnable));
        must(balance.LowLightWPBlendingSet(ch, it.lowLightWPBlending));
        must(balance.CCMStrengthTuningTableSet(ch, it.ccmStrength));
        must(balance.CCMDesatForSkinEnableSet(ch, it.skinFlag, it.skinValue));
        PELLUM_MESSAGE(debugLevel_,
                       "ch=%zu sensorID=0x%x fdAWB=%d sCCM=%d flickAWB=%d LLUnlock=%d ccmSkin=%d",
                       ch, chDescr.sensorID, it.fdAWBEnable, it.spatialCCMEnable,
                       it.flickerAWBEnable, it.unlockWPEnable, it.skinFlag);
        for (std::uint32_t i = 0; i < it.ccmStrength.count; ++i)
            PELLUM_MESSAGE(debugLevel_, "x=%d lux=%d strength=%d", i, it.ccmStrength.x[i],
                           it.ccmStrength.y[i]);
    }
    must(balance.PreflashRunCntSet(ch, 1, 1, true));
    must(balance.GainsUnderFlashSet(ch, &gains_under_flash, true));
}

void CDSControllerBase::ControlLoopInit(std::size_t ch) {
    constexpr std::uint32_t no_digital_gain = 256;
    const Channel& chDescr = channelInfo[ch];
    must(chDescr.hAE->MaxDGSet(ch, no_digital_gain));
    if (chDescr.hAWB == nullptr) return;

    // The filter balances its cameras against each other, so it hears of them all.
    for (const Channel& member : Channels()) {
        if (member.hAWB != chDescr.hAWB || !member.bResumed) continue;
        sCICHwInfo hw = {};
        must(member.hIC->HwInfoGet(member.id, &hw, false));
        if (member.id == ch && hw.valid) {
            sCICInfo info = {};
            must(chDescr.hIC->InfoGet(ch, &info));
            must(chDescr.hAWB->SensorClockFreqSet(ch, info.sensorClock));
        }
        ConfigABSColorCal(chDescr, member, hw);
        ConfigDualColorReCalData(member, hw);
        GetIdealColorCalData(member);
    }
}

void CDSControllerBase::ConfigABSColorCal(const Channel& chDescr, const Channel& member,
                                          const sCICHwInfo& hw) {
    sCIspColorCalRatios bias;
    // A module without one may still have that which the host has taken back.
    if (!GetAbsColorCalBias(member, hw, bias)) bias = ratios_of(hw.calBias);
    if (member.id == chDescr.id) must(member.hAWB->SensorCalBiasSet(member.id, bias));
    must(member.hAWB->SensorCalBiasChannelSet(member.id, bias));
}

void CDSControllerBase::ConfigDualColorReCalData(const Channel& member, const sCICHwInfo& hw) {
    if (hw.dualCalMode == 0) return;
    must(member.hAWB->MultiSensorColorCalAbsSet(member.id,
                                                with_dual_calibration(ratios_of(hw.absCal), hw)));
}

void CDSControllerBase::GetIdealColorCalData(const Channel& member) {
    must(member.hAWB->SensorCalIdealChannelSet(
        member.id, member.colorCalIdealValid ? member.colorCalIdealParams : sCIspColorCalRatios{}));
}

bool CDSControllerBase::GetAbsColorCalBias(const Channel& chDescr, const sCICHwInfo& hw,
                                           sCIspColorCalRatios& bias) const {
    const bool overridden = chDescr.absColorCalOverrideEnable;
    const bool valid = overridden || hw.absCalValid;
    const sCIspColorCalRatios &given = chDescr.absColorCalOverride,
                              &ideal = chDescr.colorCalIdealParams;
    const sCIspColorCalRatios measured =
        with_dual_calibration(overridden ? given : ratios_of(hw.absCal), hw);
    const auto against = [this](std::uint32_t value, std::uint16_t idealValue, const char* name) {
        if (value != 0 && idealValue != 0)
            return static_cast<std::uint16_t>((value << 14) / idealValue);
        Print("WARNING: %sBias defaulted to 1.0\n", name);
        return unit_ratio;
    };

    bias = no_bias;
    if (valid && chDescr.colorCalIdealValid)
        bias = {against(measured.lowCCTrg, ideal.lowCCTrg, "lowCCTrg"),
                against(measured.lowCCTbg, ideal.lowCCTbg, "lowCCTbg"),
                against(measured.hiCCTrg, ideal.hiCCTrg, "hiCCTrg"),
                against(measured.hiCCTbg, ideal.hiCCTbg, "hiCCTbg")};
    if (overridden) {
        const auto show = [this](const char* label, bool flag, const sCIspColorCalRatios& it) {
            Print("%-10s %04x  %04x  %04x  %04x  %04x\n", label, flag, it.lowCCTrg, it.lowCCTbg,
                  it.hiCCTrg, it.hiCCTbg);
        };
        Print("WARNING: Overriding absolute color cal from NVM\n");
        show("abs nvm:", hw.absCalValid, ratios_of(hw.absCal));
        show("abs over:", true, given);
        show("ideal:", chDescr.colorCalIdealValid, ideal);
        Print("biases:    %04x  %04x  %04x  %04x\n", bias.lowCCTrg, bias.lowCCTbg, bias.hiCCTrg,
              bias.hiCCTbg);
    }
    PELLUM_MESSAGE(debugLevel_, "ch=%d pmCC= %d %d %d %d dualCC=%d %d %d %d",
                   static_cast<int>(chDescr.id), hw.absCal[0], hw.absCal[1], hw.absCal[2],
                   hw.absCal[3], hw.dualCal[0], hw.dualCal[1], hw.dualCal[2], hw.dualCal[3]);
    return valid;
}
