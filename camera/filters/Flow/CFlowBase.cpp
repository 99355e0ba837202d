/*
 * Runs frames of several channels through the image signal processor. A frame that arrives on a
 * running channel becomes a pooled job in that channel's queue, and is prepared at once or when a
 * later signal finds room. The engine's callback only posts the end of a job to the channel's
 * pipe. When too many frames wait, the oldest is dropped to let newer ones through. Beside this, a
 * shared queue of sync records matches pictures and metadata for the depth filter, and must be
 * looked at again whenever a record is added or dropped.
 */
#include "camera/filters/Flow/CFlowBase.h"

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/bases/post.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/records/channels.h"
#include "pellum/objects/machine_rows.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

#include <memory>

using fsm::on, fsm::state;

// clang-format off
const sCFSMElem CFlowBase::mFSMDefinition[] = {
    sCFSMElem::Header("FlowFSM"),
    state<STATE_OFF>,
        on<EVENT_STARTED, STATE_IDLE>,
    state<STATE_IDLE>,
        on<EVENT_SETUP_FLOW, STATE_READY>,
        on<EVENT_STOPPED, STATE_OFF>,
    state<STATE_READY>,
        on<EVENT_START_FLOW, STATE_RUN>,
        on<EVENT_EXIT_FLOW, STATE_IDLE>,
        on<EVENT_STOPPED_FLOW, STATE_READY>,
    state<STATE_RUN>,
        on<EVENT_STOPPING_FLOW, STATE_STOPPING>,
        on<EVENT_STOPPED_FLOW, STATE_READY>,
    state<STATE_STOPPING>,
        on<EVENT_ISP_JOBDONE, STATE_READY>,
        on<EVENT_ISP_ERR, STATE_READY>,
    sCFSMElem::End(),
};
// clang-format on

// Every channel may fill its input queue, while a queue's worth of jobs is in flight.
CFlowBase::CFlowBase(const char* name, CObject* parent, int priority, std::size_t inChannels,
                     std::size_t outChannels, std::size_t inputPins, std::size_t outputPins,
                     std::size_t poolPins)
    : CMultiFilter(name, parent, priority, inChannels, outChannels, 1, 1, inputPins, outputPins,
                   poolPins),
      flowId_(msFlowCnt++), jobSignal_(CSemaphorePool::Instance()->ObjectAcquire()),
      channels_(inChannels, "mppChInfo"),
      mpPipelineInfoPool(static_cast<int>(flow::JobQueue::capacity * (inChannels + 1)), sizeof(Job),
                         alignof(Job)) {
    // The still flow always reports its drops.
    level_ = {debugLevel_, debugLevel_, debugLevel_, flowId_ == 0 ? debugLevel_ : 200};
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    PELLUM_CHECK_TEXT(ASSERT, "mpSignalSemas[i] != (SEMA)0", jobSignal_ != 0);
    for (std::uint32_t chId = 0; chId < inChannels; ++chId) {
        Channel* const pChInfo = &channels_[chId];
        char fsmName[nameSize];
        pChInfo->chId = chId;
        // All channels share one semaphore, so a signal does not tell which channel it concerns.
        // That is why SignalProcessor tries each channel that has jobs waiting.
        pChInfo->buffersSema = jobSignal_;
        pChInfo->ispConfigId.fill(INVALID_ISPCONFIG_ID);
        // Each channel starts in STATE_OFF, where the table accepts only EVENT_STARTED. It then
        // has to pass through idle and ready before Admit takes any frame.
        pChInfo->hFSM = CFSM::Instance()->Create(
            mFSMDefinition, NameAppend(fsmName, "FSMCh", static_cast<int>(chId)), this, STATE_OFF,
            8, 128, 10);
        PELLUM_CHECK(ASSERT, pChInfo->hFSM != 0);
    }
}

CFlowBase::~CFlowBase() {
    // Both queues of each channel must be empty by now: the jobs live in this object's pool and
    // would be lost with it.
    for (const Channel& channel : Channels()) {
        PELLUM_CHECK_TEXT(PRE, "!pChInfo->pplInfoQ->Size()", channel.pplInfoQ.empty());
        PELLUM_CHECK_TEXT(PRE, "!pChInfo->inputFrameBufQ->Size()", channel.inputFrameBufQ.empty());
        CFSM::Instance()->Delete(channel.hFSM);
    }
    // Flow ids are taken from this count, so they stay distinct as long as flows are destroyed in
    // the reverse order of their making.
    --msFlowCnt;
}

int CFlowBase::Cmd(sCIOObjectCmd* cmd, int timeout) {
    // The lock is held until the base class returns, so commands run one at a time. Waiting for
    // the lock is not counted against the timeout.
    const CScopedLock lock(mCmdMutex);
    return CMultiFilter::Cmd(cmd, timeout);
}

int CFlowBase::DbgLevelSet(int level) {
    // Sets all four levels alike, which also replaces the separate drop level that the constructor
    // gives to flows other than 0.
    level_ = {level, level, level, level};
    return CMultiFilter::DbgLevelSet(level);
}

// --- starting and stopping -----------------------------------------------------------------------

void CFlowBase::Started() {
    // Only a channel that is off has a transition for this event; others are left as they are.
    for (Channel& channel : Channels())
        if (StateOf(channel) == STATE_OFF) Post(channel, EVENT_STARTED);
    CMultiFilter::Started();
}

void CFlowBase::Stopped() {
    for (Channel& channel : Channels()) {
        // A channel has to be brought down first, because the table accepts EVENT_STOPPED in the
        // idle state alone.
        StopChannel(channel);
        if (StateOf(channel) == STATE_IDLE) Post(channel, EVENT_STOPPED);
    }
    CMultiFilter::Stopped();
}

void CFlowBase::ChannelStarted(std::size_t chId) {
    Channel& channel = channels_[chId];
    channel.frameDropped = channel.recentDrops = 0;
    // Thirty is a starting value. ReportDrops replaces it at frame 0 if there is metadata, with
    // the whole part of a frame rate held in 1/256ths: 0x1800 gives 24.
    channel.dropGrace = 30;
    channel.rests = false;
    CMultiFilter::ChannelStarted(chId);
}

// From here on the channel's pipes are emptied unread, also of the engine's completions.
void CFlowBase::ChannelStopped(std::size_t chId) {
    StopChannel(channels_[chId]);
    CMultiFilter::ChannelStopped(chId);
}

// --- admission -----------------------------------------------------------------------------------

void CFlowBase::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                std::size_t size, void* extra) {
    // The references are wrapped before any check, so the early returns below need no clean-up of
    // their own. Slots beyond count stay empty, and the sync path relies on that to test for a
    // missing buffer.
    std::array<HeldBuffer, PELLUMMSG_REF_MAX> held;
    for (std::size_t i = 0; i < count; ++i)
        held[i] = HeldBuffer(buffers[i]);
    PELLUM_CHECK(PRE, size == sizeof(sFrameExtraInfo));
    const auto frame = camera::load<sFrameExtraInfo>(extra);
    Channel& channel = channels_[InputPinChannel(pin)];
    PELLUM_MESSAGE(level_.buffers,
                   "flow=%d,ch=%d,frame=%d,qFullness=%ld,w=%d,h=%d,pass=%d,s=%d,mp=%d,ms=%d,msMbnr="
                   "%d,bWait=%d",
                   flowId_, channel.chId, frame.frameCount, channel.inputFrameBufQ.size(),
                   frame.width, frame.height, frame.passId, frame.stepId, channel.settings.mpMode,
                   channel.settings.msMode, frame.bMsMbnrEn, frame.bWait);
    // Admit uses passId as an index into outStrmSelect, so the range is checked before the frame
    // is handed on.
    PELLUM_CHECK_TEXT(PRE, "pFrameExtra->passId < MAX_PASSES", frame.passId < MAX_PASSES);

    // The pins of the channels follow one another, so the remainder gives the kind of pin. With 3
    // pins to a channel, pins 1 and 4 are of the same kind.
    if (pin % in_.pins == FLOWBASE_INPUT_FRAME) return Admit(channel, held, frame);
    PELLUM_CHECK_TEXT(ASSERT, "0", pin % in_.pins == FLOWBASE_INPUT_SYNC_BUF);
    PELLUM_CHECK_TEXT(ASSERT, "pBuffRef->buffers == 4", count == flow::SYNCED_BUF_TOT);
    if (StateOf(channel) != STATE_RUN) return;
    // The depth filter would skip it, and keep its partner's photograph.
    if (channel.chId <= TELE_CAM_CH && !held[flow::SYNCED_BUF_HOST_METADATA]) return;
    const auto* const meta = held[flow::SYNCED_BUF_METADATA].as<const sMetaData>();
    // Tag 0 stands for a picture without metadata.
    const std::uint32_t tag = meta != nullptr ? meta->syncTag.tag : 0;
    constexpr std::uint32_t margin = 100;
    // Without the timer a still whose partner never comes would be looked at only when another one
    // arrives. The margin of 100 ms makes sure that the longest wait is over when SignalProcessor
    // checks.
    partnerTimer_.Start(flow::SyncQueue::longest_wait_ms + margin);
    sync_.DiscardLateStills();
    if (!sync_.AddStill(channel.chId, frame, tag, {held[0], held[1], held[2], held[3]}))
        PELLUM_ERROR(debugLevel_, "flow=%d, still PDE can't catch up; drop frame=%d, ch=%d",
                     flowId_, frame.frameCount, channel.chId);
    // Runs even if the still was refused, because records dropped just above may have been holding
    // back others.
    CheckSyncBufferQ();
}

/// The sender only says that there are scaled streams; they say which scalers run.
std::uint32_t flow::Settings::Blocks(std::uint32_t selected) const {
    // Nothing changes if the main scaler is not asked for, or if this pass does not select its
    // stream.
    if ((dsEnabled & FLOW_DST_BES) == 0 || (selected & bit(FLOW_OUT_STRM_BESPROC)) == 0)
        return dsEnabled;
    // Two streams need both scalers. A single one is looked at more closely below, since it may be
    // on either.
    if (numOfOutputStreams >= 2) return dsEnabled | FLOW_DST_AUX;
    if (outStrmConfig[FLOW_OUT_STRM_BESPROC][0].scalerId != VFLOWFISKE_AUX_SCL) return dsEnabled;
    // The main scaler may have no stream, and yet make something for the vision blocks.
    const bool idle = (dsEnabled & FLOW_DST_VISPIPE0) == 0 && !DepthViaScaler();
    // The one stream is on the auxiliary scaler, so that is added, and the main one is removed if
    // nothing else uses it. FLOW_DST_BES alone becomes FLOW_DST_AUX; with FLOW_DST_VISPIPE0 set as
    // well, all three remain.
    return (dsEnabled & ~(idle ? std::uint32_t{FLOW_DST_BES} : 0)) | FLOW_DST_AUX;
}

void CFlowBase::Admit(Channel& channel, std::span<HeldBuffer> buffers,
                      const sFrameExtraInfo& frame) {
    // Commands come before messages, so a stop may have overtaken the frame.
    if (StateOf(channel) != STATE_RUN) {
        // The semaphore is signalled for a refused frame too, or whoever waits on it for this
        // frame would go on waiting.
        if (channel.frameSema != 0) pellum::port::signal(channel.frameSema);
        return;
    }
    PELLUM_CHECK_TEXT(PRE, "pChInfo->mpMode || (!pChInfo->mpMode && !pFrameExtra->passId)",
                      channel.settings.mpMode != MULTI_PASS_MODE_NONE || frame.passId == 0);
    void* const pPplInfo = mpPipelineInfoPool.Get();
    PELLUM_CHECK(ASSERT, pPplInfo);
    // The job is built in place in pool memory, so it must end in FreePplResource, which destroys
    // it and then returns the memory. A plain delete would be wrong.
    Job& job = *new (pPplInfo) Job{channel.settings, frame};
    // Worked out for each job from the streams of its own pass, so two passes of one frame may run
    // different scalers.
    job.dsEnabled = channel.settings.Blocks(channel.outStrmSelect[frame.passId]);
    std::ranges::move(buffers.first(FLOW_IN_TOT), job.buf.begin());
    ReportDrops(channel, job.Meta(), frame.frameCount);
    GetPplInfo(channel, job);
    if (channel.frameSema != 0) pellum::port::signal(channel.frameSema);
    PELLUM_FLOW(debugLevel_, " ispConfigId=%d", job.ispConfigId);
    // Counts frames, not jobs: only the last pass adds one. A frame of three passes puts three
    // jobs in the queue and raises the count by 1.
    channel.pendingFrmCount += job.isLastPass;
    channel.inputFrameBufQ.push(job);

    // Tried at once, since with an idle engine there may be no job whose end would signal that
    // this one can go.
    if (PrepareIspEngJob(channel) == Prepared::waiting) ++channel.oppMissed;
    // A queue that has reached its capacity gives up a frame now, so that the next push finds
    // room.
    if (channel.inputFrameBufQ.size() < flow::JobQueue::capacity) return;
    const std::size_t queued = channel.inputFrameBufQ.size() + channel.InFlight();
    const std::uint32_t dropped = DropFrame(channel);
    PELLUM_ERROR(debugLevel_,
                 "flow=%d, ch=%d inputFrameBufQ is full (%d,%ld), drop frame=%d (%d) %d %ld",
                 flowId_, channel.chId, channel.pendingFrmCount, queued, dropped,
                 channel.frameDropped, channel.jobPendingCnt, InFlight());
}

void CFlowBase::ReportDrops(Channel& channel, const sMetaData* meta, std::uint32_t frame) {
    if (frame == 0 && meta != nullptr) channel.dropGrace = meta->frameRate >> 8; // one second
    // Reports at most once every 256 frames, and only if something was dropped. The count is
    // cleared after a report, so further passes of the same frame do not repeat it.
    if (frame % 256 != 0 || channel.recentDrops == 0) return;
    PELLUM_ERROR(level_.drops, "flow=%d, ch=%d seq=%d: %d frames dropped over last 256 frames",
                 flowId_, channel.chId, channel.seqNum, channel.recentDrops);
    channel.recentDrops = 0;
}

// Sums over all channels, because a channel with nothing in flight may still be waiting for the
// engine to finish another channel's work.
std::size_t CFlowBase::InFlight() const {
    std::size_t jobs = 0;
    for (const Channel& channel : Channels())
        jobs += channel.InFlight();
    return jobs;
}

/// Drops the oldest frame if too many wait.
bool CFlowBase::IsReadyToPrepare(Channel& channel) {
    // Counts this channel's waiting jobs and those already in the engine. It is taken before any
    // drop, so the message below shows the number that led to it.
    const std::size_t queued = channel.inputFrameBufQ.size() + channel.InFlight();
    PELLUM_FLOW(debugLevel_, " ch=%d,seq=%d,pendingFrmCount=%d,%ld", channel.chId, channel.seqNum,
                channel.pendingFrmCount, queued);
    if (StateOf(channel) != STATE_RUN) {
        PELLUM_MESSAGE(debugLevel_, "chId=%d is not in run state (%d)", channel.chId,
                       StateOf(channel));
        return false;
    }
    if (channel.inputFrameBufQ.empty()) {
        PELLUM_MESSAGE(debugLevel_, "No input buf yet!");
        return false;
    }
    // No last pass is pending, so there is no complete frame to give up for a newer one. Only a
    // free DMA manager decides here.
    if (channel.pendingFrmCount == 0) {
        if (channel.FreeDmaManagers() == 0) PELLUM_MESSAGE(debugLevel_, "No DMAMgr available yet!");
        return channel.FreeDmaManagers() != 0;
    }
    // With a long queue and no job of any channel in flight, no completion will come to move
    // things on, so a frame must go.
    const bool stuck = queued >= Channel::maxQueuedFrames && InFlight() == 0;
    // Being late costs a frame only if the one at the head is not the host's. The stuck case has
    // no such exception.
    const bool late = channel.pendingFrmCount > channel.maxPendingFrames &&
                      !channel.inputFrameBufQ.front().IsHosts();
    if (late || stuck) {
        const std::uint32_t dropped = DropFrame(channel);
        PELLUM_MESSAGE(level_.drops,
                       "flow=%d, ch=%d queued too many frames (%d,%ld), drop frame=%d (%d) %d",
                       flowId_, channel.chId, channel.pendingFrmCount, queued, dropped,
                       channel.frameDropped, channel.jobPendingCnt);
    }
    return true;
}

bool CFlowBase::ShouldOutputPreivewStrm(std::size_t channel, std::uint32_t frame,
                                        float rate) const {
    constexpr std::uint16_t preview_slot = 17;
    CPipelineDecimationService* const service = CPipelineDecimationService::instance;
    // Without a decimation service each preview frame is put out.
    const bool ok2run =
        service == nullptr || service->IsSlotReadyToRun(preview_slot, frame, rate, channel);
    PELLUM_MESSAGE(debugLevel_, "ok2run=%d", ok2run);
    return ok2run;
}

// --- the end of a job ----------------------------------------------------------------------------

int CFlowBase::IspEngineCallback(void* flow, unsigned int, eQispInterruptSource, unsigned int,
                                 unsigned int ispJobId) {
    auto& self = *static_cast<CFlowBase*>(flow);
    // The job id carries both flow and channel. For another flow's job this returns 1 and touches
    // nothing.
    if (flow::flow_of(ispJobId) != self.flowId_) return 1;
    self.SendIspEngJobDoneAck(ispJobId);
    return 0;
}

void CFlowBase::SendIspEngJobDoneAck(std::uint32_t ispJobId) {
    const std::uint32_t chId = flow::channel_of(ispJobId);
    PELLUM_FLOW(debugLevel_, " chId=%d, ispJobId=%#x", chId, ispJobId);
    const sCIOObjectCmd cmd = flow_command::IspEngJobDone.build(*this, HeadFor(chId), ispJobId);
    CPipe* const pipe = inputPipe_[in_.index(chId, 0, FLOWBASE_INPUT_JOB_DONE)];
    // A channel without this pipe has nobody to tell, so the completion is let go. A full pipe is
    // treated as fatal instead, because a lost completion would leave its job counted as in
    // flight.
    if (pipe == nullptr || pipe->Post(&cmd.message, 0) == 0) return;
    PELLUM_ERROR(debugLevel_, "IspEngine Job Ack queue is overflowed for ch=%d", chId);
    PELLUM_CHECK_TEXT(ASSERT, "rc == FLOW_RC_OK", false);
}

// The channel that was served last comes last.
int CFlowBase::SignalProcessor(SEMA signal) {
    if (signal == partnerTimer_.Signal()) {
        sync_.DiscardLateStills();
        return 0;
    }
    if (signal != jobSignal_) {
        PELLUM_ERROR(debugLevel_, "unsupported signal=%d\n", static_cast<int>(signal));
        PELLUM_CHECK(ASSERT, 0);
    }
    // Serving this channel after the others keeps a busy one from taking each freed place for
    // itself. With channels 0, 1 and 2 and channel 1 last, the order is 0, 2, 1.
    Channel& last = channels_[mLastDoneChId];
    for (Channel& channel : Channels())
        if (&channel != &last && !channel.inputFrameBufQ.empty()) PrepareIspEngJob(channel);
    if (!last.inputFrameBufQ.empty()) PrepareIspEngJob(last);
    return 0;
}

void CFlowBase::FreePplResource(Channel& channel, Job& job) {
    PELLUM_FLOW(level_.buffers, " ch=%d,seq=%d,p=%d,s=%d,configId=%d", channel.chId, job.seqNum,
                job.frame.passId, job.frame.stepId, job.ispConfigId);
    // Read before the job is destroyed, as it is needed after the memory has gone back to the
    // pool. Zero means that the job has no sync record.
    const std::uint32_t syncRecord = job.syncRecord;
    std::destroy_at(&job);
    mpPipelineInfoPool.Return(&job);
    if (syncRecord == 0) return;
    // The depth filter will get nothing for this job. Its record is marked as dropped and the
    // queue looked at again, so that records behind it can move.
    sync_.Drop(syncRecord);
    CheckSyncBufferQ();
}

// --- pairs for the depth filter ------------------------------------------------------------------

void CFlowBase::CheckSyncBufferQ() {
    // Takes records until the queue has none ready. Dropped ones come out as well, since they hold
    // a place in the order, but they are only logged. In the messages orderId is 0 for the first
    // of a pair and 1 for the second.
    while (const std::optional record = sync_.Next()) {
        if (record->state == flow::sFlowSyncBuffer::DROPPED) {
            PELLUM_MESSAGE(level_.buffers, "drop sync bufs: frame=%d, ch=%ld, orderId=%d",
                           record->frame.frameCount, record->channel, !record->isFirst);
            continue;
        }
        const auto& [pde, meta, hostMeta, picture] = record->buffers;
        // A record is posted once and not put back if that fails. The failure is logged, and the
        // loop goes on with the next record.
        const bool sent = camera::post_buffers(
            OutputOf(record->channel, FLOWBASE_OUTPUT_SYNC_BUF), deliveredMessages_,
            {pde.get(), meta.get(), hostMeta.get(), picture.get()}, record->frame);
        const sMetaData* const data = meta.as<const sMetaData>();
        const std::uint32_t frame = record->frame.frameCount;
        const std::uint32_t tag = data != nullptr ? data->syncTag.tag : 0;
        const bool still = record->state == flow::sFlowSyncBuffer::STILL;
        if (still && sent)
            PELLUM_FLOW(debugLevel_, " flow=%d, Sent still PDE bufs orderId=%d: frame=%d, ch=%ld",
                        flowId_, !record->isFirst, frame, record->channel);
        else if (still)
            PELLUM_ERROR(debugLevel_, "flow=%d, still PDE can't catch up; drop frame=%d, ch=%ld",
                         flowId_, frame, record->channel);
        else if (sent)
            PELLUM_FLOW(debugLevel_, " flow=%d, Sent PDE bufs: frame=%d,%d ch=%ld", flowId_, frame,
                        tag, record->channel);
        else
            PELLUM_ERROR(debugLevel_, "flow=%d, PDE can't catch up; drop frame=%d,%d ch=%ld",
                         flowId_, frame, tag, record->channel);
    }
}

void CFlowBase::StopOutputSync(std::size_t chId) {
    PELLUM_FLOW(level_.commands, "StopOutputSync");
    // While other channels run, only this one's records go, and the queue is looked at again
    // because others may have waited behind them. Once none runs, pairing is switched off and the
    // whole queue emptied, with nothing sent.
    if (running_ != 0) {
        sync_.Purge(chId);
        return CheckSyncBufferQ();
    }
    sync_.enabled = false;
    sync_.Clear();
}
