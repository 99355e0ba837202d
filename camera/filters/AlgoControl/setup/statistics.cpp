// The engine's two pipes of statistics, for frames that their own filter doesn't see.

#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/records/channels.h"
#include "camera/records/pipeline/shading_grid.h"

namespace algo {

// Runs over the statistics pipes, decides for each whether it measures this frame, and programs
// the ones that do. A pipe runs only for a video frame whose source passes the raw check. Its
// setup goes from decimation and windows through shading to the header, and the regions and most
// DMA flags are then read out of that finished header, so the order counts. The frame's metadata,
// with the gain in them, are shared by both pipes.
void FrameSetup::FEStatSetup() {
    constexpr u32 from_memory = 4, behind_decimation = 41;
    const bool reads_raw = frame.source() < DATA_SOURCE_VELMO_SENS0_DMA + ISP_CAMERA_CHANNEL_TOT &&
                           !bes.bVIOReplay &&
                           (!d.bMultiStepPrep || d.currMultiStepInfo.stepId == PICTURE_STEP);
    // A frame from memory takes the first pipe, whichever the camera's own take, unless another
    // camera's stream may be measured there.
    const bool alone = std::ranges::none_of(shared.chDescr, [&](const sAlgoControlChDescr& it) {
        return it.channel != d.channel && d.owner->IsChannelStarted(it.channel);
    });
    // With only the second pipe enabled, such a frame still gets both: the first through this
    // flag, the second through its own bEnable.
    const bool from_host =
        alone && d.bM2MInput && (d.paramStat[0].bEnable || d.paramStat[1].bEnable);
    // Put back before each pipe's setup, as the setup is given meta and the second pipe would
    // otherwise build on whatever the first left there.
    const u16 lacking = meta.ae.intermediateGain;
    for (std::size_t i = 0; i < std::size(drv.stats); ++i) {
        const bool wanted = d.paramStat[i].bEnable || (i == 0 && from_host);
        d.paramStat[i].bActive = wanted && frame.video() && reads_raw;
        if (!d.paramStat[i].bActive) continue;
        // Both pipes leave out the same gain, which the algorithms make up for once.
        meta.ae.intermediateGain = lacking;
        StatsPipeSetup(i);
        // An infrared frame on channel 3 selects 4 + 3 = 7, other frames 4; the back selectors are
        // 41 and 42.
        drv.cfgDb.pipeSel[SELECT_STATS + i] = from_memory + (frame.infrared() ? u32(d.channel) : 0);
        drv.cfgDb.pipeSel[SELECT_STATS_BACK + i] = behind_decimation + u32(i);
    }
}

void FrameSetup::StatsPipeSetup(std::size_t index) {
    auto& [engine, pipe, sentHeaders] = drv.stats[index];
    const sBTRect& delivered = meta.zoom.binningRect;
    const int negative = shared.dbgTopicLevel[TOPIC_NEG_STATS];
    SETUP_MESSAGE(negative, "NEG STATS: ch=%d CAlgoControlFiske sets negative stats M2M",
                  int(d.channel));
    SETUP_MESSAGE(negative, "NEG STATS: ch=%d fr=%d master=%d masterPrev=%d", meta.channel,
                  meta.frameCount, meta.masterCam, meta.masterCamPreview);
    const sBTRect crop = {delivered.x + raw.rawDMASrcCropRect.x,
                          delivered.y + raw.rawDMASrcCropRect.y, raw.inWidth, raw.inHeight};
    pipe.DecimationProcess(meta, crop);
    pipe.WindowsProcess(meta, frame.host);
    engine.Config(frame.extra.width, frame.extra.height,
                  eFEFirstPixelType{meta.format.firstPixel & 3u}, raw.inWidth, raw.inHeight);
    // This is the size behind decimation, so the shifts must be settled by now: a width of 4032
    // with a shift of 2 gives 1008.
    engine.StatBESrcFrameSizeSet(u16(raw.inWidth >> pipe.x.shift),
                                 u16(raw.inHeight >> pipe.y.shift));
    StatsShadingSetup(index, crop);
    pipe.MetaDataProcess(meta, frame.host, false);

    StatsPDPSetup(index, crop);
    pipe.HeaderUpdate();
    pipe.UpdateHostMetaAFWindow(frame.host, raw.rawDMASrcCropRect);

    // A copy is kept under the hardware configuration's number, and the flags and regions below
    // come from that same copy.
    const _FE_3A_Stats_Fiske& header = sentHeaders[d.currHWConfigId] = pipe.Header();
    // The fifth region gets no DMA although its place is passed on below. The AF tiles need a
    // size, columns and rows.
    const bool present[FLOW_STATS_REGION_TOT] = {
        true,
        true,
        header.thumbnailTotal != 0,
        header.localHistEnable != 0,
        false,
        header.afTileSize != 0 && header.afTileColumns != 0 && header.afTileRows != 0};
    std::ranges::copy(present, &d.dmaEnable[DMA_STATS_REGIONS + index * DMA_PER_STATS]);
    const sFlowRegion regions[FLOW_STATS_REGION_TOT] = {
        {header.misc.offset, header.packedEnd},
        {header.tiles.offset, header.tiles.size},
        {header.thumbnail.offset, header.thumbnail.size},
        {header.localHist.offset, header.localHist.size},
        {header.fpns.offset, header.fpns.size},
        {header.afTileOffset, header.afTileSize}};
    std::ranges::copy(regions, d.paramStat[index].buffers.regions);
}

void FrameSetup::StatsShadingSetup(std::size_t index, const sBTRect& crop) {
    StatsPipe& pipe = drv.stats[index].pipe;
    CBuffer* const buffer = frame.buffer(CIC_BUFFER_LSC);
    const auto* const shading = record_in<sLensShadingMeta>(buffer);
    const uLensShadingConfiguration grid =
        shading != nullptr ? shading->for_whole_lines() : uLensShadingConfiguration{};
    // Without a record the grid is empty and this is false. ShadingProcess is called all the same,
    // so the pipe is told of the empty grid too.
    const bool on = grid.tableAddress != 0 && grid.tableSize != 0;
    pipe.ShadingProcess(grid);
    d.dmaEnable[DMA_STATS_LSC + index * DMA_PER_STATS] = on;
    sFlowBaseStatsBufferInfo& buffers = d.paramStat[index].buffers;
    buffers.bufferLsc = on ? buffer : nullptr;
    buffers.lsc = on ? ShadingWindow(grid, crop, pipe.x.shift, pipe.y.shift).table : sFlowTable{};
}

} // namespace algo
