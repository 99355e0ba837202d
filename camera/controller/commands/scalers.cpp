// The scalers: the front end's crop and size, and the crops of the outputs behind it. An output
// that has been configured delivers.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/forward.h"
#include "camera/controller/rectangles.h"
#include "camera/controller/windows.h"
#include "camera/filters/AlgoControl/CAlgoControlBESProc.h"

namespace camera {

namespace {

using RectCommand = wire::Value<sCIspRect>;

/// Nothing, with a line in the log, for one that leaves the frame.
std::optional<sBTRect> crop_inside(const CreskCall& call, const sCIspRect& asked,
                                   const sBTRect& frame) {
    if (call.channel.configNum == CIMAGESENSOR_CONFIG_INVALID)
        call.Refuse("no configuration is selected");
    else if (call.channel.rawReprocessEnable == FrameSource::reprocessing)
        call.Refuse("frames from the host bring their own crops");
    else if (!lies_inside(from_host(asked), frame))
        call.Refuse("the crop leaves the frame");
    else
        return from_host(asked);
    return std::nullopt;
}

int base_command_run(CreskCall& call) {
    return call.controller.CDSControllerBase::ChannelCommand(&call.command, call.insize,
                                                             &call.outsize, &call.status, false);
}

// --- the front end -------------------------------------------------------------------------------

int fes_crop_set(CreskCall& call, const RectCommand& asked) {
    CDSControllerCresk& it = call.controller;
    const auto crop = crop_inside(call, asked.value, call.channel.FrontEndFrame());
    if (!crop) return -1;
    call.channel.fesRef.rect = *crop;
    it.ComputeSinglePipelineMaxFESOutputSize(call.channel.id);
    const int rc = it.ProcessFESCropCommand(call.channel.id, *crop);
    return rc | it.ZoomApplyAgain(call.channel);
}

int fes_size_set(CreskCall& call, const wire::Pair<wire::u32>& size) {
    CDSControllerCresk& it = call.controller;
    if (!crop_inside(call, {0, 0, size.first, size.second}, call.channel.FrontEndFrame()) ||
        !it.FESSizeIsSettable(call.channel, {size.first, size.second}))
        return -1;
    call.channel.fesRef.size = {size.first, size.second};
    it.ComputeSinglePipelineMaxFESOutputSize(call.channel.id);
    const int rc = it.ProcessFESSizeCommand(call.channel.id, size.first, size.second);
    return rc | it.ZoomApplyAgain(call.channel);
}

int fes_crop_get(CreskCall& call, wire::Answer<sCIspRect>& answer) {
    answer.value = for_host(call.channel.fesCrop);
    return 0;
}

int fes_adjustment_enable(CreskCall& call, const wire::Value<wire::u8>& on) {
    call.channel.zoomPending = on.value != 0;
    return 0;
}

// --- the outputs' crops without any zoom ---------------------------------------------------------

template <std::uint8_t output>
int output_crop_set(CreskCall& call, const RectCommand& asked) {
    CDSControllerCresk& it = call.controller;
    sDSCChannelInfo& chDescr = call.channel;
    const auto crop = crop_inside(call, asked.value, chDescr.croppedRect);
    if (!crop) return -1;
    if (const auto [width, height] = chDescr.fesRef.size;
        chDescr.fes.bFESCropFirst && !lies_inside(*crop, whole(width, height))) {
        if (output == chDescr.ycc)
            PELLUM_ERROR(it.DbgLevelGet(),
                         "Invalid YCC crop [%d %d %d %d]  FES output [%d %d] ch = %d!", crop->x,
                         crop->y, crop->width, crop->height, width, height,
                         asked.header.dest.word());
        else
            PELLUM_ERROR(it.DbgLevelGet(),
                         "Invalid BES[%d] crop [%d %d %d %d]  FES output [%d %d] ch = %d!", output,
                         crop->x, crop->y, crop->width, crop->height, width, height,
                         asked.header.dest.word());
        return -1;
    }

    const std::optional<sBTRect> before = std::exchange(chDescr.fes.cropReq[output], crop);
    const bool compressed = output == chDescr.ycc && chDescr.YccIsCompressed();
    const sBTRect placed = compressed ? on_compression_grid(*crop) : *crop;
    const int rc = chDescr.zoomPending     ? it.ApplyFESAdjustment(chDescr.id)
                   : output == chDescr.ycc ? it.ProcessYCCCropCommand(chDescr.id, placed)
                                           : it.ProcessBESCropCommand(chDescr.id, *crop, output);
    if (rc != 0) chDescr.fes.cropReq[output] = before;
    return rc != 0 ? rc : it.ZoomApplyAgain(chDescr);
}

/// Then it has to cover the stills' crops, too.
bool front_end_follows(const sDSCChannelInfo& chDescr) {
    return chDescr.fes.bFESCropFirst && chDescr.zoomPending;
}

/// The sensor may leave out rows that only this still shows.
int read_out_follow(CreskCall& call, const sBTRect& still) {
    if (lies_inside(still, call.channel.sensorReadOutCrop)) return 0;
    return call.controller.ZoomFollowOutputs(call.channel, true);
}

/// The outputs show what they did, so their new crops don't replace the last stream's zoom, as the
/// host's own would at rest.
int front_end_cover_still(CreskCall& call) {
    const bool waits = call.channel.bZoomWaits;
    const int rc = call.controller.ApplyFESAdjustment(call.channel.id);
    call.channel.bZoomWaits = waits;
    return rc;
}

int still_crop_follow(CreskCall& call) {
    sDSCChannelInfo& chDescr = call.channel;
    sBTRect& crop = chDescr.croppedRectScaler[IMAGE_BE_OUTPUT_STILL];
    const sBTRect before = crop;
    const bool covered = chDescr.fes.bUnionOut2Crop;
    const int rc = base_command_run(call);
    // Within a frame of the host's it ends with that, and the stream's geometry stays as it is.
    if (rc != 0 || chDescr.streamGeometry) return rc;
    if (!front_end_follows(chDescr)) return read_out_follow(call, crop);
    if (front_end_cover_still(call) == 0) return call.controller.ZoomApplyAgain(chDescr);
    crop = before;
    chDescr.fes.bUnionOut2Crop = covered;
    must(call.controller.OutputCropSet(chDescr, IMAGE_BE_OUTPUT_STILL));
    WindowChange().crop(PROC_WINDOW_CROP_AUX0, before).apply(chDescr);
    return -1;
}

int ycc_still_crop_set(CreskCall& call, const RectCommand& asked) {
    sDSCChannelInfo& chDescr = call.channel;
    const auto crop = crop_inside(call, asked.value, chDescr.sensorRect);
    if (!crop) return -1;
    const sBTRect before = std::exchange(chDescr.auxCrop, *crop);
    const bool covered = std::exchange(chDescr.fes.bUnionAuxCrop, true);
    const bool follows = front_end_follows(chDescr);
    if (follows && front_end_cover_still(call) != 0) {
        chDescr.auxCrop = before;
        chDescr.fes.bUnionAuxCrop = covered;
        return -1;
    }
    WindowChange().crop(PROC_WINDOW_CROP_UNSCALED, *crop).apply(chDescr);
    const int rc =
        chDescr.hIC->ProcWindowSizeSet(chDescr.id, PROC_WINDOW_UNSCALED, &*crop, nullptr);
    if (rc != 0) return rc;
    return follows ? call.controller.ZoomApplyAgain(chDescr) : read_out_follow(call, *crop);
}

// --- the outputs as they are now -----------------------------------------------------------------

/// Until the next zoom, which starts from the crop without zoom again.
template <eBackEndOutput output>
int scaler_crop_set(CreskCall& call, const RectCommand& asked) {
    sDSCChannelInfo& chDescr = call.channel;
    const auto crop =
        crop_inside(call, asked.value, whole(chDescr.fesOutputWidth, chDescr.fesOutputHeight));
    if (!crop) return -1;
    if (same(std::exchange(chDescr.croppedRectScaler[output], *crop), *crop)) return 0;
    sBTRect& own = chDescr.fes.ownCrop[output].emplace(*crop);
    if (!chDescr.fes.bFESCropFirst) {
        own.x += (chDescr.sensorReadOutCrop.x + chDescr.dmaSrcCrop.x) >> chDescr.sbsShift;
        own.y += chDescr.sensorReadOutCrop.y + chDescr.dmaSrcCrop.y;
    }
    int rc = call.controller.OutputCropSet(chDescr, output);
    rc |= chDescr.hIC->ProcWindowSizeSet(
        chDescr.id, eProcWindow{PROC_WINDOW_BES0 + std::uint32_t{output}}, &*crop, nullptr);
    return output == chDescr.besOutSel ? rc | call.controller.StatisticsFollowPreview(chDescr) : rc;
}

int preview_scaler_set(CreskCall& call, const wire::Value<wire::u8>& scaler) {
    sDSCChannelInfo& chDescr = call.channel;
    if (scaler.value > chDescr.ycc) return call.Refuse("no such scaler");
    chDescr.besOutSel = scaler.value;
    return chDescr.hIC->PreviewScalerSet(chDescr.id, scaler.value) |
           call.controller.StatisticsFollowPreview(chDescr);
}

template <eBackEndOutput output>
int scaler_output_set(CreskCall& call, const sCIspCmdChOutputConfigSet& record) {
    sDSCChannelInfo& chDescr = call.channel;
    const auto zoomed = [&] {
        const sOutputConfig& it = chDescr.outputConfig[output];
        return std::tuple(it.width, it.height, chDescr.fes.bFESZoomOut0, chDescr.fes.bFESZoomOut1);
    };
    const auto before = zoomed();
    if (const int rc = base_command_run(call); rc != 0) return rc;
    if (output == IMAGE_BE_OUTPUT_STILL) chDescr.stillOn = true;
    WindowChange()
        .size(eProcWindowSize{PROC_WINDOW_SIZE_BES0 + std::uint32_t{output}},
              {record.width, record.height})
        .apply(chDescr);
    const int rc = call.controller.ZoomFollowOutputs(chDescr, output != IMAGE_BE_OUTPUT_STILL &&
                                                                  zoomed() != before);
    return rc | call.controller.hBESProc->OutputStreamEnable(chDescr.id, output, true, 0);
}

constexpr HostHandler<CreskCall> scaler_handlers[] = {
    on<CISP_CMD_CH_FES_CROP_SET, fes_crop_set>,
    on<CISP_CMD_CH_FES_OUTPUT_SIZE_SET, fes_size_set>,
    on<CISP_CMD_CH_FES_CROP_SIZE_GET, fes_crop_get>,
    on<CISP_CMD_CH_FES_OUTPUT_SIZE_AUTO_ADJUST_ENABLE, fes_adjustment_enable>,

    on<CISP_CMD_CH_CROP_SET, output_crop_set<IMAGE_BE_OUTPUT_0>>,
    on<CISP_CMD_CH_CROP_SCL1_SET, output_crop_set<IMAGE_BE_OUTPUT_1>>,
    on<CISP_CMD_CH_YCC_DMAOUT_CROP_SET, output_crop_set<sDSCChannelInfo::ycc>>,
    on<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET, still_crop_follow>,
    on<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CROP_SET, ycc_still_crop_set>,

    on<CISP_CMD_CH_SCALER_CROP_SET, scaler_crop_set<IMAGE_BE_OUTPUT_0>>,
    on<CISP_CMD_CH_SCALER_CROP_SCL1_SET, scaler_crop_set<IMAGE_BE_OUTPUT_1>>,
    on<CISP_CMD_CH_PREVIEW_SCALER_SET, preview_scaler_set>,
    on<CISP_CMD_CH_OUTPUT_CONFIG_SET, scaler_output_set<IMAGE_BE_OUTPUT_0>>,
    on<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET, scaler_output_set<IMAGE_BE_OUTPUT_1>>,
    on<CISP_CMD_CH_CAPTURE_OUTPUT_CONFIG_SET, scaler_output_set<IMAGE_BE_OUTPUT_STILL>>,
};

} // namespace

HostHandlers<CreskCall> scaler_commands() { return scaler_handlers; }

} // namespace camera
