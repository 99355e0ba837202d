// What the networks' answers mean, and how a frame is finished.

#include "camera/bases/post.h"
#include "camera/common/BufferDiff.h"
#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/filters/DCN/attention/Resource.h"
#include "camera/filters/DCN/detector_logs.h"
#include "camera/filters/DCN/devices.h"
#include "camera/filters/DCN/network_samples.h"
#include "camera/filters/PDE/patterns.h"

using Attention = sCIspMetaDataSharedAttention;
using Container = KvzAttnAlgoContainer;

namespace {

/// Nobody can be told to look.
void clear(sCIspFwDetectorADResults& results) {
    results = {};
    results.engagementStatus = CISP_FW_DETECTOR_NO_ATTENTION;
}

} // namespace

int CDcnAttnFiske::PostProcessor(std::uint32_t ctxIdx) {
    Context& ctx = pRes->ctxs[ctxIdx];
    ++pCb->framesJudged;
    pCb->networkTime += ctx.doneTime - ctx.submitTime;
    attention_trace(5, ATTENTION_TRACE_JUDGING, ctx.frameId);
    attention_trace(5, ATTENTION_TRACE_JUDGING_2, ctx.frameId);
    PELLUM_MESSAGE(debugLevel_, "fr %d AD %d LO %d OD %d", ctx.frameId,
                   ctx.netDone[NEXO_NET_Z415_AD], ctx.netDone[NEXO_NET_Z415_LO],
                   ctx.netDone[NEXO_NET_Z415_OD]);
    const int rc = ctx.netDone[NEXO_NET_Z415_OD] ? OdPostProcessor(ctx) : AdPostProcessor(ctx);
    const std::uint32_t number = ctx.frameId;
    ContextDone(ctxIdx, ctx.status);
    attention_trace(5, ATTENTION_TRACE_JUDGED, number);
    attention_trace(3, 3);
    return rc;
}

int CDcnAttnFiske::AdPostProcessor(Context& ctx) {
    ControlBlock& cb = *pCb;
    Resource& it = *pRes;
    const std::uint64_t start = IspTimeCodeGet();
    const CDcnKVZMetaManager meta(ctx.frame);
    const eKVZFlow flow = face_flow_of(*ctx.frame.meta());
    const bool keepsAttention = ctx.isBio && (flow == KVZ_FLOW_AUTHENTICATION ||
                                              flow == KVZ_FLOW_AUTHENTICATION_COACHING_3DOD);
    std::uint32_t flags = 0;
    if (!cb.testAttention)
        flags = (keepsAttention ? FwDetectorMtPostProc::kKeepAttention : 0u) |
                (cb.retryType == 2 ? FwDetectorMtPostProc::kStrict : 0u);
    flags |= cb.forceUsability;
    {
        const NeuralLink::Use use(it.link);
        if (!use) return -1;
        const CachedView eyes(ctx.outputs[0], Container::attention_bytes),
            marks(ctx.outputs[1], Container::landmark_bytes);
        void* const attention =
            ctx.skipsAttention ? nullptr : reinterpret_cast<void*>(eyes.address);
        void* const landmarks = reinterpret_cast<void*>(marks.address);
        if (cb.saveIntermediate)
            Container::saveNetIO(attention, landmarks,
                                 reinterpret_cast<const void*>(ctx.inputs[ATTENTION_NET]),
                                 meta.outputPathUUID(), ctx.frameId);
        const sCIspFwDetectorFace face = ctx.face;
        if (cb.testAttention) {
            CLogger::Print("%s AD Net output Verification\n",
                           detector_verdict(Container::verifyNetOutput(attention, landmarks)));
            Detectors().adPost.resumeAttentionFromCheckpoint({}); // as if it were the first frame
        } else if (ctx.frame.IsReplayed() && meta.pAttn != nullptr) {
            Detectors().adPost.resumeAttentionFromCheckpoint(meta.pAttn->judgement.checkpoint);
        }
        if (!Detectors().adPost.process(Container::attention(attention),
                                        Container::landmarks(landmarks), flags, ctx.faceIndex,
                                        ctx.face, ctx.attention)) {
            PELLUM_ERROR(debugLevel_, "Attention: post-processing failed!\n");
            ctx.status |= Attention::judgementFailed;
            return -1;
        }
        if (cb.testAttention)
            CLogger::Print(
                "%s AD final result verification\n",
                detector_verdict(Container::verifyResults(ctx.attention, face, ctx.faceIndex,
                                                          attention != nullptr, this_device(0))));
    }
    const sCIspFwDetectorADResult& result = ctx.attention.results[0];
    CLogger::Log("scores flag %d attn %.3f gaze %.3f eye %.3f bio %d\n", flags,
                 double{result.attnScore}, double{result.gazePoint.score},
                 double{result.eyesClosedScore}, ctx.isBio);
    meta.updateFDWithLandmarkRegressor(ctx.face, ctx.faceIndex);
    if (meta.pAttn != nullptr) {
        meta.pAttn->flags = flags;
        meta.pAttn->gazeScore = result.gazePoint.score;
        meta.pAttn->eyesScore = result.eyesClosedScore;
    }
    if (debugLevel_ >= 50) LogFDResult(ctx.face, debugLevel_);
    LogADResult(ctx.attention, debugLevel_);
    cb.judgementTime += IspTimeCodeGet() - start;

    ResultsReplace(ctx.attention);
    if (ctx.attention.isUserEngaged && !ctx.skipsAttention) cb.hasEngaged = true;
    ctx.status |= Attention::attentionDone |
                  (ctx.skipsAttention ? std::uint64_t{Attention::landmarksOnly} : 0);
    if (debugLevel_ >= 40) TimesPrint();
    return 0;
}

/// Engineers can have the host told something else.
void CDcnAttnFiske::ResultsReplace(sCIspFwDetectorADResults& results) const {
    const ControlBlock& cb = *pCb;
    sCIspFwDetectorADResult& told = results.results[0];
    if ((cb.fakeAttention && !cb.testAttention) || cb.dummy) {
        results.isUserEngaged = 1;
        results.engagementStatus = 0;
        results.numResults = 1;
        told.faceId = 0;
    }
    if (cb.fakeAttention && !cb.testAttention) {
        told.hasAttn = 1;
        told.attnScore = 0.99f;
        told.hasOcclusion = 0;
        PELLUM_MESSAGE(debugLevel_, "AD fake results isUserEngaged %d engagementStatus %d",
                       results.isUserEngaged, results.engagementStatus);
    }
    if (cb.dummy) {
        const sCIspFwDetectorADResult& from = cb.dummy->results[0];
        told.hasAttn = from.hasAttn, told.attnScore = from.attnScore;
        told.hasGlasses = from.hasGlasses, told.glassesScore = from.glassesScore;
        std::ranges::copy(from.angles, told.angles);
        told.landmarks = from.landmarks;
        told.hasOcclusion = from.hasOcclusion;
        std::memcpy(told.occlusion, from.occlusion, sizeof(told.occlusion));
        told.occlusionFlags = from.occlusionFlags;
        std::ranges::copy(from.occlusionValues, told.occlusionValues);
    }
}

void CDcnAttnFiske::TimesPrint() const {
    const ControlBlock& cb = *pCb;
    const auto mean = [&](std::uint64_t sum) {
        return double(sum) / (double{ISP_TIME_CODES_PER_MS} * cb.framesJudged);
    };
    CLogger::Debug("MSG: ", nullptr, 0, "Ad Pre  %.3f ms", mean(cb.preparationTime));
    CLogger::Debug("MSG: ", nullptr, 0, "AD Net  %.3f ms", mean(cb.networkTime));
    CLogger::Debug("MSG: ", nullptr, 0, "AD Post %.3f ms", mean(cb.judgementTime));
}

int CDcnAttnFiske::OdPostProcessor(Context& ctx) {
    Resource& it = *pRes;
    const NeuralLink::Use use(it.link);
    if (!use) return -1;
    it.profile.startNode(PROFILE_OD_POST, "OD POST");
    const CachedView output(ctx.outputs[0], Container::obstruction_bytes);
    void* const bytes = reinterpret_cast<void*>(output.address);
    if (pCb->testObstruction) {
        sBufferDiffStat stat;
        BufferDiff(bytes, network_samples::obstruction_output().data(), 32, 32, 64, stat, 255);
        CLogger::Print("%s OD Net output Verification\n", detector_verdict(stat.numDiff == 0));
        Detectors().odPost.start(fwDetectorObstructionModel, pCb->singleFrameMode, this_device(0));
    }
    if (!Detectors().odPost.process(Container::obstruction(bytes), IspTimeCodeGet(),
                                    ctx.obstruction)) {
        PELLUM_ERROR(debugLevel_, "OD: post-processing failed!\n");
        ctx.status |= Attention::obstructionFailed;
        return -1;
    }
    it.profile.stopNode(PROFILE_OD_POST);
    if (pCb->testObstruction)
        CLogger::Print("%s OD final result verification\n",
                       detector_verdict(Container::verifyResults(ctx.obstruction, this_device(0))));
    LogODResult(ctx.obstruction, debugLevel_ >= 30 ? 50 : 0);
    if (pCb->saveIntermediate)
        CDebugUtility::saveDebugFile(
            bytes, Container::obstruction_bytes, "FD-%llu/od-netout-%03d.raw",
            static_cast<unsigned long long>(CDcnKVZMetaManager(ctx.frame).outputPathUUID()),
            static_cast<int>(ctx.frameId));
    ctx.status |= Attention::obstructionDone;
    return 0;
}

// --- the end of a frame --------------------------------------------------------------------------

void CDcnAttnFiske::ContextDone(std::uint32_t ctxIdx, std::uint64_t status) {
    Context& ctx = pRes->ctxs[ctxIdx];
    PELLUM_CHECK_TEXT(ASSERT, "this->ctxs(ctxIdx).active == true", ctx.active);
    FrameDone(ctx.frame, &ctx, status);
    ctx.frame = {};
    ctx.active = false;
    const int rc = PostProcContextReturn(ctxIdx);
    PELLUM_CHECK(ASSERT, rc == 0);
}

/// The answer for a frame that the networks haven't seen: whoever has a face looks.
void CDcnAttnFiske::JudgeByFace(const DcnFrame& frame, std::uint64_t& status) {
    Resource& it = *pRes;
    sCIspFwDetectorADResults& results = it.attention = {};
    std::uint32_t faceIndex = 0;
    it.face = {};
    if (!CDcnKVZMetaManager(frame).getOneFace(it.face, faceIndex)) {
        results.engagementStatus = CISP_FW_DETECTOR_NO_FACE;
        status |= Attention::noFace;
        return;
    }
    results.numResults = 1;
    results.isUserEngaged = 1;
    results.results[0].hasAttn = 1;
    if (Detectors().adPost.process(Container::attention(nullptr), Container::landmarks(nullptr), 0,
                                   faceIndex, it.face, results))
        return;
    PELLUM_ERROR(debugLevel_, "AD Error: post-processing failed!");
    status |= Attention::judgementFailed;
    clear(results);
}

void CDcnAttnFiske::FrameDone(const DcnFrame& frame, const Context* ctx, std::uint64_t status) {
    Resource& it = *pRes;
    const CDcnKVZMetaManager meta(frame);
    if (!pCb->isForwardingOff)
        frame.Post(outputPipe_[out_.index(kKVZChlNumber, 0, CDCNPROC_OUTPUT_0)], deliveredMessages_,
                   0);
    PELLUM_MESSAGE(debugLevel_, "frameStatus 0x%0llx, Ctx %d",
                   static_cast<unsigned long long>(status), ctx != nullptr);
    const bool isComplete = (status & Attention::attentionDone) != 0;
    if (isComplete) {
        it.attention = ctx->attention;
        it.face = ctx->face;
        if (meta.pAttn != nullptr) meta.pAttn->networkTime = ctx->doneTime - ctx->submitTime;
    } else {
        JudgeByFace(frame, status);
    }
    const sCIspFwDetectorOdResults obstruction =
        (status & Attention::obstructionDone) != 0 ? ctx->obstruction : sCIspFwDetectorOdResults{};

    Resource::CachedDepth& depth = it.depth;
    if (pCb->testAttention) depth.Clear(); // nothing but the samples counts
    // The projector's verdict counts for half a second from when it was last told, so it is told
    // once. One that the last depths of an earlier flow have left isn't told any more.
    const std::uint64_t now = IspTimeCodeGet();
    if (now - depth.time > 500 * ISP_TIME_CODES_PER_MS)
        depth.fpdStatus = kFwDetectorFpdStatusUnknown;
    const auto fpdStatus = std::exchange(depth.fpdStatus, kFwDetectorFpdStatusUnknown);
    if (!Detectors().uxFeedback.process(depth.View(), depth.time, now, fpdStatus, it.face,
                                        obstruction, it.attention)) {
        PELLUM_ERROR(debugLevel_, "AD Error: Ux feedback processing failed!");
        status |= Attention::judgementFailed;
        clear(it.attention);
    }
    meta.odWriteResult(obstruction);
    meta.attnWriteResult(it.attention, status, debugLevel_);
    if (meta.pAttn != nullptr) meta.pAttn->writtenTime = IspTimeCodeGet();
    if (isComplete) Report(*ctx, it.attention);
    if (meta.roiAdd(kKVZChlNumber, it.region, debugLevel_) != 0)
        PELLUM_MESSAGE(debugLevel_, "roiAdd service failed");

    CPipe* const exposure = outputPipe_[out_.index(kKVZChlNumber, 0, CDCNPROC_OUTPUT_1)];
    if (exposure == nullptr)
        PELLUM_ERROR(debugLevel_, "FD2AE: pipe/buffer not available %p",
                     static_cast<void*>(exposure));
    else if (!camera::post_buffers(exposure, deliveredMessages_,
                                   {frame.refs[DcnFrame::HMETA].get()}))
        PELLUM_ERROR(debugLevel_, "%s: AD2AE full!", NameGet());
}

void CDcnAttnFiske::Report(const Context& ctx, const sCIspFwDetectorADResults& results) const {
    const Attention* const section = ctx.frame.host().section<Attention>();
    if (section == nullptr) return;
    const eKVZFlow flow = face_flow_of(*ctx.frame.meta());
    const bool isJudged = results.numResults == 1;
    const auto ms = [](std::uint64_t codes) {
        return static_cast<int>(codes / ISP_TIME_CODES_PER_MS);
    };
    const auto say =
        (flow & 0xF) == KVZ_FLOW_ATTENTION || flow >= 4 ? CLogger::Print : CLogger::Log;
    say("fr %d I Engage %d (%s %d) ux %d Q %zu score %.1f attn %d R %d D %d\n", ctx.frameId,
        results.isUserEngaged, kvzEngagementStatusStrRepFirstMatch(results.engagementStatus),
        results.engagementStatus, results.uxFeedback,
        static_cast<std::size_t>(PostProcContextOutstanding()),
        isJudged ? double{results.results[0].attnScore} : -1.0,
        isJudged ? results.results[0].hasAttn : -1, ms(section->arrivalTime),
        ms(section->writtenTime));
}
