// The algorithms' results come in. Most are kept for the next frame; a capture of several passes
// waits for those that were made from its own earlier passes.

#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/AlgoControl/passes.h"
#include "camera/filters/AlgoControl/setup/host_tables.h"
#include "camera/filters/AlgoControl/tuning.h"

using namespace algo;

namespace {

bool awaits(const sAlgoControlChDescr& d, u32 data) {
    const MultiPassInfo& info = d.currMultiPassInfo;
    return (info.dataExp & ~info.dataAct & data) != 0;
}

/// Before its first pass it is still in its queue.
sEntry& capture_of(const sAlgoControlChDescr& d) {
    return d.held[true] != nullptr ? *d.held[true] : *d.queue[STILL_FRAME]->PeekByIndex(0);
}

/// The second scaler can't make its output and the pyramid's base in one go: the output is too
/// large, or would lose every second row of its chroma. The step for that reads the output, which
/// must have chroma, and not be compressed.
bool PyramidNeedsExtraPass(const sAlgoControlChDescr& d, const sMetaData& meta) {
    const BESParams& bes = d.paramBES;
    const sBTRect& crop = meta.zoom.windows.outputCrop[1];
    const bool can_be_halved = bes.output[1].outWidth >= 256 && bes.output[1].outHeight >= 128;
    return bes.pyrEnableChroma && bes.outEnable[1] && !bes.output[1].cmpEnable && can_be_halved &&
           bes.output[1].outFormat != BES_PROC_OUTPUT_Y &&
           (bes.output[1].outFormat == BES_PROC_OUTPUT_YCC422_2PLANE ||
            bes.output[1].outWidth > crop.width / 2 || bes.output[1].outHeight > crop.height / 2);
}

void MultiStepInfoInit(sAlgoControlChDescr& d, const sMetaData& meta, bool bGenHuemap) {
    const eMultiStepMode mode{meta.proc.msMode};
    const bool skips = mode == MULTI_STEP_MODE_PYRAMID && !bGenHuemap;
    d.currMultiStepInfo = {mode, skips ? PICTURE_STEP : HUEMAP_GENERATION_STEP, meta.frameCount,
                           true};
    d.bMultiStepPrep = true;
    PELLUM_ALGO(d.shared->dbgTopicLevel[TOPIC_MULTI_PASS],
                " ch=%ld, frame=%d, s=%d, msMode=%d, bGenHuemap=%d", d.channel, meta.frameCount,
                d.currMultiStepInfo.stepId, mode, bGenHuemap);
}

} // namespace

void algo::MultiPassInfoInit(sAlgoControlChDescr& d, sMetaData& meta) {
    MultiPassInfo& info = d.currMultiPassInfo;
    const eMultiPassMode mode = pass_mode_of(meta);
    const bool flash = mode == MULTI_PASS_MODE_FLASH_CAPTURE;
    const bool keeps_raw = passes_of(meta).multiPassCapture || mode == MULTI_PASS_MODE_CAPTURE;
    PELLUM_ALGO(d.shared->dbgTopicLevel[TOPIC_MULTI_PASS], " mpMode=%d, frame=%d, bNokraRawCap=%d",
                mode, meta.frameCount, keeps_raw);
    info = {};
    info.mpMode = mode;
    info.passId = keeps_raw ? 0 : 1;
    info.frameCount = meta.frameCount;
    info.bOnGoing = true;
    if (flash && meta.syncTag.msEnabled) info.syncTag = meta.syncTag.tag;
    if (flash) info.framesLit = meta.flash.mainFlashFired;
    const u32 tables = d.paramNoiClr.ltm.new_ones_come() ? u32{PASS_DATA_LTM} : 0;
    if (mode >= MULTI_PASS_MODE_FLASH_CAPTURE) info.dependency[2] = tables;

    if (flash) {
        if (passes_of(meta).secondBracketForm) {
            // Such a still waits for no white balance of its own, but keeps its frame's.
            d.awbData = meta.awb;
            d.awbData.frameCount = meta.frameCount;
            d.awbData.syncTag = meta.syncTag.tag;
        }
        if (belongs_to(d.awbData, info.frameCount, info.syncTag, info.framesLit))
            take_white_balance(meta, d.awbData);
        else if (!d.bAWBSuspend)
            info.dependency[1] = PASS_DATA_AWB;
        info.dependency[3] = d.paramNoiClr.bUseLtmRgbGTC ? tables : u32{PASS_DATA_TONE_CURVE};
    }
    if (mode == MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE)
        PELLUM_ALGO(d.shared->dbgTopicLevel[TOPIC_REFLOW],
                    " Reflow: pChInfo->awbData.frameCount %u, current frameCount %u",
                    d.awbData.frameCount, meta.frameCount);
    const bool reflowed =
        d.awbData.frameCount != INVALID_FRAME_COUNT && d.awbData.frameCount >= meta.frameCount;
    if (mode == MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE && meta.tm.bGenerateReflowAWB &&
        !d.bAWBSuspend && !reflowed)
        info.dependency[1] = PASS_DATA_AWB;
    info.dataExp = info.dependency[info.passId];
}

bool algo::StepsBegin(sAlgoControlChDescr& d, sMetaData& meta) {
    if (meta.proc.genPyramid && !d.paramBES.bVIOReplay && PyramidNeedsExtraPass(d, meta)) {
        meta.proc.msMode = MULTI_STEP_MODE_PYRAMID;
        meta.proc.stepCount = maxSteps[MULTI_STEP_MODE_PYRAMID];
    }
    if (meta.proc.msMode != MULTI_STEP_MODE_NONE) MultiStepInfoInit(d, meta, meta.proc.bGenHuemap);
    return d.bMultiStepPrep;
}

void CAlgoControl::ChannelMultiPassProcessInit(Descr& d, const Frame& frame) {
    sMetaData& meta = frame.meta;
    if (d.bMultiPassPrep) {
        const MultiPassInfo& info = d.currMultiPassInfo;
        sMultiPassProcessing passes = passes_of(meta);
        passes.passId = info.passId & 15;
        passes.firstPass = info.passId == 0;
        meta.tm.multiPass = passes.word();

        // A frame that keeps its pedestal has its hue map made a pass earlier.
        const bool early = d.in_pass(MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE, 1) &&
                           meta.proc.msMode == MULTI_STEP_MODE_HUEMAP;
        if (meta.proc.msMode != MULTI_STEP_MODE_NONE && !d.currMultiStepInfo.bOnGoing &&
            (early || info.passId == picture_pass(info.mpMode)))
            MultiStepInfoInit(d, meta, false);
    }
    meta.proc.stepId = static_cast<u8>(d.currMultiStepInfo.stepId);
}

void CAlgoControl::ProcInputLTM(Descr& d, CBuffer* buffer, eFrameKind madeFor) {
    constexpr u32 most_ahead = 20;
    const auto* const pLTMLuts = record_in<sLTMMetaDataBuffer>(buffer);
    PELLUM_CHECK(ASSERT, pLTMLuts);
    const sLTMMetaData& tables = pLTMLuts->meta;
    NoiClrParams& noi = d.paramNoiClr;
    MultiPassInfo& info = d.currMultiPassInfo;

    // A preview of the same frame has the capture's number, but may show its other exposure.
    const bool own = madeFor == FRAME_KIND_STILL && tables.frameCount == info.frameCount,
               missed = tables.frameCount > u64{info.frameCount} + most_ahead;
    if (awaits(d, PASS_DATA_LTM) && tables.valid && (missed || own)) {
        if (missed)
            PELLUM_ALGO_ERROR(debugLevel_, "expected LTM data for frame=%d (%d) is missed!!",
                              info.frameCount, tables.frameCount);
        // They may be older than the host's wish for a curve in them.
        info.ltmBuf = HeldBuffer::Share(buffer);
        if (info.mpMode != MULTI_PASS_MODE_FLASH_CAPTURE)
            LtmTablesReport(d, Frame(capture_of(d)).host, *pLTMLuts, true);
        return PassDataArrived(d, PASS_DATA_LTM);
    }
    // A lock that has begun without any takes the first.
    if (noi.ltm.stopped || (noi.ltmLocked && noi.ltm.ltmBuf)) return;
    noi.ltm.ltmBuf = HeldBuffer::Share(buffer);
    noi.ltm.bNewLtmBuf = true;
    if (!tables.rgbToneCurveValid) return;
    noi.rgbToneBuf.Release();
    noi.toneCurveFrame = tables.frameCount;
}

void CAlgoControl::ProcInputToneCurve(Descr& d, CBuffer* buffer, std::span<const std::byte> extra) {
    sToneCurveExtraInfo info = {};
    std::memcpy(&info, extra.data(), std::min(extra.size(), sizeof(info)));
    NoiClrParams& noi = d.paramNoiClr;
    const bool awaited =
        awaits(d, PASS_DATA_TONE_CURVE) && info.frameCount == d.currMultiPassInfo.frameCount;
    if (record_in<sToneCurveMetaData>(buffer) == nullptr) {
        if (awaited)
            PELLUM_ALGO_ERROR(debugLevel_, "ch=%ld,No ToneCurve updated for frame=%d", d.channel,
                              info.frameCount);
    } else {
        // The next curve is made once a request names this one.
        noi.toneCurveSequence = info.sequence;
        if (awaited) {
            d.currMultiPassInfo.toneCurveBuf = HeldBuffer::Share(buffer);
        } else if (!noi.ltmLocked || !(noi.rgbToneBuf || noi.takenOver)) {
            noi.takenOver.reset();
            noi.rgbToneBuf = HeldBuffer::Share(buffer);
            noi.toneCurveFrame = info.frameCount;
        }
    }
    if (awaited) PassDataArrived(d, PASS_DATA_TONE_CURVE);
}

void CAlgoControl::ProcInputAWB(Descr& d, const sAWBMetaData* pAwb) {
    PELLUM_CHECK(ASSERT, pAwb);
    WhiteBalanceArrived(d, *pAwb);
    // Either rear camera may lose the lead under its own flash or burst, and measures to its end.
    if (pAwb->bStatsSlave && &shared_->master() != &d)
        WhiteBalanceArrived(shared_->master(), *pAwb);
}

void CAlgoControl::WhiteBalanceArrived(Descr& d, const sAWBMetaData& awb) {
    const MultiPassInfo& info = d.currMultiPassInfo;
    d.awbData = awb;
    if (!awaits(d, PASS_DATA_AWB) ||
        !belongs_to(awb, info.frameCount, info.syncTag, info.framesLit))
        return;
    sMetaData& meta = metadata_of(capture_of(d));
    if (info.mpMode == MULTI_PASS_MODE_FLASH_CAPTURE)
        take_white_balance(meta, awb);
    else
        ReplaceAWBwithOneFrame(meta, awb, shared_->dbgTopicLevel[TOPIC_REFLOW]);
    PassDataArrived(d, PASS_DATA_AWB);
}

void CAlgoControl::PassDataForgo(Descr& d, std::uint32_t data) {
    for (u32& each : d.currMultiPassInfo.dependency)
        each &= ~data;
    if (awaits(d, data)) PassDataArrived(d, data);
}

void CAlgoControl::PassDataArrived(Descr& d, std::uint32_t data) {
    d.currMultiPassInfo.dataAct |= data;
    PELLUM_MESSAGE(shared_->dbgTopicLevel[TOPIC_MULTI_PASS], "frame=%d, pin=%ld matched!",
                   d.currMultiPassInfo.frameCount, long{std::countr_zero(data)});
    ContinueCapture(d);
}

/// Starts a capture's next pass if it has all that it has waited for. A channel that is busy is
/// asked again when a job ends.
bool CAlgoControl::ContinueCapture(Descr& d) {
    const MultiPassInfo& info = d.currMultiPassInfo;
    if (!info.bOnGoing || info.dataExp != info.dataAct || d.currMultiStepInfo.bOnGoing ||
        State(d) != ALGOCTRL_READY)
        return false;
    if (d.held[true] == nullptr) d.held[true] = d.queue[STILL_FRAME]->GetBuffRef();
    Event(d, ALGOCTRL_PROCESS_NEXT_PASS);
    return true;
}
