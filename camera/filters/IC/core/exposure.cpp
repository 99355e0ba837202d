// From a result of the exposure control to what the sensor can do of it. Exposures count pixel
// clocks, frame lengths lines.

#include "camera/filters/IC/core/common.h"

#include "camera/records/host/sections_3a.h"

namespace {

// Turns results of the exposure control into numbered updates that the sensor can carry out.
// AeControl turns away what can't be exposed and chooses a path by aeMode; a regular result may go
// to a context switch instead of the queue. Each queued frame is first filled by GetEitParams if
// it belongs to a burst or sequence, then fitted by AeAdjust, then handed to
// AEUpdateSplitAndEnque. exposure.update is the working copy, exposure.restore the way back from a
// burst, and lastAEUpdateCounter the last number given out. CaptureRequestProcess steps a
// full-resolution bracket through its states.
constexpr ic::u16 all_gains = AE_REQUEST_ANALOG_GAIN | AE_REQUEST_ISP_GAIN | AE_REQUEST_SENSOR_GAIN;

/// The exposure control knows one digital gain, and means the sensor's.
void digital_gain_to_sensor(sAEMetaData& ae) {
    ae.gainSensor = std::exchange(ae.gainDigi, ic::unity);
    ae.sifrSensorDigitalGain = std::exchange(ae.sifrDG, ic::unity);
}

// A zero counts only where the request covers the field. A result that leaves the exposure alone
// may carry 0 in it.
bool can_be_exposed(ic::u16 request, ic::u32 exposure, ic::u16 gain) {
    return !(request & AE_REQUEST_EXPOSURE && exposure == 0) &&
           !(request & AE_REQUEST_ANALOG_GAIN && gain == 0);
}

/// The way back from a burst has a number of its own. A flash has it among its frames.
ic::u32 last_number(const sAEMetaDataExt& result) {
    const bool returns = result.bracketingCapture && result.bracketMode != AE_BRACKET_MODE_FLASH;
    const bool several = result.bracketingCapture || result.aeMode == AE_UPDATE_SEQUENCE;
    // From counter 10, a bracket of 3 frames ends at 13 with its way back, a flash or a sequence
    // of 3 at 12, and a single result at 10.
    return result.counter + (several ? result.bracketFrameCount + returns : 1u) - 1;
}

} // namespace

void CImageCaptureAbrin::AeControl(const sAEMetaDataExt& result) {
    // The methods below write to the current setting without testing it again.
    if (currSetting == nullptr) return;
    TracePoint(KTRACE_EVENT_GETAEIRQ);
    if (!AeResultIsValid(result)) {
        PELLUM_ERROR(debugLevel_, "%s: AE result %u can't be exposed", NameGet(), result.counter);
        // A refused result still uses up its numbers, so they have to be accounted for. Nothing
        // else of it is taken over.
        return AePassOver(result);
    }
    switch (result.aeMode) {
    case AE_UPDATE_REGULAR:
    case AE_UPDATE_SYNCHRONISED:
    case AE_UPDATE_MANUAL:
        AeControlRegular(result);
        break;
    case AE_UPDATE_SEQUENCE:
        AeControlSequence(result);
        break;
    default:
        // Taken by the modes not named above, among them the repeat and the cancel of infrared.
        AeControlRepeatIREnque(result);
    }
    // From here on, values go straight to the current setting and don't wait in the queue for
    // their frame.
    sAEMetaData& setting = currSetting->ae;
    IC_COPY_ROWS(setting, result, flickerFreq, bracketMode);
    IC_COPY_ROWS(setting, result, sceneBrightness, currentEIT);
    // The share of the second exposure comes with the exposure itself, some frames later.
    IC_COPY_ROWS(setting, result, exposureBias, sifrWeight);
    setting.gainFactor32 = result.gainFactor32;
    setting.isStable = result.isStable;
    setting.gainCapped = result.gainCapped;
    setting.pdafInhibitA = result.pdafInhibitA;
    setting.pdafInhibitB = result.pdafInhibitB;
    // Collected, not copied: a later result without it can't take back one that is still set.
    setting.oneShot |= result.oneShot;
    // After the paths above, because AeAdjust adds the result's flags to the status, this one
    // included.
    setting.status &= ~AE_REQUEST_FLASH;
}

/// Exposure control waits until a frame shows its last number, and takes a projector that it has
/// put out for dark.
void CImageCaptureAbrin::AePassOver(const sAEMetaDataExt& result) {
    exposure.lastAEUpdateCounter = last_number(result);
    contexts.passedOver = hFSMContextSwitch.Active(); // which empties the queue
    // Only a single infrared result that asks for pattern 0 counts as putting the light out. A
    // burst that is passed over doesn't.
    const bool darkens = IsInfrared() && !result.bracketingCapture && result.ir.pattern == 0 &&
                         result.updateFlags & AE_REQUEST_INFRARED;
    // During a switch nothing is queued, as the queue is emptied anyway; passedOver keeps note of
    // it.
    if (!contexts.passedOver)
        AeNumberShow(darkens ? AE_REQUEST_INFRARED : AE_REQUEST_METADATA_ONLY);
}

void CImageCaptureAbrin::AeNumberShow(u16 request) {
    ManualUpdateBegin().ir.pattern = 0;
    ManualUpdateEnd(request);
}

/// Null: the result has none for this camera.
const EITUpdateParams* CImageCaptureAbrin::BracketFrames(const sAEMetaDataExt& result) const {
    if (result.bracketMode != AE_BRACKET_MODE_MULTI_CHANNEL) return result.pair.masterFrames;
    // The count comes with the result, so it is held to the array's size before the span is made.
    const int count =
        std::clamp<int>(result.multi.channelCount, 0, CISP_AE_BRACKETING_CHANNEL_COUNT_MAX);
    for (const auto& camera : std::span(result.multi.channels, count))
        if (camera.channelMode == channel) return camera.frames;
    return nullptr;
}

bool CImageCaptureAbrin::AeResultIsValid(const sAEMetaDataExt& result) const {
    if (result.aeMode == AE_UPDATE_IR_CANCEL) return true; // which exposes nothing
    // Single results are judged by their own fields. Bursts, sequences and infrared repeats are
    // judged frame by frame below.
    if (!result.bracketingCapture && result.aeMode != AE_UPDATE_SEQUENCE &&
        result.aeMode != AE_UPDATE_IR_REPEAT)
        return can_be_exposed(result.updateFlags, result.exposure, result.gainAnalog);
    const EITUpdateParams* const frames = BracketFrames(result);
    // The null and the count are tested before any frame is read. GetEitParams and the loops that
    // queue frames rely on both and don't test again. A burst of no frames passes.
    return frames != nullptr && result.bracketFrameCount <= AE_BRACKETING_CAPTURE_MAX &&
           std::all_of(frames, frames + result.bracketFrameCount, [](const EITUpdateParams& frame) {
               return can_be_exposed(frame.request, frame.exposure, frame.analogGain);
           });
}

void CImageCaptureAbrin::AeControlSequence(const sAEMetaDataExt& result) {
    // A reference to the shared working copy, so the last frame's values remain there after the
    // loop. Unlike a bracket, a sequence queues no way back.
    sAEMetaDataExt& ae = exposure.update = result;
    for (std::size_t frame = 0; frame < result.bracketFrameCount; ++frame) {
        GetEitParams(ae, result, frame);
        ae.counter = static_cast<u16>(result.counter + frame);
        AeAdjust(ae);
        AEUpdateSplitAndEnque(ae, false);
    }
    exposure.lastAEUpdateCounter = ae.counter;
    exposure.lastAEUpdateRequest = ae.updateFlags;
}

void CImageCaptureAbrin::AeControlRegular(const sAEMetaDataExt& result) {
    if (result.updateFlags & AE_REQUEST_FLASH) flash.aeRecord = result.flashRecord;
    if (result.flashUpdate) {
        // Worked out before the event is posted, so that the flash's state machine finds both this
        // and the record above in place.
        flash.contextSwitchNeeded = AeChangesLowLight(result);
        hFSMFlash.Post(ic::FlashEvent::STROBE_AE_UPDATED);
    }
    // A frame processed anew has no sensor to set. The fitted values go to the host's block and
    // the queue is left out.
    if (IsReprocessing()) {
        sAEMetaDataExt& ae = exposure.update = result;
        AeAdjust(ae);
        return AeHostReport(ae);
    }
    // A result that a context switch has taken or passed over must not be queued as well.
    if (!AeContextSwitch(result)) AeEnque(result);
}

void CImageCaptureAbrin::AeEnque(const sAEMetaDataExt& result) {
    sAEMetaDataExt& ae = exposure.update = result;
    const bool bracket = result.bracketingCapture;
    const std::size_t frames = bracket ? result.bracketFrameCount : 1;
    for (std::size_t frame = 0; frame < frames; ++frame) {
        // AeAdjust changes `ae` in place, so every frame of a burst takes its values afresh from
        // `result`.
        if (bracket) GetEitParams(ae, result, frame);
        ae.counter = static_cast<u16>(result.counter + frame);
        // Before this frame is queued, so that its own exposure can't be among the pending ones
        // that SaveEitParams takes.
        if (bracket && (frame == 0 || ae.firstBracket))
            SaveEitParams(exposure.restore, ae.updateFlags);
        // If only the third frame moves the lens, the way back still has to return it, although
        // the flags were saved at the first.
        if (bracket) exposure.restore.updateFlags |= ae.updateFlags & AE_REQUEST_FOCUS;
        AeAdjust(ae);
        AEUpdateSplitAndEnque(ae, false);
        if (bracket && ae.lastBracket && ae.bracketMode != AE_BRACKET_MODE_FLASH) {
            // The number after the last frame, the same that last_number counts in. With frames 10
            // to 12 the way back is 13.
            exposure.restore.counter = static_cast<u16>(ae.counter + 1);
            AEUpdateSplitAndEnque(exposure.restore, false);
        }
        AeHostReport(ae);
    }
    exposure.lastAEUpdateCounter = last_number(result);
    if (bracket) exposure.irUpdateQueue.CounterSet(static_cast<u16>(exposure.lastAEUpdateCounter));
    exposure.lastAEUpdateRequest = ae.updateFlags;
}

bool CImageCaptureAbrin::AeChangesLowLight(const sAEMetaDataExt& result) const {
    using enum ic::ContextState;
    const bool binned = hFSMContexts.In(CONTEXT_LOWLIGHT_BINNING, CONTEXT_LOWLIGHT_HIGHFPS);
    // True only if the requested state differs from the present one. A wish for low light while
    // already binned changes nothing, and the result is queued as usual.
    return streaming && result.contextSwitchPending &&
           (result.contextSwitchLowLight != 0) != binned;
}

/// True: the result belongs to another configuration of the sensor, and isn't queued.
bool CImageCaptureAbrin::AeContextSwitch(const sAEMetaDataExt& result) {
    using enum ic::ContextEvent;
    if (!streaming) return false;
    // Only one switch runs at a time. A result that arrives meanwhile is passed over, and `true`
    // keeps it out of the queue.
    if (hFSMContextSwitch.Active()) {
        AePassOver(result);
        return true;
    }
    const bool quadra = options.quadraFullResCaptureEnable == 1 && HasOtherConfiguration();
    if (AeChangesLowLight(result)) {
        // The parameters are set before the event is posted, so the switch finds the exposure it
        // is to begin with.
        ContextSwitchParamsSet(result);
        hFSMContexts.Post(result.contextSwitchLowLight ? CONTEXT_SWITCH_TO_LOW_LIGHT
                                                       : CONTEXT_SWITCH_EXIT_LOW_LIGHT);
        return true;
    }
    if (!quadra || (result.captureState != 2 && !result.bracketingCapture)) return false;
    // A full-resolution bracket is under way, and a second one would disturb its count of frames.
    if (exposure.quadraFullResCaptureState != exposure.QUADRA_FULL_RES_IDLE) {
        AePassOver(result);
        return true;
    }
    ContextSwitchParamsSet(result);
    if (result.bracketingCapture)
        exposure.quadraFullResCaptureState = exposure.requested;
    else
        hFSMContexts.Post(CONTEXT_SWITCH_TO_QUARD_FULL_RES);
    return true;
}

void CImageCaptureAbrin::AeAdjust(sAEMetaDataExt& ae) {
    const bool manual = ae.aeMode == AE_UPDATE_MANUAL;
    // Manual results keep their gains where the host has put them, and their analog gain isn't
    // raised for a shortened exposure.
    if (!manual) {
        digital_gain_to_sensor(ae);
        ae.manualExposureParam = currSetting->ae.manualExposureParam;
    } else if (exposure.lightIsHosts || (hProjector != nullptr && !hProjector->KeepsLight())) {
        ae.updateFlags &= ~AE_REQUEST_INFRARED; // it only goes on with light that is there
    }
    // Exposure before gains: rounding the exposure may change the analog gain, which AdjustAEGains
    // then distributes.
    AdjustExposure(ae, !manual);
    AdjustAEGains(ae);
    currSetting->ae.status |= ae.updateFlags;
}

/// A frame that is processed anew has waited for its exposure.
void CImageCaptureAbrin::AeHostReport(const sAEMetaData& ae) {
    const HostBlock block(pReprocessHostMeta.get());
    const auto* const input = block.section<sCIspMetaDataSharedInput>();
    if (auto* const host = block.section<sCIspMetaDataSharedAE>(); host && input) {
        host->exposureTime = MicrosecondsOf(ae.exposure);
        host->gainAnalog = ae.gainAnalog;
        // The range gain has 8 fractional bits: 512 with a range gain of 320 gives 512 * 320 >> 8
        // = 640. The product is taken in 32 bits, and the 16-bit field is derived from it.
        host->gainDigi32 = u32{ae.gainDigi} * input->blackLevelRangeGain >> 8;
        host->gainDigi = ic::gain16(host->gainDigi32);
        host->gainSensor = ae.gainSensor;
    }
    // Released even if a section was missing and nothing could be written.
    pReprocessHostMeta.Release();
}

void CImageCaptureAbrin::GetEitParams(sAEMetaDataExt& ae, const sAEMetaDataExt& result,
                                      std::size_t frame) {
    // Must not be null, which AeResultIsValid has made sure of before any frame is queued.
    const EITUpdateParams& from = BracketFrames(result)[frame];
    ae.updateFlags = from.request;
    ae.vFrameSize = from.vFrameSize + hSensor->SensorExtraVBGet();
    ae.exposure = from.exposure;
    ae.gainAnalog = from.analogGain;
    ae.gainDigi = from.digitalGain;
    // The frame has one digital gain for each exposure. digital_gain_to_sensor moves it here
    // afterwards, unless the result is manual.
    ae.gainSensor = ae.sifrSensorDigitalGain = ic::unity;
    ae.currentEIT = from.currentEIT;
    ae.gainLimit = from.gainLimit;
    ae.splitPDOn = from.splitPDOn;
    ae.RDOffset = from.RDOffset;
    ae.sifrShutter = from.sifrShutter;
    ae.sifrAG = from.sifrAG;
    ae.sifrDG = from.sifrDG;
    ae.sifrWeight = from.sifrWeight;
    ae.sifrSkipRatio = from.sifrOn;
    ae.sifrTurningOff = from.sifrTurningOff;
    ae.bracketMode = from.bracketMode;
    ae.bracketTag = from.bracketTag;
    ae.bracketIndex = from.bracketIndex;
    ae.firstBracket = from.firstBracket;
    ae.lastBracket = from.lastBracket;
    ae.bracketingExpRatio = from.bracketRatio;
    ae.nextBracketRatio = from.nextBracketRatio;
    ae.bracketEV = from.bracketEV;
    ae.focusMoveCount = from.focusMove;
    // Counted from the current target, not from the frame before, and held to 0 to 255: target 250
    // with a delta of 10 gives 255.
    ae.focusPosition =
        static_cast<u16>(std::clamp(currSetting->af.targetPosition + from.focusDelta, 0, 255));
    if (from.request & AE_REQUEST_INFRARED) {
        ae.ir.pattern = result.ir.irStrobe[frame];
        ae.ir.subMode = result.ir.irStrobeAux[frame];
        ae.ir.probeMode = result.ir.irStrobeAlt[frame];
        // A colour camera's burst doesn't know its partner's projector, which would stay dark until
        // the next stream.
        const u32 longest = hProjector != nullptr ? hProjector->LongestPulse() : 0;
        if (ae.ir.pattern == STROBE_TYPE_FLOOD && longest != 0)
            ae.exposure = std::min(ae.exposure, ExposureOf(longest));
    } else if (from.request & AE_REQUEST_PROJECTOR) {
        // The result's records for a burst begin at index 1, so frame 2 takes record 3. It goes to
        // place 0 of the single frame, with the exposure in microseconds as asked for, before
        // AeAdjust fits it.
        ae.irFrameRecords[0] = result.irFrameRecords[1 + frame];
        ae.irFrameRecords[0].mode = MicrosecondsOf(ae.exposure);
    }
}

/// Makes a result that brings the exposure `from` back.
void CImageCaptureAbrin::SaveEitParams(sAEMetaDataExt& saved, const sAEMetaData& from, u16 flags) {
    static_cast<sAEMetaData&>(saved) = from;
    camera::renew(saved);
    saved.aeMode = AE_UPDATE_REGULAR;
    // Exposure, frame length and gains are all requested, whatever the burst has changed. Focus
    // and infrared are added only if the burst touched them, so that they aren't disturbed for
    // nothing.
    saved.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH | all_gains |
                        AE_REQUEST_BINNING_GAIN |
                        (flags & (AE_REQUEST_FOCUS | AE_REQUEST_INFRARED));
    // Pulses of the host's own have to end, too.
    if (flags & AE_REQUEST_PROJECTOR) saved.updateFlags |= AE_REQUEST_INFRARED;
    saved.focusPosition = currSetting->af.targetPosition;
    saved.ir.pattern = from.strobePattern;
    saved.ir.subMode = saved.ir.probeMode = 0;
    // AeEnque queues the saved result without AeAdjust, so its exposure is fitted to its frame
    // here.
    saved.exposure = AdjustExposure(saved.exposure, saved.vFrameSize);
}

void CImageCaptureAbrin::SaveEitParams(sAEMetaDataExt& saved, u16 flags) {
    SaveEitParams(saved, currSetting->ae, flags);
    // After the current setting, because an exposure still waiting in the queue is newer than what
    // is on the sensor.
    PendingExposureTake(saved);
    // It may have been put out since. What its host has put out is still in the record, as is the
    // latest pattern of his programme, unless light has been ordered anew.
    const bool isOver = hProjector != nullptr && (hProjector->IsPutOut() || hProjector->Plays()) &&
                        !exposure.lightIsNew;
    saved.ir.pattern = isOver ? STROBE_TYPE_NONE : saved.strobePattern;
}

void CImageCaptureAbrin::AdjustExposure(sAEMetaData& ae, bool keepEIT) {
    // A sensor that follows pulses ends its frame a few lines before its leader, even the shortest.
    constexpr u32 follower = 2, lead = 6;
    const u32 shortest =
        SensorConfig().frameLength - (hSensor->SyncModeGet() == follower ? lead : 0);
    if (ae.updateFlags & AE_REQUEST_FRAME_FITS) {
        // With the sensor's margin, and the second exposure's read-out.
        const u32 second = IsSifrOn() && ae.sifrSkipRatio != 0 ? ae.RDOffset : 0;
        // Only ever lengthens the frame. The second exposure's read-out is given in lines and is
        // turned into clocks before it is added.
        ae.vFrameSize = std::max(ae.vFrameSize,
                                 FrameLengthFor(ae.exposure + second * SensorConfig().lineLength));
    }
    if (ae.updateFlags & AE_REQUEST_FRAME_LENGTH)
        ae.vFrameSize = std::clamp(ae.vFrameSize, shortest, LongestFrame());
    // Without a new length in the request, the exposure has to fit the frame that the sensor has
    // now.
    const u32 lines =
        ae.updateFlags & AE_REQUEST_FRAME_LENGTH ? ae.vFrameSize : hSensor->TotalVGet();
    ae.splitPDOn = ae.splitPDOn && hSensor->IsSplitPDSupported(config.index);
    if (IsSifrOn() && ae.sifrSkipRatio != 0) {
        // The two exposures share the frame. With 3000 lines and an offset of 400, the second gets
        // 400 and the main one 2600.
        ae.RDOffset = hSensor->SifrReadoutOffsetQuery(std::min(ae.RDOffset, lines));
        AdjustExposureHelper(ae.sifrShutter, ae.sifrAG, ae.RDOffset, keepEIT, false);
    } else {
        // Without a second exposure nothing is taken off, and the main one has all the lines.
        ae.RDOffset = ae.sifrShutter = 0;
    }
    AdjustExposureHelper(ae.exposure, ae.gainAnalog, lines - std::min(ae.RDOffset, lines), keepEIT,
                         ae.splitPDOn);
}

ic::u32 CImageCaptureAbrin::AdjustExposure(u32 wanted, u32 frameLength, bool splitPD) {
    const u32 margin = std::min(hSensor->IntegrationMarginGet(frameLength), frameLength);
    // In 64 bits, as lines times clocks may exceed 32. With 3000 lines, a margin of 8 and 4000
    // clocks a line, the longest is 2992 * 4000 = 11968000. The margin is held to the frame's
    // length, so the difference can't wrap.
    const u64 longest = u64{frameLength - margin} *
                        (splitPD ? hSensor->SplitPDLineLengthGet() : SensorConfig().lineLength);
    const u32 shutter =
        hSensor->SensorShutterValueQuery(static_cast<u32>(std::min<u64>(wanted, longest)));
    // The minimum comes last and wins even over the frame's limit.
    return std::max(shutter, GetMinExposure(config.index));
}

void CImageCaptureAbrin::AdjustExposureHelper(u32& wanted, u16& gA, u32 frameLength, bool keepEIT,
                                              bool splitPD) {
    // An exposure of 0 isn't in use. Going on would raise it to the minimum and scale its gain to
    // 0.
    if (wanted == 0) return;
    const u32 shutter = AdjustExposure(wanted, frameLength, splitPD);
    // The gain makes up for what the exposure loses: 1000000 clocks cut to 800000 turn a gain of
    // 512 into 640. If the exposure was raised, the gain falls, but not below unity.
    if (keepEIT) gA = std::max(ic::gain16(ic::rounded(u64{wanted} * gA, shutter)), ic::unity);
    wanted = shutter;
}

/// Two exposures of one frame have the same gain in the ISP, as far as that can be.
void CImageCaptureAbrin::AdjustAEGains(sAEMetaData& ae) {
    const auto main = [&](u16 minGD) {
        AdjustAEGainsHelper(ae.gainAnalog, ae.gainDigi, ae.gainSensor, minGD, ae.gainLimit);
    };
    const auto second = [&](u16 minGD) {
        AdjustAEGainsHelper(ae.sifrAG, ae.sifrDG, ae.sifrSensorDigitalGain, minGD, ae.gainLimit);
    };
    if (!IsSifrOn() || ae.sifrSkipRatio == 0) {
        main(0);
    } else if (ae.gainAnalog < ae.sifrAG) {
        second(0);
        main(ae.sifrDG);
    } else {
        main(0);
        second(ae.gainDigi);
    }
    // One product is spread over three gains. If only one of them were sent, it would meet old
    // values of the others.
    if (ae.updateFlags & all_gains) ae.updateFlags |= all_gains;
}

void CImageCaptureAbrin::AdjustAEGainsHelper(u16& gA, u16& gD, u16& gDS, u16 minGD,
                                             float gainLimit) {
    constexpr u32 maxIsp = ic::Exposure::maxDigitalGain - 1;
    u16 maxAnalog = std::max(sensorInfo.maxAnalogGain, ic::unity);
    // A limit of 1 or less means none. A limit of 4.0 becomes 1024, as gains have 8 fractional
    // bits.
    if (gainLimit > 1) maxAnalog = std::min(maxAnalog, arch::saturate<u16>(gainLimit * 256));
    PELLUM_MESSAGE(debugLevel_, "AEMETA Orig DG 0x%x AG 0x%x Sensor Max AGC %d, gainLimit %d\n", gD,
                   gA, sensorInfo.maxAnalogGain, static_cast<int>(gainLimit * 256));
    ic::Gains gains = {gA, gD, gDS};
    gains.Split(maxAnalog, maxIsp, minGD);
    PELLUM_MESSAGE(debugLevel_, "AEMETA 2 DG 0x%x AG 0x%x\n", ic::gain16(gains.isp),
                   ic::gain16(gains.analog));
    u16 step = ic::gain16(gains.analog);
    // The wish goes in and a gain that the sensor really has comes out. The digital gains are read
    // only after Quantise has been told of it, or they would belong to the analog gain before
    // rounding.
    hSensor->SensorAnalogGainQuery(step);
    gains.Quantise(step, maxIsp);
    gA = step;
    gD = ic::gain16(gains.isp);
    gDS = ic::gain16(gains.sensor);
    PELLUM_MESSAGE(debugLevel_, "AEMETA Adjusted DG 0x%x AG 0x%x\n", gD, gA);
}

ic::u32 CImageCaptureAbrin::GetMinExposure(u32 configIndex) {
    // The projector's minimum counts only if the camera has a projector.
    return std::max(hSensor->MinEITGet(configIndex),
                    HasProjector() ? projector.projectorMinExposure : 0);
}

ic::u32 CImageCaptureAbrin::LongestFrame() const {
    const sSensorModeConfig& mode = SensorConfig();
    // minFps has 8 fractional bits. A pixel clock of 480000000, a minFps of 1280 (5 frames a
    // second) and 4000 clocks a line give 96000000 clocks and so 24000 lines.
    const u64 lines =
        ic::quotient(ic::quotient(u64{mode.pixClk} * 256, mode.minFps), mode.lineLength);
    return static_cast<u32>(std::clamp<u64>(lines, mode.frameLength, ic::none32));
}

ic::u32 CImageCaptureAbrin::FrameLengthFor(u32 clocks) const {
    const sSensorModeConfig& mode = SensorConfig();
    const u32 lines = ic::quotient(clocks, mode.lineLength);
    // A margin that grows with the frame takes half of it.
    const u64 length = u64{lines} + hSensor->IntegrationMarginGet(2 * lines);
    // Even a short exposure gets the configuration's frame length, and a very long one stops at
    // LongestFrame. AdjustExposure then cuts the exposure to what fits.
    return static_cast<u32>(std::clamp<u64>(length, mode.frameLength, LongestFrame()));
}

ic::u32 CImageCaptureAbrin::ExposureOf(u32 microseconds) const {
    // Multiplied before dividing, to keep the fraction, and capped at 32 bits. At a clock of
    // 24000000, 500 microseconds are 12000 clocks; MicrosecondsOf goes the other way.
    return static_cast<u32>(
        std::min<u64>(hSensor->MainClockGet() * microseconds / 1'000'000, ic::none32));
}

ic::u32 CImageCaptureAbrin::MicrosecondsOf(u32 clocks) const {
    return static_cast<u32>(ic::quotient(u64{clocks} * 1'000'000, hSensor->MainClockGet()));
}

ic::u32 CImageCaptureAbrin::FrameRateOf(u32 frameLength) const {
    const sSensorModeConfig& mode = SensorConfig();
    const u32 line = splitPDEnable ? hSensor->SplitPDLineLengthGet() : mode.lineLength;
    // The rate has 8 fractional bits as well: 480000000 clocks over 4000 lines of 4000 give 7680,
    // which is 30 frames a second. Lines of split pixels have a length of their own.
    return static_cast<u32>(ic::quotient(u64{mode.pixClk} * 256, u64{frameLength} * line));
}

/// A bracket at a quadra sensor's full resolution: there, and back after its last frame.
void CImageCaptureAbrin::CaptureRequestProcess() {
    using enum ic::Exposure::QuadraState;
    auto& state = exposure.quadraFullResCaptureState;
    u32& left = exposure.captureRequestCountdown;
    const auto change = [&](ic::ContextEvent event, ic::Exposure::QuadraState next) {
        state = next; // which a sensor without such a mode takes back at once
        if (options.quadraFullResCaptureEnable == 1) hFSMContexts.Post(event);
    };
    if (state == requested) {
        change(ic::ContextEvent::CONTEXT_SWITCH_TO_QUARD_FULL_RES, waiting);
    } else if (state == waiting && left == 0) {
        // No countdown is set yet, so the queue's next row is looked at without taking it. If it
        // is a capture request, the way back is posted by the next call, not by this one.
        const sUpdateRow* const row = exposure.aeUpdateQueue.UpdatePeek();
        if (row != nullptr && row->meta && row->meta->captureRequest) state = over;
    } else if (state == over ||
               (state == waiting && // a fault of the link costs frames, but no rows
                (left = std::max(left - 1, static_cast<u32>(BurstFramesLeft()))) == 0)) {
        change(ic::ContextEvent::CONTEXT_SWITCH_EXIT_QUARD_FULL_RES, QUADRA_FULL_RES_IDLE);
    }
}
