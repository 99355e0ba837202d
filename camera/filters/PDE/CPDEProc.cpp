// The filter's life, the engine's power, and the ends of its passes.

#include "camera/filters/PDE/CPDEProc.h"

#include "camera/common/SysUtil.h"
#include "camera/common/TaskSignals.h"
#include "camera/common/services/CPowerControlService.h"
#include "camera/system/tunables/TunableManager.h"
#include "pellum/hardware/CISRManager.h"

namespace {

constexpr unsigned engine_interrupt = 14;
constexpr std::size_t stack_size = 20480;
// Applies to each wait, not to a whole frame, which may take several passes.
constexpr int patience = 500; ///< milliseconds, for a pass to end

} // namespace

CPDEProc::CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t)
    : CMultiFilter(name, parent, priority, ISP_CAMERA_CHANNEL_TOT, ISP_CAMERA_CHANNEL_TOT, 1, 1,
                   CPDEPROC_INPUT_TOT, CPDEPROC_OUTPUT_TOT, CPDEPROC_POOL_TOT),
      semaWriteDMADone_(acquire_task_signal("semaWriteDMADone != (SEMA)0")),
      semaGMCDone_(acquire_task_signal("semaGMCDone != (SEMA)0")),
      driver("PDEDrv", this, reinterpret_cast<void*>(engine)) {
    isrHandle_ = CISRManager::Instance()->Register(engine_interrupt, ISR, this);
    PELLUM_CHECK_TEXT(ASSERT, "isrHandle != 0", isrHandle_ != 0);
    // Stays masked until PassStart, so the engine can't interrupt while no pass is under way.
    CISRManager::Instance()->Mask(engine_interrupt);
    // The filter's task waits for these along with its messages, and SignalProcessor is told which
    // one came.
    const SEMA signals[] = {semaWriteDMADone_, semaGMCDone_};
    Spawn(stack_size, std::size(signals), signals, true);
    Setup();
    PELLUM_MESSAGE(debugLevel_, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

CPDEProc::~CPDEProc() {
    // First of all, so that no interrupt reaches an object that is being taken apart.
    CISRManager::Instance()->Unregister(isrHandle_);
    if (!calibration.WaitForHost()) workspace.Abandon();
}

int CPDEProc::DbgLevelSet(int level) {
    driver.DbgLevelSet(level);
    return CMultiFilter::DbgLevelSet(level);
}

int CPDEProc::Info() const {
    CMultiFilter::Info();
    return Outputter()("  Frames sent to PCE %u, completed %u, registers %u, GMC %s\n",
                       framesSentToPCE_, framesCompletedByPCE_, currRegsType,
                       name_of(calibration.gmcState));
}

// Moves the channel's bit from the awaited to the started ones: channel 2 sets 0x4 in one mask and
// clears it in the other. RequestsForget relies on this to know which cameras are still to come.
void CPDEProc::ChannelStarted(std::size_t channel) {
    startedChannels_ |= 1u << channel;
    awaitedChannels_ &= ~(1u << channel);
    PELLUM_MESSAGE(debugLevel_, "PDE ChannelStarted. ch %zu, startedChannels mask = 0x%x", channel,
                   startedChannels_);
    CMultiFilter::ChannelStarted(channel);
}

/// Nothing of the channel's stays here: whoever takes it down waits for its buffers.
void CPDEProc::ChannelStopped(std::size_t channel) {
    startedChannels_ &= ~(1u << channel);
    CLogger::Print("PCE ChannelStopped ch %zu. Frames sent to PCE %d, Completed by PCE %d, "
                   "isBusy %u, startedChannels mask 0x%x\n",
                   channel, framesSentToPCE_, framesCompletedByPCE_, IsBusy(), startedChannels_);
    // Remembered now because PassAbandon may cut the power itself. The variables must still be
    // reset at the end if this was the last channel.
    const bool wasOn = poweredUp_;
    queue_.Clear();
    const bool paired = adjacent.frame && adjacent.frame.channel == channel;
    // A pass counts as the channel's also when it only uses the channel's frame as the partner of
    // another's. Either way the engine may be writing, so it has to end before the buffers go.
    if (pass_.flow != nullptr && (useCaseIn[pass_.useCase].channel == channel ||
                                  (paired && adjacent.useCase == pass_.useCase)))
        PassAbandon();
    for (std::uint32_t useCase = 0; useCase < CPDEPROC_UC_TOT; ++useCase)
        if (useCaseIn[useCase].channel == channel && !(pass_.flow && pass_.useCase == useCase))
            FreeFrame(eCPDEUseCase{useCase});
    // Its partner's frame would wait in vain.
    if (paired ||
        (adjacent.frame && !IsInPass(adjacent.useCase) && PartnerOf(adjacent.channel) == channel))
        FreeAdjacent();
    if (channel == adjacent.channel) adjacent.syncTag.reset();
    if (inputUnderProcess_.channel == channel) inputUnderProcess_ = {};
    if (channel <= TELE_CAM_CH) rearPair_.Reset(); // its next frames know of no corrections
    if (channel == IR_CAM_CH) {
        calibration.Drop();
        inFaceFlow = false;
        properties.attentionRetry = 0; // it lets the projector shine at what covers the camera
    }
    // Only the last channel to stop takes the power with it; the others still need the engine.
    if (startedChannels_ == 0 && wasOn) {
        PDEPowerDown();
        ResetVars();
    }
    CMultiFilter::ChannelStopped(channel);
}

// --- the engine's power --------------------------------------------------------------------------

bool CPDEProc::PDEPowerUp(std::size_t channel) {
    // May be called for every frame: once the power is on, nothing is done again, and the tunables
    // aren't reloaded.
    if (poweredUp_) return true;
    CPowerControlService* const powerService = CPowerControlService::instance;
    if (powerService == nullptr || !powerService->IsPMUValid() ||
        powerService->PowerControl(PowerDomain_Id_Fiske_TARSA, true) != 1) {
        PELLUM_ERROR(debugLevel_, "the depth engine has no power");
        return false;
    }
    if (TunableManager::mpInstance != nullptr)
        TunableManager::mpInstance->ReLoadStaticTunables(STATIC_TUNABLES_TARSA);
    PELLUM_MESSAGE(debugLevel_, "--- PDE New Power State: ON Channel: %lu ---", channel);
    poweredUp_ = true;
    return true;
}

void CPDEProc::PDEPowerDown() {
    // A second call does nothing, so ChannelStopped may call this even after PassAbandon already
    // has.
    if (!std::exchange(poweredUp_, false)) return;
    PELLUM_MESSAGE(debugLevel_, "--- PDE New Power State: OFF ---");
    // Comes before the power goes, since the interrupt's handler works on the engine through the
    // driver.
    CISRManager::Instance()->Mask(engine_interrupt);
    CPowerControlService::instance->PowerControl(PowerDomain_Id_Fiske_TARSA, false);
    // The registers don't outlast the power, so the next pass must not count on what was set
    // before.
    currRegsType = PDE_REGS_NONE;
}

/// The next stream begins as the first one did.
void CPDEProc::ResetVars() {
    queue_.Clear();
    for (std::uint32_t useCase = 0; useCase < CPDEPROC_UC_TOT; ++useCase)
        FreeFrame(eCPDEUseCase{useCase});
    FreeAdjacent();
    adjacent.syncTag.reset();
    inputUnderProcess_ = {};
    for (DepthFlow* const flow : flows_)
        if (flow != nullptr) flow->Reset();
    RequestsForget();
    currRegsType = PDE_REGS_NONE;
    inFaceFlow = false;
    calibration.Reset();
    framesSentToPCE_ = framesCompletedByPCE_ = 0;
}

/// But for those of the cameras that are still to start.
void CPDEProc::RequestsForget() {
    constexpr std::uint32_t infrared = 1 << IR_CAM_CH, rear = 1 << WIDE_CAM_CH | 1 << TELE_CAM_CH;
    // If the infrared camera is still awaited, its requests were made for the stream to come and
    // have to survive this reset.
    if ((awaitedChannels_ & infrared) == 0)
        requests[CPDEPROC_UC_TARSA] = requests[CPDEPROC_UC_FRONT_STEREO] = {};
    // One awaited rear camera is enough to keep what the pair shares.
    if ((awaitedChannels_ & rear) != 0) return;
    requests[CPDEPROC_UC_SDOF] = {};
    std::ranges::fill(outOfBoundDepth, false);
}

// --- its passes ----------------------------------------------------------------------------------

int CPDEProc::ISR(void* filter) {
    auto& it = *static_cast<CPDEProc*>(filter);
    // Masked until the next PassStart, so a pass gives one signal at most.
    CISRManager::Instance()->Mask(engine_interrupt);
    it.driver.DMAResetStatus();
    pellum::port::signal(it.semaWriteDMADone_);
    return 1;
}

// The order matters. An old signal is cleared before the interrupt is let through, and pass_ is
// set before the trigger, which comes last. Cleared any later, the signal of a quick pass could be
// lost and the pass would seem to hang.
void CPDEProc::PassStart(DepthFlow& flow, eCPDEUseCase useCase, CPDEDrv::Start what) {
    pellum::port::clear(semaWriteDMADone_);
    driver.DMAResetStatus();
    CISRManager::Instance()->Unmask(engine_interrupt);
    pass_ = {&flow, useCase};
    ++framesSentToPCE_;
    driver.DMATrigger(what);
}

/// Its results aren't wanted any more, but the engine may still write them.
void CPDEProc::PassAbandon() {
    const std::uint64_t start = IspTimeCodeGet();
    const bool ended = pellum::port::wait(semaWriteDMADone_, patience) == PELLUM_OK;
    CLogger::Print("PDEPowerDown, wait completed, total delay %d\n",
                   static_cast<int>((IspTimeCodeGet() - start) / ISP_TIME_CODES_PER_MS));
    // With no pass recorded, a signal that still comes is ignored by SignalProcessor.
    const eCPDEUseCase useCase = std::exchange(pass_, {}).useCase;
    if (!ended) PDEPowerDown(); // it hangs, and writes nothing without power
    // Only now are the buffers let go: the engine has either finished or lost its power.
    FreeFrame(useCase);
}

int CPDEProc::SignalProcessor(SEMA signal) {
    PELLUM_CHECK_TEXT(ASSERT, "0", signal == semaWriteDMADone_ || signal == semaGMCDone_);
    if (signal == semaGMCDone_)
        CalibrationDone();
    else if (pass_.flow != nullptr)
        PassDone();
    // Either signal may have freed the engine or ended a frame, so what had to wait in the queue
    // is tried now.
    PopAndHandleFromFilterQueue();
    return 0;
}

void CPDEProc::PassDone() {
    ++framesCompletedByPCE_;
    // Emptied before the flow is asked, because HandlePassDone may start the next pass, and that
    // sets pass_ again.
    const Pass pass = std::exchange(pass_, {});
    switch (pass.flow->HandlePassDone(pass.useCase)) {
    case DepthFlow::After::finished:
        return Finish(pass.useCase);
    case DepthFlow::After::awaits_partner:
        // If the frame can't be kept for its partner, it ends here without one.
        if (!StoreAdjacentInputBuffers(pass.useCase)) Finish(pass.useCase);
        return;
    // The flow goes on with the same frame, so its buffers stay.
    case DepthFlow::After::next_pass:
        return;
    }
}

/// What the host answers amid a pass may end its frame, or begin the next pass.
void CPDEProc::PassAwait() {
    // PassDone may start another pass, so this goes on until none is left. One that hangs costs up
    // to a second: 500 ms here and 500 more in PassAbandon.
    while (pass_.flow != nullptr) {
        if (pellum::port::wait(semaWriteDMADone_, patience) != PELLUM_OK) return PassAbandon();
        PassDone();
    }
}

void CPDEProc::CalibrationDone() {
    if (inFaceFlow) PassAwait();
    if (!calibration.TarsaGMCProcessResults() || !inFaceFlow) return;
    // In scan mode the frame that was held back is handled once more, now with the calibration's
    // result, instead of being finished.
    if (calibration.gmcState == GMC_SCANMODE && inputUnderProcess_) {
        PELLUM_MESSAGE(debugLevel_, "Poping from inputUnderProcesse. pin %zu, buffers %zu",
                       inputUnderProcess_.pin, inputUnderProcess_.count);
        return Handle(inputUnderProcess_, true);
    }
    Finish(CPDEPROC_UC_TARSA);
}

/// Unless the frame waits for a calibration's result.
void CPDEProc::Finish(eCPDEUseCase useCase) {
    useCaseOut[useCase] = {};
    if (IsBusy()) {
        // One without the host's block was only looked at. Its camera needs the buffers.
        if (!useCaseIn[useCase].host()) useCaseIn[useCase] = {};
        return;
    }
    // Nothing waits for this frame any more, so the record of it goes along with its buffers and
    // those of its partner.
    inputUnderProcess_ = {};
    if (adjacent.frame && adjacent.useCase == useCase) FreeAdjacent();
    FreeFrame(useCase);
}

void CPDEProc::FreeFrame(eCPDEUseCase useCase) {
    useCaseIn[useCase] = {};
    useCaseOut[useCase] = {};
}

// --- messages ------------------------------------------------------------------------------------

void CPDEProc::PostCalibrationDone(std::size_t channel) {
    // The message carries no buffer, just a null in its place; that it comes is the news.
    camera::post_buffers(PipeOf(channel, CPDEPROC_OUTPUT_AEIR), deliveredMessages_, {nullptr});
}

bool CPDEProc::PostToCapture(std::span<const std::byte> data) {
    CPipe* const pipe = PipeOf(IR_CAM_CH, CPDEPROC_OUTPUT_IC);
    // Without a pipe nobody wants the data, which counts as delivered.
    if (pipe == nullptr) return true;
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, deliveredMessages_++, data.size());
    // Copied into the message itself, so the caller may reuse its memory at once. The data has to
    // fit into the message's bytes.
    std::ranges::copy(data, message.data.bytes);
    // Doesn't wait for room: a full pipe gives false, and the filter's task goes on.
    return pipe->Post(&message, 0) == 0;
}
