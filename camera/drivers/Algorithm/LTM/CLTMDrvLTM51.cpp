/*
 * Translates a frame's metadata into the record that the core works from, runs the core, and fills
 * in the header of the tables it made. Process is the path through it: light, exposure and colours
 * are gathered first, then the strength of the filter over time is chosen, and only then does the
 * core run. What has to outlast a frame, such as recent flashes and the brightness without one, is
 * kept in the history, which the gathering steps read and update. Frames must therefore come in
 * order, one at a time.
 */
#include "camera/drivers/Algorithm/LTM/CLTMDrvLTM51.h"

#include "arch/saturate.h"
#include "camera/drivers/Algorithm/LTM/exposure_ratio.h"
#include "camera/drivers/Algorithm/frame_flags.h"
#include "camera/records/capture/messages.h"
#include "pellum/objects/CLogger.h"

#include <cmath>
#include <utility>

namespace {

/// Exposure needs so many frames to find its way.
constexpr std::uint32_t settling_frames = 4;
constexpr std::int32_t global_curve_mode = 2;

// Zero, a negative value and not-a-number all fail the comparison and give 1, so the result can be
// multiplied or divided by.
float or_one(float factor) { return factor > 0 ? factor : 1; }
float gain_down(const sMetaData& meta) { return meta.hr.on ? or_one(meta.hr.gain / 4096.0f) : 1; }

} // namespace

// Starts the history afresh except for the brightness without a flash. The core ignores Init while
// it is initialised, so a new size for a running core has to go through ResetParams.
void CLTMDrvLTM51::InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode) {
    history_ = {.baseBrightness = history_.baseBrightness};
    settings_.resetSmoothing = false;
    core_.Init(width, height, mode);
}

void CLTMDrvLTM51::ResetParams(std::uint16_t width, std::uint16_t height) {
    history_ = {.baseBrightness = history_.baseBrightness};
    settings_.resetSmoothing = false;
    faces_ = {};
    core_.Reset(width, height);
}

// Unlike the two above, this forgets the base brightness and the settings as well, but leaves the
// core and its grid alone.
void CLTMDrvLTM51::Reset() {
    history_ = {};
    settings_ = {};
    faces_ = {};
    strengthInUse_ = 0;
}

bool CLTMDrvLTM51::Process(const sMetaData& meta, const ltm::Statistics& statistics,
                           sLTMMetaDataBuffer& out) {
    frame_.still = meta.proc.hithUseCase != 0;
    TakeLight(meta);
    TakeExposure(meta);
    TakeColours(meta);
    // Cut to 256 so that the share of the last tables can't exceed 1; a strength of 128 becomes
    // 0.5.
    strengthInUse_ = std::min(StrengthFor(meta), full_strength);
    frame_.filterStrength = float(strengthInUse_) / full_strength;
    frame_.genRGBToneCurve = settings_.genRGBToneCurve;
    frame_.rgbToneCurveState = settings_.rgbToneCurveState;
    frame_.hlg = settings_.hlg;
    frame_.globalCurveOnly = meta.ltmCurveMode == global_curve_mode;
    // Moves the flash history on by a frame. It must follow TakeLight and StrengthFor, which take
    // these flags for the frames before this one; any earlier, this frame's flash would count as
    // the previous one's.
    history_.flashBeforeThat =
        std::exchange(history_.flashBefore, exposure_phase_of(meta) == ExposurePhase::main);

    out.meta.valid = core_.Process(frame_, faces_.Rects(), statistics, out);
    CompleteHeader(meta, out.meta);

    const int level = DbgLevelGet();
    PELLUM_TRACE(level, " statFc=%i, ch=%i, linLTC=%i, hlg=%i, still=%i", meta.frameCount,
                 meta.channel, 0, frame_.hlg, frame_.still);
    PELLUM_TRACE(level, " faceExpRat=%.3f, expBias=%.3f", double{frame_.faceExposureRatio},
                 double{frame_.exposureBias});
    PELLUM_TRACE(level, " Gains hrd=%.3f, sft=%.3f", double{frame_.hardGain},
                 double{out.meta.softGain});
    PELLUM_TRACE(level, " hithScale=%.3f, expRatio=%.3f, gnDown=%.3f",
                 double{frame_.highlightScale}, double{frame_.exposureRatio},
                 double{out.meta.gainDownFactor});
    PELLUM_TRACE(level, " EIT=%llu", static_cast<unsigned long long>(frame_.exposureProduct));
    PELLUM_TRACE(level, " iir=%i\n", strengthInUse_);
    return out.meta.valid;
}

void CLTMDrvLTM51::TakeLight(const sMetaData& meta) {
    const sAEMetaData& ae = meta.ae;
    const ExposurePhase phase = exposure_phase_of(meta);
    float lux = std::max<std::uint16_t>(ae.luxLevel, 1);
    // The first frame after a main flash is left out, even though its own flash is off. During the
    // first four frames the value is taken regardless, so that there is something to start from.
    if ((phase == ExposurePhase::off && !history_.flashBefore) || meta.frameCount < settling_frames)
        history_.baseBrightness = lux;
    frame_.baseBrightness = history_.baseBrightness;

    // A flash lights only what is near, so its light counts by its root.
    frame_.brightnessBlend =
        phase == ExposurePhase::before_main || phase == ExposurePhase::main || history_.flashBefore;
    if (frame_.brightnessBlend) {
        // With a base of 100 and a flash value of 500, the root of 400 adds 20 and the scene
        // counts as 120. At least 10 is added, even if the flash value is below the base.
        const float added =
            std::max(float(meta.flash.mainFlashValues[1]) - frame_.baseBrightness, 0.0f);
        lux = std::trunc(std::max(std::sqrt(added), 10.0f) + frame_.baseBrightness);
        if (ae.slowSyncActive && meta.flash.flashState && ae.mainFlashCenterLux != 0)
            lux = float(ae.mainFlashCenterLux);
    }
    frame_.sceneBrightness = std::min(lux, 65535.0f);
}

void CLTMDrvLTM51::TakeExposure(const sMetaData& meta) {
    constexpr float most_digital_gain = 12, face_inertia = 0.95f;
    const sAEMetaData& ae = meta.ae;
    const float hard = or_one(meta.proc.ltmExpSplit[1]);
    frame_.hardGain = hard;
    frame_.highlightScale = or_one(meta.proc.ltmExpSplit[2]);
    frame_.halfScale = meta.proc.ccmHalfScaleOut;
    // The hard gain is handed over on its own, so it is divided out here, or it would count twice.
    frame_.exposureRatio = computeExposureRatio(meta) / hard;
    frame_.exposureProduct = arch::saturate<std::uint64_t>(
        hard * float(ae.integrationTimeUs) * ae.gainAnalog * ae.gainSensor / gain_down(meta));
    // Stays 1 up to a digital gain of 12 and then falls: a gain of 24 gives 0.5.
    frame_.digitalGainLimit = most_digital_gain / std::max(ae.gainDigi / 256.0f, most_digital_gain);
    // While a flash is at work the bias of the last frame without one is kept.
    if (exposure_phase_of(meta) == ExposurePhase::off)
        history_.exposureBias = or_one(ae.exposureBias / 256.0f);
    frame_.exposureBias = history_.exposureBias;

    // A still's faces get the gain that the previews have reached.
    ltm::Smoothed face = settings_.resetSmoothing ? ltm::Smoothed(1) : history_.faceExposureRatio;
    const float wanted = settings_.resetSmoothing ? 1 : std::fmin(std::fmax(ae.fdToneGain, 1), 256);
    frame_.faceExposureRatio = face.Next(wanted, face_inertia, false);
    // The step was made on a copy, so a still uses the smoothed gain without moving it for the
    // previews that follow.
    if (!frame_.still) history_.faceExposureRatio = face;
}

void CLTMDrvLTM51::TakeColours(const sMetaData& meta) {
    const sAWBMetaData& awb = meta.awb;
    frame_.gamutBoundary = awb.rgbColorspace != 0;
    frame_.lutCcm = awb.useSkinOnlyGains;
    frame_.slowSyncFlash = awb.flashWPActive;
    // From here on the fields keep what an earlier frame left in them, so they mean something only
    // while lutCcm is set.
    if (!frame_.lutCcm) return;

    const auto& gains = frame_.slowSyncFlash ? awb.flashGains : awb.skinOnlyGains;
    const auto ratio = [&](std::size_t i) {
        // A gain of 0 can't be divided by and counts as no change; 512 against 256 gives 2.
        return awb.gains[i] != 0 ? float(gains[i]) / awb.gains[i] : 1;
    };
    frame_.redRatio = ratio(0);
    frame_.blueRatio = ratio(3);
    frame_.ccmStrength = float(awb.fdMixWeightQ8) / 256;
    // The matrix is in one's complement.
    std::ranges::transform(awb.ccm, frame_.ccm.begin(),
                           [](int it) { return float(it < 0 ? it + 1 : it) / 4096; });
    if (!frame_.slowSyncFlash) return;

    const auto map = std::span(meta.ae.flashFraction).first(frame_.flashMap.size());
    // At least 1, so that a map of zeros can be divided. The largest entry ends up at 1024 times
    // flashWPParam and one half as large at half of that.
    const float largest = std::max<std::uint16_t>(std::ranges::max(map), 1);
    std::ranges::transform(map, frame_.flashMap.begin(), [&](std::uint16_t it) {
        return arch::saturate<std::int16_t>(awb.flashWPParam * 1024 * it / largest + 0.5f);
    });
}

// Gives the share of the last tables in 256ths; 0 takes the new tables as they are. The manual
// strength comes before all other conditions, flash included, and an unknown mode repeats the
// strength last used. In automatic mode, a main flash in this frame or either of the two before it
// turns filtering off, since old tables would suit a different light.
std::uint16_t CLTMDrvLTM51::StrengthFor(const sMetaData& meta) const {
    if (settings_.strengthMode == manual_strength) return settings_.manualStrength;
    if (settings_.strengthMode != automatic_strength) return strengthInUse_;
    const bool replayed = meta.format.path == STREAMING_MODE_REPROCESS ||
                          meta.format.path == STREAMING_MODE_REPROCESS_2;
    const bool flash = exposure_phase_of(meta) == ExposurePhase::main || history_.flashBefore ||
                       history_.flashBeforeThat;
    const bool unfiltered = (meta.ltmPipelineFlags & 0xE) != 0 && !meta.ltmPipelineEnable;
    if (replayed || flash || unfiltered || meta.frameCount < settling_frames ||
        !core_.AreAllFilterBuffersInitialized())
        return 0;
    // While smoothing is being reset, the usual 128 replaces the stored strength, even a frozen
    // one.
    return settings_.resetSmoothing ? usual_strength : settings_.strength;
}

void CLTMDrvLTM51::CompleteHeader(const sMetaData& meta, sLTMMetaData& header) const {
    header.frameCount = meta.frameCount;
    header.channel = meta.channel;
    header.frameFlags = frame_flags_of(meta);
    header.filterStrength = strengthInUse_;
    header.sceneBrightness = arch::saturate<std::uint16_t>(frame_.sceneBrightness);
    header.ev0Ratio = meta.ae.ev0Ratio;
    header.hdrRatio = meta.ae.hdrRatio;
    header.softGain = meta.proc.ltmExpSplit[0];
    header.exposureProduct = frame_.exposureProduct;
    // The limit on digital gain is part of the ratio only for stills; previews report it without.
    header.exposureRatio = frame_.exposureRatio * (frame_.still ? frame_.digitalGainLimit : 1);
    header.gainDown = meta.hr.on;
    header.gainDownFactor = gain_down(meta);
}
