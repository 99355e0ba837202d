// The host's own exposure. Each command becomes a result like those of the exposure control.

#include "camera/filters/IC/core/common.h"
#include "camera/records/exposure/second_exposure.h"

namespace {

/// With the mode itself, so that it can wait for a frame's end, and the number of the programme
/// that it follows: one that comes while it waits is the later order.
constexpr ic_command::Command<ic::u32, ic::u16, ic::u16, ic::u16, ic::u32, ic::u32, ProjectorMode,
                              ic::u32>
    projector_exposure{ic_command::ManualExposureGainProjectorSet.opcode};

constexpr auto positive = [](ic::IC& ic, auto value) {
    return IC_REQUIRE(value != 0, "%s: an exposure, gain or rate of 0", ic.NameGet());
};
constexpr auto exposable = [](ic::IC& ic, ic::u32 time, ic::u16 gain, const auto&...) {
    return positive(ic, time) && positive(ic, gain);
};

} // namespace

std::span<const ic::CommandRow> CImageCaptureAbrin::ExposureCommands() {
    namespace cmd = ic_command;
    using ic::IC, ic::Method, ic::now, ic::queued;
    static constexpr ic::CommandRow withProjector = queued(
        projector_exposure,
        [](IC& ic, u32 time, u16 gA, u16 gDS, u16 gD, u32 rate, u32 tag, const ProjectorMode& mode,
           u32 programme) {
            ic.start.hostExposureTime = time;
            ic.ManualExposureEnque(time, gA, gDS, gD, rate, tag, &mode, programme);
        },
        exposable);
    static constexpr ic::CommandRow rows[] = {
        queued(cmd::InitExposureTimeSet,
               [](IC& ic, u32 time) {
                   ic.start.initExposureTime = time;
                   IC_MESSAGE("CmdInitExposureTimeSet =%d", time);
               }),
        queued(cmd::InitFrameRateSet,
               [](IC& ic, u32 rate) {
                   ic.frameRate = rate;
                   ic.start.rateByHand = 0;
                   IC_MESSAGE("CmdInitFrameRateSet =%d", rate);
               }),
        queued(cmd::ManualExposureTimeSet, Method<&IC::CmdExposureTimeSet>{}, positive),
        queued(
            cmd::ManualAnalogGainSet,
            [](IC& ic, u16 gain) {
                ic.start.hostAnalogGain = gain; // it is the whole gain
                ic.start.hostSensorDigitalGain = ic.start.hostDigitalGain = ic::none16;
                ic.CmdGainSet("CmdAGCSet", AE_REQUEST_ANALOG_GAIN, gain);
            },
            positive),
        queued(
            cmd::ManualSensorDigitalGainSet,
            [](IC& ic, u16 gain) { ic.CmdGainSet("CmdSDGCSet", AE_REQUEST_SENSOR_GAIN, gain); },
            positive),
        queued(
            cmd::ManualDigitalGainSet,
            [](IC& ic, u16 gain) { ic.CmdGainSet("CmdDGCSet", AE_REQUEST_ISP_GAIN, gain); },
            positive),
        queued(cmd::ManualFrameRateSet, Method<&IC::CmdFrameRateSet>{},
               [](IC& ic, u16 rate, u32) { return positive(ic, rate); }),
        queued(cmd::ManualExposureGainSet, Method<&IC::CmdExposureGainSet>{}, exposable),
        now(cmd::ManualExposureGainProjectorSet,
            [](IC& ic, u32 time, u16 gA, u16 gDS, u16 gD, u32 rate, u32 tag, ProjectorMode* mode) {
                const u32 programme = ic.hProjector != nullptr ? ic.hProjector->Programme() : 0;
                sCIOObjectCmd copy = projector_exposure.build(ic, {ic.channel, true}, time, gA, gDS,
                                                              gD, rate, tag, *mode, programme);
                ic.CmdProcessorCommon(withProjector, copy.message.command.arguments);
            }),
        now(cmd::SensorHdrRatioSet, Method<&IC::HdrRatioSet>{}),

        // The black level.
        now(cmd::DynamicBLCEnable,
            [](IC& ic, bool on) {
                ic.blc.dynamicBLC = on;
                ic.blc.history.Restart();
                if (ic.hSensor != nullptr) ic.hSensor->BlackLevelClampEnable(!on);
            }),
        now(cmd::DynamicBLCConfig,
            [](IC& ic, bool mono, u8 frames) {
                // Only the levels in use are read: the history has none of the other kind.
                if (std::exchange(ic.blc.useMonoBLC, mono) != mono) ic.blc.history.Restart();
                ic.blc.history.WindowSet(frames);
            }),
        now(cmd::SensorBLCReadEnable,
            [](IC& ic, bool on) {
                ic.blc.sensorBLCRead = on;
                ic.blc.history.Restart();
            }),
        now(cmd::SensorBlackLevelUpdate,
            [](IC& ic, u16 level) {
                ic.blc.hostBlackLevel = level;
                if (ic.hSensor != nullptr)
                    ic.blc.blcPedestal = static_cast<u16>(
                        level << (16 - RawPixelCountGet(ic.SensorConfig().rawFormat)));
            }),
    };
    return rows;
}

bool CImageCaptureAbrin::ManualUpdateAllowed(const char* name) {
    if (flash.inProgress)
        PELLUM_MESSAGE(debugLevel_, "%s: %s fail: Flash in progress", NameGet(), name);
    return !flash.inProgress && hSensor != nullptr;
}

/// A quarter of the first, if frames at that rate have time for both. Without a rate they get it.
void CImageCaptureAbrin::SecondExposureChoose(sAEMetaData& ae, u32 rate) const {
    const std::optional<u32> period =
        camera::sifr_period_beside(MicrosecondsOf(ae.exposure), rate, SensorConfig().maxFps);
    ae.sifrSkipRatio = IsSifrOn() && period;
    ae.sifrShutter = ae.RDOffset = 0;
    ae.sifrWeight = 1; // automatic exposure may have faded it
    if (ae.sifrSkipRatio == 0) return;
    ae.sifrShutter = ae.exposure / 4;
    ae.RDOffset =
        arch::saturate<u32>(static_cast<float>(*period) / hSensor->MicrosecondPerHLineGet());
    ae.sifrAG = ae.gainAnalog;
    ae.sifrSensorDigitalGain = ae.gainSensor;
    ae.sifrDG = ae.gainDigi;
}

/// It starts as the exposure that will be in force by then.
sAEMetaDataExt& CImageCaptureAbrin::ManualUpdateBegin() {
    sAEMetaDataExt& ae = exposure.update;
    if (currSetting != nullptr) {
        SaveEitParams(ae, 0);
        ae.counter = static_cast<u16>(exposure.lastAEUpdateCounter);
    } else {
        ic::clear(ae);
        ae.gainAnalog = ae.gainSensor = ae.gainDigi = ae.inverseBinningGain = ae.hdrRatio =
            ae.ev0Ratio = ic::unity;
        ae.exposureBiasId = ae.manualExposureParam = ic::no_tag;
    }
    return ae;
}

void CImageCaptureAbrin::PendingExposureTake(sAEMetaData& ae) {
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    for (std::size_t row = 0; row < queue.UpdateQueueSize(); ++row)
        if (queue[row].meta) queue[row].meta->Impose(ae);
}

/// The host has switched the projector off. What it has ordered before still exposes its frames,
/// but no longer lights them. A burst does: it ends by itself.
void CImageCaptureAbrin::PendingLightEnd() {
    constexpr std::size_t mode = projector_exposure.layout.place[6];
    // Behind its stream only the time is left of it, as of one that was exposed. Even a dark one
    // would end the next stream's programme.
    static constexpr ic::CommandRow late =
        ic::queued(projector_exposure,
                   [](ic::IC& ic, u32 time, const auto&...) { ic.start.hostExposureTime = time; });
    for (std::size_t i = 0; i < cmdQueue.Size(); ++i) {
        auto& waiting = cmdQueue.PeekByIndex(i)->entry.cmd;
        if (waiting.command != u64{projector_exposure.opcode}) continue;
        std::memset(waiting.arguments + mode, 0, sizeof(ProjectorMode));
        if (!IsCapturing()) waiting.handler = late.run;
    }
    exposure.lightIsHosts = exposure.lightIsNew = false;

    // A restart applies them all, and the projector goes out behind it.
    if (IsBeingProgrammed() && startArguments.restart) return;
    // A sequence that repeats stays dark until its end gets here.
    for (CImageCaptureAEMultiQ* const queue : {&exposure.aeUpdateQueue, &exposure.irUpdateQueue}) {
        bool isBurst = false;
        for (std::size_t row = queue->UpdateQueueSize(); row-- != 0;) {
            sUpdateRow& it = (*queue)[row];
            if (it.projector && !isBurst) {
                if (it.projector->mode) it.projector->mode.emplace();
                it.projector->infrared.pattern = 0;
            }
            isBurst = it.meta && it.meta->bracketingCapture;
        }
    }
}

void CImageCaptureAbrin::ManualUpdateEnd(u16 request) {
    sAEMetaDataExt& ae = exposure.update;
    ae.updateFlags = request;
    if (request & AE_REQUEST_EXPOSURE && IsSifrOn()) // the second one's switch is among the gains
        ae.updateFlags |= AE_REQUEST_ANALOG_GAIN | AE_REQUEST_SENSOR_GAIN | AE_REQUEST_ISP_GAIN;
    ae.currentEIT = ae.exposure;
    for (const u16 gain : {ae.gainAnalog, ae.gainDigi, ae.gainSensor, ae.ev0Ratio})
        ae.currentEIT = ae.currentEIT * gain >> 8;
    AEUpdateSplitAndEnque(ae, false);
}

void CImageCaptureAbrin::ValueByHandEnd(u16 request) {
    exposure.isValueByHand = true;
    ManualUpdateEnd(request);
    exposure.isValueByHand = false;
}

void CImageCaptureAbrin::CmdExposureTimeSet(u32 time) {
    PELLUM_MESSAGE(debugLevel_, "%s: CmdExposureTimeSet =%d", NameGet(), time);
    if (!TakesExposures()) {
        start.hostExposureTime = time;
        if (currSetting == nullptr) WaitingExposureFit(); // a start under way has the queue
        PELLUM_MESSAGE(debugLevel_, "%s: %s setting delayed. Sensor not streaming", NameGet(),
                       "CmdExposureTimeSet");
        return;
    }
    if (!ManualUpdateAllowed("CmdExposureTimeSet")) return;
    sAEMetaDataExt& ae = ManualUpdateBegin();
    ae.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH | AE_REQUEST_FRAME_FITS;
    ae.exposure = std::max(ExposureOf(time), 1u);
    ae.vFrameSize = 0;
    // Frames get longer for a second exposure that is on, but not to switch one on.
    SecondExposureChoose(ae, ae.sifrSkipRatio != 0 ? 0 : SensorConfig().maxFps);
    AdjustExposure(ae, false);
    ValueByHandEnd(ae.updateFlags);
}

void CImageCaptureAbrin::CmdGainSet(const char* name, eAERequest which, u16 gain) {
    PELLUM_MESSAGE(debugLevel_, "%s: %s =%d", NameGet(), name, gain);
    if (!ManualUpdateAllowed(name)) return;
    sAEMetaDataExt& ae = ManualUpdateBegin();
    ae.updateFlags = which;
    if (which == AE_REQUEST_ANALOG_GAIN) {
        ae.gainAnalog = ae.sifrAG = gain;
        ae.gainSensor = ae.sifrSensorDigitalGain = ae.gainDigi = ae.sifrDG = ic::unity;
        AdjustAEGains(ae);
    } else if (which == AE_REQUEST_SENSOR_GAIN) {
        ae.gainSensor = ae.sifrSensorDigitalGain = gain;
    } else {
        ae.gainDigi = ae.sifrDG = gain;
    }
    ValueByHandEnd(ae.updateFlags);
}

/// Mode 0 only ever raises the rate.
void CImageCaptureAbrin::CmdFrameRateSet(u16 rate, eCICManualFrameRateMode mode) {
    PELLUM_MESSAGE(debugLevel_, "%s: CmdFrameRateSet =%d", NameGet(), rate);
    if (!ManualUpdateAllowed("CmdFrameRateSet") || (mode == 0 && currentFrameRate >= rate)) return;
    frameRate = rate;
    start.hostFrameRate = start.rateByHand = 0;
    PELLUM_MESSAGE(debugLevel_, "%s: Frame rate updated to %d.%d", NameGet(), rate >> 8,
                   rate & 255);
    if (currSetting == nullptr) return WaitingExposureFit(); // the start takes it
    const sSensorModeConfig& sensor = SensorConfig();
    sAEMetaDataExt& ae = ManualUpdateBegin();
    ae.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH;
    ae.vFrameSize = static_cast<u32>(std::max(u64{sensor.frameLength} * sensor.maxFps / rate,
                                              ic::quotient(ae.exposure, sensor.lineLength)));
    SecondExposureChoose(ae, rate);
    AdjustExposure(ae, false);
    ValueByHandEnd(ae.updateFlags);
}

/// That of a projector is queued also at rest. What is set behind it counts.
void CImageCaptureAbrin::WaitingExposureFit() {
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    if (queue.UpdateQueueSize() == 0) return;
    const sSensorModeConfig& mode = SensorConfig();
    const u32 asked = ExposureOf(start.hostExposureTime);
    const u32 rate = start.hostFrameRate != 0 ? start.hostFrameRate : frameRate;
    const u64 lines = ic::quotient(u64{mode.frameLength} * mode.maxFps, rate);
    const auto length =
        static_cast<u32>(std::clamp<u64>(lines, FrameLengthFor(asked), LongestFrame()));
    const u32 clocks = AdjustExposure(asked, length);
    for (std::size_t i = 0; i < queue.UpdateQueueSize(); ++i) {
        sUpdateRow& row = queue[i];
        if (row.exposure) row.exposure->exposure = clocks;
        if (row.frameLength) row.frameLength->v = length;
        if (row.projector) row.projector->exposure = clocks;
        if (row.meta) row.meta->exposure.exposure = clocks, row.meta->frameLength.v = length;
    }
}

void CImageCaptureAbrin::CmdExposureGainSet(u32 time, u16 gA, u16 gDS, u16 gD, u32 rate, u32 tag) {
    constexpr u32 asCalibrated = 0xCA1B;
    if (ProjectorSpec projectorSpec = {};
        time == asCalibrated && HasProjector() && hStrobe->GetProjectorSpec(&projectorSpec) == 0)
        time = projectorSpec.pulseWidth[2];
    if (TakesExposures()) return ManualExposureEnque(time, gA, gDS, gD, rate, tag, nullptr);
    exposure.aeUpdateQueue.UpdateFlush(); // or what was set before would follow it
    exposure.lightIsHosts = false;
    // An infrared camera keeps its time, for which the projector shines.
    if (time != ic::none32 || !IsInfrared()) start.hostExposureTime = time;
    start.hostAnalogGain = gA;
    start.hostSensorDigitalGain = gDS;
    start.hostDigitalGain = gD;
    start.hostFrameRate = rate;
    start.rateByHand = 0; // without a rate, it doesn't take that of the one before
    PELLUM_MESSAGE(debugLevel_, "%s: %s setting delayed. Sensor not streaming", NameGet(),
                   "CmdExposureGainSet");
}

void CImageCaptureAbrin::ManualExposureEnque(u32 time, u16 gA, u16 gDS, u16 gD, u32 rate, u32 tag,
                                             const ProjectorMode* mode, u32 programme) {
    PELLUM_MESSAGE(debugLevel_, "%s: CmdExposureGainSet expT %d, agc 0x%x, ispG 0x%x, sDG 0x%x",
                   NameGet(), time, gA, gD, gDS);
    if (!ManualUpdateAllowed(mode ? "CmdExposureGainProjectorSet" : "CmdExposureGainSet") ||
        hSensor->CurrentConfigGet() == CImageSensor::noConfig)
        return;
    if (!TakesExposures()) { // as one without light, it is all that the next stream begins with
        exposure.aeUpdateQueue.UpdateFlush();
        start.hostFrameRate = rate;
        start.rateByHand = 0;
    }
    start.hostAnalogGain = ic::none16; // or one from before would begin the next stream
    sAEMetaDataExt& ae = ManualUpdateBegin();
    ae.updateFlags = AE_REQUEST_EXPOSURE | AE_REQUEST_FRAME_LENGTH | AE_REQUEST_ANALOG_GAIN;
    if (mode != nullptr) {
        ae.updateFlags |= AE_REQUEST_PROJECTOR;
        ae.irFrameRecords[0] = *mode;
        ae.programme = programme;
    }
    ae.exposure = std::max(ExposureOf(time), 1u);
    ae.gainAnalog = gA;
    ae.gainSensor = gDS;
    ae.gainDigi = gD;
    ae.gainLimit = 0;
    ae.manualExposureParam = tag;
    SecondExposureChoose(ae, rate);
    if (mode != nullptr) ae.sifrSkipRatio = 0;
    const sSensorModeConfig& sensor = SensorConfig();
    const u64 lines = ic::quotient(ic::quotient(u64{sensor.pixClk} * 256, rate), sensor.lineLength);
    ae.vFrameSize = static_cast<u32>(std::min<u64>(lines, ic::none32));
    if (rate == 0) ae.updateFlags |= AE_REQUEST_FRAME_FITS;
    AdjustExposure(ae, false);
    if (mode != nullptr) ae.irFrameRecords[0].mode = MicrosecondsOf(ae.exposure);
    AdjustAEGains(ae);
    ManualUpdateEnd(ae.updateFlags);
}

void CImageCaptureAbrin::HdrRatioSet(u16 ratio) {
    if (currSetting == nullptr) return;
    ManualUpdateBegin().hdrRatio = ratio;
    ManualUpdateEnd(AE_REQUEST_EXPOSURE | AE_REQUEST_ANALOG_GAIN | AE_REQUEST_ISP_GAIN |
                    AE_REQUEST_FRAME_LENGTH);
}
