// A channel's crops, sizes and output formats, as the pipeline's blocks get them.

#include "camera/bases/CICBase.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/fes_sizing.h"
#include "camera/controller/Cresk/tables.h"
#include "camera/controller/base/layouts.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/AlgoControl/CAlgoControlBESProc.h"
#include "camera/filters/AlgoControl/CAlgoControlBayerProc.h"
#include "camera/filters/AlgoControl/CAlgoControlNoiClrProc.h"
#include "camera/filters/Algorithm/LensShading/CLSC.h"
#include "camera/filters/IC/algorithms/recorded_block.h"
#include "camera/records/host/sections.h"

using camera::must, camera::whole;

namespace {

constexpr eBackEndOutput back_end_outputs[] = {IMAGE_BE_OUTPUT_0, IMAGE_BE_OUTPUT_1,
                                               IMAGE_BE_OUTPUT_STILL};

// Relies on the back-end outputs' values running in the same order as their windows from
// PROC_WINDOW_BES0 on.
constexpr eProcWindow window_of(eBackEndOutput output) {
    return eProcWindow{PROC_WINDOW_BES0 + std::uint32_t{output}};
}

constexpr sBTRect widened(const sRect16& it) { return {it.x, it.y, it.width, it.height}; }

/// A sensor's widest frames are read in halves and lose every other column on the way, but not for
/// stills. The host's come in one piece, so the front-end scaler has to do that.
int columns_shift(const sDSCChannelInfo& chDescr) {
    // Only reprocessed frames whose crop fits the width of FrontEndFrame() get a shift.
    // CropRegionSet() then sets the scaler even if crop and size match, and OutputCropSet() widens
    // the source window.
    const bool halved = chDescr.rawReprocessEnable == camera::FrameSource::reprocessing &&
                        chDescr.fesCrop.width <= chDescr.FrontEndFrame().width;
    return halved ? chDescr.sbsShift : 0;
}

} // namespace

// Brings the zoom state back to 1x. The front-end crop becomes the whole frame again, while the
// back-end crops in use stay and become the 1x crops.
void CDSControllerCresk::Set1xZoomFactor(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    chDescr.sensorReadOutCrop = chDescr.dmaSrcCrop = whole(chDescr.rawWidth, chDescr.rawHeight);
    // The scaler's crop counts columns after the halving: with a rawWidth of 8000 and an sbsShift
    // of 1 it is 4000 wide at full height, while the read-out crop above stays 8000 wide.
    chDescr.zoom1xFesCrop = chDescr.fesCrop =
        whole(chDescr.rawWidth >> chDescr.sbsShift, chDescr.rawHeight);
    chDescr.zoomFactor.fill(camera::zoom_1x);
    // Equal to a fresh LastZoom, so geometry_touch() finds no zoom to replace.
    chDescr.lastZoom = {};
    chDescr.zoomSequence = 0;
    chDescr.bZoomWaits = false;
    chDescr.bZoomRepeats = false;
    chDescr.hIC->Zoom1xFESCropSet(ch, &chDescr.zoom1xFesCrop);
    for (const std::uint8_t scaler : {0, 1}) {
        chDescr.zoom1xBesCrop[scaler] = chDescr.croppedRectScaler[scaler];
        hBESProc->Zoom1xCropSet(ch, chDescr.zoom1xBesCrop[scaler], scaler);
    }
}

/// A zoom works out crops that fit; without one they are the host's.
const char* CDSControllerCresk::CropsObstacle(const Channel& chDescr) const {
    // The result is the text that ChannelStart() refuses with, or null if nothing stands in the
    // way. The first three tests hold with a zoom, too; ZoomAtStart() excuses only the crops.
    if (chDescr.FrontEndEnlarges()) return "the front-end scaler would enlarge";
    const sBTRect scaled = whole(chDescr.fesOutputWidth, chDescr.fesOutputHeight);
    if (!camera::is_fes_output(chDescr, camera::size_of(scaled)))
        return "the noise reduction can't take the frame's size";
    if (!TemporalFilterHolds(chDescr, camera::size_of(scaled)))
        return "the temporal filter was started for smaller frames";
    // The YCC crop counts only if the next OutputCropSet() is going to send it.
    const bool fit = camera::lies_inside(chDescr.croppedRectScaler[0], scaled) &&
                     camera::lies_inside(chDescr.croppedRectScaler[1], scaled) &&
                     (!chDescr.bProcWindowUpdate || camera::lies_inside(chDescr.yccCrop, scaled));
    return fit || ZoomAtStart(chDescr) ? nullptr : "a crop leaves the front-end scaler's output";
}

// --- crops ---------------------------------------------------------------------------------------

int CDSControllerCresk::CropRegionSet(Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    must(OutputCropSet(chDescr));
    // The exchange stands on the left of the || so that the flag is set in either case.
    // Reprocessed frames get their statistics windows each time, whatever the flag was.
    if (!std::exchange(chDescr.bStatWindowsSet, true) ||
        chDescr.rawReprocessEnable == camera::FrameSource::reprocessing)
        StatWindowsSet(ch, *channelInfoCresk[ch].hFEStat);
    if (chDescr.bLSParamsSet) ShadingGeometrySet(chDescr);
    const eLSMode mode{chDescr.sifrEnabled};
    chDescr.hLSC->LensShadingModeSet(mode, true);
    hBayerProc->LensShadingModeSet(ch, mode);

    ProcWindowRegionSet(ch);
    // A stop switches the scaler off. It is needed only if it changes the frame.
    const sBTRect& crop = chDescr.fesCrop;
    // A frame of 4000x3000 that is cropped and output as 4000x3000 needs no scaling, unless
    // columns have to be dropped.
    const bool scales =
        columns_shift(chDescr) != 0 || !camera::same(crop, chDescr.FrontEndFrame()) ||
        chDescr.fesOutputWidth != crop.width || chDescr.fesOutputHeight != crop.height;
    // Only with bSBSEnabled is the scaler left alone; otherwise crop and size are sent even if
    // they change nothing.
    if (chDescr.bSBSEnabled && !scales) return 0;
    must(hBayerProc->FSCLCropSet(ch, chDescr.fesCrop));
    must(hBayerProc->FSCLOutputSizeSet(ch, chDescr.fesOutputWidth, chDescr.fesOutputHeight));
    return 0;
}

/// Where the frame lies in the sensor's whole array. The shading filter corrects previews, whose
/// lines may be halved, and algorithm control stills.
void CDSControllerCresk::ShadingGeometrySet(const Channel& chDescr) {
    const sBTRect& crop = chDescr.croppedRect;
    // Binned pixels are turned into those of the full array, and the offset is added after the
    // shift, so it counts full pixels: with binningH 1, crop.x 100 and xOffset 16, cropX is 216,
    // and a crop 2000 wide covers 4000.
    sLSParamsCropped params = {
        .cropSize = {crop.width << chDescr.binningH, crop.height << chDescr.binningV},
        .cropX = (static_cast<std::uint32_t>(crop.x) << chDescr.binningH) + chDescr.xOffset,
        .cropY = (static_cast<std::uint32_t>(crop.y) << chDescr.binningV) + chDescr.yOffset,
        .binningH = chDescr.binningH,
        .binningV = chDescr.binningV,
        .imageSize = chDescr.cfgSize,
        .sensorRect = chDescr.sensorRect,
        .fesCrop = chDescr.fesCrop,
        .reserved = 0,
        .rawSize = {chDescr.rawWidth, chDescr.rawHeight},
        .halfSize = 0,
        .halfGrid = chDescr.sbsShift,
    };
    must(chDescr.hLSC->LSParamsCroppedImageSet(params, true));

    // Both calls share params and differ only in halfGrid, so this line has to stay between them.
    params.halfGrid = 0;
    must(hBayerProc->LSParamsCroppedImageSet(chDescr.id, params));
}

int CDSControllerCresk::OutputCropSet(Channel& chDescr) {
    // Goes before the exchange, as the overload for one output reads bProcWindowUpdate. Cleared
    // first, the flag would keep the windows of outputs 0 and 1 from being sent.
    for (const eBackEndOutput output : back_end_outputs)
        must(OutputCropSet(chDescr, output));
    if (!std::exchange(chDescr.bProcWindowUpdate, false)) return 0;
    const sRectSize scaled = {chDescr.fesOutputWidth, chDescr.fesOutputHeight};
    const int shift = columns_shift(chDescr);
    // A copy, because the window needs the columns as they were before the halving: with a shift
    // of 1, x 100 and width 2000 become 200 and 4000. Rows aren't halved, so y and height stay.
    sBTRect source = chDescr.fesCrop;
    source.x <<= shift;
    source.width <<= shift;
    must(chDescr.hIC->ProcWindowSizeSet(chDescr.id, PROC_WINDOW_FES, &source, &scaled));
    must(chDescr.hIC->ProcWindowSizeSet(chDescr.id, PROC_WINDOW_YCC, &chDescr.yccCrop, nullptr));
    return chDescr.hIC->ProcWindowSizeSet(chDescr.id, PROC_WINDOW_UNSCALED, &chDescr.auxCrop,
                                          nullptr);
}

int CDSControllerCresk::OutputCropSet(Channel& chDescr, eBackEndOutput output) {
    const sBTRect& crop = chDescr.croppedRectScaler[output];
    hBESProc->ScalerCropSet(chDescr.id, crop, output);
    // The scaler has been given its crop by now; only the window is skipped. The still output's
    // window goes out every time, whatever the flag says.
    if (output != IMAGE_BE_OUTPUT_STILL && !chDescr.bProcWindowUpdate) return 0;
    const sRectSize size = {chDescr.outputConfig[output].width,
                            chDescr.outputConfig[output].height};
    return chDescr.hIC->ProcWindowSizeSet(chDescr.id, window_of(output), &crop, &size);
}

// --- outputs -------------------------------------------------------------------------------------

int CDSControllerCresk::OutputConfigSet(Channel& chDescr) {
    const auto narrow = [](std::uint32_t value) { return static_cast<std::uint16_t>(value); };
    for (const eBackEndOutput output : back_end_outputs) {
        const sOutputConfig& config = chDescr.outputConfig[output];
        const camera::OutputFormat* const format = camera::find_output_format(config.format);
        PELLUM_CHECK_TEXT(ASSERT, "0", format != nullptr);
        must(hBESProc->OutputFormatSet(chDescr.id, format->scalerFormat, format->packType, output,
                                       config.compress));
        must(hBESProc->OutputSizeSet(chDescr.id, narrow(config.width), narrow(config.height),
                                     narrow(config.paddingRows), narrow(config.bufferHeight),
                                     output));
        const auto& [across, down] = channelInfoCresk[chDescr.id].chromaOffsets[output];
        must(hBESProc->ChromaSampleOffsetSet(chDescr.id, across, down, output));
        OutputColorRangeConfig(chDescr, config.colorRangeMode, output);
        const sRectSize size = {config.width, config.height};
        // Only the size is passed here; the window's crop comes from OutputCropSet().
        must(chDescr.hIC->ProcWindowSizeSet(chDescr.id, window_of(output), nullptr, &size));
    }
    chDescr.bOutputConfigDirty = false;
    return 0;
}

void CDSControllerCresk::OutputColorRangeConfig(const Channel& chDescr, std::uint32_t mode,
                                                eBackEndOutput output) {
    PELLUM_CHECK(ASSERT, mode < std::size(camera::output_conversions));
    const camera::OutputConversion& conversion = camera::output_conversions[mode];
    // Outputs 0 and 1 share the video flow; of the two, OutputConfigSet() handles output 1 last.
    const eAlgoControlFlowType flow =
        output == IMAGE_BE_OUTPUT_STILL ? ALGOCTRL_FLOW_STILL : ALGOCTRL_FLOW_VIDEO;
    // The first component is raised by the black level. The other two are centred on 32768, the
    // middle of the 16-bit range, so that differences of either sign fit. The limits leave the
    // full range open.
    const sCLRProcCSCSettings settings = {.inputOffset = {},
                                          .outputOffset = {conversion.blackLevel, 32768, 32768},
                                          .minimum = {},
                                          .maximum = {65535, 65535, 65535}};
    must(hNoiClrProc->CSCCoefficientsSet(chDescr.id, conversion.coefficients, flow));
    must(hNoiClrProc->CSCConfigSet(chDescr.id, settings, flow));
}

// --- a frame from the host -----------------------------------------------------------------------

int CDSControllerCresk::RawReprocessConfigurationUpdate(Channel& chDescr, const HostBlock& meta,
                                                        bool force) {
    constexpr std::uint16_t first_version_with_preview = 0x73C;
    const auto* const section = meta.section<sCIspMetaDataSharedInput>();
    // Up to the comparison with the present geometry none of the channel's fields change, so a
    // refused frame leaves them as they were.
    if (section == nullptr) return Refuse(chDescr, "the metadata don't describe the frame");
    const std::uint16_t version = meta.header()->version;
    sCIspMetaDataSharedInput input = *section; // the capture filter repairs the host's itself
    ic::old_crops_repair(version, input);
    // The host needn't have selected the frame's own configuration.
    sCICConfigurationGet mode = {};
    must(chDescr.hIC->ConfigurationGet(chDescr.id, input.configIndex, &mode,
                                       CONTEXT_SWITCH_CONFIG_NONE));
    const std::uint8_t halves = Tuning(chDescr.id).EnableFHS(input.configIndex);
    // The rows of a second exposure lie below the picture's.
    const sSize16 raw = input.size;
    const sBTRect frame = whole(raw.width, raw.height >> mode.sifrOn);
    sSize16 scaled = input.windowOutput;
    sBTRect crop = widened(input.window);

    // The first versions told nothing of the front-end scaler.
    if (crop.width == 0 || scaled.width == 0) {
        // Stands for a scaler that only drops columns: a frame of 8000x3000 with halves at 1 gives
        // a crop and an output of 4000x3000.
        crop = whole(frame.width >> halves, frame.height);
        scaled = {static_cast<std::uint16_t>(crop.width), static_cast<std::uint16_t>(crop.height)};
    }
    // The | finds an odd side in one test, since the lowest bit is set if either side has it. The
    // output must also fit into the crop, or the scaler would enlarge.
    if (frame.width > chDescr.cfgSize.width || frame.height > chDescr.cfgSize.height ||
        (raw.width | raw.height) % 2 != 0 || !camera::lies_inside(crop, frame) ||
        !camera::lies_inside(whole(scaled.width, scaled.height), whole(crop.width, crop.height)) ||
        !camera::is_fes_output(chDescr, {scaled.width, scaled.height}))
        return Refuse(chDescr, "the frame's geometry doesn't fit the configuration");

    const bool fits = frame.width == chDescr.rawWidth && frame.height == chDescr.rawHeight &&
                      scaled.width == chDescr.fesOutputWidth &&
                      scaled.height == chDescr.fesOutputHeight &&
                      camera::same(crop, chDescr.fesCrop) && halves == chDescr.sbsShift;
    // A frame like the one before needs nothing sent again, unless the caller forces it.
    if (fits && !force) return 0;
    // Keeps the sensor stream's geometry, and only at the first change: a later frame would
    // overwrite it with a host's. StreamRestore() puts it back and empties this.
    if (!chDescr.streamGeometry) chDescr.streamGeometry = chDescr;
    const std::uint8_t preview = input.previewStream;
    // Earlier versions and values above 2 fall back to output 0: a preview of 1 gives 0 with
    // version 0x73B and 1 with 0x73C.
    chDescr.besOutSel = version >= first_version_with_preview && preview <= 2 ? preview : 0;
    chDescr.rawWidth = static_cast<std::uint16_t>(frame.width);
    chDescr.rawHeight = static_cast<std::uint16_t>(frame.height);
    chDescr.sbsShift = halves;
    chDescr.binningH = mode.binW;
    chDescr.binningV = mode.binH;
    chDescr.xOffset = mode.xOffset;
    chDescr.yOffset = mode.yOffset;
    chDescr.sensorRect = chDescr.croppedRect = chDescr.auxCrop = frame;
    chDescr.fesCrop = crop;
    chDescr.fesOutputWidth = scaled.width;
    chDescr.fesOutputHeight = scaled.height;
    chDescr.yccCrop = whole(scaled.width, scaled.height);
    // All outputs take the scaler's whole output, so no crop made for the stream's size can reach
    // outside it.
    chDescr.croppedRectScaler.fill(chDescr.yccCrop);
    // Must be set before CropRegionSet(), whose OutputCropSet() would otherwise skip the windows.
    chDescr.bProcWindowUpdate = true;
    // The host needn't have set the scaler for the stream, and then the mapping leaves it out.
    CProcWindowService::instance->FsclEnableSet(static_cast<std::uint8_t>(chDescr.id), true, false);
    return CropRegionSet(chDescr);
}
