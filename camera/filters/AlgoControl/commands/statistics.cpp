// Commands for the engine's two pipes of statistics.

#include "camera/filters/AlgoControl/commands/handlers.h"
#include "camera/filters/AlgoControl/statistics_rows.h"

namespace algo {
namespace {

using algo_command::StatRow;

// Translates the host's record into the filters' layout, has the pipe run it, and translates the
// result back into the same record. Range checks come before the run, so a refused command changes
// nothing in the pipe.
void StatCommand(Descr& d, Drivers& drv, const StatRow& row, std::byte* record) {
    const u8 pipe = camera::load<u8>(record + row.pipe);
    PELLUM_CHECK_TEXT(PRE, "statPipe < STAT_PIPE_TOT", pipe < std::size(drv.stats));
    std::byte filtersRecord[sizeof(pellumMsgCmd::arguments)] = {};
    row.ToFilters(record, filtersRecord);
    if (!StatsPipe::Accepts(row.filtersOpcode, filtersRecord))
        return ALGO_REFUSE(d, "ch=%ld: statistics command %d is out of range", d.channel,
                           row.opcode);
    if (row.filtersOpcode == festat_command::ColorHistCapture.opcode) {
        // Its sender waits for the next frame's histogram, so there must be frames.
        if (!d.paramStat[pipe].bEnable) return;
        if (State(d) == ALGOCTRL_IDLE) return ALGO_REFUSE(d, "ch=%ld isn't streaming", d.channel);
        d.owner->FrameAwait();
    }
    drv.stats[pipe].pipe.Run(row.filtersOpcode, filtersRecord);
    row.FromFilters(record, filtersRecord);
}

/// Serves every StatRow.
void RunStatRow(void* filter, std::size_t opcode, std::size_t, void* record) {
    // The result needs no check against the end, because table() registers this function just for
    // opcodes found in `stat_rows`.
    const StatRow& row = *std::ranges::find(algo_command::stat_rows, opcode, &StatRow::opcode);
    auto* const bytes = static_cast<std::byte*>(record);
    // The pointer has to go back through CIOObject, the type it is taken to have had when it
    // became void*. Only then can the cast adjust it to the derived class.
    static_cast<CAlgoControl*>(static_cast<CIOObject*>(filter))
        ->OnChannel<StatCommand>(camera::load<camera::ChannelHead>(record), row, bytes);
}

void StatEnable(Descr& d, bool enable, u8 pipe) {
    PELLUM_CHECK_TEXT(PRE, "statPipe < STAT_PIPE_TOT", pipe < std::size(d.paramStat));
    d.paramStat[pipe].bEnable = enable;
}

// Evaluated at compile time, as `constinit` below demands. The rows are filled in after StatEnable
// and would replace it if they shared its opcode.
constexpr Handlers table() {
    Handlers handlers{row<StatEnable>(algo_command::StatEnable)};
    for (const StatRow& it : algo_command::stat_rows)
        handlers.by_opcode[it.opcode] = RunStatRow;
    return handlers;
}

} // namespace

constinit const Handlers statistics_handlers = table();

} // namespace algo
