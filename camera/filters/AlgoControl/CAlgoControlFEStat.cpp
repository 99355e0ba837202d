/*
 * Passes statistics commands on to algorithm control and a statistics filter, converting the
 * arguments on the way. Cmd uses the opcode's row to choose between one receiver and several; for
 * algorithm control, StatCommand then builds the converted record, sends it and copies the answer
 * back. InitHandle supplies the receivers, channel and pipe that Cmd uses.
 */
#include "camera/filters/AlgoControl/CAlgoControlFEStat.h"

#include "camera/filters/AlgoControl/statistics_rows.h"

int CAlgoControlCommands::StatCommand(std::size_t channel, std::uint8_t pipe,
                                      pellumMsgCmd& command) {
    const algo_command::StatRow* const row = algo_command::stat_row_of(command.opcode);
    // An opcode without a row counts as success, so it leaves the result that Cmd collects
    // unchanged.
    if (row == nullptr) return 0;
    const camera::ChannelHead head = {channel,
                                      camera::load<camera::NowHead>(command.arguments).now};
    std::byte record[sizeof(command.arguments)] = {};
    std::memcpy(record, &head, sizeof(head));
    row->FromFilters(record, command.arguments);
    // Written after FromFilters, so the pipe stands whatever the conversion put in that byte.
    record[row->pipe] = std::byte{pipe};
    sCIOObjectCmd cmd = CmdBuild(row->opcode, record, row->size);
    const int rc = Cmd(&cmd, PELLUM_FOR_EVER);
    if (rc == 0) row->ToFilters(cmd.message.command.arguments, command.arguments);
    return rc;
}

CAlgoControlFEStat::CAlgoControlFEStat(const char* name, CObject* parent, int priority, std::size_t,
                                       std::size_t)
    : CFEStat(name, parent, priority) {}

void CAlgoControlFEStat::InitHandle(CAlgoControlCommands* primary, CAlgoControlCommands* secondary,
                                    CFEStat* filter, std::uint32_t channel, std::uint32_t pipe) {
    primary_ = primary;
    secondary_ = secondary;
    filter_ = filter;
    channel_ = channel;
    pipe_ = static_cast<std::uint8_t>(pipe);
}

int CAlgoControlFEStat::Cmd(sCIOObjectCmd* cmd, int timeout) {
    pellumMsgCmd& command = cmd->message.command;
    const algo_command::StatRow* const row = algo_command::stat_row_of(command.opcode);
    if (row != nullptr && row->asks)
        return filter_ != nullptr    ? filter_->Cmd(cmd, timeout)
               : primary_ != nullptr ? primary_->StatCommand(channel_, pipe_, command)
                                     : -1;
    int rc = 0;
    // A failure does not keep the command from the next receiver. The codes are ORed, so 1 and 2
    // come back as 3: only zero or non-zero is meaningful.
    for (CAlgoControlCommands* const algo : {primary_, secondary_})
        if (algo != nullptr) rc |= algo->StatCommand(channel_, pipe_, command);
    return filter_ != nullptr ? rc | filter_->Cmd(cmd, timeout) : rc;
}
