// The four ways to a white point. The histogram's steps are in CAWBAFEHistogram.cpp.

#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFE.h"
#include "camera/drivers/Algorithm/3A/white_balance/tiles.h"
#include "camera/records/metadata.h"

using namespace awb;

void CAWBAFE::RunScheme(const sMetaData& meta) {
    if (awbScheme == AWB_SCHEME_2D_HISTOGRAM)
        return ProcessScheme2dHist(light.scene.mean, meta.ae.gainAnalog);
    if (awbScheme == AWB_SCHEME_GRAYWORLD) return ProcessSchemeGrayworld();
    if (awbScheme == AWB_SCHEME_TAP_TO_WB) return ProcessSchemeTapToWB();
    light.scene.mean = meta.ae.luxLevel;
    ProcessSchemeManualWB();
}

void CAWBAFE::Apply(Point white) {
    const Gains gains = tuning.plane.ComputeChannelGainsfromHistWP(white);
    Apply(white, gains, fixed_gains(gains));
}

void CAWBAFE::Apply(Point white, Gains gains, const FixedGains& fixed) {
    balance.wpEstimate = balance.wpApplied = white;
    balance.newCCTEstimate = tuning.locus().GetCCTFromColorRatio(white.x);
    balance.wbGainFloat = gains;
    balance.wbGain = fixed;
}

void CAWBAFE::ProcessScheme2dHist(u16 lux, u32 analogGain) {
    balance.pixelFilterBlend = ComputePixelFilterBlendingFactor(stats, tuning, light.sensorGainQ8);
    balance.stable = ComputeAWBGains(lux, analogGain);
    manual.manualWBGain = balance.wbGain;
}

void CAWBAFE::ProcessSchemeGrayworld() {
    const auto [gains, white] = ComputeAWBGainsGrayworld(stats, tuning.plane);
    Apply(white, gains, fixed_gains(gains, unityGain));
    balance.stable = true;
}

void CAWBAFE::ProcessSchemeTapToWB() {
    if (StartingUp()) return ProcessSchemeGrayworld();
    balance.stable = ComputeNeutralTargetAWB();
}

/// Takes what the first window shows for grey. False: it shows too little.
bool CAWBAFE::ComputeNeutralTargetAWB() {
    const _AEAWB_Stat_Elem& window = stats.windows().front();
    if (window.count[PF1] < stats.header().awbWindowSize[0].area() >> 6) return false;
    // White balance's windows have pixel filter 1 for all their sums, and so luma for green.
    Rgb colour = means(window, PF1);
    colour.g = tuning.plane.green(colour);
    if (tuning.plane.luma(colour) < 0.5f) return false;
    if (!Accepts(std::max(colour.r, colour.b) < 255.5f, "a window's means below 256")) return false;

    Apply(
        mix(balance.wpApplied, tuning.plane.bin_of_rounded(colour), Tuning::tapToWBStrength / 255));
    return true;
}

void CAWBAFE::ProcessSchemeManualWB() {
    if (stream.manualWBMode == Stream::manualTemperature) return ComputeAWBGainsfromCCT();
    ApplyManualWBGains();
}

void CAWBAFE::ComputeAWBGainsfromCCT() {
    const u32 cct = Locus::limited(manual.manualCCT);
    Apply(tuning.locus().white(cct));
    balance.newCCTEstimate = cct;
}

/// The smallest of the three gains becomes 1. Only a hold may have one below that, as red is where
/// a white was tapped in candle light: it stays.
void CAWBAFE::ApplyManualWBGains() {
    FixedGains given = manual.manualWBGain;
    for (u32& gain : given)
        gain = std::max(gain, lowestGain);
    const float unit = float(std::max(std::ranges::min(given), unityGain));
    const Rgb gains = {float(given[0]) / unit, float(given[1]) / unit, float(given[2]) / unit};
    Apply(inside_plane(tuning.plane.GetBinIndices(gains, AWB_STAT_GAINS)), {gains.r, gains.b},
          {fixed_gain(gains.r), fixed_gain(gains.g), fixed_gain(gains.b)});
}
