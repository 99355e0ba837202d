#pragma once
// Collects the debug events of one running network: for the host's statistics buffer, and for the
// lists and profiles that can be printed at its end. For the execution loop's task only.

#include "neural/nexoEngine/common/engine_request.h"
#include "pellum/containers/CPool.h"

#include <memory>
#include <span>

enum eNetworkPrintMode : std::uint32_t {
    NETWORK_PRINT_NOTHING,
    NETWORK_EVENTS_BY_TASK,
    NETWORK_EVENTS_BY_TICK,
    NETWORK_TD_PROFILING,
    NETWORK_TASK_SWITCHES,
    NETWORK_PERF_PROFILING,
};

class NexoDebugEvents {
  public:
    struct Event {
        _sEventInfo info;
        std::uint64_t tick;
    };

    /// Only a mode that prints something gets tables, and only if the heap has room for them.
    NexoDebugEvents(std::uint32_t nid, std::uint32_t tdCount, std::uint32_t mode,
                    const sDbgEventBlock& block);

    /// An event of another network waits in the stash for that one. -1: dropped.
    int AddEntry(const Event& event);
    void CheckStash();
    void Done(std::uint32_t mode);
    void Print(std::uint32_t mode);
    const sEventStatistics& Statistics() const { return statistics_; }

    /// Drops what has been stashed, and the stash's pool.
    static void DeleteStash();

  private:
    struct TD {
        bool ended, switched;
        std::uint8_t previousQueue;
        std::uint64_t start, end;
    };
    struct Node {
        Event event;
        Node* next;
    };
    static int Stash(const Event& event);
    void Store(const Event& event);
    int Tabulate(const Event& event);
    std::span<Event> Events() const { return {events_.get(), fill_}; }

    void PrintByTask();
    void PrintByTick();
    void PrintTDs() const;
    void PrintSwitches() const;
    void PrintTotal() const;

    const std::uint32_t nid_, tdCount_;
    const sDbgEventBlock block_;
    std::uint32_t stored_ = 0, seen_ = 0;
    sEventStatistics statistics_ = {};
    std::unique_ptr<Event[]> events_; ///< starts, ends and switches
    std::size_t fill_ = 0;
    std::unique_ptr<TD[]> tds_;

    static CPool* pNodePool;
    static Node* stash; ///< newest first
};
