// Small pictures of luma beside the outputs: the depth engine's input, or the raw frame resized.

#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/records/channels.h"
#include "pellum/link/CEnvironment.h"

namespace algo {
namespace {

// Makes a small picture of luma for a frame that asks for one, either by resizing the raw input or
// by scaling the processed picture for the depth engine. Raw resizing goes first for frames that
// aren't stills, and depth isn't tried then. The depth path works out view, input, crop and
// scaling before it programs anything, and gives up if they don't fit. It uses the vision pipe,
// the main scaler or both in a row, and ends by publishing the windows that it used.
constexpr eVisionDrvPreInputPixType bayer_pixels{0}, luma_pixels{2};
constexpr u32 vision_from_colour = 16, vision_from_scaler = 18, key_points_from_vision = 19;

constexpr sBTRect whole_of(sRectSize size) { return {0, 0, size.width, size.height}; }

} // namespace

void FrameSetup::VisionSetup() {
    if (d.paramVision.rawResizeEnable && !frame.still()) return VisionRawResize();
    if (d.pdeEnable[frame.still()]) PDESetup();
}

void FrameSetup::VisionPipeSet(const VisionScaling& scaling, sRectSize output, u32 source,
                               CISPVisionResDrv::_eVisionResMode mode) {
    CISPVisionStatsDrvFiske& pipe = drv.hVisionStats;
    // These stages are off for both users of the pipe. Its input size and pre-processing format
    // differ between them, so the callers set those themselves before this.
    pipe.PDPEnable(false);
    pipe.GlobalLutConfig(false);
    pipe.VNFEnable(false);
    pipe.MMSEnable(false);
    pipe.PreProcessingScaleFactorSet(scaling.factorX, scaling.factorY);
    CISPVisionResDrv& resizer = pipe.Pipe0ResGet();
    resizer.Enable(true);
    resizer.SetResMode(mode, mode);
    // The resizer works on the picture behind pre-processing, so this size and the crop are the
    // reduced ones and not those of the pipe's input.
    resizer.SetSrcSize(scaling.source.width, u16(scaling.source.height));
    const sBTRect& crop = scaling.crop;
    resizer.SetupRes(float(crop.x), float(crop.y), float(crop.width), float(crop.height),
                     output.width, output.height);
    drv.cfgDb.pipeSel[SELECT_VISION] = source;
    drv.cfgDb.pipeSel[SELECT_KEY_POINTS] = key_points_from_vision;
    d.dmaEnable[DMA_VIS_PIPE0] = true;
    // Read later for the key points' size and for the published windows, so this has to run before
    // them.
    d.paramVision.output = {u16(output.width), u16(output.height)};
}

void FrameSetup::VisionRawResize() {
    constexpr u32 infrared_profile = 1;
    const VisionParams& vision = d.paramVision;
    CISPVisionStatsDrvFiske& pipe = drv.hVisionStats;
    const sRectSize input = {raw.inWidth, raw.inHeight}, output = vision.rawResizeOutput;
    // The infrared camera's pixels are luma already, and it has settings of its own.
    const bool prescribed =
        vision.visPipeProfileId == infrared_profile && input.width == 1104 && input.height == 1312;
    // 276x328 is a quarter of 1104x1312 each way, and the crop takes all of it.
    const auto scaling = prescribed ? VisionScaling{2, 2, true, false, {276, 328}, {0, 0, 276, 328}}
                                    : RawResizeScaling(input, output, vision.rawResizeForceScale);
    // With noise reduction in bands the vision pipe runs in the frame's second part, behind them.
    if (!scaling || d.bCurrFrameMsMBNREnabled) {
        PELLUM_ALGO_ERROR(level, "ch=%ld: %ux%u can't be resized to %ux%u", d.channel, input.width,
                          input.height, output.width, output.height);
        return;
    }
    sVisionDrvIOConfig config = {raw.inWidth, raw.inHeight, meta.format.firstPixel};
    pipe.InputConfig(&config);
    pipe.PreProcessingConfig(prescribed ? luma_pixels : bayer_pixels,
                             eVisionDrvPreDownSize{prescribed ? 2u : scaling->subsamples},
                             scaling->wide);
    // Pixels that are luma already need no mixing of colours, so their weights are zero.
    const auto [red, green, blue] = prescribed ? std::array<u8, 3>{} : vision.rawResizeLumaCoeff;
    pipe.PreProcessingLumaCoeffSet(red, green, blue);
    VisionPipeSet(*scaling, output, frame.source() - DATA_SOURCE_VELMO_SENS0,
                  CISPVisionResDrv::_eVisionResMode{!prescribed});
    PELLUM_ALGO(level, "HBin %d, sub (%d %d), src (%d %d), out (%d %d) crop (%d %d)", scaling->wide,
                scaling->factorX, scaling->factorY, scaling->source.width, scaling->source.height,
                output.width, output.height, scaling->crop.x, scaling->crop.y);
    // Replaces the resizer setup that VisionPipeSet has just derived from the crop, so it has to
    // come after that call.
    if (prescribed)
        pipe.Pipe0ResGet().SetupRes(0u, 0u, 0x14800u, 0x14800u, 0xC7CEu, 0xC7CEu, output.width,
                                    output.height);
}

/// The depth engine's input takes the shape of what the host sees.
FrameSetup::View FrameSetup::DepthView() const {
    // The tap's rectangle matters only for video with neither output on. A width of zero means
    // that there is none to use.
    const bool tap = noi.ycc_tap(d.bStillCap) && noi.clrProcCroppedRectCurr.width != 0;
    const std::size_t shown = bes.outEnable[1] ? 1 : 0;
    const sBTRect view = d.bStillCap                    ? sBTRect{0, 0, noi.outWidth, noi.outHeight}
                         : bes.outEnable[shown] || !tap ? bes.cropRect[shown]
                                                        : noi.clrProcCroppedRectCurr;
    // An enabled output gives its own size, which scaling may have made different from the crop: a
    // 1920x1080 view delivered at 1280x720 gives a shape of 1280x720.
    const sRectSize shape = bes.outEnable[shown]
                                ? sRectSize{bes.output[shown].outWidth, bes.output[shown].outHeight}
                                : sRectSize{view.width, view.height};
    return {view, shape};
}

void FrameSetup::PDESetup() {
    const auto [view, shape] = DepthView();
    const sRectSize output =
        DepthInputSize(d.channel, CEnvironment::instance->PlatformIdGet(), shape);

    // The main scaler is free when the first output is off: it then works for the depth engine.
    const bool from_colour = d.channel == TELE_CAM_CH || d.bStillCap;
    const bool scaler_free = !from_colour && !bes.outEnable[0];
    // Dividing by 8 and doubling gives a quarter, rounded down to an even number: a view 1930 wide
    // gives 241 * 2 = 482. The first output counts with its padding rows.
    const sRectSize input = from_colour ? sRectSize{noi.inWidth, noi.inHeight}
                            : scaler_free
                                ? sRectSize{view.width / 8 * 2, view.height / 8 * 2}
                                : sRectSize{bes.output[0].outWidth, u32{bes.output[0].outHeight} +
                                                                        bes.output[0].paddingRows};
    const bool prefers_scaler = d.paramVision.bUseBESforPDEScaling;
    // A view 1920 wide would reach the pipe at 480. For a depth input 640 wide the pipe would have
    // to enlarge that, so the scaler makes the output straight from the view instead.
    const bool via_scaler = scaler_free && (prefers_scaler || output.width >= input.width);
    PELLUM_ALGO(level,
                " ch=%ld,frame=%d,bClrProcForVisPipe=%d,bBesPDEScaling=%d,VisInW=%d,VisInH=%d",
                d.channel, meta.frameCount, from_colour, via_scaler, input.width, input.height);
    SETUP_MESSAGE(d.bStillCap ? std::max(level, 50) : level,
                  " ch=%ld,PDE:bUseVis=%d, bUseBes=%d,VisInput %dx%d PDEenable %d flowType %d",
                  d.channel, !via_scaler, via_scaler, input.width, input.height,
                  d.pdeEnable[frame.still()], d.flow_type());
    const sBTRect seen = DepthCrop(DOMAIN_FES, {noi.outWidth, noi.outHeight}, view);
    // Each case is in the coordinates of the picture that is to be cropped. Positions in the
    // colour block's output are shifted down by sbs to its input, so 200 becomes 100 when sbs is
    // 1. A free scaler that feeds the pipe has cropped already, so all of its picture is used.
    const sBTRect crop =
        via_scaler    ? seen
        : from_colour ? sBTRect{seen.x >> sbs, seen.y >> sbs, seen.width >> sbs, seen.height >> sbs}
        : scaler_free ? whole_of(input)
                      : DepthCrop(DOMAIN_BES0, input, whole_of(input));
    const auto scaling = DepthScaling(input, crop, output);
    const sRectSize scaled = via_scaler ? output : input;
    // The vision path needs a scaling, so the code below may read it once this holds; the scaler
    // alone does without. A free scaler works in both cases and must manage the step from seen to
    // scaled.
    const bool fits = (via_scaler || scaling) &&
                      (!scaler_free || ScalerTakes(seen, {u16(scaled.width), u16(scaled.height)}));
    // Remembers the outcome across frames: a run of frames that don't fit logs one error, and a
    // frame that fits arms it again.
    const bool isKnown = std::exchange(d.paramVision.pdeLeftOut, !fits);
    if (!fits) {
        if (isKnown) return;
        const bool smaller = input.width < output.width || input.height < output.height;
        PELLUM_ALGO_ERROR(level, "input size %dx%d %s output size %dx%d, not enable PDE",
                          input.width, input.height, smaller ? "is smaller than" : "doesn't suit",
                          output.width, output.height);
        return;
    }

    if (scaler_free) {
        PELLUM_ALGO(level, " ch=%ld,besSetup Src:%dx%d,cropIn:%d %d %dx%d,out:%dx%d", d.channel,
                    bes.inWidth, bes.inHeight, seen.x, seen.y, seen.width, seen.height,
                    scaled.width, scaled.height);
        drv.hBESDrv.SetScalerVertNumTap(8, VFLOWFISKE_BES_SCL);
        ScalerSet(VFLOWFISKE_BES_SCL, seen, {u16(scaled.width), u16(scaled.height)}, {});
    }
    if (via_scaler) {
        d.dmaEnable[DMA_BES_PDE] = true;
        d.paramVision.output = {u16(output.width), u16(output.height)};
        if (prefers_scaler && d.channel == WIDE_CAM_CH) DistortionWarpSet(seen, output);
    } else {
        SETUP_MESSAGE(level, " besCrop:w=%d,h=%d, visCrop:w=%d,h=%d", seen.width, seen.height,
                      crop.width, crop.height);
        drv.hVisionStats.SetPipe0SrcFrame(input.width, input.height);
        drv.hVisionStats.PreProcessingConfig(luma_pixels,
                                             eVisionDrvPreDownSize{scaling->subsamples}, false);
        drv.hVisionStats.PreProcessingLumaCoeffSet(0, 0, 0);
        VisionPipeSet(*scaling, output, from_colour ? vision_from_colour : vision_from_scaler,
                      CISPVisionResDrv::_eVisionResMode{1});
        VisionParams& vision = d.paramVision;
        // Needs the output that VisionPipeSet has just stored. With one halving, 640x480 gives a
        // key picture of 320x240.
        const u32 halvings =
            GetKeySubsampleFactor(vision.output, {vision.keyConfig[0], vision.keyConfig[1]});
        vision.keySize = {u16(output.width >> halvings), u16(output.height >> halvings)};
        KeyPointSetup(halvings);
    }
    const bool of_output = !from_colour && !scaler_free;
    // The pipe's own crop may lie in a smaller copy of the picture, or be all of what it is given.
    const sBTRect& told = of_output ? crop : seen;
    DepthWindowsPublish(told, of_output, !via_scaler);
    // The depth crop itself is reported only for the wide camera with pdeUseMappedCrop set.
    // Otherwise the host gets the first output's crop or, for a still or without that output, the
    // view.
    DepthCropReport(d.channel == WIDE_CAM_CH && d.paramVision.pdeUseMappedCrop ? told
                    : !d.bStillCap && bes.outEnable[0]                         ? bes.cropRect[0]
                                                                               : view);
}

/// It may have no output of the host's to make.
bool FrameSetup::ScalerWorksForDepth() const {
    // The selector counts only while the vision pipe's DMA is on. The answer is also true when the
    // pipe reads the host's own first output, not just when the scaler was free.
    return d.dmaEnable[DMA_BES_PDE] ||
           (d.dmaEnable[DMA_VIS_PIPE0] && drv.cfgDb.pipeSel[SELECT_VISION] == vision_from_scaler);
}

/// The distortion driver gives the two rear cameras windows that show the same.
sBTRect FrameSetup::DepthCrop(eProcWindowDomain domain, sRectSize within,
                              const sBTRect& otherwise) const {
    const sRect16 asked = meta.distortion.crop;
    if (d.channel > TELE_CAM_CH || asked.width == 0 || asked.height == 0) return otherwise;
    const sBTRect crop =
        Mapped(DOMAIN_SENSOR, domain, {asked.x, asked.y, asked.width, asked.height});
    PELLUM_ALGO(level, " ch=%zu crop PDE %d %d %dx%d mapped crop %d %d %dx%d", d.channel, asked.x,
                asked.y, asked.width, asked.height, crop.x, crop.y, crop.width, crop.height);
    // A mapped crop that reaches over the edge is given up whole and not trimmed, as a trimmed one
    // would no longer match the other camera's.
    return lies_within(crop, within.width, within.height) ? crop : otherwise;
}

void FrameSetup::DepthCropReport(const sBTRect& crop) {
    auto* const to = frame.host.section<sCIspMetaDataSharedOpticalCenter>();
    if (to == nullptr || distortion == nullptr) return;
    to->flags |= 1;
    // The first crop is in the coordinates of the picture, the second as the metadata have it, in
    // the sensor's.
    to->pdeCrop = sRect16::of(crop);
    to->pdeCropAux = meta.distortion.crop;
}

/// The crop lies in the first output, or else in the colour block's picture.
void FrameSetup::DepthWindowsPublish(const sBTRect& crop, bool ofOutput, bool viaVision) {
    CProcWindowService* const service = CProcWindowService::instance;
    if (service == nullptr) return;
    // All entries start at zero. The masks in the call name four consecutive ones from VISION0 on,
    // so those left unset are passed as zeros.
    sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {};
    sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {};
    const sRectSize output = {d.paramVision.output.width, d.paramVision.output.height};
    crops[PROC_WINDOW_CROP_VISION0] = crop;
    sizes[PROC_WINDOW_SIZE_VISION0] = output;
    if (viaVision) {
        crops[PROC_WINDOW_CROP_VISION1] = crop;
        // The last window covers the whole depth picture, reduced to keySize, which PDESetup must
        // have worked out before this call.
        crops[PROC_WINDOW_CROP_VISION2] = whole_of(output);
        sizes[PROC_WINDOW_SIZE_VISION1] = output;
        sizes[PROC_WINDOW_SIZE_VISION2] = {d.paramVision.keySize.width,
                                           d.paramVision.keySize.height};
    }
    service->ProcWindowSet(
        u8(d.channel), meta.frameCount, crops, sizes, true, 0xF << PROC_WINDOW_CROP_VISION0,
        0xF << PROC_WINDOW_SIZE_VISION0, ofOutput ? VISION_PIPE0_FROM_BES0 : VISION_PIPE0_FROM_FES,
        viaVision ? PDE_BEHIND_VISION0 : PDE_BESIDE_VISION0, sbs, raw.bDualRsclEnabled, true, true);
}

} // namespace algo
