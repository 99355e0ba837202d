// The live frames: which are filed, which become stills, and how the others go on.

#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/filters/TimeMachine/host_blocks.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/check.h"

namespace {

/// A second block for the host, should the capture filter send one.
constexpr std::size_t second_host_block = 3;
/// Where a frame that is processed anew has the host block that came with it.
constexpr std::size_t old_host_block = 6;

double seconds_of(std::uint64_t timestamp) {
    CSystemConfigurator* const system = CSystemConfigurator::Instance();
    return system != nullptr ? static_cast<double>(timestamp) / system->IspTimestampFrequency() : 0;
}

} // namespace

void CTimeMachine::FramePrepare(Descr& descr, const Input& in) {
    PELLUM_CHECK_TEXT(ASSERT, "buffers == REF_BUFFERS_COUNT", in.count == REF_BUFFERS_COUNT);
    const sMetaData& meta = *in.metadata();
    PELLUM_MESSAGE(
        debugLevel_,
        "TM:ch %d (#%d, %f) ch#InSync %d, tag 0x%x, preB %d, Bra %d (%d), flash %d prj %d",
        meta.channel, meta.frameCount, seconds_of(meta.timestamp), meta.syncTag.chInSync,
        meta.syncTag.tag, meta.ae.preBracket, meta.ae.bracketingCapture, meta.ae.bracketIndex,
        meta.tm.bFlashCapture, meta.projector.bPDEFrame);

    if (meta.format.path == STREAMING_MODE_DMA)
        FillHostMetaData(meta, HostBlock(in[CIC_BUFFER_HOST_METADATA]));
    CaptureFollow(descr, meta);

    descr.hueMap.Release();
    if (meta.hr.on && in[CIC_BUFFER_STAT1] != nullptr &&
        buffPool_[pools_.index(descr.ch, 0, CTIMEMACHINE_POOL_HUEMAP)] != nullptr) {
        descr.hueMap = BufferFrom(descr, CTIMEMACHINE_POOL_HUEMAP);
        if (!descr.hueMap) PELLUM_ERROR(debugLevel_, "HueMap buffer is not available!!!!");
    }
}

/// Without a history only a group's burst or flash becomes stills, and so does what is left of it.
void CTimeMachine::FrameProcess(Descr& descr, Input& in, bool hadPartners) {
    FramePrepare(descr, in);
    const sMetaData& meta = *in.metadata();
    const bool own_block = meta.format.path == STREAMING_MODE_DMA;
    const bool keepable = meta.format.path != STREAMING_MODE_REPROCESS &&
                          in[CIC_BUFFER_RAW_REF] != nullptr &&
                          (descr.depth > 0 || (hadPartners && IsOrdered(meta)));
    const bool eligible = keepable || (meta.tm.bCaptureNow && (own_block || descr.depth > 0));
    const bool wanted = descr.bEnqueueAll || meta.tm.bEnqueueFrame || IsOrdered(meta);
    if (!eligible) {
        if (meta.ae.lastBracket) CaptureOver(descr); // no still will end it
        return OutputPreviewFrame(descr, in, {});
    }
    if (!HasCaptureTrigger(meta))
        return OutputPreviewFrame(descr, in,
                                  wanted ? PutFrameInTimeMachine(descr, in) : sFrameDescriptor{});

    if (!descr.bStillCap) descr.msgQueue.Flush();
    if (!descr.bSuspendHold) descr.bSuspendQueue = false;
    if (!wanted) return OutputPreviewFrame(descr, in, {});
    CaptureProcess(descr, RecordOf(descr, in), meta.tm.reqCaptureFrameType);
}

sFrameDescriptor CTimeMachine::RecordOf(Descr& descr, const Input& in) {
    const sMetaData& meta = *in.metadata();
    sFrameDescriptor frame = {
        .raw = in.ref[CIC_BUFFER_RAW_REF],
        .meta = in.ref[CIC_BUFFER_METADATA],
        .hostMeta = {},
        .hueMap = descr.hueMap,
        .sifr = meta.isSifrOn ? in.ref[CIC_BUFFER_SIFR] : HeldBuffer(),
        .ltm = descr.cachedLtm,
        .shading = in.ref[CIC_BUFFER_LSC],
        .thumbnail = in.ref[CIC_BUFFER_STAT1],
        .statShading = in.ref[CIC_BUFFER_STAT_LSC],
        .info = in.info,
    };
    const HeldBuffer& block = in.ref[CIC_BUFFER_HOST_METADATA];
    if (meta.format.path == STREAMING_MODE_DMA && HasCaptureTrigger(meta)) {
        frame.hostMeta = block;
    } else if (block &&
               buffPool_[pools_.index(descr.ch, 0, CTIMEMACHINE_POOL_HOST_META)] != nullptr) {
        // The frame's own block goes to the host with the preview, so the still needs another.
        const bool fresh = in[second_host_block] == nullptr;
        const bool only_preview = meta.ae.preBracket && descr.bracketingTuningInfo.outputMode == 1;
        frame.hostMeta = fresh          ? BufferFrom(descr, CTIMEMACHINE_POOL_HOST_META)
                         : only_preview ? block
                                        : in.ref[second_host_block];
        if (!GenerateHostMetaData(meta, HostBlock(frame.hostMeta.get()), HostBlock(block.get()),
                                  descr.framesInGroup, fresh, debugLevel_))
            frame.hostMeta.Release();
    }
    return frame;
}

/// Answers the frame that isn't kept, which may be this one.
sFrameDescriptor CTimeMachine::PutFrameInTimeMachine(Descr& descr, const Input& in) {
    sFrameDescriptor frame = RecordOf(descr, in);
    if (descr.bSuspendQueue) return frame;
    return descr.msgQueue.File(std::move(frame), descr.depth);
}

void CTimeMachine::OutputPreviewFrame(Descr& descr, Input& in, const sFrameDescriptor& evicted) {
    sMetaData& meta = *in.metadata();
    if (in[CIC_BUFFER_SIFR] != nullptr && meta.spd.on) SplitPDOutput(descr, in);
    if (meta.syncTag.chInSync <= 1) meta.tm.bSyncDone = 1;

    CBuffer* const image = in[CIC_BUFFER_RAW];
    const bool same_raw = image == in[CIC_BUFFER_RAW_REF];
    sFrameExtraInfo& info = in.info;
    info.bank = descr.NextBank();
    info.bRetain = info.retained = same_raw && descr.depth > 0;
    info.bUseRefFrame = info.bMainPath = 0;

    // A raw frame that the history has no use for, and its block, go to the host with the preview.
    CBuffer *raw = nullptr, *block = nullptr;
    if (meta.format.path == STREAMING_MODE_REPROCESS) {
        raw = in[CIC_BUFFER_RAW_REF];
        block = in[old_host_block];
    } else if (!same_raw && descr.depth == 0) {
        raw = in[CIC_BUFFER_RAW_REF];
    } else if (descr.bAttachOldFrame && evicted.raw && evicted.raw.get() != image) {
        raw = evicted.raw.get();
        block = evicted.hostMeta.get();
    }

    const bool sent = Post(descr, CTIMEMACHINE_OUTPUT_FRAME,
                           {image, in[CIC_BUFFER_METADATA], in[CIC_BUFFER_HOST_METADATA],
                            descr.hueMap.get(), in[CIC_BUFFER_LSC], raw, block,
                            in[CIC_BUFFER_STAT1], in[CIC_BUFFER_SIFR], in[CIC_BUFFER_STAT_LSC]},
                           info);
    DropsCount(descr, meta, !sent);

    const CSystemConfigurator* const system = CSystemConfigurator::Instance();
    if (system == nullptr || !system->RestoreTunablesGet())
        if (!Post(descr, CTIMEMACHINE_OUTPUT_SINK, {in[CIC_BUFFER_HOST_METADATA]}, info))
            PELLUM_MESSAGE(debugLevel_, "TM to Sink pipe full, frame %d", meta.frameCount);
}

void CTimeMachine::SplitPDOutput(Descr& descr, Input& in) {
    const sMetaData* const pMetaData = in.metadata();
    const sSplitPDMeta& spd = pMetaData->spd;
    PELLUM_MESSAGE(
        debugLevel_,
        "TM %s Split PD meta data[%d]: %d %d, %d, %d, %x, {%d, %d, %d, %d} size %d @%llu\n",
        NameGet(), pMetaData->frameCount, spd.on, spd.enable, spd.timeUs, spd.mode, spd.format,
        spd.pceMeta.startX, spd.pceMeta.startY, spd.pceMeta.endX, spd.pceMeta.endY,
        static_cast<int>(in[CIC_BUFFER_SIFR]->Size()),
        static_cast<unsigned long long>(pMetaData->timestamp));
    PELLUM_CHECK(ASSERT, !pMetaData->isSifrOn);
    if (!Post(descr, CTIMEMACHINE_OUTPUT_PCE, {in[CIC_BUFFER_METADATA], in[CIC_BUFFER_SIFR]},
              in.info))
        PELLUM_MESSAGE(debugLevel_, "TM to PCE pipe full, dropping spd frame %d",
                       pMetaData->frameCount);
    in.ref[CIC_BUFFER_SIFR].Release();
}

void CTimeMachine::DropsCount(Descr& descr, const sMetaData& meta, bool dropped) {
    if (meta.frameCount == 0) descr.dropWindowStart = meta.frameRate >> 8;
    if (dropped) {
        PELLUM_MESSAGE(debugLevel_, "TM to AlgoCtrl pipe full, dropping frame %d", meta.frameCount);
        descr.framesDroppedWindow += meta.frameCount > descr.dropWindowStart;
        ++descr.framesDroppedTotal;
    }
    if (meta.frameCount % 256 != 0 || descr.framesDroppedWindow == 0) return;
    PELLUM_ERROR(debugLevel_, "ch=%ld: %d frames dropped over last 256 frames",
                 static_cast<long>(descr.ch), descr.framesDroppedWindow);
    descr.framesDroppedWindow = 0;
}

void CTimeMachine::ToneMapProcess(Descr& descr, const Input& in, bool local) {
    if (local && !(descr.bLockLTM && descr.cachedLtm)) descr.cachedLtm = in.ref[0];
    if (!Post(descr, local ? CTIMEMACHINE_OUTPUT_LTM : CTIMEMACHINE_OUTPUT_TONECURVE, {in[0]},
              in.info))
        PELLUM_WARNING(debugLevel_, "%s: ch %zu: no room for a tone map", NameGet(), descr.ch);
}

void CTimeMachine::VisionProcess(Descr& descr, const Input& in) {
    const sMetaData& meta = *in.metadata();
    if (!meta.projector.bPDEFrame && meta.projector.kind == 1 &&
        !Post(descr, CTIMEMACHINE_OUTPUT_VISION_RESIZE, {in[0], in[1], in[2], in[3]}, in.info))
        PELLUM_ERROR(debugLevel_, "%s: TM2FDDcn full, frame ([%d:%d]) dropped!", NameGet(),
                     meta.channel, meta.frameCount);
    if (!Post(descr, CTIMEMACHINE_OUTPUT_SINK, {in[2], in[3]}, in.info))
        PELLUM_MESSAGE(debugLevel_, "TM to Sink pipe full, frame %d", meta.frameCount);
}
