#pragma once
// One list of TDs to run, as a client hands it to the execution loop and gets it back.

#include "neural/drivers/registers.h"

#include <cstddef>

enum eEngineRequestCallBackEvent : std::uint32_t {
    eNexoRequestCallBackEvent_pushed,
    eNexoRequestCallBackEvent_done,
    eNexoRequestCallBackEvent_aborted, ///< or flushed from a queue, or refused
    eNexoRequestCallBackEvent_reset,   ///< the watchdog's time is up
    eNexoRequestCallBackEvent_max,
};

struct _sEngineRequest;
class CNexoProgramManagerFiske;

/// What is in the hardware's slots, two for each queue; null where nothing is.
using RunningRequests =
    std::array<const _sEngineRequest*, neural::reg::tm::queues * neural::reg::tm::slots>;

/// On the loop's task, which it must not wait for. The request is gone afterwards. `running` comes
/// with a reset only.
using EngineCallBack = void (*)(const _sEngineRequest& request, eEngineRequestCallBackEvent event,
                                const RunningRequests* running);

/// Who hears of a call that isn't the host's, and what he wants to be told along with it.
struct sCallCompletion {
    using Function = void (*)(std::uint32_t programId, std::uint32_t processId,
                              std::uint32_t procedureId, std::uint64_t uuid,
                              eEngineRequestCallBackEvent event, void* context,
                              std::uintptr_t value);
    Function function = nullptr;
    void* context = nullptr;
    std::uintptr_t value = 0;
};

/// The debug events of one request, by type.
struct sEventStatistics {
    static constexpr std::uint32_t notSeen = 0xFFFFFFFF;
    std::uint32_t count[NEXO_TM_EVENT_MAX];
    std::uint32_t firstTid[NEXO_TM_EVENT_MAX];
};

/// Where the host wants them: a _sCNexoStatsDataDbgEvent, which the firmware only writes.
struct sDbgEventBlock {
    std::byte* data = nullptr;
    std::uint32_t capacity = 0;
};

struct _sEngineRequest {
    enum Kind : std::uint32_t { from_host = 0, with_function = 5 };
    struct Buffer {
        std::uint32_t bufIndex, address;
    };

    std::uint32_t id; ///< the slot that it holds in its process
    CNexoProgramManagerFiske* owner;

    // --- what the loop reads ---
    std::uint32_t tdAddress; ///< of the first TD
    std::uint32_t firstTdSize;
    std::uint32_t tdCount;
    std::uint32_t bar[neural::reg::tm::bars];
    std::uint32_t dbgEventMode;
    sDbgEventBlock dbgEventBlock;

    // --- what it writes ---
    sEventStatistics events;

    // --- what it carries ---
    std::uint64_t uuid;
    std::uint32_t progId, procId, procedureId;
    std::uint32_t queuePriority;
    Kind kind;
    sCallCompletion completion;  ///< with_function
    bool reportStart, reportEnd; ///< from_host
    std::uint32_t outputAddress, outputSize, outputBufIndex;
    std::uint32_t statsAddress, statsSize; ///< wired; 0: none
    Buffer buffers[32];                    ///< of a graph procedure
    EngineCallBack callback;
};
