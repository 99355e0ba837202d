// Which sections a frame's metadata have for the host.

#include "camera/records/host/metadata.h"
#include "camera/bases/CICBase.h"
#include "camera/controller/commands/tables.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/filters/LensController/CLensController.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

/// The lens controller has to gather these.
constexpr eCIspMetaDataSection lens_sections[] = {
    CISP_META_DATA_OIS,       CISP_META_DATA_APS,          CISP_META_DATA_APS_REDUCED,
    CISP_META_DATA_OIS_STATS, CISP_META_DATA_MOTION_STATS, CISP_META_DATA_APS_STATS};

/// The metadata pools follow the size, unless the host's buffers are in them.
void metadata_pools_resize(BaseCall& call, std::uint32_t size) {
    for (const std::size_t pool :
         {CIMAGEFLOW_POOL_ID_META, CIMAGEFLOW_POOL_ID_META_CAPTURE_FULL_RES})
        if (call.controller.PoolIsIdle(call.channel, pool))
            call.controller.PoolConfigure(*call.channel.dynPool[pool], size, 0);
}

int section_enable(BaseCall& call, sCIspCmdChMetaDataEnable& record) {
    CDSControllerBase& controller = call.controller;
    CICBase& capture = *call.channel.hIC;
    const std::size_t ch = call.channel.id;
    const eCIspMetaDataSection section{record.section};
    const bool enable = record.enable != 0;
    if (section > CISP_META_DATA_TOT) return call.Refuse("no such section");

    int rc = 0;
    if (section < CISP_META_DATA_TOT) {
        metadata_pools_resize(call, 0);  // an idle pool sets capture no limit
        std::uint32_t enabled = section; // the question, then its answer
        rc = capture.PropertyRead(ch, property::metadata_section, &enabled);
        if (rc == 0 && (enabled != 0) != enable)
            rc = capture.PropertyWrite(ch, property::metadata_section, section);
    }
    record.size = controller.MetaDataBufferSize(call.channel);
    metadata_pools_resize(call, record.size);
    if (rc != 0) return rc;
    if (std::ranges::count(lens_sections, section) != 0)
        controller.hLensController->HostMetaDataEnable(ch, section, enable);
    if (section == CISP_META_DATA_FOCUS_PIXELS) controller.hPDAF->setDebug(ch, 1, enable);
    controller.Print("[%s] CH = %zu Meta Data [%d] On [%d], size %d\n", controller.NameGet(), ch,
                     section, enable, record.size);
    return 0;
}

int sections_reset(BaseCall& call) {
    const std::size_t ch = call.channel.id;
    metadata_pools_resize(call, 0); // the sections may need more room than they have now
    call.channel.hIC->PropertyWrite(ch, property::metadata_reset, 0);
    for (const eCIspMetaDataSection section : lens_sections)
        call.controller.hLensController->HostMetaDataEnable(ch, section, false);
    metadata_pools_resize(call, call.controller.MetaDataBufferSize(call.channel));
    return 0;
}

int debug_info_enable(BaseCall& call, const sCIspCmdChMetaDataDebugInfoEnable& record) {
    if (record.reserved != 0) return call.Refuse("a reserved field is set");
    return call.channel.hIC->MetaDataNVMEnable(call.channel.id, record.enable != 0);
}

int section_require(BaseCall& call, const sCIspCmdChSetMetaDataRequired& record) {
    CDSControllerBase& controller = call.controller;
    if (record.useCase >= CISP_META_DATA_USE_CASE_TOT) return call.Refuse("no such use case");
    controller.Print("[%s] CH = %zu Set Meta Data Required %#x, en=%d, %d\n", controller.NameGet(),
                     call.channel.id, record.field, record.enable, record.useCase);
    return controller.hAlgoControl->SetMetaDataRequired(
        call.channel.id, eCIspMetaDataUseCase{record.useCase},
        static_cast<std::uint16_t>(record.field), record.enable != 0);
}

constexpr HostHandler<BaseCall> metadata_handlers[] = {
    on<CISP_CMD_CH_META_DATA_DEBUG_INFO_ENABLE, debug_info_enable>,
    on<CISP_CMD_CH_META_DATA_ENABLE, section_enable>,
    on<CISP_CMD_CH_SET_META_DATA_REQUIRED, section_require>,
    on<CISP_CMD_CH_META_DATA_SECTION_RESET, sections_reset>,
};

} // namespace

HostHandlers<BaseCall> metadata_commands() { return metadata_handlers; }

} // namespace camera
