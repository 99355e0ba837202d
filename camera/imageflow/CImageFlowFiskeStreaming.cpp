// In which order filters and their channels start and stop.

#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/trace.h"
#include "camera/devices/CImageSensor.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/filters.h"

using namespace imageflow;

// --- the tasks -----------------------------------------------------------------------------------

// The controller starts autofocus and local tone mapping, when it configures a channel.
int CImageFlowFiske::Start() {
    PELLUM_ENTER(debugLevel_, " ");
    const sImageFlowBackEnd& b = backEnd_;
    for (std::size_t ch = 0; ch < chTot_; ++ch)
        ICGet(ch)->Start();
    CIOObject* const order[] = {hAEBCAM_,      hAEFCAMRGB_,   hAEFCAMIR_,     hAWBFCAMRGB_,
                                hAWBBCAM_,     b.hSink,       b.hPDAF,        b.mpAlgoControl,
                                b.mpVideoFlow, b.mpStillFlow, b.hTimeMachine, b.hPDEProc,
                                b.hKeypoint,   b.hFDDcnProc,  b.hADDcnProc,   b.hAICamProc,
                                b.hVioProc,    b.hUserAgent,  b.hFOD,         hLensController_};
    for (CIOObject* const filter : order)
        if (filter != nullptr) filter->Start();
    PELLUM_EXIT(debugLevel_, " ");
    return 0;
}

// The lens controller goes on until TearDown(). Algorithm control stops before the flows: it would
// wait for one that has stopped to take a picture of the host's.
int CImageFlowFiske::Stop() {
    const sImageFlowBackEnd& b = backEnd_;
    for (std::size_t ch = 0; ch < chTot_; ++ch)
        ICGet(ch)->Stop();
    CIOObject* const order[] = {hAEBCAM_,      hAEFCAMRGB_,   hAEFCAMIR_,      hAWBBCAM_,
                                hAWBFCAMRGB_,  hAFDualPrime_, b.mpAlgoControl, b.mpVideoFlow,
                                b.mpStillFlow, b.hPDAF,       b.hSink,         b.hTimeMachine,
                                b.hPDEProc,    b.hKeypoint,   b.hFDDcnProc,    b.hADDcnProc,
                                b.hAICamProc,  b.hVioProc,    b.hUserAgent,    b.hFOD};
    for (CIOObject* const filter : order)
        if (filter != nullptr) filter->Stop();
    if (descrCommon_ != nullptr) ReleaseRequestedBuffers(~std::uint64_t{0});
    return 0;
}

// --- modes ---------------------------------------------------------------------------------------

void CImageFlowFiske::StreamingModeSet(std::size_t ch, eImageFlowStreamingMode mode,
                                       bool dualStatPipe, bool statsM2M) {
    Channel(ch).flowStreamingMode = mode;
    Channel(ch).bStatsM2M = statsM2M;
    PELLUM_TRACE(debugLevel_, " CImageFlowFiske::ch=%ld, mode=%d, dualStatPipe=%d", ch, mode,
                 dualStatPipe);

    const bool through_memory = mode != IMAGEFLOW_STREAMING_OTF;
    const eBankOpMode frames = through_memory ? BANK_OP_MODE_DUAL : BANK_OP_MODE_SINGLE;
    const eBankOpMode statistics = mode == IMAGEFLOW_STREAMING_DMA ? BANK_OP_MODE_SINGLE : frames;
    backEnd_.hTimeMachine->RegisterBankOpModeSet(ch, frames);
    if (through_memory) ICGet(0)->RegisterBankOpModeSet(ch, frames);
    FEStatGet(ch)->RegisterBankOpModeSet(statistics);
    if (dualStatPipe) FEStatGet(Partner(ch))->RegisterBankOpModeSet(statistics);
    if (!through_memory) ICGet(0)->RegisterBankOpModeSet(ch, frames);
}

int CImageFlowFiske::StatAlgoControlEnable(std::size_t ch, bool m2m) {
    const sImageFlowChDescrFiske& fiske = Fiske(ch);
    CAlgoControl* const control = backEnd_.mpAlgoControl;
    const std::uint8_t own = StatsPipeOf(ch), other = own ^ 1;
    const auto channel = static_cast<std::uint32_t>(ch);
    if (m2m) {
        PELLUM_MESSAGE(debugLevel_, "ch %zu, Use M2M mode, Stats pipe %d", ch, own);
        fiske.hAlgoCtrlFEStat->InitHandle(control, nullptr, nullptr, channel, own);
    } else {
        PELLUM_MESSAGE(debugLevel_, "ch %zu, Use OTF mode, Stats pipe %d", ch, own);
        fiske.hAlgoCtrlFEStat->InitHandle(nullptr, nullptr, fiske.hFEStat, channel, own);
    }
    control->StatEnable(ch, own, m2m);
    return control->StatEnable(ch, other, false);
}

int CImageFlowFiske::Reset(std::size_t ch) {
    CImageFlow::Reset(ch);
    if (backEnd_.mpAlgoControl != nullptr) HostPicturesAwait(ch); // a sleep may follow
    return Wrapper(ch).ChannelReset(ch);
}

// --- a channel -----------------------------------------------------------------------------------

void CImageFlowFiske::StartAll(std::size_t ch, Filters filters) const {
    for (const eImageFlowFilter filter : filters) {
        const int rc = NodeGet(ch, filter).Start(ch);
        PELLUM_CHECK(ASSERT, rc == 0);
    }
}

void CImageFlowFiske::StopAll(std::size_t ch, Filters filters) const {
    for (const eImageFlowFilter filter : filters)
        NodeGet(ch, filter).Stop(ch, stopLimit);
}

/// What jobs of the host's have left running begins anew with a stream, but keeps what is set for
/// it.
void CImageFlowFiske::StartAlgoControl(std::size_t ch) const {
    if (!Channel(ch).gpActive || !backEnd_.mpAlgoControl->IsChannelStarted(ch))
        StartAll(ch, {FILTER_ALGOCONTROL});
    StartAll(ch, {FILTER_VIDEOFLOW, FILTER_STILLFLOW});
}

// Consumers start before the capture filter does. What general processing keeps running isn't
// started again, but for the history, which goes by the stream's frame numbers and its pairing.
int CImageFlowFiske::ChannelStart(std::size_t ch, eStreamingMode mode) {
    sImageFlowChDescr& channel = Channel(ch);
    const sImageFlowChDescrFiske& fiske = Fiske(ch);
    PELLUM_TRACE(debugLevel_, " ch=%ld, mode=%d", ch, mode);
    if (!channel.bStreaming) ++chStartedCount_;
    PELLUM_CHECK(ASSERT, chStartedCount_ <= chTot_);
    if (CROIService* const regions = CROIService::instance)
        regions->ResetROIByChannel(static_cast<std::uint32_t>(ch));
    if (!channel.gpActive) StartAll(ch, {FILTER_SINK});

    TracePoint(KTRACE_EVENT_CH_FESTAT_START);
    // Only the place that gathers the statistics knows how large they are.
    const bool from_memory = channel.flowStreamingMode == IMAGEFLOW_STREAMING_M2M;
    if (from_memory || channel.bStatsM2M) StatAlgoControlEnable(ch, true);
    const auto abandon = [&] {
        StreamEnd(ch, false);
        return -1;
    };
    if (StreamBuffersMalloc(ch) != 0) return abandon();
    StartAll(ch, {FILTER_AF, FILTER_FESTAT});
    if (fiske.bUseDualStatPipe) {
        StartAll(Partner(ch), {FILTER_FESTAT});
        if (fiske.bSecondaryStatPipe) StartAll(Partner(ch), {FILTER_AF});
    }
    TracePoint(KTRACE_EVENT_CH_FESTAT_STARTED);
    StartAll(ch, {FILTER_VISRESIZE, FILTER_BLURM, FILTER_FOD, FILTER_DPC, FILTER_TONECURVE});
    if (channel.gpActive)
        StartAll(ch, {FILTER_TIMEMACHINE, FILTER_PDEPROC, FILTER_FDDCN, FILTER_ADDCN, FILTER_VIO});
    else
        StartAll(ch, {FILTER_TIMEMACHINE, FILTER_PDEPROC, FILTER_KEY, FILTER_FDDCN, FILTER_ADDCN,
                      FILTER_VIO, FILTER_USERAGENT});
    StartAll(ch, {FILTER_BEFDPROC});

    TracePoint(KTRACE_EVENT_CH_AlgoCtrl_START);
    StartAlgoControl(ch);
    TracePoint(KTRACE_EVENT_CH_AlogCtrl_STARTED);
    StartAll(ch, {FILTER_LSC, FILTER_PDAF});

    TracePoint(KTRACE_EVENT_CH_IC_START);
    if (mode == STREAMING_MODE_OTF) mode = STREAMING_MODE_DMA_OTF;
    const int result =
        channel.hIC->StreamingModeSet(ch, from_memory ? STREAMING_MODE_SIF_DMA : mode, true);
    StatAlgoControlEnable(ch, from_memory || channel.bStatsM2M);
    const bool streams = channel.hIC->StreamingStart(ch) == 0;
    // Without a sensor, frames come from memory.
    if (!streams && channel.hIC->DevicesGet().sensor != nullptr) return abandon();
    channel.hIC->PostStreamingStart(ch);
    channel.bStreaming = true;

    StartAll(ch, {FILTER_LENSCONTROLLER});
    TracePoint(KTRACE_EVENT_CH_STARTED);
    PELLUM_EXIT(debugLevel_, " ");
    return result;
}

int CImageFlowFiske::CaptureStopLimit(float frameTime) {
    constexpr float frames = 4;
    return std::max(static_cast<int>(frameTime / 1000 * frames), stopLimit);
}

int CImageFlowFiske::ChannelStop(std::size_t ch) {
    if (Channel(ch).bStreaming) StreamEnd(ch, true);
    return 0;
}

/// What is set for a stream that hasn't begun is for the next try. The history and algorithm
/// control would forget it, so they go on.
void CImageFlowFiske::StreamEnd(std::size_t ch, bool begun) {
    sImageFlowChDescr& channel = Channel(ch);
    --chStartedCount_;
    const CImageSensor* const sensor = channel.hIC->DevicesGet().sensor;
    channel.hIC->CaptureStop(ch,
                             CaptureStopLimit(sensor != nullptr ? sensor->OneFrameTimeGet() : 0));

    backEnd_.mpAlgoControl->FDSuspend(true);
    // It forgets its noise reduction with its stream.
    const bool noiseEnds = begun && backEnd_.mpAlgoControl->IsChannelStarted(ch);
    StopFilters(ch, begun);
    channel.bStreaming = false;
    StreamBuffersFree(ch);
    ShareStatistics(ch);
    backEnd_.mpAlgoControl->FDSuspend(false);
    if (CProcWindowService* const windows = CProcWindowService::instance)
        windows->FlushData(static_cast<std::uint8_t>(ch));

    hLensController_->ChannelStop(ch, PELLUM_FOR_EVER);
    if (noiseEnds) ReleaseNoiseBuffers(std::uint64_t{1} << ch);
    ReleasePyramidBuffers(std::uint64_t{1} << ch);
    ReleaseBufForSifr(ch);
    if (channel.gpActive) StartAlgoControl(ch); // the host's raw pictures are developed there
}

// The keypoint filter's channel stays started.
void CImageFlowFiske::StopFilters(std::size_t ch, bool begun) {
    const sImageFlowChDescr& channel = Channel(ch);
    const sImageFlowChDescrFiske& fiske = Fiske(ch);
    StopAll(ch, {FILTER_PDAF, FILTER_LSC, FILTER_AE, FILTER_AWB, FILTER_AF, FILTER_TONECURVE,
                 FILTER_DPC, FILTER_LTM});
    channel.hLTM->DeInit();
    StopAll(ch, {FILTER_FESTAT});
    if (fiske.bUseDualStatPipe) {
        StopAll(Partner(ch), {FILTER_FESTAT});
        if (fiske.bSecondaryStatPipe)
            NodeGet(Partner(ch), FILTER_AF).Stop(Partner(ch), PELLUM_FOR_EVER);
    }
    StopAll(ch, {FILTER_VISRESIZE, FILTER_BLURM, FILTER_FOD});

    CTimeMachine* const history = backEnd_.hTimeMachine;
    history->FlushCapturedFrames(ch);
    if (begun && !channel.gpActive) {
        StopAll(ch, {FILTER_TIMEMACHINE});
    } else {
        history->FlushMasterSlaveSyncFrames(ch);
        if (begun) history->CmdReleaseInternalBuffers(ch);
    }
    if (begun) {
        if (channel.gpActive) {
            // Previews without a buffer would stand before them: no newer one pushes these out.
            backEnd_.mpVideoFlow->Rest(true, ch);
            HostPicturesAwait(ch);
        }
        StopAll(ch, {FILTER_ALGOCONTROL, FILTER_VIDEOFLOW, FILTER_STILLFLOW});
    }
    StopAll(ch, {FILTER_FDDCN, FILTER_ADDCN, FILTER_BEFDPROC, FILTER_PDEPROC, FILTER_VIO});
    if (channel.gpActive) return;
    StopAll(ch, {FILTER_USERAGENT});
    backEnd_.hSink->ChannelStop(ch);
}

// --- the host's own jobs -------------------------------------------------------------------------

int CImageFlowFiske::GeneralProcessStart(std::size_t ch) {
    sImageFlowChDescr& channel = Channel(ch);
    if (!channel.bStreaming && !channel.gpActive) {
        StartAll(ch, {FILTER_SINK});
        StartAlgoControl(ch);
        StartAll(ch,
                 {FILTER_KEY, FILTER_FDDCN, FILTER_ADDCN, FILTER_TIMEMACHINE, FILTER_USERAGENT});
        // A partner's photographs aren't to wait for this camera's.
        backEnd_.hTimeMachine->FlushMasterSlaveSyncFrames(ch);
    }
    channel.gpActive = true;
    return 0;
}

/// A stop gives back what is still raw, as if it were done. A sleep loses what the engine has.
void CImageFlowFiske::HostPicturesAwait(std::size_t ch) const {
    constexpr int ticks_to_next_look = 5;
    const auto any = [&] {
        return backEnd_.hTimeMachine->HasHostRequests(ch) ||
               backEnd_.mpAlgoControl->HasHostPictures(ch);
    };
    for (int ticks = 0; ticks < stopLimit && any(); ticks += ticks_to_next_look)
        pellum::port::sleep(ticks_to_next_look);
}

// The history and algorithm control would forget what the host has set for the next stream, so they
// go on.
int CImageFlowFiske::GeneralProcessStop(std::size_t ch) {
    sImageFlowChDescr& channel = Channel(ch);
    if (!channel.bStreaming) {
        StopAll(ch, {FILTER_USERAGENT, FILTER_KEY});
        backEnd_.hSink->ChannelStop(ch);
    }
    channel.gpActive = false;
    return 0;
}
