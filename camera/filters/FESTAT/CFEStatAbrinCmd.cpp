// When commands take effect. What they do is StatsPipe's business.

#include "camera/filters/FESTAT/CFEStatAbrin.h"

namespace cmd = festat_command;

namespace {

std::byte* argument_of(const auto& command, void* record, std::size_t index = 0) {
    return static_cast<std::byte*>(record) + command.layout.place[index];
}

/// Copies the table that a command's first argument points to, and points to the copy.
template <typename T>
void redirect(const auto& command, void* record, T* copy, std::size_t count) {
    std::byte* const place = argument_of(command, record);
    std::copy_n(camera::load<const T*>(place), count, copy);
    std::memcpy(place, &copy, sizeof(copy));
}

} // namespace

int CFEStatAbrin::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      opcode < cmd::count && opcode != cmd::AEPixelThresholdSet.opcode &&
                          opcode != cmd::AFPixelThresholdSet.opcode);
    if (!StatsPipe::Accepts(opcode, arguments))
        CAMERA_REFUSE("%s: command %zu has arguments out of range", NameGet(), opcode);
    else if (!AnswerAtOnce(opcode, arguments))
        CmdProcessorCommon(opcode, size, arguments);
    return 0;
}

bool CFEStatAbrin::AnswerAtOnce(std::size_t opcode, void* arguments) {
    switch (opcode) {
    case cmd::ModeGet.opcode:
        std::memcpy(argument_of(cmd::ModeGet, arguments), &streamingMode_, sizeof(streamingMode_));
        return true;
    case cmd::RegisterBankOpModeSet.opcode:
        bankOpMode_ = camera::load<eBankOpMode>(argument_of(cmd::RegisterBankOpModeSet, arguments));
        return true;
    case cmd::ColorHistCapture.opcode:
        CmdColorHistCapture(arguments);
        return true;
    case cmd::AEWindowGet.opcode:
    case cmd::AFWindowGet.opcode:
    case cmd::AWBWindowGet.opcode:
    case cmd::ComponentRegionGet.opcode:
    case cmd::ConfigGet.opcode:
    case cmd::CSCConfigGet.opcode:
    case cmd::CSC2ConfigGet.opcode:
    case cmd::ColorHistConfigGet.opcode:
    case cmd::Hist0ConfigGet.opcode:
    case cmd::Hist1ConfigGet.opcode:
    case cmd::AF2DFilterCoefGet.opcode:
    case cmd::OutputStatsConfig.opcode:
    case cmd::AF4FDSourceGet.opcode:
        return pipe_->Run(opcode, arguments);
    default:
        return false;
    }
}

/// The sender waits for the next frame's histogram, and every other sender with it.
void CFEStatAbrin::CmdColorHistCapture(void* arguments) {
    if (hFSM.In(State::DEFAULT, State::STOPPED, State::STOPPING, State::STOPPING_WAIT_NEXT))
        return CAMERA_REFUSE("%s: no colour histogram while stopped", NameGet());
    if (camera::load<u32*>(argument_of(cmd::ColorHistCapture, arguments)) == nullptr)
        return CAMERA_REFUSE("%s: no place for the colour histogram", NameGet());
    pipe_->Run(cmd::ColorHistCapture.opcode, arguments);
    CmdDeferringRequest();
    // The sensor may be silent. The timer is free: no stop can begin while this command waits.
    constexpr int milliseconds = 1000;
    pellum::port::start_timer(pHWTimeoutTimer, milliseconds, 0, signals_[semaHWTimeout]);
}

/// `histogram` is null if there is none.
void CFEStatAbrin::ColorHistCaptureEnd(const void* histogram) {
    u32* const destination = std::exchange(pipe_->colorHistDestination, nullptr);
    if (destination == nullptr) return;
    pellum::port::stop_timer(pHWTimeoutTimer);
    pellum::port::clear(signals_[semaHWTimeout]);
    if (histogram == nullptr) return CmdAbandon();
    std::memcpy(destination, histogram, _FE_3A_Stats_Fiske::colorHistBytes);
    CmdAcknowledge();
}

void CFEStatAbrin::CmdProcessorCommon(std::size_t opcode, std::size_t size, void* arguments) {
    auto* const command = static_cast<sEntry*>(msgPool.Get());
    if (command == nullptr)
        return CAMERA_REFUSE("%s: no space in the queue, command dropped!", NameGet());
    command->id = ENTRY_CMD;
    command->entry.cmd.command = opcode;
    command->entry.cmd.size = size;
    std::memcpy(command->entry.cmd.arguments, arguments, size);
    TableKeep(*command);

    postedCommand_ = command;
    hFSM.Post(Event::CMD);
    if (postedCommand_ == nullptr) return;
    msgPool.Return(std::exchange(postedCommand_, nullptr));
    CmdRefuse();
}

void CFEStatAbrin::TableKeep(sEntry& command) {
    void* const record = command.entry.cmd.arguments;
    const auto count = [record](const auto& row) {
        return camera::load<std::uint16_t>(argument_of(row, record, 1));
    };
    switch (command.entry.cmd.command) {
    case cmd::AFWindowsSet.opcode:
        return redirect(cmd::AFWindowsSet, record, &afWindowsCopy_, 1);
    case cmd::CSCGammaSet.opcode:
        return redirect(cmd::CSCGammaSet, record, gammaCopy_.data(), count(cmd::CSCGammaSet));
    case cmd::SlinMemSet.opcode:
        return redirect(cmd::SlinMemSet, record, linearisationCopy_.data(), count(cmd::SlinMemSet));
    }
}

// --- the queues ----------------------------------------------------------------------------------

void CFEStatAbrin::EventCmd() {
    sEntry* const command = std::exchange(postedCommand_, nullptr);
    const bool now = camera::load<camera::NowHead>(command->entry.cmd.arguments).now;
    const int rc = (now ? cmdQueue : cmdDelayedQueue).Put(command);
    PELLUM_CHECK(ASSERT, rc == 0);
}

/// Both banks get it in either mode: the partner's frames, for one, arrive through the other.
void CFEStatAbrin::EventCmdStopped() {
    sEntry* const command = std::exchange(postedCommand_, nullptr);
    for (const auto bank : {REGISTER_BANK_SELECTION_1, REGISTER_BANK_SELECTION_0}) {
        hDrv->RegisterBankSelect(bank);
        CommandRun(*command);
    }
    msgPool.Return(command);
}

/// On the frame's bank.
void CFEStatAbrin::CommandProcess() {
    const bool dual = bankOpMode_ == BANK_OP_MODE_DUAL;
    while (sEntry* const command = cmdDualBankDelayedQueue.GetCmd()) {
        if (dual) CommandRun(*command);
        msgPool.Return(command);
    }
    while (sEntry* const command = cmdQueue.GetCmd()) {
        CommandRun(*command);
        const int rc = dual ? cmdDualBankDelayedQueue.Put(command) : msgPool.Return(command);
        PELLUM_CHECK(ASSERT, rc == 0);
    }
}

void CFEStatAbrin::CommandRun(sEntry& command) {
    void* const record = command.entry.cmd.arguments;
    if (command.entry.cmd.command == cmd::Reset.opcode) {
        if (!camera::load<bool>(argument_of(cmd::Reset, record))) {
            hDrv->Reset();
            pipe_->CoefficientsReload();
        }
        hFSM.Post(Event::RESET);
    } else if (command.entry.cmd.command == cmd::ModeSet.opcode) {
        const auto mode = camera::load<eStreamingMode>(argument_of(cmd::ModeSet, record));
        if (mode == STREAMING_MODE_DMA || mode == STREAMING_MODE_OTF) streamingMode_ = mode;
    } else {
        pipe_->Run(command.entry.cmd.command, record);
    }
}

void CFEStatAbrin::FlushCommandQueues() {
    for (CMsgQueue* const queue : {&cmdDualBankDelayedQueue, &cmdQueue, &cmdDelayedQueue})
        while (const sEntry* const command = queue->GetCmd())
            msgPool.Return(command);
    InputQueueFlush();
}
