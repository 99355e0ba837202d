// The exposures of the rear pair: the reference camera's as it was asked for, and the other's
// matched to it. Both are queued at the same edge, and so meet in one frame.

#include "camera/filters/IC/CImageCaptureFiskeDualPrime.h"
#include "camera/filters/IC/core/common.h"

namespace {

constexpr float least_ratio = 0.001f; // below it there is none: the exposure is copied
constexpr ic::u16 matched_update = 0xFE;

// A second exposure that is switched off is told by its lines being 0, whatever is left in
// RDOffset. exposure_store turns 0 lines back into a skip ratio of 0.
ic::MatchedExposure exposure_of(const sAEMetaData& ae) {
    return {ae.exposure,
            ae.vFrameSize,
            ae.gainAnalog,
            ae.gainSensor,
            ae.gainDigi,
            {ae.sifrShutter, ae.sifrSkipRatio != 0 ? ae.RDOffset : 0, ae.sifrAG, ae.sifrDG,
             ae.sifrSensorDigitalGain}};
}

// No sensor gain is taken from a bracket's frame, so unity stands in for it.
ic::MatchedExposure exposure_of(const EITUpdateParams& frame) {
    return {
        frame.exposure,
        frame.vFrameSize,
        frame.analogGain,
        ic::unity,
        frame.digitalGain,
        {frame.sifrShutter, frame.sifrOn != 0 ? frame.RDOffset : 0, frame.sifrAG, frame.sifrDG}};
}

// It can switch the second exposure off but not on: with lines other than 0 the skip ratio stays
// as the caller has it.
void exposure_store(sAEMetaData& ae, const ic::MatchedExposure& it) {
    ae.exposure = it.clocks, ae.vFrameSize = it.lines;
    ae.gainAnalog = it.analogGain, ae.gainSensor = it.sensorGain, ae.gainDigi = it.ispGain;
    ae.sifrShutter = it.second.clocks, ae.RDOffset = it.second.lines;
    ae.sifrAG = it.second.analogGain, ae.sifrDG = it.second.ispGain;
    ae.sifrSensorDigitalGain = it.second.sensorGain;
    if (it.second.lines == 0) ae.sifrSkipRatio = 0;
}

void exposure_store(EITUpdateParams& frame, const ic::MatchedExposure& it) {
    frame.exposure = it.clocks, frame.vFrameSize = it.lines;
    frame.analogGain = it.analogGain, frame.digitalGain = it.ispGain;
    frame.sifrShutter = it.second.clocks, frame.RDOffset = it.second.lines;
    frame.sifrAG = it.second.analogGain, frame.sifrDG = it.second.ispGain;
    if (it.second.lines == 0) frame.sifrOn = 0;
}

/// For a usual exposure: a bias is made up for behind the sensor.
ic::u64 total_exposure(const ic::MatchedExposure& it, ic::u16 ev0Ratio) {
    return arch::saturate<ic::u64>(it.Product() * ev0Ratio / ic::unity);
}

} // namespace

// exposureRatio[0] holds for the master leading, and is turned over when the other camera leads: a
// ratio of 2 becomes 0.5. A ratio too small to be known counts as 1, which also keeps 1 / ratio
// from dividing by zero.
ic::MatchRules CImageCaptureFiskeDualPrime::Rules(std::size_t reference, u32 flicker) const {
    const Stub& other = Camera(1 - reference);
    const bool leads = reference == ClockSyncMasterCam;
    const auto known = [](float ratio) { return ratio < least_ratio ? 1 : ratio; };
    const float ratio = known(exposureRatio[0]);
    return {.from = Camera(reference).Timing(),
            .to = other.Timing(),
            .toFollows = leads,
            .ratio = leads ? ratio : 1 / ratio,
            .timeRatio = known(exposureRatio[1]),
            .sparesGain = masterCamPreview == CICWRAPPER_CAM_TELE || longExposure,
            .flicker = flicker,
            .maxMicroseconds = other.options.followerLongestExposure,
            .maxGain = other.options.followerGainCap};
}

/// Nobody looks at that of a camera that is neither previewed nor captured from.
bool CImageCaptureFiskeDualPrime::WantsSecondExposure(std::size_t ch) const {
    return ch == PreviewCam() || slaves[ch].framesRemaining != 0;
}

// The result is left in the other camera's deferredAE and not yet queued: SlaveStart writes it to
// the sensor itself, ExposuresApply calls DeferredApply. from must be another record than that
// one, since its fields are read again after deferredAE has been overwritten.
void CImageCaptureFiskeDualPrime::ExposureMatch(std::size_t reference, const sAEMetaData& from) {
    Stub& other = Camera(1 - reference);
    const sAEMetaData& now = other.currSetting->ae;
    const ic::MatchRules rules = Rules(reference, from.flickerFreq);
    ic::MatchedExposure wanted = exposure_of(from);
    // Both cameras must have the second exposure on. Emptied here, it has 0 lines, and
    // exposure_store clears the skip ratio that the copy brings along.
    if (!other.IsSifrOn() || !Camera(reference).IsSifrOn()) wanted.second = {};
    wanted = exposureRatio[0] < least_ratio ? ic::AdjustSlaveExposure(rules, wanted)
                                            : ic::ExposureMatching(rules, wanted);

    sAEMetaData& ae = other.deferredAE;
    // What the match does not compute comes over from the reference; the flags and bracket marks
    // of its request are then replaced.
    ae = from;
    exposure_store(ae, wanted);
    ae.updateFlags = matched_update;
    ae.aeMode = AE_UPDATE_REGULAR;
    ae.bracketingCapture = ae.firstBracket = ae.lastBracket = ae.splitPDOn = 0;
    other.AdjustExposure(ae, true);
    other.AdjustAEGains(ae);
    // The time in microseconds and the total are taken from ae after both adjustments, not from
    // wanted, so they tell what is queued.
    ae.integrationTimeUs = other.MicrosecondsOf(ae.exposure);
    ae.currentEIT = total_exposure(exposure_of(ae), ae.ev0Ratio);
    if (!WantsSecondExposure(1 - reference)) ae.sifrSkipRatio = 0;

    constexpr ic::u16 stepped = AE_REQUEST_EXPOSURE | AE_REQUEST_INTERMEDIATE_GAIN;
    if ((from.updateFlags & stepped) == stepped) {
        ae.intermediateGain = ic::intermediate_gain(exposure_of(now), wanted, rules.maxGain);
        if (ae.intermediateGain != 0) ae.updateFlags |= AE_REQUEST_INTERMEDIATE_GAIN;
    }
    PELLUM_TRACE(debugLevel_, " eit %lld exp %d ag 0x%x dg 0x%x v %d sdg 0x%x",
                 static_cast<long long>(ae.currentEIT), ae.exposure, ae.gainAnalog, ae.gainDigi,
                 ae.vFrameSize, ae.gainSensor);
    PELLUM_TRACE(debugLevel_, " master vFrameTime %f slave vFrameTime %f",
                 rules.from.Seconds(from.vFrameSize), rules.to.Seconds(ae.vFrameSize));
}

// The sensor has to have its gains before it streams, so they are written directly and not by the
// queue, which is flushed first. The settings get the same numbers, as the start reads exposure,
// length and gain from there.
void CImageCaptureFiskeDualPrime::SlaveStart(std::size_t) {
    Stub &master = Camera(ClockSyncMasterCam), &slave = Camera(SlaveCam());
    sifrSkipRatio_ = master.currSetting->ae.sifrSkipRatio;
    sAEMetaData& first = slave.currSetting->ae;
    // A burst and a flash have exposures of their own.
    if (!slave.BurstIsUnderWay() && !slave.flash.inProgress) {
        ExposureMatch(ClockSyncMasterCam, master.currSetting->ae);
        slave.exposure.aeUpdateQueue.UpdateFlush(); // what was set for it alone
        sAEMetaData& ae = slave.deferredAE;
        // Nothing is left to request. ExposuresApply takes flags other than 0 for a new result,
        // and would take over this camera's skip ratio with them.
        ae.updateFlags = 0;
        slave.hSensor->SifrSkipRatioSet(ae.sifrSkipRatio);
        slave.hSensor->AnalogGainUpdate(ae.gainAnalog, ae.sifrAG);
        slave.hSensor->DigitalGainUpdate(ae.gainSensor);
        first.sifrSkipRatio = ae.sifrSkipRatio, first.sifrWeight = ae.sifrWeight;
        first.gainSensor = ae.gainSensor;
        first.gainAnalog = ae.gainAnalog, first.gainDigi = ae.gainDigi;
        first.exposure = ae.exposure, first.vFrameSize = ae.vFrameSize;
    }
    // The start gets at least one line of exposure and unity gain, even where the settings still
    // hold 0.
    slave.StartStreamingSlave(first.vFrameSize, std::max(first.exposure, slave.Timing().lineLength),
                              std::max(first.gainAnalog, ic::unity));
    EstimatorStart();
    // The machine has to see a first start again; in its other states it is idle or already
    // waiting.
    if (Slave& record = slaves[SlaveCam()]; record.hFSM.In(ic::SlaveState::SLAVE_LOCKED))
        record.hFSM.Post(Event::SLAVE_STREAM_START);
}

void CImageCaptureFiskeDualPrime::ExposuresApply(std::size_t reference, bool both) {
    Stub &camera = Camera(reference), &other = Camera(1 - reference);
    sAEMetaDataExt& ae = camera.deferredAE;
    // An exposure of 0 means there is no result to apply, so nothing is queued for either camera.
    if (ae.exposure == 0) return;
    // Only a new result says whether there is to be a second exposure: a camera that has just taken
    // the lead still has it off.
    if (ae.updateFlags != 0) sifrSkipRatio_ = ae.sifrSkipRatio;
    if (both) {
        // The other sensor must be able to keep up.
        const ic::SensorTiming own = camera.Timing(), theirs = other.Timing();
        // Compared in time, as a line need not last equally long on the two sensors: 20 ms of
        // theirs at 10 µs a line here are 2000 lines.
        const u32 shortest = own.LinesCovering(theirs.Seconds(theirs.shortestFrame));
        if (ae.vFrameSize < shortest) {
            ae.vFrameSize = own.RoundUp(shortest);
            ae.updateFlags |= AE_REQUEST_FRAME_LENGTH;
        }
    }
    // Set after the test for a new result above, so that a mere rematch does not pass for one.
    if (std::exchange(slaves[reference].rematch, false)) ae.updateFlags |= AE_REQUEST_ANALOG_GAIN;

    // The last pass may have cleared the ratio below, for a camera whose second exposure nobody
    // wants. The match must see the one that was asked for, so it is put back first and cleared
    // again behind it.
    ae.sifrSkipRatio = sifrSkipRatio_;
    if (both && (std::exchange(slaves[1 - reference].rematch, false) ||
                 ae.updateFlags > AE_REQUEST_FLASH)) {
        ExposureMatch(reference, ae);
        // Both queues must get the same rows, or the two would show the step in different frames.
        ae.updateFlags |= matched_update & ~AE_REQUEST_SENSOR_GAIN_REWRITE;
        other.DeferredApply();
    }
    if (!WantsSecondExposure(reference)) ae.sifrSkipRatio = 0;
    camera.DeferredApply();
}

void CImageCaptureFiskeDualPrime::BracketApply(std::size_t reference, sAEMetaDataExt& request,
                                               bool both) {
    Stub &camera = Camera(reference), &other = Camera(1 - reference);
    if (both && request.bracketMode != AE_BRACKET_MODE_MULTI_CHANNEL) {
        const ic::SensorTiming own = camera.Timing(), theirs = other.Timing();
        // A frame must be long enough for both sensors, in brackets and otherwise, with
        // follower_lead more lines for the other one's bracket.
        const double shortest =
            std::max({own.Seconds(camera.hSensor->GetMinVSizeForBracketing()),
                      own.Seconds(own.shortestFrame),
                      theirs.Seconds(other.hSensor->GetMinVSizeForBracketing() + ic::follower_lead),
                      theirs.Seconds(theirs.shortestFrame)});
        for (std::size_t k = 0; k < request.bracketFrameCount; ++k) {
            u32& lines = request.pair.masterFrames[k].vFrameSize;
            lines = own.RoundUp(std::max(own.RoundDown(lines), own.LinesCovering(shortest)));
            // This count is in the reference's lines, also for the slave's frames:
            // ProcessBracketingRequest puts them through the rules, which hold both timings.
            request.pair.slaveFrames[k].vFrameSize = lines;
        }
    }
    camera.AeControlNow(request);
    PELLUM_TRACE(debugLevel_, " %s:  MasterCam bracketing done", NameGet());
    if (both) ProcessBracketingRequest(reference, request);
}

/// The other camera runs a bracket of its own, with the same frames before and after it.
void CImageCaptureFiskeDualPrime::ProcessBracketingRequest(std::size_t reference,
                                                           const sAEMetaDataExt& request) {
    Stub& other = Camera(1 - reference);
    EITUpdateParams* const frames = FollowerFrames(1 - reference, request);
    if (frames == nullptr) return;
    const ic::MatchRules rules = Rules(reference, request.flickerFreq);
    for (EITUpdateParams& frame : std::span(frames, request.bracketFrameCount)) {
        ic::MatchedExposure wanted = exposure_of(frame);
        if (!other.IsSifrOn()) wanted.second = {};
        // Where the request brings frames for the slave, they go through AdjustSlaveTiming and
        // keep their own total and flags; otherwise the frames are matched by the cameras' ratio.
        exposure_store(frame, HasSlaveFrames(request) ? ic::AdjustSlaveTiming(rules, wanted)
                                                      : ic::ExposureMatching(rules, wanted));
        if (HasSlaveFrames(request)) continue;
        frame.currentEIT = total_exposure(exposure_of(frame), request.ev0Ratio);
        frame.request = (frame.request & ~(AE_REQUEST_FOCUS | AE_REQUEST_FLASH)) | matched_update;
    }
    other.deferredAE.updateFlags = 0; // or its own exposure would be the way back
    other.AeControlNow(followerResult);
    PELLUM_TRACE(debugLevel_, " %s: Processed bracketing request", NameGet());
}
