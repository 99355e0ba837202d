// The filter's life, and which handler gets what arrives.

#include "camera/filters/AlgoControl/CAlgoControl.h"

#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/bases/intake.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/filters/AICam/wire.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/descriptor.h"
#include "camera/filters/AlgoControl/passes.h"
#include "camera/filters/AlgoControl/slaves.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/make.h"
#include "pellum/objects/CFSM.h"

using namespace algo;

namespace {

/// In place: the groups are too large for a copy on the stack.
template <typename Part>
void renew(Part& part) {
    std::destroy_at(&part);
    ::new (static_cast<void*>(&part)) Part;
}

CBufferPool* static_pool(const char* check, const char* suffix, CObject* parent,
                         std::size_t buffers, std::size_t size) {
    constexpr std::size_t alignment = 64;
    char name[CObject::nameSize];
    return pellum::make<CBufferPoolStatic>(check, parent->NameAppend(name, suffix), parent, buffers,
                                           1, &size, &alignment)
        .release();
}

} // namespace

CAlgoControl::CAlgoControl(const char* name, CObject* parent, int priority, std::size_t queueDepth,
                           std::size_t channels)
    : CAlgoControlCommands(name, parent, priority, channels), chDescr(channels, "chDescr != 0"),
      shared_(pellum::make<Shared>("chDescr != 0")), depth_(queueDepth),
      msgPool(pellum::make<CPool>("msgPool != 0",
                                  static_cast<int>(channels * queueDepth * QUEUE_TOT),
                                  sizeof(sEntry), alignof(sEntry))) {
    PELLUM_CHECK_TEXT(ASSERT, "mpInstance", AlgoMisc::mpInstance != nullptr);
    shared_->chDescr = {chDescr.get(), channels};
    for (const bool still : {false, true}) {
        orderFifo_[still] = pellum::make<CFifo>("orderSyncQ != 0", channels * (queueDepth + 1));
        pOutgoingQ[still] =
            pellum::make<CMsgQueue>("pOutgoingQ != 0", msgPool.get(), this, channels);
    }
    for (std::size_t ch = 0; ch < channels; ++ch) {
        Descr& d = chDescr[ch];
        d.owner = this;
        d.shared = shared_.get();
        d.channel = ch;
        ParamReset(d);
        d.hFSM = MachineCreate(d);
        PELLUM_CHECK(ASSERT, chDescr[ch].hFSM != 0);
        char luxName[nameSize];
        d.pLuxAdaptiveController = pellum::make<CLuxAdaptiveController>(
            "chDescr[ch].paramNoiClr.pLuxAdaptiveController != 0",
            NameAppend(luxName, "LUX_CTRL", int(ch)), this);
        char visName[nameSize];
        d.hVisDrv =
            pellum::make<CVisCtrlDrv>("NULL != chDescr[ch].paramBES.hVisDrv",
                                      NameAppend(visName, NameGet(), int(ch)), this, u32(ch));
        for (auto& queue : d.queue)
            queue = pellum::make<CMsgQueue>("chDescr[ch].queue[INPUT_FRAME] != 0", msgPool.get(),
                                            this, queueDepth);
    }
    shared_->ltmAuxPool = static_pool("ltmAuxPool != 0", "LTMAux", this, 2 * channels, 35328);
    shared_->warperM3BufPool = static_pool("warperM3BufPool != 0", "WarperM3Buf", this, 20, 1728);
}

CAlgoControl::~CAlgoControl() {
    for (Descr& d : shared_->chDescr) {
        CFSM::Instance()->Delete(d.hFSM);
        renew<Parameters>(d);
    }
    for (const auto& fifo : orderFifo_)
        fifo->Flush();
    shared_->sharedToneBuf.Release();
    delete shared_->ltmAuxPool;
    delete shared_->warperM3BufPool;
}

void CAlgoControl::TaskSpawn() {
    constexpr std::size_t stack_size = 10240;
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    signal_ = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, "mpSignalSemas[i] != (SEMA)0", signal_ != 0);
    const SEMA signals[] = {signal_, frameTimer_.Signal(), partnerTimer_.Signal()};
    Spawn(stack_size, std::size(signals), signals, true);
}

void CAlgoControl::ChannelStarted(std::size_t ch) {
    PELLUM_CHECK(ASSERT, chDescr[ch].pFlow != 0);
    PELLUM_CHECK(ASSERT, chDescr[ch].pIspEngClient != 0);
    PELLUM_ALGO(debugLevel_, " ch=%ld", ch);
    chDescr[ch].hVisDrv->StreamReset();
    Event(chDescr[ch], ALGOCTRL_START);
    CMultiFilter::ChannelStarted(ch);
}

void CAlgoControl::ChannelStopped(std::size_t ch) {
    Descr& d = chDescr[ch];
    d.paramBES.outEnable = d.paramBES.outLeftOut = {};
    std::ranges::fill(d.pendingEnable, std::nullopt);
    if (State(d) == ALGOCTRL_RESOURCE_WAITING)
        PELLUM_WARNING(debugLevel_, "ch %zu Unexpected stop invoked while waiting for resource",
                       ch);
    Event(d, ALGOCTRL_STOP);
    for (Drivers::Statistics& stats : d.drivers->stats)
        stats.pipe.ResetDecimationSetting();
    CMultiFilter::ChannelStopped(ch);
}

void algo::ParamReset(sAlgoControlChDescr& d) {
    renew<Parameters>(d);
    if (d.pLuxAdaptiveController) d.pLuxAdaptiveController->Reset();
    d.paramVision.bUseBESforPDEScaling = d.channel == WIDE_CAM_CH;
    CSensorTuningParam* const sensor = CTuningParamService::OfChannel(d.channel);
    d.paramNoiClr.ccmHalfScale = sensor != nullptr && sensor->EnableStaticCLUT();
}

void CAlgoControl::StreamStopParamReset(Descr& d) {
    // A group's own members may lie in its base's padding, so the bases are assigned.
    static_cast<RawStream&>(d.paramRaw) = RawStream();
    static_cast<NoiClrStream&>(d.paramNoiClr) = NoiClrStream();
    static_cast<BESStream&>(d.paramBES) = BESStream();
    static_cast<Stream&>(d) = Stream();
    d.paramManual.ltmChanged = true; // its copy has gone
    d.paramNoiClr.ltmLocked = false; // there are no tables left to stay with

    FrameAwaitAbandon(d);

    Shared& shared = *shared_;
    shared.sharedToneBuf.Release();
    if (d.bInSync) {
        std::ranges::fill(shared.groupBlock, Shared::GroupBlock());
        shared.stillPair = {};
    }
    std::ranges::fill(shared.lastProcessedCh, Shared::no_channel);
    std::ranges::fill(shared.bPDEActive, false);
    shared.processedChMaskStill = 0;
    // Depth may be on for the partner alone, or its frame may have waited since it was.
    const auto in_order = [&](const Descr& it) { return it.orderSync && in_one_pair(it, d); };
    const auto has_frames = [](const auto& ahead) { return ahead->Size() != 0; };
    if (std::ranges::none_of(shared.chDescr, in_order) &&
        std::ranges::none_of(pOutgoingQ, has_frames))
        return;
    for (const auto& fifo : orderFifo_)
        fifo->Flush();
    // The partner's frame has waited for one that won't come.
    for (const auto& ahead : pOutgoingQ)
        while (ahead->Size() != 0)
            OutputBufferToFlow(ahead->GetBuffRef());
    for (Descr& each : shared.chDescr)
        each.orderSync &= !in_one_pair(each, d);
}

void CAlgoControl::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** ref,
                                   std::size_t size, void* extra) {
    Descr& d = chDescr[InputPinChannel(pin)];
    const int state = State(d);
    PELLUM_ALGO(shared_->dbgTopicLevel[TOPIC_IO], " ch=%ld, buffers=%ld, pin=%ld, state=%s",
                d.channel, count, pin, CFSM::GetLabel(d.hFSM));
    PELLUM_CHECK(ASSERT, state == ALGOCTRL_READY || state == ALGOCTRL_RESOURCE_WAITING ||
                             state == ALGOCTRL_GO_WAITING);
    const std::span<CBuffer*> buffers(ref, count);
    CBuffer* const first = count != 0 ? ref[0] : nullptr;

    switch (const std::size_t input = pin % in_.per_channel()) {
    case CALGOCONTROL_INPUT_FRAME:
        PELLUM_CHECK(ASSERT, size >= sizeof(sFrameExtraInfo));
        if (ProcInputFrame(d, buffers, camera::load<sFrameExtraInfo>(extra))) return;
        break;
    case CALGOCONTROL_INPUT_FLOW:
    case CALGOCONTROL_INPUT_FLOW_STILL:
        ProcInputStat(d, input == CALGOCONTROL_INPUT_FLOW_STILL, sFlowBundle::of(first),
                      camera::load<sFlowExtraInfo>(extra));
        break;
    case CALGOCONTROL_INPUT_LTM:
        ProcInputLTM(d, first, camera::take_extra<sFrameExtraInfo>(size, extra).kind);
        break;
    case CALGOCONTROL_INPUT_AWB:
        ProcInputAWB(d, record_in<sAWBMetaData>(first));
        break;
    case CALGOCONTROL_INPUT_TONE_CURVE:
        ProcInputToneCurve(d, first, {static_cast<const std::byte*>(extra), size});
        break;
    case CALGOCONTROL_INPUT_DPC:
        d.paramRaw.dpcParamsBuf = HeldBuffer::Share(first);
        break;
    case CALGOCONTROL_INPUT_HUE_MAP:
        d.paramRaw.hueMap = HeldBuffer::Share(first);
        break;
    case CALGOCONTROL_INPUT_FD:
        PELLUM_CHECK_TEXT(ASSERT, "buffers == 1", count == 1);
        ProcInputFaces(d, first, camera::load<sCIspFDProcMsgExtraInfo>(extra));
        break;
    case CALGOCONTROL_INPUT_FD_CONFIG:
        if (const auto* const it = record_in<sFDPreConfig>(first)) d.paramFD.preConfig = *it;
        break;
    case CALGOCONTROL_INPUT_KEY:
        if (const auto* const it = record_in<sKeypointSetting>(first))
            d.paramVision.keySetting = *it;
        break;
    case CALGOCONTROL_INPUT_RELEASE:
        PELLUM_CHECK_TEXT(ASSERT, "buffers > 0", count > 0);
        if (d.queue[INPUT_FRAME]->Size() != 0) pellum::port::signal(signal_);
        break;
    default:
        PELLUM_CHECK(ASSERT, 0);
    }
    for (CBuffer* const buffer : buffers)
        if (buffer != nullptr) buffer->Release();
}

/// The two rear cameras take each other's faces.
void CAlgoControl::ProcInputFaces(Descr& d, CBuffer* found,
                                  const sCIspFDProcMsgExtraInfo& summary) {
    Post(d, CALGOCONTROL_OUTPUT_FD_SINK, {found}, summary);
    const std::size_t other = d.channel ^ 1;
    if (found == nullptr || !d.bInSync || d.channel > TELE_CAM_CH || other >= in_.channels ||
        !chDescr[other].bInSync || State(chDescr[other]) == ALGOCTRL_IDLE)
        return;
    const Descr& partner = chDescr[other];
    FaceResult result;
    const std::span bytes(static_cast<const std::byte*>(found->DataPointer()), found->Size());
    if (!GenerateSlaveFDResult(d.channel, partner, bytes, result)) return;

    const HeldBuffer copy = HeldBuffer::From(Pool(partner, CALGOCONTROL_POOL_SLAVE_FD));
    if (!copy || copy->Size() < result.size()) return;
    std::memcpy(copy->DataPointer(), &result, result.size());
    copy->PayloadSet(result.size());
    const sCIspFDProcDescr& descr = result.descr;
    Post(partner, CALGOCONTROL_OUTPUT_FD_SINK, {copy.get()},
         sCIspFDProcMsgExtraInfo{summary.frameNumber, descr.frameWidth, descr.frameHeight,
                                 descr.faceCount});
}

void CAlgoControl::DataProcessor(std::size_t, std::size_t size, void* data) {
    std::memcpy(&shared_->fod, data, std::min(size, sizeof(shared_->fod)));
    for (Descr& d : shared_->chDescr)
        d.fodPending = d.fodPending || d.bInSync;
}

void CAlgoControl::FrameAwait() {
    constexpr std::uint32_t milliseconds = 1000;
    frameTimer_.Start(milliseconds);
    CmdDeferringRequest();
}

void CAlgoControl::FrameAwaitAbandon(Descr& d) {
    if (std::exchange(d.goAwaitsFrame, false)) {
        PELLUM_ALGO_ERROR(debugLevel_, "ch=%ld has no frame that waits", d.channel);
        d.goGiven = false;
        CmdAbandon();
    }
    for (Drivers::Statistics& stats : d.drivers->stats)
        if (std::exchange(stats.pipe.colorHistDestination, nullptr) != nullptr) CmdAbandon();
    // Whatever comes next has the change.
    if (std::exchange(d.changeAwaited, false)) CmdAcknowledge();
}

int CAlgoControl::SignalProcessor(SEMA semaphore) {
    if (semaphore == frameTimer_.Signal()) {
        for (Descr& d : shared_->chDescr)
            if (d.drivers) FrameAwaitAbandon(d);
        return 0;
    }
    if (semaphore == partnerTimer_.Signal()) {
        LatePartnerForget(*shared_);
        for (Descr& d : shared_->chDescr)
            StartWaiting(d);
        return 0;
    }
    PELLUM_CHECK_TEXT(ASSERT, "0", semaphore == signal_);
    for (Descr& d : shared_->chDescr)
        if (State(d) == ALGOCTRL_READY && d.queue[INPUT_FRAME]->Size() != 0 &&
            StartOfFrameInit(d, false))
            Event(d, ALGOCTRL_BUFFER);
    return 0;
}

bool CAlgoControl::HasHostPictures(std::size_t channel) const {
    return chDescr[channel].hostPictures != 0;
}

CPipe* CAlgoControl::Output(const Descr& d, eCAlgoControlOutput pin) const {
    return outputPipe_[out_.index(d.channel, 0, pin)];
}

CBufferPool* CAlgoControl::Pool(const Descr& d, eCAlgoControlPool slot) const {
    return buffPool_[pools_.index(d.channel, 0, slot)];
}

void CAlgoControl::BuffRefFree(sEntry* entry) {
    if (entry == nullptr) return;
    auto& message = entry->entry.buffRef;
    for (CBuffer* const buffer : std::span(message.ref, message.buffers))
        if (buffer != nullptr) buffer->Release();
    msgPool->Return(entry);
}

void CAlgoControl::TopicLevelsSet(const Descr& d) {
    const bool passes = d.currMultiPassInfo.bOnGoing;
    const std::pair<Topic, bool> by_bit[] = {
        {TOPIC_FRAME, d.bStillCap || passes},
        {TOPIC_MULTI_PASS, passes || d.currMultiStepInfo.bOnGoing},
        {TOPIC_CMD, true},
        {TOPIC_IO, true},
        {TOPIC_GDC, true},
        {TOPIC_DEPTH, true},
        {TOPIC_REFLOW, true},
        {TOPIC_NEG_STATS, true}};
    Shared& shared = *shared_;
    shared.debugLevel = debugLevel_;
    for (u32 bit = 0; const auto& [topic, applies] : by_bit) {
        const bool raised = (shared.dbgTopicMask >> bit++ & 1) && applies;
        shared.dbgTopicLevel[topic] = !raised ? debugLevel_ : topic == TOPIC_NEG_STATS ? 255 : 200;
    }
}

/// Stills get the fastest clock.
void CAlgoControl::ISPPowerControl() const {
    constexpr std::size_t fixed_clock_argument = 5;
    std::uint32_t fixed = 0;
    CEnvironment::instance->BootArg(fixed_clock_argument, &fixed);
    CSystemConfigurator* const system = CSystemConfigurator::Instance();
    if (system == nullptr || fixed != 0) return;
    if (stillCaptureInQueue != 0)
        system->PMPFrequencyRequest(ISP_CLOCK_VNOM);
    else
        system->PMPFrequencyRequestDefault();
}

int CAlgoControl::Info() const {
    constexpr std::size_t ticks_for_the_log = 2;
    CMultiFilter::Info();
    pellum::port::sleep(ticks_for_the_log);
    const PellumPrinter print = Outputter();
    int rc = print("Vnom=%d, stillInQ=%d,outGoingQ=%d,%d\n", stillCaptureInQueue != 0,
                   stillCaptureInQueue, int(pOutgoingQ[0]->Size()), int(pOutgoingQ[1]->Size()));
    for (const Descr& d : shared_->chDescr) {
        const RawParams& raw = d.paramRaw;
        const NoiClrParams& noi = d.paramNoiClr;
        const MultiPassInfo& pass = d.currMultiPassInfo;
        const MultiStepInfo& step = d.currMultiStepInfo;
        print("\n  CH %d\n", int(d.channel));
        CFSM::Log(d.hFSM, print);
        pellum::port::sleep(ticks_for_the_log);
        print("  bufRecvd=%ld, stillReq=%d, frameDropped=%d, orderSync=%d\n", d.bufRecvd,
              int(d.stillReq), int(d.frameDropped), d.orderSync);
        print("  QueueSize:IN=%d,STILL=%d,SENT=%d\n", int(d.queue[INPUT_FRAME]->Size()),
              int(d.queue[STILL_FRAME]->Size()), int(d.queue[SENT_FRAME]->Size()));
        print("  SBS=%d,fscl=%d,stats0En=%d,stats1En=%d,camProcMode=%d\n", raw.bSBSEnabled,
              raw.bFSCL, d.paramStat[0].bEnable, d.paramStat[1].bEnable, d.camProcMode);
        print("  mpMode=%d,frame=%d,passId=%d,dataExp=%#x,dataAct=%#x,going=%d\n", pass.mpMode,
              pass.frameCount, pass.passId, pass.dataExp, pass.dataAct, pass.bOnGoing);
        print("  msMode=%d,frame=%d,stepId=%d,going=%d\n", step.msMode, step.frameCount,
              step.stepId, step.bOnGoing);
        print("  DPCEn=%d,MBNR HW En=%d,%d DualRscl=%d\n", raw.bDPCEnable, raw.mbnrEnable[0],
              raw.mbnrEnable[1], raw.bDualRsclEnabled);
        print("  Noi: TFEn=%d, config.bypassTF=%d, CNFEn=%d, CTFPixFmt=%d\n", !noi.tfBypassSettings,
              noi.bypassTF, noi.cnfEnable[0], noi.CTFPixFmt);
        print(" ClrProc: format=%d, bCmp=%d, bUseLtmRgbGTC=%d, YCCEn=%d\n", noi.clrProcOutFormat,
              noi.clrProcOutCmp, noi.bUseLtmRgbGTC, noi.streamYCCTapEnable);
        const BESParams& bes = d.paramBES;
        const auto& [first, second, still] = bes.output;
        print("  BES[0]:outW=%d,outH=%d,outFormat=%d,En=%d,visOn=%#x,visEff=%#x\n", first.outWidth,
              first.outHeight, first.outFormat, bes.outEnable[0], bes.visOn, bes.visEffect);
        // No tile of this generation's scalers is freed of distortion.
        print("  BES[1]:outW=%d,outH=%d,outFormat=%d,En=%d,AuxPYR=%d,%d,tileGDC=%d,%d,%d,%d,"
              "bVIOReplay=%d\n",
              second.outWidth, second.outHeight, second.outFormat, bes.outEnable[1], bes.pyrEnable,
              bes.pyrEnableChroma, 0, 0, 0, 0, bes.bVIOReplay);
        print("  GDCStrength=%.2f, %.2f\n", double{bes.gdcStrength[0]}, double{bes.gdcStrength[1]});
        print("  BES[2]:outW=%d,outH=%d,outFormat=%d,En=%d\n", still.outWidth, still.outHeight,
              still.outFormat, bes.outEnable[2]);
        const VisionParams& vision = d.paramVision;
        print("  dpmEn=%d, pdeEnPreview=%d, pdeEnStill=%d,FD=%d, Key=%d,rawResize=%d\n",
              vision.dpmEnable, d.pdeEnable[0], d.pdeEnable[1], d.fdEnable, vision.keyEnable,
              vision.rawResizeEnable);
        if (vision.output.width != 0)
            print("  OutVisPipe0:w=%d,h=%d, OutVisSDet:w=%d,h=%d, DPM:w=%d,h=%d\n",
                  vision.output.width, vision.output.height, vision.keySize.width,
                  vision.keySize.height, 0, 0);
        for (const UseCase use : {USE_CASE_VIDEO, USE_CASE_STILL})
            rc = print("  MBNR(%s):mbnrMode=%d, chEn=%d, lumaStrength[0]=%d, rnfStrength=%d\n",
                       use == USE_CASE_STILL ? "still" : "preview", raw.mbnr[use].mode,
                       raw.mbnr[use].chromaEnable, raw.mbnr[use].strength[0][0],
                       raw.rnfStrength[use]);
    }
    return rc;
}
