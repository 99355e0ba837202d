#include "camera/filters/AlgoControl/CAlgoControlFEStat.h"

CAlgoControlFEStat::CAlgoControlFEStat(const char* name, CObject* parent, int priority, std::size_t,
                                       std::size_t)
    : CFEStat(name, parent, priority) {}

void CAlgoControlFEStat::InitHandle(CAlgoControl* primary, CAlgoControl*, CFEStat* filter,
                                    std::uint32_t channel, std::uint32_t pipe) {
    primary_ = primary;
    filter_ = filter;
    channel_ = channel;
    pipe_ = static_cast<std::uint8_t>(pipe);
}

int CAlgoControlFEStat::Cmd(sCIOObjectCmd* cmd, int timeout) {
    namespace it = festat_command;
    constexpr std::int32_t questions[] = {
        it::AEWindowGet.opcode,        it::AFWindowGet.opcode,        it::AWBWindowGet.opcode,
        it::ComponentRegionGet.opcode, it::ConfigGet.opcode,          it::CSCConfigGet.opcode,
        it::CSC2ConfigGet.opcode,      it::ColorHistConfigGet.opcode, it::Hist0ConfigGet.opcode,
        it::Hist1ConfigGet.opcode,     it::AF2DFilterCoefGet.opcode};
    constexpr std::int32_t only_for_the_filter[] = {it::Reset.opcode,
                                                    it::ModeSet.opcode,
                                                    it::ModeGet.opcode,
                                                    it::StatInDMAGo.opcode,
                                                    it::RegisterBankOpModeSet.opcode,
                                                    it::PreScaleSet.opcode};
    pellumMsgCmd& command = cmd->message.command;
    const bool asks = std::ranges::count(questions, command.opcode) != 0;
    if (asks && filter_ == nullptr && primary_ == nullptr) return -1;

    int rc = 0;
    if (primary_ != nullptr && !(asks && filter_ != nullptr) && command.opcode >= 0 &&
        std::ranges::count(only_for_the_filter, command.opcode) == 0)
        rc = primary_->StatCommand(channel_, pipe_, command);
    return filter_ != nullptr ? rc | filter_->Cmd(cmd, timeout) : rc;
}
