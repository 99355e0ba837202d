// Sets no block up. It only tells how large buffers have to be.

#include "camera/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camera/filters/AlgoControl/CAlgoControlFiske.h"

CAlgoControlFiske::CAlgoControlFiske(const char* name, CObject* parent, int priority, std::size_t,
                                     std::size_t channels)
    : StandIn(name, parent, priority, channels) {}

bool CAlgoControlFiske::Answer(std::size_t opcode, std::size_t size, void* arguments) {
    static constexpr camera::Handlers<123> handlers{
        algo_command::MsMBNRM$ConfigGet.on<&CAlgoControlFiske::CmdMsMBNRConfigGet>(),
        algo_command::HITHBufferSizeGet.on<&CAlgoControlFiske::CmdHITHBufferSizeGet>(),
        algo_command::StatConfigGet.on<&CAlgoControlFiske::CmdStatConfigGet>()};
    return Dispatch(handlers, opcode, size, arguments);
}

// The image flow gives pools memory by these sizes, all of which are placeholders.

void CAlgoControlFiske::CmdMsMBNRConfigGet(const camera::ChannelHead&, std::uint32_t, std::uint32_t,
                                           std::uint32_t, sMsMbnrM$ConfigInfo& config) {
    config = {};
    config.msSbsLP$Lines = 16;
    config.msSbsLP$LineSize = 100;
    std::ranges::fill(config.sbsHP$Lines, config.msSbsLP$Lines);
    std::ranges::fill(config.sbsHP$LineSize, config.msSbsLP$LineSize);
}

void CAlgoControlFiske::CmdHITHBufferSizeGet(const camera::ChannelHead&, std::uint32_t& size) {
    size = 1024;
}

void CAlgoControlFiske::CmdStatConfigGet(const camera::ChannelHead&, sCFEStatConfig& config,
                                         std::uint8_t) {
    config = {.size = 4096, .alignment = 64};
}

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

int CAlgoControlFEStat::ConfigGet(sCFEStatConfig* config) {
    if (filter_ != nullptr) return filter_->ConfigGet(config);
    return primary_ != nullptr ? primary_->StatConfigGet(channel_, pipe_, config) : -1;
}

// Settings reach the statistics filter only: algorithm control would ignore them.
int CAlgoControlFEStat::Cmd(sCIOObjectCmd* cmd, int timeout) {
    return filter_ != nullptr ? filter_->Cmd(cmd, timeout) : 0;
}
