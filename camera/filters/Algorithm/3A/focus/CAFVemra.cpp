// The focus filter's life, and the gate at which a frame's inputs meet.

#include "camera/bases/intake.h"
#include "camera/common/trace.h"
#include "camera/filters/Algorithm/3A/common/TaskTimer.h"
#include "camera/filters/Algorithm/3A/focus/CAFProcess.h"

// Gathers a camera's statistics, phase and blur inputs until a frame is complete, runs one pass of
// the focus algorithm over them and posts the result to the connected outputs. Channel numbers
// from outside start at channelBaseNumber and are rebased before they index the states in
// cameras_, which also holds what the cameras share, such as the bracket. A host that waits for a
// bracket gets its answer late: from the first frame after which the lens is no longer waited for,
// or from a timer if no such frame comes.
CAFVemra::CAFVemra(const char* name, CObject* parent, int priority, std::size_t base,
                   std::size_t chTot, aaa::Services* services)
    : CAFBase(name, parent, priority, chTot), channelBaseNumber(base), cafChannelTot(chTot),
      cameras_(new (std::nothrow)
                   af::Cameras(*this, chTot, services ? *services : aaa::firmware_services())),
      bracketTimer_(new (std::nothrow) TaskTimer) {
    constexpr std::size_t stack_size = 3328;
    // This is the one signal the task is given to wait on, so SignalProcessor needn't look at its
    // argument.
    const SEMA timeout = bracketTimer_->Signal();
    Spawn(stack_size, 1, &timeout, true);
    TracePoint(KTRACE_EVENT_AF_CREATED);
}

CAFVemra::~CAFVemra() = default;

// --- channels ------------------------------------------------------------------------------------

std::size_t CAFVemra::Own(std::size_t channel) const {
    // Checked before the subtraction, which is unsigned: with a base of 2, channel 1 would wrap to
    // a huge number, while channel 3 becomes 1.
    PELLUM_CHECK(PRE, channel >= channelBaseNumber);
    const std::size_t cafChannel = channel - channelBaseNumber;
    PELLUM_CHECK(ASSERT, cafChannel < cafChannelTot);
    return cafChannel;
}

int CAFVemra::BindInput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) {
    // The base class counts channels from 0, so these overrides rebase the number before they pass
    // the call on.
    return CAFBase::BindInput(Own(channel), port, pin, pipe);
}
int CAFVemra::BindOutput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) {
    return CAFBase::BindOutput(Own(channel), port, pin, pipe);
}
int CAFVemra::BindBufferPool(std::size_t channel, std::size_t port, std::size_t pin,
                             CBufferPool* pool) {
    return CAFBase::BindBufferPool(Own(channel), port, pin, pool);
}
int CAFVemra::ChannelStart(std::size_t channel) { return CAFBase::ChannelStart(Own(channel)); }
int CAFVemra::ChannelStop(std::size_t channel, int timeout) {
    return CAFBase::ChannelStop(Own(channel), timeout);
}

void CAFVemra::Started() {
    // A suspension that a command left behind doesn't carry over into the new run.
    cameras_->updateSuspended = false;
    CAFBase::Started();
}

void CAFVemra::Stopped() {
    // Drops half-gathered frames, so that buffers from before the stop are never paired with later
    // ones.
    cameras_->EachStarted([](sCAFCameraFocusState& it) { it.m_stReceivedMsg = {}; });
    CAFBase::Stopped();
}

void CAFVemra::ChannelStarted(std::size_t cafChannel) {
    PELLUM_CHECK(ASSERT, cafChannel < cafChannelTot);
    sCAFCameraFocusState& state = *cameras_->state[cafChannel];
    state.ChannelStart();
    // The flash hold and the master's exposure are shared by the cameras, so the start of any
    // channel resets them for all.
    cameras_->hold = {};
    cameras_->masterExposureStable = false;
    state.m_stReceivedMsg = {};
    state.started = true;
    CAFBase::ChannelStarted(cafChannel);
}

void CAFVemra::ChannelStopped(std::size_t cafChannel) {
    PELLUM_CHECK(ASSERT, cafChannel < cafChannelTot);
    sCAFCameraFocusState& state = *cameras_->state[cafChannel];
    // The stop of any channel ends a bracket that still waits for the lens. One that already runs
    // ends only with its own camera or with the last active one.
    if (cameras_->bracket.state == af::Bracket::waitingForLens) cameras_->EndSuspension();
    state.started = false;
    state.m_stReceivedMsg = {};
    // The frame that would end a bracket can't come any more.
    if (cafChannel == cameras_->bracket.camera || cameras_->totActiveCh() == 0)
        cameras_->EndSuspension();
    CAFBase::ChannelStopped(cafChannel);
}

// --- frames --------------------------------------------------------------------------------------

void CAFVemra::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref, std::size_t,
                               void*) {
    const std::size_t cafChannel = InputPinChannel(pin);
    PELLUM_CHECK(ASSERT, cafChannel < cafChannelTot);
    std::array held = camera::take_buffers<3>({ref, buffers});
    auto& received = cameras_->state[cafChannel]->m_stReceivedMsg;
    // The remainder is the kind of input, as the pins repeat in groups of CAF_INPUT_TOT, one group
    // for a channel.
    switch (pin % CAF_INPUT_TOT) {
    case CAF_INPUT_0:
        received.statistics = std::move(held[0]);
        received.metadata = std::move(held[1]);
        received.host = std::move(held[2]);
        received.primary = true;
        break;
    case CAF_INPUT_SECONDARY:
        received.secondary = true; // the core reads nothing of them
        break;
    case CAF_INPUT_PDAF:
        received.pdaf = std::move(held[0]);
        // Phase and blur results return before the gate: they neither complete a frame nor start
        // one, but wait in the message for the next that runs. A newer one replaces one not yet
        // used.
        return;
    default:
        PELLUM_CHECK(PRE, ref && (buffers == 1) && ref[0]);
        PELLUM_CHECK_TEXT(ASSERT, "pBlurM != nullptr", held[0].as<sBlurMOutput>() != nullptr);
        received.blur = std::move(held[0]);
        return;
    }
    // Secondary statistics are waited for only where their pipe is bound. Either input may come
    // first, as the flags remember what has arrived.
    const bool needsSecondary = inputPipe_[InputPinIndex(cafChannel, 0, CAF_INPUT_SECONDARY)];
    if (!received.primary || (needsSecondary && !received.secondary)) return;
    RunFrame(cafChannel);
    received.primary = received.secondary = false;
    // RunFrame empties the whole message when it gets through. If it gives up early for want of an
    // output, only these go, and phase and blur results stay for the next frame.
    received.statistics = received.metadata = received.host = {};
}

void CAFVemra::RunFrame(std::size_t cafChannel) {
    CPipe* const outputs[] = {outputPipe_[out_.index(cafChannel, 0, CAF_OUTPUT_0)],
                              outputPipe_[out_.index(cafChannel, 0, CAF_OUTPUT_LC)]};
    // No buffer is requested unless an output is connected to take it.
    if ((outputs[0] == nullptr && outputs[1] == nullptr) || !RequestOutputBuffer(cafChannel))
        return;
    sCAFCameraFocusState& state = *cameras_->state[cafChannel];
    af::CAFProcess(*this, state, *pSetting_).Run();
    // Called after each frame that runs, and without effect unless a caller waits. The run itself
    // may have just moved the bracket on.
    if (cameras_->bracket.state != af::Bracket::waitingForLens) EndBracketWait(true);

    for (CPipe* const pipe : outputs) {
        if (pipe == nullptr) continue;
        pellumMsg message = {};
        message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, deliveredMessages_++,
                                         PELLUMMSG_REF_SIZE);
        message.references.count = 1;
        // Both outputs get a reference to the same buffer, under message numbers of their own, so
        // the filter gives up its hold only after the loop.
        message.references.buffers[0] = outBuffer_;
        const int rc = pipe->Post(&message, 0);
        PELLUM_CHECK(ASSERT, rc == 0);
    }
    ReleaseOutputBuffer();
    state.m_stReceivedMsg = {};
    TracePoint(KTRACE_EVENT_E_AF);
}

// --- the wait for a bracket ----------------------------------------------------------------------

// No other command runs while the caller waits, not even a stop; so a timer ends the wait when
// frames don't.
void CAFVemra::CmdFocusAndSuspendForBracket(const Head& head, u32 everyCamera) {
    constexpr u32 patience_ms = 1000;
    const std::size_t camera = StateOf(head).channel;
    // Only frames can bring the lens to rest. Without them the caller is refused at once instead
    // of being kept until the timer fires.
    if (processCmdOnly_ || cameras_->totActiveCh() == 0)
        return CAMERA_REFUSE("%s: no camera streams that a bracket could wait for", NameGet());
    af::Bracket& bracket = cameras_->bracket;
    bracket.state = af::Bracket::waitingForLens;
    bracket.camera = camera;
    bracket.since = cameras_->services.time_code();
    // Only the low byte counts: 1 asks for every camera, 0x100 doesn't.
    bracket.everyCamera = u8(everyCamera) != 0;
    bracketCallerWaits_ = true;
    bracketTimer_->Start(patience_ms);
    // Leaves the command unanswered; EndBracketWait answers it later.
    CmdDeferringRequest();
}

int CAFVemra::SignalProcessor(SEMA) {
    // The timer may fire just as a frame ends the wait. The caller has its answer then, and the
    // bracket must go on.
    if (!bracketCallerWaits_) return 0;
    PELLUM_WARNING(debugLevel_, "%s: no frame has ended the wait for a bracket", NameGet());
    cameras_->EndSuspension();
    EndBracketWait(false);
    return 0;
}

void CAFVemra::EndBracketWait(bool lensRests) {
    // Clearing the flag here lets the caller be answered only once, whichever of frame and timer
    // comes first.
    if (!std::exchange(bracketCallerWaits_, false)) return;
    bracketTimer_->Stop();
    lensRests ? CmdAcknowledge() : CmdAbandon();
}

// --- debugging -----------------------------------------------------------------------------------

int CAFVemra::DbgLevelSet(int level) {
    for (std::size_t i = 0; i < cafChannelTot; ++i)
        cameras_->state[i]->core.DbgLevelSet(level);
    return CAFBase::DbgLevelSet(level);
}

int CAFVemra::Info() const {
    const PellumPrinter print = Outputter();
    CAFBase::Info();
    print("\n");
    print("channelBaseNumber = %zu\n", channelBaseNumber);
    print("cafChannelTot = %zu\n", cafChannelTot);
    print("totActiveCh = %zu\n", cameras_->totActiveCh());
    for (std::size_t i = 0; i < cafChannelTot; ++i) {
        sCAFCameraFocusState& it = *cameras_->state[i];
        print("\n\n");
        print("cafChannel = %d\n", int(i));
        print("  started = %d\n", it.started);
        print("  driver  = %p [%s]\n", static_cast<void*>(&it.core), it.core.NameGet());
        print("\n");
        print("  CAF enabled = %d\n", it.wishes.continuous);
        print("  PDAF enabled = %d\n", it.phase.active);
        print("  bInFlash = %d\n", it.stream.bInFlash);
        print("\n");
        it.core.Info(print);
    }
    return 0;
}
