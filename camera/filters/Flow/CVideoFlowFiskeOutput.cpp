// From the end of a job to the flow's outputs, and the dropping of frames.

#include "camera/bases/post.h"
#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/Flow/CVideoFlowFiske.h"
#include "camera/filters/Flow/dma_paths.h"
#include "camera/records/channels.h"

namespace {

constexpr std::uint32_t still_trace = 7, still_processed = 4, still_sent = 5;

sFrameExtraInfo image_info(const flow::Job& job, std::uint16_t width, std::uint16_t height) {
    sFrameExtraInfo info = {};
    info.frameCount = job.frame.frameCount;
    info.width = width;
    info.height = height;
    return info;
}

sFrameExtraInfo picture_info(const flow::Job& job) {
    if (job.Picture() == nullptr) return image_info(job, job.frame.width, job.frame.height);
    const sFlowBaseOutStrmConfig& picture =
        job.buf[flow::OUT_STREAM0] ? job.Stream(0) : job.Output(FLOW_OUT_STRM_CLRPROC);
    return image_info(job, picture.width, picture.height);
}

/// Whether the raw picture of the frame's first pass goes to the host.
bool keeps_raw(const flow::Job& job) {
    const sMetaData* const meta = job.Meta();
    return meta != nullptr && job.mpMode != MULTI_PASS_MODE_NONE &&
           sMultiPassProcessing::of(meta->tm.multiPass).multiPassCapture;
}

bool is_infrared(const flow::Job& job) {
    return job.Meta() != nullptr && job.Meta()->projector.kind == 1;
}

/// For debugging: draws the detectors' boxes into the smallest picture that isn't compressed.
void draw_overlay(std::uint32_t ch, const flow::Job& job) {
    const CROIService* const regions = CROIService::instance;
    if (regions == nullptr || job.pplMode == FLOW_PPL_MODE_STILL_CAPTURE) return;
    sFlowBaseOutStrmConfig colour = job.Output(FLOW_OUT_STRM_CLRPROC);
    colour.x = colour.y = 0;
    const std::pair<flow::Buffer, const sFlowBaseOutStrmConfig&> choices[] = {
        {flow::OUT_STREAM1, job.Stream(1)},
        {flow::OUT_STREAM0, job.Stream(0)},
        {flow::OUT_CLRPROC, colour}};
    for (const auto& [output, it] : choices) {
        CBuffer* const image = job.buf[output].get();
        if (image == nullptr || it.bCompressionEn) continue;
        regions->DrawLatestRect(eROIIndex_Spare, image, it.width, it.height, ch, job.pplMode, it.x,
                                it.y, 0);
        if (CROIService::dumpDrawBufferY != 0 && CDebugUtility::instance != nullptr) {
            --CROIService::dumpDrawBufferY;
            CDebugUtility::instance->fileWrite(image->DataPointer(), image->Size(),
                                               "kesto/preview%d-%d-%zu.raw", it.width, it.height,
                                               image->Stride());
        }
        regions->DrawLatestRect(eROIIndex_Face, image, it.width, it.height, ch, job.pplMode, it.x,
                                it.y, 0);
        return regions->DisplayAll(ch, image, it.width, it.height, job.pplMode, it.x, it.y, 0);
    }
}

sFlowBundle bundle_of(const flow::Job& job) {
    static constexpr std::pair<eFlowBundleSlot, flow::Buffer> slots[] = {
        {FLOW_BUNDLE_HITH, flow::OUT_HITH},
        {FLOW_BUNDLE_AFE0, flow::OUT_AFE0},
        {FLOW_BUNDLE_DPC_STAT0, flow::OUT_DPC_STAT0},
        {FLOW_BUNDLE_FPC0, flow::OUT_FPC0},
        {FLOW_BUNDLE_AFE1, flow::OUT_AFE1},
        {FLOW_BUNDLE_DPC_STAT1, flow::OUT_DPC_STAT1},
        {FLOW_BUNDLE_FPC1, flow::OUT_FPC1},
        {FLOW_BUNDLE_STATS0, flow::OUT_STATS0},
        {FLOW_BUNDLE_STATS1, flow::OUT_STATS1},
        {FLOW_BUNDLE_FD_MAP, flow::OUT_FD_MAP},
        {FLOW_BUNDLE_DPM, flow::OUT_DPM},
        {FLOW_BUNDLE_PDE_RAW_RES, flow::OUT_PDE_RAW_RES},
        {FLOW_BUNDLE_KEY_POINTS, flow::OUT_KEY_POINTS},
        {FLOW_BUNDLE_HUE_MAP, flow::OUT_HUE_MAP},
    };
    sFlowBundle bundle = {};
    for (const auto& [slot, output] : slots)
        bundle.slot[slot] = job.buf[output].get();
    if (job.algBufInfo.bFpcToHost) bundle.slot[FLOW_BUNDLE_FPC0] = nullptr;
    if (job.dataSource != DATA_SOURCE_VELMO_HUE_MAP_PIPE_DMA)
        bundle.slot[FLOW_BUNDLE_HUE_MAP] = nullptr;
    for (CBuffer* const buffer : bundle.slot)
        if (buffer != nullptr) buffer->Retain();
    return bundle;
}

} // namespace

// --- completion ----------------------------------------------------------------------------------

void CVideoFlowFiske::ProcessIspEngJobDone(Channel& channel, std::uint32_t ispJobId) {
    PELLUM_FLOW(level_.buffers, " flow=%d,ch=%d,seq=%d,ispJob=%#x,pass=%d,step=%d", flowId_,
                channel.chId, ispJobId >> 8 & 0xFFFF, ispJobId, ispJobId >> 4 & 15, ispJobId & 15);
    Job* const ended = channel.pplInfoQ.find([&](const Job& job) {
        const std::uint32_t part = ispJobId - job.ispJobId;
        return part < job.parts && job.part[part].pending;
    });
    if (ended == nullptr) { // a stop has given it up
        PELLUM_ERROR(debugLevel_, " could not find jobId=%#x", ispJobId);
        return;
    }
    ended->part[ispJobId - ended->ispJobId].pending = false;
    --channel.jobPendingCnt;
    ++channel.jobDoneCnt;
    if (ended->isLastPass && ended->IsDone()) TraceStill(channel, still_processed, *ended);

    // Jobs leave in the order in which they were prepared, whichever ends first.
    while (!channel.pplInfoQ.empty() && channel.pplInfoQ.front().IsDone()) {
        Job& job = channel.pplInfoQ.pop();
        LeaveEngine(channel, job);
        const bool next_waits = !channel.pplInfoQ.empty() && !channel.pplInfoQ.front().issued;
        if (next_waits && StateOf(channel) == STATE_RUN) Issue(channel, channel.pplInfoQ.front());
        Complete(channel, job);
    }
    if (std::ranges::any_of(Channels(),
                            [](const Channel& it) { return !it.inputFrameBufQ.empty(); }))
        pellum::port::signal(jobSignal_);
}

void CVideoFlowFiske::Complete(Channel& channel, Job& job) {
    if (job.isLastPass) {
        const Job* const partner = PartnerOf(channel, job);
        const Job& pictures = partner != nullptr ? *partner : job;
        OutputFrame(channel, job, pictures);
        OutputSynced(channel, job, pictures);
    }
    if (StateOf(channel) != STATE_STOPPING) OutputAlgData(channel, job, false);

    if (job.isLastPass) {
        AbandonFrame(channel, job.seqNum);
        return FreePplResource(channel, job);
    }
    if (job.frame.passId == 0 && keeps_raw(job) && !job.abandoned && job.buf[flow::OUT_BAYERPROC]) {
        channel.nokraRawBufOut = std::move(job.buf[flow::OUT_BAYERPROC]);
        channel.nokraSeqNum = job.seqNum;
    }
    if (job.IsPartner())
        channel.pplInfoQ2nd.push(job);
    else
        FreePplResource(channel, job);
}

/// Nothing of the frame's earlier passes and steps is needed any more.
void CVideoFlowFiske::AbandonFrame(Channel& channel, std::uint32_t seqNum) {
    const auto of_frame = [&](const Job& job) { return job.seqNum == seqNum; };
    while (Job* const kept = channel.pplInfoQ2nd.find(of_frame))
        FreePplResource(channel, channel.pplInfoQ2nd.take(*kept));
    for (Job* const running : channel.pplInfoQ)
        if (of_frame(*running)) running->abandoned = true;
}

std::uint32_t CVideoFlowFiske::DropFrame(Channel& channel) {
    Job& job = channel.inputFrameBufQ.pop();
    const std::uint32_t frame = job.frame.frameCount;
    PELLUM_MESSAGE(level_.drops, "ch=%d,drop frame=%d (%d),p=%d,s=%d", channel.chId, frame,
                   channel.frameDropped, job.frame.passId, job.frame.stepId);
    OutputAlgData(channel, job, true);
    CountDrop(channel, job.isLastPass);
    channel.pendingFrmCount -= job.isLastPass;
    RestartTemporalFilter(channel);
    if (job.isLastPass && channel.nokraSeqNum == job.seqNum) channel.nokraRawBufOut.Release();
    AbandonFrame(channel, job.seqNum);
    WatchDropped(channel, job);
    FreePplResource(channel, job);
    return frame;
}

/// However long the host keeps its pictures, somebody has to see what is too close to the lasers.
/// Without the host's block the depth filter does no more than that.
void CVideoFlowFiske::WatchDropped(const Channel& channel, Job& job) {
    if (StateOf(channel) != STATE_RUN || !job.isLastPass || !job.buf[flow::IN_FRAME] ||
        job.IsHosts() || job.IsReprocessed())
        return;
    job.buf[flow::IN_HOST_METADATA].Release();
    OutputInfrared(channel, job, job);
}

/// The next frame that it filters has lost its reference. That frame may be waiting already.
void CVideoFlowFiske::RestartTemporalFilter(Channel& channel) {
    flow::Settings* const waiting = channel.inputFrameBufQ.find(
        [](const Job& job) { return job.ctf.enableLuTF || job.ctf.enableChTF; });
    (waiting != nullptr ? *waiting : channel.settings).bCTFRestart = true;
}

void CVideoFlowFiske::CountDrop(Channel& channel, bool wholeFrame) {
    if (channel.seqNum > channel.dropGrace) ++channel.recentDrops;
    channel.frameDropped += wholeFrame;
}

// --- outputs -------------------------------------------------------------------------------------

void CVideoFlowFiske::OutputFrame(Channel& channel, const Job& job, const Job& pictures) {
    using namespace flow;
    --channel.pendingFrmCount;
    mLastDoneChId = channel.chId;
    draw_overlay(channel.chId, pictures);

    // Of an HDR capture only the main picture and the raw outputs are the first pass's.
    const Job& others = job.IsPyramidStep() ? pictures : job;
    const sMetaData* const meta = job.Meta();
    const auto to_sink = [](const HeldBuffer& picture, const sFlowBaseOutStrmConfig& config) {
        return config.b2Sink ? picture.get() : nullptr;
    };
    const HeldBuffer kept = std::move(channel.nokraRawBufOut);
    const Job& unscaled = &pictures == &others || is_infrared(job) ? pictures : job;
    CBuffer* const raw = others.frame.bRetain ? nullptr : others.buf[IN_FRAME].get();
    CBuffer* const stream0 = to_sink(pictures.buf[OUT_STREAM0], pictures.Stream(0));
    const bool sent = camera::post_buffers(
        OutputOf(channel.chId, FLOWBASE_OUTPUT_FRAME), deliveredMessages_,
        {stream0, job.buf[IN_HOST_METADATA].get(),
         to_sink(others.buf[OUT_STREAM1], others.Stream(1)),
         to_sink((others.buf[OUT_CLRPROC] ? others : pictures).buf[OUT_CLRPROC],
                 pictures.Output(FLOW_OUT_STRM_CLRPROC)),
         raw, others.buf[OUT_BAYER_RAW].get(),
         pictures.buf[OUT_PRE_SCALE0] ? pictures.buf[OUT_PRE_SCALE0].get()
                                      : unscaled.buf[OUT_PRE_SCALE1].get(),
         pictures.algBufInfo.bFpcToHost ? pictures.buf[OUT_FPC0].get() : kept.get()},
        picture_info(pictures));
    if (!sent) {
        CountDrop(channel, true);
        PELLUM_MESSAGE(level_.drops, "flow=%d, ch=%d the sink can't keep up, drop frame=%d",
                       flowId_, channel.chId, job.frame.frameCount);
    }
    TraceStill(channel, still_sent, job);
    if (meta == nullptr) return;

    const auto since = [](std::uint64_t then) {
        return static_cast<int>((IspTimeCodeGet() - then) * 1000 / ISP_TIME_CODES_PER_MS);
    };
    if (flowId_ == 0)
        PELLUM_MESSAGE(level_.buffers, "[%d] ch=%d,frame=%d,%d,latency=%d,%d us,bufOut=%p", flowId_,
                       channel.chId, job.frame.frameCount, meta->syncTag.tag,
                       since(meta->timestamp), since(meta->proc.arrivalTime),
                       static_cast<void*>(stream0));
    else
        PELLUM_FLOW(level_.buffers, " ch=%d,frame=%d,raw=%p,retain=%d,nokraRaw=%p type=%d",
                    channel.chId, job.frame.frameCount, static_cast<void*>(raw),
                    others.frame.bRetain, static_cast<void*>(kept.get()), job.frame.kind);
    OutputSideImages(channel, job, pictures);
    OutputInfrared(channel, others, pictures);
}

/// For the detectors, which may all miss frames.
void CVideoFlowFiske::OutputSideImages(const Channel& channel, const Job& job,
                                       const Job& pictures) {
    const sOutputMeta& wanted = job.Meta()->out;
    const auto post = [&](const char* name, const CBuffer& image, std::size_t pin,
                          std::initializer_list<CBuffer*> buffers, const sFrameExtraInfo& info) {
        PELLUM_FLOW(level_.buffers, " ch=%d,frame=%d,w=%d,h=%d %s:Y0=%p", channel.chId,
                    info.frameCount, info.width, info.height, name, image.DataPointer());
        return camera::post_buffers(OutputOf(channel.chId, pin), deliveredMessages_, buffers, info);
    };
    CBuffer* const meta = job.buf[flow::IN_METADATA].get();
    CBuffer* const luma = job.buf[flow::OUT_PYR_Y].get();
    sFrameExtraInfo base = image_info(job, job.pyramidConfig.inWidth, job.pyramidConfig.inHeight);
    base.bTwoBytes =
        flow::component_format(job.pyramidConfig.dmaFmt) == DMA_PIXEL_FORMAT_COMPONENT10;
    base.pyramidLevels = job.pyramidConfig.numberOfPyrLevels;
    if (luma != nullptr && wanted.pyramidEnable &&
        !post("AuxSclPYR", *luma, VFLOWFISKE_OUTPUT_PYR,
              {meta, nullptr, luma, job.buf[flow::OUT_PYR_UV].get()}, base))
        PELLUM_WARNING(debugLevel_, "AICam can not keep up, drop pyramid output ch=%d,frame=%d",
                       channel.chId, job.frame.frameCount);

    const bool full_size = job.vio.factor >> 10 == 1;
    const bool readable = !flow::pyramid_source_config(pictures).bCompressionEn;
    CBuffer* const halved = job.vio.level < base.pyramidLevels ? luma : nullptr;
    CBuffer* const image = !full_size ? halved
                           : readable ? pictures.buf[flow::pyramid_source(pictures)].get()
                                      : nullptr;
    sFrameExtraInfo scaled = image_info(job, job.vio.width, job.vio.height);
    scaled.vioLevel = job.vio.level;
    if (image != nullptr && wanted.vioEnable &&
        !post("VIO", *image, VFLOWFISKE_OUTPUT_VIO, {image, job.buf[flow::IN_HOST_METADATA].get()},
              scaled))
        PELLUM_WARNING(debugLevel_, "VIO can not keep up, drop pyramid output ch=%d,frame=%d",
                       channel.chId, job.frame.frameCount);

    // The blur measure knows only bytes.
    if (luma != nullptr && wanted.blurRequest && wanted.blurEnable && !base.bTwoBytes)
        post("BLURM", *luma, VFLOWFISKE_OUTPUT_BLURM, {luma, meta}, base);
}

/// The depth filter measures with the frames that a projector's dots have lit. While somebody is to
/// be recognised, it also reports on those in a flood of light.
void CVideoFlowFiske::OutputInfrared(const Channel& channel, const Job& job, const Job& pictures) {
    using namespace flow;
    // It goes with its partner's, but only as a copy.
    const bool isPaired = sync_.enabled && job.frame.syncCount >= 2 && job.buf[OUT_PRE_SCALE1];
    if (!is_infrared(job) || isPaired) return;
    const sMetaData& meta = *job.Meta();
    const bool takes_floods = meta.ae.irMarker != -1 || channel.bAllLightToDepth;
    if (!meta.projector.bPDEFrame && !(takes_floods && meta.projector.evaluation != 0)) return;
    if (!camera::post_buffers(OutputOf(channel.chId, FLOWBASE_OUTPUT_RSCL_PRESCALE),
                              deliveredMessages_,
                              {job.buf[job.buf[OUT_PRE_SCALE1] ? OUT_PRE_SCALE1 : IN_FRAME].get(),
                               job.buf[IN_METADATA].get(), job.buf[IN_HOST_METADATA].get(),
                               job.buf[IN_REPROCESS_OUTPUT].get(), pictures.Picture()},
                              image_info(job, job.frame.width, job.frame.height)))
        PELLUM_WARNING(debugLevel_, "the depth filter can't keep up, ch=%d,frame=%d", channel.chId,
                       job.frame.frameCount);
}

void CVideoFlowFiske::OutputSynced(const Channel& channel, const Job& job, const Job& pictures) {
    const HeldBuffer& depth =
        pictures.buf[channel.chId == IR_CAM_CH ? flow::OUT_PRE_SCALE1 : flow::OUT_PDE];
    if (const HeldBuffer& written = pictures.buf[flow::OUT_PDE]) written->Invalidate();
    if (job.syncRecord == 0) return;
    sync_.Complete(job.syncRecord,
                   {depth, job.buf[flow::IN_METADATA], job.buf[flow::IN_HOST_METADATA],
                    HeldBuffer::Share(pictures.Picture())});
    CheckSyncBufferQ();
}

// Algorithm control needs the message to get its request back, even if there is no bundle left.
void CVideoFlowFiske::OutputAlgData(const Channel& channel, const Job& job, bool dropped) {
    CBufferPool* const pool = PoolsOf(channel)[FLOWBASE_BUFFER_POOL_OUTPUT_ALGO_BUF];
    const HeldBuffer bufOutAlgo = HeldBuffer::From(pool);
    if (auto* const bundle = bufOutAlgo.as<sFlowBundle>())
        *bundle = dropped ? sFlowBundle{} : bundle_of(job);
    const sFlowExtraInfo info = {
        .channel = channel.chId,
        .frameNum = job.frame.frameCount,
        .ispConfigId = job.ispConfigId,
        .dropped = dropped,
        .mpMode = job.mpMode,
        .msMode = job.msMode,
        .passId = job.frame.passId,
        .stepId = job.frame.stepId,
        .hithThumbOffset = dropped ? 0 : job.algBufInfo.hithThumb.offset,
        .hithLhistOffset = dropped ? 0 : job.algBufInfo.hithLhist.offset,
    };
    const bool sent = camera::post_buffers(OutputOf(channel.chId, FLOWBASE_OUTPUT_ALG_DATA),
                                           deliveredMessages_, {bufOutAlgo.get()}, info);
    PELLUM_CHECK_TEXT(ASSERT, "rc == 0", sent);
    PELLUM_FLOW(level_.buffers, " [%d] ch=%d,frame=%d,p=%d,s=%d,mpMode=%d,ispConfig=%d", flowId_,
                channel.chId, info.frameNum, info.passId, info.stepId, info.mpMode,
                info.ispConfigId);
}

void CVideoFlowFiske::TraceStill(const Channel& channel, std::uint32_t point,
                                 const Job& job) const {
    if (flowId_ != 0 && CRPCClient::instance != nullptr)
        CRPCClient::instance->TracePost2Host(channel.chId, still_trace, point, job.frame.frameCount,
                                             0, 0);
}
