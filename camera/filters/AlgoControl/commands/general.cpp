// Commands for a channel as a whole.

#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

void Reset(Descr& d, bool paramReset) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->paramReset && (CFSM::Get(pDescr->hFSM) == ALGOCTRL_IDLE)",
                      paramReset && State(d) == ALGOCTRL_IDLE);
    ParamReset(d);
    if (d.drivers == nullptr) return;
    for (Drivers::Statistics& stats : d.drivers->stats) {
        stats.pipe.Reset();
        stats.pipe.ResetDecimationSetting();
    }
}

void PropertyWrite(Descr& d, u32 property, u32 value) {
    const bool on = value != 0;
    u32& topics = d.shared->dbgTopicMask;
    switch (property) {
    case 0x1400:
        std::ranges::fill(d.pdeEnable, on);
        break;
    case 0x1404:
        d.paramNoiClr.ccmHalfScale = on;
        break;
    case 0x140B:
        d.paramNoiClr.bSqrtToneCurve = on;
        break;
    case 0x140D:
        d.paramNoiClr.ltmMetaDataPadded = on;
        break;
    case 0x1410:
        d.paramVision.rawResizeEnable = on;
        break;
    case 0x1414:
        d.paramVision.visPipeProfileId = u8(value);
        break;
    case 0x1417:
        d.shared->reprocessAsStill = on;
        break;
    case 0x1418:
        topics = (topics & ~(1u << value % 16)) | u32{(value & 0xF0) != 0} << value % 16;
        break;
    default:
        ALGO_REFUSE(d, "unsupported property %#x", property);
    }
}

bool has_frame_from_memory(const Descr& d) {
    const auto is_one = [](const sEntry* entry) {
        return entry != nullptr && is_from_memory(metadata_of(*entry));
    };
    for (const Queue waiting : {INPUT_FRAME, STILL_FRAME})
        for (std::size_t i = 0; i < d.queue[waiting]->Size(); ++i)
            if (is_one(d.queue[waiting]->PeekByIndex(i))) return true;
    return is_one(d.pCurrBuff) || std::ranges::any_of(d.held, is_one);
}

/// The sender waits until the frame is through, so there must be one. It may still be in a queue.
void ReProcessingGo(Descr& d) {
    if (!has_frame_from_memory(d))
        return ALGO_REFUSE(d, "ch=%ld has no frame that waits", d.channel);
    d.goGiven = true;
    d.owner->CmdDeferringRequest();
    Event(d, ALGOCTRL_PROCESS_GO);
}

void WaitOutputStreamChangeReady(Descr& d) {
    if (d.queue[SENT_FRAME]->Size() == 0) return;
    d.changeAwaited = true;
    d.owner->CmdDeferringRequest();
}

void CameraProcessingConfig(Descr& d, eCIspCamProcessingMode mode) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->mode < CISP_CAM_PROCESSING_MODE_TOT",
                      mode <= CISP_CAM_PROCESSING_MODE_ELSEWHERE);
    d.camProcMode = mode;
}

void SetMetaDataRequired(Descr& d, eCIspMetaDataUseCase useCase, u32 section, bool enable) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->useCase < CISP_META_DATA_USE_CASE_TOT",
                      useCase < CISP_META_DATA_USE_CASE_TOT);
    u64& mask = d.metaDataRequired[useCase];
    mask = (mask & ~(u64{1} << section % 64)) | u64{enable} << section % 64;
}

void SuspendAWB(Descr& d, bool suspend) { d.bAWBSuspend = suspend; }
void PDEEnable(Descr& d, bool preview, bool still) {
    d.pdeEnable[ALGOCTRL_FLOW_VIDEO] = d.orderSync = preview;
    d.pdeEnable[ALGOCTRL_FLOW_STILL] = still;
    if (CPipelineDecimationService* const service = CPipelineDecimationService::instance)
        service->AddOrModifyOneConfig(static_cast<u16>(Slot::depth), 1, preview ? 2 : 1);
}

void FDEnable(Descr& d, u32 enable) { d.fdEnable = enable != 0; }

} // namespace

constinit const Handlers general_handlers{
    row<PropertyWrite>(algo_command::PropertyWrite),
    row<EnableComponent>(algo_command::ComponentEnable),
    row<SetComponentRegion>(algo_command::ComponentRegionSet),
    row<ReProcessingGo>(algo_command::ReProcessingGo),
    row<SuspendAWB>(algo_command::SuspendAWB),
    row<PDEEnable>(algo_command::PDEEnable),
    row<FDEnable>(algo_command::FDEnable),
    row<CameraProcessingConfig>(algo_command::CameraProcessingConfig),
    row<SetMetaDataRequired>(algo_command::SetMetaDataRequired),
    row<WaitOutputStreamChangeReady>(algo_command::WaitOutputStreamChangeReady),
    row<Reset>(algo_command::Reset),
};

} // namespace algo
