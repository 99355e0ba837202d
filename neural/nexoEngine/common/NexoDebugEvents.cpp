/*
 * Gathers the debug events of one network id per collector. AddEntry counts an event, copies it to
 * the host's block if there is one, and tabulates starts, finishes and switches if there are
 * tables; events with another id go to a stash that all collectors share. Done first fetches this
 * network's events from the stash and then prints, because the lists and profiles read only the
 * tables.
 */
#include "neural/nexoEngine/common/NexoDebugEvents.h"

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/misc/time_code.h"
#include "neural/nexoEngine/program/wire.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <utility>

CPool* NexoDebugEvents::pNodePool = nullptr;
NexoDebugEvents::Node* NexoDebugEvents::stash = nullptr;

namespace {

constexpr std::size_t events_per_td = 8;
constexpr int stash_nodes = 1024;
// Indexed by event type. Only starts, finishes and switches get into the table that is printed, so
// the other types need no label.
constexpr const char* eventLabels[] = {"", "", "", "Start", "", "End", "Switch", ""};

/// Collectors aren't objects of the tree, so they have no debug level to be set: whenever there is
/// a trace buffer, the rare lines that they have go there.
constexpr int collector_level = CTraceBuffer::traceBit | 20;

long long shown(std::uint64_t tick) { return static_cast<long long>(tick); }
// The conversion takes 32 bits, so the count must be below 2^32 ticks for the result to hold.
int microseconds(std::uint64_t ticks) {
    return static_cast<int>(ClockToMicroSecondConvert(static_cast<std::uint32_t>(ticks)));
}

// Sorts in place and needs no further memory. The table itself is reordered, and events with equal
// keys may end up in any order.
template <typename Key>
void heap_sort(std::span<NexoDebugEvents::Event> events, Key key) {
    std::ranges::make_heap(events, {}, key);
    std::ranges::sort_heap(events, {}, key);
}

} // namespace

NexoDebugEvents::NexoDebugEvents(std::uint32_t nid, std::uint32_t tdCount, std::uint32_t mode,
                                 const sDbgEventBlock& block)
    : nid_(nid), tdCount_(tdCount), block_(block.capacity != 0 ? block : sDbgEventBlock{}) {
    PELLUM_CHECK(PRE, mode <= NETWORK_PERF_PROFILING, mode = NETWORK_PRINT_NOTHING);
    std::ranges::fill(statistics_.firstTid, sEventStatistics::notSeen);
    if (block_.data != nullptr) {
        const _sCNexoStatsDataDbgEvent empty{block_.capacity, 0, 0};
        std::memcpy(block_.data, &empty, sizeof(empty));
        if (mode != NETWORK_PRINT_NOTHING)
            NEURAL_TRACE(collector_level, "debug event buffer: totalSpace=%d", block_.capacity);
    }
    if (mode == NETWORK_PRINT_NOTHING) return;
    tds_.reset(new (std::nothrow) TD[tdCount]());
    // Asked for only once the TD table exists, so a non-null events_ shows that both are there.
    if (tds_) events_.reset(new (std::nothrow) Event[events_per_td * tdCount]);
}

// --- collecting ----------------------------------------------------------------------------------

int NexoDebugEvents::AddEntry(const Event& event) {
    if (event.info.nid() != nid_) return Stash(event);
    const std::uint32_t type = event.info.type();
    // Has to precede the lines below, which use the type as an index into the statistics.
    if (type >= NEXO_TM_EVENT_MAX) return -1;
    if (statistics_.count[type]++ == 0) statistics_.firstTid[type] = event.info.tid();
    if (block_.data != nullptr) Store(event);
    const bool is_timed = type == NEXO_TM_EVENT_START || type == NEXO_TM_EVENT_FINISH ||
                          type == NEXO_TM_EVENT_TASK_SWITCH;
    return is_timed && events_ ? Tabulate(event) : 0;
}

void NexoDebugEvents::Store(const Event& event) {
    using Block = _sCNexoStatsDataDbgEvent;
    // Once the block is full, events are still counted but no longer copied: with room for 4, the
    // sixth event leaves 4 stored and 6 seen in the header.
    if (stored_ < block_.capacity) {
        const Block::Event entry{event.info.tid(), nid_, event.info.type(), event.tick};
        std::memcpy(block_.data + sizeof(Block) + stored_++ * sizeof(entry), &entry, sizeof(entry));
    }
    const Block counts{block_.capacity, stored_, ++seen_};
    std::memcpy(block_.data, &counts, sizeof(counts));
}

int NexoDebugEvents::Tabulate(const Event& event) {
    // The task id is what a TD says of itself, and the host can change that at any time.
    if (event.info.tid() >= tdCount_ || fill_ == events_per_td * tdCount_) return -1;
    TD& td = tds_[event.info.tid()];
    switch (event.info.type()) {
    case NEXO_TM_EVENT_START:
        td.start = event.tick;
        break;
    case NEXO_TM_EVENT_FINISH:
        // Keeps a finish from lying before a start that is already known. Without one, start is
        // still 0 and the finish passes; that happens with stashed events, which come back newest
        // first.
        if (event.tick < td.start) return -1;
        td.end = event.tick;
        td.ended = true;
        break;
    default:
        td.switched = true;
        td.previousQueue = static_cast<std::uint8_t>(event.info.extra());
    }
    events_[fill_++] = event;
    return 0;
}

int NexoDebugEvents::Stash(const Event& event) {
    if (pNodePool == nullptr)
        pNodePool =
            neural::make<CPool>("pNodePool", stash_nodes, sizeof(Node), alignof(Node)).release();
    void* const memory = pNodePool->Get();
    if (memory == nullptr) {
        NEURAL_TRACE(collector_level, "Node pool exhausted");
        return -1;
    }
    stash = new (memory) Node{event, stash};
    return 0;
}

void NexoDebugEvents::CheckStash() {
    // The link is the pointer that leads to the node, be it the head or a next field, so the first
    // node is unlinked like the others.
    for (Node** link = &stash; *link != nullptr;) {
        Node* const node = *link;
        if (node->event.info.nid() != nid_) {
            link = &node->next;
            continue;
        }
        *link = node->next;
        // The id matches, so AddEntry can't put the event back into the list being walked. The
        // node is returned afterwards, since the event is read from it.
        AddEntry(node->event);
        pNodePool->Return(node);
    }
}

void NexoDebugEvents::DeleteStash() {
    for (; stash != nullptr; stash = stash->next)
        pNodePool->Return(stash);
    // Leaves the pointer null, so that the next event to be stashed makes a new pool.
    delete std::exchange(pNodePool, nullptr);
}

void NexoDebugEvents::Done(std::uint32_t mode) {
    CheckStash();
    Print(mode);
}

// --- printing ------------------------------------------------------------------------------------

void NexoDebugEvents::Print(std::uint32_t mode) {
    if (mode == NETWORK_PRINT_NOTHING || mode > NETWORK_PERF_PROFILING) return;
    // Also catches a collector without tables. Past this point there is at least one event and so
    // at least one TD, which lets the methods below read tds_[0], the last TD and both ends of the
    // event list.
    if (fill_ == 0) {
        CLogger::Print("No Event Received yet!");
        return;
    }
    switch (mode) {
    case NETWORK_EVENTS_BY_TASK:
        return PrintByTask();
    case NETWORK_EVENTS_BY_TICK:
        return PrintByTick();
    case NETWORK_TD_PROFILING:
        return PrintTDs();
    case NETWORK_TASK_SWITCHES:
        return PrintSwitches();
    default:
        return PrintTotal();
    }
}

void NexoDebugEvents::PrintByTask() {
    heap_sort(Events(), [](const Event& it) { return std::pair(it.info.tid(), it.tick); });
    CLogger::Print("Net ID : %d\n", nid_);
    CLogger::Print(" TID         Event           Tick\n---------------------------------------\n");
    for (const auto& [info, tick] : Events())
        CLogger::Print(" %5d     %7s     %9lld\n", info.tid(), eventLabels[info.type()],
                       shown(tick));
}

void NexoDebugEvents::PrintByTick() {
    heap_sort(Events(), &Event::tick);
    CLogger::Print("Net ID : %d\n", nid_);
    CLogger::Print(
        " TID         Event           Tick\n--------------------------------------------\n");
    for (const auto& [info, tick] : Events())
        CLogger::Print(" %5d       %7s       %9lld\n", info.tid(), eventLabels[info.type()],
                       shown(tick));
    // Relies on the sort by tick: the front is the earliest event and the back the latest.
    const std::uint64_t total = Events().back().tick - Events().front().tick;
    CLogger::Print("\n******** Total time: %d ticks, %d us ********\n\n", static_cast<int>(total),
                   microseconds(total));
}

void NexoDebugEvents::PrintTDs() const {
    CLogger::Print("Net performance stats for %d TDs\n", tdCount_);
    CLogger::Print("    TDs,      End,  Time(in us)\n");
    // A TD's time runs from the end of the last finished TD before it, and the first one's from
    // its own start. With a start at 100 and ends at 300 and 450, the times are 200 and 150 ticks
    // and the total is 350. If a TD has no end, its time falls to the next one that has.
    std::uint64_t before = tds_[0].start;
    for (std::uint32_t tid = 0; tid < tdCount_; ++tid) {
        const TD& td = tds_[tid];
        if (!td.ended) {
            PELLUM_ERROR(collector_level, "Profilng incomplete for task %d", tid);
            continue;
        }
        CLogger::Print("TD[%5d],%11lld,%5d\n", tid, shown(td.end), microseconds(td.end - before));
        before = td.end;
    }
    const std::uint64_t total = before - tds_[0].start;
    CLogger::Print("\n******** Total time: %d ticks, %d us ********\n\n", static_cast<int>(total),
                   microseconds(total));
}

void NexoDebugEvents::PrintSwitches() const {
    int switches = 0;
    for (std::uint32_t tid = 1; tid < tdCount_; ++tid) {
        if (!tds_[tid].switched) continue;
        // The tick shown is the TD's start; the switch's own tick is kept only in the event list.
        CLogger::Log("TaskSwitchEvent to TD[%5d] (nTd %d),%11lld\n", tid, tdCount_,
                     shown(tds_[tid].start));
        ++switches;
    }
    CLogger::Log("TaskSwitchStat: %d times for Net %d\n", switches, nid_);
}

void NexoDebugEvents::PrintTotal() const {
    const std::uint32_t last = tdCount_ - 1;
    const std::uint64_t start = tds_[0].start, end = tds_[last].end;
    CLogger::Print("Net ID : %d\n", nid_);
    CLogger::Print("Net performance stats for %d TDs\n", tdCount_);
    CLogger::Print(
        " TID         Event       Ticks\n--------------------------------------------\n");
    CLogger::Print(" %5d       %7s       %9lld\n", 0, eventLabels[NEXO_TM_EVENT_START],
                   shown(start));
    CLogger::Print(" %5d       %7s       %9lld\n", last, eventLabels[NEXO_TM_EVENT_FINISH],
                   shown(end));
    // Without a finish, end is still 0 and the unsigned difference would wrap, so the total is
    // given as 0.
    const unsigned long long total = tds_[last].ended ? end - start : 0;
    CLogger::Print("******** Total time: %llu ticks, %d us ********\n", total, microseconds(total));
}
