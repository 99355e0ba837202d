// What the host and the other filters tell the core between frames.

#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFE.h"
#include "pellum/objects/CLogger.h"

using namespace awb;

// The condition's own text is handed to Accepts as the message, so the names of local variables
// such as numEntries are part of what is reported.
#define ACCEPTS(condition) Accepts(condition, #condition)

namespace {

/// 0.8 to 1.2
constexpr u16 lowestBias = 13107, highestBias = 19661;

} // namespace

// Both checks come before any change, so a refused scheme leaves the running one in place.
bool CAWBAFE::SetScheme(eAWBScheme scheme) {
    if (!ACCEPTS(scheme != AWB_SCHEME_PIXEL_FILTER) || !ACCEPTS(scheme <= AWB_SCHEME_MANUAL_WB))
        return false;
    // Or-ed in, so that setting the same scheme again does not cancel a reprocess that is still
    // due.
    stream.reprocessFrame |= scheme != awbScheme;
    awbScheme = scheme;
    isAWBSchemeSet = true;
    return true;
}

void CAWBAFE::Suspend(bool suspend) {
    // A repeated suspend must not get further, or it would overwrite gains set by hand since the
    // first one.
    if (suspend == stream.suspended) return;
    stream.suspended = suspend;
    if (suspend) {
        // Suspending holds the picture's present colours: the last gains become the manual ones,
        // and the manual scheme goes on applying them.
        manual.manualWBGain = balance.wbGain;
        stream.manualWBMode = Stream::manualGains;
        awbScheme = AWB_SCHEME_MANUAL_WB;
    } else {
        // Resuming goes back to the histogram whichever scheme ran before the suspension, and lets
        // GetMetaData compute the calibration gain again.
        manual.colorCalManual = false;
        stream.reprocessFrame = true;
        awbScheme = AWB_SCHEME_2D_HISTOGRAM;
    }
}

// While running, only the number is kept. Suspend then chooses manual gains, so the temperature
// takes effect only through a call made during suspension.
void CAWBAFE::SetManualCCT(u32 cct, u32 tint) {
    manual.manualCCT = cct;
    if (!stream.suspended) return;
    awbScheme = AWB_SCHEME_MANUAL_WB;
    stream.manualWBMode = Stream::manualTemperature;
    // Only one of tint and gain parameter is set at a time: each setter puts noTag in the other's
    // place, and FillDetails reports both.
    stream.manualTint = tint;
    stream.manualWBGainParam = noTag;
}

void CAWBAFE::SetManualWBGain(u16 red, u16 green, u16 blue, u32 param) {
    // No gain may fall below 1. Gains given while running do not last, as both ProcessScheme2dHist
    // and Suspend overwrite them.
    manual.manualWBGain = {std::max<u32>(red, unityGain), std::max<u32>(green, unityGain),
                           std::max<u32>(blue, unityGain)};
    if (!stream.suspended) return;
    awbScheme = AWB_SCHEME_MANUAL_WB;
    stream.manualWBMode = Stream::manualGains;
    stream.manualTint = noTag;
    stream.manualWBGainParam = param;
}

void CAWBAFE::SetManualColorCalGain(u16 rg, u16 bg) {
    const auto plausible = [this](const char* name, u16 gain) {
        // The limits are 0.85 and 1.15 of unityCalibration. Each ratio is judged alone, so a bad
        // red falls back to 1.0 and a good blue stays.
        if (gain >= 13926 && gain <= 18842) return gain;
        PELLUM_ERROR(DbgLevelGet(),
                     "colorcal %s (0x%x or %4.2f): Not between [0.85 1.15]; reset to 1.0.", name,
                     gain, double(gain) / unityCalibration);
        return unityCalibration;
    };
    balance.colorCalGain = {plausible("rgGain", rg), plausible("bgGain", bg)};
    // Only the flag protects the gain from GetMetaData, so a value given while running lasts until
    // the next report.
    if (stream.suspended) manual.colorCalManual = true;
}

// Reading and writing share this one list, so a new property needs just one more case. The pointer
// leads into the live settings; null means that the id is unknown and has been reported.
bool* CAWBAFE::Property(u32 id) {
    switch (id) {
    case AWB_PROPERTY_FREEZE_AFTER_START:
        return &stream.freezeAfterStart;
    case AWB_PROPERTY_FLICKER_ASSIST:
        return &tuning.flickerAWBEnable;
    case AWB_PROPERTY_SPATIAL_CCM:
        return &tuning.spatialCCMEnable;
    case AWB_PROPERTY_SNOW_SCENE:
        return &tuning.snowSceneHint;
    default:
        Accepts(false, "a property from 1024 to 1027");
        return nullptr;
    }
}

bool CAWBAFE::PropertyWrite(u32 id, u32 value) {
    bool* const property = Property(id);
    if (property != nullptr) *property = value != 0;
    return property != nullptr;
}

// For an unknown id the caller's value is left as it was.
bool CAWBAFE::PropertyRead(u32 id, u32* value) {
    const bool* const property = Property(id);
    if (property != nullptr) *value = *property;
    return property != nullptr;
}

void CAWBAFE::SetSceneClassificationHint(bool snow, const sSceneDebugParam& scene) {
    // The same switch as AWB_PROPERTY_SNOW_SCENE, so the later of the two writers wins.
    tuning.snowSceneHint = snow;
    // The class goes into the high byte and the confidence, in 256ths, into the low one: class 3
    // at 0.5 is 3 * 256 + 128 = 896.
    stream.sceneHintRing[stream.sceneHintIndex] =
        u16((scene.sceneClass << 8) + rounded<u8>(scene.confidence * 256));
    stream.sceneHintIndex = u16((stream.sceneHintIndex + 1u) % stream.sceneHintRing.size());
}

// The values come with 16 fraction bits, so 32768 becomes 0.5. This only stores them; the status
// is checked but not judged here.
bool CAWBAFE::StoreFlickerValues(eAWBFlickerDetectionStatus status, std::array<s32, 2> values,
                                 s32 irRatio) {
    if (!ACCEPTS(status < (uint8_t)FLICKER_DETECITON_STATUS_TOTAL)) return false;
    light.flicker.flickerValue = {float(values[0]) / 65536, float(values[1]) / 65536,
                                  float(irRatio) / 65536};
    return true;
}

bool CAWBAFE::SetFlickerDetectionResult(eAWBFlickerDetectionStatus status,
                                        std::array<s32, 2> values, s32 irRatio, u32, u32) {
    if (!StoreFlickerValues(status, values, irRatio)) return false;
    // Called after the values are stored, so that the record is already the new one when it is
    // judged.
    light.flicker.judge(status);
    return true;
}

bool CAWBAFE::UpdateCSCConfig(const sFEStatCSCConfig& config) {
    // Changes go to a copy, which replaces the plane only if it passes as a whole. A refused
    // configuration leaves the old plane working.
    ChromaPlane plane = tuning.plane;
    plane.cscWeightR = config.ccm[3];
    plane.cscWeightG = config.ccm[4];
    plane.cscWeightB = config.ccm[5];
    plane.cscRot0 = config.csc[3];
    plane.cscRot1 = config.csc[6];
    plane.histOffsetX = config.offset[1];
    plane.histOffsetY = config.offset[2];
    if (!Accepts(plane.sound(), "green in luma")) return false;
    tuning.plane = plane;
    return true;
}

bool CAWBAFE::UpdateColorHistConfig(const sFEStatColorHistConfig& config) {
    // Takes a place in bytes and joins two 16-bit words, the low one first: byte 48 means words 24
    // and 25. Widening to u32 before the shift keeps the high word from overflowing a signed int.
    const auto word_at = [&](std::size_t byte) {
        return config.words[byte / 2] | u32{config.words[byte / 2 + 1]} << 16;
    };
    ChromaPlane plane = tuning.plane;
    plane.histScaleSel = config.words[0];
    plane.histScaleX = word_at(48);
    plane.histScaleY = word_at(56);
    if (!Accepts(plane.sound(), "scales above 0")) return false;
    tuning.plane = plane;
    return true;
}

void CAWBAFE::SensorCalBiasSet(const sCIspColorCalRatios& bias) {
    // The limits of 0.8 and 1.2 also keep the calibration gains away from 0, on which the division
    // in FillGains relies.
    tuning.sensorCalBias = gains_against(bias, lowestBias, highestBias);
}

// Every setter for one channel asks this before it uses the number as an index.
bool CAWBAFE::AcceptsChannel(std::size_t ch) const {
    return Accepts(ch < ISP_CAMERA_CHANNEL_TOT, "ch < CISP_CH_TOT");
}

bool CAWBAFE::SensorCalBiasChannelSet(std::size_t ch, const sCIspColorCalRatios& bias) {
    if (!AcceptsChannel(ch)) return false;
    tuning.sensorCalBiasChannel[ch] = gains_against(bias, lowestBias, highestBias);
    return true;
}

bool CAWBAFE::MultiSensorColorCalAbsSet(std::size_t ch, const sCIspColorCalRatios& ratios) {
    if (!AcceptsChannel(ch)) return false;
    // Kept as given, unlike the biases, which are turned into limited gains.
    tuning.multiSensorColorCalAbs[ch] = ratios;
    return true;
}

bool CAWBAFE::SensorCalIdealChannelSet(std::size_t ch, const sCIspColorCalRatios& ratios) {
    if (!AcceptsChannel(ch)) return false;
    tuning.sensorCalIdeal[ch] = ratios;
    return true;
}

bool CAWBAFE::SetFileVersionUpdate(std::size_t ch, u32 version, u32 subVersion) {
    if (!AcceptsChannel(ch)) return false;
    tuning.setFileVersion[ch] = version;
    tuning.setFileSubVersion[ch] = subVersion;
    return true;
}

bool CAWBAFE::SetHistogramWeight(std::span<const sCIspCmdVemraChAWBHistogramWeightEntry> entries) {
    const std::size_t numEntries = entries.size();
    // The upper limit protects the arrays. At least two nodes are asked for, as there is nothing
    // to interpolate between with one.
    if (!ACCEPTS(numEntries <= MAX_WEIGHT_MASK_LUXNODES) || !ACCEPTS(numEntries >= 2)) return false;
    tuning.luxNodes.count = numEntries;
    for (std::size_t node = 0; node < numEntries; ++node) {
        tuning.luxNodes.lux[node] = entries[node].lux;
        tuning.histWeightMask[node] = entries[node].weight;
    }
    return true;
}

bool CAWBAFE::SetProjectionPoint(std::span<const sCIspCmdVemraChAWBProjectionPointEntry> points) {
    const std::size_t numPoints = points.size();
    if (!ACCEPTS(numPoints <= MAX_PROJECTION_POINTS)) return false;
    // No count is kept, so a shorter list replaces only the front entries and the older ones
    // behind it remain.
    std::ranges::copy(points, tuning.projectionPoints.begin());
    return true;
}

bool CAWBAFE::SetDaylightProjectionPoint(
    std::span<const sCIspCmdVemraChAWBProjectionPointEntry> points) {
    const std::size_t numPoints = points.size();
    if (!ACCEPTS(numPoints <= MAX_PROJECTION_POINTS)) return false;
    std::ranges::copy(points, tuning.dayProjectionPoints.begin());
    return true;
}

bool CAWBAFE::SetSnowSceneProjectionPoint(
    std::span<const sCIspCmdVemraChAWBProjectionPointEntry> points) {
    const std::size_t numPoints = points.size();
    // The limit here is that of the lux nodes, not of the projection points, and only x is kept.
    if (!ACCEPTS(numPoints <= MAX_WEIGHT_MASK_LUXNODES)) return false;
    std::ranges::transform(points, tuning.snowSceneProjPosX.begin(),
                           [](auto point) { return u16(point.x); });
    return true;
}

bool CAWBAFE::SetHistogramXToCCTLut(
    std::span<const sCIspCmdVemraChAWBHistogramXToCCTLutEntry> entries) {
    const std::size_t numPoints = entries.size();
    if (!ACCEPTS(numPoints <= MAX_HISTOGRAM_X_TO_CCT_LUT_ENTRIES) || !ACCEPTS(numPoints >= 2))
        return false;
    tuning.numHistXToCCTLut = numPoints;
    std::ranges::copy(entries, tuning.histXToCCTLut.begin());
    return true;
}

bool CAWBAFE::SetPostTintParam(std::span<const sCIspCmdVemraChAWBPostTintParamEntry> entries) {
    const std::size_t numEntries = entries.size();
    if (!ACCEPTS(numEntries <= MAX_WEIGHT_MASK_LUXNODES)) return false;
    std::ranges::copy(entries, tuning.postTintParam.begin());
    return true;
}

bool CAWBAFE::SetMixLightingXLoc(std::array<u16, 3> places) {
    // The check is on the column derived from the three places, not on the places themselves.
    const u32 valley = valley_column(places);
    if (!ACCEPTS(valley >= 1 && valley <= 30)) return false;
    tuning.mixLightingXLoc = places;
    return true;
}

// Shared by the setters of both curves. The count is copied to a local so that the reported text
// reads well.
bool CAWBAFE::AcceptsCurve(const sTuningCurvePoint& curve) const {
    const u32 numEntries = curve.count;
    return ACCEPTS(numEntries <= MAX_TUNING_TABLE_ENTRIES) && ACCEPTS(numEntries >= 2);
}

bool CAWBAFE::SetLowLightWPBlending(sTuningCurvePoint curve) {
    if (!AcceptsCurve(curve)) return false;
    tuning.lowLightWPBlending = curve;
    return true;
}

bool CAWBAFE::SetCCMStrengthTuningTable(sTuningCurvePoint curve) {
    if (!AcceptsCurve(curve)) return false;
    tuning.ccmStrengthTuningTable = curve;
    return true;
}

bool CAWBAFE::SetRgbColorspace(eAWBColorspace colorspace) {
    if (!ACCEPTS(colorspace < (uint8_t)AWB_COLORSPACE_TOTAL)) return false;
    tuning.rgbColorspace = colorspace;
    return true;
}

void CAWBAFE::SetTemporalCoherenceFilter(bool on) {
    tuning.temporalCoherenceEnable = on;
    // Cleared whether the filter goes on or off, so that the host's section does not show an
    // entropy from before the switch.
    histogram.coherence.relEntropyQ12 = 0;
}

void CAWBAFE::SetFDAWBEnable(bool on) {
    tuning.fdAWBEnable = on;
    // Else the last face would go on pulling the white point.
    if (!on) fdAWBMeta.fdAssistState = FD_ASSIST_RESET;
}

void CAWBAFE::SetCCMDesatForSkinEnable(bool on, u16 maximum) {
    tuning.enableCCMDesatForSkinColors = on;
    // The maximum has 8 fraction bits: 128 means 0.5.
    tuning.maxCCMDesatForSkinPercent = maximum / 256.f;
    PELLUM_MESSAGE(DbgLevelGet(), "enableCCMDesatForSkinColors=%d maxCCMDesatForSkinPercent=%6.4f",
                   on, tuning.maxCCMDesatForSkinPercent);
}

#undef ACCEPTS
