// What all schemes do with a frame.

#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFE.h"
#include "camera/drivers/Algorithm/3A/white_balance/tiles.h"
#include "camera/records/metadata.h"
#include "pellum/objects/CLogger.h"

using namespace awb;

namespace {

LuxLevels metered_lux(const sMetaData& meta) {
    return {meta.ae.luxLevel, meta.ae.luxLevelLow, meta.ae.luxLevelHigh};
}

// Packs the frame's state into 14 bits: the frame count's low byte, fdSuppress in bit 8,
// fdSuppress2 in bits 9 to 11, the flash state in 12 and the main flash in 13. Frame 0x1234 with
// both flash bits set gives 0x3034. The count repeats after 256 frames.
u16 frame_flags(const sMetaData& meta) {
    return u16((meta.frameCount & 0xff) | (meta.fdSuppress & 1u) << 8 |
               (meta.fdSuppress2 & 7u) << 9 | (meta.flash.flashState & 1u) << 12 |
               u32{meta.flash.mainFlashFired} << 13);
}

} // namespace

void CAWBAFE::SetStats(const StatsView& view, const StatsView&) {
    constexpr u32 impossibleSum = 0x40000000;
    // Cleared before the checks, so a refusal at whatever point leaves no statistics and no
    // geometry. Process then skips the frame unless the scheme is manual.
    stats = {};
    geometry.reset();
    if (!Accepts(bool(view), "awbStatsHdr != 0") ||
        !Accepts(!view.windows().empty(), "awbWindowStats != 0") ||
        !Accepts(!view.tiles().empty(), "awbTileStats != 0") ||
        !Accepts(!view.colour_histogram().empty(), "awbHistStats != 0"))
        return;

    const std::span tiles = view.tiles();
    // One sum per tile is tested, red under PF0, against 2 to the power 30. The first tile that
    // reaches it condemns the whole frame, and its sums under three filters are logged.
    const auto bad =
        std::ranges::find_if(tiles, [](const auto& it) { return it.red[PF0] >= impossibleSum; });
    if (bad != tiles.end())
        for (const PixelFilter filter : {PF0, PF1, PF2})
            PELLUM_ERROR(DbgLevelGet(), "CAWBAFE::SetStats TileNo=%d PF%d [R G B N]: %d %d %d %d",
                         int(bad - tiles.begin()), int(filter), bad->red[filter],
                         bad->green[filter], bad->blue[filter], bad->count[filter]);
    if (!Accepts(bad == tiles.end(), "pTemp->m_PF0_Component0_Sum < 0x40000000")) return;

    stats = view;
    const StatsView::Header& header = view.header();
    geometry = {view.tiles_x(), view.tiles_y(), header.tileRegionWidth, header.tileRegionHeight,
                header.awbWindowSize[0].word()};
}

void CAWBAFE::SetFlashStateForHistAWB(bool flashOn, u16 lux, u16 luxLow, u16 luxHigh) {
    // Read before flashState is overwritten below, as the change is the difference between the
    // two.
    const bool wasOn = light.flashState & Light::flashLit;
    // Off to on gives lit and changed, on to on gives lit, and on to off gives changed alone. The
    // changed bit stays until the next call, so this is to be called for each frame, not just when
    // the flash switches.
    light.flashState =
        (flashOn ? Light::flashLit : 0) | (flashOn != wasOn ? Light::flashChanged : 0);
    // The level that ComputeAmbientLuxLevel falls back on while the flash comes or goes.
    light.ambient = {lux, luxLow, luxHigh};
}

void CAWBAFE::Process(const sMetaData& meta) {
    lastFrame = {meta.frameCount, frame_flags(meta)};
    rawImageSize = meta.rawImageSize;
    channel = meta.channel;
    TakeOffFlash();
    // Other schemes can't work without statistics. The frame's number, flags, size and channel are
    // recorded even so.
    if (!stats && awbScheme != AWB_SCHEME_MANUAL_WB) return;

    // Counts up to awbFrameCountMax and rests there; Settled tests for exactly that value.
    stream.awbFrameCount = std::min<u16>(stream.awbFrameCount + 1, stream.awbFrameCountMax);
    const bool frozen = stream.freezeAfterStart && !StartingUp();
    // TakeCarriedResult has to stand first: behind !frozen, it would be skipped in frames that
    // aren't frozen. A frozen stream that takes over a master's point still measures the light and
    // renews its matrix, but doesn't run its scheme.
    if (TakeCarriedResult(meta) || !frozen) {
        MeasureLight(meta);
        LightMeasured(meta);
        if (!frozen) RunScheme(meta);
        // Set after the scheme, which compares this frame's lux with the last one's. Set any
        // earlier, a jump of the light would look like a ratio of 1.
        light.prevLux = light.scene.mean;
        // Needs the white point that the scheme or the carried result has applied.
        ComputeCCM(meta);
        ComputeByProducts();
        LogFrame(meta);
        stream.reprocessFrame = false;
    }
    stats = {};
}

/// The start-up is over, and no flash comes or goes.
bool CAWBAFE::Settled() const {
    return stream.awbFrameCount == stream.awbFrameCountMax && !light.flash_changes();
}

/// A camera that has been a slave goes on from the white point that its master gave it.
bool CAWBAFE::TakeCarriedResult(const sMetaData& meta) {
    const sCarriedWB& carried = meta.awb.carriedWB;
    // Taken when the carried point is marked to bypass convergence, or when the master has just
    // switched. The range test below is written so that a value that isn't a number fails it too.
    if (!carried.isBypassConv && !meta.proc.masterSwitched) return false;
    // The sky's blue lies beyond the lamps' locus.
    if (!(carried.x > 0 && carried.x <= side && carried.y >= 0 && carried.y <= side)) return false;

    Apply({carried.x, carried.y});
    // Ends the start-up, so the next estimates move away from the carried point in small steps
    // instead of jumping.
    stream.awbFrameCount = stream.awbFrameCountMax;
    stream.reprocessFrame = true;
    sAWBInternalParams& params = histogram.awbInternalParams;
    params.wpRaw = params.wpFinal = balance.wpApplied;
    params.valid = true;
    // Clamped before TakeCarriedDaylight below, which turns it into this camera's own daylight
    // state.
    params.daylightScore = unit(carried.daylightScore);
    params.mixScore = params.tint = params.skinWeight = 0;
    params.priorWP = {};
    TakeCarriedDaylight(meta);
    return true;
}

void CAWBAFE::TakeCarriedDaylight(const sMetaData& meta) {
    const sCarriedWB& carried = meta.awb.carriedWB;
    // The inverse of what AllowForDaylight does with the count: 0.5 becomes 128, which it divides
    // by 256 again. The clamped score keeps the count within 256.
    light.flicker.flickerDaylightCount = u16(histogram.awbInternalParams.daylightScore * 256);
    PELLUM_MESSAGE(DbgLevelGet(),
                   "ch=%d fn=%d mS=%d mP=%d isDef=%d isMS=%d bforTele=%d rn=%6.2f bn=%6.2f day=%d "
                   "min/max=%6.2f/%6.2f",
                   channel, meta.frameCount, meta.masterCam, meta.masterCamPreview,
                   carried.isDefault, carried.isMatchedSlave, carried.bForTele, carried.x,
                   carried.y, light.flicker.flickerDaylightCount, tuning.locus().left_end(),
                   tuning.locus().right_end());
}

bool CAWBAFE::SkipsStartup(const sMetaData& meta) const { return meta.skipStartupFrames; }

void CAWBAFE::MeasureLight(const sMetaData& meta) {
    if (StartingUp()) {
        // Until exposure has measured, the dimmest light stands in: it rules out no lamp.
        light.scene = {1, 1, 1};
        // The gain and the low-light metric go back to their defaults together with the lux, so no
        // stale value from before a restart is used.
        light.sensorGainQ8 = Light{}.sensorGainQ8;
        light.lowLightMetric = Light{}.lowLightMetric;
        if (SkipsStartup(meta)) {
            // The start-up ends here without a measured level: this frame still runs on the
            // dimmest light.
            stream.awbFrameCount = stream.firstNFrame;
            return;
        }
        WatchStartup(meta);
    } else {
        // While the flash changes, the exposure's level describes another light than the picture
        // does, so the level is estimated from the statistics if there are any.
        light.scene = light.flash_changes() && stats
                          ? EstimateCurrentSceneLuxLevel(stats, meta, sensorClockFreq)
                          : metered_lux(meta);
        // Multiplies two gains and rounds away eight fraction bits: 512 and 384 give (196608 +
        // 128) >> 8 = 768, that is 2 * 1.5 = 3.
        light.sensorGainQ8 = (u32{meta.ae.gainSensor} * meta.ae.gainDigi + 128) >> 8;
        // Negative brightness counts as 0; the cast would make it a huge number.
        light.lowLightMetric = u32(std::max(meta.ae.brightness, 0));
    }
    // Both bits are needed, so this holds while the flash has just come on, not while it stays on
    // or goes off. The camera must also be the one in preview.
    balance.flashWPActive = meta.ae.slowSyncActive &&
                            light.flashState == (Light::flashLit | Light::flashChanged) &&
                            meta.masterCam == meta.masterCamPreview;
}

/// The start-up ends early once exposure has made its first change.
void CAWBAFE::WatchStartup(const sMetaData& meta) {
    const sAEMetaData& ae = meta.ae;
    // The first factor is widened so that the whole product is formed in 64 bits before the shift.
    const u64 exposure =
        u64{ae.gainAnalog} * ae.integrationTimeUs * ae.gainDigi * ae.gainSensor >> 16;
    // Process has already counted this frame, so 1 is the first. Its exposure is the reference,
    // and later frames end the start-up as soon as theirs differs.
    if (stream.awbFrameCount == 1) stream.defaultAEExposure = exposure;
    if (exposure == stream.defaultAEExposure) return;

    stream.awbFrameCount = stream.firstNFrame;
    const LuxNodes& nodes = tuning.luxNodes;
    if (nodes.count >= 3 && nodes.passed(nodes.count - 3, ae.luxLevel))
        light.scene = metered_lux(meta);
    PELLUM_MESSAGE(DbgLevelGet(), "ch=%d fn=%d firstNFrame=%d defaultAE=%lld currentAE=%lld lux=%d",
                   channel, meta.frameCount, stream.firstNFrame,
                   static_cast<long long>(stream.defaultAEExposure),
                   static_cast<long long>(exposure), light.scene.mean);
}

/// Where the flash comes or goes, its own light mustn't pass for the sun's.
u16 CAWBAFE::ComputeAmbientLuxLevel(u16 lux) const {
    constexpr u16 brightestIndoors = 1490;
    // An ambient level of 300 with the flash at 5000 gives 300; an ambient level of 3000 gives
    // 1490. Without a change of the flash, lux passes unaltered.
    return light.flash_changes() ? std::min({light.ambient.mean, lux, brightestIndoors}) : lux;
}

std::optional<FixedMatrix> CAWBAFE::MatrixAt(Point white, u16 lux,
                                             const AWBMatrixCoefficients& coefficients,
                                             float factor) const {
    // The strength follows the light, and the caller's factor weakens it further. The result is
    // empty when the matrix can't be normalised; Accepts merely reports that here, and each caller
    // chooses what to keep instead.
    const float strength = calculateWeightFromTuningTable(tuning.ccmStrengthTuningTable, lux);
    const auto matrix = InterpCCMfromBases(white, strength * factor, coefficients);
    Accepts(matrix.has_value(), "sumRow[j]!=0");
    return matrix;
}

/// Colours fade in a picture that stays dark at high gain: the matrix would multiply its noise.
void CAWBAFE::ComputeCCM(const sMetaData& meta) {
    const auto matrix = MatrixAt(balance.wpApplied, light.scene.mean, tuning.ccm2DCoefficient, 1);
    // The last matrix and its desaturation factor stay together.
    if (!matrix) return;

    const auto [gain, offset, exponent] = tuning.ccmDesatThreshold;
    const u32 brightness = meta.ae.sceneBrightness, target = meta.ae.targetBrightness;
    balance.ccmDesatFactor = 1;
    // Needs both high gain and a picture no brighter than its target. With gain 1024, offset 0 and
    // exponent 256, a brightness of 20 against a target of 40 at a sensor gain of 2048 gives (20 /
    // 40) / 2 = 0.25, and the factor is 0.25.
    if (light.sensorGainQ8 >= gain && brightness <= target) {
        const float level = quotient(quotient(float(brightness) - offset, float(target)),
                                     float(light.sensorGainQ8) / gain);
        // The floor keeps the base of the power above zero: a brightness below the offset would
        // make it negative, which has no real power for a broken exponent. An exponent of 256
        // stands for 1.
        balance.ccmDesatFactor = unit(power(std::max(0.00003f, level), exponent / 256.f));
    }
    balance.ccm =
        balance.ccmDesatFactor < 1 ? desaturated(*matrix, balance.ccmDesatFactor) : *matrix;
}

void CAWBAFE::ComputeByProducts() {
    balance.secondGain = Balance{}.secondGain;
    // The manual scheme may come here without statistics; the histogram mean and the grey-world
    // gain then keep their last values.
    if (stats) {
        constexpr u32 half = 128;
        balance.rawHistMean = ProcessRawHistogram(stats);
        balance.grayWorldGain =
            ComputeAWBGainsGrayworld(stats, tuning, balance.newCCTEstimate, half, half);
    }

    // In the dark the estimate is too unsure to be shown.
    static constexpr sTuningCurvePoint darkness = {3, {0, 2, 5}, {256, 128, 0}};
    // At lux 0 the default temperature is shown, at 2 the halfway value, and from 5 the estimate
    // itself.
    const float cct = mix(float(balance.newCCTEstimate), defaultCCT,
                          calculateWeightFromTuningTable(darkness, light.scene.mean));
    balance.illuminantCCT = saturate<u16>(cct);
    balance.illuminantRGB = calculateRGBFromCCT(cct);

    if (tuning.spatialCCMEnable) calculateSkinOnlyWBGain(light.scene.mean);
}

Point CAWBAFE::Projected(const AWBProjectionPoints& polygons, u16 lux, Point point) const {
    return ComputeProjection(polygon_at(polygons, tuning.luxNodes.blend(lux)), point).point;
}

/// Faces get gains up to half way to their own white. These fade in and out in a third of a second.
void CAWBAFE::calculateSkinOnlyWBGain(u16 lux) {
    const Gains scene = tuning.plane.ComputeChannelGainsfromHistWP(balance.wpApplied);
    // Unless the light is settled, skin equals scene, and the mix at the end gives the scene's
    // gains whatever the weight is.
    Gains skin = scene;
    float& weight = stream.skinOnlyWeight;
    if (Settled()) {
        // A tenth per frame at the nominal rate. At half that rate it is a fifth, so the fade
        // takes the same time.
        const float step = nominalFrameRate / 10 / light.frameRate;
        if (fdAWBMeta.fdAssistState == FD_ASSIST_MODIFIED &&
            awbScheme == AWB_SCHEME_2D_HISTOGRAM) { // other schemes don't look at faces
            // A reference: the projected point replaces the stored one, and later readers of
            // whitePointFiltered get it.
            Point& white = fdAWBMeta.whitePointFiltered;
            white = Projected(tuning.projectionPoints, lux, white);
            // The pull is greatest when the whites agree and falls with the square of the
            // distance: half way at 0 bins, a quarter at 10, and none from about 14.
            const float away = (white.x - balance.wpApplied.x) / 20;
            skin = tuning.plane.ComputeChannelGainsfromHistWP(
                mix(balance.wpApplied, white, unit(0.5f - away * away)));
            weight = unit(weight + step);
        } else {
            // Fades out from the gains last given out, because the faces' white is no longer
            // known.
            skin = {float(balance.skinOnlyWBGain[0]) / unityGain,
                    float(balance.skinOnlyWBGain[2]) / unityGain};
            weight = unit(weight - step);
        }
    }
    balance.skinOnlyWBGain =
        fixed_gains({mix(scene.red, skin.red, weight), mix(scene.blue, skin.blue, weight)});
}

void CAWBAFE::LogFrame(const sMetaData& meta) const {
    const int level = DbgLevelGet();
    const sAWBInternalParams& params = histogram.awbInternalParams;
    const FixedGains& gain = balance.wbGain;
    PELLUM_MESSAGE(level, "AWB: ch=%d fn=%d awbFn=%d mS=%d mP=%d scheme=%d lux=%d ", channel,
                   meta.frameCount, stream.awbFrameCount, meta.masterCam, meta.masterCamPreview,
                   awbScheme, light.scene.mean);
    PELLUM_MESSAGE(level, "AWB: rbn=%6.2f %6.2f wbGain=%d %d cct=%d lockWP=%d valid=%d stable=%d",
                   balance.wpApplied.x, balance.wpApplied.y, gain[0], gain[2],
                   balance.newCCTEstimate, params.lockWP, params.valid, balance.stable);
    LogDetails(meta);
    PELLUM_MESSAGE(level, "AWB: fn=%d lux=%d WBGain=%d %d %d ccm=%6d %6d %6d ", meta.frameCount,
                   light.scene.mean, gain[0], gain[1], gain[2], balance.ccm[0], balance.ccm[4],
                   balance.ccm[8]);
}
