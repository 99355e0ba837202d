// Commands for the engine's two pipes of statistics.

#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

void StatConfigGet(Descr&, sCFEStatConfig& config, u8) {
    config = {.size = 16448, .alignment = 64};
}

void StatEnable(Descr& d, bool enable, u8 pipe) {
    PELLUM_CHECK(PRE, pipe < std::size(d.paramStat));
    d.paramStat[pipe].bEnable = enable;
}

} // namespace

constinit const Handlers statistics_handlers{
    row<StatConfigGet>(algo_command::StatConfigGet),
    row<StatEnable>(algo_command::StatEnable),
};

} // namespace algo
