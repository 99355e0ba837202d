// What a frame's metadata says of it, and from that the size of its picture at every stage.

#include "camera/common/SysUtil.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/records/channels.h"

namespace algo {
namespace {

LtmGrid tone_grid_over(const sBTRect& rect, const sLTMBlockSize& blocks) {
    return {Region::of(rect), blocks.phaseX, blocks.phaseY, u16(blocks.block.width),
            u16(blocks.block.height)};
}

} // namespace

void FrameSetup::MiscSetup() {
    constexpr u32 slave_refresh_time = 250 * ISP_TIME_CODES_PER_MS;
    drv.hRawDrv.SetFirstPixel(eFEFirstPixelType{meta.format.firstPixel & 3u});

    for (std::size_t type = 0; type < ALGOCTRL_FLOW_TOT; ++type)
        shared.bPDEActive[type] = d.channel >= RGB_CAM_CH
                                      ? d.orderSync
                                      : shared.chDescr[WIDE_CAM_CH].pdeEnable[type] &&
                                            shared.chDescr.size() > TELE_CAM_CH &&
                                            shared.chDescr[TELE_CAM_CH].pdeEnable[type];
    // A frame keeps its turn in all its steps.
    const auto now = static_cast<u32>(meta.proc.arrivalTime);
    const u32 passed = now - d.lastRefreshTime;
    // Tones glide to the scene's from run to run, and a slave may soon take the lead.
    const bool begins = d.tonesMeasured < 8;
    d.slaveRefresh = d.follows(meta) && !frame.still() &&
                     (begins || passed == 0 || passed >= slave_refresh_time);
    if (d.slaveRefresh) d.lastRefreshTime = now;
    d.tonesMeasured += begins && !frame.still() && passed != 0;
    d.bBracketTuning = ae.bracketingCapture || ae.preBracket;

    if (frame.monochrome()) {
        for (u16* const gains :
             {meta.wbGains, meta.awb.wbGains, meta.awb.gains, meta.awb.normGains})
            std::fill_n(gains, 4, 4096);
        std::ranges::copy(Matrix3{4096, 0, 0, 0, 4096, 0, 0, 0, 4096}, meta.awb.ccm);
    }

    const bool depth = std::ranges::any_of(shared.chDescr, [&](const sAlgoControlChDescr& each) {
        return each.pdeEnable[frame.still()];
    });
    d.camProcModeCurr = depth ? 0 : d.syncGroupMode;

    meta.out.bReprocess = (frame.from_memory() || frame.general()) &&
                          frame.buffer(CIC_BUFFER_RAW_REF) != nullptr &&
                          frame.buffer(CIC_BUFFER_RAW_REF) != frame.buffer(CIC_BUFFER_RAW);
    const bool yccTap = noi.ycc_tap(d.bStillCap);
    // A step for the pyramid reads the second output, so such a frame can't go without it.
    const bool decimated = meta.out.mode == OUTPUT_MODE_DECIMATED_AUX && bes.auxOutRequested &&
                           !yccTap && frame.video() && meta.proc.msMode != MULTI_STEP_MODE_PYRAMID;
    bes.auxOutSkipped = decimated && !is_due_by_count(Slot::second_output, meta, true);
    // The colour block's picture may be left out where it comes beside others, but not a still's.
    const bool beside = !frame.still() && (bes.outEnable[0] || bes.outEnable[1]);
    meta.out.mode = decimated ? OUTPUT_MODE_DECIMATED_AUX
                    : !yccTap ? OUTPUT_MODE_SCALERS
                    : beside  ? OUTPUT_MODE_YCC_AND_SCALERS
                              : OUTPUT_MODE_YCC;
    // A still's number may be older than those of the previews before it.
    if (frame.video() && std::exchange(d.outputsChanged, false))
        d.lastConfigChangeFrame = meta.frameCount;
}

void FrameSetup::RawSizesSet() {
    constexpr u16 overlap = 64;
    const sZoomMeta& zoom = meta.zoom;
    const bool whole = !frame.video() && !d.bM2MInput;
    // For a zoom the sensor may leave out rows: then the buffer ends with those of an older frame.
    const sBTRect& delivered = zoom.binningRect;
    const u32 columns = std::min<u32>(frame.extra.width, delivered.width);
    // Rows that protect a picture stand above and below it. It has pairs of rows itself.
    const u32 rows = std::min<u32>(frame.extra.height - zoom.rowsAbove, delivered.height) & ~1u;
    raw.rawDMASrcCropRect =
        whole ? sBTRect{0, zoom.rowsAbove, columns, rows} : zoom.rawDMASrcCropRect;
    raw.inWidth = static_cast<u16>(raw.rawDMASrcCropRect.width);
    raw.inHeight = static_cast<u16>(raw.rawDMASrcCropRect.height);
    raw.inRsmWidth =
        d.bCurrFrameDualRsclEnabled ? static_cast<u16>(raw.inWidth / 2 + overlap) : raw.inWidth;
    raw.inRsmHeight = raw.inHeight;
    raw.rawOutWidth = static_cast<u16>(raw.inWidth >> Halves());
    raw.rawOutHeight = raw.inHeight;

    const sRectSize all = {raw.rawOutWidth, raw.rawOutHeight};
    raw.fscl = raw.bFSCL && frame.video() ? zoom.windows.fes
                                          : sScaledWindow{{0, 0, all.width, all.height}, all};
    raw.rsmOutWidth = static_cast<u16>(raw.fscl.size.width >> sbs);
    raw.rsmOutHeight = static_cast<u16>(raw.fscl.size.height >> sbs);
    SETUP_MESSAGE(level, " RsmOut:W=%d,H=%d", raw.rsmOutWidth, raw.rsmOutHeight);

    CISPRawProcDrvFiske& block = drv.hRawDrv;
    const u16 width = raw.rawOutWidth, height = raw.rawOutHeight;
    for (std::size_t i = 0; i < Scalers(); ++i)
        drv.hBLC[i]->RegionSet(0, 0, raw.inRsmWidth, raw.inRsmHeight);
    block.RNFRegionSet(0, 0, width, height);
    drv.hLSC.RegionSet(0, 0, width, height);
    drv.hWBG.RegionSet(0, 0, width, height);
    block.RNFOptCenterSet(width / 2, height / 2);
    block.DemosaicOptCenterSet(width / 2, height / 2);
    block.MBNROptCenterSet(width / 2, height / 2);
    block.SrcFrameSizeSet(raw.inRsmWidth, raw.inRsmHeight, width, height, 0);
    if (d.bCurrFrameDualRsclEnabled || frame.infrared())
        block.SrcFrameSizeSet(raw.inRsmWidth, raw.inRsmHeight, width, height, 1);
}

void FrameSetup::ImageSizeSetup() {
    RawSizesSet();
    const u16 width = raw.rsmOutWidth, height = raw.rsmOutHeight;
    if (sbs) {
        drv.hMsProcDrv.SetMsProcSrcFrame(width, height);
        drv.hMsProcDrv.MsMBNROptCenterSet(width / 2, height / 2);
    }
    noi.inWidth = width;
    noi.inHeight = height;
    noi.outWidth = static_cast<u16>(width << sbs);
    noi.outHeight = static_cast<u16>(height << sbs);
    drv.hNoiDrv.CTFRegionSet(0, 0, width, height);
    drv.hNoiDrv.NFRegionSet(0, 0, width, height);
    drv.hNoiDrv.SetSrcSize(width, height);
    drv.hClrDrv.IOConfigSBM(width, height, noi.outWidth, noi.outHeight);

    std::ranges::copy(meta.zoom.windows.outputCrop, bes.cropRect.begin());
    const BESParams::Output& replayed = bes.output[bes.outEnable[0] ? 0 : 1];
    bes.inWidth = bes.bVIOReplay ? replayed.outWidth : noi.outWidth;
    bes.inHeight = bes.bVIOReplay ? replayed.outHeight : noi.outHeight;
    for (const u8 scaler : {VFLOWFISKE_BES_SCL, VFLOWFISKE_AUX_SCL})
        drv.hBESDrv.SetSrcSize(bes.inWidth, bes.inHeight, scaler);

    ToneRegionsSet();
    bes.stillCropInIsp = {};
    if (d.bStillCap) StillRectSet();
    YccCropSet();
}

LtmGrid FrameSetup::WholeToneGrid() const {
    return tone_grid_over({0, 0, noi.inWidth, noi.inHeight}, noi.hith.layout);
}

/// A picture too small for a grid of its own keeps the last one.
void FrameSetup::ToneRegionsSet() {
    const u16 width = noi.inWidth, height = noi.inHeight;
    sLTMBlockSize& layout = noi.hith.layout;
    if (ltm_takes(width, height))
        layout = GetLTMBlockSize(width, height);
    else if (frame.video() && !frame.from_memory())
        noi.ltm.ltmBuf.Release(); // no others would come, and these were made for larger pictures

    CISPCLRProcDrvFiske& colour = drv.hClrDrv;
    const auto clipped = [&](const sBTRect& rect) {
        return Region::of(Intersection(rect, {0, 0, width, height}));
    };
    const Region thumbnail = clipped(layout.thumbnailRegion),
                 local = clipped(layout.histogramRegion);
    const u16 histogramRows = d.bStillCap ? height : static_cast<u16>(height * 9 / 10);
    colour.HistRegionSet(0, 0, width, histogramRows);
    meta.rgbHistWidth = width;
    meta.rgbHistHeight = histogramRows;
    colour.BHistRegionSet(0, 0, noi.outWidth, noi.outHeight);
    colour.ThumbnailRegionSet(thumbnail.startX, thumbnail.startY, thumbnail.endX, thumbnail.endY);
    colour.LocalHistRegionSet(local.startX, local.startY, local.endX, local.endY);
    colour.GlobalHistRegionSet(0, 0, width, height);

    LtmGrid& grid = noi.ltm.grid;
    grid = WholeToneGrid();
    // A still takes the tables of the preview, whose grid lies over the preview's crop. That counts
    // halved columns where previews have them; a still has all.
    const sBTRect &crop = meta.zoom.windows.fes.rect, &read = meta.zoom.rawDMASrcCropRect;
    const int halved = raw.bFHSEnabled;
    const sBTRect seen = {((crop.x << halved) + read.x) >> sbs, (crop.y + read.y) >> sbs,
                          (crop.width << halved) >> sbs, crop.height >> sbs};
    const bool cropped = d.bStillCap && !HasOwnTones() && !mastersTones &&
                         ltm_takes(seen.width, seen.height) && lies_within(seen, width, height);
    if (cropped && meta.masterCamPreview) {
        const Region whole = grid.region;
        grid = tone_grid_over(seen, GetLTMBlockSize(seen.width, seen.height));
        // The rear pair's photographs are mapped whole, the master's like the slave's.
        const sFloatRect view = {float(seen.x), float(seen.y), float(seen.width),
                                 float(seen.height)};
        if (d.bInSync && d.channel <= TELE_CAM_CH)
            grid = carried_over(grid, view, whole).value_or(grid);
    }
    if (frame.video()) {
        noi.ltm.previewGrid = grid;
        noi.ltm.previewFrame = meta.frameCount;
    }
    if (!HasOwnTones())
        grid = ComputeSlaveLTMSizeGridInfo(d, meta, grid, cropped ? seen : grid.region.rect())
                   .value_or(grid);

    const Region& region = grid.region;
    SETUP_MESSAGE(level, " LTM region start (%i,%i), end (%i,%i)", region.startX, region.startY,
                  region.endX, region.endY);
    SETUP_MESSAGE(level, " LTM grid offset (%i,%i), interval (%i,%i)", grid.offsetX, grid.offsetY,
                  grid.intervalX, grid.intervalY);
    colour.LTMRegionSet(region.startX, region.startY, region.endX, region.endY);
    colour.LTMGridConfig(grid.offsetX, grid.offsetY, grid.intervalX, grid.intervalY);
}

/// Where the sensor has delivered only a part of the still's crop, that part keeps its place.
void FrameSetup::StillRectSet() {
    const BESParams::Output& out = bes.output[IMAGE_BE_OUTPUT_STILL];
    const sBTRect& delivered = meta.zoom.binningRect;
    const sBTRect& bounds = bes.cropRect[IMAGE_BE_OUTPUT_STILL];
    const sBTRect part = Intersection(delivered, bounds);
    PELLUM_CHECK_TEXT(ASSERT,
                      "pDescr->paramBES.refHeight[IMAGE_BE_OUTPUT_CAPTURE] >= "
                      "pDescr->paramBES.outHeight[IMAGE_BE_OUTPUT_CAPTURE]",
                      out.refHeight >= out.outHeight);
    // A scaler makes only even sizes.
    const auto across = [&](u32 length) {
        return u16(quotient(u64{length} * out.outWidth, bounds.width) & ~1u);
    };
    const auto down = [&](u32 length) {
        return u16(quotient(u64{length} * out.outHeight, bounds.height) & ~1u);
    };
    sRect16& rect = bes.stillOutStrmRect;
    rect = {across(u32(part.x - bounds.x)),
            u16(((out.refHeight - out.outHeight) / 2 + down(u32(part.y - bounds.y))) & ~1),
            across(part.width), u16(out.paddingRows + down(part.height))};
    PELLUM_MESSAGE(level, "stillOutStrmRect = [x=%d y=%d w=%d h=%d]\n", rect.x, rect.y, rect.width,
                   rect.height);
    bes.stillCropInIsp = {part.x - delivered.x, part.y - delivered.y, part.width, part.height};
}

void FrameSetup::YccCropSet() {
    sBTRect& crop = noi.clrProcCroppedRectCurr;
    crop = {};
    if (!frame.has_ycc_output()) return;
    crop = noi.clrProcCroppedRect[d.bStillCap] = meta.zoom.windows.ycc[d.bStillCap];
    if (d.bStillCap) {
        const sBTRect& delivered = meta.zoom.binningRect;
        crop = Intersection(crop, delivered);
        crop.x -= delivered.x;
        crop.y -= delivered.y;
    }
    // The host may have set none for stills, or one of another size: that picture is left out.
    if (!lies_within(crop, noi.outWidth, noi.outHeight)) crop = {};
}

} // namespace algo
