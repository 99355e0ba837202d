#include "camera/filters/DCN/CDcnProcFiske.h"

#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/filters/DCN/NeuralLink.h"
#include "pellum/filters/CPipe.h"
#include "pellum/make.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

#include <cstring>

namespace {
// Where finished contexts come in.
constexpr std::size_t finished_channel = 3, finished_pin = 3;
constexpr int finished_depth = 2 * CDcnProcFiske::kMaxQueueSize;
} // namespace

CDcnProcFiske::CDcnProcFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                             std::size_t channels, std::uint32_t queueSize)
    : CDcnProc(name, parent, priority, msgCount, channels),
      semaProcDone_(CSemaphorePool::Instance()->ObjectAcquire()), queueSize_(queueSize) {
    PELLUM_CHECK(ASSERT, queueSize <= kMaxQueueSize);
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    PELLUM_CHECK(ASSERT, semaProcDone_ != (SEMA)0);
    Spawn(4096, 1, &semaProcDone_, true);
    Setup();
    hPipe_ = pellum::create<CPipe>("hPipe_ != 0", "PostProcPipe", this, finished_depth);
    const int ret = BindInput(finished_channel, 0, finished_pin, hPipe_);
    PELLUM_CHECK(ASSERT, ret == 0);
    pCtxPool_.emplace(queueSize);
}

CDcnProcFiske::~CDcnProcFiske() {
    if (CNexoClient::instance != nullptr) CNexoClient::instance->UnRegIpcSapCallBack(this);
    pCtxPool_.reset();
    if (BindInput(finished_channel, 0, finished_pin, nullptr) != 0)
        CLogger::Debug("MSG: ", nullptr, 0, "BindInput failed");
    delete hPipe_;
}

void CDcnProcFiske::ChannelStarted(std::size_t ch) {
    PELLUM_CHECK(ASSERT, ch < CDCNPROC_CHANNEL_TOT);
    CDcnProc::ChannelStarted(ch);
}

void CDcnProcFiske::ChannelStopped(std::size_t ch) {
    PELLUM_CHECK(ASSERT, ch < CDCNPROC_CHANNEL_TOT);
    CDcnProc::ChannelStopped(ch);
}

int CDcnProcFiske::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                void* arguments) {
    static constexpr camera::Handlers<3> handlers{
        dcn_command::PropertyWrite.on<&CDcnProcFiske::CmdPropertyWrite>(),
        dcn_command::PropertyRead.on<&CDcnProcFiske::CmdPropertyRead>(),
    };
    if (const auto handler = handlers[opcode])
        handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    else
        CLogger::Print("DCN Unrecognized CMD\n");
    return 0;
}

// --- contexts ------------------------------------------------------------------------------------

int CDcnProcFiske::PostProcContextAcquire() {
    const std::size_t index = pCtxPool_->Get();
    return index == CIndexPool::invalidIndex ? -1 : static_cast<int>(index);
}

int CDcnProcFiske::PostProcContextOutstanding() const {
    if (pCtxPool_) return static_cast<int>(pCtxPool_->Outstanding());
    CLogger::Debug("MSG: ", nullptr, 0, "DCN: context pool not init.");
    return -1;
}

void CDcnProcFiske::NetProcDone(void* pData, std::size_t, void* pContext) {
    PELLUM_CHECK(ASSERT, NULL != pData);
    PELLUM_CHECK(ASSERT, NULL != pContext);
    if (CDebugUtility::InstanceDbgLevel() >= 40)
        CLogger::Debug("MSG: ", nullptr, 0, "CDcnProcFiske::NetProcDone");
    static_cast<CDcnProcFiske*>(pContext)->NetDone(
        static_cast<const sNexoIpcProgramCallParam*>(pData)->progCallPacket);
}

/// On the client's task. What an answer names comes from another firmware.
void CDcnProcFiske::NetDone(const sNexoIpcProgCallSubPacket& answer) {
    const std::uint32_t netId = answer.builtinProgramId, ctxIdx = answer.frmCtxId;
    if (ctxIdx >= queueSize_ || netId >= NEXO_NET_TOT) {
        PELLUM_ERROR(debugLevel_, "%s: an answer of network %d for context %d", NameGet(), netId,
                     ctxIdx);
        return;
    }
    FrameContext& ctx = ctxs(ctxIdx);
    if (!isUnderWay_[ctxIdx] || answer.frameNbr != static_cast<std::uint16_t>(ctx.frameId)) {
        PELLUM_WARNING(debugLevel_, "%s: an answer for frame %d comes too late", NameGet(),
                       answer.frameNbr);
        return;
    }
    if (answer.hdr.cmd == CNexoClient::unserved) return PostBack(ctxIdx);
    ctx.doneTime = IspTimeCodeGet();
    ctx.netDone[netId] = true;
    if (CDebugUtility::InstanceDbgLevel() >= 30)
        CLogger::Debug("MSG: ", nullptr, 0, "AD NetProcDone Msg ctx %zu netId %d fr %d",
                       std::size_t{ctxIdx}, netId, answer.frameNbr);

    if (ctx.IsComplete()) PostBack(ctxIdx);
}

bool CDcnProcFiske::FrameContext::IsComplete() const {
    return std::ranges::all_of(std::span(netIds, numOfNetworks), [this](std::uint32_t id) {
        PELLUM_CHECK_TEXT(ASSERT, "ctx.netIds[i] < NEXO_NET_TOT", id < NEXO_NET_TOT);
        return netDone[id];
    });
}

/// The pipe has room for every context, so nobody ever waits for the filter.
void CDcnProcFiske::PostBack(std::uint32_t ctxIdx) {
    if (isUnderWay_[ctxIdx].exchange(false) && hPipe_->Post(&ctxs(ctxIdx).msg, 0) != 0)
        PELLUM_WARNING(debugLevel_, "Dcn post processing pipe full");
}

void CDcnProcFiske::LinkGone() {
    for (std::uint32_t ctxIdx = 0; ctxIdx < queueSize_; ++ctxIdx)
        PostBack(ctxIdx);
}

bool CDcnProcFiske::Submit(std::uint32_t ctxIdx, const NeuralLink& link,
                           std::initializer_list<std::uint32_t> networks) {
    FrameContext& ctx = ctxs(ctxIdx);
    const FrameContext::Id id = {ctxIdx, ctx.frameId};
    ctx.msg.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(id));
    std::memcpy(ctx.msg.data.bytes, &id, sizeof(id));
    ctx.submitTime = ctx.doneTime = IspTimeCodeGet();
    isUnderWay_[ctxIdx] = true;
    for (std::uint32_t netIdx = 0; const std::uint32_t network : networks)
        if (!link.IsUp() ||
            NetProcessor(ctx, ctxIdx, link.mInfo[network], link.Memory(), netIdx++) != 0)
            return !isUnderWay_[ctxIdx].exchange(false); // else it is in the pipe already
    return true;
}

bool CDcnProcFiske::TakeBack(int timeout) {
    pellumMsg message;
    if (hPipe_->Pend(&message, timeout) != 0) return false;
    FrameLost(camera::load<FrameContext::Id>(message.data.bytes).ctxIdx);
    return true;
}

bool CDcnProcFiske::Drain() {
    constexpr int patience = 1000;
    while (PostProcContextOutstanding() > 0)
        if (!TakeBack(patience)) {
            LinkGone();
            while (TakeBack(0)) {
            }
            return false;
        }
    return true;
}

void CDcnProcFiske::DataProcessor(std::size_t, std::size_t size, void* data) {
    PELLUM_CHECK(PRE, size == sizeof(FrameContext::Id));
    const auto [ctxIdx, frameId] = camera::load<FrameContext::Id>(data);
    PELLUM_CHECK_TEXT(ASSERT, "ctxIdx >=0 && ctxIdx < kQueueSize", ctxIdx < queueSize_);
    const FrameContext& ctx = ctxs(ctxIdx);
    PELLUM_CHECK(ASSERT, ctx.frameId == frameId);
    if (!ctx.IsComplete())
        FrameLost(ctxIdx);
    else if (PostProcessor(ctxIdx) < 0)
        CLogger::Debug("MSG: ", nullptr, 0, "Net post-processing failed");
}
