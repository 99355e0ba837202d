// The filter's life: its channel, its frames' contexts, and the networks that come and go.

#include "camera/filters/DCN/attention/CDcnAttnFiske.h"

#include "arch/round_up.h"
#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/DCN/attention/Resource.h"
#include "camera/filters/DCN/devices.h"
#include "pellum/make.h"

// Brings the networks up on demand, lets them go, and keeps the contexts of frames in flight.
// Enable() clears away what an earlier link has left, loads the networks and cuts one shared block
// into the contexts' buffers; isEnabled turns true near its end, so a failure midway leaves it
// false and the next call begins anew. When the channel stops, the networks are drained first, and
// the block is abandoned if they stay silent.
void attention_trace(std::uint32_t type, std::uint32_t event, std::uint32_t frame) {
    if (CRPCClient::instance != nullptr)
        CRPCClient::instance->TracePost2Host(CDcnAttnFiske::kKVZChlNumber, type, event, frame, 0,
                                             0);
}

CDcnAttnFiske::CDcnAttnFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                             std::size_t channels)
    : CDcnProcFiske(name, parent, priority, msgCount, channels),
      pCb(pellum::create<ControlBlock>("pCb")), pRes(pellum::create<Resource>("pRes", *this)) {
    PELLUM_TRACE(debugLevel_, " %s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

CDcnAttnFiske::~CDcnAttnFiske() {
    // Both calls belong here and not in the base's destructor: by then pRes is gone, and the
    // overrides of ctxs() and FrameLost() can't be reached any more.
    TearDown();
    Release();
}

// --- the networks --------------------------------------------------------------------------------

/// 0: they are ready now; 1: they were. -1: there is no accelerator; the next frame asks again.
int CDcnAttnFiske::Enable() {
    Resource& it = *pRes;
    NeuralLink& link = it.link;
    // The flag alone isn't enough: the host can end the link on another task after the flag was
    // set.
    if (it.isEnabled && link.IsUp()) return 1;
    // What the link's end has left behind comes back first: it has the old memory's addresses.
    if (PostProcContextOutstanding() != 0 || !CNexoClient::inited[neural::link::endpoint])
        return -1;
    Release();
    if (it.cropPipe.Create(this) != 0 || link.Load() != 0) return -1;

    constexpr std::uint64_t scratch_granule = 16384;
    // One scratch area serves all networks in all contexts, so the largest demand counts and not
    // the sum. That holds while no two networks run at once.
    std::uint64_t scratch = 0, scratchSize = 0;
    for (const std::uint32_t net : {ATTENTION_NET, LANDMARKS_NET, OBSTRUCTION_NET}) {
        const CNexoModelInfo& model = link.mInfo[net];
        scratchSize = std::max(scratchSize, model.intermediateBufSize);
        if (debugLevel_ >= 40)
            CLogger::Debug("MSG: ", nullptr, 0, "model[%d] bufsize [%zu %zu %zu]", net,
                           static_cast<std::size_t>(model.inputBufSize),
                           static_cast<std::size_t>(model.intermediateBufSize),
                           static_cast<std::size_t>(model.outputBufSize));
    }
    // A buffer that two networks share takes the largest of both models' sizes and the container's
    // own: 100 and 300 with a least size of 200 give 300.
    const auto input = [&link](eAttentionNet net, std::uint64_t least) {
        return std::max(link.mInfo[net].inputBufSize, least);
    };
    const auto output = [&link](eAttentionNet net, std::uint64_t least) {
        return std::max(link.mInfo[net].outputBufSize, least);
    };
    using Container = KvzAttnAlgoContainer;
    // Four buffers for each context and the scratch area: a fifth buffer needs a larger array.
    NeuralLink::Request requests[4 * kQueueSize + 1];
    std::size_t count = 0;
    for (Context& ctx : it.ctxs) {
        requests[count++] = {&ctx.inputs[0],
                             input(ATTENTION_NET, input(OBSTRUCTION_NET, Container::input_bytes))};
        requests[count++] = {&ctx.inputs[1], input(LANDMARKS_NET, Container::input_bytes)};
        requests[count++] = {
            &ctx.outputs[0],
            output(ATTENTION_NET, output(OBSTRUCTION_NET, Container::obstruction_bytes))};
        requests[count++] = {&ctx.outputs[1], output(LANDMARKS_NET, Container::landmark_bytes)};
    }
    requests[count++] = {&scratch, arch::round_up(scratchSize, scratch_granule)};
    if (link.Allocate({requests, count}) != 0) return -1;
    for (Context& ctx : it.ctxs)
        ctx.intermediate = scratch;
    it.isEnabled = true;
    it.detectors.reset(); // the next ones begin with the switches as they are now
    CLogger::Log("AD init. done.\n");
    return 0;
}

// Don't keep the reference: Enable() resets the detectors when it brings the networks back, and
// singleFrameMode is read again at the next use.
KvzAttnAlgoContainer& CDcnAttnFiske::Detectors() {
    std::optional<KvzAttnAlgoContainer>& it = pRes->detectors;
    if (!it) it.emplace().initialize(this_device(debugLevel_), pCb->singleFrameMode);
    return *it;
}

void CDcnAttnFiske::Release() {
    pRes->isEnabled = false;
    pRes->link.Release();
}

// --- contexts ------------------------------------------------------------------------------------

CDcnProcFiske::FrameContext& CDcnAttnFiske::ctxs(std::uint32_t index) {
    PELLUM_CHECK_TEXT(ASSERT, "id >= 0 && id < kAttnQueueSize", index < kQueueSize);
    return pRes->ctxs[index];
}

/// While the channel runs, the frame still gets its answer.
void CDcnAttnFiske::FrameLost(std::uint32_t ctxIdx) {
    Context& ctx = pRes->ctxs[ctxIdx];
    if (channelStarted_[kKVZChlNumber]) return ContextDone(ctxIdx, ctx.status);
    // Tidied up before the return, since the context may then be handed out for another frame.
    ctx.frame = {};
    ctx.active = false;
    const int rc = PostProcContextReturn(ctxIdx);
    PELLUM_CHECK(ASSERT, rc == 0);
}

// --- channels ------------------------------------------------------------------------------------

void CDcnAttnFiske::ChannelStarted(std::size_t ch) {
    if (ch == kKVZChlNumber) {
        CLogger::Log("AD ChannelStarted %zu at 0x%llx\n", ch,
                     static_cast<unsigned long long>(IspTimeCodeGet()));
        // What the last run has gathered mustn't count in the new one, so it goes before the base
        // class starts the channel.
        pCb->hasEngaged = false;
        pRes->depth.Clear();
    }
    CDcnProcFiske::ChannelStarted(ch);
}

void CDcnAttnFiske::ChannelStopped(std::size_t ch) {
    if (ch == kKVZChlNumber) {
        CLogger::Log("AD ChannelStopped %zu at 0x%llx\n", ch,
                     static_cast<unsigned long long>(IspTimeCodeGet()));
        if (const int left = PostProcContextOutstanding(); left != 0)
            PELLUM_WARNING(debugLevel_, "AD Outstanding Ctx %zu", static_cast<std::size_t>(left));
        if (!Drain()) {
            PELLUM_ERROR(debugLevel_, "AD: the networks don't answer");
            // Abandon() has to precede Release(): a silent network may still write to the block,
            // so it mustn't be given back with the rest. The next Enable() then loads the networks
            // anew.
            pRes->link.Abandon();
            Release();
        }
        pRes->profile.summary(debugLevel_ >= 30 ? 50 : 0);
        pRes->profile.clear();
    }
    CDcnProcFiske::ChannelStopped(ch);
}
