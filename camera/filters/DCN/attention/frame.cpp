// How a frame comes in, and goes to the networks.

#include "camera/common/SysUtil.h"
#include "camera/filters/DCN/attention/Resource.h"
#include "camera/filters/PDE/patterns.h"
#include "camera/records/exposure/plans.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections.h"
#include "camera/system/traits/board_traits.h"

using Attention = sCIspMetaDataSharedAttention;

namespace {

/// Flows that only want to know whether somebody looks, once.
bool is_authentication(const sMetaData& meta) {
    const eKVZFlow flow = face_flow_of(meta);
    return flow == KVZ_FLOW_AUTHENTICATION || flow == KVZ_FLOW_AUTHENTICATION_COACHING_3DOD;
}

} // namespace

void CDcnAttnFiske::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                    std::size_t size, void* extra) {
    DcnFrame frame({buffers, count}, extra, size);
    if (pCb->bypass) return void(CLogger::Log("AD bypassed immediatly\n"));
    if (const std::size_t ch = InputPinChannel(pin); ch != kKVZChlNumber)
        return void(PELLUM_ERROR(debugLevel_, "AD frSkip: channel %zu isn't infrared", ch));
    const bool isDepth = pin == InputPinIndex(kKVZChlNumber, 0, 1);
    if (debugLevel_ >= 30)
        CLogger::Debug("MSG: ", nullptr, 0, "AD: fr from pin %zu at %llu", pin,
                       static_cast<unsigned long long>(IspTimeCodeGet()));
    attention_trace(3, 2);
    ++pCb->framesReceived;
    const HostBlock host = frame.host();
    if (count != DcnFrame::BUFFERS || !frame.IsWhole() || frame.meta() == nullptr || !host) {
        PELLUM_ERROR(debugLevel_, "AD frSkip: invalid input buffers");
        PELLUM_ERROR(debugLevel_, "Raw %p sMeta %p hMeta %p Bufs %p",
                     static_cast<void*>(frame.refs[DcnFrame::RAW].get()),
                     static_cast<void*>(frame.refs[DcnFrame::SMETA].get()),
                     static_cast<void*>(frame.refs[DcnFrame::HMETA].get()),
                     static_cast<void*>(buffers));
        return;
    }
    if (frame.number() == 0) pRes->depth.Clear();
    if (auto* const section = host.section<Attention>()) {
        if (frame.IsReplayed())
            section->header &= ~Attention::valid;
        else
            std::memset(static_cast<void*>(section), 0, sizeof(*section));
        section->arrivalTime = IspTimeCodeGet();
        frame.refs[DcnFrame::HMETA]->WriteBackSet(true);
    } else {
        PELLUM_ERROR(debugLevel_, "AD: meta data section for ATTN not enabled");
    }
    if (isDepth)
        TakeDepth(frame);
    else
        Judge(std::move(frame));
}

void CDcnAttnFiske::TakeDepth(const DcnFrame& frame) {
    const HostBlock host = frame.host();
    if (!pCb->cachesDepth || !is_authentication(*frame.meta())) return;
    const auto* const pPde = host.section<sCIspMetaDataSharedDepth>();
    if (pPde == nullptr)
        return void(PELLUM_ERROR(debugLevel_, "AD: pde meta  section (44) not enabled"));
    if (pPde->complete == 0) return;
    const std::byte* const picture = frame.small_picture();
    if (picture == nullptr)
        return void(
            PELLUM_ERROR(debugLevel_, "AD: the depths of frame %d don't fit", frame.number()));
    Resource::CachedDepth& depth = pRes->depth;
    frame.refs[DcnFrame::TARSA]->Invalidate();
    std::memcpy(depth.picture, picture, sizeof(depth.picture));
    depth.time = IspTimeCodeGet();
    depth.frame = frame.number();
    const std::int16_t fpdState = pPde->safe;
    depth.fpdStatus = fpdState == 1 ? kFwDetectorFpdStatusPassed : kFwDetectorFpdStatusFailed;
    if (auto* const section = host.section<Attention>()) {
        section->depthFrame = depth.frame;
        if (fpdState != 0) return;
        section->header |= Attention::valid | Attention::onlyDepth;
        section->uxFeedback = CISP_FW_DETECTOR_DEPTH_OBSTRUCTED;
    }
}

/// Once somebody has looked, flows that wait for it don't ask again.
bool CDcnAttnFiske::SkipsAttention(const DcnFrame& frame) const {
    const ControlBlock& cb = *pCb;
    const sMetaData& meta = *frame.meta();
    if (cb.skipAdNet) return true;
    if (cb.perfTest) return frame.number() % 2 != 0;
    return cb.skipsAfterEngagement && cb.hasEngaged &&
           meta.ae.bracketMode == AE_BRACKET_MODE_NONE && is_authentication(meta);
}

bool CDcnAttnFiske::LooksForObstruction(const Context& ctx) const {
    return pCb->forceObstruction || (camera::board_traits().sees_obstruction && !ctx.hasFace);
}

void CDcnAttnFiske::Judge(DcnFrame&& frame) {
    Resource& it = *pRes;
    const std::uint32_t number = frame.number();
    const bool skipsAttention = SkipsAttention(frame);
    if (auto* const section = frame.host().section<Attention>()) {
        section->depthFrame = it.depth.frame;
        section->header = (section->header & ~Attention::attentionSkipped) |
                          (skipsAttention ? Attention::attentionSkipped : 0u);
    }
    if (const int rc = Enable(); rc < 0)
        return FrameDone(frame, nullptr, 0);
    else if (rc == 0)
        PELLUM_WARNING(debugLevel_, "ADDCN: initialize at first frame %d", number);

    attention_trace(5, ATTENTION_TRACE_CONTEXT, number);
    const int index = PostProcContextAcquire();
    if (index < 0) {
        PELLUM_ERROR(debugLevel_, "AD frSkip: proc. context not avail. %zu",
                     static_cast<std::size_t>(PostProcContextOutstanding()));
        return FrameDone(frame, nullptr, Attention::noContext);
    }
    const auto ctxIdx = static_cast<std::uint32_t>(index);
    Context& ctx = it.ctxs[ctxIdx];
    ctx.isBio = frame.meta()->ae.bracketMode < AE_BRACKET_MODE_NONE;
    ctx.skipsAttention = skipsAttention;
    ctx.status = Attention::hadContext;
    ctx.attention = {};
    ctx.obstruction = {};
    ctx.hasFace = CDcnKVZMetaManager(frame).getOneFace(ctx.face, ctx.faceIndex);
    ctx.frame = std::move(frame);
    ctx.active = true;
    ctx.channId = kKVZChlNumber;
    ctx.frameId = number;
    std::ranges::fill(ctx.netDone, false);
    if (LooksForObstruction(ctx))
        OdFrameProcessor(ctxIdx);
    else
        AdFrameProcessor(ctxIdx);
}

void CDcnAttnFiske::AdFrameProcessor(std::uint32_t ctxIdx) {
    Context& ctx = pRes->ctxs[ctxIdx];
    if (!PreProcessor(ctx)) {
        PELLUM_MESSAGE(debugLevel_, "AD: Pre-processing failed (e.g, no face), Skip AD");
        return ContextDone(ctxIdx, ctx.status | Attention::preparationFailed);
    }
    attention_trace(5, ATTENTION_TRACE_PREPARED, ctx.frameId);
    ctx.numOfNetworks = 2;
    ctx.netIds[0] = NEXO_NET_Z415_AD;
    ctx.netIds[1] = NEXO_NET_Z415_LO;
    attention_trace(5, ATTENTION_TRACE_SUBMITTED, ctx.frameId);
    if (!Submit(ctxIdx, pRes->link, {ATTENTION_NET, LANDMARKS_NET})) FrameLost(ctxIdx);
}

void CDcnAttnFiske::OdFrameProcessor(std::uint32_t ctxIdx) {
    Context& ctx = pRes->ctxs[ctxIdx];
    if (!OdPreProcessor(ctx)) {
        PELLUM_ERROR(debugLevel_, "OD: Pre-processing failed, Skip OD");
        return ContextDone(ctxIdx, ctx.status | Attention::obstructionPreparationFailed);
    }
    ctx.numOfNetworks = 1;
    ctx.netIds[0] = NEXO_NET_Z415_OD;
    attention_trace(5, ATTENTION_TRACE_SUBMITTED, ctx.frameId);
    if (!Submit(ctxIdx, pRes->link, {OBSTRUCTION_NET})) FrameLost(ctxIdx);
}
