// The senders' side of a flow's commands.

#include "camera/filters/Flow/CFlowBase.h"
#include "pellum/check.h"

flow_command::Head CFlowBase::HeadFor(std::size_t chId) const {
    PELLUM_CHECK_TEXT(PRE, "chId < inchannels", chId < in_.channels);
    return {chId};
}

int CFlowBase::SetupFlow(const sFlowBaseSetupInfo* pSetupInfo, std::size_t chId) {
    PELLUM_CHECK(PRE, pSetupInfo->numOfOutputStreams <= VFLOWFISKE_MAX_OUTPUT_STREAMS);
    PELLUM_FLOW(DbgLevelGet(), " outStreams=%d, pplMode=%d", pSetupInfo->numOfOutputStreams,
                pSetupInfo->pplMode);
    return flow_command::SetupFlow.send(*this, HeadFor(chId), *pSetupInfo);
}

int CFlowBase::StartFlow(const sFlowBaseStartInfo* info, std::size_t chId) {
    PELLUM_FLOW(DbgLevelGet(), " ch=%ld,ispConfigId=%d,passId=%d", chId, info->ispConfigId,
                info->passId);
    return flow_command::StartFlow.send(*this, HeadFor(chId), info);
}

int CFlowBase::StopFlow(std::size_t chId) {
    return flow_command::StopFlow.send(*this, HeadFor(chId));
}

int CFlowBase::ExitFlow(std::size_t chId) {
    return flow_command::ExitFlow.send(*this, HeadFor(chId));
}

int CFlowBase::UpdateAlgData(const sFlowBaseAlgDataInfo* info, std::uint32_t, std::uint32_t* result,
                             std::size_t chId) {
    *result = info->skip;
    return flow_command::UpdateAlgData.send(*this, HeadFor(chId), info, result);
}

int CFlowBase::UpdateInputConfig(const sFlowBaseInputConfig* config, std::size_t chId) {
    return flow_command::UpdateInputConfig.send(*this, HeadFor(chId), *config);
}

int CFlowBase::EnableDma(std::uint32_t dmaGroupId, std::uint32_t dmaId, bool enable,
                         std::size_t chId) {
    return flow_command::EnableDma.send(*this, HeadFor(chId), dmaGroupId, dmaId, enable);
}

int CFlowBase::EnableOptionalPipeDst(std::uint32_t mask, std::size_t chId) {
    return flow_command::EnableOptionalPipeDst.send(*this, HeadFor(chId), mask);
}

int CFlowBase::EnableBEIF(bool enable, std::size_t chId) {
    return flow_command::EnableBEIF.send(*this, HeadFor(chId), enable);
}

int CFlowBase::ConfigOutStream(eFlowBaseOutStrmSelect outStrmSel,
                               const sFlowBaseOutStrmConfig* configs, std::size_t numOfStrms,
                               std::size_t chId) {
    PELLUM_CHECK(PRE, outStrmSel < FLOW_OUT_STRM_SELECT_TOT);
    PELLUM_CHECK(PRE, numOfStrms <= MAX_OUTPUT_STREAMS);
    flow_command::Streams streams = {{}, static_cast<std::uint32_t>(numOfStrms)};
    std::copy_n(configs, numOfStrms, streams.config);
    return flow_command::ConfigOutStream.send(*this, HeadFor(chId), outStrmSel, streams);
}

int CFlowBase::ConfigOutStreamSelect(eFlowBaseOutStrmSelect outStrmSel, std::uint32_t passId,
                                     std::size_t chId, bool enable, bool b2Sink) {
    PELLUM_CHECK(PRE, outStrmSel < FLOW_OUT_STRM_SELECT_TOT);
    PELLUM_CHECK(PRE, passId < MAX_PASSES);
    return flow_command::ConfigOutStreamSelect.send(*this, HeadFor(chId), outStrmSel, passId,
                                                    enable, b2Sink);
}

int CFlowBase::ConfigureMultiPassMultiStep(eMultiPassMode mpMode, std::uint32_t passes,
                                           eMultiStepMode msMode, std::uint32_t steps,
                                           std::size_t chId) {
    return flow_command::ConfigureMultiPassMultiStep.send(*this, HeadFor(chId), mpMode, passes,
                                                          msMode, steps);
}

int CFlowBase::StatsBufferConfig(const sFlowBaseStatsBufferInfo* info, std::size_t statsId,
                                 std::size_t chId) {
    PELLUM_CHECK(PRE, statsId < VFLOWFISKE_MAX_STATS);
    PELLUM_FLOW(DbgLevelGet(), " ch=%ld, statsId=%ld", chId, statsId);
    return flow_command::StatsBufferConfig.send(*this, HeadFor(chId),
                                                static_cast<std::uint32_t>(statsId), *info);
}

int CFlowBase::FDProcBufferConfig(const sFlowBaseFDProcBufferInfo* info, std::size_t chId) {
    return flow_command::FDProcBufferConfig.send(*this, HeadFor(chId), *info);
}

int CFlowBase::SetVisProcDmaDstConfig(const sFlowBaseVisProcDmaDstConfigInfo* info,
                                      std::size_t chId) {
    return flow_command::SetVisProcDmaDstConfig.send(*this, HeadFor(chId), *info);
}

int CFlowBase::SetHueMapDmaDstConfig(const sFlowBaseHueMapDmaDstConfigInfo* info,
                                     std::size_t chId) {
    return flow_command::SetHueMapDmaDstConfig.send(*this, HeadFor(chId), *info);
}

int CFlowBase::SetMsMBNRM$Config(const sMsMbnrM$ConfigInfo* config, std::size_t chId) {
    return flow_command::SetMsMBNRM$Config.send(*this, HeadFor(chId), *config);
}

int CFlowBase::SetPyramidConfig(const sFlowBasePyramidConfig* config, std::size_t chId) {
    return flow_command::SetPyramidConfig.send(*this, HeadFor(chId), *config);
}

int CFlowBase::SetVIODownScaleFactor(std::uint16_t factor, std::size_t chId) {
    return flow_command::SetVIODownScaleFactor.send(*this, HeadFor(chId), factor);
}

int CFlowBase::StartCTF(eDMAPixelFormat pixelFormat, eFEPixelPackType packType, bool enableLuTF,
                        bool enableChTF, std::uint16_t imgW, std::uint16_t imgH, std::size_t chId) {
    return flow_command::StartCTF.send(*this, HeadFor(chId),
                                       {pixelFormat, packType, imgW, imgH, enableLuTF, enableChTF});
}

int CFlowBase::StopCTF(std::size_t chId, bool flag) {
    return flow_command::StopCTF.send(*this, HeadFor(chId), flag);
}

int CFlowBase::EnableSyncOutput(bool enable, std::size_t chId) {
    return flow_command::EnableSyncOutput.send(*this, {chId}, enable);
}

int CFlowBase::Rest(bool rests, std::size_t chId) {
    return flow_command::Rest.send(*this, HeadFor(chId), rests);
}

int CFlowBase::PropertyWrite(std::size_t chId, std::uint32_t property, std::uint32_t value) {
    return flow_command::PropertyWrite.send(*this, {chId}, property, value);
}
