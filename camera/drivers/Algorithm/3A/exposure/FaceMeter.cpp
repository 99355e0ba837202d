/*
 * Meters a frame as a blend of its scene and its subject, which is the faces or, without any, a
 * body. fdAE sets the targets from the lux level, then computeExposureParameters finds the
 * subject, smooths its weight over the frames, and blends both luma and target with it. A small
 * state machine in track_ remembers how long a subject has been there, so that its coming and
 * going doesn't make the brightness jump. Beside this filtered result, nonFilter collects the same
 * blend of the current frame alone, and that is what a flash uses.
 */
#include "camera/drivers/Algorithm/3A/exposure/FaceMeter.h"

namespace aaa::exposure {

namespace {

/// The mean of the tiles in the middle of the first five faces, where they have any.
std::optional<s64> estimateCorefaceAve(Grid grid, const TileMap& luma,
                                       std::span<const sCIspFDRect> faces,
                                       const sCIspFDRect& region) {
    // Answers the first and last tile of the middle half, both inclusive: a face over tiles 4 to
    // 12 has a margin of 2 and gives 6 to 10. The 1 in std::max keeps the last index inside the
    // grid. A face that lies beyond the region gets last < first, so the loops below add nothing
    // for it.
    const auto middle = [](s32 offset, u32 length, u32 whole) {
        const float from = quotient(float(std::max(offset, 0)), float(whole));
        const float rest = 1 - (from + quotient(float(length), float(whole)));
        const int first = int(from * grid_side);
        const int last = grid_side - std::max(int(rest * grid_side), 1);
        const int margin = std::max(last - first, 0) / 4;
        return std::pair(first + margin, last - margin);
    };
    s64 sum = 0, count = 0;
    for (const sCIspFDRect& face : faces.first(std::min<std::size_t>(faces.size(), 5))) {
        const auto [left, right] = middle(face.x - region.x, face.width, region.width);
        const auto [top, bottom] = middle(face.y - region.y, face.height, region.height);
        for (int y = top; y <= bottom; ++y)
            for (int x = left; x <= right; ++x, ++count)
                sum += grid.stretched(luma, y, x);
    }
    return count != 0 ? std::optional(sum / count) : std::nullopt;
}

} // namespace

u32 sqrti(u32 value) { return u32(std::sqrt(double(value))); }

FaceLight FaceLight::Of(Grid grid, const TileMap& tiles, std::span<const sCIspFDRect> faces,
                        const sCIspFDRect& region) {
    if (faces.empty()) return {};
    TileCoverage faceCoverage = {};
    for (const sCIspFDRect& face : faces)
        add_coverage(faceCoverage, face, region);
    u64 sum = 0;
    u32 coverage = 0;
    // The coverage is laid on the default grid, so that one is walked, and stretched fetches the
    // luma from the frame's own grid. Where faces overlap, the tile's coverage adds up.
    Grid{}.each([&](u32 y, u32 x) {
        sum += u64{grid.stretched(tiles, y, x)} * faceCoverage[y][x];
        coverage += faceCoverage[y][x];
    });
    return {u32(quotient(sum, coverage)), coverage};
}

void FaceMeter::SetFaceData(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* list,
                            bool flashSequence) {
    // With two faces held, a report of one is dropped, but one of three is taken and raises the
    // count to beat.
    if (flashSequence && descr.faceCount < fdFaceCountHeld) return;
    fdFaceCountHeld = descr.faceCount;
    faces.Store(descr, list);
}

std::span<const sCIspFDRect> FaceMeter::Locate(const StatsView& stats, bool suppressed) {
    region_ = tile_region(stats.header());
    located_ = 0;
    for (const sCIspFDRect& face : faces.Rects())
        fdFaceTileRects[located_++] = stats.scaled(face);
    // Suppressed faces stay in located_, so ReCalculateLODOffAverage still sees them. The span
    // points into this object and holds until the next call.
    return {fdFaceTileRects, suppressed ? 0 : located_};
}

void FaceMeter::ReCalculateLODOffAverage(sNonFilterParameters& metered, Grid grid,
                                         const TileMap& luma) const {
    const FaceLight light = FaceLight::Of(grid, luma, {fdFaceTileRects, located_}, region_);
    // The weight grows with the root of the area: four fully covered tiles are 1024, the root is
    // 32, and the weight 128. Without coverage it is 0, and the metered brightness stays.
    const s64 weight = bounded<s64>(4 * sqrti(light.coverage), 0,
                                    std::min<s64>(params.maxFaceWeight, whole_weight));
    metered.faceLuma = light.luma;
    metered.brightness = u32(blend(weight, light.luma, metered.brightness));
}

/// A dim scene stays dim, but its faces less so.
void FaceMeter::SetTargets(u32 lux) {
    static constexpr CurvePoint targetByLux[] = {{15, 92}, {30, 140}, {60, 184}};
    constexpr s32 brightestFace = 225;
    const s32 scene = interpolate(targetByLux, u16(lux));
    params.sceneTarget = s16(scene);
    // At 15 lux the scene aims at 92 and a face at 92 + 69 = 161. At 30 lux it would be 140 + 105,
    // which the limit cuts to 225.
    params.faceTarget = s16(std::min(scene + (192 * scene >> 8), brightestFace));
}

FaceMeter::Subject FaceMeter::FindFaces(const Frame& frame) {
    const auto rects = Locate(frame.stats, frame.meta.fdSuppress);
    const FaceLight light = FaceLight::Of(frame.meter.grid, frame.meter.tileLuma, rects, region_);
    nonFilter.faceLuma = light.luma;
    nonFilter.faceWeight = 4 * sqrti(light.coverage);
    if (light.coverage == 0) return {};
    lastFaces = light;
    lastFaceRect = rects.front();

    // Around a very dark face, the rectangle has more of the background than of the face.
    s64 luma = light.luma;
    const auto core = estimateCorefaceAve(frame.meter.grid, frame.meter.tileLuma, rects, region_);
    // Up to a core of 32 only the core counts, from 64 on only the whole rectangle. With a core of
    // 48 and a luma of 100, half of each gives 74.
    if (core && *core < 64 && !frame.flash)
        luma = blend(std::max<s64>(*core - 32, 0) * whole_weight / 32, luma, *core);
    return {luma, light.coverage, true};
}

/// A body keeps the tracking up even where it isn't metered.
FaceMeter::Subject FaceMeter::FindBody(const Frame& frame, const Services& services) {
    constexpr u32 oldest = 7; // frames
    std::optional<BodyRegion> body = services.body(frame.meta.channel);
    if (!body) return {};
    roiFrame = body->frame;
    // A body found in frame 100 is used up to frame 107.
    if (body->count == 0 || frame.meta.frameCount > u64{body->frame} + oldest) return {};
    if (!bodyAEEnable) return {.there = true};

    for (sFloatRect* const rect : {&body->rectA, &body->rectB})
        *rect = MapBodyRectToThunmbnail(*rect, body->frame, frame.meta, frame.stats, services);
    const BodyLight light = estimateBodyAve(frame.thumbnail, *body);
    // Scaled so that computeExposureParameters can treat it like the coverage of faces: a weight
    // of 1/64 becomes 1024, as much as four whole tiles.
    const s64 coverage = saturate<s32>(light.weight * 65536);
    return coverage > 0 ? Subject{light.luma, coverage, true} : Subject{};
}

/// Raises the weight where the subject would come out below 80 or above 240.
s64 FaceMeter::GuardedWeight(s64 weight, Light face, Light scene) const {
    // Only the sign matters: it tells whether the face, once the blend is exposed to its target,
    // comes out above the level. Multiplying out spares a division by the blended luma.
    const auto excessOver = [&](s64 level) {
        return blend(weight, face.target, scene.target) * face.luma -
               level * blend(weight, face.luma, scene.luma);
    };
    const auto towards = [&](s64 level) {
        const s64 gap = scene.target - quotient(level * scene.luma, face.luma);
        // This is the weight at which the face lands just on the level, solved from the equation
        // in excessOver. Only two thirds of the way are taken: from 300 with 600 needed, the
        // answer is 500.
        const s64 needed = quotient(gap * whole_weight, gap + level - face.target);
        return (weight + 2 * std::min(std::max(weight, needed), whole_weight)) / 3;
    };
    constexpr s64 darkest = 80, brightest = 240, brightestScene = 400;
    if (excessOver(darkest) < 0) {
        // Solves likewise for the weight at which the scene itself reaches 400, and takes that as
        // a ceiling, though never one below face.luma. The result can therefore be lower than the
        // weight passed in.
        const s64 room = scene.target - brightestScene;
        const s64 gap = room + quotient(brightestScene * face.luma, scene.luma) - face.target;
        weight =
            std::min(towards(darkest), std::max(quotient(room * whole_weight, gap), face.luma));
    }
    return excessOver(brightest) > 0 ? towards(brightest) : weight;
}

/// Answers the luma to use: that of a lost face goes on with the scene's.
s64 FaceMeter::Follow(const Subject& subject, s64 weight, s64 sceneLuma) {
    Track& track = track_;
    if (subject.there) {
        // A new subject goes through appeared to present. Steadied makes it steady later, and it
        // then remains so until it is lost.
        if (track.phase != steady)
            track.phase = track.phase == appeared || track.phase == present ? present : appeared;
        track.presentCount = limit16(track.presentCount + 1);
        track.smoothedWeight = u16((7 * weight + 9 * track.smoothedWeight + 7) >> 4);
        return subject.luma;
    }
    track.presentCount = 0;
    const s64 faded = weight + 15 * track.smoothedWeight + 7;
    // Without the cut, rounding would hold the weight at 7 for good, since (15 * 7 + 7) >> 4 is 7
    // again. As it is, 21 fades to 20 and 20 to 0.
    track.smoothedWeight = faded < 320 ? 0 : u16(faded >> 4);
    if (track.phase == idle) return 0;
    if (track.phase == fading && track.smoothedWeight == 0)
        track.phase = idle;
    else
        track.phase = track.phase < lost ? lost : fading;
    // If the scene went from 200 to 220, a lost face of 100 is taken to be at 110.
    return saturate<u16>(quotient(float(sceneLuma), float(track.prevSceneLuma)) *
                         float(track.prevFaceLuma));
}

/// Once a face has settled, and while one fades, the brightness keeps close to the scene's course.
s64 FaceMeter::Steadied(s64 brightness, s64 sceneLuma, bool flash) {
    Track& track = track_;
    if (track.prevOutBrightness <= 10 || track.prevSceneLuma <= 10) return brightness;
    if (track.phase == present && track.presentCount >= 24) track.phase = steady;
    if (flash || (track.phase != steady && track.phase != fading)) return brightness;
    // With a last brightness of 200 and a scene that went from 100 to 110, the course is 220, and
    // the result stays within 214 and 225.
    const float course = float(track.prevOutBrightness * sceneLuma / track.prevSceneLuma);
    return std::clamp(brightness, s64(0.975f * course), s64(1.025f * course));
}

s64 FaceMeter::WithStage(const Frame& frame, Services& services, s64 brightness, s64 faceLuma) {
    const auto report = services.stage_confidence(frame.meta.channel);
    if (report && report->fresh) sceneClassValue = track_.age;
    constexpr u8 rearCameras = 2;
    if (!report || !stageDetectEnable || frame.meta.channel >= rearCameras) return brightness;
    stageConfidence = report->confidence;
    return stage.Meter(stageConfidence, frame.meter.grid, frame.meter.tileLuma,
                       frame.meter.luxLevel, brightness, faceLuma);
}

FaceMeter::Result FaceMeter::computeExposureParameters(const Frame& frame, Services& services) {
    // On a reset the previous values are only placeholders, so Steadied is left out below as well.
    const bool reset = std::exchange(fdResetRequest, false);
    if (reset) {
        track_ = {};
        stage.stageState = false;
        stage.stageWeight = 0;
    } else {
        ++track_.age;
    }
    const Light scene = {
        trimmed_mean(frame.meter.grid, frame.meter.tileLuma, frame.weights, params,
                     frame.flashSequence, debug),
        shaped_target(frame.stats.luma_histogram(), frame.meter.luxLevel, params, debug)};
    Subject subject = FindFaces(frame);
    if (!subject.there) subject = FindBody(frame, services);

    const s64 heaviest = std::clamp<s64>(params.maxFaceWeight, 0, whole_weight);
    s64 weight = 8 * sqrti(u32(subject.coverage));
    if (outputGainScale > 0) weight = saturate<s16>(float(weight) * outputGainScale);
    if (bodyAEEnable && weight > 0)
        weight = GuardedWeight(weight, {subject.luma, params.faceTarget}, scene);
    const s64 capped = std::clamp<s64>(weight, 0, heaviest);
    Light face = {Follow(subject, capped, scene.luma), params.faceTarget};

    // A face that is lighter than its scene counts for more, and is aimed lower.
    weight = track_.smoothedWeight;
    if (weight > 0 && face.luma * 10 > scene.luma * 12 && face.luma * 10 > face.target * 9) {
        // The excess starts at nine tenths of the target and ends at 0.2. With a target of 225, a
        // face at 225 gives 0.1: the weight grows by a tenth and the target falls to 212. At most
        // the target loses a ninth.
        const float target = float(face.target);
        const float excess = std::min((float(face.luma) - 0.9f * target) / target, 0.2f);
        weight = s64((1 + excess) * float(weight));
        face.target = s64(target - excess * float(face.target / 9) / 0.2f);
    }
    weight = std::min(weight, heaviest);
    Light out = {blend(weight, face.luma, scene.luma), blend(weight, face.target, scene.target)};
    if (!frame.hold && !reset) out.luma = Steadied(out.luma, scene.luma, frame.flash);
    out.luma = limit16(WithStage(frame, services, out.luma, face.luma));

    // Follow and Steadied compare with these values, so they may be replaced only after both have
    // run. The brightness is kept with the stage's part in it.
    track_.prevFaceLuma = face.luma;
    track_.prevSceneLuma = scene.luma;
    track_.prevOutBrightness = out.luma;
    debug.faceLuma = u32(face.luma);
    debug.cappedWeight = u32(capped);
    debug.shapedTarget = u32(scene.target);
    debug.faceWeight = u32(weight);
    debug.brightness = u32(out.luma);
    debug.target = u32(out.target);
    nonFilter.sceneLuma = u32(scene.luma);

    // Tone mapping adds what twice the weight would have.
    const s64 toned = std::min<s64>(2 * weight, 921);
    // Compares the exposure gain that the heavier weight asks for with the one given. For a scene
    // at its target of 200, a face at 50 with the same target and a quarter of the weight, that is
    // 1.6 over 1.23, or 1.3.
    const float gain = quotient(float(blend(toned, face.target, scene.target) * out.luma),
                                float(blend(toned, face.luma, scene.luma) * out.target));
    fdToneGain = face.luma > 0 && weight > 0 && gain > 0 ? std::min(gain, 4.0f) : 1;
    return {u32(out.luma), u32(out.target)};
}

FaceMeter::Result FaceMeter::fdAE(const Frame& frame, Services& services) {
    SetTargets(frame.meter.luxLevel);
    const Result filtered = computeExposureParameters(frame, services);

    sNonFilterParameters& plain = nonFilter;
    // The scene's luma used below comes from computeExposureParameters, so that has to run first,
    // with a flash as well.
    plain.faceWeight = u32(bounded<s64>(plain.faceWeight, 0,
                                        std::min<s64>(params.maxFaceWeight * 8 / 7, whole_weight)));
    plain.sceneTarget = params.sceneTarget;
    plain.faceTarget = params.faceTarget;
    plain.brightness = u32(blend(plain.faceWeight, plain.faceLuma, plain.sceneLuma));
    plain.target = u32(blend(plain.faceWeight, plain.faceTarget, plain.sceneTarget));
    if (!frame.flash) return filtered;
    fdToneGain = 1;
    return {plain.brightness, plain.target};
}

} // namespace aaa::exposure
