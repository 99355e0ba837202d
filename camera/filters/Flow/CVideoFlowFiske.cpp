#include "camera/filters/Flow/CVideoFlowFiske.h"

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/drivers/RegisterBlock.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/filters/CPipe.h"

namespace {

eDataSource usual_source(eFlowPipelineMode mode, std::uint32_t chId) {
    switch (mode) {
    case FLOW_PPL_MODE_RAW2YUV:
    case FLOW_PPL_MODE_STILL_CAPTURE:
        return eDataSource{DATA_SOURCE_VELMO_SENS0_DMA + chId};
    case FLOW_PPL_MODE_YUV2YUV:
    case FLOW_PPL_MODE_BES_BYPASS:
        return DATA_SOURCE_VELMO_BES_PROC_DMA;
    case FLOW_PPL_MODE_BYPASS_ALL:
        return DATA_SOURCE_VELMO_SENS0_DMA;
    case FLOW_PPL_MODE_YUV_REPLAY:
        return eDataSource{sFlowBaseInputConfig::keepSource};
    case FLOW_PPL_MODE_SIF2BES_BIT_PERFECT:
        return DATA_SOURCE_VELMO_SENS1_DMA;
    }
    PELLUM_CHECK(ASSERT, 0);
}

/// Creates all channels that a job may use, so that no frame has to allocate one.
void create_channels(CISPLogicalDMAManagerFiske& manager) {
    constexpr std::uint32_t sources[] = {18, 19, 20, 21, 39};
    constexpr std::uint32_t destinations[] = {564, 565, 566, 567, 570, 571, 574, 575, 576, 577,
                                              578, 579, 580, 581, 582, 583, 584, 585, 588, 589};
    for (const std::uint32_t source : sources)
        manager.DisableAllDMABySource(eDataSource{source});
    for (const std::uint32_t destination : destinations)
        manager.DisableAllDMAByDestination(eDataDestination{destination});
}

} // namespace

CVideoFlowFiske::CVideoFlowFiske(const char* name, CObject* parent, int priority,
                                 std::size_t inChannels, std::size_t outChannels)
    : CFlowBase(name, parent, priority, inChannels, outChannels, FLOWBASE_INPUT_TOT,
                VFLOWFISKE_OUTPUT_TOT, VFLOWFISKE_BUFFER_POOL_TOT) {
    PELLUM_FLOW(debugLevel_, " inChannels=%ld, outChannels=%ld", inChannels, outChannels);
    const SEMA signals[] = {jobSignal_, partnerTimer_.Signal()};
    Spawn(9216, std::size(signals), signals, true);
}

void CVideoFlowFiske::SetupChannel(Channel& channel, const sFlowBaseSetupInfo& info) {
    auto* const pClient = static_cast<CIspEngineClientFiske*>(info.pClient);
    const eDataSource usual = usual_source(info.pplMode, channel.chId);
    channel.pClient = pClient;
    channel.settings.dataSource =
        info.input.dataSrc == info.input.keepSource ? usual : eDataSource{info.input.dataSrc};
    channel.maxPendingFrames = info.pplMode == FLOW_PPL_MODE_STILL_CAPTURE ? 8 : 5;
    pClient->Unmask(INTERRUPT_SRC_SOURCE_DONE);
    if (info.pplMode != FLOW_PPL_MODE_BYPASS_ALL)
        channel.callbackId = pClient->InterruptRegister(
            INTERRUPT_SRC_SOURCE_DONE, IspEngineCallback, static_cast<CFlowBase*>(this));
    for (flow::DmaManager& record : channel.dmaMgr) {
        CISPLogicalDMAManagerFiske* pDmaManager = nullptr;
        const unsigned int dmaMgrId = pClient->DmaManagerGet(&pDmaManager);
        PELLUM_CHECK(ASSERT, dmaMgrId != pClient->invalid_id);
        create_channels(*pDmaManager);
        record = {pDmaManager, dmaMgrId, false};
    }
}

void CVideoFlowFiske::FinishJobs(Channel& channel) {
    if (channel.jobPendingCnt != 0) AwaitPendingJobs(channel);
    while (!channel.pplInfoQ.empty()) {
        Job& job = channel.pplInfoQ.pop();
        LeaveEngine(channel, job);
        FreePplResource(channel, job);
    }
    while (!channel.inputFrameBufQ.empty())
        DropFrame(channel);
    while (!channel.pplInfoQ2nd.empty())
        FreePplResource(channel, channel.pplInfoQ2nd.pop());
    channel.jobPendingCnt = channel.pendingFrmCount = 0;
}

/// Serves nothing but this channel's completions meanwhile.
void CVideoFlowFiske::AwaitPendingJobs(Channel& channel) {
    constexpr int rounds = 150, ticks = 20;
    PELLUM_MESSAGE(level_.commands, "jobPendingCnt=%d, jobQSize=%ld", channel.jobPendingCnt,
                   channel.pplInfoQ.size());
    Post(channel, EVENT_STOPPING_FLOW);
    CPipe* const pipe = inputPipe_[in_.index(channel.chId, 0, FLOWBASE_INPUT_JOB_DONE)];
    for (int round = 0; round < rounds && channel.jobPendingCnt != 0 && pipe != nullptr; ++round) {
        pellumMsg message;
        if (pipe->Pend(&message, ticks) != 0) continue;
        PELLUM_CHECK_TEXT(ASSERT, "PELLUMMSG_TYPE_GET(&currMsg) == PELLUMMSG_TYPE_CMD",
                          message.kind() == pellumMsgKind::command);
        CmdProcessor(message.command.opcode, message.size(), 0, message.command.arguments);
    }
    if (channel.jobPendingCnt != 0)
        PELLUM_ERROR(debugLevel_, "No response from ispEngine for ch=%d!!!\n", channel.chId);
    Post(channel, channel.jobPendingCnt == 0 ? EVENT_ISP_JOBDONE : EVENT_ISP_ERR);
}

void CVideoFlowFiske::ExitChannel(Channel& channel) {
    CIspEngineClientFiske& client = *std::exchange(channel.pClient, nullptr);
    if (channel.callbackId != 0) client.InterruptUnregister(std::exchange(channel.callbackId, 0));
    client.Mask(INTERRUPT_SRC_SOURCE_DONE);
    for (const flow::DmaManager& record : channel.dmaMgr)
        client.DmaManagerReturn(record.dmaMgrId, true);
}

// --- debugging -----------------------------------------------------------------------------------

/// Offsets from 0x100000 on are the second bank's. Without a count it goes to the end of the map.
void CVideoFlowFiske::DumpHWRegisters(Channel& channel, std::uint32_t startOffset,
                                      std::uint32_t regCnt, bool direct) {
    constexpr std::uint32_t bank_size = QISP_BASE_ADDR(1) - QISP_BASE_ADDR(0);
    const std::uint16_t ispConfigId =
        channel.pplInfoQ.empty() ? channel.currentConfigId : channel.pplInfoQ.front().ispConfigId;
    pellum::port::sleep(1);
    PELLUM_FLOW(debugLevel_, " startOffset=%d, regCnt=%d, ispConfigId=%#x", startOffset, regCnt,
                ispConfigId);
    direct = direct || ispConfigId == INVALID_ISPCONFIG_ID || channel.pClient == nullptr;

    const auto dump = [&](std::uint32_t first, std::uint32_t count) {
        const std::uint32_t map_end = first / bank_size * bank_size + sizeof(qispRegs_t);
        const std::uint32_t end = count == 0 ? map_end : std::min(map_end, first + 4 * count);
        for (std::uint32_t offset = first, lines = 1; offset < end; offset += 4, ++lines) {
            CLogger::Print(":: %#x, %#x\n", offset,
                           direct ? RegisterBlock(QISP_BASE_ADDR(0)).read(offset)
                                  : channel.pClient->ReqImage(ispConfigId)->Word(offset));
            if (lines % 8 == 0) pellum::port::sleep(2); // for the log to drain
        }
    };
    if (direct) CLogger::Print("Dump direct from HW\n");
    CLogger::Print("RegDump: START\n");
    if (direct) dump(0, 256);
    dump(startOffset & ~3u, regCnt);
    CLogger::Print("RegDump: END\n");
}

int CVideoFlowFiske::Info() const {
    const int result = CMultiFilter::Info();
    pellum::port::sleep(1);
    const CSystemConfigurator* const system = CSystemConfigurator::Instance();
    const int clock = system != nullptr ? static_cast<int>(system->DefaultISPClkControlGet()) : 0;
    Outputter()("%s,SyncOutEnabled=%d,SyncQSize=%ld, InSyncQSize=%ld\n",
                clock == 0   ? "Vmin"
                : clock == 1 ? "Vmid"
                             : "Vnom",
                sync_.enabled, sync_.Size(), sync_.StillsSize());
    for (const Channel& channel : Channels()) {
        InfoChannel(channel);
        CFSM::Log(channel.hFSM, Outputter());
        pellum::port::sleep(2);
    }
    return result;
}

void CVideoFlowFiske::InfoChannel(const Channel& channel) const {
    const PellumPrinter print = Outputter();
    const flow::Settings& it = channel.settings;
    const std::uint32_t blocks = it.Blocks(channel.outStrmSelect[0]);
    const auto on = [&](eFlowPipeDst block) { return (blocks & block) != 0; };
    print("flow=%d,ch=%d,inFrameQSize=%ld,ispJobQSize=%ld,pplInfoQSize=%ld(2nd:%ld), "
          "dmaMgrQSize=%ld\n",
          flowId_, channel.chId, channel.inputFrameBufQ.size(),
          std::ranges::count(channel.pplInfoQ, false, &Job::issued), channel.pplInfoQ.size(),
          channel.pplInfoQ2nd.size(), channel.pClient != nullptr ? channel.FreeDmaManagers() : 0);
    print("seqNum=%d, jobDoneCnt=%d, jobPendingCnt=%d, frameDropped=%d, oppMissed=%d\n",
          channel.seqNum, channel.jobDoneCnt, channel.jobPendingCnt, channel.frameDropped,
          channel.oppMissed);
    print("pplMode=%d,stats0=%d,stats1=%d,BEIF=%d,outSel=(%#x,%#x),dstEn=%#x,mpMode=%d,maxP=%d,"
          "dataSrc=%d\n",
          it.pplMode, on(FLOW_DST_STATS0), on(FLOW_DST_STATS1), on(FLOW_DST_BEIF),
          channel.outStrmSelect[0], channel.outStrmSelect[1], blocks, it.mpMode,
          channel.totalPasses[it.mpMode], it.dataSource);
    print("dst:rscl0=%d,bayer=%d,noi=%d,clr=%d,bes=%d,aux=%d, VISPIPE0=%d,VISSDET=%d\n",
          on(FLOW_DST_RSCL0), on(FLOW_DST_BAYER), on(FLOW_DST_NOI), on(FLOW_DST_CLR),
          on(FLOW_DST_BES), on(FLOW_DST_AUX), on(FLOW_DST_VISPIPE0), on(FLOW_DST_VISSDET));
    if (channel.seqNum != 0)
        print("inStrm:width=%d, height=%d, inX=%d, inY=%d, dmaFmt=%d, packType=%d\n",
              it.input.width, it.input.height, it.input.x, it.input.y, it.input.dmaFmt,
              it.input.packType);

    const auto print_rest = [&](const sFlowBaseOutStrmConfig& out) {
        print("width=%d,height=%d,x=%d,y=%d,dmaFmt=%d,pType=%d,2Sink=%d,cmp=%d\n", out.width,
              out.height, out.x, out.y, out.dmaFmt, out.packType, out.b2Sink, out.bCompressionEn);
    };
    for (int i = 0; i < it.numOfOutputStreams; ++i) {
        const sFlowBaseOutStrmConfig& stream = it.outStrmConfig[FLOW_OUT_STRM_BESPROC][i];
        print("BesProc outStrm[%d]:strmId=%d, scl=%d, ", i, stream.strmId, stream.scalerId);
        print_rest(stream);
    }
    const sFlowBaseOutStrmConfig& colour = it.outStrmConfig[FLOW_OUT_STRM_CLRPROC][0];
    print("ClrProc outStrm[0]:interleaved=%d, ", colour.interleaved);
    print_rest(colour);

    const sFlowBasePyramidConfig& pyramid = it.pyramidConfig;
    print("Pyramid:En=%d,bChromaEn=%d,Levels=%d,inWidth=%d,inHeight=%d,PyrA:W=%d,H=%d\n",
          pyramid.bPyramidEn, pyramid.bChromaPyrEn, pyramid.numberOfPyrLevels, pyramid.inWidth,
          pyramid.inHeight, (pyramid.inWidth + 1) / 2, (pyramid.inHeight + 1) / 2);
    const auto& mask = it.dmaEnInfo;
    print("dmaEnInfo:RSCL=%#x,STAT=%#x,BAYER=%#x,NOI=%#x,CLR=%#x,RSM=%#x,bes=%#x,VIS=%#x\n",
          mask[FLOWFISKE_DMA_GROUP_RSCL], mask[FLOWFISKE_DMA_GROUP_STAT],
          mask[FLOWFISKE_DMA_GROUP_BAYER], mask[FLOWFISKE_DMA_GROUP_NOI],
          mask[FLOWFISKE_DMA_GROUP_CLR], mask[FLOWFISKE_DMA_GROUP_RSM],
          mask[FLOWFISKE_DMA_GROUP_BES], mask[FLOWFISKE_DMA_GROUP_VIS]);
}
