// Commands for the engine's two pipes of statistics.

#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

void StatCommand(Descr& d, Drivers& drv, std::int32_t opcode, void* record, u8 pipe) {
    PELLUM_CHECK(PRE, pipe < std::size(drv.stats));
    if (!StatsPipe::Accepts(std::size_t(opcode), record))
        return ALGO_REFUSE(d, "ch=%ld: statistics command %d is out of range", d.channel, opcode);
    if (opcode == festat_command::ColorHistCapture.opcode) {
        // Its sender waits for the next frame's histogram, so there must be frames.
        if (!d.paramStat[pipe].bEnable) return;
        if (State(d) == ALGOCTRL_IDLE) return ALGO_REFUSE(d, "ch=%ld isn't streaming", d.channel);
        d.owner->FrameAwait();
    }
    drv.stats[pipe].pipe.Run(std::size_t(opcode), record);
}

void StatEnable(Descr& d, bool enable, u8 pipe) {
    PELLUM_CHECK(PRE, pipe < std::size(d.paramStat));
    d.paramStat[pipe].bEnable = enable;
}

} // namespace

constinit const Handlers statistics_handlers{
    row<StatCommand>(algo_command::StatCommand),
    row<StatEnable>(algo_command::StatEnable),
};

} // namespace algo
