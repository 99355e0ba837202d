#include "camera/filters/AlgoControl/FlowRequest.h"

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/Flow/CFlowBase.h"
#include "camera/records/host/sections.h"

namespace algo {
namespace {

/// The sections of the register image, and the destinations that need them; 0: every job does.
constexpr struct {
    u8 section;
    u32 destinations;
} request_sections[] = {
    {18, DEST_STATS0},
    {39, DEST_STATS0},
    {19, DEST_STATS1},
    {40, DEST_STATS1},
    {29, DEST_VIS_PIPE0},
    {31, DEST_KEY_POINTS},
    {17, 0},
    {15, DEST_RSCL0},
    {16, DEST_RSCL1},
    {20, DEST_BAYER},
    {21, DEST_RSM},
    {23, DEST_MS_DOWN},
    {24, DEST_MS_UP},
    {22, DEST_NOISE},
    {25, DEST_COLOUR},
    {28, 0},
    {26, DEST_BES},
    {27, 0},
    {37, DEST_HUE_MAP},
};

constexpr std::pair<u32, eFlowPipeDst> flow_destinations[] = {
    {DEST_RSCL0, FLOW_DST_RSCL0},
    {DEST_RSCL1, FLOW_DST_RSCL1},
    {DEST_BAYER, FLOW_DST_BAYER},
    {DEST_RSM, FLOW_DST_RSM},
    {DEST_NOISE, FLOW_DST_NOI},
    {DEST_COLOUR, FLOW_DST_CLR},
    {DEST_BES, FLOW_DST_BES},
    {DEST_VIS_PIPE0, FLOW_DST_VISPIPE0},
    {DEST_KEY_POINTS, FLOW_DST_VISSDET},
    {DEST_HUE_MAP, eFlowPipeDst{1 << 15}},
    {DEST_MS_DOWN, FLOW_DST_MS_DOWN},
    {DEST_MS_UP, FLOW_DST_MS_UP},
    {DEST_STATS0, FLOW_DST_STATS0},
    {DEST_STATS1, FLOW_DST_STATS1},
};

/// By DmaPath: the flow's group, and the path's bit in it. Group 0: the flow has no such path.
// clang-format off
constexpr struct {
    u8 group, id;
} flow_paths[DMA_PATH_TOT] = {
    /*  0 */ {1, 1}, {1, 2},  {1, 4},  {1, 3},  {1, 9},  {1, 10}, {1, 12}, {1, 11},
    /*  8 */ {3, 0}, {6, 4},  {6, 5},  {6, 1},  {8, 2},  {8, 8},  {3, 1},  {3, 3},
    /* 16 */ {6, 3}, {7, 5},  {7, 4},  {8, 7},  {1, 5},  {1, 13}, {4, 0},  {4, 3},
    /* 24 */ {4, 4}, {5, 0},  {6, 2},  {6, 6},  {10, 4}, {7, 15}, {7, 17}, {7, 19},
    /* 32 */ {7, 21}, {},     {},      {7, 16}, {7, 18}, {7, 20}, {7, 22}, {},
    /* 40 */ {},     {},      {2, 2},  {2, 9},  {2, 10}, {2, 12}, {2, 13}, {2, 4},
    /* 48 */ {2, 11}, {2, 17}, {2, 24}, {2, 25}, {2, 27}, {2, 28}, {2, 19}, {2, 26},
};
// clang-format on

/// Whether the flow has to hear of a record; it then counts as sent.
template <typename Record>
bool changed(Record& sent, const Record& wanted) {
    if (sent == wanted) return false;
    sent = wanted;
    return true;
}

FlowState::Streams one_stream(sRect16 at, eDMAPixelFormat format, u32 packType,
                              bool compressed = false) {
    return {{{at.x, at.y, at.width, at.height, format, eFEPixelPackType{packType}, 0, 0, 1, 0, 0,
              compressed}},
            1};
}

} // namespace

// --- what the job needs --------------------------------------------------------------------------

eFlowPipelineMode FlowRequest::PipelineMode() const {
    if (type == ALGOCTRL_FLOW_STILL) return FLOW_PPL_MODE_STILL_CAPTURE;
    if (bes.bVIOReplay) return FLOW_PPL_MODE_YUV_REPLAY;
    if (frame.source() == DATA_SOURCE_VELMO_BES_PROC_DMA) return FLOW_PPL_MODE_YUV2YUV;
    return mask != 0 || d.bMultiPassPrep ? FLOW_PPL_MODE_RAW2YUV : FLOW_PPL_MODE_BYPASS_ALL;
}

sFlowBaseInputConfig FlowRequest::RawInput() const {
    const sCaptureFormat& format = frame.meta.format;
    // The buffer begins with what the sensor interface has let through.
    const auto x = u16(raw.rawDMASrcCropRect.x), y = u16(raw.rawDMASrcCropRect.y);
    sFlowBaseInputConfig input = {x,
                                  y,
                                  raw.inWidth,
                                  raw.inHeight,
                                  dma_format_of(format),
                                  eFEPixelPackType{format.packType},
                                  frame.source(),
                                  format.compressed != 0,
                                  d.bCurrFrameDualRsclEnabled,
                                  {},
                                  {0, 0, noi.outWidth, noi.outHeight}};
    for (std::size_t i = 0; i < std::size(input.rscl) && input.bJoint; ++i)
        input.rscl[i] = {u16(x + raw.rsclCrop[i].x), y, raw.inRsmWidth, raw.inRsmHeight};
    return input;
}

sFlowBaseInputConfig FlowRequest::Input() const {
    const auto other = [](sFlowWindow at, eDMAPixelFormat format, u32 packType, u32 source) {
        return sFlowBaseInputConfig{
            at.x,   at.y,  at.width, at.height, format, eFEPixelPackType{packType},
            source, false, false,    {},        {}};
    };
    if (bes.bVIOReplay) {
        const BESParams::Output& out = bes.output[bes.outEnable[0] ? 0 : 1];
        return other({0, 0, bes.inWidth, bes.inHeight}, dma_format_of(out.outFormat), out.packType,
                     bes.pyrEnable ? DATA_SOURCE_VELMO_AUX_PROC_DMA
                                   : DATA_SOURCE_VELMO_BES_PROC_RASTER_DMA);
    }
    const sFlowBaseInputConfig input = RawInput();
    if (!d.bMultiStepPrep || stepId == PICTURE_STEP) return input;
    if (stepId == PYRAMID_GENERATION_STEP)
        return other({0, 0, bes.pyramid.inWidth, bes.pyramid.inHeight}, bes.pyramid.dmaFmt,
                     bes.pyramid.packType, DATA_SOURCE_VELMO_AUX_PROC_DMA);

    // The hue map is made from a thumbnail of the short exposure.
    const u32 dx = frame.meta.hr.downSampleX, dy = frame.meta.hr.downSampleY;
    return other({u16(quotient<u32>(input.x, dx) & ~1u), u16(quotient<u32>(input.y, dy) & ~1u),
                  u16(quotient<u32>(input.width, dx)), u16(quotient<u32>(input.height, dy))},
                 DMA_PIXEL_FORMAT_RAW16, FE_PIXEL_UNPACKED, DATA_SOURCE_VELMO_HUE_MAP_PIPE_DMA);
}

sRect16 FlowRequest::PlaceOf(const BESParams::Output& out) const {
    const sRect16 usual = {0, out.margin(), out.outWidth, u16(out.paddingRows + out.outHeight)};
    const auto* const recorded = frame.host.section<sCIspMetaDataSharedOutput>();
    if (!frame.meta.out.bReprocess || recorded == nullptr) return usual;
    // Where only a part of it had its tones mapped, nothing tells the place of the whole.
    const sBTRect mapped = // a copy: the host may write there
        recorded->validRectYuv[IMAGE_BE_OUTPUT_STILL];
    if (mapped.width == 0 || mapped.width != recorded->crop.width ||
        mapped.height != recorded->crop.height || mapped.x < 0 || mapped.y < 0 ||
        (mapped.x | mapped.y) % 2 != 0)
        return usual;

    const CBuffer& buffer = *frame.buffer(CIC_BUFFER_RAW_REF);
    const bool small =
        out.outFormat == BES_PROC_OUTPUT_YCC420 || out.outFormat == BES_PROC_OUTPUT_YCC422_2PLANE;
    const u32 bytes = small ? 1 : 2;
    const u64 right = u64(mapped.x) + usual.width, bottom = u64(mapped.y) + usual.height;
    for (std::size_t plane = 0; plane < buffer.Planes().size(); ++plane) {
        const u64 rows = plane != 0 && is_420(out.outFormat) ? bottom / 2 : bottom;
        if (right * bytes > buffer.Stride(plane) ||
            rows * buffer.Stride(plane) > buffer.Size(plane))
            return usual;
    }
    return {u16(mapped.x), u16(mapped.y), usual.width, usual.height};
}

FlowRequest::Streams FlowRequest::ScaledStreams() const {
    Streams streams = {};
    const auto add = [&](const BESParams::Output& out, sRect16 at, u8 scaler) {
        sFlowBaseOutStrmConfig& it = streams.config[streams.count++];
        it = one_stream(at, dma_format_of(out.outFormat), out.packType,
                        is_compressed(out, frame.meta))
                 .config[0];
        it.paddingRows = static_cast<u8>(out.paddingRows);
        it.strmId = it.scalerId = scaler & 1;
    };
    if (d.bStillCap) {
        add(bes.output[IMAGE_BE_OUTPUT_STILL], bes.stillOutStrmRect, VFLOWFISKE_BES_SCL);
        return streams;
    }
    if (frame.brings_output()) {
        const BESParams::Output out = general_output_of(frame.meta);
        add(out, {0, 0, out.outWidth, out.outHeight}, scaler_for(out.outFormat));
        return streams;
    }
    // A frame from memory brings one buffer for its picture.
    const u8 most = frame.meta.out.bReprocess ? 1 : VFLOWFISKE_MAX_OUTPUT_STREAMS;
    for (u8 i = 0; i < VFLOWFISKE_MAX_OUTPUT_STREAMS && streams.count < most; ++i) {
        const BESParams::Output& out = bes.output[i];
        if (!bes.makes(i)) continue;
        PELLUM_CHECK_TEXT(ASSERT, "pDescr->paramBES.refHeight[i] >= pDescr->paramBES.outHeight[i]",
                          out.refHeight >= out.outHeight);
        PELLUM_MESSAGE(d.shared->debugLevel, "output offset %d = refHt %d - imgHt %d", out.margin(),
                       out.refHeight, out.outHeight);
        add(out, PlaceOf(out), i);
    }
    return streams;
}

bool FlowRequest::GoesToHost() const {
    return type == ALGOCTRL_FLOW_STILL || !d.follows(frame.meta) ||
           d.syncGroupMode == CISP_CAM_PROCESSING_MODE_COLOR;
}

FlowRequest::Streams FlowRequest::StreamsOf(eFlowBaseOutStrmSelect output) const {
    const sRect16 all = {0, 0, raw.rawOutWidth, raw.rawOutHeight};
    const bool picture = (mask & DEST_PICTURE) == DEST_PICTURE;
    const Streams kept = one_stream(all, DMA_PIXEL_FORMAT_RAW14, FE_PIXEL_UNPACKED), none = {};
    switch (output) {
    case FLOW_OUT_STRM_BESPROC:
        return mask & DEST_BES && (picture || !d.bMultiStepPrep) ? ScaledStreams() : none;
    case FLOW_OUT_STRM_CLRPROC: {
        const auto format = ycc_output_of(noi.clrProcOutFormat);
        // It takes the place of the still's scaler, or of the second video output.
        const bool taken = d.bStillCap ? bes.outEnable[IMAGE_BE_OUTPUT_STILL]
                                       : bes.outEnable[0] && bes.outEnable[1];
        if (!picture || noi.clrProcCroppedRectCurr.width == 0 || !format || taken) return none;
        return one_stream(sRect16::of(noi.clrProcCroppedRectCurr), dma_format_of(format->outFormat),
                          format->packType, noi.clrProcOutCmp);
    }
    case FLOW_OUT_STRM_BAYERPROC:
        return d.dmaEnable[DMA_KEPT_RAW] ? kept : none;
    case FLOW_OUT_STRM_RSCL_PRESCALE0:
        return d.dmaEnable[DMA_PRESCALE0] ? kept : none;
    default:
        if (!d.dmaEnable[DMA_PRESCALE1]) return none;
        return one_stream(all, dma_format_of(frame.meta.format), frame.meta.format.packType);
    }
}

u32 FlowRequest::Destinations() const {
    u32 destinations = d.paramFD.done() ? u32{FLOW_DST_BEIF} : 0;
    for (const auto& [ours, theirs] : flow_destinations)
        if (mask & ours) destinations |= theirs;
    return destinations;
}

sFlowBaseAlgDataInfo FlowRequest::AlgData() const {
    const auto on = [&](std::size_t path, CBuffer* buffer) {
        return d.dmaEnable[path] ? buffer : nullptr;
    };
    const auto defects = [&](std::size_t scaler) {
        return on(scaler * DMA_PER_SCALER + DMA_STATIC_DPC, raw.staticDpc[scaler].buffer.get());
    };
    using Hith = sHITHStatBuffer;
    const sFlowAlgBufInfo buffers = {
        .bufferLsc = on(DMA_LSC, raw.lscBuffer),
        .bufferLtm = on(DMA_LTM_GRID, noi.ltm.tableOwner),
        .bufferHr = on(DMA_HR, frame.buffer(CIC_BUFFER_LTM)),
        .bufferHpp = on(DMA_HPP_GRID, noi.hppGridBuf.get()),
        .bufferPdcStatic0 = defects(0),
        .bufferPdcStatic1 = defects(1),
        .bufferWarperM3 = on(DMA_BES_WARP, bes.warperM3Buf.get()),
        .lsc = raw.lscTable,
        .ltm = noi.ltm.table,
        .hr = raw.hrTable,
        .hpp = noi.hppTable,
        .fpcSize = {raw.fpcDmaSize[0], raw.fpcDmaSize[1]},
        .afeSize = {raw.afeDmaSize[0], raw.afeDmaSize[1]},
        .dpcStatSize = raw.dynDpcOutputSize,
        .pdcStaticSize = {4 * raw.staticDpc[0].count, 4 * raw.staticDpc[1].count},
        .hithThumb = {Hith::thumbnailStart, Hith::thumbnailRoom},
        .hithLhist = {Hith::localHistStart, Hith::localHistRoom},
        .warpM3InSize = bes.warperM3BufWords,
        .bFpcToHost = d.tuning.fpcDataEnableCurr};
    return {static_cast<u16>(d.currHWConfigId), passId, stepId, buffers, 0};
}

// --- how the flow gets it ------------------------------------------------------------------------

void FlowRequest::Send() {
    SectionsCopy();
    const sFlowBaseAlgDataInfo data = AlgData();
    std::uint32_t seqNum = 0;
    if (sent.started)
        flow.UpdateAlgData(&data, 0, &seqNum, ch);
    else
        Start(data);

    if (changed(sent.input, Input())) flow.UpdateInputConfig(&sent.input, ch);
    ModesUpdate();
    StreamsUpdate();
    PathsUpdate();
    if (d.dmaEnable[DMA_HUE_MAP]) {
        const auto [width, height] = hue_map_size(raw, frame.meta.hr);
        if (changed(sent.hueMap, {DMA_PIXEL_FORMAT_RAW16, FE_PIXEL_UNPACKED, width, height}))
            flow.SetHueMapDmaDstConfig(&sent.hueMap, ch);
    }
    if (d.dmaEnable[DMA_VIS_PIPE0] || d.dmaEnable[DMA_BES_PDE]) {
        const VisionParams& vision = d.paramVision;
        const sFlowPicture picture = {DMA_PIXEL_FORMAT_RAW10, vision.output.width,
                                      vision.output.height};
        if (changed(sent.vision, {picture,
                                  vision.rawResizeEnable && !frame.still(),
                                  {},
                                  {},
                                  d.dmaEnable[DMA_BES_PDE]}))
            flow.SetVisProcDmaDstConfig(&sent.vision, ch);
    }
    if (d.bCurrFrameMsMBNREnabled && changed(sent.mbnr, raw.msMbnrConfig))
        flow.SetMsMBNRM$Config(&sent.mbnr, ch);
    for (std::size_t pipe = 0; pipe < std::size(d.paramStat); ++pipe)
        if (d.paramStat[pipe].bActive) flow.StatsBufferConfig(&d.paramStat[pipe].buffers, pipe, ch);
    if (type == ALGOCTRL_FLOW_VIDEO) {
        flow.SetPyramidConfig(&bes.pyramid, ch);
        TemporalFilterUpdate();
    }
    if (changed(d.shared->syncOutput[type], d.shared->bPDEActive[type]))
        flow.EnableSyncOutput(d.shared->syncOutput[type], ch);
    d.paramBES.warperM3Buf.Release();
}

void FlowRequest::SectionsCopy() const {
    for (const auto& [section, destinations] : request_sections)
        if (destinations == 0 || mask & destinations)
            d.pCurrHWRegConfig->CopySectionFrom(&d.drivers->cfgDb, section, false, false, true);
    if (!d.paramFD.done()) return;
    auto& client = *static_cast<CIspEngineClientFiske*>(d.pIspEngClient);
    client.FDReqImage(d.currHWConfigId)
        ->CopySectionFrom(client.FDDbGet(), CIspFDRegConfig::QHFD_PRE, true, false, false);
}

/// The flow starts without outputs: they reach it as differences, like all else.
void FlowRequest::Start(const sFlowBaseAlgDataInfo& data) {
    sent.started = true;
    d.shared->syncOutput[type] = false; // the flow's last stop has ended it
    sent.pplMode = PipelineMode();
    sent.input = Input();
    const sFlowBaseSetupInfo info = {sent.input,
                                     FLOW_OUT_STRM_BESPROC,
                                     sent.pplMode,
                                     1,
                                     0,
                                     MULTI_PASS_MODE_NONE,
                                     frameSema_,
                                     d.pIspEngClient,
                                     0,
                                     {}};
    flow.SetupFlow(&info, ch);
    flow.StartFlow(&data, ch);
}

void FlowRequest::ModesUpdate() {
    const bool passes = changed(sent.mpMode, mpMode), steps = changed(sent.msMode, msMode);
    if (!passes && !steps) return;
    flow.ConfigureMultiPassMultiStep(mpMode, maxPasses[mpMode], msMode, maxSteps[msMode], ch);
    sent.selected = {}; // as in the flow
}

void FlowRequest::StreamsUpdate() {
    bool new_scalers = false;
    const bool b2Sink = GoesToHost();
    for (u32 i = 0; i < FLOW_OUT_STRM_SELECT_TOT; ++i) {
        const eFlowBaseOutStrmSelect output{i};
        Streams streams = StreamsOf(output);
        for (sFlowBaseOutStrmConfig& it : std::span(streams.config, streams.count))
            it.b2Sink = b2Sink;
        if (streams.count != 0 && changed(sent.streams[i], streams)) {
            flow.ConfigOutStream(output, streams.config, streams.count, ch);
            new_scalers = new_scalers || output == FLOW_OUT_STRM_BESPROC;
        }
        if (changed(sent.selected[passId][i], streams.count != 0))
            flow.ConfigOutStreamSelect(output, passId, ch, streams.count != 0, b2Sink);
    }
    // The flow works out from the streams which of the two scalers run.
    if (changed(sent.dstEn, Destinations()) || new_scalers)
        flow.EnableOptionalPipeDst(sent.dstEn, ch);
}

void FlowRequest::PathsUpdate() {
    for (std::size_t i = 0; i < DMA_PATH_TOT; ++i)
        if (changed(sent.dmaEnable[i], d.dmaEnable[i]) && flow_paths[i].group != 0)
            flow.EnableDma(flow_paths[i].group, flow_paths[i].id, d.dmaEnable[i], ch);

    constexpr u8 first_map = 3;
    const FaceParams& fd = d.paramFD;
    for (u8 i = 0; i < FD_MAP_TOT; ++i)
        if (changed(sent.faceMaps[i], fd.mapEnable[i]))
            flow.EnableDma(FLOWFISKE_DMA_GROUP_FD_PROC, first_map + i, fd.mapEnable[i], ch);
    if (fd.done()) flow.FDProcBufferConfig(&fd.buffers, ch);
}

/// Its reference picture is of no use at another size, nor after a still.
void FlowRequest::TemporalFilterUpdate() {
    const bool resized = sent.ctfSize.width != noi.inWidth || sent.ctfSize.height != noi.inHeight;
    const bool restarts = sent.ctfRunning && (resized || (d.bPrevStillCap && !d.bStillCap));
    if (restarts)
        PELLUM_ALGO(d.shared->debugLevel, " RestartCTF for ch=%ld, frame=%d", ch,
                    frame.meta.frameCount);
    if (sent.ctfRunning && (restarts || noi.bypassTF)) StopTemporalFilter(d);
    if (sent.ctfRunning || noi.bypassTF) return;
    sent.ctfRunning = true;
    sent.ctfSize = {noi.inWidth, noi.inHeight};
    // A job without a picture, as a hue map's, leaves the reference to be filled by the next one.
    if (!(mask & DEST_NOISE)) d.paramNoiClr.ctfFrameCount = 0;
    flow.StartCTF(eDMAPixelFormat{noi.CTFPixFmt}, FE_PIXEL_PACKED, true, !frame.monochrome(),
                  noi.inWidth, noi.inHeight, ch);
}

void StopTemporalFilter(sAlgoControlChDescr& d) {
    if (std::exchange(d.flowState[ALGOCTRL_FLOW_VIDEO].ctfRunning, false))
        d.pFlow->StopCTF(d.channel, false);
}

void StopFlow(sAlgoControlChDescr& d, eAlgoControlFlowType type) {
    if (!d.flowState[type].started) return;
    CFlowBase& flow = *(type == ALGOCTRL_FLOW_STILL ? d.pStillFlow : d.pFlow);
    if (type == ALGOCTRL_FLOW_VIDEO) StopTemporalFilter(d);
    flow.StopFlow(d.channel);
    flow.ExitFlow(d.channel);
    d.flowState[type] = {};
}

} // namespace algo
