// Finds a command's row, and keeps the commands that have to wait for a frame's end.

#include "camera/filters/IC/core/common.h"

int CImageCaptureAbrin::CmdProcessor(std::size_t opcode, std::size_t size,
                                     std::size_t replyCapacity, void* arguments) {
    const ic::CommandRow* const row = opcode < commandRows.size() ? commandRows[opcode] : nullptr;
    senderWaits = replyCapacity != 0;
    if (row == nullptr || size < row->size)
        CAMERA_REFUSE("%s: command %d is not supported", NameGet(), static_cast<int>(opcode));
    else if (row->route == ic::CommandRow::now)
        row->run(this, opcode, size, arguments);
    else
        CmdProcessorCommon(*row, arguments);
    senderWaits = false;
    return 0;
}

void CImageCaptureAbrin::CommandRowsIndex() {
    for (const auto rows : {StreamCommands(), ExposureCommands(), SensorCommands(), InfoCommands(),
                            LensCommands(), LightCommands()})
        for (const ic::CommandRow& row : rows)
            commandRows[row.opcode] = &row;
}

void CImageCaptureAbrin::CmdProcessorCommon(const ic::CommandRow& row, void* arguments) {
    if (!row.admit(*this, arguments)) return;
    if (row.opcode == ic_command::Trigger.opcode) {
        // Those that find no room wait for the next trigger.
        while (heldQueue.Size() != 0 && cmdQueue.Put(heldQueue.PeekByIndex(0)) == 0)
            heldQueue.GetCmd();
    }
    pendingCmd = static_cast<sEntry*>(msgPool.Get());
    if (pendingCmd == nullptr) return CAMERA_REFUSE("%s: too many commands wait", NameGet());
    pendingCmd->id = ENTRY_CMD;
    auto& command = pendingCmd->entry.cmd;
    command.command = static_cast<u64>(row.opcode);
    command.size = row.size;
    command.handler = row.run;
    std::memcpy(command.arguments, arguments, row.size);

    // Nobody can wait for a trigger: it would have to pass him in the mailbox.
    const bool held =
        row.route == ic::CommandRow::held && camera::load<camera::ChannelHead>(arguments).now;
    awaitedCmd = held ? pendingCmd : nullptr;
    hFSM.Post(Event::CMD, CmdRejected);
    if (awaitedCmd == nullptr) return;
    awaitedFrames = 0;
    Hold(ic::Awaited::queuedCommand);
    if (!watchdogRuns) WatchdogStart(frameDoneTimeoutFrames); // frames may have ceased
}

void CImageCaptureAbrin::CmdRejected(void* filter, int) {
    auto& ic = *static_cast<CImageCaptureAbrin*>(filter);
    const sEntry* const entry = std::exchange(ic.pendingCmd, nullptr);
    if (entry == nullptr) return; // it has been queued
    IC_REFUSE("%s: command %d can't be taken in %s", ic.NameGet(),
              static_cast<int>(entry->entry.cmd.command), ic.hFSM.Label());
    ic.awaitedCmd = nullptr;
    ic.msgPool.Return(entry);
}

int CImageCaptureAbrin::FSMEventQueueCmd() {
    const bool now = camera::load<camera::ChannelHead>(pendingCmd->entry.cmd.arguments).now;
    if ((now ? cmdQueue : heldQueue).Put(pendingCmd) == 0) pendingCmd = nullptr;
    return 0;
}

int CImageCaptureAbrin::FSMEventQueueAndExeCmd() {
    FSMEventQueueCmd();
    if (IsReplaying()) FSMCmdProcessor();
    return 0;
}

bool CImageCaptureAbrin::CmdRunOne() {
    sEntry* const entry = cmdQueue.GetCmd();
    if (entry == nullptr) return false;
    auto& command = entry->entry.cmd;
    command.handler(this, command.command, command.size, command.arguments);
    if (entry == awaitedCmd) {
        awaitedCmd = nullptr;
        Answer(ic::Awaited::queuedCommand);
    }
    msgPool.Return(entry);
    return true;
}

/// At the start of each frame. Frames may begin without any of them being done, as when one
/// recovery follows another. A sender who waits holds up the mailbox, and with it any stop.
void CImageCaptureAbrin::AwaitedCmdAge() {
    if (awaitedCmd != nullptr && ++awaitedFrames > frameDoneTimeoutFrames) FSMCmdProcessor();
}

void CImageCaptureAbrin::FSMCmdMore() {
    if (CmdRunOne()) hFSM.Post(Event::CMDMORE);
}

void CImageCaptureAbrin::FSMCmdProcessor() {
    while (CmdRunOne()) {
    }
}

void CImageCaptureAbrin::Hold(ic::Awaited reason) {
    if (!senderWaits || awaited != ic::Awaited::nothing) return;
    awaited = reason;
    CmdDeferringRequest();
}

void CImageCaptureAbrin::Answer(ic::Awaited reason, bool success) {
    if (awaited != reason) return;
    awaited = ic::Awaited::nothing;
    if (success)
        CmdAcknowledge();
    else
        CmdAbandon();
}
