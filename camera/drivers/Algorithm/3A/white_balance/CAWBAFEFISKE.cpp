/*
 * Adds a photometer's light scores, and a fade of colour for faces, to the white balance that the
 * base class runs. A reading waits in the photometer's record until LightMeasured joins the
 * frame's lux to it and has it scored. The scores dayS and lightS then steer the grey region, the
 * memory of the chroma histogram and the estimator. The base calls LightMeasured before the scheme
 * and ComputeCCM after it, and that order matters: the matrix needs the white point and the face
 * factor that the scheme leaves behind. GetMetaData passes the outcome to the host as fixed-point
 * numbers.
 */
#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFEFISKE.h"

#include "camera/records/metadata.h"
#include "pellum/objects/CLogger.h"

using namespace awb;

CAWBAFEFISKE::CAWBAFEFISKE(const char* name, CObject* parent, const aaa::Services& services)
    : CAWBAFE(name, parent, services) {
    PELLUM_MESSAGE(awbDebugLevel, "AWB RESET: CAWBAFEFISKE::CAWBAFEFISKE name(%s)", NameGet());
}

CAWBAFEFISKE::~CAWBAFEFISKE() {
    PELLUM_MESSAGE(awbDebugLevel, "AWB RESET: CAWBAFEFISKE::~CAWBAFEFISKE");
}

void CAWBAFEFISKE::InitialReset(bool useTileHistogram) {
    PELLUM_MESSAGE(awbDebugLevel, "AWB RESET: CAWBAFEFISKE::InitialReset");
    MinimalReset();
    CAWBAFE::InitialReset(useTileHistogram);
    renew(photometerAWBMetadata, slaves);
}

// Leaves `slaves` alone: the host's matching model and colour config, and the last good slave
// matrix, outlive this reset. InitialReset renews them too.
void CAWBAFEFISKE::MinimalReset() {
    PELLUM_MESSAGE(awbDebugLevel, "AWB RESET: CAWBAFEFISKE (%p)::MinimalReset",
                   static_cast<void*>(this));
    CAWBAFE::MinimalReset();
    photometerAWBMetadata.Restart();
}

// Either flag is enough. MeasureLight asks during the start-up, and true moves the frame count to
// firstNFrame at once, without waiting for exposure to change.
bool CAWBAFEFISKE::SkipsStartup(const sMetaData& meta) const {
    return CAWBAFE::SkipsStartup(meta) || meta.skipStartupFrames2;
}

// --- the photometer ---

bool CAWBAFEFISKE::SetFlickerDetectionResult(eAWBFlickerDetectionStatus status,
                                             std::array<s32, 2> values, s32 irRatio, u32 freqConf,
                                             u32 waveConf) {
    // A refused reading leaves the photometer's record as it was and doesn't raise input.update.
    if (!StoreFlickerValues(status, values, irRatio)) return false;
    light.flicker.flickerStatus = status;

    sPhotometerAWBMetadata& it = photometerAWBMetadata;
    // The slot is overwritten in place, as curPtr isn't moved here. The scales differ: freqConf
    // stays in its own units, capped at 256, while a waveConf of 128 and an irRatio of 32768 both
    // become 0.5. FillHostPhotometer relies on these scales when it converts back.
    it.freqConf[it.curPtr] = float(std::min(freqConf, 256u));
    it.waveConf[it.curPtr] = float(waveConf) / 256;
    it.irRatio[it.curPtr] = float(irRatio) / 65536;
    it.input.update = true;
    PELLUM_MESSAGE(DbgLevelGet(), "curPtr=%d irRatio=%6.4f freqConf=%6d waveConf=%6d", it.curPtr,
                   it.irRatio[it.curPtr], freqConf, waveConf);
    return true;
}

void CAWBAFEFISKE::LightMeasured(const sMetaData& meta) {
    sPhotometerAWBMetadata& it = photometerAWBMetadata;
    if (!tuning.flickerAWBEnable || !it.input.update) return;
    // Lux comes from the frame that is being processed, and completes the slot that
    // SetFlickerDetectionResult has filled. A lux of 99 is stored as 10; the 1 under the root
    // keeps darkness above zero.
    it.luxSqrt[it.curPtr] = u16(std::sqrt(meta.ae.luxLevel + 1.f));
    CAWBAFEPhotometerAssist::updatePhotometerDetectionOutput(it);
}

void CAWBAFEFISKE::TakeCarriedDaylight(const sMetaData& meta) {
    sPhotometerAWBMetadata& it = photometerAWBMetadata;
    // The restart comes first, so that the score written below survives it. TakeCarriedResult has
    // already clamped daylightScore to the master's value, and dayS starts from there instead of
    // from this camera's own readings.
    it.Restart();
    it.output.update = true;
    it.dayS = histogram.awbInternalParams.daylightScore;

    const sCarriedWB& carried = meta.awb.carriedWB;
    PELLUM_MESSAGE(DbgLevelGet(),
                   "ch=%d fn=%d mS=%d mP=%d isDef=%d isConv=%d isMS=%d rn=%6.2f bn=%6.2f day=%6.2f "
                   "min/max=%6.2f/%6.2f",
                   channel, meta.frameCount, meta.masterCam, meta.masterCamPreview,
                   carried.isDefault, carried.isBypassConv, carried.isMatchedSlave, carried.x,
                   carried.y, it.dayS, tuning.locus().left_end(), tuning.locus().right_end());
}

/// In daylight the mask of the last node but one holds from one node earlier.
void CAWBAFEFISKE::AllowForDaylight(u16 lux) {
    constexpr float surelyDaylight = 0.4f;
    // Without a daylight score, the polygons and the mask that ChooseGreyRegion has just set stay
    // as they are.
    const float dayS = photometerAWBMetadata.dayS;
    if (dayS <= 0) return;
    histogram.polygons =
        towards_daylight(tuning.projectionPoints, tuning.dayProjectionPoints, dayS);

    const LuxBlend blend = tuning.luxNodes.blend(lux);
    // The mask changes just in the step up to the last node but one: of six nodes, that is the
    // step that ends at index 4. A lux that needs no blend keeps its mask as well.
    if (blend.lower == blend.upper || blend.upper != tuning.luxNodes.count - 2) return;
    const Mask &dimmer = tuning.histWeightMask[blend.lower],
               &brighter = tuning.histWeightMask[blend.upper];
    // From 0.4 the brighter mask counts in full. Below that, the fourth root lifts small shares: a
    // dayS of 0.2 at a lux share of 0.0625 gives 0.5 * 0.5 * 4096 = 1024, a quarter of the
    // brighter mask, where lux alone would give a sixteenth.
    if (dayS >= surelyDaylight)
        histogram.weightMask = brighter;
    else
        blend_masks(histogram.weightMask, dimmer, brighter,
                    s32(dayS / surelyDaylight * power(blend.share(), 0.25f) * 4096));
}

void CAWBAFEFISKE::FilterChromaHist(u16 lux, u32 memoryLength) {
    // The share of the past to keep: a length of 40 gives 0.75, and 10 gives none. The length must
    // be at least 10, since the subtraction is unsigned. Once the photometer has scored a lamp,
    // the assist's share takes the place of this one.
    float memory = float(memoryLength - 10) / float(memoryLength);
    if (tuning.flickerAWBEnable && photometerAWBMetadata.lightS > 0)
        memory = CAWBAFEPhotometerAssist::calcTemproalFilterForChromaHist(
            photometerAWBMetadata, histogram.chromaHist, histogram.chromaHistCur,
            histogram.weightMask, light.prevLux, lux, balance.wpApplied.x);
    follow_by_share(histogram.chromaHist, histogram.chromaHistCur, memory);
}

void CAWBAFEFISKE::ComputeAWBGainsCore(EstimatorInput input) {
    constexpr std::size_t outdoorNode = 3;
    // Replaces the false that DescribeFrame put here. The lux is the ambient one that
    // ComputeAWBGains stored earlier in the frame, so a flash can't lift it past the node.
    input.refinesHeldPoint = tuning.flickerAWBEnable && photometerAWBMetadata.dayS > 0 &&
                             tuning.luxNodes.passed(outdoorNode, histogram.awbInternalParams.lux);
    input.tints = !light.flash_changes();
    CAWBAFE::ComputeAWBGainsCore(input);
}

void CAWBAFEFISKE::FillHostPhotometer(sCIspMetaDataSharedAWB& host) const {
    // `unity` is the number that stands for 1 in the host's record: an irRatio of 0.5 is sent as
    // 32768. freqConf and luxSqrt are in whole units already and lose just their fraction.
    const auto report = [](u32(&to)[3], sPhotometerAWBMetadata::Reading it, float unity) {
        to[0] = saturate<u32>(it.now * unity);
        to[1] = saturate<u32>(it.mean * unity);
        to[2] = saturate<u32>(it.deviation * unity);
    };
    const auto& results = photometerAWBMetadata.photometerResults;
    report(host.irRatio, results.irRatio, 65536);
    report(host.waveConf, {}, 65536); // nothing scores the waveform
    report(host.freqConf, results.freqConf, 1);
    report(host.luxSqrt, results.luxSqrt, 1);
    host.dayS = saturate<u32>(photometerAWBMetadata.dayS * 65536);
    host.lightS = saturate<u32>(photometerAWBMetadata.lightS * 65536);
}

// --- the colours of faces ---

bool CAWBAFEFISKE::ComputeAWBGains(u16 lux, u32 analogGain) {
    // On true the base has applied no new white point, and the face factor rests too.
    if (CAWBAFE::ComputeAWBGains(lux, analogGain)) return true;
    if (tuning.enableCCMDesatForSkinColors)
        stream.skinCCMDesatFactor =
            float(0.75 * calculateCCMDesatFactorForSkin(histogram.awbInternalParams.lux) +
                  0.25 * stream.skinCCMDesatFactor);
    return false;
}

float CAWBAFEFISKE::calculateCCMDesatFactorForSkin(u16 lux) const {
    static constexpr sTuningCurvePoint luxCurve = {3, {1500, 3000, 6400}, {0, 128, 256}};
    static constexpr sTuningCurvePoint distanceCurve = {3, {256, 512, 1024}, {128, 180, 256}};
    static constexpr sTuningCurvePoint faceCurve = {3, {0, 64, 128}, {0, 128, 256}};
    if (fdAWBMeta.fdAssistState != FD_ASSIST_MODIFIED) return 1;

    // The faces' white is projected on to this frame's polygons first, so that it is compared with
    // the applied point on the same ground. Just the distance along x counts.
    const Point scene = balance.wpApplied,
                skin = Projected(histogram.polygons, lux, fdAWBMeta.whitePointFiltered);
    const float away = std::abs(skin.x - scene.x);
    const float byLux = calculateWeightFromTuningTable(luxCurve, lux);
    const float byDistance =
        calculateWeightFromTuningTable(distanceCurve, rounded<u32>(away * 256));
    const float byFace =
        calculateWeightFromTuningTable(faceCurve, rounded<u32>(fdAWBMeta.fdMixWeight * 256));
    // The three weights multiply, so any one at zero leaves the colours whole. At lux 3000 (0.5),
    // one bin away (0.5) and fdMixWeight 0.5 (1), a maximum of 0.4 gives 1 - 0.25 * 0.4 = 0.9.
    const float factor = unit(1 - byLux * byDistance * byFace * tuning.maxCCMDesatForSkinPercent);
    PELLUM_MESSAGE(DbgLevelGet(),
                   "lux=%6d => %6.4f wpDist=%6.4f => %6.4f fdMixWeight=%6.4f => %6.4f", lux, byLux,
                   away, byDistance, fdAWBMeta.fdMixWeight, byFace);
    PELLUM_MESSAGE(DbgLevelGet(), "WP=%6.4f %6.4f skinWP=%6.4f %6.4f ccmDesat=%6.4f ", scene.x,
                   scene.y, skin.x, skin.y, factor);
    return factor;
}

void CAWBAFEFISKE::ComputeCCM(const sMetaData&) {
    // Takes the place of the base's fade by gain: here the face factor scales the strength. If the
    // coefficients give no matrix, the last one stays.
    balance.ccm = MatrixAt(balance.wpApplied, light.scene.mean, tuning.ccm2DCoefficient,
                           stream.skinCCMDesatFactor)
                      .value_or(balance.ccm);
}

// --- results ---

void CAWBAFEFISKE::GetMetaData(sAWBMetaData& result, sCIspMetaDataSharedAWB* host) {
    // The base goes first, because processSlaveCameraWB reads the gains and matrix that it puts
    // into `result`.
    CAWBAFE::GetMetaData(result, host);
    if (host == nullptr) return;
    // The channel's own bit in the mask must be set: channel 1 needs mask bit 1. The test against
    // TELE_CAM_CH comes first and bounds the shift.
    if (channel <= TELE_CAM_CH && (services.sync_mask() >> channel & 1) != 0)
        processSlaveCameraWB(result, *host);
    if (tuning.flickerAWBEnable) FillHostPhotometer(*host);
    if (tuning.enableCCMDesatForSkinColors)
        host->skinCCMDesatFactor = rounded<u16>(stream.skinCCMDesatFactor * 256);
}

void CAWBAFEFISKE::LogDetails(const sMetaData& meta) const {
    const sCarriedWB& carried = meta.awb.carriedWB;
    const sPhotometerAWBMetadata& it = photometerAWBMetadata;
    PELLUM_MESSAGE(
        DbgLevelGet(), "AWB: isDefault=%d isBypassConv=%d isMatchedSlave=%d bForTele=%d ",
        carried.isDefault, carried.isBypassConv, carried.isMatchedSlave, carried.bForTele);
    PELLUM_MESSAGE(
        DbgLevelGet(),
        "AWB: input.update=%d curPtr=%d pastSize=%d output.update=%d dayS=%6.4f lightS=%6.4f",
        it.input.update, it.curPtr, it.pastSize, it.output.update, it.dayS, it.lightS);
}
