// The histogram scheme: which colours may be grey in this light, how much of each the last frames
// have shown, the estimate, and a small step towards it.

#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFE.h"
#include "camera/drivers/Algorithm/3A/white_balance/tiles.h"
#include "pellum/objects/CLogger.h"

using namespace awb;

bool CAWBAFE::ComputeAWBGains(u16 sceneLux, u32 analogGain) {
    // Stored as well as used: later steps of the frame read the lux from awbInternalParams. With a
    // changing flash it is the ambient level.
    const u16 lux = histogram.awbInternalParams.lux = ComputeAmbientLuxLevel(sceneLux);
    ChooseGreyRegion(lux);
    // With impossible statistics nothing is applied, and the last verdict on stability is
    // repeated.
    if (!ComputeAWBChromaHistogram(lux, analogGain)) return balance.stable;
    ComputeAWBGainsCore(DescribeFrame());

    // A reference to the stored estimate: when a step is due, the shortened step replaces the full
    // estimate there.
    Point& estimate = balance.wpEstimate;
    if (Settled()) {
        const Point& applied = balance.wpApplied;
        // Empty when the applied point is near enough, in which case the method returns true and
        // nothing moves. Before things settle this is skipped, and the estimate is applied whole.
        std::optional<Point> next = limited_step(tuning, applied, estimate, light.frameRate);
        if (tuning.temporalCoherenceEnable) {
            // It can only shorten the step. Whether the white is near is judged without it.
            const Point filtered = histogram.coherence.TemporalCoherenceGainFiltering(
                histogram.chromaHist, lux, applied, estimate);
            // Works on each axis by itself: from 10, a step to 12 and a filtered value of 11 give
            // 11. On a tie the filtered value wins.
            const auto nearer = [](float from, float a, float b) {
                return std::abs(a - from) < std::abs(b - from) ? a : b;
            };
            if (next)
                next = Point{nearer(applied.x, next->x, filtered.x),
                             nearer(applied.y, next->y, filtered.y)};
        }
        if (!next) return true;
        estimate = *next;
    }
    Apply(estimate);
    return false;
}

void CAWBAFE::ChooseGreyRegion(u16 lux) {
    const LuxBlend blend = StartingUp() ? LuxBlend{} : tuning.luxNodes.blend(lux);
    blend_masks(histogram.weightMask, tuning.histWeightMask[blend.lower],
                tuning.histWeightMask[blend.upper], blend.fixed_share());
    // Starts afresh from the tuning in each frame, so that shifts don't pile up. Daylight comes
    // before snow, because AllowForDaylight assigns the polygons as a whole and would undo the
    // widening.
    histogram.polygons = tuning.projectionPoints;
    if (tuning.flickerAWBEnable && !light.flash_changes()) AllowForDaylight(lux);
    if (tuning.snowSceneHint) widen_for_snow(histogram.polygons, tuning.snowSceneProjPosX);
}

void CAWBAFE::AllowForDaylight(u16) {
    static constexpr Curve daylightByCount = {{8, 0}, {16, 128}, {32, 256}};
    // Must run before the count is read below.
    light.flicker.count();
    const float count = light.flicker.flickerDaylightCount;
    // The score and the shift of the polygons use different scales: a count of 16 scores 16 / 256
    // = 0.0625 but already moves the polygons half way, and 32 moves them fully.
    histogram.awbInternalParams.daylightScore = count / 256;
    histogram.polygons = towards_daylight(tuning.projectionPoints, tuning.dayProjectionPoints,
                                          std::floor(daylightByCount(count)) / 256);
}

/// False: the statistics are impossible, and the histogram is as it was.
bool CAWBAFE::ComputeAWBChromaHistogram(u16 lux, u32 analogGain) {
    // The fresh histogram is built in layers: this replaces the last frame's, the tiles add to it,
    // and the faces alter the sum. chromaHist isn't touched until all of that has succeeded.
    take_centre(histogram.chromaHistCur, stats.colour_histogram());
    if (tuning.useTileHistogram && !ComputeChromaHistfromTile()) return false;
    if (tuning.fdAWBEnable) ComputeSkinColor_fdProbApproach();

    // If averaging is off, the fresh histogram replaces the past outright.
    if (Averages())
        FilterChromaHist(lux, memory_length(light.frameRate, analogGain));
    else
        histogram.chromaHist = histogram.chromaHistCur;
    return true;
}

bool CAWBAFE::AddTiles(float bias) {
    const auto bad =
        add_tiles(histogram.chromaHistCur, stats, tuning, balance.pixelFilterBlend, bias);
    if (!bad) return true;

    const _TILE_Stat_Elem& tile = stats.tiles()[*bad];
    PELLUM_ERROR(DbgLevelGet(), "CAWBAFE::ComputeChromaHistfromTile Tile ID: x=%d y=%d \n",
                 int(*bad / stats.tiles_x()), int(*bad % stats.tiles_x()));
    for (const PixelFilter filter : {PF1, PF2})
        PELLUM_ERROR(DbgLevelGet(), "         PF%d [R G B N]: %d %d %d %d \n", int(filter),
                     tile.red[filter], tile.green[filter], tile.blue[filter], tile.count[filter]);
    return false;
}

void CAWBAFE::ComputeSkinColor_fdProbApproach() {
    // The steps share fdAWBMeta and depend on their order: sums are gathered over faces and tiles,
    // then binned in the colour plane, and the last step alone changes the histogram.
    skinWhitePointAssist.GetfdWindowRGB(fdAWBMeta, stats);
    skinWhitePointAssist.GetfdTileRGB_fdProbApproach(fdAWBMeta, stats);
    skinWhitePointAssist.UpdateFDTileProbTable(fdAWBMeta, stats);
    skinWhitePointAssist.BinSkinColors(fdAWBMeta, tuning.plane);
    skinWhitePointAssist.ModifyColorHistogramFD_fdProbApproach(
        fdAWBMeta, tuning.skinToWhiteLut, histogram.chromaHistCur, light.flash_changes());

    // From here on there is just logging, which needs a face.
    const sCIspFDRect* const face = fdAWBMeta.FaceInFocus();
    if (face == nullptr) return;
    const StatsView::Header& header = stats.header();
    PELLUM_MESSAGE(DbgLevelGet(),
                   "fd-AWB: faces=%d rawImage(wxh)=%d %d statsPreScaler=%d %d statsBin=%d %d ",
                   fdAWBMeta.fdDescr.faceCount, rawImageSize.width, rawImageSize.height,
                   header.scaleX, header.scaleY, header.decimationX, header.decimationY);
    PELLUM_MESSAGE(DbgLevelGet(),
                   "fd-AWB: fdRect[x,y,w,h]= %d %d %d %d, tileRegion[x,y,w,h]=%d %d %d %d ",
                   face->x, face->y, face->width, face->height, header.tileStartX,
                   header.tileStartY, header.tileRegionWidth, header.tileRegionHeight);
}

/// With a flicker detector the histogram keeps more of its past while the lamp stays, and none of
/// it when the level of light jumps.
void CAWBAFE::FilterChromaHist(u16 lux, u32 memoryLength) {
    Histogram &kept = histogram.chromaHist, &fresh = histogram.chromaHistCur;
    if (!tuning.flickerAWBEnable) return follow_by_length(kept, fresh, memoryLength);

    // The division is between integers: 199 against 100 gives 1, and 200 gives 2. Darkness counts
    // as 1, so the divisor is never 0.
    const u32 ratio =
        std::max<u32>({lux, light.prevLux, 1}) / std::max<u32>(std::min(lux, light.prevLux), 1);
    if (ratio < 2 && light.flicker.flickerStatus == FLICKER_STATUS_FLICKERING)
        return follow_peaks(kept, fresh, histogram.weightMask, balance.wpApplied.x);

    static constexpr sTuningCurvePoint memoryByRatio = {3, {2, 5, 10}, {256, 128, 0}};
    // A jump shortens the memory towards 10, the length at which no past is left. A length of 50
    // stays 50 at a ratio of 2, becomes 30 at 5, and 10 from a ratio of 10.
    const float length =
        mix(10, float(memoryLength), calculateWeightFromTuningTable(memoryByRatio, ratio));
    follow_by_length(kept, fresh, std::max(u32(length), 10u));
}

EstimatorInput CAWBAFE::DescribeFrame() const {
    // A 256th of the window's quads.
    const sStatSize window = stats.header().awbWindowSize[0];
    // A window of 1024 by 768 needs 256 * 192 / 64 = 768. One of 640 by 480 would come to 300, so
    // the minimum of 512 applies.
    const u32 need = std::max(512u, u32(window.width / 4) * u32(window.height / 4) / 64);
    // With spatialCCMEnable, faces get gains of their own in calculateSkinOnlyWBGain, and the
    // scene's white isn't pulled towards them as well.
    const bool skinPulls = fdAWBMeta.fdAssistState == FD_ASSIST_MODIFIED &&
                           !tuning.spatialCCMEnable && !light.flash_changes();
    return {.tuning = tuning,
            .weightMask = histogram.weightMask,
            .polygons = histogram.polygons,
            .steady = Averages(),
            .need = need,
            .lowLightMetric = light.lowLightMetric,
            .wpApplied = balance.wpApplied,
            .refinesHeldPoint = false,
            .tints = true,
            .skinWhite = skinPulls ? std::optional(fdAWBMeta.whitePointFiltered) : std::nullopt,
            .facesHaveLasted = fdAWBMeta.fdTimes >= 2};
}

void CAWBAFE::ComputeAWBGainsCore(EstimatorInput input) {
    sAWBInternalParams& params = histogram.awbInternalParams;
    // Fills params and the stored estimate. The lines after it just log how faces have moved the
    // point.
    estimate_white_point(input, histogram.chromaHist, histogram.chromaHistCur, params,
                         balance.wpEstimate);
    if (!input.skinWhite || params.skinWeight == 0) return;

    const Point skin = *input.skinWhite, mixed = params.wpFinal;
    // The logged distance undoes the mix: if a scene at 10 is pulled by 0.25 towards skin at 14,
    // the mix is 11, and (14 - 11) / 0.75 gives the original 4.
    PELLUM_MESSAGE(
        DbgLevelGet(),
        "lux=%5d dist=%5.2f mix=%6.4f fdTimes=%d skinWP=%5.2f %5.2f mixedWP=%5.2f %5.2f \n",
        params.lux, std::max(skin.x - mixed.x, 0.f) / (1 - params.skinWeight), params.skinWeight,
        fdAWBMeta.fdTimes, skin.x, skin.y, mixed.x, mixed.y);
}
