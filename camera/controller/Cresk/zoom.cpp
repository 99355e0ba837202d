// A zoom's way to the capture filter, which changes all crops between two frames, and to the
// statistics, which follow what the preview shows.

#include "camera/bases/CICBase.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/stat_windows.h"
#include "camera/controller/Cresk/zoom_mapping.h"
#include "camera/controller/rectangles.h"
#include "camera/controller/windows.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/drivers/Algorithm/LTM/ltm_blocks.h"
#include "camera/filters/FESTAT/CFEStat.h"

using camera::must, camera::whole, camera::zoom_1x, camera::ZoomFactors, camera::ZoomGeometry;

namespace {

constexpr ZoomFactors no_zoom = {zoom_1x, zoom_1x, zoom_1x};

double times(std::uint16_t factor) { return static_cast<double>(factor) / zoom_1x; }

/// For those who ask before the first frame.
void windows_announce(const sDSCChannelInfo& chDescr, const ZoomGeometry& it) {
    camera::WindowChange()
        .crop(PROC_WINDOW_CROP_SENSOR, it.sensorReadOutCrop)
        .crop(PROC_WINDOW_CROP_BASE, it.dmaSrcCrop)
        .crop(PROC_WINDOW_CROP_FES, it.fesCrop)
        .crop(PROC_WINDOW_CROP_BES0, it.croppedRectScaler[0])
        .crop(PROC_WINDOW_CROP_BES1, it.croppedRectScaler[1])
        .crop(PROC_WINDOW_CROP_YCC, it.yccCrop)
        .crop(PROC_WINDOW_CROP_BES0_INNER,
              whole(chDescr.outputConfig[0].width, chDescr.outputConfig[0].height))
        .size(PROC_WINDOW_SIZE_FES, it.fesOutput)
        .apply(chDescr);
}

sProcWindows windows_of(const sDSCChannelInfo& chDescr, const ZoomGeometry& it) {
    const auto delivered = [&](const sBTRect& picture, std::size_t output) {
        return chDescr.besZoomMode != 0 ? camera::cropped_by_residual(picture, it.residual[output])
                                        : picture;
    };
    const auto output = [&](std::size_t k) {
        return whole(chDescr.outputConfig[k].width, chDescr.outputConfig[k].height);
    };
    return {.fes = {it.fesCrop, it.fesOutput},
            .outputCrop = {it.croppedRectScaler[0], it.croppedRectScaler[1],
                           chDescr.croppedRectScaler[IMAGE_BE_OUTPUT_STILL]},
            .outputSize = {camera::size_of(output(0)), camera::size_of(output(1)),
                           camera::size_of(output(2))},
            .outputZoom = {output(0), output(1), output(2)},
            .ycc = {delivered(it.yccCrop, 2), chDescr.auxCrop},
            .aux = {},
            .outputRect = {delivered(output(0), 0), delivered(output(1), 1), output(2)}};
}

/// The channel has the new crops afterwards.
sZoomParam zoom_take(sDSCChannelInfo& chDescr, const ZoomGeometry& it, bool force1x, bool keepCrop,
                     std::array<std::uint16_t, 2> axisFactor) {
    const sCropOption& option = chDescr.cropOption;
    sZoomParam param = {};
    param.valid.sensorReadOutCrop =
        ((force1x || keepCrop || !option.keepReadOutCrop) && (option.enable || option.requested)) ||
        !camera::same(it.sensorReadOutCrop, chDescr.sensorReadOutCrop);
    param.valid.rawDMASrcCrop = param.valid.fes = param.valid.outputs = param.valid.ycc = true;
    param.valid.outputSize = param.valid.outputZoom = chDescr.bPerOutputZoom;
    param.keepCrop = keepCrop;
    param.applyNow = !chDescr.started;
    param.windows = windows_of(chDescr, it);
    std::ranges::copy(axisFactor, param.scale);
    param.zoomSequence = ++chDescr.zoomSequence;
    chDescr.bZoomRepeats = false;

    param.sensorReadOutCropRect = chDescr.sensorReadOutCrop = it.sensorReadOutCrop;
    param.rawDMASrcCropRect = chDescr.dmaSrcCrop = it.dmaSrcCrop;
    chDescr.fesCrop = it.fesCrop;
    std::ranges::copy(it.croppedRectScaler, chDescr.croppedRectScaler.begin());
    if (!chDescr.fes.bFESCropFirst) {
        chDescr.fesOutputWidth = static_cast<std::uint16_t>(it.fesOutput.width);
        chDescr.fesOutputHeight = static_cast<std::uint16_t>(it.fesOutput.height);
    }
    return param;
}

} // namespace

// --- mapping -------------------------------------------------------------------------------------

bool CDSControllerCresk::CanZoom(const Channel& chDescr) const {
    const char* const obstacle =
        !chDescr.IsSetUp() || chDescr.configNum == CIMAGESENSOR_CONFIG_INVALID
            ? "no configuration is selected"
        : chDescr.rawReprocessEnable == camera::FrameSource::reprocessing
            ? "frames from the host bring their own crops"
        : chDescr.IsBusy() && chDescr.FrontEndEnlarges() ? "the front-end scaler would enlarge"
                                                         : nullptr;
    if (obstacle != nullptr) Refuse(chDescr, obstacle);
    return obstacle == nullptr;
}

ZoomGeometry CDSControllerCresk::ZoomMap(const Channel& chDescr, ZoomFactors zoom, bool force1x,
                                         bool perOutput) const {
    camera::ZoomLimits limits = {ComputeMaxZoomFactor(chDescr.id)};
    Tuning(chDescr.id)
        .SensorCropLimitGet(static_cast<std::uint16_t>(chDescr.configNum), chDescr.rawWidth,
                            chDescr.rawHeight, std::min(zoom[0], limits.factors.totalMax),
                            &limits.readOutX, &limits.readOutY);
    const ZoomGeometry it = perOutput
                                ? camera::MapPerOutputZoomFactor(chDescr, limits, zoom, force1x)
                                : camera::MapZoomFactor(chDescr, limits, zoom[0], force1x);

    const sBTRect &readOut = it.sensorReadOutCrop, &dma = it.dmaSrcCrop, &fes = it.fesCrop;
    PELLUM_TRACE(debugLevel_, " sensorReadOutCrop:x=%d,y=%d %dx%d", readOut.x, readOut.y,
                 readOut.width, readOut.height);
    PELLUM_TRACE(debugLevel_, " DMASrcCrop:x=%d,y=%d %dx%d", dma.x, dma.y, dma.width, dma.height);
    PELLUM_TRACE(debugLevel_, " fesCrop:x=%d,y=%d %dx%d, => %dx%d", fes.x, fes.y, fes.width,
                 fes.height, it.fesOutput.width, it.fesOutput.height);
    for (int k = 0; const sBTRect& crop : it.croppedRectScaler)
        PELLUM_TRACE(debugLevel_, " scaler %d Crop: x=%d,y=%d %dx%d", k++, crop.x, crop.y,
                     crop.width, crop.height);
    return it;
}

// --- applying ------------------------------------------------------------------------------------

int CDSControllerCresk::ApplyZoomFactor(std::size_t ch, ZoomFactors zoom, bool force1x,
                                        bool keepCrop, AxisFactors axisFactor, bool perOutput) {
    Channel& chDescr = channelInfo[ch];
    chDescr.lastZoom = {zoom, axisFactor, perOutput};
    sZoomParam param = zoom_take(chDescr, ZoomMap(chDescr, zoom, force1x, perOutput), force1x,
                                 keepCrop, axisFactor);
    const int rc = chDescr.hIC->ZoomUpdate(ch, &param);
    return rc != 0 ? rc : StatisticsFollowPreview(chDescr);
}

int CDSControllerCresk::ApplySynchronziedZoomFactor(std::span<const ZoomOfMember> group) {
    sMultiCamZoomCmdParam params[MAX_CH_PER_SYNCGROUP] = {};
    for (sMultiCamZoomCmdParam* next = params; const auto& [ch, zoom, force1x] : group) {
        Channel& chDescr = channelInfo[ch];
        chDescr.fes.ownCrop = {};
        const ZoomGeometry geometry = ZoomMap(chDescr, zoom, force1x, true);
        *next++ = {static_cast<std::uint8_t>(ch),
                   zoom_take(chDescr, geometry, force1x, false, {zoom_1x, zoom_1x})};
        windows_announce(chDescr, geometry);
    }
    int rc = channelInfo[group[0].ch].hIC->MultiCamZoomUpdate(group.size(), params);
    for (const ZoomOfMember& member : group)
        rc |= StatisticsFollowPreview(channelInfo[member.ch]);
    return rc;
}

int CDSControllerCresk::StatisticsFollowPreview(Channel& chDescr) {
    return camera::takes_windows(chDescr) ? StatisticsZoom(chDescr) : 0;
}

int CDSControllerCresk::StatisticsZoom(const Channel& chDescr) {
    const sDSCChannelInfoCresk& cresk = channelInfoCresk[chDescr.id];
    const sBTRect& frame = chDescr.sensorRect;
    const sBTRect area = camera::moved_into(frame, camera::mapped_area(chDescr));

    const sBTRect tiles = camera::moved_into(frame, cresk.tiles.Over(area));
    const sRect16 blocks = sRect16::of(camera::moved_into(
        frame, {area.x & ~3, area.y & ~3, std::max(camera::floor_to(area.width, 32), 32u),
                std::max(camera::floor_to(area.height, 24), 24u)}));
    const sRectSize shown = chDescr.besOutSel < 2
                                ? camera::size_of(chDescr.outputConfig[chDescr.besOutSel])
                                : camera::size_of(chDescr.yccCrop);
    const sLTMBlockSize thumbnail = ltm_takes(frame.width, frame.height)
                                        ? GetLTMBlockSize(frame.width, frame.height)
                                        : sLTMBlockSize{};
    const auto narrow = [](std::uint32_t value) { return static_cast<std::uint16_t>(value); };
    return cresk.hFEStat->StatZoomUpdate(
        {.scaledWidth = narrow(shown.width),
         .scaledHeight = narrow(shown.height),
         .tileWidth = narrow(tiles.width / cresk.tiles.across),
         .tileHeight = narrow(tiles.height / cresk.tiles.down),
         .crop = sRect16::of(area),
         .tiles = sRect16::of(tiles),
         .afTiles = blocks,
         .histogram = blocks,
         .thumbnail = sRect16::of(whole(thumbnail.extent.width, thumbnail.extent.height)),
         .thumbnailStepX = narrow(thumbnail.thumbnailBlock.width),
         .thumbnailStepY = narrow(thumbnail.thumbnailBlock.height)});
}

/// One that waits goes before the last stream's. Without any, the crops stay as they are.
auto CDSControllerCresk::ZoomAtStart(const Channel& chDescr) const -> std::optional<Zoom> {
    if (chDescr.zoomFactor != no_zoom || chDescr.bZoomWaits)
        return Zoom{chDescr.zoomFactor, chDescr.zoomAxisFactor,
                    chDescr.bZoomSync || chDescr.bPerOutputZoom};
    // The capture filter gets the crops as the host has set them, which a zoom has moved.
    const bool moved = chDescr.zoomSequence != 0 && chDescr.bProcWindowUpdate;
    if (chDescr.zoomPending || chDescr.bZoomRepeats || moved) return chDescr.lastZoom;
    return std::nullopt;
}

void CDSControllerCresk::ZoomStart(Channel& chDescr, const Zoom& zoom) {
    chDescr.bZoomWaits = chDescr.bZoomSync = false;
    chDescr.zoomFactor = no_zoom;
    chDescr.zoomAxisFactor = {zoom_1x, zoom_1x};
    const auto& [factors, axes, perOutput] = zoom;
    must(ApplyZoomFactor(chDescr.id, factors, true, true, axes, perOutput));
    // The read-out that a stream keeps is that of no zoom, so the first call has only set that.
    if (chDescr.cropOption.keepReadOutCrop)
        must(ApplyZoomFactor(chDescr.id, factors, false, true, axes, perOutput));
    HostsWindowsPlace(chDescr.id);
}

/// A zoom leaves only what its outputs need of a frame.
int CDSControllerCresk::ZoomFollowOutputs(Channel& chDescr, bool changed) {
    if (chDescr.zoomSequence == 0) return StatisticsFollowPreview(chDescr);
    if (changed) chDescr.bZoomRepeats = true;
    return ZoomApplyAgain(chDescr);
}

int CDSControllerCresk::ZoomApplyAgain(Channel& chDescr) {
    if (!chDescr.started && !chDescr.standby) return 0;
    if (chDescr.FrontEndEnlarges()) return 0; // the host is between its crop and its size
    const auto [factors, axisFactors, perOutput] = chDescr.lastZoom;
    return ApplyZoomFactor(chDescr.id, factors, false, false, axisFactors, perOutput);
}

// --- the host's commands -------------------------------------------------------------------------

int CDSControllerCresk::ProcessZoomCommand(const sCIspCmdDestination& dest, std::uint16_t zoom,
                                           bool keepCrop) {
    if (!dest.group) {
        Channel& chDescr = channelInfo[dest.channel];
        return CanZoom(chDescr) ? ZoomSet(chDescr, zoom, keepCrop, {zoom_1x, zoom_1x}) : -1;
    }
    Channel &wide = channelInfo[WIDE_CAM_CH], &tele = channelInfo[TELE_CAM_CH];
    if (!CanZoom(wide) || !CanZoom(tele)) return -1;
    wide.fes.ownCrop = tele.fes.ownCrop = {};

    // From the switch-over on the tele camera shows the picture.
    const std::uint32_t switchOver = channelInfo[dest.channel].fovDeltaX;
    const auto teleZoom = static_cast<std::uint16_t>(std::clamp<std::uint32_t>(
        camera::quotient(std::uint32_t{zoom} * zoom_1x, switchOver), zoom_1x, 0xFFFF));
    const bool teleShows = teleZoom > zoom_1x;
    const Channel& shown = teleShows ? tele : wide;
    const std::uint16_t own = teleShows ? teleZoom : zoom;
    const ZoomGeometry it = ZoomMap(shown, {own, own, own}, false, false);
    const auto scaled = [&](std::uint8_t k) {
        return camera::zoom_of(shown, it.fesCrop, it.croppedRectScaler[k], k);
    };
    // One that the host hasn't configured doesn't zoom.
    const AxisFactors first = scaled(shown.fes.bFESZoomOut0 ? 0 : 1),
                      second = scaled(shown.fes.bFESZoomOut1 ? 1 : 0);
    AxisFactors achieved;
    for (const int axis : {0, 1})
        achieved[axis] = static_cast<std::uint16_t>(
            std::min(first[axis], second[axis]) * (teleShows ? switchOver : zoom_1x) >> 10);
    return ZoomSet(wide, zoom, keepCrop, achieved) | ZoomSet(tele, teleZoom, keepCrop, achieved);
}

int CDSControllerCresk::ZoomSet(Channel& chDescr, std::uint16_t zoom, bool keepCrop,
                                AxisFactors axisFactors) {
    const ZoomFactors factors = {zoom, zoom, zoom};
    Print("[%s] CH = %d  Set Zoom factor [%.2f]\n", NameGet(), static_cast<int>(chDescr.id),
          times(zoom));
    chDescr.fes.ownCrop = {};
    if (chDescr.IsBusy())
        return ApplyZoomFactor(chDescr.id, factors, false, keepCrop, axisFactors, false);
    chDescr.zoomFactor = factors;
    chDescr.zoomAxisFactor = axisFactors;
    chDescr.bZoomSync = false;
    chDescr.bZoomWaits = chDescr.zoomSequence != 0;
    windows_announce(chDescr, ZoomMap(chDescr, factors, false, false));
    return 0;
}

int CDSControllerCresk::ProcessMulitCamZoomCommand(sCIspCmdMultiCamZoom* command,
                                                   const bool* force1x) {
    // The rear cameras have one capture filter, the front ones another.
    ZoomOfMember groups[2][2] = {};
    std::size_t counts[2] = {};
    std::uint32_t named = 0;
    for (std::size_t i = 0; i < command->numCh; ++i) {
        const auto [ch, bes, aux, ycc] = command->entries[i];
        if (!CanZoom(channelInfo[ch])) return -1;
        if (camera::has_channel(std::exchange(named, named | 1u << ch), ch))
            return Refuse(channelInfo[ch], "a zoom names it twice");
        const std::size_t group = !camera::is_rear(ch);
        groups[group][counts[group]++] = {
            ch,
            {std::max(bes, zoom_1x), std::max(aux, zoom_1x), std::max(ycc, zoom_1x)},
            force1x[i]};
    }
    int rc = 0;
    for (const std::size_t group : {0, 1})
        if (counts[group] != 0) rc |= ProcessSyncGroupZoomCommand({groups[group], counts[group]});
    return rc;
}

int CDSControllerCresk::ProcessSyncGroupZoomCommand(std::span<const ZoomOfMember> group) {
    const int rc = ApplySynchronziedZoomFactor(group);
    for (const auto& [ch, zoom, force1x] : group) {
        Channel& chDescr = channelInfo[ch];
        chDescr.lastZoom = {zoom, {zoom_1x, zoom_1x}, true};
        if (!chDescr.IsBusy()) {
            chDescr.zoomFactor = zoom;
            chDescr.zoomAxisFactor = {zoom_1x, zoom_1x};
            chDescr.bZoomSync = chDescr.bZoomWaits = true;
        }
        Print("[%s] CH = %d  Set multi-cam zoom factor [BES %.2f AUX %.2f YCC %.2f]\n", NameGet(),
              static_cast<int>(ch), times(zoom[0]), times(zoom[1]), times(zoom[2]));
    }
    return rc;
}
