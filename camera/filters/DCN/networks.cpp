// How a filter comes to its networks, and calls them.

#include "camera/common/CDebugUtility.h"
#include "camera/filters/DCN/CDcnProcFiske.h"

const std::uint32_t kNexoModelContracts::versions[NEXO_NET_TOT] = {
    0x030D0000, 0x00000000, 0x030D0000, 0x010A0000, 0x01070002, 0x01020000, 0x01020000, 0x01010703,
    0x01020000, 0x01080700, 0x01030700, 0x01030700, 0x01010703, 0x01040000, 0x01010500,
};

namespace {

CNexoClient* client() {
    CNexoClient* const it =
        CNexoClient::inited[neural::link::endpoint] ? CNexoClient::instance : nullptr;
    if (it == nullptr) PELLUM_ERROR(CDebugUtility::InstanceDbgLevel(), "nexoclient not ready");
    return it;
}

} // namespace

int CDcnProcFiske::NetInitialize(CNexoModelInfo& mInfo, CNexoClient::Callback callback,
                                 void* context, CNexoClient::DownCallback downCallback) {
    CNexoClient* const nexo = client();
    if (nexo == nullptr) return -1;
    const int level = CDebugUtility::InstanceDbgLevel();
    const std::uint32_t user = mInfo.userId, id = mInfo.builtinProgramId;
    constexpr auto sap = neural::link::sap;
    PELLUM_CHECK(PRE, id < NEXO_NET_TOT);

    nexo->RegIpcSapCallBack(user, sap, callback, context, downCallback);
    sNexoProgramDescription& progDesc = mInfo.desc = {};
    if (nexo->GetProgramDescription(user, sap, id, &progDesc) != 0) return -1;
    if (const std::uint32_t expected = kNexoModelContracts::versions[id];
        progDesc.version != expected)
        PELLUM_WARNING(level, "Net %d Ver. mismatch 0x%x (need) vs. 0x%x (get)", id, expected,
                       progDesc.version);
    if (level >= 30)
        CLogger::Debug("MSG: ", nullptr, 0, "Prog Desc, numBuf %d", progDesc.numIoBuffers);

    if (nexo->LoadProgram(user, sap, id, &mInfo.ctx) != 0) return -1;
    if (level >= 30)
        CLogger::Debug("MSG: ", nullptr, 0, "Load Programe, progId %d procId %d",
                       mInfo.ctx.programId, mInfo.ctx.processId);
    // The description is another firmware's.
    if (InfoProgramDesc(progDesc, mInfo, level >= 30 ? 50 : 0) && mInfo.ctx.programId >= 0 &&
        mInfo.ctx.processId >= 0)
        return 0;
    PELLUM_ERROR(level, "Net %d can't be called", id);
    return -1;
}

sNexoIpcProgramCallParam network_call(const CNexoModelInfo& mInfo, std::uint32_t memoryIndex,
                                      std::span<const std::uint64_t> buffers,
                                      std::uint32_t procedure, std::uint32_t ctxIdx,
                                      std::uint32_t frameId) {
    sNexoIpcProgramCallParam ipcCfg;
    ipcCfg.bufNbr = mInfo.desc.numIoBuffers + 1; // the client puts the program before them
    PELLUM_CHECK(ASSERT, ipcCfg.bufNbr <= maxNexoIpcBufMsg);
    PELLUM_CHECK(ASSERT, ctxIdx <= 255);
    for (std::uint32_t j = 0; j < mInfo.desc.numIoBuffers; ++j) {
        ipcCfg.bufIndex[j + 1] = memoryIndex;
        ipcCfg.bufSize[j + 1] = mInfo.desc.iobufs[j].size;
        if (j < buffers.size()) ipcCfg.bufAddr[j + 1] = reinterpret_cast<void*>(buffers[j]);
    }
    sNexoIpcProgCallSubPacket& packet = ipcCfg.progCallPacket;
    packet.hdr = {0, neural::link::call, mInfo.userId, sizeof(packet)};
    packet.builtinProgramId = mInfo.builtinProgramId;
    packet.frameNbr = static_cast<std::uint16_t>(frameId);
    packet.frmCtxId = static_cast<std::uint16_t>(ctxIdx);
    packet.procedureId = procedure;
    return ipcCfg;
}

int CDcnProcFiske::NetProcessor(FrameContext& ctx, std::uint32_t ctxIdx,
                                const CNexoModelInfo& mInfo,
                                const CNexoSharedMemoryHandle& sharedMemory, std::uint32_t netIdx) {
    PELLUM_CHECK(PRE, ctx.channId < CDCNPROC_CHANNEL_TOT);
    PELLUM_CHECK(PRE, ctx.numOfNetworks <= maxNumDcnPerRequest);
    PELLUM_CHECK(PRE, netIdx < maxNumDcnPerRequest);
    CNexoClient* const nexo = client();
    if (nexo == nullptr) return -1;

    std::uint64_t buffers[maxNexoIpcBufMsg] = {};
    for (std::size_t j = 0; j < std::min<std::size_t>(mInfo.desc.numIoBuffers, maxNexoIpcBufMsg);
         ++j) {
        const std::uint32_t type = mInfo.desc.iobufs[j].type;
        if (type == eCQelBufferDescriptorType_InputBuffer) buffers[j] = ctx.inputs[netIdx];
        if (type == eCQelBufferDescriptorType_OutputBuffer) buffers[j] = ctx.outputs[netIdx];
        if (type == eCQelBufferDescriptorType_IntermediateBuffer) buffers[j] = ctx.intermediate;
    }
    sNexoIpcProgramCallParam& ipcCfg = ctx.ipcCfg[netIdx] =
        network_call(mInfo, sharedMemory.index, buffers, 0, ctxIdx, ctx.frameId);
    if (CDebugUtility::InstanceDbgLevel() >= 40) {
        const sNexoIpcProgCallSubPacket& packet = ipcCfg.progCallPacket;
        CLogger::Print("ipcCfg: cmd %d userId %d size %d builtinProgramId %d frmCtxId %d frameNbr "
                       "%d\n",
                       packet.hdr.cmd, packet.hdr.userId, packet.hdr.size, packet.builtinProgramId,
                       packet.frmCtxId, packet.frameNbr);
        CLogger::Debug("MSG: ", nullptr, 0, "Start CallProc");
    }
    return nexo->CallProcedure(mInfo.userId, neural::link::sap, mInfo.builtinProgramId, &ipcCfg);
}
