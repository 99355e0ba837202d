// The filter's life: its channel, its frames' contexts, and the network that comes and goes.

#include "camera/filters/DCN/faces/CFDDcnProcFiske.h"

#include "camera/common/SysUtil.h"
#include "camera/filters/DCN/devices.h"
#include "camera/filters/DCN/faces/Resource.h"
#include "camera/filters/DCN/faces/face_network.h"
#include "pellum/make.h"

CFDDcnProcFiske::CFDDcnProcFiske(const char* name, CObject* parent, int priority,
                                 std::size_t msgCount, std::size_t channels)
    : CDcnProcFiske(name, parent, priority, msgCount, channels, kFDQueueSize),
      pCb(pellum::create<ControlBlock>("pCb")), pRes(pellum::create<Resource>("pRes", *this)) {
    PELLUM_TRACE(debugLevel_, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

CFDDcnProcFiske::~CFDDcnProcFiske() {
    TearDown();
    Release();
}

// --- the network ---------------------------------------------------------------------------------

/// 0: it is ready now; 1: it was. -1: there is no accelerator, or no model for this device; the
/// next frame asks again.
int CFDDcnProcFiske::Enable() {
    Resource& it = *pRes;
    if (it.isEnabled && it.link.IsUp()) return 1;
    // What the link's end has left behind comes back first: it has the old memory's addresses.
    if (PostProcContextOutstanding() != 0 || !CNexoClient::inited[neural::link::endpoint])
        return -1;
    // A host may ask for its other cameras' faces alone, but means these, too.
    const SysPlatformId device = this_device(debugLevel_);
    if (device < 2 || device > 12) {
        PELLUM_WARNING(debugLevel_, "FD: the model isn't made for device %d", device);
        return -1;
    }
    Release();
    const std::uint64_t start = IspTimeCodeGet();
    if (it.link.Load() != 0) return -1;

    const CNexoModelInfo& model = it.link.mInfo[0];
    std::uint64_t scratch = 0;
    NeuralLink::Request requests[2 * kFDQueueSize + 1];
    std::size_t count = 0;
    for (FrameContext& ctx : it.ctxs) {
        requests[count++] = {&ctx.inputs[0], std::max(model.inputBufSize, face_network::size)};
        requests[count++] = {&ctx.outputs[0], std::max(model.outputBufSize, face_network::size)};
    }
    requests[count++] = {&scratch, model.intermediateBufSize};
    if (it.link.Allocate({requests, count}) != 0) return -1;
    for (FrameContext& ctx : it.ctxs)
        ctx.intermediate = scratch;

    const bool rc = it.postProcessor.start(fwDetectorFaceModel, pCb->oc, it.state,
                                           pCb->singleFrameMode, pCb->fovInForce, device);
    PELLUM_CHECK_TEXT(ASSERT, "FD post-proc faile to start", rc);
    it.isEnabled = true;
    if (debugLevel_ >= 40)
        CLogger::Debug("MSG: ", nullptr, 0, "FDDCN: model enabled %.3fms\n",
                       double(IspTimeCodeGet() - start) / ISP_TIME_CODES_PER_MS);
    CLogger::Log("FD init. done.\n");
    return 0;
}

void CFDDcnProcFiske::Release() {
    Resource& it = *pRes;
    if (std::exchange(it.isEnabled, false)) it.postProcessor.stop();
    it.link.Release();
}

// --- contexts ------------------------------------------------------------------------------------

CDcnProcFiske::FrameContext& CFDDcnProcFiske::ctxs(std::uint32_t index) {
    PELLUM_CHECK_TEXT(ASSERT, "ctxIdx < kFDQueueSize && ctxIdx >= 0", index < kFDQueueSize);
    return pRes->ctxs[index];
}

void CFDDcnProcFiske::FrameLost(std::uint32_t ctxIdx) {
    pRes->ctxs[ctxIdx].log->flags |= FrameLog::drained;
    Finish(ctxIdx);
}

void CFDDcnProcFiske::Finish(std::uint32_t ctxIdx) {
    Resource::Context& ctx = pRes->ctxs[ctxIdx];
    ctx.log->release = IspTimeCodeGet();
    ctx.frame = {};
    ctx.active = false;
    const int rc = PostProcContextReturn(ctxIdx);
    PELLUM_CHECK(ASSERT, rc == 0);
}

// --- channels ------------------------------------------------------------------------------------

void CFDDcnProcFiske::ChannelStarted(std::size_t ch) {
    if (ch == kKVZChlNumber) {
        ControlBlock& cb = *pCb;
        cb.statistics = {};
        cb.hasWarnedOfFov = false;
        cb.lastFrame[0] = cb.lastFrame[1] = {};
        cb.outputPathUUID = IspCounterMicrosecondsGet();
        pRes->frameLog.Clear();
        CLogger::Print("FD ChannelStarted %zu at 0x%llx\n", ch,
                       static_cast<unsigned long long>(cb.outputPathUUID));
    }
    CDcnProcFiske::ChannelStarted(ch);
}

void CFDDcnProcFiske::ChannelStopped(std::size_t ch) {
    if (ch == kKVZChlNumber) {
        CLogger::Print("FD ChannelStopped %zu at 0x%llx\n", ch,
                       static_cast<unsigned long long>(IspTimeCodeGet()));
        if (const int left = PostProcContextOutstanding(); left != 0)
            PELLUM_WARNING(debugLevel_, "FD Outstanding Ctx %zu", static_cast<std::size_t>(left));
        if (!Drain()) {
            PELLUM_ERROR(debugLevel_, "FD: the network doesn't answer");
            pRes->link.Abandon();
            Release();
        }
        if (pCb->showLogsAtStop) pRes->frameLog.Show(true);
    }
    CDcnProcFiske::ChannelStopped(ch);
}

int CFDDcnProcFiske::Info() const {
    CDcnProcFiske::Info();
    return pRes->frameLog.Show(true);
}
