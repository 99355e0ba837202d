// Storing and restoring exposures, and the prediction of the main flash's light.

#include "camera/drivers/Algorithm/3A/exposure/Flash.h"

namespace aaa::exposure {

// All three records get the present state, so that each can be restored or compared before a flash
// has stored its own.
Flash::Flash(const CObject& core, State& state) : Part(core), slowSync(state), s(state) {
    StoreAEParams(ambient);
    flashOff = preFlash = ambient;
}

void Flash::StoreAEParams(sFlashAEParams& record) const {
    const EITUpdateParams& set = s.curParams;
    // The values are matched by position, so their order must follow the record's members.
    record = {s.meter.luxLevel,
              s.meter.luxLevelLow,
              s.meter.luxLevelHigh,
              s.meter.curSceneBrightnessEstimate,
              s.limits.virtFrmHeight,
              s.limits.maxVirtFrmHeight,
              set,
              limit16(s.ev0Ratio),
              s.limits.gainFactor,
              s.limits.contextSwitchConfigCurr,
              s.target.inputTargetBrightness,
              s.faces.nonFilter};
    AE_MESSAGE("shutter %d, ag %d, dg %d, v %d\n", set.exposure, set.analogGain, set.digitalGain,
               set.vFrameSize);
    AE_MESSAGE("curEit %lld, lux %d\n", ll(set.currentEIT), record.luxLevel);
}

void Flash::StoreAEParamsWithFlashOff() {
    StoreAEParams(flashOff);
    // GetBrightnessDiff later compares these tiles with those under the pre-flash, so they must be
    // taken together with the record whose exposure they had.
    flashOffTileLuma = s.meter.tileLuma;
    flashOffFaceCount = s.faces.FaceCount();
}

void Flash::Begin() {
    s.flashSequenceActive = true;
    ShortenFrames();
}

void Flash::ShortenFrames() {
    const u32 longest = params.uMaxVirtFrmHeightMainFlash;
    if (longest == 0 || longest >= s.limits.maxVirtFrmHeight) return;
    // Only the first call saves the heights. A later one would find the shortened ones, and Finish
    // would then restore those.
    if (!frameSizeOverride)
        frameSizeOverride = {s.limits.virtFrmHeight, s.limits.maxVirtFrmHeight,
                             s.limits.contextSwitchConfigCurr};
    // With heights of 3000 to 6000 and a longest of 4000, the range becomes 3000 to 4000. A least
    // height of 5000 would come down to 4000 as well.
    s.SetFrameHeights(std::min(s.limits.virtFrmHeight, longest), longest);
}

void Flash::HeightsSet(u32 least, u32 most) {
    // The records get the new heights too, or restoring one would bring back the old.
    for (sFlashAEParams* const record : {&ambient, &flashOff, &preFlash}) {
        record->virtFrmHeight = least;
        record->maxVirtFrmHeight = most;
    }
    if (!frameSizeOverride || frameSizeOverride->configuration != s.limits.contextSwitchConfigCurr)
        return;
    // Emptied first, so that ShortenFrames saves the new heights from the limits, which must hold
    // them by now. An override of another configuration stays as it is, for Finish to store there.
    frameSizeOverride.reset();
    ShortenFrames();
}

void Flash::RestoreAEParams(const sFlashAEParams& record) {
    const s32 inUse = s.limits.contextSwitchConfigCurr;
    const u64 metered = s.curParams.currentEITCopy; // a flash may be measured before the next frame
    if (record.contextSwitchConfig != inUse && is_configuration(inUse) &&
        is_configuration(record.contextSwitchConfig)) {
        ConvertToThisConfiguration(record);
    } else {
        const u16 request = s.curParams.request;
        const u64 previous = s.curParams.previousEIT;
        // The record replaces the whole set, so the request and the previous EIT, which belong to
        // the present, are carried across it. The conversion above sets single members and leaves
        // these two alone.
        s.curParams = record.set;
        s.curParams.request = request;
        s.curParams.previousEIT = previous;
        s.limits.virtFrmHeight = record.virtFrmHeight;
        s.limits.maxVirtFrmHeight = record.maxVirtFrmHeight;
    }
    s.curParams.currentEITCopy = metered;
    // The exposure has jumped, so neither the ranges worked out for the old one nor its stability
    // hold any longer.
    s.limits.rangesDirty = true;
    s.isStable = false;
    s.ev0Ratio = record.ev0Ratio;
}

/// The same light within one nominal frame of the configuration in use.
void Flash::ConvertToThisConfiguration(const sFlashAEParams& record) {
    const sEITParams& from = s.calibration.eitBoundaries[record.contextSwitchConfig];
    const sEITParams& to = s.calibration.eitBoundaries[s.limits.contextSwitchConfigCurr];
    const u64 band = Bands(to.uPixelClock, s.limits.flickerFreq).one();
    // With a band of 1000, a time of 2700 becomes 2000, while 700 stays, since rounding it down
    // would leave nothing.
    const auto wholeBands = [&](u64 time) {
        return band != 0 && time >= band ? time - time % band : time;
    };
    const double clocks = quotient(double(to.uPixelClock), from.uPixelClock);
    // The same time counts more ticks on a faster pixel clock, and a smaller gain factor needs
    // less EIT. With equal clocks and factors of 256 before and 64 now, a quarter remains.
    const u64 eit = saturate<u64>(clocks * double(record.set.currentEIT)) *
                        gain_for(to.uGainFactor, from.uGainFactor) >>
                    8;

    EITUpdateParams& set = s.curParams;
    set.currentEIT = eit;
    set.exposure = limit32(wholeBands(std::min(eit, u64{to.uVirtFrmWidth} * to.uVirtFrmHeight)));
    // Gain makes up for what the time lost to the frame's length and to whole bands: an EIT three
    // times the exposure gives 768, within the limit.
    set.analogGain = limit16(std::min<u64>(gain_for(eit, set.exposure), s.limits.maxHighAGC));
    set.digitalGain = unity;
    set.vFrameSize = s.limits.virtFrmHeight = to.uVirtFrmHeight;
    s.limits.maxVirtFrmHeight = to.uMaxVirtFrmHeight;
    set.sifrOn = record.set.sifrOn;
    if (!set.sifrOn) return;

    const EITUpdateParams& old = record.set;
    // The share compares time and gains together, so a difference in gain turns into time here.
    // Rounding to bands then shortens that time, and sifrAG makes up for it: 2700 cut to 2000
    // raises a gain of 256 to 345.
    const float share = quotient(float(old.sifrShutter) * old.sifrAG * old.sifrDG,
                                 float(old.exposure) * old.analogGain * old.digitalGain);
    const u64 time = saturate<u32>(share * float(set.exposure));
    set.sifrShutter = u32(wholeBands(time));
    set.sifrAG = limit16(quotient(set.analogGain * time, set.sifrShutter));
    set.sifrDG = unity;
    set.RDOffset = to.uVirtFrmHeight / 2;
}

void Flash::Finish() {
    // The override is taken out before the heights go back, so that HeightsSet finds none from
    // then on and doesn't shorten them again. If another configuration is in use, its heights
    // stay, and the saved ones go into the calibration of their own.
    if (const auto old = std::exchange(frameSizeOverride, {})) {
        // A switch of the configuration has brought heights of its own.
        if (old->configuration == s.limits.contextSwitchConfigCurr)
            s.SetFrameHeights(old->least, old->most);
        else if (is_configuration(old->configuration)) {
            sEITParams& params = s.calibration.eitBoundaries[old->configuration];
            params.uVirtFrmHeight = old->least;
            params.uMaxVirtFrmHeight = old->most;
        }
    }
    s.flashSequenceActive = s.flashExposureOverride = false;
}

float Flash::LuxOf(const sFlashAEParams& record, u32 brightness) const {
    // Each record brings its own gain factor and EIT, which makes frames of different exposure
    // comparable.
    return s.Lux(record.gainFactor).lux(float(brightness), record.set.currentEITCopy);
}

Flash::Pair Flash::PairOf(u32 off, u32 pre) const {
    const float room = LuxOf(flashOff, off);
    // Noise or movement may make the pre-flash frame look darker. Its light then counts as none
    // instead of as negative.
    return {room, std::max(LuxOf(preFlash, pre), room)};
}

void Flash::PredictFromLevels() {
    // In the dark, whole lux are too coarse for a difference: up to one more is allowed for.
    const u64 off = flashOff.luxLevel, pre = preFlash.luxLevel;
    // In 256ths of a lux. With 5 lux before and 20 under the pre-flash, this is 5120 + 176 = 5296,
    // so 15.69 lux count as added. The allowance shrinks from a whole lux at 0 to a sixteenth at
    // 15.
    const u64 chosen = std::max(pre, off) * unity + (off <= 15 ? unity - 16 * off : 0);
    const float added = float(chosen - off * unity) / unity;
    flashOffLuxF = float(off);
    preFlashLuxF = float(chosen);
    mainFlashLuxF = flashOffLuxF + Ratio() * added;
    AE_MESSAGE("%s: Lux: Off %d, Pre %d, Sel Pre %f, DiffPreAndOff %f, DiffMainAndOff %f, Main %f",
               NameGet(), u32(off), u32(pre), preFlashLuxF / 16, added, Ratio() * added,
               mainFlashLuxF);
}

/// What the pre-flash's frame would have metered without its light. The frame before it doesn't
/// tell: its brightest tiles aren't metered, so a lamp would count as lit by the flash.
u32 Flash::SceneWithoutPreFlash() const {
    TileMap luma = {};
    s.meter.grid.each([&](u32 y, u32 x) {
        // A tile with 40 lux before and 100 under the pre-flash keeps two fifths of its luma, so
        // 300 becomes 120. GetBrightnessDiff must have filled both maps by now.
        const float unlit = quotient(maps_.off[y][x], maps_.pre[y][x]);
        luma[y][x] = saturate<u16>(unlit * float(preFlashTileLuma[y][x]) + 0.5f);
    });
    sFDAEExposureDebugParams unused;
    return u32(
        trimmed_mean(s.meter.grid, luma, s.weights.tileWeights, s.faces.params, true, unused));
}

float Flash::PredictFromFaces() {
    const sNonFilterParameters &off = flashOff.faceMetering, &pre = preFlash.faceMetering;
    const float room = LuxOf(flashOff, off.sceneLuma);
    // Both terms use the pre-flash's exposure and the same trimming, so their difference is the
    // flash's light alone.
    const float added = LuxOf(preFlash, pre.sceneLuma) - LuxOf(preFlash, SceneWithoutPreFlash());
    const Pair scene = {room, room + std::max(added, 0.0f)};
    const Pair face = PairOf(off.faceLuma, pre.faceLuma);
    const float onFaces = pre.faceWeight != 0 ? Main(face) : 0;
    // The faces bound the scene's prediction: with 100 lux on them, 300 for the scene is cut to
    // 200, and 50 is raised to 70.
    const float onScene =
        onFaces != 0 ? bounded(Main(scene), 0.7f * onFaces, 2 * onFaces) : Main(scene);
    const auto mixed = [&](float ofFace, float ofScene) {
        return (ofFace * float(pre.faceWeight) + ofScene * float(whole_weight - pre.faceWeight)) /
               whole_weight;
    };
    flashOffLuxF = mixed(face.off, scene.off);
    preFlashLuxF = mixed(face.pre, scene.pre);
    mainFlashLuxF = mixed(onFaces, onScene);
    mainFlashTarget = s.target.inputTargetBrightness;
    return onFaces;
}

/// In a dark room the tiles count by what the flash adds to them.
void Flash::PredictFromTiles() {
    const Grid grid = s.meter.grid;
    TileMap mainTileLux = {};
    u32 total = 0;
    grid.each([&](u32 y, u32 x) {
        const Pair lux = {maps_.off[y][x], std::max(maps_.pre[y][x], maps_.off[y][x])};
        // The weight is at first the added lux itself. It becomes a share only in the second pass,
        // which needs the total of all tiles.
        total += flashTileWeight[y][x] = saturate<u16>(lux.pre - lux.off);
        mainTileLux[y][x] = saturate<u32>(Main(lux));
    });
    static constexpr CurvePoint spreadByLux[] = {{100, 16}, {500, 8}, {1000, 1}};
    const u32 even = whole_weight / grid.count();
    // At 100 lux a tile may count 16 times the even share. At 1000 the upper and lower bounds
    // meet, and all tiles count the same.
    const u32 most = even * interpolate(spreadByLux, u16(flashOff.luxLevel));
    grid.each([&](u32 y, u32 x) {
        // A tile that got a tenth of the added light has 102 of 1024 before the bounds apply.
        flashTileWeight[y][x] = bounded(quotient(flashTileWeight[y][x] << 10, total), even, most);
    });
    flashOffLuxF = float(flashOff.luxLevel);
    preFlashLuxF = float(preFlash.luxLevel);
    mainFlashLuxF = float(s.meter.ComputedWeightedSum(mainTileLux, flashTileWeight));
}

/// What the gain can't give is taken from the times.
void Flash::BiasSlowSync(float leastGap) {
    SlowSync::Decision& sync = slowSync.decision;
    // A gain of 1.5 with a bias of one half makes 0.75. The gain then stays at 1, and window and
    // exposure shrink to three quarters.
    const float gain = float(sync.gain) / unity * float(s.target.exposureBias) / unity;
    sync.gain = saturate<s32>(bounded(gain, 1, SlowSync::greatestGain) * unity + 0.5f);
    if (gain >= 1) return;
    sync.window = std::max(sync.window * gain, float(s.limits.Ticks(1000)));
    // Depends on the window just set: however short the exposure gets, the least gap after the
    // window remains.
    sync.exposure = std::max(sync.exposure * gain, sync.window + leastGap);
}

void Flash::EvaluateSlowSync(const sMetaData& frame, u64 now, float mainOnFaces) {
    constexpr u64 switchOffUs = 4600;
    const u32 weight = preFlash.faceMetering.faceWeight;
    const Pair face = PairOf(flashOff.faceMetering.faceLuma, preFlash.faceMetering.faceLuma);
    const s32 target = limit16(s.target.inputTargetBrightness);
    const u32 window = params.uMaxShutterMainFlash;
    // The flash waits for the last row that is shown, and the sensor scans those above a crop, too.
    const sBTRect& crop = frame.zoom.sensorReadOutCropRect;
    // If 3000 rows take 20000 µs and 300 lie above the crop, scanning those takes 2000 more. With
    // the time for switching off, the gap is then at least 26600 µs.
    const u64 aboveUs = quotient(u64{frame.readoutTime} * u32(crop.y), crop.height);
    const float leastGap = float(s.limits.Ticks(aboveUs + frame.readoutTime + switchOffUs));
    const SlowSync::Fallback fallback =
        slowSync.GetSlowSyncParameters({.ratio = Ratio(),
                                        .target = target,
                                        .highTarget = target * 12 / 10,
                                        .face = weight != 0,
                                        .faceOff = face.off,
                                        .facePre = face.pre,
                                        .faceWeight = float(weight) / whole_weight,
                                        .leastGap = leastGap,
                                        .longestWindow = float(window != 0 ? window : ~0u),
                                        .lux = s.Lux(preFlash.gainFactor),
                                        .now = now},
                                       maps_, flashOffTileLuma);
    // With slow sync in use, the prediction made before stays, and the fallback's target and light
    // are ignored.
    if (slowSync.decision.active) return BiasSlowSync(leastGap);
    if (fallback.target >= 0) {
        mainFlashTarget = u32(fallback.target);
        mainFlashLuxF = mainOnFaces > 0
                            ? bounded(fallback.mainLux, 0.7f * mainOnFaces, 2 * mainOnFaces)
                            : fallback.mainLux;
    }
    AE_MESSAGE("The request for enabling slow sync flash can not honored for this capture\n");
}

/// What share of each tile's light will be the flash's, and the light at the centre.
void Flash::ShareOut() {
    const SlowSync::Decision& sync = slowSync.decision;
    // The flash lights only the window, while the room's light collects during the whole exposure.
    // With a window of a quarter of the exposure, the flash's ratio counts for a quarter.
    const float ratio = sync.active ? quotient(Ratio() * sync.window, sync.exposure) : Ratio();
    float weights = 0, light = 0;
    s.meter.grid.each([&](u32 y, u32 x) {
        const float off = maps_.off[y][x], added = ratio * std::max(maps_.pre[y][x] - off, 0.0f);
        const float weight = float(s.weights.centerWeightFDAE[y][x]);
        // A tile with 50 lux of its own and 150 from the flash gets three quarters of
        // whole_weight.
        flashFraction[y][x] = saturate<u16>(quotient(whole_weight * added, off + added) + 0.5f);
        weights += weight;
        light += weight * (off + added);
    });
    mainFlashCenterLux = sync.active ? slowSync.terms.ambient + ratio * slowSync.terms.flash
                                     : quotient(light, weights);
}

void Flash::GetBrightnessDiff(const sMetaData& frame, const Services& services) {
    // Expects the meter to hold the pre-flash frame, and both flashOff and preFlash to be stored.
    // The two maps come first because the predictions, slow sync and ShareOut read them.
    preFlashTileLuma = s.meter.tileLuma;
    s.meter.grid.each([&](u32 y, u32 x) {
        maps_.off[y][x] = LuxOf(flashOff, flashOffTileLuma[y][x]);
        maps_.pre[y][x] = LuxOf(preFlash, preFlashTileLuma[y][x]);
        // What clips in both frames only seems brighter in the one with the shorter exposure.
        constexpr u32 greenClips = 700; // under usual light; the other colours follow
        if (flashOffTileLuma[y][x] > greenClips) maps_.off[y][x] = maps_.pre[y][x];
    });
    // It often takes the pre-flash to find a face.
    if (flashOffFaceCount == 0 && s.faces.FaceCount() != 0)
        s.faces.ReCalculateLODOffAverage(flashOff.faceMetering, s.meter.grid, flashOffTileLuma);

    float mainOnFaces = 0;
    // This is the default for the target. PredictFromFaces and a fallback of slow sync may replace
    // it.
    mainFlashTarget = params.uTargetBrightnessMainFlash;
    if (preFlash.luxLevel > luxThreshold)
        PredictFromLevels();
    else if (s.meter.meteringMode == METERING_MODE_FACES)
        mainOnFaces = PredictFromFaces();
    else
        PredictFromTiles();

    // Cleared for each flash, since ShareOut would otherwise use the last decision where slow sync
    // isn't supported.
    slowSync.decision = {};
    if (s.calibration.slowSyncFlash && services.slow_sync_supported(frame))
        EvaluateSlowSync(frame, services.time_code(), mainOnFaces);
    mainFlashBrightnessDiff = std::max(mainFlashLuxF - flashOffLuxF, 0.0f);
    ShareOut();
}

void Flash::CalculateFlashLTMAdjustment() {
    flashLTMAdjustment = 1;
    if (!s.flashExposureOverride) return;
    const u32 brightness = s.meter.ComputedWeightedSum(s.meter.tileLuma, flashTileWeight);
    // A target of 200 with 100 metered under the flash's weights gives 2. The 1 keeps a black
    // frame from dividing by zero.
    flashLTMAdjustment = float(mainFlashTargetAdj) / float(std::max(brightness, 1u));
}

} // namespace aaa::exposure
