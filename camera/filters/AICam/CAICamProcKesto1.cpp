// The filter's life: its task, its channels, and the networks that come and go.

#include "camera/filters/AICam/CAICamProcKesto1.h"

#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/AICam/Resource.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"

CAICamProcKesto1::CAICamProcKesto1(const char* name, CObject* parent, int priority, std::uint32_t,
                                   std::size_t channels)
    : CAICamProc(name, parent, priority, channels), pRes(pellum::create<Resource>("pRes")),
      numChls(std::min(channels, kAICamV1MaxChl)) {
    constexpr std::size_t stack = 4096;
    Spawn(stack, 0, nullptr, true);
    Setup();
}

CAICamProcKesto1::~CAICamProcKesto1() {
    TearDown();
    Release();
    if (pRes->replayFile != nullptr) CSharedMemory::Free(pRes->replayFile);
}

void CAICamProcKesto1::Trace(std::uint32_t event, std::uint32_t value) {
    constexpr std::size_t group = 6;
    if (CRPCClient::instance != nullptr)
        CRPCClient::instance->TracePost2Host(group, event, value, 0, 0, 0);
}

std::size_t CAICamProcKesto1::MetaDataSize(std::size_t channel) const {
    const bool has_debug_data = channel < numChls && pCBlks[channel].metaEnableReplay;
    return has_debug_data ? kesto::size_with_debug_data : sizeof(sCIspKestoResults);
}

// --- the networks --------------------------------------------------------------------------------

/// 0: they are ready now; 1: they were. -1: there is no accelerator; the next frame asks again.
int CAICamProcKesto1::Enable() {
    if (inited && pRes->link.IsUp()) return 1;
    Release(); // of an attempt that has failed halfway, too
    if (!CNexoClient::inited[neural::link::endpoint] || Initialize() != 0) return -1;
    inited = true;
    PELLUM_MESSAGE(debugLevel_, "AICam init. done.");
    return 0;
}

void CAICamProcKesto1::StartNodes(std::size_t ch) {
    StopNodes(ch);
    AcV1AlgorithmContainer& nodes = pRes->pCtn[ch].emplace(pCBlks[ch].enableDaOnly != 0);
    nodes.StartDet();
    nodes.StartTrk();
    nodes.StartAttr();
    nodes.SetOffset({0, 0, detection_outputs});
}

void CAICamProcKesto1::StopNodes(std::size_t ch) {
    auto& nodes = pRes->pCtn[ch];
    if (!nodes) return;
    nodes->StopTrk();
    nodes->StopDet();
    nodes->StopAttr();
    nodes.reset();
}

void CAICamProcKesto1::ShowBuffers(std::size_t ch) {
    const Resource::Buffers& buffers = pRes->buffers;
    AcTrkV1NetBufferPointers& tracker = pRes->pCtn[ch]->TrkBufferPointers();
    tracker.instanceCrops.address = buffers.instanceCrops;
    tracker.exemplarCrops.address = buffers.exemplarCrops[ch];
    tracker.templates.address = buffers.templates[ch];
    tracker.netOutputs.address = buffers.netOutputs[ch];
    AcAttrV1NetBufferPointers& attributes = pRes->pCtn[ch]->AttrBufferPointers();
    attributes.inputCrops.address = buffers.attrInput;
    attributes.netOutputs = {buffers.attrOutput, buffers.attrOutputSize};
}

int CAICamProcKesto1::Initialize() {
    Resource& it = *pRes;
    NeuralLink& link = it.link;
    Trace(AICAM_TRACE_INIT);
    it.profile.startNode(PROFILE_NET_INIT, "NetInit");
    if (it.cutPipe.Create(this) != 0 || link.Load([](std::uint32_t net, bool isLoaded) {
            Trace(isLoaded ? AICAM_TRACE_NET_INIT_DONE : AICAM_TRACE_NET_INIT, net);
        }) != 0)
        return -1;
    it.profile.stopNode(PROFILE_NET_INIT);
    std::uint64_t intermediate = 0;
    for (const CNexoModelInfo& model : link.mInfo)
        intermediate = std::max(intermediate, model.intermediateBufSize);

    for (std::size_t ch = 0; ch < numChls; ++ch) {
        StartNodes(ch);
        pCBlks[ch].attrMpEn = 0x3FF;
        pCBlks[ch].trkMpEn = 0x1F;
    }

    Resource::Buffers& buffers = it.buffers;
    const AcTrkV1NetBufferPointers& trk = it.pCtn[0]->TrkBufferPointers();
    const AcAttrV1NetBufferPointers& attr = it.pCtn[0]->AttrBufferPointers();
    // A buffer is as large as the nodes and all its networks want it.
    const auto room = [&link](std::uint64_t size,
                              std::initializer_list<std::pair<eAcV1Net, std::size_t>> uses) {
        for (const auto& [net, buffer] : uses)
            size = std::max<std::uint64_t>(size, link.mInfo[net].desc.iobufs[buffer].size);
        return size;
    };
    constexpr eAcV1Net detector = AC_V1_NET_UID_DET, exemplar = AC_V1_NET_UID_TRK_EXEMPLAR,
                       xcorr = AC_V1_NET_UID_TRK_XCORR, describer = AC_V1_NET_UID_ATTR;
    constexpr std::uint32_t detInput =
        kAICamV1DetInputHeight * CutPipe::Stride(kAICamV1DetInputWidth);
    buffers.attrOutputSize =
        static_cast<std::uint32_t>(room(attribute_output_bytes, {{describer, 2}}));
    NeuralLink::Request requests[6 + 3 * kAICamV1MaxChl] = {
        {&buffers.detInput, room(detInput, {{detector, 1}})},
        {&buffers.detOutput, link.mInfo[0].outputBufSize},
        {&buffers.intermediate, intermediate},
        {&buffers.instanceCrops, room(trk.instanceCrops.bytes, {{xcorr, 1}})},
        {&buffers.attrInput, room(attr.inputCrops.bytes, {{describer, 1}})},
        {&buffers.attrOutput, buffers.attrOutputSize}};
    std::size_t count = 6;
    for (std::size_t ch = 0; ch < numChls; ++ch) {
        requests[count++] = {&buffers.templates[ch],
                             room(trk.templates.bytes, {{exemplar, 2}, {xcorr, 2}})};
        requests[count++] = {&buffers.exemplarCrops[ch],
                             room(trk.exemplarCrops.bytes, {{exemplar, 1}})};
        requests[count++] = {&buffers.netOutputs[ch], room(trk.netOutputs.bytes, {{xcorr, 3}})};
    }
    it.profile.startNode(PROFILE_MALLOC, "IpcMalloc");
    if (link.Allocate({requests, count}) != 0) return -1;
    it.profile.stopNode(PROFILE_MALLOC);
    for (std::size_t ch = 0; ch < numChls; ++ch)
        ShowBuffers(ch);
    Trace(AICAM_TRACE_INIT_DONE);
    return 0;
}

void CAICamProcKesto1::Release() {
    for (std::size_t ch = 0; ch < numChls; ++ch)
        StopNodes(ch);
    pRes->link.Release();
    inited = false;
}

// --- channels ------------------------------------------------------------------------------------

void CAICamProcKesto1::ChannelStarted(std::size_t ch) {
    PELLUM_CHECK_TEXT(ASSERT, "ch < pRes->numChls", ch < numChls);
    ControlBlock& cb = pCBlks[ch];
    if (cb.startCount++ == 0) {
        cb.framesIn = cb.framesAccepted = cb.lastFrameNumber = cb.scheduleCounter = 0;
        cb.lastFrameTime = 0;
        cb.startTime = IspTimeCodeGet();
        cb.isTracking = false;
    }
    CAICamProc::ChannelStarted(ch);
    if (debugLevel_ >= 40) CLogger::Debug("MSG: ", nullptr, 0, "AiCam ch %zu start", ch);
}

void CAICamProcKesto1::ChannelStopped(std::size_t ch) {
    PELLUM_CHECK_TEXT(ASSERT, "ch < pRes->numChls", ch < numChls);
    ControlBlock& cb = pCBlks[ch];
    if (cb.startCount != 0) --cb.startCount;
    if (debugLevel_ >= 50) {
        const std::uint64_t now = IspTimeCodeGet();
        const double elapsed = double(now - cb.startTime) / ISP_TIME_CODES_PER_MS;
        CLogger::Print("KESTO stop %llx (ch %zu), elapsed %.3fms, Rsvd %d, frameCount %d, "
                       "%.3fms/frame\n",
                       static_cast<unsigned long long>(now), ch, elapsed, cb.framesIn,
                       cb.scheduleCounter, elapsed / (cb.scheduleCounter + 1));
    }
    if (cb.privDebug) pRes->profile.summary(50);
    pRes->profile.clear();
    CAICamProc::ChannelStopped(ch);
}
