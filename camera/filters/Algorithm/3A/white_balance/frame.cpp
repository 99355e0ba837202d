// A channel's frame, from its messages to a result. The machine decides which of the steps it gets.

#include "camera/common/services/CClassifierService.h"
#include "camera/common/trace.h"
#include "camera/filters/Algorithm/3A/common/flash_phase.h"
#include "camera/filters/Algorithm/3A/common/frame_statistics.h"
#include "camera/filters/Algorithm/3A/white_balance/AWBChannel.h"
#include "camera/records/capture/messages.h"
#include "camera/records/host/sections.h"

namespace {

/// Exposure has its turn first: the measurement phase follows the flash's own.
eAWBEvents awb_event_of(const sMetaData& meta) {
    // The events stand in the order of the phases: off, first pre-flash, its settling, second
    // pre-flash, its settling, main flash. Exchanging two would send the state machine into the
    // wrong stage.
    return camera::flash_event(camera::flash_phase(meta.flash.measurementPhase),
                               {EV_AWB_FLASHOFF, EV_AWB_PREFLASH1, EV_AWB_SUSPEND1,
                                EV_AWB_PREFLASH2, EV_AWB_SUSPEND2, EV_AWB_MAINFLASH});
}

} // namespace

// Asks the exposure phase, not the measurement phase: the LED may already burn in frames that
// white balance still counts as being without flash.
bool AWBChannel::Frame::IsLitByPreflash() const {
    const camera::FlashPhase phase = camera::flash_phase(meta.flash.exposurePhase);
    return phase == camera::FlashPhase::preflash1 || phase == camera::FlashPhase::preflash2;
}

// Collects one message per input and runs a frame once every counted input has one. A later
// message at the same input replaces the earlier: with A and then B at the first input and C at
// the second, B and C make the frame and A is given up.
void AWBChannel::Receive(eCAWBInput input, std::span<CBuffer*> ref) {
    // ref[0], the statistics, may be null, but the metadata may not.
    PELLUM_CHECK_TEXT(PRE, "ref[1] != 0", ref.size() > 1 && ref[1] != nullptr);
    Message& message = m_stReceivedMsg[input].emplace();
    message.statistics = HeldBuffer(ref[0]);
    message.metadata = HeldBuffer(ref[1]);
    // Every further buffer is wrapped, so that its reference ends with the pass through the loop;
    // only the third, the host's block, is kept.
    for (std::size_t i = 2; i < ref.size(); ++i)
        if (HeldBuffer held(ref[i]); i == 2) message.hostBlock = std::move(held);

    const auto received =
        std::ranges::count_if(m_stReceivedMsg, &std::optional<Message>::has_value);
    if (static_cast<std::size_t>(received) != totalStatInputCount) return;
    // This is the metadata of the input that completed the set, which needn't be the first
    // input's.
    const auto* const pMetaData = message.metadata.as<sMetaData>();
    PELLUM_CHECK(ASSERT, pMetaData != 0);
    // Without a pipe at the first output nobody would take a result, so the messages are dropped
    // without a run.
    if (owner.outputPipe_[owner.out_.index(ch, 0, CAWB_OUTPUT_0)] != nullptr) RunFrame(*pMetaData);
    // Gives the input buffers back, and only after RunFrame, which reads them through plain
    // references.
    m_stReceivedMsg = {};
}

// Comes back empty when the pool has no buffer left; the caller then passes the frame over.
HeldBuffer AWBChannel::RequestOutputBuffer() const {
    HeldBuffer output = HeldBuffer::From(owner.buffPool_[owner.pools_.index(ch, 0, CAWB_POOL_0)]);
    if (!output) {
        PELLUM_MESSAGE(owner.DbgLevelGet(), "%s: Output buffer unavailalbe.", owner.NameGet());
        return output;
    }
    auto* const pSetting = output.as<sAWBMetaData>();
    PELLUM_CHECK_TEXT(ASSERT, "pcawbRec->pSetting != 0", pSetting != nullptr);
    // A pooled buffer may still hold an earlier frame's record, so the whole record is zeroed
    // before anything is filled in.
    output->PayloadSet(sizeof(*pSetting));
    *pSetting = {};
    return output;
}

// Takes in what concerns any camera first, then, for a master alone, builds the frame and hands it
// to the state machine. The output buffer is requested before all else, so a frame that finds the
// pool empty leaves the core as it was. On every early return the buffer goes back by itself.
void AWBChannel::RunFrame(const sMetaData& latest) {
    const HeldBuffer output = RequestOutputBuffer();
    if (!output) return;
    // In the other states, those of a flash among them, the core keeps the faces and the scene it
    // was last told.
    if (State() == STATE_AWB_IDLE || State() == STATE_AWB_NORMAL) {
        ProcessFDInput(latest);
        ProcessSceneClassifierInput(latest);
    }
    // Must stay ahead of the return for slaves: a camera that follows another takes over its gains
    // here, and a later lock holds them.
    if (latest.awb.carriedWB.isMatchedSlave) {
        const std::uint16_t* const gain = latest.awb.wbGains;
        // The record has four gains, with green at 1 and 2; the core takes three, so index 2 is
        // left out.
        core.UpdateMatchedWBGain(gain[0], gain[1], gain[3]);
    }
    if (!latest.masterCam) return;

    // Statistics and metadata come from the first input, even where another input's message
    // completed the set and supplies `latest`.
    const std::optional<Message>& own = m_stReceivedMsg[CAWB_INPUT_0];
    PELLUM_CHECK_TEXT(ASSERT, "pcawbDesc->m_stReceivedMsg[CAWB_INPUT_0].ref[1] != 0",
                      own && own->metadata.as<sMetaData>() != nullptr);
    const HostBlock block(own->hostBlock.get());
    const std::optional<aaa::StatsView> statistics = Statistics(*own);
    if (!statistics) return;

    sAWBMetaData& result = *output.as<sAWBMetaData>();
    // The number and the tag are those of the completing message, as are the event and the flag
    // for a statistics slave below.
    result.frameCount = latest.frameCount;
    result.syncTag = latest.syncTag.tag;
    result.bStatsSlave = !latest.masterCamPreview && latest.syncTag.msEnabled;
    Frame running = {.meta = *own->metadata.as<sMetaData>(),
                     .statistics = *statistics,
                     .output = output,
                     .result = result,
                     .block = block,
                     .host = block.section<sCIspMetaDataSharedAWB>()};
    // Points to a local variable, so the steps that Post calls may use it but none may keep it.
    // Post has to be done with the event when it returns.
    frame = &running;
    Post(awb_event_of(latest));
    frame = nullptr;
}

/// None: the frame is refused.
std::optional<aaa::StatsView> AWBChannel::Statistics(const Message& message) const {
    const sMetaData& meta = *message.metadata.as<sMetaData>();
    const HostBlock block(message.hostBlock.get());
    CBuffer* const buffer = message.statistics.get();
    if (camera::is_reprocessed(meta) && camera::has_host_statistics(meta, buffer, block) &&
        totalStatInputCount != 1) {
        PELLUM_ERROR(owner.DbgLevelGet(), "%s[%zu]: the host's statistics need a single input",
                     owner.NameGet(), ch);
        return {};
    }
    // Has to precede the reading of the statistics below. There may be no buffer at all, hence the
    // test.
    if (buffer != nullptr) buffer->Invalidate();
    return camera::statistics_of(meta, buffer, block);
}

// Turns the detected faces into rectangles in the coordinates of the statistics. The lambda judges
// one window at a time and answers nothing for those to be left out.
void AWBChannel::ProcessFDInput(const sMetaData& meta) {
    constexpr float smallestFace = 50000; // pixels; a smaller one hardly fills a tile
    const int level = owner.DbgLevelGet();
    float largest = 0;
    const auto place = [&](const sROIWindow& entry) -> std::optional<sCIspFDRect> {
        const sFloatRect& it = entry.rect;
        const std::uint32_t width = faces.descr.frameWidth, height = faces.descr.frameHeight;
        // The rectangle is given in fractions of the frame. On a 2000 by 1000 frame, 0.125 by
        // 0.1875 makes 250 * 187.5 = 46875 pixels, too few, while 0.125 by 0.25 makes 62500 and
        // passes.
        const float pixels = it.width * float(width) * (it.height * float(height));
        // Written as a negated comparison so that a NaN in the rectangle is refused as well.
        if (entry.producerFlags[0] == 0 || !(pixels > smallestFace)) return {};
        const sCIspFDRect rect = FrameFaces::InStatistics(meta, it);
        // Serves the trace below only; it doesn't choose the face.
        largest = std::max(largest, it.width * it.height);
        PELLUM_MESSAGE(level,
                       "fn=%d ch=%d otf=%d dpmNode=%.3f %.3f %.3f %.3f fdFaces=%d %d %d %d "
                       "faceArea=%.3f %.3f",
                       meta.frameCount, meta.channel, meta.onTheFlyStats, it.x, it.y, it.width,
                       it.height, rect.x, rect.y, rect.width, rect.height, it.width * it.height,
                       largest);
        PELLUM_MESSAGE(level, "fn=%d ch=%d otf=%d rectSize=%d %d faceSize=%.0f", meta.frameCount,
                       meta.channel, meta.onTheFlyStats, width, height, pixels);
        return rect;
    };
    const bool known = faces.Take(meta, PROC_WINDOW_SIZE_SENSOR, place);
    // Done even if Take found nothing to go by, so that the core doesn't go on using faces from
    // before. The return that follows skips only the trace.
    core.SetFaceData(faces.descr, faces.faces);
    if (!known) return;
    PELLUM_MESSAGE(level, "fn=%d ch=%d dpm.faces=%d dpm.maxId=%d faces=%d maxId=%d",
                   meta.frameCount, meta.channel, faces.Found().numWindows,
                   faces.Found().primaryWindow, faces.descr.faceCount, faces.descr.focusFaceIndex);
}

void AWBChannel::ProcessSceneClassifierInput(const sMetaData& meta) {
    // The confidence must reach a full 1; 0.999 is not snow.
    constexpr float snowThreshold = 1;
    CClassifierService* const classifier = CClassifierService::instance;
    sSceneDebugParam scene = {meta.frameCount};
    bool news = false;
    // Without a classifier, without an answer or without news, the core's hint stays as it is.
    if (classifier == nullptr ||
        !classifier->GetSceneClassConfidenceforAWB(meta.channel, &scene.lowerThreshold,
                                                   &scene.upperThreshold, &scene.confidence,
                                                   &scene.secondConfidence, &news) ||
        !news)
        return;
    core.SetSceneClassificationHint(scene.confidence >= snowThreshold, scene);
    // The third value, a quarter of the way from the lower to the upper threshold, is printed for
    // comparison and decides nothing: 0.4 and 0.8 give 0.5.
    PELLUM_MESSAGE(owner.DbgLevelGet(), "snow=%f newTh=%f oldTh=%f min=%f max=%f", scene.confidence,
                   snowThreshold, 0.25f * scene.upperThreshold + 0.75f * scene.lowerThreshold,
                   scene.lowerThreshold, scene.upperThreshold);
}

/// The second input's record has no effect on this chip's core.
void AWBChannel::SetStats(bool flashOn) {
    const sAEMetaData& ae = frame->meta.ae;
    core.SetStats(frame->statistics);
    core.SetFlashStateForHistAWB(flashOn, ae.flashOffLux, ae.flashOffLuxLow, ae.flashOffLuxHigh);
}

/// The core paces itself by the frames that it gets, which may be every second or fourth.
std::uint16_t AWBChannel::RateOfFramesSeen() {
    // At 60 frames per second, frame 102 after frame 100 gives 60 / 2 = 30. A number that hasn't
    // risen, as after a new start, gives the full rate. The exchange stores the number in both
    // cases, so one step back affects a single frame.
    const sMetaData& meta = frame->meta;
    const std::uint32_t last = std::exchange(lastFrameNumber, meta.frameCount);
    if (meta.frameCount <= last) return meta.frameRate;
    return static_cast<std::uint16_t>(meta.frameRate / (meta.frameCount - last));
}

// One run of the core for the frame in hand: inputs first, then the decision whether the core may
// rest, then the result. `master` is set at the start because the matching of slaves inside
// GetResult reads it.
void AWBChannel::Process() {
    const sMetaData& meta = frame->meta;
    sAWBMetaData& result = frame->result;
    // Such an LED has one brightness only, so its pre-flash shows what the still will.
    const bool plainLED = meta.flash.ledType == FLASH_LED_TYPE_GPIO;
    master = meta.masterCam != 0;
    core.SetMasterChannelFlag(meta.masterCam);
    // The flag is true only for a plain LED whose pre-flash lights this very frame.
    SetStats(plainLED && frame->IsLitByPreflash());
    // Called also for frames that are then skipped, so that a time of rest doesn't later look like
    // a gap between frames.
    core.SetFrameRateForHistAWB(RateOfFramesSeen());

    TracePoint(KTRACE_EVENT_B_AWB);
    // A flash, a hold, a change of master and the frame after any of them always bring news.
    const bool news =
        awb_event_of(meta) != EV_AWB_FLASHOFF || updateSuspended || meta.proc.masterSwitched;
    // What the host has tapped is approached in steps, each of which counts as stable. Colours that
    // it sets by hand may change with any frame.
    const eAWBScheme scheme = core.GetScheme();
    // The exchange stands first in the chain, so it runs for each frame and remembers the news
    // even when a later condition already forbids the rest.
    const bool rests = !std::exchange(lastHadNews, news) && !news &&
                       scheme != AWB_SCHEME_TAP_TO_WB && scheme != AWB_SCHEME_MANUAL_WB;
    // Resting needs the host's permission, a stable core, stable exposure and two frames in a row
    // without news.
    const bool skipped = suspendUponAEStable && core.GetStability() && meta.ae.isStable && rests;
    if (!skipped) core.Process(meta);
    // Follows core.Process and happens only while the runs left still equal the first stage's full
    // count.
    if (plainLED && preflashRunsLeft == preflashRunCount[0]) ProjectFlashWP();
    PELLUM_MESSAGE(owner.syncLogLevel, "AWB SYNC: ch=%d fn=%d master=%d masterP=%d", int(ch),
                   meta.frameCount, meta.masterCam, meta.masterCamPreview);

    // A frame that the host has sent back keeps its own section while white balance is held.
    const bool reprocessed = meta.format.path == STREAMING_MODE_REPROCESS;
    GetResult(reprocessed && updateSuspended ? nullptr : frame->host, "CAWBVemra");
    // Comes after GetResult, which fills the result that this call goes on to work with.
    if (reprocessed && !updateSuspended) core.GetHostMetaData4Reprocess(result, frame->block);
    result.bReprocess = reprocessed;
    result.suspended = updateSuspended;
    // Has to come last. The matching inside GetResult gives up on version 0, so clearing it
    // earlier would leave the slaves without colours whenever the master rests.
    if (skipped) result.version = 0;
    TracePoint(KTRACE_EVENT_E_AWB);
}

void AWBChannel::ProjectFlashWP() {
    const sFlashMetaData& flash = frame->meta.flash;
    core.ProjectFlashWP(flash.intensity, flash.warmFraction, flash.ledType, flash.ledCalib);
}

// The core's result must be written first, since the matching then reads its version and its
// gains. `host` may be null, in which case the host's section is left alone.
void AWBChannel::GetResult(sCIspMetaDataSharedAWB* host, const char* caller) {
    core.GetMetaData(frame->result, host);
    PELLUM_MESSAGE(owner.syncLogLevel,
                   "AWB SYNC: ch=%d request=%d %s calling ProcessMatchingSlaveCameraAWBParam",
                   int(ch), frame->result.version, caller);
    ProcessMatchingSlaveCameraAWBParam(host);
}

// Lets a master work out the colours for the cameras that go with it. Nothing happens for a slave,
// for a result of version 0, or for a camera that has neither a session nor a place in the
// synchronisation mask.
void AWBChannel::ProcessMatchingSlaveCameraAWBParam(sCIspMetaDataSharedAWB* host) {
    const int level = owner.syncLogLevel;
    const std::uint32_t inStep = aaa::firmware_services().sync_mask();
    // Bit ch of the mask tells whether this channel runs in step: 0b11 means channels 0 and 1.
    const bool synchronised = (inStep >> ch & 1) != 0;
    PELLUM_MESSAGE(level, "AWB SYNC: ch=%d syncID=%d MSSyncGet=%d", int(ch), session, synchronised);
    PELLUM_MESSAGE(level, "AWB SYNC: pAWBMetaData=%p", static_cast<void*>(&frame->result));
    PELLUM_MESSAGE(level, "AWB SYNC: pHostMetaData=%p", static_cast<void*>(host));
    if (!master || frame->result.version == 0 || (session == noSession && !synchronised)) return;

    // The section lies in the host's memory and may bring an old count along, so the list is
    // emptied before slaves are added.
    if (host != nullptr) host->slaveCount = 0;
    for (std::size_t other = 0; other < owner.channelCount_; ++other) {
        // Written for every channel, matched or not; a channel number alone doesn't make an entry
        // valid.
        frame->result.slaves[other].channel = other;
        AWBChannel* const slave = owner.RecordOf(other);
        // A channel without a record in this use case, and the master itself, are passed over.
        if (slave == nullptr || slave == this) continue;
        // One of a pair in step may still have the number that it shared with another camera.
        const bool formerNumber = synchronised && (inStep >> other & 1) != 0 &&
                                  (session == noSession || slave->session == noSession);
        // Either the numbers agree, or both cameras are in step and at least one has no number.
        // Two different real numbers never match, even in step.
        if (slave->session == session || formerNumber) MatchSlave(*slave, host);
    }
}

// Uses the master's core with the slave's sensor configuration, because each sensor sees the same
// light differently. The outcome goes into the slave's entry of the master's record.
void AWBChannel::MatchSlave(AWBChannel& slave, sCIspMetaDataSharedAWB* host) {
    sAWBMetaData& own = frame->result;
    core.ProcessMatchSlaveAWB(static_cast<std::uint8_t>(slave.ch), slave.sensorConfig,
                              own.slaves[slave.ch], host);

    const int level = owner.syncLogLevel;
    const sSlaveCameraColors& other = own.slaves[slave.ch].colors;
    PELLUM_MESSAGE(level, "AWB SYNC: masterCh=%d slaveCh=%d", int(ch), int(slave.ch));
    // The master's gains have four places, so blue is at 3; the slave's have three, with blue at
    // 2.
    PELLUM_MESSAGE(level, "AWB SYNC: WBGain=%5d %5d s_WBGain=%5d %5d s_comboWBGain=%5d %5d",
                   own.wbGains[0], own.wbGains[3], other.awbGain[0], other.awbGain[2],
                   other.combo[0], other.combo[2]);
    PELLUM_MESSAGE(level, "AWB SYNC: CCM=%5d %5d %5d s_CCM=%5d %5d %5d \n", own.ccm[0], own.ccm[4],
                   own.ccm[8], other.ccm[0], other.ccm[4], other.ccm[8]);
    // The count lies in the host's memory.
    if (host == nullptr) return;
    // A count of 0 wraps to the largest unsigned value, so the one comparison below refuses both
    // an empty list and a count beyond the array. The local copy keeps the value that was checked
    // the same as the one used as an index.
    const unsigned last = host->slaveCount - 1u;
    if (last < std::size(host->slaveChannelId))
        PELLUM_MESSAGE(level, "AWB SYNC: masterCh=%d hostMeta.slaveChannelId[%d]=%d", int(ch), last,
                       host->slaveChannelId[last]);
}

void AWBChannel::HoldSet(std::uint32_t hold) {
    // Marks the host's section only; the result's own flag is set in Process.
    if (frame->host != nullptr) frame->host->locked = hold;
}

void AWBChannel::Output(eCAWBOutput output, const HeldBuffer& result) {
    // The message belongs to the filter and is used for every delivery, so it is cleared first.
    // That also leaves the second and third references null.
    pellumMsg& message = owner.outMsg_ = {};
    // The number goes up for each attempt, including one that the pipe then refuses.
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, owner.deliveredMessages_++,
                                     PELLUMMSG_REF_SIZE);
    message.references.count = 3;
    message.references.buffers[0] = result.get();
    if (owner.OutputData(ch, output) != 0) // whoever is so late gets the next frame's
        PELLUM_ERROR(owner.DbgLevelGet(), "%s: output %u can't keep up", owner.NameGet(), output);
}
