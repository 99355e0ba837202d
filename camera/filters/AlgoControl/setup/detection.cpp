// The maps in which faces are looked for, and what the host is told of key points.

#include "camera/filters/AlgoControl/face_maps.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"

namespace algo {

bool FaceSourceSet(Drivers& drv, sSize16 source, sBTRect crop, bool halved) {
    constexpr u32 least = 64, most = 8160;
    if (halved) {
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
    drv.hFDDrv.SetPREOutputSize(size.width, size.height, doubled(size.width), doubled(size.height),
                                &fd.map.width, &fd.map.height, &fd.map2.width, &fd.map2.height);
    fd.mapTotalSize = drv.hFDDrv.GetPREMapSize();
}

void FrameSetup::FDSetup() {
    FaceParams& fd = d.paramFD;
    sProcessingMeta& proc = meta.proc;
    CISPQHFD1p4Drv& block = drv.hFDDrv;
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
    if (config.mapWidth != fd.map.width || config.mapHeight != fd.map.height || fd.map.width == 0 ||
        fd.map.height == 0)
        return;

    u32 sizes[FD_MAP_TOT];
    block.ComputePREMapsInfo(proc.fdMapOffset, sizes, fd.buffers.stride, fd.mapEnable.data());
    for (std::size_t i = 0; i < FD_MAP_TOT; ++i) {
        fd.buffers.regions[i] = {proc.fdMapOffset[i], sizes[i]};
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

void FrameSetup::KeyPointReport(sCIspMetaDataSharedKeypoints& to) {
    constexpr u16 tiles = 5, tile_margin = 4, grid_margin = 5;
    const VisionParams& vision = d.paramVision;
    const auto [width, height] = vision.keySize;
    const u16 across = vision.keyConfig[2], down = vision.keyConfig[3];
    const auto share = [](u16 length, u16 margin, u16 parts) {
        return u16(quotient<u32>(std::max(length - 2 * margin, 0), parts));
    };
    to = {};
    to.version = 1;
    to.enable = vision.keyEnable && d.dmaEnable[DMA_VIS_PIPE0];
    if (width != 0) to.region = Mapped(DOMAIN_VISION2, DOMAIN_SENSOR_CROP, {0, 0, width, height});
    to.responseShift = vision.keySetting.responseShift;
    to.keyOutShift = vision.keySetting.keyOutShift;
    std::ranges::copy(vision.keySetting.threshold, to.threshold);
    to.tileStart = {tile_margin, tile_margin};
    to.tileSize = {share(width, tile_margin, tiles), share(height, tile_margin, tiles)};
    to.size = vision.keySize;
    to.gridStart = {grid_margin, grid_margin};
    to.gridCell = {share(width, grid_margin, across), share(height, grid_margin, down)};
    to.gridCells = {across, down};
}

} // namespace algo
