/*
 * Answers three debug requests, for the heap's figures and for starting and stopping the
 * processor's counters, and gives Status::unknown for other commands. debug_commands picks the
 * handler and hands it to request.serve. What a start sets up stays in the hardware's registers
 * until a stop reads it, so nothing is remembered here in between.
 */
#include "platform/lindu/debug_commands.h"

#include "pellum/memory/heap.h"
#include "platform/lindu/pmu.h"

#include <algorithm>

namespace lindu {

using namespace pellum::debug;

namespace {

// Bounded by the hardware and by most_counters, since the same index goes into the record's
// arrays.
constexpr unsigned counters = std::min(pmuCounterProgrammableTotal(), most_counters);
/// The processor's number for a request's counter.
constexpr unsigned counter(unsigned i) { return pmuCounterProgrammableFirst + i; }

Status heap(const Request& request, Report& record) {
    const PellumPrinter print = request.quiet_printer(record);
    const Frame frame(print);
    heap_stats(print);
    return Status::done;
}

Status start_counters(const Request& request, StartCounters& record) {
    if (request.prints()) {
        const Frame frame(CLogger::Print);
        CLogger::Print("  START CPU PERFORMANCE MONITOR\n\n");
    }
    pmuEnable();
    pmuCounterCycleReset();
    pmuCycleDivider(1);
    for (unsigned i = 0; i < counters; ++i)
        pmuCounterProgrammableStop(counter(i)); // of a start that nobody has ended
    pmuCounterProgrammableReset();
    pmuCounterCycleStart();
    for (unsigned i = 0; i < counters; ++i) {
        // Event 0 leaves a counter unused: it has been stopped and cleared above and stays that
        // way.
        if (record.events[i] == 0) continue;
        pmuCounterProgrammableConfig(counter(i), record.events[i]);
        pmuCounterProgrammableStart(counter(i));
    }
    return Status::done;
}

void print(const StopCounters& record) {
    const auto overflowed = [&](std::uint32_t bit) {
        return (record.overflows & bit) != 0 ? "OVERFLOWED" : "";
    };
    const Frame frame(CLogger::Print);
    CLogger::Print("  STOP CPU PERFORMANCE MONITOR\n\n");
    CLogger::Print("    Cycles        = %12u [* 64] %s\n", record.cycles,
                   overflowed(record.cycles_overflowed));
    for (unsigned i = 0; i < counters; ++i)
        CLogger::Print("    Counter %02u = %12u [%s] %s\n", i, record.values[i],
                       pmuCounterProgrammableString(counter(i)), overflowed(1u << counter(i)));
}

Status stop_counters(const Request& request, StopCounters& record) {
    // All counters stop before the first one is read, so reading and printing add nothing to the
    // values.
    pmuCounterCycleStop();
    for (unsigned i = 0; i < counters; ++i)
        pmuCounterProgrammableStop(counter(i));
    record.counters = counters;
    for (unsigned i = 0; i < counters; ++i)
        record.values[i] = pmuCounterProgrammableRead(counter(i));
    record.cycles = pmuCounterCycleRead();
    record.overflows = pmuOverflowRead();
    pmuDisable();
    // The printer still reads the event selection from the hardware to name the events; pmuDisable
    // clears only the enable bits.
    if (request.prints()) print(record);
    return Status::done;
}

} // namespace

Status debug_commands(const Request& request) {
    switch (request.command()) {
    case Command::heap:
        return request.serve(heap);
    case Command::start_counters:
        return request.serve(start_counters);
    case Command::stop_counters:
        return request.serve(stop_counters);
    default:
        return Status::unknown;
    }
}

} // namespace lindu
