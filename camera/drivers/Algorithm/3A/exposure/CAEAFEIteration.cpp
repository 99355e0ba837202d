// One frame: meter it, find the next EIT, and ask for it in a step that the sensor can follow.

#include "camera/drivers/Algorithm/3A/exposure/CAEAFE.h"

#include "camera/records/channels.h"

#include <tuple>

using namespace aaa;
using namespace aaa::exposure;

namespace {

/// All three gains in the analog one, as far as that can hold them.
std::pair<u16, u16> merged_gains(u64 analog, u64 sensor, u64 digital) {
    // Gains have 8 fractional bits, so each product is shifted back by 8. An analog gain of 512
    // (twofold), a sensor gain of 256 (one) and a digital gain of 384 (1.5) give 768, which is
    // threefold.
    const u64 total = (digital * analog >> 8) * sensor >> 8;
    if (total <= 0xffff) return {u16(total), u16(unity)};
    // What 16 bits can't hold becomes the digital factor: a total of 131070 gives 0xffff in the
    // analog gain and twice unity in the digital one.
    return {0xffff, limit16(gain_for(total, 0xffff))};
}

/// By more than a thousandth.
bool differs(u64 a, u64 b) { return std::max(a, b) * 1000 > std::min(a, b) * 1001; }

/// The part of a ratio that each of so many frames takes: at least 1 %, or all of it.
float part_of_step(float ratio, u8 frames) {
    // The root makes equal parts whose product is the ratio: 1.331 over three frames gives 1.1 for
    // one frame.
    const float part = power(ratio, 1.0f / frames);
    // Near the goal the root would make the steps tiny. A ratio of 1.02 over three frames has a
    // root of about 1.007 and is raised to 1.01, while 1.005 is taken whole.
    if (part >= 1 && part <= 1.01f) return std::min(ratio, 1.01f);
    if (part < 1 && part >= 0.99f) return std::max(ratio, 0.99f);
    return part;
}

/// 1 or -1 for a ratio that isn't about 1.
int direction_of(float ratio) { return (ratio > 1.003f) - (ratio < 0.997f); }

} // namespace

// --- intake --------------------------------------------------------------------------------------

void CAEAFE::Follow(const sMetaData& meta) {
    // This keeps the address, not a copy, so the metadata has to outlive the methods that read
    // curMeta, such as Solve, LogIteration and GetBrightnessDiff.
    curMeta = &meta;
    extras.channel = meta.channel;
    frameCounter = meta.ae.counter;
    s.solver.Follow(meta);
    // Running() weighs the last request against frameCounter, so the counter has to be taken over
    // before this.
    s.solver.sifrWasOn = Running().sifrOn > 0;
}

bool CAEAFE::SetStats(const sMetaData& meta, const StatsView& stats, Thumbnail thumbnail) {
    Follow(meta);
    // The old views are dropped ahead of the checks and the new ones taken over behind them, so
    // that tiles of an earlier frame don't stay in use.
    stats_ = {};
    thumbnail_ = {};
    AE_REQUIRE_TEXT("aeStatsHdr != 0", bool(stats));
    AE_REQUIRE_TEXT("aeTileStats != 0", !stats.tiles().empty());
    AE_REQUIRE_TEXT("aeStatsHdr->numTilesX <= AE_MATRIX_MAX_HOR_COUNT",
                    stats.tiles_x() <= grid_side);
    AE_REQUIRE_TEXT("aeStatsHdr->numTilesY <= AE_MATRIX_MAX_VER_COUNT",
                    stats.tiles_y() <= grid_side);
    stats_ = stats;
    thumbnail_ = thumbnail;

    const StatsView::Header& head = stats.header();
    Meter& meter = s.meter;
    const Grid grid = {stats.tiles_x(), stats.tiles_y()};
    // Luma that belongs to another grid would sit at the wrong tiles, so a change of grid clears
    // it.
    if (std::exchange(meter.grid, grid) != grid) meter.tileLuma = {};
    // The division comes before the shift: a region of 640 by 480 pixels in 256 tiles has 1200
    // pixels per tile, and a sixteenth of that, 75, is stored.
    meter.numTilePixels =
        u32{head.tileRegionWidth} * head.tileRegionHeight / meter.grid.count() >> 4;
    if (meter.meteringMode == METERING_MODE_WINDOWS) meter.floatingWindowEnabled = head.anyAEWindow;
    return true;
}

void CAEAFE::SetCurrentEITUpdateParam(const sAEMetaData& applied) {
    EITUpdateParams& set = s.curParams;
    // The EIT is the time in ticks multiplied by the total gain and the ratio: 10000 ticks at a
    // gain of 512 and a ratio of 256 make 20000. It's taken from the raw gains, before
    // merged_gains rounds or caps them.
    const u64 gain = (u64{applied.gainDigi} * applied.gainAnalog >> 8) * applied.gainSensor >> 8;
    std::tie(set.analogGain, set.digitalGain) =
        merged_gains(applied.gainAnalog, applied.gainSensor, applied.gainDigi);
    set.exposure = applied.exposure;
    set.currentEIT = (gain * set.exposure >> 8) * applied.ev0Ratio >> 8;
    // Later steps are ratios to this EIT. Four lines stand in for the exposure, and the ratio is
    // left out, as it may be what made the product zero.
    if (set.currentEIT == 0) {
        AE_WARNING("%s: input meta is invalid! Exp (%d)", NameGet(), applied.exposure);
        set.exposure = limit32(s.limits.TicksOfLines(4));
        set.currentEIT = set.exposure * gain >> 8;
    }
    AE_MESSAGE("%s: from meta: eit %llu, exp %d, ag %d, dg %d", NameGet(), ull(set.currentEIT),
               set.exposure, set.analogGain, set.digitalGain);
    set.previousEIT = set.currentEITCopy = set.currentEIT;

    // It may be on in the partner alone, which leaves this frame nothing but its rows.
    // A pair's frames still have it when they show the result that ends it; the next one does.
    const bool ends = applied.sifrTurningOff != 0;
    set.sifrOn = ends ? 0 : std::max<u32>(applied.sifrSkipRatio, applied.RDOffset != 0);
    set.RDOffset = applied.RDOffset;
    set.sifrShutter = applied.sifrShutter;
    set.sifrTurningOff = 0;
    // The sifr gains keep older values here. TimeChanges and Request compare sifr shutters and
    // gains only when sifrOn is set, so the flag has to be right first.
    if (!set.sifrOn) return;
    std::tie(set.sifrAG, set.sifrDG) =
        merged_gains(applied.sifrAG, applied.sifrSensorDigitalGain, applied.sifrDG);
    AE_MESSAGE("%s: sifr meta: exp %d, ag %d, dg %d", NameGet(), set.sifrShutter, set.sifrAG,
               set.sifrDG);
}

void CAEAFE::SetFaceData(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* faces,
                         HostSection*) {
    s.faces.SetFaceData(descr, faces, s.flashSequenceActive);
}

void CAEAFE::Restart() {
    // The flag makes the next Process send a request even if the brightness is already in range,
    // and without a valid last request Running() falls back on the settings of the current frame.
    s.limits.paramsChanged = true;
    lastEITUpdateValid = false;
}

void CAEAFE::GetStability(bool& stable, bool& overexposed, bool& underexposed) const {
    stable = s.isStable;
    overexposed = s.overexposedAtLimit;
    underexposed = s.underexposedAtLimit;
}

/// The window is in thousandths of the image. One without a size is the whole image.
void CAEAFE::FollowWindow(const sMetaData& meta) {
    // A window that merely moves changes nothing, because the weighting below is given sizes and
    // no position. A new tile grid does need new weights, even for the same window.
    const sBTRect& window = meta.controlROI;
    if (!HasStats() || (window.width == extras.window.width &&
                        window.height == extras.window.height && s.weights.grid == s.meter.grid))
        return;
    extras.window = window;
    s.weights.grid = s.meter.grid;
    // The scale has 16 fractional bits: 500 thousandths of 4000 pixels are 2000, and a scale of
    // 0x8000 halves that to 1000.
    const auto pixels = [](u64 thousandths, u64 size, u64 scale) {
        return limit16((thousandths * size / 1000) * scale >> 16);
    };
    s.weights.AdjustTileWeightingMatrix(
        stats_.header().tileRegionHeight, stats_.header().tileRegionWidth,
        pixels(window.height, meta.rawImageSize.height, stats_.scale_y()),
        pixels(window.width, meta.rawImageSize.width, stats_.scale_x()));
}

/// Answers whether the frame is the first of another configuration.
bool CAEAFE::FollowSensor(const sMetaData& meta, u32 flickerFreq) {
    Limits& limits = s.limits;
    const s32 context = meta.binningKind;
    // The order of the conditions matters: the boundaries are updated only for a real
    // configuration that differs from the current one, and the result of that update decides
    // whether the frame counts as switched.
    const bool switched = context != limits.contextSwitchConfigCurr && is_configuration(context) &&
                          s.UpdateEITBoundaries(context);
    s.FollowSifr(meta.channel);

    if (const u32 highest = limits.HighestFlickerFreq(); flickerFreq > highest) {
        AE_MESSAGE("%s: input flickerFreq is large (%u), use maxFreq (%u), entering no flicker AE!",
                   NameGet(), flickerFreq, highest);
        flickerFreq = highest;
    }
    // The capped value is compared, the same one that SetFlickerFreq gets, so an input that stays
    // above the cap isn't a new change with each frame. GetMetaData clears the flag once it has
    // been reported.
    s.flickerChanged = flickerFreq != limits.flickerFreq;
    if (s.flickerChanged) limits.SetFlickerFreq(flickerFreq);
    limits.gainFactor = meta.ae.gainFactor;
    return switched;
}

// --- metering ------------------------------------------------------------------------------------

void CAEAFE::MeterTiles(const LumaWeights& weights, bool inWholeNumbers) {
    s.meter.ReadTiles(stats_, weights);
    s.meter.FollowLevels(s.firstFrame || s.flashRestorePending, inWholeNumbers);
    // The lux estimate relates the luma to the EIT behind it. It therefore has to run while
    // currentEIT is still that of the metered frame, before Request puts the next one there.
    s.meter.EstimateLuxLevel(s.Lux(s.limits.gainFactor), s.curParams.currentEIT);
}

u32 CAEAFE::MeterByMode() {
    Meter& meter = s.meter;
    // Faces may have moved the target, so the other modes put the resting one back. Otherwise the
    // last face target would stay in force after a change of mode.
    if (meter.meteringMode != METERING_MODE_FACES) {
        s.faces.Rest();
        s.target.inputTargetBrightness = s.target.restingTargetBrightness;
    }
    switch (meter.meteringMode) {
    case METERING_MODE_SCENE_DYNAMIC:
        s.scene.SceneAE(meter.tileLuma, meter.grid);
        return meter.ComputedWeightedSum(meter.tileLuma, s.scene.sceneWeights);
    case METERING_MODE_FACES: {
        const auto [brightness, target] =
            s.faces.fdAE({*curMeta, stats_, thumbnail_, meter, s.weights.tileWeights,
                          s.firstFrame || s.flashRestorePending, s.flashSequenceActive,
                          s.flashSequenceActive || s.flashExposureOverride},
                         services_);
        // In the low light configuration a face may lower the target but not raise it: with a
        // resting target of 100, a face target of 120 becomes 100, and 80 stays 80.
        const bool binning = s.limits.contextSwitchConfigCurr == CONTEXT_SWITCH_CONFIG_LOW_LIGHT;
        s.target.inputTargetBrightness =
            binning ? std::min(target, s.target.restingTargetBrightness) : target;
        return brightness;
    }
    case METERING_MODE_WINDOWS:
        // If the windows give no mean, the frame is metered like the default case, with the tile
        // weights.
        if (const auto mean = Meter::MeanOfWindows(stats_, meter.WeightsFor(*curMeta)))
            return *mean;
        [[fallthrough]];
    default:
        return meter.ComputedWeightedSum(meter.tileLuma, s.weights.tileWeights);
    }
}

void CAEAFE::EstimateCurrentBrightness() {
    Meter& meter = s.meter;
    // A fixed lux value replaces metering. The brightness is worked out from it and the current
    // EIT, so it still follows the exposure, and no statistics are needed.
    if (const u32 lux = meter.fixedLux; lux != 0)
        return meter.Pretend(lux, s.Lux(unity).brightness(float(lux) * float(CurrentEIT())));
    if (!HasStats()) return;

    // The last estimate has to be saved before it's overwritten below, as the filter blends the
    // new reading with it.
    meter.prevSceneBrightnessEstimate = meter.curSceneBrightnessEstimate;
    MeterTiles(meter.WeightsFor(*curMeta), false);
    meter.meteredBrightness = MeterByMode();
    // On the first frame, or with a flash restore pending, the last estimate belongs to other
    // conditions, so the highest speed replaces the configured one.
    const u8 speed = s.firstFrame || s.flashRestorePending ? 255 : meter.brightnessConvSpeed;
    meter.curSceneBrightnessEstimate = std::max(
        IIRFilterBrightness(meter.meteredBrightness, meter.prevSceneBrightnessEstimate, speed), 1u);
}

// --- the next exposure ---------------------------------------------------------------------------

/// In frames. A frame with a short exposure leaves most sensors time to take settings earlier.
CAEAFE::Latencies CAEAFE::LatenciesOf(const sMetaData& meta) const {
    // The shift drops the lowest bit of chInSync: a value of 1 doesn't make the RGB camera slow, 2
    // or more does.
    const bool slow = meta.channel == TELE_CAM_CH ||
                      (meta.channel == RGB_CAM_CH && meta.syncTag.chInSync >> 1 != 0);
    return s.solver.sifrMode && s.solver.sifrHold && !slow ? Latencies{2, 1} : Latencies{3, 2};
}

bool CAEAFE::RequestIsOnItsWay() const {
    // The sign of the 16-bit difference stays right when the counter wraps: a request numbered 2
    // seen from frame 65534 is 4 ahead.
    return lastEITUpdateValid && s16(lastEITUpdateSeq - frameCounter) > 0;
}

/// What the sensor will have when a new request reaches it.
const EITUpdateParams& CAEAFE::Running() const {
    return RequestIsOnItsWay() ? lastEITUpdateParams : s.curParams;
}

bool CAEAFE::TimeChanges(const EITUpdateParams& set) const {
    // Either test is enough. Going from 1000000 to 1000900 ticks is less than a thousandth, but it
    // counts if four lines take 800 ticks.
    const auto changes = [&](u64 a, u64 b) {
        return differs(a, b) || std::max(a, b) - std::min(a, b) >= s.limits.TicksOfLines(4);
    };
    const EITUpdateParams& running = Running();
    // The double negation compares on with off, so a sifrOn that goes from 1 to 2 is no change by
    // itself. The shutters are compared only when both sides have it on.
    return changes(set.exposure, running.exposure) || !set.sifrOn != !running.sifrOn ||
           (set.sifrOn && changes(set.sifrShutter, running.sifrShutter));
}

void CAEAFE::SetParamsToMeetTargetEIT(u64 eit, EITUpdateParams& set, u32 frameHeight) {
    // When no request is on its way, Running() is s.curParams, and callers may pass that same
    // object as set. Solving in place would compare the result with itself and find no change.
    EITUpdateParams solved = set; // which may be the one to compare with
    s.solver.ByLimits(eit, solved, frameHeight);
    // If the times stay as they are, the request shrinks to the gains, which take effect sooner.
    // After a change of parameters it stays as the solver left it.
    if (!TimeChanges(solved) && !s.limits.paramsChanged) solved.request = request_gains;
    s.Solved(set = solved);
}

/// The frames on their way still show the old error. Each asks for a part of the step, counted from
/// the last request, so that together they make it once.
CAEAFE::Steps CAEAFE::PlanSteps(u64 reference, Latencies latencies, bool keepConfiguration) {
    const u64 eit = CurrentEIT();
    const u32 brightness = s.meter.curSceneBrightnessEstimate;
    // With normalisation on, the pace grows with the frame length: frames twice as long as
    // convNormLines converge at twice the pace per frame.
    const float pace =
        extras.convNormEnable ? float(s.curParams.vFrameSize) / float(s.limits.convNormLines) : 1;
    // The first frame and a flash restore take the whole correction at once. While a context
    // switch settles, the pace is 0.
    const u32 gain =
        s.firstFrame || s.flashRestorePending
            ? s.target.FullGain(brightness)
            : s.target.CalculateTargetGain(brightness, contextSwitch.Settling() ? 0 : pace);
    // The gain has 8 fractional bits: an EIT of 10000 and a gain of 384 ask for 15000, before the
    // context switch adjusts it.
    const u64 next = contextSwitch.AdjustTargetEIT(eit * gain >> 8, keepConfiguration);

    // One ratio is the step as the metered frame sees it, the other is what's left of it after the
    // last request.
    const float fromFrame = quotient(float(next), float(eit));
    const float fromRequest = quotient(float(next), float(reference));
    // Example: the frame has 1000, the goal is 1331, the last request was 1100 and there are three
    // frames. The part is 1.1 and 1.21 is left, so 1210 is asked for. From 1210 about 1.1 is left,
    // and the goal itself is taken.
    const auto partly = [&](u8 frames) {
        const float part = part_of_step(fromFrame, frames);
        const bool beyond = direction_of(part) > 0   ? fromRequest > part
                            : direction_of(part) < 0 ? fromRequest < part
                                                     : false;
        return beyond ? saturate<u64>(part * float(reference)) : next;
    };
    // The last request has already gone further than this frame would.
    const bool passed = direction_of(fromFrame) * direction_of(fromRequest) < 0;
    // Example: the frame has 1000, the goal is 1200 and the last request was 1500. One ratio
    // points up and the other down, so the partial steps stay at 1500 rather than turn back on an
    // outdated frame.
    const Steps steps = passed ? Steps{frameCounter != 0 ? next : reference, reference, reference}
                               : Steps{next, partly(latencies.exposure), partly(latencies.gain)};
    AE_MESSAGE("%s: gains (%f, %f), nextEITs (%llu, %llu, %llu)", NameGet(), fromFrame, fromRequest,
               ull(steps.whole), ull(steps.withTime), ull(steps.withGain));
    return steps;
}

u64 CAEAFE::Allowed(u64 eit) const {
    eit = s.limits.Limited(eit);
    if (s.aeMode != AE_MODE_EV_LOCK) return eit;
    // Lock steps are 1/256 of an EV around the reference: 256 doubles it and -256 halves it. The
    // lock range is applied after the general limits.
    const auto at = [&](s16 step) {
        return saturate<u64>(exponential2(float(step) / 256) * float(s.aeLockRefEIT));
    };
    return bounded(eit, at(s.aeLockEVMin), at(s.aeLockEVMax));
}

std::optional<u32> CAEAFE::TableInUse() const {
    if (s.solver.exposureMode == mode_manual) return {}; // which no table knows of
    // A preview table that isn't the built-in one goes before tableType. An empty answer makes
    // Solve work from the limits alone.
    if (s.tables[table_preview].mode != table_mode_built_in) return table_preview;
    if (s.tableType == CAE_TABLE_NONE) return {};
    return s.tableType;
}

/// Answers the ratio by which the sensor gets less than the EIT.
u32 CAEAFE::Solve(u64 eit, EITUpdateParams& set) {
    constexpr u32 startUpFrames = 14;
    // The adjustment may change this copy. The member has to wait until Request knows that the
    // settings go out.
    u32 ratio = s.ev0Ratio;
    // The comparison is unsigned, so frame 0 wraps to a huge number and falls outside. The flag is
    // true for frames 1 to 14.
    eit = s.evMinus.EVMinuAdjustment(Allowed(eit), s.limits.pixelClock, ratio,
                                     curMeta->frameCount - 1 < startUpFrames);
    const std::optional<u32> table = TableInUse();
    if (!table) {
        SetParamsToMeetTargetEIT(eit, set, 0);
        return ratio;
    }
    s.solver.ByTable(eit, *table, set);
    s.Solved(set);
    // On such boards a new frame length also needs the request with time, so for the first two
    // channels it keeps the request from shrinking to the gains.
    const bool lengthCounts = table == table_preview && s.board.frame_length_needs_time &&
                              curMeta->channel < 2 && set.vFrameSize != Running().vFrameSize;
    if (!TimeChanges(set) && !s.limits.paramsChanged && !lengthCounts) set.request = request_gains;
    return ratio;
}

bool CAEAFE::Request(Steps steps, u64 reference, Latencies latencies) {
    // This may refer to s.curParams itself, so the solving is done on a copy, and curParams is
    // written after the comparisons.
    const EITUpdateParams& running = Running();
    const bool oneFrame = calibration.oneFrameAE && !s.flashSequenceActive;
    EITUpdateParams set = s.curParams;
    // The whole step is solved first, to learn which settings it would change. Without one-frame
    // mode, and on the first frame, this result is final.
    u32 ratio = Solve(steps.whole, set);
    if (oneFrame && !s.firstFrame) {
        const bool gainChanges = differs(set.analogGain, running.analogGain) ||
                                 !set.sifrOn != !running.sifrOn ||
                                 (set.sifrOn && differs(set.sifrAG, running.sifrAG));
        // A gain latency of one frame would make the part the whole ratio, so the first solution
        // can stay.
        if (latencies.gain > 1 && gainChanges) ratio = Solve(steps.withGain, set);
        // This tests the settings as just solved again. If the time still changes, the step for
        // the longer exposure latency replaces the one for the gain.
        if (TimeChanges(set)) ratio = Solve(steps.withTime, set);
    }

    const int onTheirWay = s16(lastRequestCounter - frameCounter);
    // Without one-frame mode a single request may be under way. With it, an exposure latency of 3
    // lets another one follow while 2 are under way, but not while 3 are.
    const int room = !oneFrame                           ? 1
                     : set.request & AE_REQUEST_EXPOSURE ? latencies.exposure
                                                         : latencies.gain;
    // A request that is put off leaves the frame's settings and the old ratio alone, and takes the
    // last request's EIT as the current one. Process learns of it from the false.
    if (onTheirWay >= room) {
        s.curParams.request = 0;
        s.curParams.currentEIT = reference;
        return false;
    }
    // The next steps count from it, and compare it with a frame that has this ratio.
    s.ev0Ratio = ratio;
    // The EIT is computed again from the solved settings, as these may differ from what was asked
    // for. The next frame's reference then matches what the sensor was really given.
    set.currentEIT = ComputeEIT(set, ratio);
    s.curParams = set;
    return true;
}

void CAEAFE::Process(u32 flickerFreq, const sMetaData& meta, bool hold, bool keepConfiguration) {
    Follow(meta);
    if (meta.frameCount == 0) s.firstFrame = true;
    s.holdExposure = hold;
    s.contextSwitchConfigNext = CONTEXT_SWITCH_CONFIG_NONE;
    const bool leads = meta.masterCam && meta.masterCamPreview;
    s.faces.outputGainScale = leads && (meta.channel == TELE_CAM_CH || meta.channel == RGB_CAM_CH)
                                  ? 1.5f
                                  : s.faces.outputGainScaleDefault;
    // The window's weights and the sensor's limits have to be up to date before the metering and
    // solving below use them.
    FollowWindow(meta);
    const bool switched = FollowSensor(meta, flickerFreq);
    EITUpdateParams& set = s.curParams;
    if (!HasStats() && s.meter.fixedLux == 0) {
        set.request = 0;
        // FollowSensor works out flickerChanged anew for the next frame, so a change seen without
        // statistics is kept here until a request can carry it.
        s.limits.paramsChanged |= s.flickerChanged;
        return;
    }

    EstimateCurrentBrightness();
    const u32 brightness = JudgedBrightness();
    const u32 target = s.target.targetSceneBrightness =
        std::max(limit32(s.target.Biased(s.meter.luxLevel, hold) >> 8), 1u);
    // This has to be read before Request, which writes the next EIT into the same object. From
    // here on, eit is what the metered frame had.
    const u64 eit = set.previousEIT = set.currentEITCopy = set.currentEIT;
    const u64 reference = RequestIsOnItsWay() ? lastEITUpdateParams.currentEIT : eit;
    const Latencies latencies = LatenciesOf(meta);
    // On a switch the three steps equal the frame's EIT, so the configuration changes without a
    // brightness step on top.
    const Steps steps =
        switched ? Steps{eit, eit, eit} : PlanSteps(reference, latencies, keepConfiguration);

    // InRange still gets the last frame's answer here, since isStable is renewed further down.
    const bool settled = s.target.InRange(brightness, s.isStable) && !s.flickerChanged;
    // Each of these needs a request even if the brightness is in range. Hold overrides them.
    const bool due = s.limits.paramsChanged || s.evMinus.evMinusConverging || s.firstFrame;
    bool putOff = false;
    if (hold || (settled && !due))
        set.request = 0;
    else
        putOff = !Request(steps, reference, latencies);
    s.isStable = hold || settled;
    // Sensors round down: with all the gain there is, a frame has a little less than was asked for.
    const u64 rounding = s.solver.gainCapped ? eit / 16 : 0;
    // By now set.currentEIT is the next EIT. The limit counts as reached if that EIT isn't above
    // the frame's own while the image is too dark; with capped gain, an EIT of 16000 allows up to
    // 17000.
    s.underexposedAtLimit = !s.isStable && set.currentEIT <= eit + rounding && brightness < target;
    s.overexposedAtLimit = !s.isStable && set.currentEIT >= eit && brightness > target;
    if (!hold) {
        // A new setting must not get lost with a request for which the sensor had no room. Where
        // the short exposure ends, the next request gives its time to the long one.
        s.limits.paramsChanged =
            (putOff && (s.limits.paramsChanged || s.flickerChanged)) || set.sifrTurningOff != 0;
        // While exposure is held the flag stays, so the first frame after the hold still gets the
        // whole correction.
        s.firstFrame = false;
    }

    LogIteration(hold);
    s.motion.computeMotionParameters(thumbnail_, s.faces.Age());
}

void CAEAFE::LogIteration(bool hold) const {
    const EITUpdateParams& set = s.curParams;
    AE_MESSAGE("%s: frameCount=%d, request=0x%x, oneFrameAE=%d, counter_delta=%d, sus=%d",
               NameGet(), curMeta->frameCount, set.request,
               calibration.oneFrameAE && !s.flashSequenceActive,
               s16(lastRequestCounter - frameCounter), hold);
    AE_MESSAGE("%s: flickerFreq=%u, nextEIT=%lld, curSceneBrightnessEstimate=%d, target=%d",
               NameGet(), s.limits.flickerFreq, ll(set.currentEIT),
               s.meter.curSceneBrightnessEstimate, s.target.targetSceneBrightness);
    AE_MESSAGE("%s: nextShutter=%d, nextAG=%d, nextDG=%d, nextVFrameSize=%d, ev0Ratio=0x%x",
               NameGet(), set.exposure, set.analogGain, set.digitalGain, set.vFrameSize,
               s.ev0Ratio);
    if (s.solver.sifrMode)
        AE_MESSAGE("%s: Sifr=%d, %d (%f), nextShutter=%d, nextAG=%d, nextDG=%d, RDOffset=%d",
                   NameGet(), set.sifrOn, set.sifrTurningOff, set.sifrWeight, set.sifrShutter,
                   set.sifrAG, set.sifrDG, set.RDOffset);
}
