// Zoom, of one camera or of the rear pair.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/zoom_mapping.h"
#include "camera/controller/commands/forward.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/system/traits/board_traits.h"

namespace camera {

namespace {

int zoom_set(CreskCall& call, wire::Value<wire::u16>& zoom) {
    zoom.value = std::max(zoom.value, zoom_1x);
    if (!call.channel.bPerOutputZoom)
        return call.controller.ProcessZoomCommand(zoom.header.dest, zoom.value,
                                                  !call.channel.started);
    const bool stopped = !call.channel.IsBusy();
    sCIspCmdMultiCamZoom alone = {.numCh = 1};
    alone.entries[0] = {static_cast<std::uint16_t>(call.channel.id), zoom.value, zoom.value,
                        zoom.value};
    return call.controller.ProcessMulitCamZoomCommand(&alone, &stopped);
}

int zoom_range_get(CreskCall& call, wire::Answer<sCIspZoomRange>& answer) {
    CDSControllerCresk& it = call.controller;
    answer.value = {it.ComputeMaxZoomFactor(call.channel.id).totalMax, zoom_1x};
    it.Print("[%s] CH = %d  Zoom factor [%d, %d], %s\n", it.NameGet(), answer.header.dest.word(),
             answer.value.max, answer.value.min, verdict(0));
    return 0;
}

int pair_zoom_range_get(CreskCall& call, wire::Answer<sCIspZoomRange>& answer) {
    CDSControllerCresk& it = call.controller;
    const std::uint32_t ofTele = it.ComputeMaxZoomFactor(TELE_CAM_CH).totalMax;
    const auto throughTele =
        static_cast<std::uint16_t>(std::min(ofTele * call.channel.fovDeltaX >> 10, 0xFFFFu));
    answer.value = {std::max(it.ComputeMaxZoomFactor(WIDE_CAM_CH).totalMax, throughTele), zoom_1x};
    it.Print("[%s] CH = %d  Sync Zoom factor [%d, %d], %s\n", it.NameGet(),
             answer.header.dest.word(), answer.value.max, answer.value.min, verdict(0));
    return 0;
}

int zoom_get(CreskCall& call, wire::Answer<sCIspZoomOfScalers>& answer) {
    const sDSCChannelInfo& chDescr = call.channel;
    for (std::size_t k = 0; k < std::size(answer.value.factor); ++k)
        answer.value.factor[k] =
            std::ranges::min(zoom_of(chDescr, chDescr.fesCrop, chDescr.croppedRectScaler[k], k));
    return 0;
}

/// The host asks with the number of a boundary between two cameras, the widest first.
int switch_over_get(CreskCall& call, wire::Value<wire::u16>& it) {
    const auto& boundaries = board_traits().switch_overs;
    const std::uint16_t toTele = call.channel.fovDeltaX, toWide = call.channel.fovDeltaY;
    const std::uint16_t boundary = std::exchange(it.value, zoom_1x);
    if (boundary >= boundaries.size()) return 0;
    switch (boundaries[boundary]) {
    case SwitchOver::none:
        break;
    case SwitchOver::field_of_wide:
        it.value = toWide;
        break;
    case SwitchOver::field_of_tele:
        it.value = toTele;
        break;
    case SwitchOver::both_fields:
        it.value = static_cast<std::uint16_t>(toTele * std::uint32_t{toWide} >> 10);
    }
    return 0;
}

/// The crops then keep a margin, in which the lens's breathing is made up for.
int constant_view_enable(CreskCall& call, const wire::Value<wire::u16>& on) {
    constexpr std::uint32_t constant_view_property = 0x808;
    const int rc = call.controller.hAlgoControl->PropertyWrite(
        call.channel.id, constant_view_property, on.value != 0);
    if (rc == 0) call.channel.zoomMarginEnabled = on.value != 0;
    return rc;
}

int control_region_give(const CreskCall& call, std::size_t ch, const sCIspRectNormalized& it) {
    sBTRect region = {it.x, it.y, it.width, it.height};
    call.controller.hPDAF->setVisibleRect(ch, it);
    return call.controller.channelInfo[ch].hIC->CameraControlROISet(ch, &region);
}

int control_region_set(CreskCall& call, const wire::Value<sCIspRectNormalized>& region) {
    const CDSControllerCresk& it = call.controller;
    if (it.WindowParamsValidate(region.value)) return call.Refuse("the window leaves the frame");
    if (!region.header.dest.group || !it.msSyncActive || !is_rear(call.channel.id))
        return control_region_give(call, call.channel.id, region.value);
    int rc = 0;
    for (const std::size_t ch : {WIDE_CAM_CH, TELE_CAM_CH}) {
        if (!has_channel(it.SyncGroupMask(call.channel.id), ch) || !it.channelInfo[ch].IsSetUp())
            continue;
        sCIspRectNormalized own;
        it.MapRefCamNormalizedRect2TargetCam(ch, &region.value, &own);
        rc |= control_region_give(call, ch, own);
    }
    return rc;
}

constexpr HostHandler<CreskCall> zoom_handlers[] = {
    on<CISP_CMD_CH_MAX_ZOOM_FACTOR_GET, zoom_range_get>,
    on<CISP_CMD_CH_ZOOM_FACTOR_SET, zoom_set>,
    on<CISP_CMD_CH_CURRENT_ZOOM_FACTOR_GET, zoom_get>,
    on<CISP_CMD_CH_CFOV_ENABLE, constant_view_enable>,
    on<CISP_CMD_CH_MAX_SYNC_ZOOM_FACTOR_GET, pair_zoom_range_get>,
    on<CISP_CMD_CH_MS_SWITCHOVER_ZOOM_FACTOR_GET, switch_over_get>,
    on<CISP_CMD_CH_CAMERA_CONTROL_ROI_SET, control_region_set>,
};

} // namespace

HostHandlers<CreskCall> zoom_commands() { return zoom_handlers; }

} // namespace camera
