// What of the sensor goes to memory. The sensor sends its whole frame, and the interface crops it.
// Where the interface bins, it does so for the statistics only.

#include "camera/filters/IC/core/common.h"

#include "camera/common/services/CProcWindowService.h"
#include "camera/filters/IC/algorithms/corrections.h"

// Everything here falls back to configuration 0. The index is cleared before the mode is read, and
// the sensor and raw sizes are then both the mode's whole frame, so nothing is cropped until a
// zoom request comes.
void CImageCaptureAbrin::CaptureDataReset() {
    PELLUM_CHECK(ASSERT, hSensor != 0);
    errorRecoveryCount = frameRate = 0;
    currentFrameRate = 1;
    hSif->Reset();
    config.index = 0;
    config.lastIndex = ic::none32;
    const sSensorModeConfig& mode = SensorConfig();
    config.sensorWidth = config.rawWidth = mode.width;
    config.sensorHeight = config.rawHeight = mode.height;
    config.sensorFormat = mode.rawFormat;
    config.format = {};
    // This is the same sum that FrameDescribe uses for statInputIndex: an interface index of 1
    // gives the source after the first sensor's.
    config.format.input = static_cast<u8>(DATA_SOURCE_VELMO_SENS0 + sifIndex);
    config.format.path = STREAMING_MODE_DMA;
    config.format.pixelFormat = FE_PIXEL_FORMAT_RAW14;
    config.format.packType = FE_PIXEL_UNPACKED;
    config.format.firstPixel = FE_FIRST_PIXEL_R;
    zoom = {};
    // This has to follow the reset of zoom, since it fills the rectangles that the reset has just
    // emptied.
    InitProcWindow(mode.width, mode.height);
}

// Each window starts as the whole frame at a scale of one to one: for 4000 by 3000, each rectangle
// is {0, 0, 4000, 3000} and each output size 4000 by 3000.
void CImageCaptureAbrin::InitProcWindow(u16 width, u16 height) {
    const sBTRect all = {0, 0, width, height};
    const sRectSize size = {width, height};
    config.inputCrop = zoom.sensorReadOutCropRect = zoom.rawDMASrcCropRect = zoom.zoom1xFESCrop =
        all;
    zoom.windows = {.fes = {all, size},
                    .outputCrop = {all, all, all},
                    .outputSize = {size, size, size},
                    .outputZoom = {all, all, all},
                    .ycc = {all, all},
                    .aux = {all, size},
                    .outputRect = {all, all, all}};
    // A scaler whose rectangle has no height means that the raw picture isn't scaled;
    // UpdateZoomParam tests for just that.
    zoom.rawScaler = {};
    zoom.scale = {1000, 1000};
    // Nothing is sent to the interface here. The mark makes the next UpdateZoomParam call
    // SensorCropApply, which does it.
    zoom.sensorCropChanged = true;
    if (CProcWindowService::instance != nullptr)
        CProcWindowService::instance->ISPInputCropSet(static_cast<u8>(channel), all);
}

// Passes config on to the DMA and the interface. It works nothing out about the crop itself, so
// inputCrop, rawWidth and rawHeight must be set before the call, as SensorCropApply does.
void CImageCaptureAbrin::CaptureDataConfig() {
    const sCaptureFormat format = config.format;
    const sBTRect& crop = config.inputCrop;
    const u16 rows = config.sensorHeight;
    // The region starts at 0, 0 even for a crop that doesn't, because the interface has cut the
    // frame before the DMA gets it.
    hDMAOut->RegionSet(0, 0, config.rawWidth, config.rawHeight);
    hDMAOut->ConfigFormat(*ic::dma_format(format.pixelFormat),
                          static_cast<eFEPixelPackType>(format.packType),
                          static_cast<eDMACompandExpandType>(format.compandType));
    hSif->Config(config.sensorWidth, rows, config.sensorFormat);
    hSif->ConfigFEPSrcSize(config.sensorWidth, rows);
    // The interface takes edges, not sizes: x 100 with a width of 3800 gives 100 and 3900. The
    // height goes through RawHeightGet, as rawHeight does, so that the rows that are let through
    // match those that the DMA expects.
    hSif->Crop(static_cast<u16>(crop.x), static_cast<u16>(crop.y),
               static_cast<u16>(crop.x + crop.width),
               static_cast<u16>(crop.y + RawHeightGet(crop.height)));
    PELLUM_TRACE(debugLevel_, " %s: Capture reconfigured!", NameGet());
}

// The answers are shifts and not divisors: 0 leaves a direction as it is, and 1 halves it. Both
// are cleared first, so a camera without a tuning gets no binning.
void CImageCaptureAbrin::SifBinParamGet(u32* sifBinH, u32* sifBinV) {
    PELLUM_CHECK(ASSERT, (sifBinH != NULL) && (sifBinV != NULL));
    *sifBinH = *sifBinV = 0;
    // In that mode the statistics read their frames from memory.
    if (hSensorTuning == nullptr || StreamingMode() == STREAMING_MODE_SIF_DMA) return;
    const sIspConfigurationParam& tuning =
        *hSensorTuning->IspConfigurationParamGet(static_cast<u16>(config.index));
    *sifBinH = tuning.horizontalShift;
    *sifBinV = tuning.verticalShift;
}

// Only the read-out crop is tested. A request that brings none passes, even while there is no
// sensor. The test is against the present mode, so a crop that passes may still be too large for a
// later one; SensorCropApply therefore tests again.
bool CImageCaptureAbrin::ZoomIsValid(const sZoomParam& request) const {
    const sBTRect& crop = request.sensorReadOutCropRect;
    return !request.valid.sensorReadOutCrop ||
           (hSensor != nullptr &&
            ic::lies_within(crop, SensorConfig().width, SensorConfig().height));
}

void CImageCaptureAbrin::ProcessZoomUpdate(const sZoomParam& request) {
    // A refused request changes nothing, neither the windows in use nor a deferred request.
    if (!ZoomIsValid(request))
        return CAMERA_REFUSE("%s: the crop lies outside the sensor", NameGet());
    // A deferred request is kept whole and takes the place of the one before it; the two aren't
    // merged.
    if (request.defer)
        zoom.deferred = request;
    else
        ZoomApply(request);
}

// Merges a request into the windows in use: parts that aren't marked valid keep their earlier
// values. The hardware isn't touched. The frame cycle picks the result up in UpdateZoomParam.
void CImageCaptureAbrin::ZoomApply(const sZoomParam& request) {
    const sProcWindows& from = request.windows;
    sProcWindows& to = zoom.windows;
    // Requests count from the picture's first row. With rows that protect it, a frame isn't cut.
    const sBTRect& picture = config.imageRegion;
    const bool isProtected = picture.y != 0;
    if (request.valid.sensorReadOutCrop && !isProtected) {
        // The comparison has to come before the assignment. The mark is only ever added to here,
        // because a second request for the same crop, coming before the next frame, would
        // otherwise cancel a change that is still to be applied.
        zoom.sensorCropChanged |= std::memcmp(&zoom.sensorReadOutCropRect,
                                              &request.sensorReadOutCropRect, sizeof(sBTRect)) != 0;
        zoom.sensorReadOutCropRect = request.sensorReadOutCropRect;
    }
    if (request.valid.rawDMASrcCrop) {
        zoom.rawDMASrcCropRect = request.rawDMASrcCropRect;
        // The raw crop counts from the read-out crop. As a protected frame isn't cut, that crop's
        // offset and the picture's must be added instead: with the picture at row 8, a read-out
        // crop at 100 and a raw crop at 20, the raw crop starts at row 128.
        if (isProtected) {
            zoom.rawDMASrcCropRect.x += picture.x + request.sensorReadOutCropRect.x;
            zoom.rawDMASrcCropRect.y += picture.y + request.sensorReadOutCropRect.y;
        }
    }
    if (request.valid.fes) to.fes = from.fes;
    if (request.valid.aux) to.aux = from.aux;
    if (request.valid.ycc) std::ranges::copy(from.ycc, to.ycc);
    if (request.valid.outputSize) std::ranges::copy(from.outputSize, to.outputSize);
    if (request.valid.outputZoom) std::ranges::copy(from.outputZoom, to.outputZoom);
    if (request.valid.outputs) {
        std::ranges::copy(from.outputCrop, to.outputCrop);
        std::ranges::copy(from.outputRect, to.outputRect);
    }
    // These three have no valid mark, so each applied request replaces them, even one that marks
    // no window.
    zoom.keepCrop = request.keepCrop;
    zoom.scale = std::to_array(request.scale);
    zoom.zoomSequence = request.zoomSequence;
}

// Copies the zoom state into the frame's record, so that requests which come later don't alter a
// frame that is already described.
void CImageCaptureAbrin::UpdateZoomParam() {
    sMetaData& meta = *currSetting;
    // The crop comes first, because it may correct the rectangles and change the raw size, both of
    // which are read below. Clearing the mark in the same step applies each change once.
    if (std::exchange(zoom.sensorCropChanged, false)) SensorCropApply();
    meta.sifrActive = IsSifrOn() && meta.ae.sifrSkipRatio >= 1;
    meta.compressedLinePitch = config.format.compressed ? config.rawHeight * 256u : 0;
    // FrameDescribe has filled these in already, but before a new crop could change the raw size.
    frameInfo.width = config.rawWidth;
    frameInfo.height = config.rawHeight;

    sZoomMeta& view = meta.zoom;
    view.crop = view.binningRect = view.sensorReadOutCropRect = zoom.sensorReadOutCropRect;
    view.rawDMASrcCropRect = zoom.rawDMASrcCropRect;
    view.rowsAbove = IsReprocessing() ? 0 : static_cast<u8>(config.imageRegion.y);
    const sRect16 inputCrop = sRect16::of(config.inputCrop);
    // The record holds the rectangle as plain words. HostGeometryFill turns them back into an
    // sRect16, so the layout must stay the same on both sides.
    std::memcpy(view.inputCrop, &inputCrop, sizeof(inputCrop));
    view.zoomRect = zoom.zoom1xFESCrop;
    view.windows = zoom.windows;
    view.rawScaling = zoom.rawScaler.rect.height != 0;
    view.windowRect = zoom.rawScaler.rect;
    view.scalerInput = {view.rawDMASrcCropRect.width, view.rawDMASrcCropRect.height};
    // Without raw scaling the output is the input, so a reader can use the size without testing
    // rawScaling.
    view.scalerOutput = view.rawScaling ? zoom.rawScaler.size : view.scalerInput;
    view.option = zoom.previewScaler;
    view.keepCrop = zoom.keepCrop;
    std::ranges::copy(zoom.scale, view.scale);
    view.zoomSequence = zoom.zoomSequence;
}

// Brings a changed crop to the sensor, the interface and the DMA. The steps depend on each other:
// the rectangles are corrected, then config is updated, and only then does CaptureDataConfig read
// it.
void CImageCaptureAbrin::SensorCropApply() {
    const sBTRect all = {0, 0, config.sensorWidth,
                         IsSifrOn() ? config.imageRegion.height : config.sensorHeight};
    // This is a reference, so a correction below also changes the zoom state that UpdateZoomParam
    // copies afterwards.
    sBTRect& crop = zoom.sensorReadOutCropRect;
    // A crop may be left over from a larger mode: one that is 4000 wide doesn't fit a sensor width
    // of 2000, and the whole frame is taken instead of a part of the crop.
    if (!ic::lies_within(crop, all.width, all.height)) crop = all;
    if (!ic::lies_within(zoom.rawDMASrcCropRect, all.width, all.height))
        zoom.rawDMASrcCropRect = all;

    if (std::exchange(zoom.sensorWindowed, false)) SensorWindowSet(all, false);
    hSensor->ReadOutOffsetGet(&currSetting->zoom.readOutOffset[0],
                              &currSetting->zoom.readOutOffset[1], config.index);
    config.inputCrop = crop;
    config.rawWidth = static_cast<u16>(crop.width);
    config.rawHeight = static_cast<u16>(RawHeightGet(crop.height));
    CaptureDataConfig();
    // Binning in one direction is enough to turn it on. With shifts of 1 and 0, a raw size of 4000
    // by 3000 is binned to 2000 by 3000.
    hSif->BinConfig(zoom.sifBinH != 0 || zoom.sifBinV != 0,
                    static_cast<u16>(config.rawWidth >> zoom.sifBinH),
                    static_cast<u16>(config.rawHeight >> zoom.sifBinV));
    PELLUM_MESSAGE(debugLevel_, "sifId %zu: %s: sifOutCropRect %d %d %d %d", sifIndex, NameGet(),
                   config.inputCrop.x, config.inputCrop.y, crop.width, crop.height);
    hSensor->SplitPDWindowSet(crop);
    if (!splitPDEnable) return;
    SplitPDDescribe(*currSetting);
    CLogger::Log("%s SplitPD zoom: Frame[%d] @%lld. rv %lld fv %lld\n", NameGet(), clock.frameCount,
                 ic::now_us(), ic::us(clock.risingVSyncTime), ic::us(clock.fallingVSyncTime));
}

/// Whole rows.
void CImageCaptureAbrin::SensorWindowSet(const sBTRect& crop, bool overwrite) {
    u16 x = 0, y = 0;
    hSensor->ReadOutOffsetGet(&x, &y, config.index);
    // The ends are inclusive, hence the - 1: with the read-out starting at row 8, a crop from row
    // 0 that is 3000 high runs from 8 to 3007. The columns span the sensor's width, whatever the
    // crop's x and width are.
    hSensor->ReadOutSizeSet(overwrite, x, static_cast<u16>(x + config.sensorWidth - 1),
                            static_cast<u16>(y + crop.y),
                            static_cast<u16>(y + crop.y + crop.height - 1), IsSifrOn());
}

// Publishes the frame's windows under its number. It reads them from the record, so
// UpdateZoomParam must have run for this frame.
void CImageCaptureAbrin::UpdateProcWindow() {
    // The first mask has ten bits set and the second six, as many as the crops and sizes that are
    // filled in below. A window that is added or dropped there needs its bit changed here.
    constexpr u32 filledCrops = 0x41FF, filledSizes = 0x9F;
    if (CProcWindowService::instance == nullptr) return;
    const sZoomMeta& view = currSetting->zoom;
    const sProcWindows& w = view.windows;
    // The host's own frames have whole lines, but are mapped like the stream's.
    const int halved = IsReprocessing() && HalvesLines();
    // The shift is 0 or 1 and applies along the line only: x 200 and width 4000 become 100 and
    // 2000, while the rows stay.
    const sBTRect& scaled = w.fes.rect;
    sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {
        view.sensorReadOutCropRect,
        view.rawDMASrcCropRect,
        {scaled.x >> halved, scaled.y, scaled.width >> halved, scaled.height},
        w.outputCrop[0],
        w.outputCrop[1],
        w.outputCrop[2],
        w.ycc[0],
        w.ycc[1],
        w.aux.rect};
    crops[PROC_WINDOW_CROP_BES0_INNER] = w.outputRect[0];
    sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {
        {currSetting->sensorWidth, currSetting->sensorHeight},
        w.fes.size,
        w.outputSize[0],
        w.outputSize[1],
        w.outputSize[2]};
    sizes[PROC_WINDOW_SIZE_AUX1] = w.aux.size;
    CProcWindowService::instance->ProcWindowSet(static_cast<u8>(channel), currSetting->frameCount,
                                                crops, sizes, true, filledCrops, filledSizes,
                                                VISION_PIPE0_FROM_BES0, PDE_BESIDE_VISION0,
                                                options.sbsEnable, HalvesLines(), true, true);
}

bool CImageCaptureAbrin::HalvesLines() const {
    return hSensorTuning != nullptr && hSensorTuning->EnableFHS(static_cast<u16>(config.index));
}

// Carries the calibrated principal point over from the configuration in which it was measured to
// the present one. It has to run again when the mode changes.
void CImageCaptureAbrin::ComputeCameraCalData() {
    // The index is checked before ConfigGet's answer is dereferenced below. Without a usable
    // calibration the earlier point stays as it is.
    if (!cameraCalData || cameraCalData->configIndex >= hSensor->TotalConfigsGet()) return;
    const sSensorModeConfig& mode = SensorConfig();
    intrinsicsPPCurrentConfig =
        ic::principal_point(*cameraCalData, *hSensor->ConfigGet(cameraCalData->configIndex), mode);
    PELLUM_MESSAGE(debugLevel_, "binning factor W=%d H=%d, intrinsicsPPCurrentConfig :[%f %f]",
                   mode.binW, mode.binH, intrinsicsPPCurrentConfig[0],
                   intrinsicsPPCurrentConfig[1]);
}
