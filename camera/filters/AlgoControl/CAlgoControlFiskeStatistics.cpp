// What a job has measured is completed, and goes to the filters that want it and to the host.

#include "arch/round_up.h"
#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/IspEngine/registers/stage_access.h"
#include "camera/bases/intake.h"
#include "camera/filters/AlgoControl/CAlgoControlFiske.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/AlgoControl/focus_pixel_dump.h"
#include "camera/filters/AlgoControl/passes.h"
#include "camera/filters/AlgoControl/setup/host_tables.h"
#include "camera/filters/AlgoControl/tuning.h"
#include "camera/filters/FESTAT/pipe/layout.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_pipeline.h"

using namespace algo;

/// One that has ended. Its request's image has the results that lie in registers.
struct CAlgoControlFiske::Job {
    Job(Descr& descr, sEntry& it)
        : d(descr), entry(it), info(extra_of<sAlgoControlProcessedFrame>(it)),
          meta(metadata_of(it)), host(buffer(CIC_BUFFER_HOST_METADATA)),
          results(*static_cast<CIspEngineClientFiske*>(d.pIspEngClient)->ReqImage(info.reqId)) {}

    CBuffer* buffer(std::size_t slot) const { return buffer_of(entry, slot); }
    bool still() const { return info.kind == FRAME_KIND_STILL; }
    /// What goes with its statistics.
    sFrameExtraInfo extra() const {
        sFrameExtraInfo it = {};
        it.frameCount = info.frameCount;
        it.width = info.size.width;
        it.height = info.size.height;
        it.kind = info.kind;
        return it;
    }
    void Read(Table table, std::span<u32> to) const {
        results.AccessTable(table, to.data(), static_cast<u32>(to.size()), 0, 0, false);
    }

    Descr& d;
    sEntry& entry;
    const sAlgoControlProcessedFrame& info;
    sMetaData& meta;
    const HostBlock host;
    CIspHWRegConfigFiske& results;
};

namespace {

/// The hardware has written it.
CBuffer* received(CBuffer* buffer) {
    if (buffer == nullptr) return nullptr;
    buffer->PayloadSet(buffer->Size());
    buffer->Invalidate();
    return buffer;
}

sHITHStatBuffer hith_header_of(const sAlgoControlProcessedFrame::Hith& hith) {
    sHITHStatBuffer header = {};
    header.thumbnailRegion = hith.thumbnail;
    header.downsampleX = hith.downsampleX;
    header.downsampleY = hith.downsampleY;
    for (std::size_t i = 0; i < HITH_MAX_THUMBNAIL_COUNT; ++i)
        header.planeEnable[i] = hith.planes >> i & 1;
    header.planes = static_cast<u16>(std::popcount(hith.planes));
    header.blocksX = LTM_BLOCKS_X;
    header.blocksY = LTM_BLOCKS_Y;
    header.histogramRegion = hith.histogram;
    // A block has four pixels of the thumbnail each way, and its histogram one more on each side.
    header.block = {u16(6 * hith.downsampleX), u16(6 * hith.downsampleY)};
    header.image = hith.image;
    header.localHistShift = hith.shift;
    header.thumbnailOffset = header.thumbnailStart;
    header.thumbnailStatSize = quotient<u32>(hith.thumbnail.width, hith.downsampleX) *
                               quotient<u32>(hith.thumbnail.height, hith.downsampleY) *
                               header.planes * 2;
    header.localHistOffset = header.localHistStart;
    // Without them the buffer still has those of an earlier frame.
    header.localHistStatSize = hith.localHistogram ? header.localHistRoom : 0;
    header.globalHistOffset = header.globalHistStart;
    PELLUM_CHECK_TEXT(ASSERT,
                      "(pStatBuff->thumbnailStatSize + pStatBuff->thumbnailOffset) <= "
                      "pDescr->paramNoiClr.localHistOffset",
                      header.thumbnailStatSize <= header.thumbnailRoom);
    return header;
}

void HITHReport(const HostBlock& host, const sHITHStatBuffer& header, bool withHistograms) {
    const auto* const start = reinterpret_cast<const std::byte*>(&header);
    if (auto* const to = host.section<sCIspMetaDataSharedLocalHist>();
        to != nullptr && withHistograms) {
        to->region = header.histogramRegion;
        to->blocks = {header.blocksX, header.blocksY};
        std::memcpy(to->localHistData, start + header.localHistOffset, header.localHistStatSize);
    }
    if (auto* const to = host.section<sCIspMetaDataSharedThumbnail>();
        to != nullptr && header.planes != 0) {
        to->size = header.thumbnailRegion;
        std::ranges::copy(header.planeEnable, to->planeEnable);
        to->downsample = {header.downsampleX, header.downsampleY};
        std::memcpy(to->data, start + header.thumbnailOffset, header.thumbnailStatSize);
    }
}

} // namespace

void CAlgoControlFiske::ChannelStatProcess(Descr& d, const sFlowBundle& bundle, sEntry& entry) {
    const Job job(d, entry);
    const bool steps = job.info.msMode != MULTI_STEP_MODE_NONE;
    if (steps && job.info.stepId == HUEMAP_GENERATION_STEP)
        d.paramRaw.hueMap = HeldBuffer::Share(bundle.slot[FLOW_BUNDLE_HUE_MAP]);
    if (steps && job.info.stepId != PICTURE_STEP) return;

    HITHStatProcess(job, bundle.slot[FLOW_BUNDLE_HITH]);
    RGBHistProcess(job);
    AFEStatProcess(job, bundle);
    DPCStatProcess(job, bundle);
    FEStatProcess(job, 0, bundle.slot[FLOW_BUNDLE_STATS0]);
    FEStatProcess(job, 1, bundle.slot[FLOW_BUNDLE_STATS1]);
    FDProcess(job, bundle.slot[FLOW_BUNDLE_FD_MAP]);
    KeyPointProcess(job, bundle.slot[FLOW_BUNDLE_KEY_POINTS]);
    BHistProcess(job);
}

void CAlgoControlFiske::ChannelStatStillProcess(Descr& d, const sFlowBundle& bundle,
                                                sEntry& entry) {
    const Job job(d, entry);
    const sAlgoControlProcessedFrame& info = job.info;
    PELLUM_ALGO(shared_->dbgTopicLevel[TOPIC_MULTI_PASS],
                " ch=%ld, frame=%d,p=%d,s=%d,mpMode=%d,msMode=%d", d.channel, info.frameCount,
                info.passId, info.stepId, info.mpMode, info.msMode);
    HITHStatProcess(job, bundle.slot[FLOW_BUNDLE_HITH]);
    if (info.mpMode == MULTI_PASS_MODE_FLASH_CAPTURE && info.passId == 2) {
        PELLUM_ALGO(shared_->dbgTopicLevel[TOPIC_MULTI_PASS],
                    " RGBHistProc:ch=%ld, frame=%d, passId=%d, mpMode=%d", d.channel,
                    info.frameCount, info.passId, info.mpMode);
        RGBHistProcess(job);
    }
    if (makes_picture(info)) BHistProcess(job);
}

void CAlgoControlFiske::FEStatProcess(const Job& job, std::size_t pipe, CBuffer* buffer) {
    Drivers::Statistics& stats = job.d.drivers->stats[pipe];
    const _FE_3A_Stats_Fiske& header = stats.sentHeaders[job.info.reqId];
    if (received(buffer) == nullptr || buffer->Size() < header.statBufferSizeTotal) return;
    _FE_3A_Stats_Fiske& record = *new (buffer->DataPointer()) _FE_3A_Stats_Fiske(header);
    festat::unpack_exposure_windows(header, record);
    festat::unpack_focus_windows(header, record);
    buffer->WriteBack();
    if (header.colorHistEnable && stats.pipe.colorHistDestination != nullptr) {
        std::memcpy(std::exchange(stats.pipe.colorHistDestination, nullptr),
                    record.At<u32>(header.ColorHistOffset()), header.colorHistBytes);
        CmdAcknowledge();
    }

    const bool tellsOfSwitch =
        job.info.sideOutputs & SIDE_AWB && std::exchange(job.d.masterSwitched, false);
    if (tellsOfSwitch) job.meta.proc.masterSwitched = 1;
    CBuffer *const meta = job.buffer(CIC_BUFFER_METADATA), *const shading =
                                                               job.buffer(CIC_BUFFER_LSC);
    CBuffer* const host = job.buffer(CIC_BUFFER_HOST_METADATA);
    const auto post = [&](SideOutput wanted, eCAlgoControlOutput pin, const char* name,
                          std::initializer_list<CBuffer*> buffers) {
        if (!(job.info.sideOutputs & wanted) || Output(job.d, pin) == nullptr ||
            Post(job.d, pin, buffers, job.extra()))
            return true;
        PELLUM_MESSAGE(debugLevel_, "%s: Not able to catch up, dropping frames to %s\n", NameGet(),
                       name);
        return false;
    };
    post(SIDE_AE, CALGOCONTROL_OUTPUT_AE, "AE", {buffer, meta, host, shading});
    if (!post(SIDE_AWB, CALGOCONTROL_OUTPUT_AWB, "AWB",
              {buffer, meta, stats.pipe.outputs.bytes[0] != 0 ? host : nullptr, shading}))
        job.d.masterSwitched |= tellsOfSwitch;
    if (!post(SIDE_AF, CALGOCONTROL_OUTPUT_AF_STAT0, "AF", {buffer, meta, host, shading}))
        job.d.flashFocusUntold |= job.meta.af.flashFocusCanStart != 0;
    post(SIDE_LSC, CALGOCONTROL_OUTPUT_LSC, "LSC (fullstats off)!", {buffer, meta, nullptr});
    if (job.d.channel <= TELE_CAM_CH && job.meta.syncTag.chInSync == 2)
        Post(job.d, CALGOCONTROL_OUTPUT_FOD, {buffer, meta}, job.extra());
}

/// The list lies in the buffer; how long it is, and what the tiles have of it, in registers.
void CAlgoControlFiske::KeyPointProcess(const Job& job, CBuffer* buffer) {
    namespace key = isp::vision::key;
    constexpr u32 list = arch::round_up(sizeof(sVisionKeypointOutput), 64);
    if (received(buffer) == nullptr || buffer->Size() < list) return;
    const ImageRegisters registers = ImageRegisters::At(&job.results, key::stage);
    const sKeypointSetting& setting = job.d.drivers->sentKeySettings[job.info.reqId];
    auto& record = *new (buffer->DataPointer()) sVisionKeypointOutput();
    record.clipCount = isp::get(registers, key::clipped);
    record.keyCount = isp::get(registers, key::count);
    isp::get_row(registers, key::tile_counts, record.tileCount, KEYPOINT_TILES);
    std::ranges::copy(setting.threshold, record.thresh);
    record.startX = u16(isp::get(registers, key::tiles_start.x));
    record.startY = u16(isp::get(registers, key::tiles_start.y));
    record.blkX = u16(isp::get(registers, key::tile_size.x));
    record.blkY = u16(isp::get(registers, key::tile_size.y));
    record.responseShift = setting.responseShift;
    record.keyOutShift = setting.keyOutShift;
    record.boxShift = u8(isp::get(registers, key::subsample_x));
    record.configId = setting.configId;
    record.keyOutOffset = list - sizeof(record);
    buffer->WriteBack();
    Post(job.d, CALGOCONTROL_OUTPUT_KEY,
         {nullptr, job.buffer(CIC_BUFFER_METADATA), job.buffer(CIC_BUFFER_HOST_METADATA), buffer},
         job.extra());
}

void CAlgoControlFiske::HITHStatProcess(const Job& job, CBuffer* buffer) {
    if (received(buffer) == nullptr) return;
    const sAlgoControlProcessedFrame& info = job.info;
    PELLUM_ALGO(shared_->dbgTopicLevel[TOPIC_MULTI_PASS],
                " HITHStatProc:ch=%ld, frame=%d, passId=%d, mpMode=%d, msMode=%d", job.d.channel,
                info.frameCount, info.passId, info.mpMode, info.msMode);
    PELLUM_CHECK_TEXT(ASSERT,
                      "((size_t)pStatBuff->globalHistStat + (HITH_GLOBAL_HISTOGRAM_BIN << 2)) <= "
                      "((size_t)hithStatBuf->DataPointer() + hithStatBuf->Size())",
                      buffer->Size() >= sHITHStatBuffer::size);
    auto& header = *new (buffer->DataPointer()) sHITHStatBuffer(hith_header_of(job.info.hith));
    job.Read(TABLE_GLOBAL_HISTOGRAM,
             {static_cast<u32*>(buffer->DataPointer()) + header.globalHistOffset / 4,
              header.globalHistBins});
    // The buffer goes back to the hardware later, so nothing of it may stay dirty in the cache.
    buffer->WriteBack();
    HITHReport(job.host, header, job.info.hith.localHistogram);

    // Newer statistics replace those that wait, unless a still's pass depends on them.
    const auto post = [&] {
        return Post(job.d, CALGOCONTROL_OUTPUT_LTM,
                    {buffer, job.buffer(CIC_BUFFER_METADATA), nullptr, job.buffer(CIC_BUFFER_LSC)},
                    job.extra());
    };
    constexpr u8 last_two = 0b11; // as many as wait in a full pipe
    u8& ofStills = job.d.paramNoiClr.hithOfStills;
    if (!post()) {
        if (!job.still() && ofStills != 0) return;
        camera::drop_oldest(*Output(job.d, CALGOCONTROL_OUTPUT_LTM));
        post();
    }
    ofStills = u8((ofStills << 1 | job.still()) & last_two);
}

void CAlgoControlFiske::RGBHistProcess(const Job& job) {
    const auto read = [&](sRGBHistStats& to) {
        job.Read(TABLE_RGB_HISTOGRAM, {to.bins[0], sizeof(to) / sizeof(u32)});
    };
    // A flash that has begun with the tone-curve filter's curve goes on waiting for it.
    const bool awaited = job.info.mpMode == MULTI_PASS_MODE_FLASH_CAPTURE && job.info.passId == 2;
    if (job.d.paramNoiClr.bUseLtmRgbGTC && !awaited) {
        // Nobody makes a curve of it, so the host gets it from here.
        sCIspHistMetaData* const to = HostHistogram(job.host);
        if (to == nullptr) return;
        read(to->histograms);
        std::ranges::copy(std::array<u8, 4>{1, 1, 0, 1}, to->flags);
        if (auto* const colour = job.host.section<sCIspMetaDataSharedRGBProc>())
            colour->hdrScore = CalculateHDRScore(job.d.channel, to->histograms);
        return;
    }
    if (!(job.info.sideOutputs & SIDE_RGB_HIST)) return;
    const HeldBuffer histograms = HeldBuffer::From(Pool(job.d, CALGOCONTROL_POOL_RGBHIST));
    auto* const to = histograms.as<sRGBHistStats>();
    if (to == nullptr) return;
    read(*to);
    const sAEMetaData& ae = job.meta.ae;
    NoiClrParams& noi = job.d.paramNoiClr;
    const bool forHost = job.info.sideOutputs & SIDE_RGB_HIST_TO_HOST || is_from_memory(job.meta);
    const sToneCurveRequest request = {.bracket = ae.bracketingCapture,
                                       .preBracket = ae.preBracket,
                                       .toHost = noi.ltmLocked,
                                       .still = 0,
                                       .reinitialise = job.still() || noi.curveAfresh,
                                       .path = job.meta.format.path,
                                       .sequence = noi.toneCurveSequence,
                                       .lux = ae.luxLevel,
                                       .gain = capped<u16>(total_gain(ae)),
                                       .hdrRatio = ae.hdrRatio};
    const auto post = [&] {
        return Post(job.d, CALGOCONTROL_OUTPUT_RGBHIST,
                    {histograms.get(), forHost ? job.buffer(CIC_BUFFER_HOST_METADATA) : nullptr,
                     job.buffer(CIC_BUFFER_METADATA)},
                    request);
    };
    bool sent = post();
    if (!sent && awaited) {
        camera::drop_oldest(*Output(job.d, CALGOCONTROL_OUTPUT_RGBHIST));
        sent = post();
    }
    if (sent) noi.curveAfresh = false;
}

void CAlgoControlFiske::FDProcess(const Job& job, CBuffer* buffer) {
    if (received(buffer) == nullptr || !job.meta.masterCamPreview) return;
    CISPQHFD1p4Drv& block = job.d.drivers->hFDDrv;
    block.SetReadRegConfig(
        static_cast<CIspEngineClientFiske*>(job.d.pIspEngClient)->FDReqImage(job.info.reqId));
    const sProcessingMeta& proc = job.meta.proc;
    const auto* const start = static_cast<std::byte*>(buffer->DataPointer());
    const std::size_t size = std::min(sFDMapHeader::room + proc.fdMapTotalSize, buffer->Size());
    sFDMapHeader& header = *new (buffer->DataPointer()) sFDMapHeader{{},
                                                                     start + size,
                                                                     job.meta.timestamp,
                                                                     job.meta.channel,
                                                                     job.meta.frameCount,
                                                                     proc.fdCrop,
                                                                     proc.fdSrcSize,
                                                                     proc.fdMapSize,
                                                                     proc.fdMap2Size,
                                                                     proc.fdPreConfigId,
                                                                     block.GetFVAR()};
    for (std::size_t i = 0; i < FD_MAP_TOT; ++i)
        header.map[i] = start + proc.fdMapOffset[i];
    buffer->PayloadSet(size);
    Post(job.d, CALGOCONTROL_OUTPUT_TME, {buffer});
}

void CAlgoControlFiske::BHistProcess(const Job& job) {
    auto* const to = job.host.section<sCIspMetaDataSharedBayerHist>();
    if (to == nullptr) return;
    to->valid = job.d.is_required(to->section, job.still()) && job.d.paramNoiClr.bHistEnable;
    if (!to->valid) return;
    // The channel's own image is set for a later frame by now.
    const ImageRegisters registers(&job.results, isp::colour::section.id);
    const Region region = Region::of(isp::get_region(registers, isp::colour::b_histogram::region));
    to->bins = std::size(to->counts);
    to->region = {u16(region.startX), u16(region.startY), u16(region.endX), u16(region.endY)};
    job.Read(TABLE_BAYER_HISTOGRAM, to->counts);
}

void CAlgoControlFiske::AFEStatProcess(const Job& job, const sFlowBundle& bundle) {
    const auto of = [&](eFlowBundleSlot slot) { return received(bundle.slot[slot]); };
    CBuffer *const afe0 = of(FLOW_BUNDLE_AFE0), *const fpc0 = of(FLOW_BUNDLE_FPC0);
    CBuffer *const afe1 = of(FLOW_BUNDLE_AFE1), *const fpc1 = of(FLOW_BUNDLE_FPC1);
    if (auto* const dump = job.host.section<sCIspMetaDataSharedFocusPixelDump>()) {
        auto& [first, second] = dump->scalers;
        for (const auto& [place, from] : {std::pair{&first.afe, afe0},
                                          {&first.fpc, fpc0},
                                          {&second.afe, afe1},
                                          {&second.fpc, fpc1}})
            if (from != nullptr)
                FocusPixelsCopy(*place,
                                {static_cast<std::byte*>(from->DataPointer()), from->Size()},
                                dump->data);
    }
    if (afe0 != nullptr || fpc0 != nullptr || afe1 != nullptr || fpc1 != nullptr)
        Post(job.d, CALGOCONTROL_OUTPUT_FPCAFE,
             {job.buffer(CIC_BUFFER_METADATA), fpc0, afe0, fpc1, afe1}, job.extra());
}

void CAlgoControlFiske::DPCStatProcess(const Job& job, const sFlowBundle& bundle) {
    namespace scaler = isp::raw_scaler;
    CBuffer* const buffers[] = {bundle.slot[FLOW_BUNDLE_DPC_STAT0],
                                bundle.slot[FLOW_BUNDLE_DPC_STAT1]};
    if (record_in<sRawProcDPCStats>(buffers[0]) == nullptr) return;
    const RawParams& raw = job.d.paramRaw;
    for (std::size_t i = 0; i < std::size(buffers); ++i) {
        auto* const to = record_in<sRawProcDPCStats>(received(buffers[i]));
        if (to == nullptr) continue;
        u32 found = 0;
        for (u32 colour = 0; colour < COLOR_CHANNEL_ALL; ++colour) {
            const isp::Field<> count = scaler::defects::counts[colour].in(scaler::bases[i]);
            found += count.of(job.results.Word(count.offset));
        }
        static_cast<sRawProcDPCFrame&>(*to) = DefectFrameOf(job.meta, {raw.inWidth, raw.inHeight});
        to->dynListNumDefects = std::min<u32>(found, raw.dynDpcOutputSize / sizeof(u32));
        buffers[i]->WriteBack();
    }
    Post(job.d, CALGOCONTROL_OUTPUT_DPC_STAT, {buffers[0], buffers[1]});
}

void CAlgoControlFiske::CompressedSizeProcess(Descr& d, sEntry& entry) {
    constexpr u32 size_bits = 0x0FFFFFFF;
    const Job job(d, entry);
    auto* const to = job.host.section<sCIspMetaDataSharedOutput>();
    if (to == nullptr) return;
    if (job.meta.format.compressed)
        PELLUM_MESSAGE(debugLevel_,
                       "SIF DMA compressed output: ch=%zu, framecount=%u, cmpSizeSif=0x%x\n",
                       d.channel, job.info.frameCount, to->cmpSizeSif);
    constexpr struct {
        const char* name;
        u32 luma, chroma; ///< the registers that count the bytes
    } outputs[] = {{"ClrProc", 0x7C914, 0x7C96C},
                   {"BesProc", 0x7C7A4, 0x7C7FC},
                   {"AuxSclTile", 0x7CA2C, 0x7CA84}};
    for (std::size_t i = 0; const auto& it : outputs) {
        const bool on = job.info.compressed >> i & 1;
        auto& [luma, chroma] = to->cmpSize[i++];
        luma = on ? job.results.Word(it.luma) & size_bits : 0;
        chroma = on ? job.results.Word(it.chroma) & size_bits : 0;
        if (on)
            PELLUM_MESSAGE(debugLevel_,
                           "%s compressed output: ch=%zu, framecount=%u, cmpSizeLuma=0x%x, "
                           "cmpSizeChroma=0x%x\n",
                           it.name, d.channel, job.info.frameCount, luma, chroma);
    }
}
