// The colour block's own pictures, which no scaler has touched; switching outputs; and what the
// host has to know of their buffers.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/base/layouts.h"
#include "camera/controller/commands/forward.h"
#include "camera/controller/rectangles.h"
#include "camera/imageflow/filters.h"
#include "pellum/lending/CBufferPoolDynamic.h"

namespace camera {

namespace {

constexpr std::size_t ycc_pool(bool still) {
    return still ? CIMAGEFLOW_POOL_ID_CAPTURE_FULL_RES_YCC : CIMAGEFLOW_POOL_ID_YCC;
}

/// Video and stills share one format and its compression, and the picture's size is that of its
/// crop.
template <bool still>
int ycc_output_set(CreskCall& call, sCIspCmdChOutputConfigSet& it) {
    constexpr std::size_t pool = ycc_pool(still);
    CDSControllerCresk& controller = call.controller;
    sDSCChannelInfo& chDescr = call.channel;
    const bool compress = call.insize >= sizeof(it) && it.compress != 0;
    const sOutputConfig config = {.width = it.width,
                                  .height = it.height,
                                  .bufferHeight = it.height,
                                  .compress = compress,
                                  .format = it.format,
                                  .stride = {it.stride[0], it.stride[1], it.stride[2]}};
    const auto layout = output_layout(config, true);
    const sBTRect& crop = still ? chDescr.auxCrop : chDescr.yccCrop;
    if (!call.NeedsConfiguration()) return 0;
    if (!layout) return call.Refuse("no picture has that format, size and stride");
    if (!controller.PoolIsIdle(chDescr, pool)) return call.Refuse("the output's buffers are lent");
    auto& own = still ? chDescr.stillYccOutput : chDescr.yccOutput;
    auto& other = still ? chDescr.yccOutput : chDescr.stillYccOutput;
    const bool otherEnds =
        other && (other->format != config.format || other->compress != config.compress);
    if (otherEnds && !controller.PoolIsIdle(chDescr, ycc_pool(!still)))
        return call.Refuse("the other YCC output's buffers are lent in another format");
    if (compress && !same(crop, on_compression_grid(crop))) {
        PELLUM_ERROR(controller.DbgLevelGet(),
                     "YCC compression constraint not met! crop = [%d %d %d %d] ch = %d", crop.x,
                     crop.y, crop.width, crop.height, static_cast<int>(chDescr.id));
        return -1;
    }
    if (controller.hAlgoControl->ClrProcOutputFormatSet(chDescr.id, it.format, compress) != 0)
        return -1;

    if (otherEnds) { // until the host makes its buffers fit, too
        other.reset();
        must(still ? controller.hAlgoControl->ClrProcOutputEnable(chDescr.id, false, 0)
                   : controller.hAlgoControl->StillClrProcOutputEnable(chDescr.id, false));
        if (still) {
            chDescr.outputsOn[chDescr.ycc] = chDescr.fes.bFESZoomYcc = false;
            controller.DeterminePreviewScaler(chDescr);
            must(controller.StatisticsFollowPreview(chDescr));
        }
    }
    controller.PoolConfigure(*chDescr.dynPool[pool], *layout);
    own = config;
    if (still) return controller.hAlgoControl->StillClrProcOutputEnable(chDescr.id, true);
    const bool isNew = !std::exchange(chDescr.fes.bFESZoomYcc, true);
    chDescr.outputsOn[chDescr.ycc] = true;
    controller.DeterminePreviewScaler(chDescr);
    const int rc = controller.ZoomFollowOutputs(chDescr, isNew) |
                   controller.hAlgoControl->ClrProcOutputEnable(chDescr.id, true, 0);
    if (isNew || !chDescr.started) return rc;
    return rc | controller.hAlgoControl->WaitOutputStreamChangeReady(chDescr.id);
}

/// Comes back when the first frame with the change is through. A camera that rests sends none.
int output_enable(CreskCall& call, const sCIspCmdChOutputEnable& it) {
    CDSControllerCresk& controller = call.controller;
    sDSCChannelInfo& chDescr = call.channel;
    const std::size_t ch = chDescr.id;
    const auto& fes = chDescr.fes;
    const bool on = it.enable != 0;
    const bool configured[] = {fes.bFESZoomOut0, fes.bFESZoomOut1, fes.bFESZoomYcc};
    if (it.output >= CISP_OUTPUT_TOT || (on && !configured[it.output]))
        return call.Refuse("no such output has been configured");
    call.Echo("  OutputIndex %d: En=%d\n", it.output, it.enable);
    chDescr.outputsOn[it.output] = on;
    const int rc =
        it.output == CISP_OUTPUT_YCC
            ? controller.hAlgoControl->ClrProcOutputEnable(ch, on, 0)
            : controller.hBESProc->OutputStreamEnable(ch, eBackEndOutput{it.output}, on, 0);
    if (!chDescr.started) return rc;
    return rc | controller.hAlgoControl->WaitOutputStreamChangeReady(ch);
}

int chroma_offset_set(CreskCall& call, const sCIspCmdChChromaSampleOffset& it) {
    auto& offsets = call.controller.channelInfoCresk[call.channel.id].chromaOffsets;
    if (it.output >= offsets.size()) return call.Refuse("no such output");
    offsets[it.output] = {it.offsetH, it.offsetV};
    return call.controller.hBESProc->ChromaSampleOffsetSet(call.channel.id, it.offsetH, it.offsetV,
                                                           eBackEndOutput{it.output});
}

int buffer_info_get(CreskCall& call, sCIspCmdOutputBufferInfoGet& it) {
    constexpr auto types = [](auto... each) { return (... | (1u << each)); };
    constexpr std::uint32_t sized_by_the_host = types(0, 1, 18, 25);
    constexpr struct {
        std::uint32_t types;
        std::uint16_t ratio, bytesPerPixel;
    } kinds[] = {{sized_by_the_host | types(3, 13, 20, 21, 23, 24), 1, 2},
                 {types(2, 17, 22), 1, 8},
                 {types(4, 5, 6, 7, 8), 4, 4},
                 {types(9, 10), 2, 1},
                 {types(11, 12), 4, 1},
                 {types(14, 15), 2, 2},
                 {types(28), 1, 1}};
    const std::uint32_t type = it.type < 32 ? 1u << it.type : 0;
    for (const auto& kind : kinds) {
        if ((kind.types & type) == 0) continue;
        const sBTRect frame = (sized_by_the_host & type) != 0 ? sBTRect{} : call.channel.sensorRect;
        it.ratioH = it.ratioV = kind.ratio;
        it.bytesPerPixel = kind.bytesPerPixel;
        it.width = static_cast<std::uint16_t>(frame.width / kind.ratio);
        it.height = static_cast<std::uint16_t>(frame.height / kind.ratio);
        it.alignment = CDSControllerBase::outputAlignment;
        return 0;
    }
    return call.Refuse("no such type of buffer");
}

constexpr HostHandler<CreskCall> ycc_output_handlers[] = {
    on<CISP_CMD_CH_YCC_DMAOUT_CONFIG_SET, ycc_output_set<false>>,
    on<CISP_CMD_CH_YCC_CAPTURE_DMAOUT_CONFIG_SET, ycc_output_set<true>>,
    on<CISP_CMD_CH_OUTPUT_ENABLE, output_enable>,
    on<CISP_CMD_CH_SCALER_CHROMA_SAMPLE_OFFSET_SET, chroma_offset_set>,
    on<CISP_CMD_VEMRA_BUFFER_INFO_SET_GET, buffer_info_get>,
};

} // namespace

HostHandlers<CreskCall> ycc_output_commands() { return ycc_output_handlers; }

} // namespace camera
