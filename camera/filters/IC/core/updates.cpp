// When a new exposure is written. A sensor shows each kind of value after a delay of its own, so
// they go into different rows of a queue, and all meet in the frame of the row with the metadata.

#include "camera/filters/IC/algorithms/update_plan.h"
#include "camera/filters/IC/core/common.h"

#include <tuple>

namespace {

constexpr int IC_UPDATEUNIT_MAX_AECOUNT = 5; // rows for one result

sUpdateRow::Infrared infrared_of(const sAEMetaDataExt& ae) {
    return {ae.ir.pattern, ae.ir.subMode, ae.ir.probeMode};
}

sUpdateRow::Bracket bracket_of(const sAEMetaData& ae) {
    return {ae.bracketMode,        ae.bracketIndex,     ae.bracketTag,         false,
            ae.quadraBracket != 0, ae.bracketFlag != 0, ae.bracketingExpRatio, ae.nextBracketRatio,
            ae.bracketEV};
}

/// For the frame before its first. Most are preceded by a still of the usual exposure.
sUpdateRow::Bracket announcement_of(const sAEMetaData& ae) {
    const bool early = ae.updateFlags & AE_REQUEST_BRACKET_EARLY;
    const bool leads =
        ae.bracketMode != AE_BRACKET_MODE_FLASH && ae.bracketMode != AE_BRACKET_MODE_IR_SHORT_FRAME;
    return {early ? ae.bracketMode : ic::no_bracket,
            0,
            ae.bracketTag,
            leads,
            false,
            ae.bracketFlag != 0,
            ic::unity,
            ae.bracketingExpRatio,
            0};
}

/// What makes a frame as bright as it is.
auto light_of(sAEMetaData& ae) {
    return std::tie(ae.exposure, ae.gainAnalog, ae.gainSensor, ae.gainDigi, ae.currentEIT,
                    ae.sifrSkipRatio, ae.sifrWeight, ae.sifrShutter, ae.RDOffset, ae.sifrAG,
                    ae.sifrSensorDigitalGain, ae.sifrDG);
}

/// What the row doesn't say itself stays as the one that it replaces had it.
void row_inherit(sUpdateRow& row, const sUpdateRow& older) {
    const auto keep = [](auto& unit, const auto& old) {
        if (!unit) unit = old;
    };
    keep(row.hdrRatio, older.hdrRatio);
    keep(row.exposure, older.exposure);
    keep(row.frameLength, older.frameLength);
    keep(row.gain, older.gain);
    keep(row.focus, older.focus);
    keep(row.projector, older.projector);
    if (row.meta && older.meta) row.meta->Inherit(*older.meta);
}

} // namespace

void CImageCaptureAbrin::RedundantRequestsDrop(sAEMetaDataExt& ae) const {
    if (currSetting == nullptr || exposure.aeUpdateQueue.UpdateQueueSize() != 0) return;
    const sAEMetaData& now = currSetting->ae;
    // For the same light a rear camera may change only its gain, and its partner its time. Without
    // the same rows in both queues the gain would show a frame earlier.
    const bool paired = sync.tag.msEnabled && channel <= TELE_CAM_CH;
    const bool same = !paired && ae.exposure == now.exposure && ae.splitPDOn == now.splitPDOn &&
                      ae.hdrRatio == now.hdrRatio &&
                      (!IsSifrOn() || ae.sifrShutter == now.sifrShutter);
    const bool infrared = ae.updateFlags & AE_REQUEST_INFRARED;
    if (same &&
        (!ae.bracketingCapture || (ae.bracketMode == AE_BRACKET_MODE_IR_SECRET_PROBE && infrared)))
        ae.updateFlags &= ~AE_REQUEST_EXPOSURE;
    // A sequence that ends has its next pattern still to come.
    const bool patternStays =
        ae.ir.pattern == now.strobePattern && exposure.irUpdateQueue.UpdateQueueSize() == 0;
    if (!ae.bracketingCapture && infrared && !(ae.updateFlags & AE_REQUEST_EXPOSURE) &&
        patternStays && (hProjector == nullptr || !hProjector->HasForgotten()))
        ae.updateFlags &= ~AE_REQUEST_INFRARED;
}

void CImageCaptureAbrin::AEUpdateSplitAndEnque(sAEMetaDataExt& ae, bool) {
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    if (ae.updateFlags <= AE_REQUEST_FLASH && !ae.bracketingCapture) {
        PELLUM_TRACE(debugLevel_, " no update. Incoming ae counter %d vs. current counter %d",
                     ae.counter, currSetting != nullptr ? currSetting->ae.counter : 0);
        return;
    }
    if (std::exchange(ae.focusMoveCount, 0) != 0) FocusMoveEnque(ae);
    if (IsInfrared() && ae.bracketingCapture) exposure.irBracketing = true;
    RedundantRequestsDrop(ae);
    constexpr u16 silent = AE_REQUEST_BRACKET_DROP | AE_REQUEST_METADATA_ONLY;
    const u16 writes = ae.updateFlags & silent ? 0 : ae.updateFlags;

    // While no row is taken out, the newest result replaces the last.
    std::optional<sUpdateRow> replaced;
    if (!streaming && queue.UpdateQueueSize() != 0) replaced = queue.TakeNewest();
    if (!streaming && writes & (AE_REQUEST_PROJECTOR | AE_REQUEST_INFRARED))
        for (std::size_t row = 0; row < queue.UpdateQueueSize(); ++row)
            queue[row].projector.reset(); // a frame's start has a row of its own for it
    while (queue.Room() <= IC_UPDATEUNIT_MAX_AECOUNT)
        replaced = queue.TakeNewest();

    const ic::UpdateDelays delays = UpdateDelaysOf(ae, writes);
    // The host may set values faster than frames come, which would show them later and later. So
    // one joins the last, as long as its other rows are still to come. Light keeps rows of its own.
    const bool joins = exposure.isValueByHand && !delays.lit && !delays.waits;
    if (const std::size_t size = queue.UpdateQueueSize();
        joins && !replaced && size != 0 && queue[size - 1].isValueByHand &&
        ic::UpdatePlan::Of(delays, static_cast<int>(size) - 1).newRows == 1)
        replaced = queue.TakeNewest();
    const int queued = SharedRows(delays.lit);
    const ic::UpdatePlan plan = ic::UpdatePlan::Of(delays, queued);
    const int newUpdateNum = plan.newRows, last = newUpdateNum - 1;
    PELLUM_CHECK(PRE, newUpdateNum <= IC_UPDATEUNIT_MAX_AECOUNT);
    PELLUM_MESSAGE(debugLevel_,
                   "ch: %zu: Req 0x%x, cQ %d, newUpd# %u, h %d, v %d, e %d, ir %d, g %d, m %d, "
                   "expRsy %d\n",
                   channel, ae.updateFlags, queued, newUpdateNum, last - plan.hdrRatio,
                   last - plan.frameLength, last - plan.exposure, last - plan.projector,
                   last - plan.gain, last, plan.projector);
    for (int i = 0; i < newUpdateNum; ++i)
        queue.UpdatePut();
    RowsFill(ae, writes, plan);
    sUpdateRow& newest = queue[queue.UpdateQueueSize() - 1];
    if (replaced) row_inherit(newest, *replaced);
    newest.isValueByHand = joins;
    ResultTrace(ae);
}

/// The latest ones that a new result may use, too. Those of a lit one come in pairs, one at each
/// edge; others would show its exposure a frame early.
int CImageCaptureAbrin::SharedRows(bool lit) {
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    const std::size_t size = queue.UpdateQueueSize();
    std::size_t rows = lit ? 0 : size;
    while (lit && rows + 2 <= size && queue[size - rows - 2].Rising())
        rows += 2;
    return static_cast<int>(rows);
}

/// In a frame that is no picture the lens gets to where the first one wants it. Tone mapping
/// follows each preview, so this one has their exposure.
void CImageCaptureAbrin::FocusMoveEnque(sAEMetaDataExt& ae) {
    // Nobody has saved it for a follower, nor for a burst in another configuration of the sensor.
    SaveEitParams(exposure.restore, ae.updateFlags);
    auto own = light_of(ae), usual = light_of(exposure.restore);
    own.swap(usual);
    CImageCaptureAbrin::AEUpdateSplitAndEnque(ae, false);
    own.swap(usual);
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    sUpdateRow& row = queue[queue.UpdateQueueSize() - 1];
    row.meta->bracketingCapture = row.meta->lastBracket = false;
}

ic::UpdateDelays CImageCaptureAbrin::UpdateDelaysOf(const sAEMetaDataExt& ae, u16 writes) const {
    // Cameras in step with a projector all take the time that a lit frame needs, whatever changes:
    // so their pictures and the lengths of their frames change together.
    const bool synchronised = ae.aeMode == AE_UPDATE_SYNCHRONISED;
    const bool lights = writes & (AE_REQUEST_PROJECTOR | AE_REQUEST_INFRARED);
    ic::UpdateDelays delays;
    delays.lit = (lights && hStrobe != nullptr) || (synchronised && HasProjector());
    delays.waits = synchronised && !delays.lit;
    if (writes & AE_REQUEST_EXPOSURE || synchronised)
        delays.exposure = static_cast<int>(hSensor->ExposureUpdateDelayGet());
    if (writes & AE_REQUEST_EXPOSURE && hSensor->IsHDRConfiguration(config.index))
        delays.hdrRatio =
            static_cast<int>(hSensor->HDRUpdateDelayGet(ae.hdrRatio, exposure.curHdrRatio));
    if (writes & AE_REQUEST_ANALOG_GAIN)
        delays.gain = static_cast<int>(hSensor->GainUpdateDelayGet());
    return delays;
}

void CImageCaptureAbrin::RowsFill(const sAEMetaDataExt& ae, u16 writes,
                                  const ic::UpdatePlan& plan) {
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    const int last = static_cast<int>(queue.UpdateQueueSize()) - 1;
    const auto before = [&](int rows) -> sUpdateRow& { return queue[last - rows]; };
    if (plan.projector && TriggersAtFrameStart())
        for (int start = 1; start < plan.newRows; start += 2)
            before(start).tag = {true, false, 0};
    const bool exposes = writes & AE_REQUEST_EXPOSURE;

    sUpdateRow::Meta meta = sUpdateRow::Meta::Of(ae);
    if (exposes && hSensor->IsHDRConfiguration(config.index))
        before(plan.hdrRatio).hdrRatio = exposure.curHdrRatio = ae.hdrRatio;
    if (exposes) before(plan.exposure).exposure = meta.exposure;
    if (exposes && writes & AE_REQUEST_INTERMEDIATE_GAIN && plan.exposure != 0 &&
        plan.newRows > plan.exposure)
        IntermediateGainPlace(before(plan.exposure), ae);
    if (writes & (AE_REQUEST_ANALOG_GAIN | AE_REQUEST_SENSOR_GAIN_REWRITE))
        before(plan.gain).gain = meta.gain;
    if (writes & AE_REQUEST_FRAME_LENGTH) before(plan.frameLength).frameLength = meta.frameLength;
    if (writes & AE_REQUEST_FOCUS) before(0).focus = std::min<u16>(ae.focusPosition, 255);
    if (writes & AE_REQUEST_INFRARED) {
        meta.infrared = infrared_of(ae);
        meta.request &= ~AE_REQUEST_PROJECTOR;
        before(plan.projector).projector = {
            {}, ae.exposure, meta.infrared, 0, ae.bracketingCapture != 0};
        exposure.lightIsHosts = false;
        exposure.lightIsNew |= meta.infrared.pattern != 0 && !ae.bracketingCapture;
    } else if (writes & AE_REQUEST_PROJECTOR) {
        meta.projector = ae.irFrameRecords[0];
        before(plan.projector).projector = {
            meta.projector, ae.exposure, {}, ae.programme, ae.bracketingCapture != 0};
        exposure.lightIsHosts = !ae.bracketingCapture;
    }
    if (ae.updateFlags & AE_REQUEST_BRACKET_DROP) meta.request = 0;
    before(0).meta = meta;

    if (ae.bracketingCapture || ae.aeMode == AE_UPDATE_SEQUENCE) before(0).bracket = bracket_of(ae);
    const int frame = plan.projector + 1; // in rows
    if (ae.bracketingCapture && ae.firstBracket && exposes && last >= frame &&
        !before(frame).bracket)
        before(frame).bracket = announcement_of(ae);
}

/// The frame before a new exposure gets as bright by gain alone.
void CImageCaptureAbrin::IntermediateGainPlace(sUpdateRow& row, const sAEMetaData& ae) {
    if (ae.intermediateGain < ic::unity || currSetting == nullptr) return;
    sUpdateRow::Meta& meta = row.meta.emplace(sUpdateRow::Meta::Of(currSetting->ae));
    meta.request = AE_REQUEST_ANALOG_GAIN | AE_REQUEST_ISP_GAIN | AE_REQUEST_SENSOR_GAIN;
    meta.gain.gA = ae.intermediateGain;
    meta.gD = meta.gDS = ic::unity;
    AdjustAEGainsHelper(meta.gain.gA, meta.gD, meta.gDS, 0, 0);
    row.gain = meta.gain;
}

void CImageCaptureAbrin::AEUpdateTrigger(bool risingEdge) {
    // A sensor that hasn't sent a frame yet would show a write earlier than its delays say.
    if (currSetting == nullptr || (clock.risingVSyncTime == 0 && !IsReplaying())) return;
    if (recoveryFrameCountdown != 0) return; // nobody gets the frame, so a burst's next one waits
    PELLUM_MESSAGE(debugLevel_, "trigger %s", risingEdge ? "Rsync\n" : "Fsync\n");
    if (!risingEdge) {
        std::shift_right(exposure.written.begin(), exposure.written.end(), 1);
        exposure.unsent.reset();
        focus.focusMoved = false; // while exposure rests, no further row would clear it
    }
    if (exposure.irBracketing) RepeatingIRInterrupt(risingEdge);
    const bool repeating = exposure.irUpdateQueue.UpdateQueueSize() != 0 && !exposure.irBracketing;
    CImageCaptureAEMultiQ& queue = repeating ? exposure.irUpdateQueue : exposure.aeUpdateQueue;
    const sUpdateRow* const head = queue.UpdatePeek();
    if (sharesBus) hI2C->RegisterVBlankMargin(GetVBlankMargin, this); // it asks the last one
    if (head == nullptr) exposure.irBracketing = false;
    if (head == nullptr && !risingEdge) LostWritesRepeat();
    const bool isDue = head != nullptr && head->Rising() == risingEdge;
    const bool asksForLight = isDue && head->projector;
    if (risingEdge && exposure.lightIsOver && !asksForLight && hProjector != nullptr)
        hProjector->FrameDarken();
    if (!isDue) return;

    if (!RowWrite(*head)) {
        if (!IsInfrared()) {
            exposure.slipped = true; // the row is tried again at the next edge
            return SlipRecord(*currSetting);
        }
        exposure.busErrors.reset();
    }
    const sUpdateRow row = queue.UpdateGet();
    exposure.unsent = row;
    RowRecord(row);
    RowTrace(row);
    if (exposure.slipped) SlipRecord(*currSetting);
    if (row.Repeats()) queue.UpdatePut(row);
    // A burst's light is for its frame alone. A sequence that has ended has a few rows left.
    if (row.projector && (!repeating || row.Repeats()))
        exposure.lightIsOver = row.projector->inBurst;
    // Each camera of a pair may have ordered a burst.
    if (exposure.irBracketing && currSetting->ae.lastBracket && !CImageCaptureAbrin::BurstWaits()) {
        exposure.irBracketing = false;
        RepeatingIRResume();
    }
    if (queue.UpdateQueueSize() != 0) return;

    exposure.slipped = false;
    if (hFSMContexts.In(ic::ContextState::CONTEXT_PENDING_HIGHFPS))
        hFSMContexts.Post(ic::ContextEvent::CONTEXT_SWITCH_TO_HIGH_FPS);
    else if (hFSMContexts.In(ic::ContextState::CONTEXT_PENDING_HIGHFPS_EXIT))
        hFSMContexts.Post(ic::ContextEvent::CONTEXT_SWITCH_EXIT_HIGH_FPS);
}

bool CImageCaptureAbrin::RowWrite(const sUpdateRow& row) {
    const sAEMetaData& now = currSetting->ae;
    int rc = 0;
    // An infrared camera's row isn't tried again, so one write that fails must not take the others
    // along.
    const auto write = [&](u32 step, const auto& send) {
        const int result = rc == 0 || IsInfrared() ? send() : 0;
        if (result == 0) return;
        rc = result;
        if (IsInfrared()) CLogger::Print("AEIRTrigger fail on %u (err %d)!\n", step, rc);
    };
    if (row.hdrRatio) hSensor->UpdateHdrRatio(*row.hdrRatio);
    write(!row.frameLength ? 2 : row.exposure ? 1 : 3, [&] { return ExposureWrite(row); });
    if (row.gain) write(4, [&] { return GainWrite(*row.gain); });
    const u16 request =
        row.meta && !(row.meta->request & AE_REQUEST_METADATA_ONLY) ? row.meta->request : 0;
    if (request & AE_REQUEST_BINNING_GAIN &&
        row.meta->inverseBinningGain != now.inverseBinningGain &&
        hSensor->IsInverseBinningGainSupported(row.meta->inverseBinningGain))
        write(5,
              [&] { return hSensor->InverseBinningGainFactorSet(row.meta->inverseBinningGain); });
    // While a frame has no second exposure, that one's gain doesn't follow.
    if ((request & AE_REQUEST_SENSOR_GAIN &&
         (row.meta->gDS != now.gainSensor ||
          (IsSifrOn() && row.meta->sifrGDS != now.sifrSensorDigitalGain))) ||
        request & AE_REQUEST_SENSOR_GAIN_REWRITE)
        write(6, [&] { return hSensor->DigitalGainUpdate(row.meta->gDS, row.meta->sifrGDS); });
    if (rc != 0 && !IsInfrared()) {
        PELLUM_WARNING(debugLevel_, "%s: AETrigger i2c fail! # %u rc %d (%d %d)\n", NameGet(),
                       now.counter, rc, row.exposure.has_value(), row.frameLength.has_value());
        return false;
    }
    if (row.focus && hAutoFocus != nullptr && !IsStopping()) FocusPositionUpdate(*row.focus);
    if (row.projector && hStrobe != nullptr) ProjectorWrite(row);
    return rc == 0;
}

int CImageCaptureAbrin::GainWrite(const sUpdateRow::Gain& gain) {
    if (!IsReplaying()) hSensor->SifrSkipRatioSet(gain.skipRatio);
    const int rc = hSensor->AnalogGainUpdate(gain.gA, gain.sifrGA);
    if (rc == 0) exposure.written[0].gain = gain;
    return rc;
}

/// A queued write may get lost after all, and only a running exposure control would notice. While
/// no row waits, the sensor should have what the record says.
void CImageCaptureAbrin::LostWritesRepeat() {
    const u32 errors = hI2C->CounterGet();
    if (errors == exposure.busErrors || IsReplaying() || currSetting->ae.exposure == 0) return;
    sUpdateRow row;
    row.meta = sUpdateRow::Meta::Of(currSetting->ae);
    row.meta->request = AE_REQUEST_SENSOR_GAIN_REWRITE;
    if (!IsInfrared()) { // the projector sees to its sensor's exposure
        row.exposure = row.meta->exposure;
        if (!IsSifrOn()) row.exposure->sifrExposure = 0;
    }
    row.frameLength = {hSensor->TotalVGet(), row.meta->frameLength.rd};
    row.gain = row.meta->gain;
    if (RowWrite(row)) exposure.busErrors = errors;
}

/// What the sensor hasn't taken, it gets again, with the frame length that belongs to it.
void CImageCaptureAbrin::ExposureRepeat() {
    exposure.inSensor.Check(hI2C->CounterGet());
    if (const auto lost = exposure.inSensor.Lost())
        ExposureSend(
            *lost, [&] { return hSensor->ExposureWithTotalVUpdate(hSensor->TotalVGet(), *lost); });
}

int CImageCaptureAbrin::ExposureWrite(const sUpdateRow& row) {
    const auto& [e, v] = std::tie(row.exposure, row.frameLength);
    if (!e && !v) return 0;
    if (e && v && e->splitPDOn != hSensor->IsSplitPDOn() && hLPDP != nullptr && !IsReplaying()) {
        if (streams & ic::STREAM_SPLIT_PD)
            SidebandSwitch(hSensor->StreamInfoGet(config.index)[3], SIDEBAND_TYPE_0, e->splitPDOn);
        hSensor->SplitPDEnable(e->splitPDOn);
        if (e->splitPDOn) {
            streams |= ic::STREAM_SPLIT_PD_ON;
            CLogger::Print("Enable SplitPD AE: @%llu (%llu, %llu)\n", ic::now_us(),
                           ic::us(clock.risingVSyncTime), ic::us(clock.fallingVSyncTime));
        }
    }
    const auto send = [&] {
        return v ? hSensor->ExposureWithTotalVUpdate(v->v, v->rd, e->exposure, e->sifrExposure)
                 : hSensor->ExposureUpdate(e->exposure, e->sifrExposure);
    };
    const int rc = e ? ExposureSend(e->exposure, send) : hSensor->TotalVSizeSet(v->v, v->rd);
    if (rc != 0) return rc;
    if (e) exposure.written[0].exposure = e;
    if (!v) return 0;
    exposure.written[0].frameLength = v;
    const u32 rate = FrameRateOf(hSensor->TotalVGet());
    if (std::exchange(currentFrameRate, rate) > rate && watchdogRuns)
        WatchdogStart(frameDoneTimeoutFrames);
    return 0;
}

void CImageCaptureAbrin::ProjectorWrite(const sUpdateRow& row) {
    const sUpdateRow::Projector& unit = *row.projector;
    constexpr u32 usualLevel = 255, timedByExposure = 0x10000000;
    ProjectorMode& mode = currSetting->projector.mode;
    const u32 time = MicrosecondsOf(unit.exposure);
    if (unit.mode) {
        mode = *unit.mode;
        mode.attributes = timedByExposure;
        // Another exposure may have taken the place of the one that it was asked for with.
        mode.mode = std::min(mode.mode, time);
        hStrobe->ProjectorModeControl(&mode);
    } else {
        const u32 level = unit.infrared.pattern == STROBE_TYPE_FLOOD && hProjector
                              ? hProjector->FloodLevel()
                              : usualLevel;
        hStrobe->ProjectorModeControl(static_cast<eStrobeType>(unit.infrared.pattern),
                                      unit.infrared.subMode, level, time, &mode);
    }
    if (hProjector == nullptr) return;
    // The row may have brought the exposure of the frame behind this light's.
    hProjector->ArmForExposure(row.exposure ? row.exposure->exposure : unit.exposure,
                               unit.mode || unit.infrared.pattern != 0, unit.mode.has_value(),
                               unit.programme, unit.inBurst);
    if (!unit.mode && unit.infrared.pattern != STROBE_TYPE_FLOOD) hProjector->FloodsEnd();
}

void CImageCaptureAbrin::RowRecord(const sUpdateRow& row) {
    sAEMetaData& ae = currSetting->ae;
    if (row.meta) MetaRecord(*row.meta);
    if (row.bracket) {
        const sUpdateRow::Bracket& bracket = *row.bracket;
        ae.bracketMode = bracket.mode != AE_BRACKET_MODE_FLASH ? bracket.mode : ic::no_bracket;
        ae.bracketIndex = bracket.index;
        ae.bracketTag = bracket.oisType;
        ae.preBracket = bracket.preBracket;
        ae.bracketFlag = bracket.multiCamera;
        ae.bracketingExpRatio = bracket.ratio;
        ae.nextBracketRatio = bracket.nextRatio;
        ae.bracketEV = bracket.capEV;
        if (bracket.mode == AE_BRACKET_MODE_FLASH)
            ae.bracketingCapture = ae.firstBracket = ae.lastBracket = ae.preBracket = 0;
    }
    exposure.burstEnds |= ae.lastBracket != 0;
    focus.focusMoved = row.focus && !ae.bracketingCapture;
}

void CImageCaptureAbrin::ExposureRecord(sMetaData& meta, const sUpdateRow::Exposure& unit) {
    sAEMetaData& ae = meta.ae;
    ae.exposure = unit.exposure;
    ae.integrationTimeUs = MicrosecondsOf(unit.exposure);
    if (unit.sifrExposure != 0) {
        ae.sifrShutter = unit.sifrExposure;
        ae.sifrTimeUs = MicrosecondsOf(unit.sifrExposure);
    }
    ae.hdrRatio = hSensor->HdrRatioGet();
    meta.spd.on = ae.splitPDOn = splitPDEnable = unit.splitPDOn && !IsReplaying();
}

void CImageCaptureAbrin::MetaRecord(const sUpdateRow::Meta& unit) {
    sMetaData& meta = *currSetting;
    sAEMetaData& ae = meta.ae;
    if (unit.request & AE_REQUEST_EXPOSURE) ExposureRecord(meta, unit.exposure);
    if (unit.request & AE_REQUEST_FRAME_LENGTH) {
        ae.vFrameSize = unit.frameLength.v;
        ae.RDOffset = unit.frameLength.rd;
        meta.frameRate = ic::gain16(FrameRateOf(ae.vFrameSize));
    }
    if (unit.request & AE_REQUEST_ANALOG_GAIN) {
        ae.gainAnalog = unit.gain.gA;
        ae.sifrAG = unit.gain.sifrGA;
        if (!IsReplaying()) ae.sifrSkipRatio = unit.gain.skipRatio;
        ae.sifrWeight = unit.gain.sifrWeight;
    }
    if (unit.request & AE_REQUEST_SENSOR_GAIN)
        ae.gainSensor = unit.gDS, ae.sifrSensorDigitalGain = unit.sifrGDS;
    if (unit.request & AE_REQUEST_ISP_GAIN) ae.gainDigi = unit.gD, ae.sifrDG = unit.sifrGD;
    if (unit.request & AE_REQUEST_BINNING_GAIN) ae.inverseBinningGain = unit.inverseBinningGain;
    if (unit.request & AE_REQUEST_PROJECTOR) {
        meta.projector.mode = unit.projector;
    } else if (unit.request & AE_REQUEST_INFRARED) {
        ic::pattern_describe(meta, unit.infrared.pattern);
        ae.strobeSubMode = unit.infrared.subMode;
        ae.probeMode = unit.infrared.probeMode;
    }
    ae.updateFlags = unit.request;
    ae.status &= ~unit.request;
    ae.counter = unit.counter;
    ae.irMarker = unit.irMarker;
    ae.ev0Ratio = unit.ev0Ratio;
    ae.exposureBiasId = unit.biasTag;
    ae.manualExposureParam = unit.manualTag;
    ae.currentEIT = unit.currentEIT;
    ae.gainLimit = unit.gainLimit;
    ae.bracketingCapture = unit.bracketingCapture;
    ae.firstBracket = unit.firstBracket;
    ae.lastBracket = unit.lastBracket;
    ae.bracketsTaken += unit.lastBracket;
    ae.captureRequest = unit.captureRequest;
    ae.sifrTurningOff = unit.sifrTurningOff;
    // What a restart takes over at once is in no frame yet.
    if (!IsBeingProgrammed()) hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_3A_SETTING_APPLIED);
}

/// After a failed write the rows no longer meet, nor after frames that were lost: the next one
/// shows what was written for a later one. Its record gets what the sensor has really taken.
void CImageCaptureAbrin::SlipRecord(sMetaData& meta, u32 lostFrames) {
    using Written = ic::Exposure::Written;
    const auto shown = [&](u32 delay, auto Written::*unit) {
        const u32 oldest = std::min<u32>(delay, exposure.written.size() - 1);
        u32 age = oldest - std::min(oldest, lostFrames);
        while (age < oldest && !(exposure.written[age].*unit))
            ++age;
        return exposure.written[age].*unit;
    };
    if (const auto unit = shown(hSensor->ExposureUpdateDelayGet(), &Written::exposure))
        ExposureRecord(meta, *unit);
    // The time that is left for the next try is counted with it.
    if (const auto unit = shown(hSensor->ExposureUpdateDelayGet(), &Written::frameLength)) {
        meta.ae.vFrameSize = unit->v;
        meta.ae.RDOffset = unit->rd;
    }
    if (const auto unit = shown(hSensor->GainUpdateDelayGet(), &Written::gain)) {
        meta.ae.gainAnalog = unit->gA;
        meta.ae.sifrAG = unit->sifrGA;
    }
}

/// Before the frame that has just started. Its record tells when it was expected.
ic::u32 CImageCaptureAbrin::LostFrames() const {
    constexpr u32 follower = 2, tags = 0xFFFFFF;
    const sMetaData& meta = *FrameSetting();
    // One that had begun before the interface was armed is passed over, and the next one taken.
    if (clock.armedFrame > meta.frameCount && clock.armedFrame - clock.frameCount <= 1)
        return clock.armedFrame - meta.frameCount;
    if (clock.frameCount != meta.frameCount || clock.risingVSyncTime <= meta.timestamp) return 0;
    const auto late =
        static_cast<u32>(ic::rounded(clock.risingVSyncTime - meta.timestamp, framePeriodTicks));
    // A sensor that waits for a slow leader has lost none.
    return hSensor->SyncModeGet() != follower
               ? late
               : std::min(late, (sync.tag.tag - meta.syncTag.tag) & tags);
}

void CImageCaptureAbrin::LostFramesRecord() {
    const u32 lost = LostFrames();
    if (lost == 0 || IsReplaying()) return;
    sMetaData& meta = *FrameSetting();
    meta.syncTag = sync.tag;
    if (!IsInfrared()) SlipRecord(meta, lost);
    if (frameSent) return;
    // The flash's pulse hasn't waited, whosever it is.
    const bool flashes =
        hFSMFlash.In(ic::FlashState::STROBE_MAINFLASH_AE, ic::FlashState::STROBE_MAINFLASH_AWB);
    if (flashes) hFSMFlash.Post(ic::FlashEvent::STROBE_FRAME_LOST);
    if (flashes || (sync.flashSource != nullptr && !flash.inProgress)) FlashDescribe(meta);
}

ic::u32 CImageCaptureAbrin::GetVBlankMargin(void* filter, eDeviceI2CUpdateType type) {
    const auto& self = *static_cast<const CImageCaptureAbrin*>(filter);
    const ic::FrameClock& clock = self.clock;
    if (type == I2C_UPDATE_UNTIMED || type > I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH ||
        !self.streaming || clock.risingVSyncTime == 0 ||
        self.pause.state == ic::StreamPause::paused)
        return ic::none32;
    CImageSensor& sensor = *self.hSensor;
    const auto kind = static_cast<eImageSensorUpdateType>(type);
    if (!sensor.IsUpdateAllowed(kind, clock.inProgress)) return 0;

    const double line = sensor.MicrosecondPerHLineGet(), height = self.SensorConfig().height;
    double lines = std::min(self.currSetting->ae.vFrameSize, sensor.TotalVGet());
    auto elapsed = static_cast<double>(ic::microseconds(IspTimeCodeGet() - clock.risingVSyncTime));
    if (!sensor.IsLatchedOnRisingVsync()) {
        // Such a sensor's time runs from a frame's end.
        elapsed += clock.inProgress ? line * (lines - height) : -line * height;
        lines -= self.currSetting->ae.sifrSkipRatio < 1 ? height / 2 : height;
    }
    return arch::saturate<u32>(
        std::max(line * (lines - sensor.LatchPointLineCountGet(kind) - 2) - elapsed, 0.0));
}
