// What leaves the core: the flash's white, the frame's record, the host's section, and the
// matrices that the host asks for.

#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFE.h"
#include "camera/records/host/sections.h"
#include "camera/records/metadata.h"
#include "camera/records/white_balance/summary.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

using namespace awb;

namespace {

constexpr u16 resultVersion = 5;

/// Into a row of a record, each entry cut to the row's type.
template <typename To, std::size_t count, typename From>
void store(To (&to)[count], const std::array<From, count>& from) {
    // Both lengths come from the same parameter, so rows of different lengths don't compile. The
    // cast does not limit: in a u16 row 70000 would become 4464, so values must fit before they
    // get here.
    std::ranges::transform(from, to, [](From value) { return static_cast<To>(value); });
}

/// A record has both greens; the host's sections have one.
void store(u16 (&to)[4], const FixedGains& from) {
    // Goes from red, green, blue to red, green, green, blue: {512, 256, 400} is stored as {512,
    // 256, 256, 400}.
    store(to, std::array{from[0], from[1], from[1], from[2]});
}
// Entry 2 is dropped. It is the second green, which the overload above wrote as a copy of the
// first, so nothing is lost.
void store(u16 (&to)[3], const u16 (&from)[4]) { store(to, std::array{from[0], from[1], from[3]}); }

// Here unity is the integer that stands for 1, so 1.5 with a unity of 256 gives 384. The rounding
// is added after scaling and so counts in units of the result: 0.5 is half a step.
template <typename Integer>
std::array<Integer, 2> fixed_point(Point point, float unity, float rounding = 0) {
    return {saturate<Integer>(point.x * unity + rounding),
            saturate<Integer>(point.y * unity + rounding)};
}

// 0.5 becomes 128. From 128.0 upwards the result no longer fits and stays at 32767.
s16 with_8_fraction_bits(float value) { return saturate<s16>(value * 256); }

} // namespace

// Brings back the white balance that ProjectFlashWP set aside. Since unlit is emptied at the end,
// a second call changes nothing. flashWBGain and flashWPParam keep their last values.
void CAWBAFE::TakeOffFlash() {
    if (!balance.unlit) return;
    balance.wbGainFloat = balance.unlit->wbGainFloat;
    balance.wbGain = balance.unlit->wbGain;
    balance.ccm = balance.unlit->ccm;
    balance.unlit.reset();
}

/// The gain takes away what the module sees too much.
sPerModuleLEDCalibData CAWBAFE::Unbiased(sPerModuleLEDCalibData leds, const sCSensorCalGain& gain) {
    // The product is already a float when it is divided, so no fraction is lost. A gain of 13107,
    // which is 0.8, leaves 0.8 of the ratio.
    const auto unbias = [](float& it, u16 by) { it = it * by / unityCalibration; };
    unbias(leds.WW_RG, gain.hiCCTrg);
    unbias(leds.WW_BG, gain.hiCCTbg);
    unbias(leds.CW_RG, gain.lowCCTrg);
    unbias(leds.CW_BG, gain.lowCCTbg);
    return leds;
}

// The result depends on the bias that SensorCalBiasSet stored last, so it is worked out anew for
// each projection.
sPerModuleLEDCalibData CAWBAFE::IdealLEDs(const sPerModuleLEDCalibData& measured) const {
    return Unbiased(measured, tuning.sensorCalBias);
}

// Starts from the balance without flash, keeps a copy of it, and lets the projector work out the
// flash's white from the two light levels. Whether the mixed white also replaces wbGain and the
// matrix depends on flashWPActive.
void CAWBAFE::ProjectFlashWP(float weight, float ratio, eFlashLEDType type,
                             const sPerModuleLEDCalibData& calib) {
    // This is more than a test: the call hands the projector its parameters, so it has to come
    // before WhitePointProject.
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      flashWhitePointProjector.ParamInit(weight, ratio, type, IdealLEDs(calib),
                                                         tuning.ledWPProjectionConfig));

    // Without this a second projection would take the already mixed white for the unlit one, and
    // the flash would be counted twice.
    TakeOffFlash();
    // Has to be saved before the lines below overwrite the gains and the matrix, as TakeOffFlash
    // has no other source for them.
    balance.unlit = {balance.wbGainFloat, balance.wbGain, balance.ccm};
    Matrix matrix = scaled(balance.ccm, 1.f / unityGain);
    const FlashWhite white = flashWhitePointProjector.WhitePointProject(
        light.ambient, light.scene, balance.wbGainFloat, matrix);
    balance.wbGainFloat = white.mixed;
    balance.flashWBGain = fixed_gains(white.flash);
    balance.flashWPParam = white.weight;
    // With flashWPActive the integer gains and the matrix stay those of the ambient light, and the
    // flash's own gains travel separately through FillGains. Only wbGainFloat takes the mixed
    // white in both cases.
    if (!balance.flashWPActive) {
        balance.wbGain = fixed_gains(white.mixed);
        std::ranges::transform(matrix, balance.ccm.begin(), [](float entry) {
            return std::min(rounded<s32>(entry * unityGain), largestCCMEntry);
        });
    }
    // Overrides whatever the scheme had decided about stability.
    if (type == FLASH_LED_TYPE_GPIO) balance.stable = true;

    const int level = DbgLevelGet();
    PELLUM_MESSAGE(
        level, "AWB: ssf=%1d ratio=%6.4f pmCalibValid=%1d ambientlux=%d %d %d flashLux=%d %d %d",
        balance.flashWPActive, ratio, calib.valid, light.ambient.low, light.ambient.mean,
        light.ambient.high, light.scene.low, light.scene.mean, light.scene.high);
    PELLUM_MESSAGE(level, "AWB: ambient wbGain=%d %d flash wbGain=%d %d", balance.wbGain[0],
                   balance.wbGain[2], balance.flashWBGain[0], balance.flashWBGain[2]);
    PELLUM_MESSAGE(level, "AWB: ambient ccm=%d %d %d flash ccm=%f %f %f", balance.ccm[0],
                   balance.ccm[4], balance.ccm[8], matrix[0], matrix[4], matrix[8]);
}

// Fills the frame's record and then, if there is one, the host's section. The calibration gain
// must be settled first, because FillGains multiplies it in.
void CAWBAFE::GetMetaData(sAWBMetaData& result, sCIspMetaDataSharedAWB* host) {
    // A calibration set by hand while suspended is kept. Otherwise the gain follows the current
    // colour temperature and replaces what SetManualColorCalGain stored.
    if (!manual.colorCalManual)
        balance.colorCalGain = GetNewCSensorCalGains(balance.newCCTEstimate, tuning.sensorCalBias);
    result.version = resultVersion;
    result.hostSectionPresent = host != nullptr;
    FillGains(result);
    FillDetails(result);
    // Comes last, as the section copies gains and flags out of the finished record.
    if (host != nullptr) FillHostSection(result, *host);

    const u16* const gain = result.gains;
    PELLUM_MESSAGE(DbgLevelGet(), "PreGain %d %d %d %d", gain[0], gain[1], gain[2], gain[3]);
    for (const s16* row = result.ccm; row != std::end(result.ccm); row += 3)
        PELLUM_MESSAGE(DbgLevelGet(), "CC COEFs  %d %d %d ", row[0], row[1], row[2]);
}

/// No gain is 0: white balance's are at least a half, and the calibration's at least 0.8.
void CAWBAFE::FillGains(sAWBMetaData& result) const {
    const CalibrationPair module = balance.colorCalGain;
    FixedGains combo = calibrated(balance.wbGain, module);
    store(result.wbGains, balance.wbGain);
    store(result.wbGainCopy, balance.wbGain);
    store(result.colorCalGain, std::array{module.red, module.blue});
    store(result.gains, combo);

    // For a whole range minmax returns copies, not references, so the loop below may overwrite
    // combo.
    const auto [least, most] = std::ranges::minmax(combo);
    // The spread is the greatest gain over the least, with unityGain for 1, and dividing by it
    // brings the greatest down to the old least. Gains of 600, 300 and 450 have a spread of twice
    // unityGain and become 300, 150 and 225.
    result.gainSpread = capped<u16>(quotient(most * unityGain, least));
    for (u32& gain : combo)
        gain = quotient(gain * unityGain, result.gainSpread);
    store(result.normGains, combo);
    result.gainUnity = unityCalibration;

    // The flag only says whether to use these gains; they are stored either way.
    result.useSkinOnlyGains = tuning.spatialCCMEnable || balance.flashWPActive;
    store(result.skinOnlyGains, calibrated(balance.skinOnlyWBGain, module));
    result.flashWPActive = balance.flashWPActive;
    // Without an active flash white these fields are not written and keep what the caller's record
    // held.
    if (balance.flashWPActive) {
        result.flashWPParam = balance.flashWPParam;
        store(result.flashGains, calibrated(balance.flashWBGain, module));
    }
    result.rgbColorspace = tuning.rgbColorspace;
    store(result.ccm, GetCCM());
    result.cct = balance.newCCTEstimate;
}

void CAWBAFE::FillDetails(sAWBMetaData& result) const {
    const sAWBInternalParams& params = histogram.awbInternalParams;
    result.manualParam = stream.manualWBGainParam;
    result.manualTint = stream.manualTint;
    result.stable = balance.stable;
    result.lockWP = params.lockWP;
    result.valid = params.valid;
    result.useTileHistogram = tuning.useTileHistogram;
    // Twelve fraction bits: a place of 8.5 bins is stored as 34816.
    store(result.chromaticity, fixed_point<u32>(params.wpRaw, 4096));

    // The record's order is mean, low, high, unlike the low, mean, high of the log in
    // ProjectFlashWP.
    store(result.sceneLux, std::array{light.scene.mean, light.scene.low, light.scene.high});
    store(result.ambientLux, std::array{light.ambient.mean, light.ambient.low, light.ambient.high});
    store(result.rawHistMean, balance.rawHistMean);
    store(result.grayWorldGain, balance.grayWorldGain);
    store(result.illuminantRGB, balance.illuminantRGB);
    result.illuminantCCT = balance.illuminantCCT;
    result.pixelFilterBlendQ8 = with_8_fraction_bits(balance.pixelFilterBlend);
    result.ccmDesatQ8 = with_8_fraction_bits(balance.ccmDesatFactor);

    const CalibrationPair warm = warm_pair(tuning.sensorCalBias).inverted(),
                          cool = cool_pair(tuning.sensorCalBias).inverted();
    store(result.sensorCalBiasGiven, std::array{warm.red, warm.blue, cool.red, cool.blue});

    result.fdAssistState = u16(fdAWBMeta.fdAssistState);
    result.fdMixWeightQ8 = with_8_fraction_bits(fdAWBMeta.fdMixWeight);
    const sCIspFDRect* const inFocus = fdAWBMeta.FaceInFocus();
    // With no face in focus the record gets a rectangle of zeros. A negative left or top edge
    // wraps in the cast to u32: -1 is stored as 4294967295.
    const sCIspFDRect face = inFocus != nullptr ? *inFocus : sCIspFDRect{};
    store(result.fdFace, std::array{u32(face.x), u32(face.y), face.width, face.height});

    // Without a last frame the flags become 0, but frameCount is left as it was.
    result.frameFlags = lastFrame ? lastFrame->flags : 0;
    if (lastFrame) result.frameCount = lastFrame->number;
}

void CAWBAFE::FillHostSection(const sAWBMetaData& result, sCIspMetaDataSharedAWB& host) const {
    // Goes first, so that the lines below have the last word on any field that both write.
    summarise(result, host);
    host.filled = host.valid = 1;
    store(host.secondGain, balance.secondGain);
    host.rgbColorspace = u8(result.rgbColorspace);
    host.flashWPActive = result.flashWPActive;
    if (result.flashWPActive) store(host.flashGains, result.flashGains);

    host.relEntropyQ12 = histogram.coherence.relEntropyQ12;
    store(host.wpRawQ12, fixed_point<s32>(histogram.awbInternalParams.wpRaw, 4096));
    // The added half makes this the nearest step, while wpRaw above gets no such half.
    store(host.wpFinal, fixed_point<s16>(histogram.awbInternalParams.wpFinal, 256, 0.5f));

    host.snowSceneHint = tuning.snowSceneHint;
    // Copied as it lies in memory, not by age. sceneHintIndex is the slot to be written next, so
    // once the ring is full the oldest hint is there.
    std::ranges::copy(stream.sceneHintRing, host.sceneHintRing);
    host.sceneHintIndex = stream.sceneHintIndex;
    host.flickerStatus = u8(light.flicker.flickerStatus);
    // Undoes the division in StoreFlickerValues: 98304 was kept as 1.5 and goes out as 98304.
    // Beyond 24 significant bits the float has already rounded the value.
    std::ranges::transform(light.flicker.flickerValue, host.flickerValue,
                           [](float value) { return rounded_away_from_zero(value * 65536); });
    FillHostFaces(result, host);
}

void CAWBAFE::FillHostFaces(const sAWBMetaData& result, sCIspMetaDataSharedAWB& host) const {
    const fdAWBMetaData& faces = fdAWBMeta;
    // Without a face the host's face fields are not touched at all.
    if (faces.fdDescr.faceCount == 0) return;

    host.fdHistoryValid = faces.fdHistoryValid;
    host.fdTimes = capped<s16>(u64(faces.fdTimes));
    host.skinColorCount = faces.skinColorCount;
    host.skinSpread = with_8_fraction_bits(faces.skinSpread);
    host.minLutDistance = with_8_fraction_bits(faces.minLutDistance);
    host.overlapRatio = with_8_fraction_bits(faces.overlapRatio);
    store(host.skinPoint, fixed_point<s16>(faces.skinPointFiltered, 256));
    store(host.skinWhitePoint, fixed_point<s16>(faces.whitePointFiltered, 256));
    host.skinWeight = rounded<s16>(histogram.awbInternalParams.skinWeight * 256);
    store(host.skinOnlyGains, result.skinOnlyGains);
}

// The names shift between the records: the host's awbGains are the gains without calibration, and
// its wbGains are those with it.
void CAWBAFE::GetHostMetaData4Reprocess(const sAWBMetaData& result, const HostBlock& block) {
    auto* const host = block.section<sCIspMetaDataSharedRawProc>();
    if (host == nullptr) return;
    store(host->awbGains, result.wbGains);
    store(host->wbGains, result.gains);
    store(host->normGains, result.normGains);
    std::ranges::copy(result.ccm, host->ccm);
    std::ranges::copy(result.colorCalGain, host->colorCalGain);
}

// The temperature is limited to the locus first, so a request outside it gets the matrix of the
// nearest end. The strength comes from the default table at ccmLuxClip, not from the scene's
// light, and the current matrix stands in when no interpolation is possible.
FixedMatrix CAWBAFE::GetRawRGBtoXYZCCM(u32 cct) const {
    const u32 kelvin = Locus::limited(cct);
    const Point white = tuning.locus().white(kelvin);
    const float strength =
        calculateWeightFromTuningTable(defaultCCMStrengthTuningTable, tuning.ccmLuxClip);
    return raw_to_xyz(
        kelvin, tuning.plane.ComputeChannelGainsfromHistWP(white),
        InterpCCMfromBases(white, strength, tuning.ccm2DCoefficient).value_or(balance.ccm));
}

std::array<CAWBAFE::CalibrationMatrix, 2> CAWBAFE::GetCalibrationMatrix() const {
    constexpr u32 warm = 2800, cool = 6500;
    return {{{warm, GetRawRGBtoXYZCCM(warm)}, {cool, GetRawRGBtoXYZCCM(cool)}}};
}
