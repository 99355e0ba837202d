// The maps in which faces are looked for, and how key points are.

#include "camera/filters/AlgoControl/face_maps.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"

namespace algo {

namespace {

// Prepares the detectors of faces and of key points for one job. FDSetup() sets the source and the
// map sizes, and puts the places of the maps into the frame's metadata for whoever reads them.
// KeyPointSetup() divides the vision pipe's picture into five by five tiles with a threshold each,
// and KeyPointReport() then tells the host which tiles and settings hold, so it has to come
// second.
constexpr u16 tiles = 5, tile_margin = 4; // of the detector of key points

// Leaves a margin on both sides and divides the rest: 648 pixels with a margin of 4 and 5 parts
// give 128. A length below both margins gives 0 instead of wrapping around.
u16 share(u16 length, u16 margin, u16 parts) {
    return u16(quotient<u32>(std::max(length - 2 * margin, 0), parts));
}

} // namespace

// Answers false, before a driver is touched, if the crop leaves the source or the limit of 8160.
// The crop is tested as even and at least 64 each way: 40 columns from x = 600 of 640 count as 64
// and are refused.
bool FaceSourceSet(Drivers& drv, sSize16 source, sBTRect crop, bool halved) {
    constexpr u32 least = 64, most = 8160;
    if (halved) {
        // Halving is across only, so the lines stay. An x of 101 and a width of 643 become 50 and
        // 320.
        crop = {crop.x >> 1 & ~1, crop.y, crop.width >> 1 & ~1u, crop.height};
        source.width /= 2;
    }
    const sBTRect taken = {crop.x & ~1, crop.y, std::max(crop.width & ~1u, least),
                           std::max(crop.height, least)};
    if (!lies_within(taken, std::min<u32>(source.width, most), std::min<u32>(source.height, most)))
        return false;
    drv.hBEIFDrv.SrcFrameSizeSet(source.width, source.height);
    drv.hFDDrv.SetInputPictureSize(source.width, source.height, &crop);
    return true;
}

void FaceMapSizeSet(Drivers& drv, FaceParams& fd, sSize16 size) {
    // The driver answers with the sizes of both maps, so the total is asked for afterwards.
    drv.hFDDrv.SetPREOutputSize(size.width, size.height, doubled(size.width), doubled(size.height),
                                &fd.map.width, &fd.map.height, &fd.map2.width, &fd.map2.height);
    fd.mapTotalSize = drv.hFDDrv.GetPREMapSize();
}

void FrameSetup::FDSetup() {
    FaceParams& fd = d.paramFD;
    sProcessingMeta& proc = meta.proc;
    CISPQHFD1p4Drv& block = drv.hFDDrv;
    // A new crop is applied before the checks on whether this frame is searched, so it also
    // reaches the block with a frame that isn't.
    if (proc.fdCropValid) {
        const sBTRect& crop = proc.fdCrop;
        SETUP_MESSAGE(level, "%s ch %zu subSample %d src %dx%d crop %d %d %dx%d noi %dx%d",
                      "FDSetup", d.channel, fd.hSubsample, noi.inWidth >> fd.hSubsample,
                      fd.source.height, crop.x, crop.y, crop.width, crop.height, noi.inWidth,
                      noi.inHeight);
        if (!FaceSourceSet(drv, {noi.inWidth, noi.inHeight}, crop, fd.hSubsample))
            return void(
                PELLUM_ALGO_ERROR(level, "ch=%ld: the faces' crop leaves the picture", d.channel));
        FaceMapSizeSet(drv, fd, {proc.fdOutWidth, proc.fdOutHeight});
    }
    if (!d.fdEnable || shared.bFDBypass || !frame.video() || meta.fdSuppress || meta.fdSuppress2 ||
        !fd.preConfig)
        return;
    const sFDPreConfig& config = *fd.preConfig;
    block.ConfigPREAXIGenCache(2);
    block.PREInit(&config);
    block.SetCoefK(config.coefK);
    // The settings in preConfig belong to one map size. If the maps have another size or are
    // empty, the frame's metadata gets no map regions.
    if (config.mapWidth != fd.map.width || config.mapHeight != fd.map.height || fd.map.width == 0 ||
        fd.map.height == 0)
        return;

    u32 sizes[FD_MAP_TOT];
    block.ComputePREMapsInfo(proc.fdMapOffset, sizes, fd.buffers.stride, fd.mapEnable.data());
    for (std::size_t i = 0; i < FD_MAP_TOT; ++i) {
        fd.buffers.regions[i] = {proc.fdMapOffset[i], sizes[i]};
        // A map without bytes has nothing to write, so it is switched off whatever the driver
        // answered.
        fd.mapEnable[i] = fd.mapEnable[i] && sizes[i] != 0;
    }
    block.ConfigInputPictureSize();
    block.ConfigPREOutputSize();
    block.SetInputPictureFormat(eFDInputFormat{fd.beifPixelFormat[0] != 0});
    proc.fdMapTotalSize = fd.mapTotalSize;
    proc.fdSrcSize = fd.source;
    proc.fdMapSize = fd.map;
    proc.fdMap2Size = fd.map2;
    proc.fdPreConfigId = config.id;
}

/// The detector works on the vision pipe's picture, which it may halve.
void FrameSetup::KeyPointSetup(u32 halvings) {
    constexpr eDetKeyDrvKeyMode bright_and_dark{0};
    constexpr eDetKeyDrvKeyNonMaxSuppressMode strongest_of_neighbours{1};
    constexpr u16 smallest_tile = 4, largest_tile = 408;
    constexpr u32 longest_row = 2047;
    const VisionParams& vision = d.paramVision;
    if (!vision.keyEnable || frame.still()) return;
    const sSize16 tile = {share(vision.keySize.width, tile_margin, tiles),
                          share(vision.keySize.height, tile_margin, tiles)};
    // A tile outside 4 to 408 pixels ends the setup before DMA_KEY_POINTS is switched on.
    if (std::min(tile.width, tile.height) < smallest_tile ||
        std::max(tile.width, tile.height) > largest_tile) {
        PELLUM_ALGO_ERROR(level, "ch=%ld: no key points in %ux%u pixels", d.channel,
                          vision.keySize.width, vision.keySize.height);
        return;
    }
    const sKeypointSetting& setting = vision.keySetting;
    // The setting counts along the rows, while the detector takes the column first: tile 7 goes to
    // column 2, row 1.
    u16 thresholds[tiles][tiles]; // by column
    for (std::size_t i = 0; i < KEYPOINT_TILES; ++i)
        thresholds[i % tiles][i / tiles] = setting.threshold[i];

    CISPVisionDetKeyDrv& detector = drv.hVisionStats.DetKeyGet();
    detector.Enable(true);
    detector.BypassGlobalLut(true);
    // The source has the size of the pipe's output, whereas the region and its tiles are counted
    // in keySize.
    detector.SrcFrameSet(vision.output.width, vision.output.height);
    detector.SetSubSample(eDetKeyDrvDecSubSampFactor{halvings});
    detector.KeyDetectionConfig(bright_and_dark, strongest_of_neighbours,
                                static_cast<std::int8_t>(setting.responseShift));
    detector.DetectRegionSet(tile_margin, tile_margin, tile.width, tile.height);
    detector.DetectThresholdSet(thresholds);
    detector.KeyOutShiftSet(setting.keyOutShift);
    detector.KeyOutMaxSet(KEYPOINTS_MAX);
    detector.KeyLineMaxSet(longest_row);
    d.dmaEnable[DMA_KEY_POINTS] = true;
    // Kept for each hardware configuration, so the settings sent with a job can still be found
    // after vision.keySetting has changed.
    drv.sentKeySettings[d.currHWConfigId] = setting;
}

void FrameSetup::KeyPointReport(sCIspMetaDataSharedKeypoints& to) {
    constexpr u16 grid_margin = 5;
    const VisionParams& vision = d.paramVision;
    const auto [width, height] = vision.keySize;
    const u16 across = vision.keyConfig[2], down = vision.keyConfig[3];
    to = {};
    to.version = 1;
    // Reflects what KeyPointSetup() decided for this frame. The other fields are filled also while
    // detection is off.
    to.enable = d.dmaEnable[DMA_KEY_POINTS];
    if (width != 0) to.region = Mapped(DOMAIN_VISION2, DOMAIN_SENSOR_CROP, {0, 0, width, height});
    to.responseShift = vision.keySetting.responseShift;
    to.keyOutShift = vision.keySetting.keyOutShift;
    std::ranges::copy(vision.keySetting.threshold, to.threshold);
    to.tileStart = {tile_margin, tile_margin};
    // Computed just as in KeyPointSetup(), so that the host sees the tiles that the detector got.
    // A change to one has to be made to the other.
    to.tileSize = {share(width, tile_margin, tiles), share(height, tile_margin, tiles)};
    to.size = vision.keySize;
    to.gridStart = {grid_margin, grid_margin};
    to.gridCell = {share(width, grid_margin, across), share(height, grid_margin, down)};
    to.gridCells = {across, down};
}

} // namespace algo
