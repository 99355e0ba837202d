// An infrared camera's frames take turns between a few exposures and patterns of its projector.
// Each frame has a row for either edge, and the rows go round and round in a queue of their own.

#include "camera/filters/IC/core/common.h"

void CImageCaptureAbrin::AeControlRepeatIREnque(const sAEMetaDataIR& result) {
    if (!TriggersAtFrameStart()) return AePassOver(result); // its host has taken the projector away
    exposure.lastAEUpdateCounter = result.counter;
    exposure.aeUpdateQueue.CounterSet(result.counter);
    switch (result.aeMode) {
    case AE_UPDATE_IR_REPEAT:
        return AEUpdateSplitAndEnqueRepeatingIR(result);
    case AE_UPDATE_IR_EXPOSURE:
        return AEUpdateRepeatingIRexp(result);
    case AE_UPDATE_IR_CANCEL:
        exposure.irUpdateQueue.CounterSet(result.counter); // a burst may have left another there
        return AERepeatingIRLeadingEntries(result, true);
    }
}

/// Ends the sequence, but for the frame whose pattern the projector already has. A cancel makes the
/// next one dark.
void CImageCaptureAbrin::AERepeatingIRLeadingEntries(const sAEMetaDataIR& ir, bool cancel) {
    CImageCaptureAEMultiQ& queue = exposure.irUpdateQueue;
    sUpdateRow kept, rising, falling;
    std::size_t next = 0;
    const auto keep = [&queue](sUpdateRow& row, std::size_t i) {
        row.meta = queue[i].meta;
        row.gain = queue[i].gain;
    };
    if (queue.UpdateQueueSize() != 0 && !queue[0].Rising()) keep(kept, next++);
    if (queue.UpdateQueueSize() >= next + 2) {
        rising.projector = queue[next].projector;
        keep(falling, next + 1);
    }
    rising.tag = {true, false, ir.ir.pattern};
    if (!cancel) {
        const EITUpdateParams& first = *BracketFrames(ir);
        const u32 lines = std::clamp(std::max(first.vFrameSize, ir.vFrameSize),
                                     SensorConfig().frameLength, LongestFrame());
        rising.exposure = {AdjustExposure(first.exposure, lines), 0, false};
        rising.frameLength = {lines, 0};
    }
    queue.UpdateFlush();
    if (kept.meta) queue.UpdatePut(kept);
    queue.UpdatePut(rising);
    queue.UpdatePut(falling);
    if (!cancel || !rising.projector || !falling.meta) return;
    // Exposures by hand may have waited for the end, and say nothing about its light.
    rising.projector->infrared = falling.meta->infrared = {};
    queue.UpdatePut(rising);
    queue.UpdatePut(falling);
}

/// Behind all that is asked for already, which may be many frames of bursts. Until then only those
/// have light that have asked for it themselves.
void CImageCaptureAbrin::ProjectorDarken() {
    if (currSetting == nullptr || hProjector == nullptr) return;
    exposure.lightIsOver = true;
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    for (std::size_t row = 0; row < queue.UpdateQueueSize(); ++row) {
        // The way back from a burst would bring the old pattern.
        if (auto& light = queue[row].projector; light && !light->inBurst) light->infrared = {};
        if (auto& meta = queue[row].meta; meta && !meta->bracketingCapture) meta->infrared = {};
    }
    if (exposure.irUpdateQueue.UpdateQueueSize() != 0)
        AERepeatingIRLeadingEntries(ManualUpdateBegin(), true);
    hProjector->Forget(); // or the next frame's pattern would stay
    AeNumberShow(AE_REQUEST_INFRARED);
}

void CImageCaptureAbrin::AEUpdateSplitAndEnqueRepeatingIR(const sAEMetaDataIR& ir) {
    const std::size_t kinds = ir.bracketFrameCount;
    if (ir.updateFlags == 0 || kinds == 0) return;
    const EITUpdateParams* const frames = BracketFrames(ir);
    const auto lines = [&](std::size_t i) {
        return std::clamp(frames[i % kinds].vFrameSize, SensorConfig().frameLength, LongestFrame());
    };
    const auto shutter = [&](std::size_t i) {
        return AdjustExposure(frames[i % kinds].exposure, lines(i));
    };

    exposure.irFrameAlone.reset();
    exposure.lightIsHosts = false;
    AERepeatingIRLeadingEntries(ir, false);
    for (std::size_t i = 0; i < std::max<std::size_t>(kinds, 2); ++i) {
        const std::size_t kind = i % kinds;
        const sUpdateRow::Infrared light = {ir.ir.irStrobe[kind], ir.ir.irStrobeAux[kind],
                                            ir.ir.irStrobeAlt[kind]};
        // The exposure is written a frame ahead of its pattern.
        sUpdateRow& rising = exposure.irUpdateQueue.UpdatePut();
        rising.tag = {true, true, ir.ir.irStrobe[(i + 1) % kinds]};
        rising.exposure = {shutter(i + 1), 0, false};
        rising.frameLength = {lines(i + 1), 0};
        rising.projector = {{}, shutter(i), light};

        sUpdateRow& falling = exposure.irUpdateQueue.UpdatePut();
        falling.tag = {false, true, light.pattern};
        sUpdateRow::Meta& meta = falling.meta.emplace(sUpdateRow::Meta::Of(ir));
        meta.request = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH | AE_REQUEST_ANALOG_GAIN |
                       AE_REQUEST_ISP_GAIN | AE_REQUEST_SENSOR_GAIN | AE_REQUEST_INFRARED;
        meta.exposure = {shutter(i), 0, false};
        meta.frameLength = {lines(i), 0};
        meta.gain = {std::max(frames[kind].analogGain, ic::unity), 0, 0, 0};
        meta.gD = meta.gDS = ic::unity;
        meta.infrared = light;
        meta.bracketingCapture = false;
        falling.gain = meta.gain;
    }
}

/// A frame whose old exposure the sensor already has keeps it in its pattern and its metadata.
void CImageCaptureAbrin::AEUpdateRepeatingIRexp(const sAEMetaDataIR& ir) {
    if (!IsRepeatingIR()) return AePassOver(ir); // a host may choose its mode without a sequence
    CImageCaptureAEMultiQ& queue = exposure.irUpdateQueue;
    const u32 lines = std::clamp(ir.vFrameSize, SensorConfig().frameLength, LongestFrame());
    const u32 shutter = AdjustExposure(ir.exposure, lines);
    const u16 gain = std::max(ir.gainAnalog, ic::unity);
    const auto concerned = [&](const sUpdateRow& row) {
        return row.Repeats() && row.tag->pattern == ir.ir.pattern;
    };

    // The rows that are committed run once more as they are; their new form joins the end.
    const std::size_t rows = queue.UpdateQueueSize();
    const std::size_t committed = rows < 4 ? 0 : queue[0].Rising() ? 2 : 3;
    for (std::size_t i = 0; i < committed; ++i) {
        if (!queue[i].Repeats()) continue;
        queue.UpdatePut(queue[i]);
        if (queue[i].exposure && concerned(queue[i])) {
            queue[i].exposure->exposure = shutter;
            // A longer flood would start too soon behind a short one. In step the frame has been
            // shortened to be over before the next pulse, so its own length is what counts.
            u32& length = queue[i].frameLength->v;
            if (queue[i].projector->infrared.pattern == ir.ir.pattern &&
                lines > exposure.irFrameAlone.value_or(length))
                length = std::max(length, lines);
        }
        queue[i].tag->repeat = false;
    }
    for (std::size_t i = committed; i < queue.UpdateQueueSize(); ++i) {
        sUpdateRow& row = queue[i];
        if (row.meta) row.meta->counter = ir.counter; // or the exposure control would wait for it
        if (row.projector && row.projector->infrared.pattern == ir.ir.pattern)
            row.projector->exposure = shutter;
        if (!concerned(row)) continue;
        if (row.exposure) row.exposure->exposure = shutter;
        if (row.meta) row.meta->exposure.exposure = shutter;
        if (row.gain) row.gain->gA = row.meta->gain.gA = gain; // it belongs to the new time
    }
}

void CImageCaptureAbrin::AEUpdateRepeatingIRVsize(sAEMetaDataIR& ir) {
    const bool repeats = IsRepeatingIR();
    if (repeats) {
        const u32 before = RepeatingIRFrameSet(ir.vFrameSize);
        if (!exposure.irFrameAlone) exposure.irFrameAlone = before;
    }
    // Behind a burst it is the way back, should the sequence end before that.
    if (!repeats || exposure.irBracketing) AEUpdateSplitAndEnque(ir, true);
}

/// A sequence that has ended has a few rows left.
bool CImageCaptureAbrin::IsRepeatingIR() {
    CImageCaptureAEMultiQ& queue = exposure.irUpdateQueue;
    return queue.UpdateQueueSize() != 0 && queue[queue.UpdateQueueSize() - 1].Repeats();
}

/// What it was.
ic::u32 CImageCaptureAbrin::RepeatingIRFrameSet(u32 lines) {
    CImageCaptureAEMultiQ& queue = exposure.irUpdateQueue;
    u32 before = lines;
    for (std::size_t i = 0; i < queue.UpdateQueueSize(); ++i)
        if (sUpdateRow& row = queue[i]; row.Repeats())
            before =
                std::exchange(row.Rising() ? row.frameLength->v : row.meta->frameLength.v, lines);
    return before;
}

/// Of a repeated sequence: the sensor has the exposure already that belongs to the next pattern.
bool CImageCaptureAbrin::RepeatingIRIsExposed() {
    const auto& written = exposure.written; // the latest may be from either of a frame's edges
    const auto& sent = written[0].exposure ? written[0].exposure : written[1].exposure;
    const auto& light = exposure.irUpdateQueue[0].projector;
    return light && sent && sent->exposure == light->exposure;
}

/// A capture leaves the next frame the light that it has been given already. If the one behind that
/// has its exposure, it keeps it, with its own light, while the capture only sends an exposure.
void CImageCaptureAbrin::RepeatingIRInterrupt(bool risingEdge) {
    CImageCaptureAEMultiQ& sequence = exposure.irUpdateQueue;
    if (sequence.UpdateQueueSize() == 0 || sequence[0].Rising() != risingEdge) return;
    const sUpdateRow* const capture = exposure.aeUpdateQueue.UpdatePeek();
    const bool leavesFrame = capture != nullptr && capture->Rising() && !capture->projector;
    if (risingEdge && !(leavesFrame && IsRepeatingIR() && RepeatingIRIsExposed())) return;
    sUpdateRow row = sequence.UpdateGet();
    if (row.Repeats()) sequence.UpdatePut(row);
    row.exposure.reset(); // the capture's comes next
    row.frameLength.reset();
    // Exposure control waits for the capture's last number, which the sequence has already.
    if (row.meta) row.meta->counter = currSetting->ae.counter;
    if (row.projector) exposure.lightIsOver = false;
    RowWrite(row);
    RowRecord(row);
}

/// A sequence that a capture has interrupted is the way back itself, unless it has ended. In step
/// it also has the length of all newer frames, whose rows would only delay the next burst.
void CImageCaptureAbrin::RepeatingIRResume() {
    CImageCaptureAEMultiQ &queue = exposure.aeUpdateQueue, &sequence = exposure.irUpdateQueue;
    if (!IsRepeatingIR()) return sequence.UpdateFlush();
    // The capture's way back has the exposure of whichever frame it came in.
    if (sequence[0].projector && sequence[1].meta && !RepeatingIRIsExposed()) {
        sUpdateRow next;
        next.exposure = {sequence[0].projector->exposure, 0, false};
        next.frameLength = sequence[1].meta->frameLength;
        RowWrite(next);
    }
    while (queue.UpdateQueueSize() != 0)
        if (queue.UpdateGet().meta && !exposure.irFrameAlone) return;
}

/// A restarted sensor has lost the exposure that was sent a frame ahead. It begins with that of the
/// frame whose light is next, and without light, as its first two frames are exposed alike.
void CImageCaptureAbrin::RepeatingIRRestart() {
    CImageCaptureAEMultiQ& sequence = exposure.irUpdateQueue;
    while (!sequence[0].Repeats()) // they lead from what was before
        sequence.UpdateGet();
    if (!sequence[0].Rising()) sequence.UpdatePutBack(sequence.TakeNewest());
    sUpdateRow first;
    first.meta = sequence[1].meta;
    first.meta->counter = currSetting->ae.counter;
    RowRecord(first);
    if (hProjector != nullptr) hProjector->FrameDarken();
}

void CImageCaptureAbrin::RepeatingIRLeave() {
    if (const auto lines = std::exchange(exposure.irFrameAlone, {})) RepeatingIRFrameSet(*lines);
}

/// Behind a stream's first frame, when that has dots: the exposure control measures floods, and
/// knows this one by its number.
void CImageCaptureAbrin::FirstFloodEnque(u32 time) {
    sAEMetaDataExt& ae = ManualUpdateBegin();
    ae.exposure = ExposureOf(time);
    ae.ir.pattern = STROBE_TYPE_FLOOD;
    ae.ir.subMode = ae.ir.probeMode = 0;
    exposure.lastAEUpdateCounter = ae.counter = 1;
    ManualUpdateEnd(AE_REQUEST_EXPOSURE | AE_REQUEST_INFRARED);
}
