// The back end's two scalers. The main one makes the first video output and the still; the
// auxiliary one makes the second output, or else the base of the pyramid.

#include "camera/filters/AlgoControl/setup/FrameSetup.h"

namespace algo {
namespace {

// BESSetup settles a frame's outputs and gives each scaler its job. For a frame from memory,
// BESReplay first puts recorded settings into the shared `bes`; OutputsCheck then switches off
// what can't be made, so recorded sizes are tested as well. The choice of jobs follows, with
// ScalerSet as the one way to program a size and format. BESReport comes last and writes the
// records that BESReplay reads when the frame returns, so the two must agree on each field. Input
// size and crops have to be in `bes` beforehand.
constexpr u8 main_scaler = VFLOWFISKE_BES_SCL, aux_scaler = VFLOWFISKE_AUX_SCL;
// BESReport writes the mark 4 and BESReplay demands it, so a record without it is ignored. The
// height limit of 8191 rows includes padding rows.
constexpr u16 filled_by_scalers = 4, largest_height = 0x1FFF;

constexpr sSize16 size_of(const BESParams::Output& out) { return {out.outWidth, out.outHeight}; }
constexpr sBTRect all_of(sSize16 size) { return {0, 0, size.width, size.height}; }
constexpr sBTRect widened(sRect16 rect) { return {rect.x, rect.y, rect.width, rect.height}; }

/// A scaler makes even sizes from 128 x 64 on, and enlarges up to four times.
constexpr bool scaler_makes(sSize16 size, const sBTRect& crop) {
    // The low bit of the two sizes joined by OR is set if either is odd. A crop of 480 x 270 may
    // become 1920 x 1080 at most. An empty crop fails, since four times zero is below the smallest
    // size. Shrinking has no limit here.
    return size.width >= 128 && size.height >= 64 && (size.width | size.height) % 2 == 0 &&
           size.width <= 4 * u64{crop.width} && size.height <= 4 * u64{crop.height};
}

/// One code means 4:2:0, of 8 or 10 bits. Another means all else, of which the main scaler makes
/// two kinds.
std::optional<eBESProcOutputFormat> recorded_format(u16 code, eBESProcOutputFormat own) {
    // BESReport writes just 0 or 1, which leaves open which format of the group it was. The
    // output's own format decides if it belongs to that group: code 0 keeps 10 bits where the
    // output has them, and gives 8 bits otherwise. An unknown code gives no format, and BESReplay
    // then refuses the recording.
    switch (code) {
    case 0:
        return own == BES_PROC_OUTPUT_YCC420_10 ? own : BES_PROC_OUTPUT_YCC420;
    case 1:
        return own == BES_PROC_OUTPUT_Y ? own : BES_PROC_OUTPUT_YCC422_2PLANE;
    case 18:
        return BES_PROC_OUTPUT_YCC420_10;
    case 27:
        return BES_PROC_OUTPUT_YCC422_2PLANE;
    default:
        return {};
    }
}

} // namespace

// The size may not exceed the whole input either, so enlarging can only make up for a crop. With
// an input of 1920 x 1080, a crop of 960 x 540 may become 1920 x 1080, but not 2560 x 1440. The
// crop's position isn't tested here; BESReplay does that itself.
bool FrameSetup::ScalerTakes(const sBTRect& crop, sSize16 size) const {
    return scaler_makes(size, crop) && crop.width <= bes.inWidth && crop.height <= bes.inHeight &&
           lies_within(all_of(size), bes.inWidth, bes.inHeight);
}

// The second output is excused from the main scaler's list of formats because the auxiliary scaler
// makes it.
bool FrameSetup::ScalerMakes(std::size_t output) const {
    const auto [crop, size] = ScalingOf(output);
    return ScalerTakes(crop, size) &&
           (output == IMAGE_BE_OUTPUT_1 || main_scaler_writes(bes.output[output].outFormat));
}

/// The host may ask for what no scaler can make of a frame. The next one may be larger.
void FrameSetup::OutputsCheck() {
    for (std::size_t i = 0; i < IMAGE_BE_OUTPUT_TOT; ++i) {
        // A still is tested for its own output alone, and other frames for all but that one. The
        // outputs passed over keep their state.
        if (!bes.outEnable[i] || frame.still() != (i == IMAGE_BE_OUTPUT_STILL)) continue;
        bes.outEnable[i] = ScalerMakes(i);
        // The exchange yields the flag of the last test, so a row of failures is reported once. A
        // success clears the flag, and the next failure is reported again.
        const bool isKnown = std::exchange(bes.outLeftOut[i], !bes.outEnable[i]);
        if (bes.outEnable[i] || isKnown) continue;
        const auto [crop, size] = ScalingOf(i);
        PELLUM_ALGO_ERROR(level,
                          "ch=%ld: output %zu can't be %ux%u in format %d, from %ux%u of %ux%u",
                          d.channel, i, size.width, size.height, bes.output[i].outFormat,
                          crop.width, crop.height, bes.inWidth, bes.inHeight);
    }
}

// The still's rectangle counts padding rows, which the scaler doesn't make: 1088 rows with 8 of
// padding give a size of 1080. In a replay the input is already a finished picture, so it is taken
// whole, without the zoom's crop.
std::pair<sBTRect, sSize16> FrameSetup::ScalingOf(std::size_t output) const {
    const BESParams::Output& out = bes.output[output];
    const sRect16& still = bes.stillOutStrmRect;
    if (output == IMAGE_BE_OUTPUT_STILL)
        return {bes.stillCropInIsp, {still.width, u16(still.height - out.paddingRows)}};
    return {bes.bVIOReplay ? all_of(size_of(out)) : bes.cropRect[output], size_of(out)};
}

void FrameSetup::BESSetup() {
    constexpr u32 from_colour = 26, from_aux_input = 27, from_own_input = 38;
    constexpr u32 main_from_memory = 0x4, main_runs = 0x2000, aux_input_420 = 0x8;
    CISPBESProcDrvFiske& block = drv.hBESDrv;
    SETUP_MESSAGE(level, "Interleave  original is %d, but will be disabled in Esko",
                  bes.interleave);
    bes.interleave = false;
    block.EnableScaler(true, main_scaler);
    block.EnableScaler(true, aux_scaler);
    if (frame.from_memory()) BESReplay();
    if (!frame.general()) OutputsCheck();

    d.bGenPyramid = !frame.still() && (d.bGenPyramid || (bes.bVIOReplay && bes.pyrEnable));
    // The pyramid is switched off first, and PyramidLevelsSet switches it on again. A frame for
    // which no base can be made is thus left without one, instead of with the settings of the
    // frame before.
    block.SetAuxSclPyrConfig(false, false, 0);
    sBTRect mainCrop = frame.still() ? bes.stillCropInIsp : bes.cropRect[0];
    const bool pyramid_step =
        d.bMultiStepPrep && d.currMultiStepInfo.stepId == PYRAMID_GENERATION_STEP;
    // The pyramid's own step reads the second output, or the first if no scaler can make that.
    const BESParams::Output& read = bes.output[bes.outLeftOut[1] ? 0 : 1];
    if (pyramid_step) {
        // This step reads a stored output, whose size can differ from the input size that both
        // scalers were given before.
        block.SetSrcSize(read.outWidth, read.outHeight, aux_scaler);
        PyramidBaseSet(all_of(size_of(read)), size_of(read), read);
    } else if (frame.brings_output()) {
        const BESParams::Output out = general_output_of(meta);
        ScalerSet(scaler_for(out.outFormat), bes.cropRect[0], size_of(out), out);
    } else if (!frame.general()) {
        if (bes.outEnable[frame.still() ? IMAGE_BE_OUTPUT_STILL : IMAGE_BE_OUTPUT_0])
            mainCrop = MainScalerSet();
        // This crop is empty if it didn't fit the picture. PyramidBaseSet then finds a base of no
        // size and makes no pyramid.
        const sBTRect& tap = noi.clrProcCroppedRectCurr;
        // A replayed picture takes an output's place, and only its pyramid is made.
        const std::size_t base = bes.bVIOReplay && !bes.outEnable[0] ? 1 : 0;
        // The auxiliary scaler has one job per frame, so the order matters. The second output
        // comes first, and AuxScalerSet can hang the pyramid below it. Without that output the
        // pyramid starts from the colour block's picture, or else from the size of an output that
        // is made.
        if (!frame.still() && bes.makes(1) && !bes.bVIOReplay)
            AuxScalerSet();
        else if (d.bGenPyramid && noi.streamYCCTapEnable)
            PyramidBaseSet(tap, {u16(tap.width), u16(tap.height)}, bes.output[base]);
        else if (d.bGenPyramid && bes.outEnable[base])
            PyramidBaseSet(ScalingOf(base).first, size_of(bes.output[base]), bes.output[base]);
    }

    const u32 lines = frame.extra.width <= 1024 ? 2 : frame.extra.width <= 2048 ? 1 : 0;
    for (const u32 scaler : {main_scaler, aux_scaler})
        block.SetupWarpConfig(0, 0, 0, 7, lines, 0, 0, scaler, 1, 0, 0, 0);
    block.EnableGDC(false, main_scaler);
    if (!pyramid_step) StabilisationSet();
    const bool replay = bes.bVIOReplay, aux_reads = replay || pyramid_step;
    const bool aux_reads_420 = replay || (pyramid_step && is_420(read.outFormat));
    // Other bits of the register are kept. The memory bit is cleared before it is set anew, or a
    // live frame after a replay would still read from memory.
    block.SetWarpConfig((block.GetWarpConfig() & ~main_from_memory) | main_runs |
                        (replay ? main_from_memory : 0));
    block.SetAuxSclConfig((block.GetAuxSclConfig() & ~aux_input_420) |
                          (aux_reads_420 ? aux_input_420 : 0));
    // In a replay with a pyramid both scalers take the same input, the auxiliary one's. Without a
    // pyramid the main scaler reads through its own.
    drv.cfgDb.pipeSel[SELECT_MAIN_SCALER] = !replay         ? from_colour
                                            : bes.pyrEnable ? from_aux_input
                                                            : from_own_input;
    drv.cfgDb.pipeSel[SELECT_AUX_SCALER] = aux_reads ? from_aux_input : from_colour;
    BESReport(mainCrop);
}

/// The outputs become those of the recording, if the picture allows it. Of the second one only the
/// crop is recorded.
void FrameSetup::BESReplay() {
    if (hostInput == nullptr || hostOutput == nullptr || hostOutput->filled != filled_by_scalers)
        return;
    const sBTRect second = widened(hostInput->validRect);
    // The second crop is taken over by itself, even if the recorded output is refused further
    // down. If it doesn't fit, the present crop stays.
    if (lies_within(second, bes.inWidth, bes.inHeight) &&
        ScalerTakes(second, size_of(bes.output[1])))
        bes.cropRect[1] = second;
    // BESReport clears all three rectangles and fills the third for stills alone, so one that
    // isn't empty marks the recording of a still.
    const bool of_still =
        hostOutput->validRectYuv[2].width != 0 && hostOutput->validRectYuv[2].height != 0;
    const bool of_second = !of_still && hostInput->previewStream == IMAGE_BE_OUTPUT_1;
    const sBTRect crop = of_second ? second : widened(hostInput->fesCrop);
    if (d.bStillCap && !of_still) {
        // The photograph shows what the preview has, but doesn't go through the front-end scaler.
        const sRectSize& scaled = meta.zoom.windows.fes.size;
        // The recorded crop counts pixels behind the front-end scaler, so it must lie within that
        // scaler's output before it is mapped back to the sensor.
        if (!lies_within(crop, scaled.width, scaled.height)) return;
        sBTRect& still = bes.cropRect[IMAGE_BE_OUTPUT_STILL];
        still = Mapped(DOMAIN_FES, DOMAIN_SENSOR, crop, false);
        still.x -= raw.rawDMASrcCropRect.x;
        still.y -= raw.rawDMASrcCropRect.y;
        // ScalingOf reads the still's crop and size from what StillRectSet derives, so that has to
        // run after each change of the crop. Size and format stay the host's here, as the
        // recording has those of a preview.
        return StillRectSet();
    }
    const sRect16 largest = hostInput->rawDMASrcCropRect;
    // A recorded still is not enlarged: a crop of 4000 x 3000 from a raw crop of 4096 x 2992 gives
    // 4000 x 2992.
    const sSize16 size = !of_still ? hostOutput->size
                                   : sSize16{std::min(u16(crop.width), largest.width),
                                             std::min(u16(crop.height), largest.height)};
    const u16 padding = hostOutput->paddingRows;
    // A photograph from a preview's recording has returned above. What is left is a still made
    // from a still, or a frame that fills the first output.
    const std::size_t output = of_still && d.bStillCap ? IMAGE_BE_OUTPUT_STILL : IMAGE_BE_OUTPUT_0;
    BESParams::Output& out = bes.output[output];
    const auto format = recorded_format(hostOutput->formatCode, out.outFormat);
    // All tests come before the first write to this output, so a refused recording leaves it as it
    // was.
    if (!format || !lies_within(crop, bes.inWidth, bes.inHeight) || !ScalerTakes(crop, size) ||
        size.height + padding > largest_height) {
        PELLUM_ALGO_ERROR(level, "ch=%ld: the recorded output doesn't fit", d.channel);
        return;
    }
    // A finished picture that comes back has the last one's size, unless the host has set another.
    if (!bes.bVIOReplay) bes.setAside.emplace(output, out);
    bes.cropRect[output] = crop;
    out.outWidth = size.width;
    out.outHeight = size.height;
    // The reference height may grow but not shrink. StillRectSet and BESReport place the picture
    // by half of what it exceeds the output's height, which mustn't be negative.
    out.refHeight = std::max(out.refHeight, size.height);
    out.paddingRows = padding;
    out.outFormat = *format;
    out.chromaOffsetH = hostOutput->chromaOffset[0];
    out.chromaOffsetV = hostOutput->chromaOffset[1];
    if (!d.bStillCap) return;
    // It is recorded as a part of what the sensor has delivered.
    bes.cropRect[output].x += meta.zoom.binningRect.x;
    // StillRectSet had taken this origin off before the crop was recorded, and takes it off again
    // below. A recorded 16 with an origin of 64 becomes 80 here and 16 once more there.
    bes.cropRect[output].y += meta.zoom.binningRect.y;
    StillRectSet();
}

// The size is given apart from `as`, because a still's part and a pyramid's level differ from the
// output's full size. Nothing is tested here: OutputsCheck and PyramidBaseSet do that beforehand.
void FrameSetup::ScalerSet(u8 scaler, const sBTRect& crop, sSize16 size,
                           const BESParams::Output& as) {
    // The scaler knows no pictures without chroma.
    const eDMAPixelFormat input = !bes.bVIOReplay ? DMA_PIXEL_FORMAT_YCC4228_1PLANE
                                  : as.outFormat == BES_PROC_OUTPUT_Y
                                      ? DMA_PIXEL_FORMAT_YCC4208_2PLANE
                                      : dma_format_of(as.outFormat);
    drv.hBESDrv.SetScalerCropStart(u32(crop.x), u32(crop.y), scaler);
    drv.hBESDrv.SetOutputPictureSizeFormat(
        u16(crop.width), u16(crop.height), size.width, size.height, as.paddingRows, as.outFormat,
        as.chromaOffsetH, as.chromaOffsetV, scaler, true, bes.sharpnessKnob, input, false);
    drv.hBESDrv.SetBesProcTileConfig(scaler, is_420(as.outFormat), is_420(as.outFormat),
                                     is_compressed(as, meta));
}

/// Answers the crop.
sBTRect FrameSetup::MainScalerSet() {
    const std::size_t output = frame.still() ? IMAGE_BE_OUTPUT_STILL : IMAGE_BE_OUTPUT_0;
    const auto [crop, size] = ScalingOf(output);
    SETUP_MESSAGE(level, " %dx%d out %dx%d outtype %zu", bes.inWidth, bes.inHeight, crop.width,
                  crop.height, output);
    ScalerSet(main_scaler, crop, size, bes.output[output]);
    return crop;
}

void FrameSetup::AuxScalerSet() {
    const BESParams::Output& out = bes.output[1];
    const sBTRect crop = ScalingOf(1).first;
    ScalerSet(aux_scaler, crop, size_of(out), out);
    // A step of its own makes the pyramid, if there is one.
    if (!d.bGenPyramid || d.currMultiStepInfo.msMode == MULTI_STEP_MODE_PYRAMID) return;
    // The output's chroma becomes the pyramid's first level of it: that is never compressed, and
    // lacks every second row. The scaler must halve the picture for it.
    const bool has_chroma = !out.cmpEnable && out.outFormat != BES_PROC_OUTPUT_YCC422_2PLANE &&
                            out.outWidth <= crop.width / 2 && out.outHeight <= crop.height / 2;
    // Here the output itself is the base, so all levels are still to be made. PyramidBaseSet asks
    // for one fewer, since the scaler's own picture is its first level.
    PyramidLevelsSet(size_of(out), bes.pyrNumberOfLevels, has_chroma);
}

/// The auxiliary scaler's own output is the first level below `base`.
void FrameSetup::PyramidBaseSet(const sBTRect& crop, sSize16 base, const BESParams::Output& as) {
    constexpr u32 widest = 4609, instead = 1920;
    if (base.width > widest) {
        // The height follows in fixed point with 16 fraction bits, rounded down to even. A base of
        // 5760 x 3240 has the ratio 3.0, or 196608, and becomes 1920 x 1080.
        base = {instead, u16(u64{base.height} * 65536 / (u64{base.width} * 65536 / instead) & ~1u)};
    } else if (crop.width / 2 > base.width || crop.height / 2 > base.height) {
        if (bes.pyramid.inWidth == 0) PELLUM_WARNING(level, "AuxScl can only downscale upto 4x!!");
        // The scaler makes half the base, so a base below half the crop would mean shrinking more
        // than four times. A crop of 4000 x 3000 with a base of 1280 x 960 gets the base 2000 x
        // 1500 and a first level of 1000 x 750.
        base = {u16(crop.width / 2), u16(crop.height / 2)};
    }
    // Halves are rounded down to even, as scaler_makes demands. The base passed on below is twice
    // the rounded half: 1922 columns give 960, and thus 1920.
    const sSize16 half = {u16(base.width / 2 & ~1), u16(base.height / 2 & ~1)};
    if (!scaler_makes(half, crop)) return;
    BESParams::Output plain = as;
    plain.paddingRows = 0;
    plain.cmpEnable = false;
    plain.outFormat = BES_PROC_OUTPUT_YCC420;
    ScalerSet(aux_scaler, crop, half, plain);
    // Without the lower bound of 1, zero levels would wrap round to a huge count. A replayed
    // picture without chroma can't give any to its levels.
    PyramidLevelsSet({u16(2 * half.width), u16(2 * half.height)},
                     std::max<u32>(bes.pyrNumberOfLevels, 1) - 1,
                     !bes.bVIOReplay || as.outFormat != BES_PROC_OUTPUT_Y);
}

/// Those who look at the levels need no more than 8 bits.
void FrameSetup::PyramidLevelsSet(sSize16 size, u32 levels, bool hasChroma) {
    constexpr u32 most = 4;
    const bool chroma = bes.pyrEnableChroma && hasChroma;
    bes.pyramid = {DMA_PIXEL_FORMAT_YCC4208_2PLANE,
                   FE_PIXEL_UNPACKED,
                   size.width,
                   size.height,
                   true,
                   chroma,
                   bes.pyrNumberOfLevels};
    drv.hBESDrv.SetAuxSclPyrConfig(true, chroma, std::min(levels, most));
    for (u32 i = 0; i < std::min(levels, most); ++i) {
        d.dmaEnable[DMA_PYRAMID_LUMA + i] = true;
        // Chroma is written even when false, so that a level doesn't keep it from an earlier
        // frame.
        d.dmaEnable[DMA_PYRAMID_CHROMA + i] = chroma;
    }
}

void FrameSetup::BESReport(const sBTRect& mainCrop) {
    constexpr u16 unity = 1024;
    const auto ratio = [](u32 whole, u32 part) { return quotient(u64{whole} * unity, part); };
    const sBTRect &unzoomed = meta.zoom.zoomRect, &zoomed = meta.zoom.windows.fes.rect;
    const u64 fx = raw.bFSCL ? ratio(unzoomed.width, zoomed.width) : unity;
    const u64 fy = raw.bFSCL ? ratio(unzoomed.height, zoomed.height) : unity;
    for (std::size_t k = 0; k < std::size(bes.zoomRatio) && !frame.still(); ++k) {
        const sBTRect &whole = bes.output[k].zoom1xCrop, &crop = meta.zoom.windows.outputCrop[k];
        // Both factors have 1024 for one, so the product is shifted back by 10 bits, with 512
        // added to round. A crop of 1280 from 1920 gives 1536; with 2048 from the front-end scaler
        // the result is 3072, a zoom of three. The axis with the smaller zoom counts.
        bes.zoomRatio[k] = capped<u16>(
            (std::min(ratio(whole.width, crop.width) * fx, ratio(whole.height, crop.height) * fy) +
             512) >>
            10);
    }

    if (hostInput != nullptr) {
        for (std::size_t k = 0; k < 2; ++k)
            hostInput->outputSize[k] = bes.makes(k) ? size_of(bes.output[k]) : sSize16{};
        // A frame that came from memory keeps its recorded crops and zooms, apart from the output
        // sizes above.
        if (!frame.general() && !d.bM2MInput) {
            hostInput->fesCrop = sRect16::of(mainCrop);
            hostInput->validRect = sRect16::of(bes.cropRect[1]);
            hostInput->fsclZoom = frame.still() ? unity : capped<u16>(std::min(fx, fy));
            for (std::size_t k = 0; k < 2; ++k) {
                hostInput->zoomRatio[k] = frame.still() ? unity : bes.zoomRatio[k];
                if (!frame.still()) hostInput->videoZoomRatio[k] = bes.zoomRatio[k];
                hostInput->pairScale[k] = d.bInSync ? meta.zoom.scale[k] : u16{0};
            }
        }
    }
    if (hostOutput == nullptr || d.bM2MInput) return;

    const BESParams::Output& out =
        bes.output[frame.still() ? IMAGE_BE_OUTPUT_STILL : IMAGE_BE_OUTPUT_0];
    const sRect16 still = bes.stillOutStrmRect;
    if (!frame.general()) {
        const sBTRect& delivered = meta.zoom.windows.outputRect[0];
        hostOutput->filled = filled_by_scalers;
        hostOutput->formatCode =
            out.outFormat != BES_PROC_OUTPUT_YCC420 && out.outFormat != BES_PROC_OUTPUT_YCC420_10;
        hostOutput->size = size_of(out);
        hostOutput->paddingRows = out.paddingRows;
        hostOutput->chromaOffset[0] = out.chromaOffsetH;
        hostOutput->chromaOffset[1] = out.chromaOffsetV;
        hostOutput->crop = frame.still() ? sRect16{still.x, u16(still.y - out.margin()),
                                                   still.width, u16(still.height - out.paddingRows)}
                           : bes.visOn & 2
                               ? sRect16{0, 0, u16(delivered.width), u16(delivered.height)}
                               : sRect16::of(all_of(size_of(out)));
    }

    // What of each output has had its tones mapped.
    const sBTRect mapped = noi.ltm.grid.region.rect();
    std::ranges::fill(hostOutput->validRectYuv, sBTRect{});
    if (frame.still()) {
        sBTRect rect = Mapped(DOMAIN_SBS, DOMAIN_AUX0, mapped);
        rect.x += still.x;
        rect.y += still.y;
        hostOutput->validRectYuv[2] = Intersection(rect, widened(still));
        return;
    }
    for (std::size_t k = 0; k < 2; ++k) {
        if (!bes.makes(k)) continue;
        const BESParams::Output& each = bes.output[k];
        sBTRect rect = Intersection(Mapped(DOMAIN_SBS, k == 0 ? DOMAIN_BES0 : DOMAIN_BES1, mapped),
                                    all_of(size_of(each)));
        // The picture stands in the middle of its reference height: 1080 rows in 1088 move the
        // rectangle down by 4. The row is then made even, so 5 becomes 4.
        rect.y = (rect.y + (each.refHeight - each.outHeight) / 2) & ~1;
        hostOutput->validRectYuv[k] = rect;
    }
}

} // namespace algo
