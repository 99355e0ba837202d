// The handlers of a flow's commands.

#include "camera/filters/Flow/CFlowBase.h"
#include "camera/filters/Flow/dma_paths.h"

namespace {

constexpr std::uint32_t with_bits(std::uint32_t mask, std::uint32_t bits, bool set) {
    return set ? mask | bits : mask & ~bits;
}

void take_alg_data(flow::Settings& settings, const sFlowAlgBufInfo& data) {
    using Info = sFlowAlgBufInfo;
    static constexpr struct {
        flow::Buffer slot;
        CBuffer* Info::*buffer;
        sFlowTable Info::*table;
    } rows[] = {
        {flow::TABLE_LSC, &Info::bufferLsc, &Info::lsc},
        {flow::TABLE_LTM, &Info::bufferLtm, &Info::ltm},
        {flow::TABLE_HR, &Info::bufferHr, &Info::hr},
        {flow::TABLE_HPP, &Info::bufferHpp, &Info::hpp},
        {flow::TABLE_PDC0, &Info::bufferPdcStatic0, nullptr},
        {flow::TABLE_PDC1, &Info::bufferPdcStatic1, nullptr},
        {flow::TABLE_WARP, &Info::bufferWarperM3, nullptr},
    };
    const Info before = std::exchange(settings.algBufInfo, data);
    for (const auto& row : rows)
        if (CBuffer* const buffer = data.*row.buffer)
            settings.buf[row.slot] = HeldBuffer::Share(buffer);
        else if (row.table != nullptr)
            settings.algBufInfo.*row.table = before.*row.table;
    if (data.bufferWarperM3 == nullptr) settings.algBufInfo.warpM3InSize = before.warpM3InSize;
}

void halve_for_vio(flow::Settings& settings, unsigned int times) {
    const auto halved = [times](unsigned int size) {
        return static_cast<std::uint16_t>((size + (1u << times) - 1) >> times);
    };
    settings.vio.width = halved(settings.pyramidConfig.inWidth);
    settings.vio.height = halved(settings.pyramidConfig.inHeight);
}

} // namespace

int CFlowBase::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace command = flow_command;
    using flow::Settings;
    using Self = CFlowBase;
    static constexpr camera::Handlers<command::FLOWFISKE_CMD_TOT> handlers{
        command::SetupFlow.on<&Self::CmdSetupFlow>(),
        command::StartFlow.on<&Self::CmdStartFlow>(),
        command::StopFlow.on<&Self::CmdStopFlow>(),
        command::ExitFlow.on<&Self::CmdExitFlow>(),
        command::UpdateAlgData.on<&Self::CmdUpdateAlgData>(),
        command::UpdateIspConfigId.on<&Self::CmdUpdateIspConfigId>(),
        command::UpdateInputConfig.on<&Self::CmdUpdateInputConfig>(),
        command::IspEngJobDone.on<&Self::CmdIspEngJobDone>(),
        command::EnableDma.on<&Self::CmdEnableDma>(),
        command::StatsBufferConfig.on<&Self::CmdStatsBufferConfig>(),
        command::ConfigOutStreamSelect.on<&Self::CmdConfigOutStreamSelect>(),
        command::ConfigOutStream.on<&Self::CmdConfigOutStrm>(),
        command::EnableSyncOutput.on<&Self::CmdEnableSyncOutput>(),
        command::PropertyWrite.on<&Self::CmdPropertyWrite>(),
        command::StartCTF.on<&Self::CmdStartCTF>(),
        command::StopCTF.on<&Self::CmdStopCTF>(),
        command::EnableOptionalPipeDst.on<&Self::CmdEnableOptionalPipeDst>(),
        command::EnableBEIF.on<&Self::CmdEnableBEIF>(),
        command::ConfigureMultiPassMultiStep.on<&Self::CmdConfigureMultiPassMultiStep>(),
        command::SetMsMBNRM$Config.on<&Self::CmdStore<&Settings::mbnr, sMsMbnrM$ConfigInfo>>(),
        command::SetPyramidConfig.on<&Self::CmdSetPyramidConfig>(),
        command::SetVIODownScaleFactor.on<&Self::CmdSetVIODownScaleFactor>(),
        command::FDProcBufferConfig
            .on<&Self::CmdStore<&Settings::fdProc, sFlowBaseFDProcBufferInfo>>(),
        command::SetVisProcDmaDstConfig
            .on<&Self::CmdStore<&Settings::vision, sFlowBaseVisProcDmaDstConfigInfo>>(),
        command::SetHueMapDmaDstConfig
            .on<&Self::CmdStore<&Settings::hueMap, sFlowBaseHueMapDmaDstConfigInfo>>(),
        command::Rest.on<&Self::CmdRest>(),
    };
    if (opcode >= command::FLOWFISKE_CMD_TOT) {
        PELLUM_ERROR(debugLevel_, "unsupported command=%ld\n", opcode);
        PELLUM_CHECK(ASSERT, 0);
    }
    const Channel& channel = ChannelOf(camera::load<Head>(arguments));
    PELLUM_MESSAGE(level_.commands, "flow=%d, ch=%d, cmdId=%ld, seq=%d", flowId_, channel.chId,
                   opcode, channel.seqNum);
    if (const auto handler = handlers[opcode])
        handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

flow::Channel& CFlowBase::ChannelOf(const Head& head) const {
    return channels_[HeadFor(head.channel).channel];
}

// --- a channel's life ----------------------------------------------------------------------------

void CFlowBase::CmdSetupFlow(const Head& head, const sFlowBaseSetupInfo& info) {
    const sFlowBaseSetupInfo* const pSetupInfo = &info;
    Channel& channel = ChannelOf(head);
    flow::Settings& settings = channel.settings;
    PELLUM_MESSAGE(level_.commands,
                   "flow=%d,pplMode=%d,mpMode=%d,maxP=%d,outStrms=%d,enStat0=%d,enStat1=%d,outSel=%"
                   "d,dstEn=%#x",
                   flowId_, info.pplMode, info.mpMode, info.maxPasses, info.numOfOutputStreams,
                   (info.dstEn & FLOW_DST_STATS0) != 0, (info.dstEn & FLOW_DST_STATS1) != 0,
                   info.outStrmSelect, info.dstEn);
    PELLUM_CHECK_TEXT(PRE, "STATE_IDLE == CFSM::Instance()->Get(pChInfo->hFSM)",
                      StateOf(channel) == STATE_IDLE);
    PELLUM_CHECK(PRE, info.outStrmSelect < FLOW_OUT_STRM_SELECT_TOT);
    PELLUM_CHECK(PRE, info.mpMode < MULTI_PASS_MODE_TOT);
    if ((info.dstEn & FLOW_DST_BES) != 0)
        PELLUM_CHECK(PRE, pSetupInfo->outStrmSelect == FLOW_OUT_STRM_BESPROC);
    const bool bypass = info.pplMode == FLOW_PPL_MODE_BYPASS_ALL;
    PELLUM_CHECK_TEXT(PRE,
                      "pChInfo->mpMode == MULTI_PASS_MODE_NONE || pSetupInfo->pplMode != "
                      "FLOW_PPL_MODE_BYPASS_ALL",
                      info.mpMode == MULTI_PASS_MODE_NONE || !bypass);

    for (auto& streams : settings.outStrmConfig)
        std::ranges::fill(streams, sFlowBaseOutStrmConfig{});
    for (std::size_t i = 0; i < info.numOfOutputStreams; ++i) {
        PELLUM_CHECK(PRE, pSetupInfo->outStrmConfig[i].scalerId < VFLOWFISKE_MAX_BES_SCALERS);
        settings.outStrmConfig[info.outStrmSelect][i] = info.outStrmConfig[i];
    }
    settings.pplMode = info.pplMode;
    settings.mpMode = info.mpMode;
    settings.msMode = MULTI_STEP_MODE_NONE;
    settings.input = info.input;
    settings.numOfOutputStreams = info.numOfOutputStreams;
    settings.dsEnabled = info.dstEn;
    settings.dmaEnInfo = {};
    channel.outStrmSelect = {};
    if (info.mpMode == MULTI_PASS_MODE_NONE && info.numOfOutputStreams != 0 && !bypass)
        channel.outStrmSelect[0] = static_cast<std::uint8_t>(flow::bit(info.outStrmSelect));
    channel.totalPasses[info.mpMode] = info.maxPasses;
    channel.frameSema = info.frameSema;
    channel.seqNum = channel.jobDoneCnt = 0;
    SetupChannel(channel, info);
    Post(channel, EVENT_SETUP_FLOW);
}

void CFlowBase::CmdStartFlow(const Head& head, const sFlowBaseStartInfo* pCmd) {
    Channel& channel = ChannelOf(head);
    PELLUM_CHECK_TEXT(PRE, "CFSM::Instance()->Get(pChInfo->hFSM) == STATE_READY",
                      StateOf(channel) == STATE_READY);
    PELLUM_CHECK(PRE, pCmd->ispConfigId != INVALID_ISPCONFIG_ID);
    PELLUM_MESSAGE(level_.commands, "ispConfigId=%d,p=%d,s=%d", pCmd->ispConfigId, pCmd->passId,
                   pCmd->stepId);
    std::uint32_t seqNum = 0;
    CmdUpdateIspConfigId(head, pCmd->ispConfigId, pCmd->passId, seqNum);
    take_alg_data(channel.settings, pCmd->algBufInfo);
    channel.pendingFrmCount = 0;
    running_ |= flow::bit(channel.chId);
    Post(channel, EVENT_START_FLOW);
}

void CFlowBase::CmdStopFlow(const Head& head) {
    PELLUM_MESSAGE(level_.commands, "ch=%ld", head.channel);
    StopChannel(ChannelOf(head));
}

void CFlowBase::StopChannel(Channel& channel) {
    flow::Settings& settings = channel.settings;
    if (StateOf(channel) == STATE_RUN) {
        FinishJobs(channel);
        Post(channel, EVENT_STOPPED_FLOW);
    }
    channel.ispConfigId.fill(INVALID_ISPCONFIG_ID);
    channel.currentConfigId = INVALID_ISPCONFIG_ID;
    channel.nokraRawBufOut.Release();
    CmdStopCTF({channel.chId}, false);
    settings.buf = {};
    settings.pyramidConfig = {};
    running_ &= ~flow::bit(channel.chId);
    StopOutputSync(channel.chId);
}

void CFlowBase::CmdExitFlow(const Head& head) {
    Channel& channel = ChannelOf(head);
    PELLUM_MESSAGE(level_.commands, "chId=%ld", head.channel);
    PELLUM_CHECK_TEXT(PRE, "state == STATE_READY", StateOf(channel) == STATE_READY);
    ExitChannel(channel);
    channel.settings.dmaEnInfo = {};
    channel.frameSema = 0;
    Post(channel, EVENT_EXIT_FLOW);
}

// --- for each frame ------------------------------------------------------------------------------

void CFlowBase::CmdUpdateAlgData(const Head& head, const sFlowBaseAlgDataInfo* pCmd,
                                 std::uint32_t& result) {
    Channel& channel = ChannelOf(head);
    PELLUM_CHECK(PRE, pCmd->passId < MAX_PASSES);
    PELLUM_FLOW(level_.commands, " ch=%ld, p=%d,s=%d: new ispConfigId=%d, old ispConfigId=%d",
                head.channel, pCmd->passId, pCmd->stepId, pCmd->ispConfigId,
                channel.ispConfigId[pCmd->passId]);
    if (pCmd->skip != 0) return;
    CmdUpdateIspConfigId(head, pCmd->ispConfigId, pCmd->passId, result);
    take_alg_data(channel.settings, pCmd->algBufInfo);
}

void CFlowBase::CmdUpdateIspConfigId(const Head& head, std::uint16_t id, std::uint32_t passId,
                                     std::uint32_t& result) {
    Channel& channel = ChannelOf(head);
    PELLUM_CHECK_TEXT(PRE, "pCmd->passId < MAX_PASSES", passId < MAX_PASSES);
    channel.ispConfigId[passId] = channel.currentConfigId = id;
    result = channel.seqNum;
}

void CFlowBase::CmdStatsBufferConfig(const Head& head, std::uint32_t statsId,
                                     const sFlowBaseStatsBufferInfo& info) {
    flow::Settings& settings = ChannelOf(head).settings;
    settings.stats[statsId] = info;
    settings.buf[flow::TABLE_STATS0_LSC + statsId] = HeldBuffer::Share(info.bufferLsc);
}

void CFlowBase::CmdIspEngJobDone(const Head& head, std::uint32_t ispJobId) {
    ProcessIspEngJobDone(ChannelOf(head), ispJobId);
}

// --- settings ------------------------------------------------------------------------------------

void CFlowBase::CmdUpdateInputConfig(const Head& head, const sFlowBaseInputConfig& config) {
    flow::Settings& settings = ChannelOf(head).settings;
    const sFlowBaseInputConfig old = std::exchange(settings.input, config);
    if (config.dataSrc != config.keepSource) settings.dataSource = eDataSource{config.dataSrc};
    PELLUM_FLOW(level_.commands, " ch=%ld, x=(%d,%d), y=(%d,%d), w=(%d,%d), h=(%d,%d), dataSrc=%d",
                head.channel, config.x, old.x, config.y, old.y, config.width, old.width,
                config.height, old.height, settings.dataSource);
}

void CFlowBase::CmdEnableDma(const Head& head, std::uint32_t group, std::uint32_t dmaId,
                             bool enable) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->dmaGroupId < FLOWFISKE_DMA_GROUP_TOT",
                      group < FLOWFISKE_DMA_GROUP_TOT && dmaId < 32);
    PELLUM_FLOW(level_.commands, " dmaGroupId=%d, dmaId=%d, enable=%d", group, dmaId, enable);
    std::uint32_t& mask = ChannelOf(head).settings.dmaEnInfo[group];
    mask = with_bits(mask, flow::bit(dmaId), enable);
}

void CFlowBase::CmdConfigOutStreamSelect(const Head& head, eFlowBaseOutStrmSelect select,
                                         std::uint32_t passId, bool enable, bool b2Sink) {
    Channel& channel = ChannelOf(head);
    std::uint8_t& selected = channel.outStrmSelect[passId];
    selected = static_cast<std::uint8_t>(with_bits(selected, flow::bit(select), enable));
    if (enable)
        for (sFlowBaseOutStrmConfig& stream : channel.settings.outStrmConfig[select])
            stream.b2Sink = b2Sink;
    PELLUM_FLOW(level_.commands, " ch=%ld, outStrmSelect=%d (%#x), en=%d, passId=%d", head.channel,
                select, selected, enable, passId);
}

void CFlowBase::CmdConfigOutStrm(const Head& head, eFlowBaseOutStrmSelect select,
                                 const flow_command::Streams& streams) {
    const bool scaled = select == FLOW_OUT_STRM_BESPROC;
    PELLUM_CHECK_TEXT(PRE, "pCmd->numOfStrms", streams.numOfStrms != 0);
    PELLUM_CHECK_TEXT(PRE,
                      "pCmd->outStrmSelect == FLOW_OUT_STRM_BESPROC ? pCmd->numOfStrms <= "
                      "VFLOWFISKE_MAX_OUTPUT_STREAMS : pCmd->numOfStrms == 1",
                      streams.numOfStrms <= (scaled ? VFLOWFISKE_MAX_OUTPUT_STREAMS : 1));
    flow::Settings& settings = ChannelOf(head).settings;
    std::copy_n(streams.config, streams.numOfStrms, settings.outStrmConfig[select]);
    if (!scaled) return;
    settings.numOfOutputStreams = static_cast<std::uint8_t>(streams.numOfStrms);
    for (const sFlowBaseOutStrmConfig& stream : std::span(streams.config, streams.numOfStrms))
        PELLUM_CHECK_TEXT(PRE, "besScalerId <= VFLOWFISKE_MAX_BES_SCALERS",
                          stream.scalerId < VFLOWFISKE_MAX_BES_SCALERS);
}

void CFlowBase::CmdEnableOptionalPipeDst(const Head& head, std::uint32_t mask) {
    flow::Settings& settings = ChannelOf(head).settings;
    PELLUM_FLOW(level_.commands, " dsEnabled=%#x (%#x)", mask, settings.dsEnabled);
    settings.dsEnabled = mask;
}

void CFlowBase::CmdEnableBEIF(const Head& head, bool enable) {
    PELLUM_FLOW(level_.commands, " enable=%d", enable);
    std::uint32_t& dsEnabled = ChannelOf(head).settings.dsEnabled;
    dsEnabled = with_bits(dsEnabled, FLOW_DST_BEIF, enable);
}

void CFlowBase::CmdConfigureMultiPassMultiStep(const Head& head, eMultiPassMode mpMode,
                                               std::uint32_t passes, eMultiStepMode msMode,
                                               std::uint32_t steps) {
    PELLUM_FLOW(level_.commands, " mpMode=%d,totalP=%d,msMode=%d,totalS=%d", mpMode, passes, msMode,
                steps);
    PELLUM_CHECK_TEXT(PRE, "pCmd->passes <= MAX_PASSES", passes <= MAX_PASSES);
    PELLUM_CHECK(PRE, mpMode < MULTI_PASS_MODE_TOT && msMode < MULTI_STEP_MODE_TOT);
    Channel& channel = ChannelOf(head);
    flow::Settings& settings = channel.settings;
    if (mpMode != settings.mpMode || msMode != settings.msMode) channel.outStrmSelect = {};
    settings.mpMode = mpMode;
    settings.msMode = msMode;
    channel.totalPasses[mpMode] = static_cast<std::uint8_t>(passes);
    channel.totalSteps[msMode] = static_cast<std::uint8_t>(steps);
}

void CFlowBase::CmdSetPyramidConfig(const Head& head, const sFlowBasePyramidConfig& config) {
    flow::Settings& settings = ChannelOf(head).settings;
    settings.pyramidConfig = config;
    halve_for_vio(settings, settings.vio.level + 1);
}

void CFlowBase::CmdSetVIODownScaleFactor(const Head& head, std::uint16_t factor) {
    flow::Settings& settings = ChannelOf(head).settings;
    const int whole = factor >> 10;
    settings.vio.factor = factor;
    settings.vio.level = whole == 1 || whole == 2 ? 0 : whole == 4 ? 1 : whole == 8 ? 2 : 3;
    if (settings.pyramidConfig.bPyramidEn)
        halve_for_vio(settings, whole == 1 ? 0 : settings.vio.level + 1);
}

// The references are taken with the next frame: jobs from before a restart may still hold both.
void CFlowBase::CmdStartCTF(const Head& head, const sFlowCTFConfig& config) {
    PELLUM_FLOW(level_.commands, " enableLuTF=%d, enableChTF=%d, imgW=%d, imgH=%d",
                config.enableLuTF, config.enableChTF, config.imgW, config.imgH);
    flow::Settings& settings = ChannelOf(head).settings;
    settings.ctf = config;
    settings.bCTFRestart = true;
}

// A frame that waits for a buffer goes unfiltered: its memory is wanted back before the host may
// lend that.
void CFlowBase::CmdStopCTF(const Head& head, bool) {
    Channel& channel = ChannelOf(head);
    const auto stop = [](flow::Settings& settings) {
        settings.ctf.enableLuTF = settings.ctf.enableChTF = false;
        settings.buf[flow::CTF_REF_IN].Release();
        settings.buf[flow::CTF_REF_OUT].Release();
    };
    stop(channel.settings);
    for (Job* const job : channel.inputFrameBufQ) {
        job->bCTFRestart = true;
        stop(*job);
        flow::select_paths(*job);
    }
}

void CFlowBase::CmdEnableSyncOutput(const Head& head, bool enable) {
    sync_.enabled = enable || running_ != 0;
    if (!enable) StopOutputSync(head.channel);
    PELLUM_FLOW(debugLevel_, " SyncOutputEn=%d", sync_.enabled);
}

// Those that wait would be the first that the host sees when the camera wakes.
void CFlowBase::CmdRest(const Head& head, bool rests) {
    Channel& channel = ChannelOf(head);
    channel.rests = rests;
    PrepareIspEngJob(channel);
}

/// The video flow's properties start at 0x2000, the still flow's at 0x2100.
void CFlowBase::CmdPropertyWrite(const Head& head, std::uint32_t property, std::uint32_t value) {
    constexpr std::uint32_t second_bank = 0x100000;
    Channel& channel = ChannelOf(head);
    const std::uint32_t offset = value >> 16, count = value & 0xFFFF;
    switch (property & ~0x100u) {
    case 0x2000: {
        const int level = value & 0xFF;
        if (value < 0x100)
            level_.buffers = level_.commands = level;
        else if ((value & 0x100) != 0)
            level_.buffers = level;
        else if ((value & 0x200) != 0)
            level_.commands = level;
        else if ((value & 0x400) != 0)
            level_.dma = level;
        else if ((value & 0x800) != 0)
            level_.drops = level;
        return;
    }
    case 0x2001: // switches for debugging that this generation doesn't have
    case 0x2003:
    case 0x2004:
        return;
    case 0x2002:
        return DumpHWRegisters(channel, offset, count, true);
    case 0x2005:
        channel.bAllLightToDepth = value != 0;
        return;
    case 0x2006:
        return DumpHWRegisters(channel, offset, count, false);
    case 0x2007:
        return DumpHWRegisters(channel, second_bank + offset, count, true);
    }
    PELLUM_MESSAGE(level_.commands, "unsupported property  = %#x.", property);
}
