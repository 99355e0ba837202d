// From a frame's admission to the start of its job.

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/IspEngine/common/CIspEngineServer.h"
#include "camera/filters/Flow/CVideoFlowFiske.h"
#include "camera/filters/Flow/JobDma.h"

namespace {

constexpr std::size_t max_pending_parts = 3;  ///< of a channel
constexpr std::size_t max_jobs_in_flight = 4; ///< of the flow
constexpr std::size_t managers_for_a_job = 2;

const char* output_name(flow::Buffer output) {
    switch (output) {
    case flow::OUT_STREAM0:
        return "YUV output buf";
    case flow::OUT_STREAM1:
        return "YUV output buf for 2nd strm";
    case flow::OUT_CLRPROC:
        return "ClrProc output buf";
    case flow::OUT_BAYERPROC:
        return "BayerProc output buf";
    case flow::OUT_PRE_SCALE0:
    case flow::OUT_PRE_SCALE1:
        return "RSCLProc output buf";
    default:
        return "a buffer that fits";
    }
}

/// The camera rests, and this would be the first that the host sees when it wakes.
bool is_outdated_preview(const flow::Channel& channel, const flow::Job& job) {
    return channel.rests && !job.IsStill() && !job.IsHosts() && !job.IsReprocessed();
}

} // namespace

// --- admission -----------------------------------------------------------------------------------

void CVideoFlowFiske::GetPplInfo(Channel& channel, Job& job) {
    const std::uint8_t pass = job.frame.passId, step = job.frame.stepId;
    job.seqNum = channel.seqNum;
    job.ispJobId = flow::job_id(flowId_, channel.chId, job.seqNum, pass, step);
    job.ispConfigId = channel.ispConfigId[pass];
    job.outStrmSelect = channel.outStrmSelect[pass];
    const int passesLeft = channel.totalPasses[job.mpMode] - pass;
    const bool isLastStep = step + 1 == channel.totalSteps[job.msMode];
    job.isLastPass = isLastStep && passesLeft == 1;
    job.isNextToLastPass = isLastStep && passesLeft == 2;
    channel.seqNum += job.isLastPass;

    // Only raw frames are split between the raw scalers.
    job.input.bJoint = job.input.bJoint && job.dataSource <= DATA_SOURCE_VELMO_XFDJoint_DMA;
    if (job.input.bJoint) job.dataSource = DATA_SOURCE_VELMO_XFDJoint_DMA;
    PassOnReferences(channel, job);
    flow::select_paths(job);

    if (job.frame.syncCount < 2 || !sync_.enabled || !job.isLastPass) return;
    sFrameExtraInfo depth = job.frame;
    depth.width = job.vision.pde.width;
    depth.height = job.vision.pde.height;
    const sMetaData* const meta = job.Meta();
    job.syncRecord = sync_.Open(channel.chId, depth, meta != nullptr ? meta->syncTag.tag : 0);
    if (job.syncRecord == 0) {
        PELLUM_ERROR(debugLevel_, "sync buffer is full already");
        return;
    }
    PELLUM_FLOW(level_.buffers, " flow=%d, frame=%d, ch=%d, syncOrder=%d", flowId_,
                depth.frameCount, channel.chId, sync_.Order());
}

/// What the temporal filter writes for this frame is the next one's reference. A job that doesn't
/// go through it leaves the last one's. Without a reference the filter is bypassed: the frame's
/// registers may have been written before it was switched off.
void CVideoFlowFiske::PassOnReferences(Channel& channel, Job& job) {
    flow::Settings& next = channel.settings;
    HeldBuffer &in = next.buf[flow::CTF_REF_IN], &out = next.buf[flow::CTF_REF_OUT];
    const bool filters = (job.ctf.enableLuTF || job.ctf.enableChTF) && job.Runs(FLOW_DST_NOI);
    CBufferPool* const pool = PoolsOf(channel)[VFLOWFISKE_BUFFER_POOL_CTF];
    for (HeldBuffer* const reference : {&in, &out})
        if (filters && !*reference) *reference = flow::take_buffer(pool);

    const bool runs = filters && in && out;
    job.bCTFRestart = job.bCTFRestart || !runs;
    job.buf[flow::CTF_REF_IN] = runs ? in : HeldBuffer();
    job.buf[flow::CTF_REF_OUT] = runs ? out : HeldBuffer();
    if (!runs) {
        job.ctf.enableLuTF = job.ctf.enableChTF = false;
        return;
    }
    next.bCTFRestart = false;
    std::swap(in, out);
}

// --- preparation ---------------------------------------------------------------------------------

CFlowBase::Prepared CVideoFlowFiske::PrepareIspEngJob(Channel& channel) {
    PELLUM_FLOW(
        level_.buffers, " [%d] ch=%d,seq=%d,pendingJobs=%d(%ld),outStrms=%d, outSel=(%#x,%#x)",
        flowId_, channel.chId, channel.seqNum, channel.jobPendingCnt, InFlight(),
        channel.settings.numOfOutputStreams, channel.outStrmSelect[0], channel.outStrmSelect[1]);
    if (!IsReadyToPrepare(channel)) {
        PELLUM_FLOW(debugLevel_, " Not ready to prepare!");
        return Prepared::all;
    }
    // A job that ends a kept one makes room, so it needs none.
    const auto has_room = [&](const Job& job) {
        return InFlight() < max_jobs_in_flight || (job.NeedsPartner() && channel.pplInfoQ.empty());
    };
    while (!channel.inputFrameBufQ.empty() && channel.jobPendingCnt < max_pending_parts &&
           has_room(channel.inputFrameBufQ.front()) &&
           channel.FreeDmaManagers() >= managers_for_a_job)
        if (const Prepared result = PrepareOldest(channel); result != Prepared::all) return result;
    PELLUM_MESSAGE(level_.buffers, "[%d] ch=%d, OK(%d, %d, %d, %d)!", flowId_, channel.chId,
                   channel.jobPendingCnt, channel.jobDoneCnt, channel.frameDropped, channel.seqNum);
    return Prepared::all;
}

CFlowBase::Prepared CVideoFlowFiske::PrepareOldest(Channel& channel) {
    Job& job = channel.inputFrameBufQ.front();
    CBufferPool* const levels = PoolsOf(channel)[VFLOWFISKE_BUFFER_POOL_SBS_HIGH];
    if (job.frame.bMsMbnrEn && (levels == nullptr || levels->BufferInPoolGet() == 0)) {
        if (InFlight() == 0) PELLUM_ERROR(debugLevel_, "No MsMBNR buffer available");
        if (levels != nullptr) levels->Announce(1, jobSignal_);
        return Prepared::waiting;
    }
    const Job* const partner = PartnerOf(channel, job);
    if (job.NeedsPartner() && partner == nullptr) {
        DropFrame(channel);
        return Prepared::dropped;
    }

    std::optional<flow::Buffer> missing = TakeOutputs(channel, job);
    if (!missing) missing = PrepareDma(channel, job, partner);
    if (missing) return WaitOrDrop(channel, job, *missing);

    const bool waits = job.frame.bWait && !channel.pplInfoQ.empty();
    channel.pplInfoQ.push(channel.inputFrameBufQ.pop());
    if (waits)
        PELLUM_FLOW(debugLevel_, " put ispJob=%#x to Q", job.ispJobId);
    else
        Issue(channel, job);
    return Prepared::all;
}

flow::Job* CVideoFlowFiske::PartnerOf(const Channel& channel, const Job& job) {
    if (!job.NeedsPartner()) return nullptr;
    const auto is_partner = [&](const Job& it) {
        return it.seqNum == job.seqNum && !it.isLastPass && it.IsPartner();
    };
    Job* const ended = channel.pplInfoQ2nd.find(is_partner);
    return ended != nullptr ? ended : channel.pplInfoQ.find(is_partner);
}

std::optional<flow::Buffer> CVideoFlowFiske::TakeOutputs(Channel& channel, Job& job) {
    if (job.IsPyramidStep()) return {};
    const sMetaData* const meta = job.Meta();
    const bool isReprocess = meta != nullptr && meta->out.bReprocess != 0;
    const auto skipped = [&](std::uint32_t mode) {
        return meta != nullptr && meta->out.mode == mode &&
               !ShouldOutputPreivewStrm(meta->channel, job.frame.frameCount, meta->scaleRatio);
    };
    const auto take = [&](flow::Buffer output, std::size_t pool) {
        job.buf[output] = flow::take_or_await(PoolsOf(channel)[pool], job, channel);
        return static_cast<bool>(job.buf[output]);
    };
    const auto pool_of = [&](std::size_t stream) {
        if (stream == 0 && job.IsStill()) return FLOWBASE_BUFFER_POOL_STILL_YUV;
        return job.Stream(stream).strmId == 0 ? FLOWBASE_BUFFER_POOL_YUV0
                                              : FLOWBASE_BUFFER_POOL_YUV1;
    };

    // The host would take what lies in the buffer that it has brought for its picture.
    const bool has_picture =
        job.Selects(FLOW_OUT_STRM_BESPROC) || job.Selects(FLOW_OUT_STRM_CLRPROC);
    if (isReprocess && job.IsReprocessed() && job.isLastPass && job.Runs(FLOW_DST_CLR) &&
        !has_picture)
        return flow::OUT_STREAM0;

    if (job.Selects(FLOW_OUT_STRM_BESPROC)) {
        PELLUM_CHECK_TEXT(
            ASSERT,
            "pPplInfo->isLastPass || (pPplInfo->mpMode == MULTI_PASS_MODE_HDR_CAPTURE) "
            "|| pPplInfo->msMode == MULTI_STEP_MODE_PYRAMID",
            job.isLastPass || job.mpMode == MULTI_PASS_MODE_HDR_CAPTURE ||
                job.msMode == MULTI_STEP_MODE_PYRAMID);
        if (isReprocess) {
            job.buf[flow::OUT_STREAM0] = job.buf[flow::IN_REPROCESS_OUTPUT];
            PELLUM_FLOW(debugLevel_, " It's reprocess, outputBuf=%p",
                        static_cast<void*>(job.buf[flow::OUT_STREAM0].get()));
            if (!job.buf[flow::OUT_STREAM0]) return flow::OUT_STREAM0;
        } else if (job.numOfOutputStreams != 0 && !take(flow::OUT_STREAM0, pool_of(0))) {
            return flow::OUT_STREAM0;
        }
        if (job.numOfOutputStreams == 2 && !skipped(OUTPUT_MODE_DECIMATED_AUX)) {
            PELLUM_CHECK_TEXT(PRE, "!(outStrmSelect & FLOW_OUT_STRM_CLRPROC_BIT_MASK)",
                              !job.Selects(FLOW_OUT_STRM_CLRPROC));
            PELLUM_CHECK(PRE, !isReprocess);
            if (!take(flow::OUT_STREAM1, pool_of(1))) return flow::OUT_STREAM1;
        }
    }
    if (job.Selects(FLOW_OUT_STRM_CLRPROC) && !skipped(OUTPUT_MODE_YCC_AND_SCALERS) &&
        !take(flow::OUT_CLRPROC,
              job.IsStill() ? FLOWBASE_BUFFER_POOL_STILL_CLRPROC : FLOWBASE_BUFFER_POOL_CLRPROC))
        return flow::OUT_CLRPROC;
    if (job.Selects(FLOW_OUT_STRM_BAYERPROC)) {
        if (job.IsHosts())
            job.buf[flow::OUT_BAYERPROC] = job.buf[flow::IN_REPROCESS_OUTPUT];
        else if (!take(flow::OUT_BAYERPROC, FLOWBASE_BUFFER_POOL_BAYERPROC))
            return flow::OUT_BAYERPROC;
    }
    if (job.Selects(FLOW_OUT_STRM_RSCL_PRESCALE0) &&
        !take(flow::OUT_PRE_SCALE0, VFLOWFISKE_BUFFER_POOL_PDC_RAW))
        return flow::OUT_PRE_SCALE0;
    if (job.Selects(FLOW_OUT_STRM_RSCL_PRESCALE1) &&
        !take(flow::OUT_PRE_SCALE1, VFLOWFISKE_BUFFER_POOL_RAW_AUX) &&
        !take(flow::OUT_PRE_SCALE1, VFLOWFISKE_BUFFER_POOL_IR_PDE)) {
        // Some boards have no buffers for an infrared frame's copy, and the depth filter may keep
        // all that there are until the host has mended a calibration. It gets the frame itself
        // then. Only what goes there with a colour frame has to be a copy.
        const auto& pools = PoolsOf(channel);
        if (job.syncRecord != 0 && (pools[VFLOWFISKE_BUFFER_POOL_RAW_AUX] != nullptr ||
                                    pools[VFLOWFISKE_BUFFER_POOL_IR_PDE] != nullptr))
            return flow::OUT_PRE_SCALE1;
        job.outStrmSelect =
            static_cast<std::uint8_t>(job.outStrmSelect & ~flow::bit(FLOW_OUT_STRM_RSCL_PRESCALE1));
        flow::select_paths(job);
    }
    return {};
}

std::optional<flow::Buffer> CVideoFlowFiske::PrepareDma(Channel& channel, Job& job,
                                                        const Job* partner) {
    job.parts = 1;
    if (job.dsEnabled == 0 || job.pplMode == FLOW_PPL_MODE_BYPASS_ALL) return {};
    PELLUM_FLOW(
        level_.buffers,
        " ch=%d,frame=%d[%#x],dataSrc=%d,outSel=%#x,p=%d,s=%d,mp=%d,ms=%d,dst=%#x,cfg=%d,%ld",
        channel.chId, job.frame.frameCount, job.ispJobId, job.dataSource, job.outStrmSelect,
        job.frame.passId, job.frame.stepId, job.mpMode, job.msMode, job.dsEnabled, job.ispConfigId,
        channel.FreeDmaManagers());
    if (job.IsPyramidStep()) {
        for (const flow::Buffer picture : {flow::OUT_STREAM0, flow::OUT_STREAM1, flow::OUT_CLRPROC})
            job.buf[picture] = partner->buf[picture];
        job.outStrmSelect = partner->outStrmSelect;
    }
    flow::JobDma dma(channel, job, PoolsOf(channel), {debugLevel_, level_.dma});
    const std::optional<flow::Buffer> missing = dma.Prepare();
    // The engine never ends a job that leads nowhere, and all others would wait behind it. A
    // replay has none of the blocks that an infrared frame goes through.
    if (!missing && !dma.HasDestination()) LeaveEngine(channel, job);
    return missing;
}

/// Whether a frame may get what it is missing by waiting. It doesn't wait if that could starve the
/// sensor of buffers.
bool CVideoFlowFiske::MayWait(const Channel& channel, const Job& job, flow::Buffer missing) const {
    const bool is_raw = missing >= flow::OUT_BAYERPROC && missing <= flow::OUT_PRE_SCALE1;
    // The host waits for what becomes of a frame that it has sent, and may lend nothing meanwhile.
    // Jobs bring back the rest.
    if (job.IsHosts() || job.IsReprocessed())
        return missing != flow::OUT_STREAM0 && !is_raw && InFlight() != 0;
    if (is_outdated_preview(channel, job)) return false;
    const HeldBuffer& input = job.buf[flow::IN_FRAME];
    const bool input_to_spare = !input || input->Owner()->BufferInPoolGet() != 0;
    const bool under_way = job.IsStill() || channel.jobDoneCnt != 0;
    // All copies of infrared frames may be with the depth filter until the host has mended a
    // calibration, and somebody has to see what the lasers shine on meanwhile.
    const bool may_starve_it =
        is_raw && (channel.chId != IR_CAM_CH || missing != flow::OUT_PRE_SCALE1 || job.IsStill());
    return channel.pendingFrmCount < channel.maxPendingFrames &&
           (may_starve_it || ((is_raw || under_way) && input_to_spare));
}

/// A frame keeps nothing while it waits. It doesn't wait for what it should have brought, nor for a
/// buffer that fits: a pool's are all alike.
CFlowBase::Prepared CVideoFlowFiske::WaitOrDrop(Channel& channel, Job& job, flow::Buffer missing) {
    const bool mayCome = missing >= flow::OUT_STREAM0 && !job.buf[missing];
    LeaveEngine(channel, job);
    std::fill(job.buf.begin() + flow::OUT_STREAM0, job.buf.end(), HeldBuffer());
    if (mayCome && MayWait(channel, job, missing)) {
        PELLUM_MESSAGE(level_.drops, "[%d] ch=%d frame=%d,can't get %s", flowId_, channel.chId,
                       job.frame.frameCount, output_name(missing));
        return Prepared::waiting;
    }
    // For want of buffers one at a time is enough: what it has held comes back a little later.
    const bool one = mayCome && !is_outdated_preview(channel, job);
    DropFrame(channel);
    PELLUM_MESSAGE(level_.drops, "flow=%d, ch=%d can't get %s, dropped frame=%d (%d) %d", flowId_,
                   channel.chId, output_name(missing), channel.seqNum, channel.frameDropped,
                   channel.jobPendingCnt);
    return one ? Prepared::dropped : Prepared::all;
}

// --- the engine ----------------------------------------------------------------------------------

void CVideoFlowFiske::Issue(Channel& channel, Job& job) {
    job.issued = true;
    channel.jobPendingCnt += job.parts;
    for (Job::Part& part : job.Parts())
        part.pending = true;
    if (job.part[0].dma == nullptr) return SendIspEngJobDoneAck(job.ispJobId);

    const bool isPair = job.parts == 2;
    std::uint32_t ispJobId = job.ispJobId;
    if (isPair) CIspEngineServer::lockCmpnReq();
    for (const Job::Part& part : job.Parts()) {
        channel.pClient->SourceGo(part.source, job.ispConfigId, part.dma->dmaMgrId, ispJobId, 0,
                                  isPair ? 1 : 0, false);
        PELLUM_FLOW(level_.buffers, " flow=%d, chId=%d, issued ispJob=%#x to ispEngine", flowId_,
                    channel.chId, ispJobId);
        ++ispJobId;
    }
    if (isPair) CIspEngineServer::unlockCmpnReq();
}

// All channels go off, so that none is left pointing at a buffer that has moved on.
void CVideoFlowFiske::LeaveEngine(Channel& channel, Job& job) {
    for (Job::Part& part : job.Parts()) {
        flow::DmaManager* const record = std::exchange(part.dma, nullptr);
        if (record == nullptr) continue;
        channel.pClient->DataDestinationConfig(part.source, DATA_DST_NONE, job.ispConfigId);
        record->pDmaManager->DisableAllDMA();
        record->busy = false;
    }
}
