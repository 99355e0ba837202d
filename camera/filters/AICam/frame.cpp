// A frame's way through the filter, and the network that finds faces.

#include "arch/saturate.h"
#include "camera/bases/post.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CServices.h"
#include "camera/filters/AICam/Resource.h"
#include "camera/filters/AICam/diagnostics.h"
#include "camera/records/metadata.h"

#include <cmath>

namespace {

/// In quarter turns, from how the device is held.
std::uint32_t orientation_of(std::size_t channel) {
    const CMotionService* const motion = CMotionService::instance;
    _sVector3d gravity = {};
    if (motion == nullptr || motion->GetGravityByTs(0, &gravity, true) != 0) return 0;
    const auto [x, y, z] = gravity;
    if (std::abs(x) <= std::abs(y)) return y < 0 ? 1 : 3;
    const bool facesUser = CServices::GetCameraOrientationByChannelId(channel) != 0;
    return (x < 0) == facesUser ? 2 : 0;
}

} // namespace

/// Counts the frame.
bool CAICamProcKesto1::IsWanted(ControlBlock& cb) const {
    cb.lastFrameTime = IspTimeCodeGet();
    if (cb.framesIn++ == 0) cb.startTime = cb.lastFrameTime;
    if (cb.bypass) {
        PELLUM_MESSAGE(debugLevel_, "AiCam dummy mode: release buffer %.3fms",
                       double(cb.lastFrameTime - cb.startTime) / ISP_TIME_CODES_PER_MS);
        return false;
    }
    if (cb.frameDecimation == 0 || cb.framesIn % cb.frameDecimation != 0) return true;
    PELLUM_MESSAGE(debugLevel_, "Kesto frame decimation");
    return false;
}

void CAICamProcKesto1::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                       std::size_t size, void* extra) {
    const std::size_t ch = InputPinChannel(pin);
    PELLUM_CHECK_TEXT(ASSERT, "nChannelId < pRes->numChls", ch < numChls);
    ControlBlock& cb = pCBlks[ch];
    Resource& it = *pRes;
    for (std::size_t i = 0; i < count; ++i) {
        HeldBuffer held(buffers[i]);
        if (i < AICAM_BUF_TOT) it.refs[i] = std::move(held);
    }
    const auto release = [&](std::uint32_t frame) {
        for (HeldBuffer& held : it.refs)
            held.Release();
        Trace(AICAM_TRACE_RELEASED, frame);
    };
    const auto info =
        size >= sizeof(sFrameExtraInfo) ? camera::load<sFrameExtraInfo>(extra) : sFrameExtraInfo{};
    const HeldBuffer &luma = it.refs[AICAM_BUF_PYRY], &chroma = it.refs[AICAM_BUF_PYRUV];
    if (luma) ++it.framesSeen;
    if (cb.bypass) PrintBuffers(it.refs, info, debugLevel_);
    if (!IsWanted(cb)) return release(0);

    const auto* const meta = it.refs[AICAM_BUF_META].as<sMetaData>();
    const std::uint32_t frame = meta != nullptr ? meta->frameCount : 0;
    if (count != AICAM_BUF_TOT || meta == nullptr || !luma) {
        PELLUM_ERROR(debugLevel_, "AICam: wrong input %zu %p", count, static_cast<void*>(buffers));
        PELLUM_ERROR(debugLevel_, "AICam: fr %d invalid inputs", frame);
        return release(frame);
    }
    if (!chroma) {
        PELLUM_WARNING(debugLevel_, "AICam: got a null AICAM_BUF_PYRUV");
        PELLUM_WARNING(debugLevel_, "AICam frSkip BYPASS fr %d", frame);
        return release(frame);
    }
    it.meta.Initialize(*meta, debugLevel_);
    if (info.pyramidLevels <= AcV1FrameInput::numLevels || // a level's chroma is the next plane
        it.input.Initialize(*luma.get(), *chroma.get(), info.bTwoBytes, info.width, info.height,
                            debugLevel_) != 0 ||
        (cb.offlineEvalMode != 0 && ReplayLoad(ch) != 0) ||
        it.input.DetectionLevel() == AcV1FrameInput::numLevels) {
        PELLUM_ERROR(debugLevel_, "AICam: fr %d invalid inputs", frame);
        return release(frame);
    }
    it.meta.AcquireKestoMeta(buffPool_[pools_.index(ch, 0, 0)], cb.metaEnableReplay);
    if (debugLevel_ >= 30)
        CLogger::Debug("MSG: ", nullptr, 0,
                       "frNew %d Q %d pin %zu ch %zu attrEn %d trkEn %d DAOnly %d", frame,
                       inited ? 0 : -1, pin, ch, cb.enableAttr, cb.enableTrk, cb.enableDaOnly);
    Trace(AICAM_TRACE_FRAME, frame);
    if (frame != cb.lastFrameNumber + 1)
        PELLUM_MESSAGE(debugLevel_, "Discrete frames  %d %d", frame, cb.lastFrameNumber);
    cb.lastFrameNumber = frame;
    ++cb.framesAccepted;

    SetFrameInfo(cb, ch);
    AcV1WindowInfo(ch, frame, debugLevel_);
    FindFaces(cb, ch);
    FrameDone(cb, ch);
    release(frame);
}

void CAICamProcKesto1::SetFrameInfo(const ControlBlock& cb, std::size_t ch) {
    Resource& it = *pRes;
    const std::uint32_t width = cb.testBitPerfect ? kAICamV1DetInputWidth : it.input.detWidth,
                        height = cb.testBitPerfect ? kAICamV1DetInputHeight : it.input.detHeight,
                        orientation = orientation_of(ch);
    it.detControl = {width, height, orientation};
    it.trkControl = {width, height, it.input.pyr, orientation, 0, 0, 0};
    it.attrControl = {width, height, it.input.pyr, orientation};
    if (debugLevel_ >= 40)
        CLogger::Debug("MSG: ", nullptr, 0, "orientation %d (%d %d)", orientation, height, width);
}

/// Whatever goes wrong with the link leaves a frame without faces.
void CAICamProcKesto1::FindFaces(ControlBlock& cb, std::size_t ch) {
    Resource& it = *pRes;
    it.result = {};
    const bool follows = cb.enableTrk != 0 && cb.testBitPerfect == 0;
    const bool goesOn = std::exchange(cb.isTracking, false);
    if (Enable() < 0) return;

    if (it.pCtn[ch]->daOnly != (cb.enableDaOnly != 0)) {
        StartNodes(ch);
        ShowBuffers(ch);
    }
    AcV1AlgorithmContainer& nodes = *it.pCtn[ch];
    // Before the schedule is asked, so that the detector runs.
    if (std::exchange(cb.restartTrk, false) || (follows && !goesOn)) nodes.RestartTrk();
    if (cb.offlineEvalMode != 0 && ReplayRestoreTracker(cb, ch) != 0) return;
    AcTrkV1DetScheduleInfo schedule = {};
    const int ret = nodes.TrkGetDetScheduleInfo(schedule);
    PELLUM_CHECK(ASSERT, ret == 0);
    // The schedule is the tracker's, and stands still without it.
    const bool runDet = !follows || schedule.isDetRunningThisFrame != 0;
    if (debugLevel_ >= 40)
        CLogger::Debug("MSG: ", nullptr, 0, "[%d] det %d trk %d trk %d dta %d ", cb.scheduleCounter,
                       runDet, follows, cb.enableTrk, cb.enableDaOnly);
    ++cb.scheduleCounter;

    const bool is_whole = (!runDet || Detect(cb, ch)) && (!follows || Track(cb, ch, runDet)) &&
                          (cb.enableAttr == 0 || Describe(cb, ch));
    cb.isTracking = follows && is_whole;
    if (!is_whole) it.result = {};
}

bool CAICamProcKesto1::Detect(ControlBlock& cb, std::size_t ch) {
    Resource& it = *pRes;
    const Resource::Buffers& buffers = it.buffers;
    const std::uint32_t frame = it.meta.FrameNumber();
    {
        const NeuralLink::Use use(it.link);
        if (!use) return false;
        Trace(AICAM_TRACE_DET_PRE, frame);
        it.profile.startNode(PROFILE_DET_PRE, "DetPre");
        const std::uint32_t l = it.input.DetectionLevel();
        const std::uint32_t width = it.input.pyr.widths[l], height = it.input.pyr.heights[l];
        const float ratio = it.input.IsWide() ? float(width) / float{kAICamV1DetInputWidth}
                                              : float(height) / float{kAICamV1DetInputHeight};
        const auto step = arch::saturate<std::uint16_t>(ratio * 16384);
        const std::uint16_t half = step >> 1;
        it.Cut({1, static_cast<std::uint8_t>(l), width, height, 0, 0, kAICamV1DetInputWidth,
                kAICamV1DetInputHeight, 0, 0, 0, 0, step, half, step, half},
               buffers.detInput, "CVPipeOp");
        it.profile.stopNode(PROFILE_DET_PRE);
        NoteTestVectors(cb.unitTestInput != 0);
        if (cb.loadExternalArgb != 0) LoadExternalInput();
        if (cb.saveInputCount != 0) DumpInput(cb);
        it.meta.SaveResult(it.result, KESTO_AC_RESULT_DET_PRE);
        Trace(AICAM_TRACE_DET_PRE_DONE, frame);
    }

    Trace(AICAM_TRACE_DET_NET, frame);
    if (!it.link.Run(AC_V1_NET_UID_DET, {buffers.intermediate, buffers.detInput, buffers.detOutput},
                     0, frame, cb.errorNotify != 0))
        return false;
    Trace(AICAM_TRACE_DET_NET_DONE, frame);
    it.profile.updateNode(PROFILE_DET_NET, "SSD Net Full", it.link.netTime);

    const NeuralLink::Use use(it.link);
    if (!use) return false;
    Trace(AICAM_TRACE_DET_POST, frame);
    it.profile.startNode(PROFILE_DET_POST, "Det Post");
    {
        const std::uint64_t size = it.link.mInfo[AC_V1_NET_UID_DET].outputBufSize;
        const CachedView output(buffers.detOutput, size);
        it.pCtn[ch]->PostProcess(
            it.detControl, it.result,
            {output.address, static_cast<std::uint32_t>(size), detection_outputs});
    }
    it.profile.stopNode(PROFILE_DET_POST);
    if (debugLevel_ >= 40)
        CLogger::Debug("MSG: ", nullptr, 0, "Detector found %d faces (pre-trk)",
                       it.result.numObjects);
    if (cb.saveIntermediateOutput != 0) DumpOutputs(ch);
    if (cb.appendCornerFaces != 0) AppendCornerFaces();
    NoteTestVectors(cb.testBitPerfect != 0);
    it.meta.SaveResult(it.result, KESTO_AC_RESULT_DET_POST);
    Trace(AICAM_TRACE_DET_POST_DONE, frame);
    return true;
}

void CAICamProcKesto1::FrameDone(const ControlBlock& cb, std::size_t ch) {
    constexpr int patience = 20;
    Resource& it = *pRes;
    if (cb.testBitPerfect == 0) it.meta.ReportROI(it.result, ch);
    AcV1PrintResult(it.result, debugLevel_);
    it.input.Info(debugLevel_);
    it.profile.startNode(PROFILE_META, "MetaWrite");
    sCIspFDProcMsgExtraInfo extra = {};
    if (it.meta.WriteResult(it.result, extra, ch) == 0) {
        it.meta.WriteReplayData(it.input);
        CBuffer* const output = it.meta.fdMeta.get();
        output->PayloadSet(it.meta.PayloadSize());
        if (output->Cached()) output->WriteBackSet(true);
        if (cb.offlineEvalMode != 0) ReplaySave();
        const auto post = [&] {
            return cb.testBitPerfect != 0 ||
                   camera::post_buffers(outputPipe_[out_.index(ch, 0, 0)], deliveredMessages_,
                                        {output}, extra);
        };
        int waited = 0;
        while (!post() && ++waited < patience)
            pellum::port::sleep(1);
        if (waited == patience)
            PELLUM_WARNING(debugLevel_, "KESTO: meta post failed, wait[%d]", patience);
        it.meta.fdMeta.Release();
    }
    it.profile.stopNode(PROFILE_META);
    if (debugLevel_ >= 30)
        CLogger::Debug("MSG: ", nullptr, 0, "frDone %d faces", it.result.numObjects);
}
