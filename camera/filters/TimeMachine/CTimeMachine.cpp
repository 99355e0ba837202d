// The filter's life, and where each input goes.

#include "camera/filters/TimeMachine/CTimeMachine.h"

#include "camera/system/CSystemConfigurator.h"
#include "pellum/check.h"
#include "pellum/filters/CPipe.h"
#include "pellum/filters/buffer_message.h"
#include "pellum/objects/CFSM.h"

CTimeMachine::CTimeMachine(const char* name, CObject* parent, int priority, std::size_t depthMax)
    : CMultiFilter(name, parent, priority, ISP_CAMERA_CHANNEL_TOT, ISP_CAMERA_CHANNEL_TOT, 1, 1,
                   CTIMEMACHINE_INPUT_TOT, CTIMEMACHINE_OUTPUT_TOT, CTIMEMACHINE_POOL_TOT),
      depthMax_(depthMax) {
    constexpr std::size_t stack_size = 2048, events = 4, logged = 8;
    static constexpr const char* machines[ISP_CAMERA_CHANNEL_TOT] = {
        "MultiPassFSMCh0", "MultiPassFSMCh1", "MultiPassFSMCh2", "MultiPassFSMCh3"};
    PELLUM_CHECK(ASSERT, depthMax <= TIMEMACHINE_MAX_DEPTH);
    for (std::size_t ch = 0; ch < chDescr.size(); ++ch) {
        // The order in this loop matters. The descriptor is handed to its state machine as
        // context, and ParamReset asserts that the machine is idle, so the machine has to exist by
        // then.
        Descr* const descr = &chDescr[ch];
        descr->owner = this;
        descr->ch = ch;
        descr->hMultiPassFSM =
            CFSM::Instance()->Create(multiPassChFSMDefinition, machines[ch], descr,
                                     TM_MULTIPASS_IDLE, events, logged, debugLevel_);
        PELLUM_CHECK(ASSERT, descr->hMultiPassFSM != 0);
        // Named with its class, as a derived class's override can't run yet: that class's members
        // don't exist while this constructor is at work.
        CTimeMachine::ParamReset(ch);
    }
    // This is the one semaphore that the task is given, which is why SignalProcessor needn't look
    // at its argument.
    const SEMA signal = hostRequestsTimer_.Signal();
    Spawn(stack_size, 1, &signal, true);
    Setup();
    PELLUM_MESSAGE(debugLevel_, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

CTimeMachine::~CTimeMachine() {
    // Members are destroyed after this body, so each machine's context is still there while the
    // machine is deleted.
    for (Descr& descr : chDescr)
        CFSM::Instance()->Delete(descr.hMultiPassFSM);
}

void CTimeMachine::ParamReset(std::size_t channel) {
    Descr* const descr = &chDescr[channel];
    // A reset needs a channel at rest: the assignment below reaches neither the queue nor the
    // machine, so both must already be empty and idle.
    PELLUM_CHECK_TEXT(ASSERT, "descr->msgQueue->Size() == 0", descr->msgQueue.Size() == 0);
    PELLUM_CHECK(ASSERT, CFSM::Get(descr->hMultiPassFSM) == TM_MULTIPASS_IDLE);
    // The cast limits the assignment to the base part. Settings, counters and held buffers go back
    // to their defaults, with `depth` at 0, while `owner`, `ch`, the queue and the machine's
    // handle stay.
    static_cast<ChTimeMachineState&>(*descr) = {};
    descr->bFlashMultiPass = channel != IR_CAM_CH;
}

void CTimeMachine::Stopped() {
    HostRequestsDrop(nullptr);
    for (Descr& descr : chDescr)
        descr.cachedLtm.Release();
    CMultiFilter::Stopped();
}

void CTimeMachine::ChannelStarted(std::size_t channel) {
    Descr& descr = chDescr[channel];
    descr.framesDroppedWindow = descr.framesDroppedTotal = 0;
    descr.dropWindowStart = 30;
    // Channels below RGB_CAM_CH keep the flag they have. For the others it is worked out at each
    // start, and is false if there is no configurator.
    if (const CSystemConfigurator* const system = CSystemConfigurator::Instance();
        channel >= RGB_CAM_CH)
        descr.bMasterSlave = system != nullptr && system->IrRgbStereoDepthGet() != 0;
    CMultiFilter::ChannelStarted(channel);
}

// The cached tone maps go as well: their pools are the channel's, and are deleted with it.
void CTimeMachine::ChannelStopped(std::size_t channel) {
    Descr& descr = chDescr[channel];
    HostRequestsDrop(&descr);
    // This drops the orders with their reference buffers, but not the hue map or the cached tone
    // map, so ReleaseInternalBuffers has to follow.
    StreamEnd(descr);
    descr.ReleaseInternalBuffers();
    CMultiFilter::ChannelStopped(channel);
}

void CTimeMachine::StreamEnd(Descr& descr) {
    if (CFSM::Get(descr.hMultiPassFSM) == TM_MULTIPASS_IN_PROGRESS) {
        // Set before the event is posted, so that the machine finds it when it runs. With pacing
        // on, a pass waits to be asked for, and after the stream's end nobody may ask.
        descr.bFlushPasses = true;
        CFSM::PostCallback(descr.hMultiPassFSM, TM_MULTIPASS_RUN, nullptr);
    }
    descr.StreamEnd();
    descr.msgQueue.Flush();
    // At 0 the channel has no history at all, so a later stream needs its depth set again.
    descr.depth = 0;
}

CTimeMachine::Input::Input(std::size_t count, CBuffer** buffers, std::size_t size,
                           const void* extra)
    : count(count) {
    for (std::size_t i = 0; i < count; ++i)
        ref[i] = HeldBuffer(buffers[i]);
    // A shorter record leaves the rest of `info` zero and a longer one is cut. With size 0 `extra`
    // isn't read, so it may be null.
    if (size != 0) std::memcpy(&info, extra, std::min(size, sizeof(info)));
}

void CTimeMachine::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                   std::size_t size, void* extra) {
    Input in(count, buffers, size, extra);
    Descr& descr = chDescr[InputPinChannel(pin)];
    // Each channel has the same six inputs in a row, so the remainder names the input: pin 8 gives
    // 8 % 6 = 2, a local tone map. What a handler doesn't take out of `in` is released on return.
    switch (pin % CTIMEMACHINE_INPUT_TOT) {
    case CTIMEMACHINE_INPUT_FRAME:
        return FrameProcess(descr, in);
    case CTIMEMACHINE_INPUT_LTM:
        return ToneMapProcess(descr, in, true);
    case CTIMEMACHINE_INPUT_TONECURVE:
        return ToneMapProcess(descr, in, false);
    case CTIMEMACHINE_INPUT_VISION:
        return VisionProcess(descr, in);
    case CTIMEMACHINE_INPUT_PDE:
        // Frames without the mark go no further. The result of Post is ignored, so a marked one is
        // lost when the pipe is full.
        if (in.metadata()->projector.bPDEFrame)
            Post(descr, CTIMEMACHINE_OUTPUT_PDE, {in[0], in[1], in[2], nullptr}, in.info);
        return;
    case CTIMEMACHINE_INPUT_GENERAL_PROCESS:
        return HostRequestAdd(descr, in);
    }
}

int CTimeMachine::SignalProcessor(SEMA) {
    // Requests wait for spare copies of metadata, and the timer's signal is what has them tried
    // again.
    HostRequestsServe();
    return 0;
}

CPipe* CTimeMachine::PipeOf(const Descr& descr, eCTimeMachineOutput output) const {
    return outputPipe_[out_.index(descr.ch, 0, output)];
}

HeldBuffer CTimeMachine::BufferFrom(const Descr& descr, eCTimeMachinePool pool) const {
    return HeldBuffer::From(buffPool_[pools_.index(descr.ch, 0, pool)]);
}

bool CTimeMachine::Post(const Descr& descr, eCTimeMachineOutput output,
                        std::initializer_list<CBuffer*> buffers, const sFrameExtraInfo& info) {
    CPipe* const pipe = PipeOf(descr, output);
    // Only the frame output must be bound. For the others a missing pipe counts as success, so
    // callers don't take it for a full one.
    PELLUM_CHECK_TEXT(ASSERT, "outputPipe[outputPipeIndex] != 0",
                      pipe != nullptr || output != CTIMEMACHINE_OUTPUT_FRAME);
    if (pipe == nullptr) return true;
    // The counter moves on even if the pipe then turns out to be full, but not for an output that
    // isn't bound.
    const pellumMsg message = pellumMsgOfBuffers(deliveredMessages_++, buffers, info);
    return pipe->Post(&message, 0) == 0;
}

int CTimeMachine::Info() const {
    int printed = CMultiFilter::Info();
    for (const Descr& descr : chDescr) {
        printed += Outputter()("  CH %d\n", static_cast<int>(descr.ch));
        // What the machine logs isn't part of the returned count.
        CFSM::Log(descr.hMultiPassFSM, Outputter());
        printed += Outputter()("  frameDropped=%d\n", descr.framesDroppedTotal);
    }
    return printed;
}
