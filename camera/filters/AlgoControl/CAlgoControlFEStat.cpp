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

int CAlgoControlFEStat::ConfigGet(sCFEStatConfig* config) {
    if (filter_ != nullptr) return filter_->ConfigGet(config);
    return primary_ != nullptr ? primary_->StatConfigGet(channel_, pipe_, config) : -1;
}

// Settings reach the statistics filter only: algorithm control would ignore them.
int CAlgoControlFEStat::Cmd(sCIOObjectCmd* cmd, int timeout) {
    return filter_ != nullptr ? filter_->Cmd(cmd, timeout) : 0;
}
