// What becomes of the statistics when the hardware has them.

#include "camera/bases/post.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/common/trace.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/filters/FESTAT/CFEStatAbrin.h"
#include "camera/filters/FESTAT/pipe/layout.h"
#include "camera/system/CSystemConfigurator.h"
#include "rtxc/arm.h"

namespace {

/// What the hardware has written.
const std::byte* fresh(const _FE_3A_Stats_Fiske& record, std::uint32_t offset, std::size_t size) {
    WriteBackInvalidateDataCacheRange(record.At<std::byte>(offset), size);
    return record.At<std::byte>(offset);
}

} // namespace

bool CFEStatAbrin::Post(eCFEStatOutput pin, std::initializer_list<CBuffer*> buffers) {
    return camera::post_buffers(outputPipe_[pin], deliveredMessages_, buffers, frameDescCurr.info);
}

bool CFEStatAbrin::PostAll(eCFEStatOutput pin, bool withHostBlock) {
    const auto& ref = frameDescCurr.ref;
    return Post(pin, {frameDescCurr.statsBuffer.get(), ref[CIC_BUFFER_METADATA].get(),
                      withHostBlock ? ref[CIC_BUFFER_HOST_METADATA].get() : nullptr,
                      ref[CIC_BUFFER_LSC].get()});
}

/// At high frame rates the three take turns, but none misses a frame of a flash or a bracket.
bool CFEStatAbrin::IsDue(Kind kind) const {
    constexpr std::uint16_t slots[] = {5, 7, 6}, flash_phases = 0xE;
    const sMetaData& meta = frameDescCurr.Meta();
    const bool flash = (meta.strobeRequest & flash_phases) != 0;
    if (kind == AWB && flash) return meta.masterCam != 0;
    if (kind == AWB ? meta.tm.bGenerateReflowAWB : flash || meta.ae.bracketingCapture) return true;
    CPipelineDecimationService* const service = CPipelineDecimationService::instance;
    return service == nullptr ||
           service->IsSlotReadyToRun(slots[kind], meta.frameCount,
                                     service->FrameTime(meta.frameRate), meta.channel);
}

/// With two banks the registers may be the next frame's already: the results come from memory.
void CFEStatAbrin::WindowsCollect(Kind kind) {
    _FE_3A_Stats_Fiske& record = *frameDescCurr.record;
    const _FE_3A_Stats_Fiske& header = *frameDescCurr.header;
    auto* const exposure = record.At<_AEAWB_Stat_Elem>(header.AEAWBWindowOffset());
    auto* const focus = record.At<_AF_Stat_Elem_Esko>(header.AFWindowOffset());
    if (bankOpMode_ == BANK_OP_MODE_DUAL) {
        fresh(record, header.PackedWindowOffset(), header.packedWindowBytes);
        kind == AF ? festat::unpack_focus_windows(header, record)
                   : festat::unpack_exposure_windows(header, record);
    } else if (kind == AF) {
        for (std::uint16_t id = 0; id < FE_NUM_AF_WINDOWS; ++id)
            if (header.afWindowSize[id]) hDrv->AFStatsGet(&focus[id], id);
    } else {
        for (std::uint16_t id = 0; id < FE_NUM_AWBAE_WINDOWS; ++id)
            if (header.aeWindowSize[id]) hDrv->AWBAEStatsGet(&exposure[id], id);
    }
    if (kind == AF)
        WriteBackDataCacheRange(focus, FE_NUM_AF_WINDOWS * sizeof(*focus));
    else
        WriteBackDataCacheRange(exposure, FE_NUM_AWBAE_WINDOWS * sizeof(*exposure));
}

// --- one kind is in ------------------------------------------------------------------------------

void CFEStatAbrin::AEStatsProcess() {
    collected |= 1u << AE;
    if (outputPipe_[CFESTAT_OUTPUT_AE] == nullptr || !IsDue(AE)) return;
    WindowsCollect(AE);
    TracePoint(KTRACE_EVENT_COLLECTED_AE);
    PELLUM_CHECK_TEXT(ASSERT, "rc == 0", PostAll(CFESTAT_OUTPUT_AE));
}

void CFEStatAbrin::AFStatsProcess() {
    collected |= 1u << AF;
    if (outputPipe_[CFESTAT_OUTPUT_AF] == nullptr || !IsDue(AF)) return;
    WindowsCollect(AF);
    TracePoint(KTRACE_EVENT_COLLECTED_AF);
    PELLUM_CHECK_TEXT(ASSERT, "rc == 0", PostAll(CFESTAT_OUTPUT_AF));
}

void CFEStatAbrin::AWBStatsProcess() {
    collected |= 1u << AWB;
    const _FE_3A_Stats_Fiske& header = *frameDescCurr.header;
    if (pipe_->colorHistDestination != nullptr)
        ColorHistCaptureEnd(
            header.colorHistEnable
                ? fresh(*frameDescCurr.record, header.ColorHistOffset(), header.colorHistBytes)
                : nullptr);
    if (outputPipe_[CFESTAT_OUTPUT_AWB] == nullptr || !IsDue(AWB)) return;
    WindowsCollect(AWB);
    TracePoint(KTRACE_EVENT_COLLECTED_AWB);
    sMetaData& meta = frameDescCurr.Meta();
    if (masterChanged_ && meta.masterCam) meta.proc.masterSwitched = 1;
    if (PostAll(CFESTAT_OUTPUT_AWB, !frameDescCurr.statsBuffer || pipe_->outputs.bytes[0] != 0))
        masterChanged_ = false;
    else
        PELLUM_MESSAGE(debugLevel_, "%s: Not able to catch up, dropping frames to AWB\n",
                       NameGet());
}

void CFEStatAbrin::LTMStatsProcess() {
    collected |= 1u << LTM;
    if (outputPipe_[CFESTAT_OUTPUT_LSC] == nullptr) return;
    TracePoint(KTRACE_EVENT_COLLECTED_LSC);
    const FrameDesc& frame = frameDescCurr;
    if (!Post(CFESTAT_OUTPUT_LSC,
              {frame.statsBuffer.get(), frame.ref[CIC_BUFFER_METADATA].get(),
               frame.statsBuffer ? nullptr : frame.ref[CIC_BUFFER_HOST_METADATA].get()}))
        PELLUM_MESSAGE(debugLevel_,
                       "%s: Not able to catch up, dropping frames to LSC (fullstats %s)!\n",
                       NameGet(), frame.statsBuffer ? "off" : "on");
}

void CFEStatAbrin::HDRStatsProcess() {
    collected |= 1u << HR;
    if (outputPipe_[CFESTAT_OUTPUT_HDR] == nullptr) return;
    TracePoint(KTRACE_EVENT_COLLECTED_HR);
    PELLUM_CHECK_TEXT(ASSERT, "rc == 0", PostAll(CFESTAT_OUTPUT_HDR));
}

// --- the frame is through ------------------------------------------------------------------------

void CFEStatAbrin::EventAllStatCollected() {
    constexpr unsigned both_in_step = 2;
    FrameDesc& frame = frameDescCurr;
    OutputsDisable();
    if (frame.record == nullptr || --frame.passes < 0) return;
    if ((std::exchange(collected, collected | 1u << ALL) & 1u << ALL) != 0) return;
    UpdateLocalHistogram();

    // Statistics that lie in the host's metadata have no buffer, which the detection needs.
    CSystemConfigurator* const system = CSystemConfigurator::Instance();
    if (channel_ <= 1 && frame.statsBuffer && system != nullptr &&
        frame.Meta().syncTag.chInSync == both_in_step &&
        (system->SysConfigGet()->syncChannelMask >> channel_ & 1) != 0)
        Post(CFESTAT_OUTPUT_FOD, {frame.statsBuffer.get(), frame.ref[CIC_BUFFER_METADATA].get()});
}

/// The engine stays routed, and must write nothing of frames that the filter isn't told of.
void CFEStatAbrin::OutputsDisable() {
    hDrv->TileMiscStatDMAOutputEnable(false);
    hDrv->AFTileDMAOutputEnable(false);
    hDrv->ThumbnailDMATransfer(nullptr, 0);
    hDrv->LocalHistogramDMATransfer(nullptr, 0);
}

void CFEStatAbrin::UpdateLocalHistogram() {
    const _FE_3A_Stats_Fiske& header = *frameDescCurr.header;
    const std::span section = frameDescCurr.Host().bytes(CISP_META_DATA_LOCAL_HIST);
    if (section.empty() || !pipe_->localHistToHost || header.localHist.size == 0) return;
    const std::uint16_t head[] = {
        header.localHistEnable,
        header.localHistBins,
        header.localHistBlockWidth,
        header.localHistBlockHeight,
        static_cast<std::uint16_t>(header.localHistSize.width / header.localHistBlockWidth),
        static_cast<std::uint16_t>(header.localHistSize.height / header.localHistBlockHeight)};
    const std::size_t size =
        std::min<std::size_t>(header.localHist.size, section.size() - sizeof(head));
    std::memcpy(section.data(), head, sizeof(head));
    std::memcpy(section.data() + sizeof(head),
                fresh(*frameDescCurr.record, header.localHist.offset, size), size);
}

void CFEStatAbrin::ProcessCompleted() {
    const FrameDesc& frame = frameDescCurr;
    if (frame.FromMemory() && frame.record != nullptr) {
        CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
        const eRegisterBank bank = HardwareBank(channel_, frame.bank);
        isp.DataDestinationConfig(MemorySource(), DATA_DST_NONE, bank);
        isp.SourceGo(MemorySource(), bank, bank);
        hDrv->RawDMADrvGet()->Enable(false);
    }
    if ((collected & 1u << ALL) == 0) OutputsDisable();
    hDrv->LSCDrvGet()->LSCTableSet(nullptr, 128);
    hDrv->OutDMADrvGet()->Enable(false);
    // A frame that was given up has no histogram, and its successor may have none either.
    if ((collected & 1u << AWB) == 0) ColorHistCaptureEnd(nullptr);
    expected = collected = StatInterruptSelect(nullptr);
    frameDescCurr = {};
}
