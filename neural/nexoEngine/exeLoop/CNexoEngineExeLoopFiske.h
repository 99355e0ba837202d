#pragma once
// A request goes straight to one of its hardware queue's two slots, or waits: in its priority's
// queue for a slot, or in its job's queue while the job has requests at another priority, so that
// those of a job end in the order in which they came.
//
// The engine is switched on for the first list and off when nothing is left. All of that, and every
// callback, happens on the loop's own task.

#include "neural/common/misc/tunable/TunableManager.h"
#include "neural/drivers/tm/CQelNEDrv.h"
#include "neural/drivers/tm/CQelTMDrv.h"
#include "neural/nexoEngine/common/NexoDebugEvents.h"
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoop.h"

#include <atomic>
#include <optional>

class CNexoEngineExeLoopFiske final : public CNexoEngineExeLoop {
  public:
    CNexoEngineExeLoopFiske(const char* name, CObject* parent, int priority, const Limits& limits);
    ~CNexoEngineExeLoopFiske() override; ///< idle

    int SendHWRequest(std::uint32_t userId, const _sEngineRequest& request, std::uint32_t jobId,
                      std::uint32_t priority) override;
    int SendAbortRequest(std::uint32_t userId, std::uint32_t jobId) override;

    // --- for the controller's task: these three wait for the loop's ---
    void powerUpNexo() override;
    void powerDownNexo() override; ///< a busy engine goes off when its work is done
    /// Until nothing waits or runs, and the engine is off. False: no list has ended for so long.
    bool WaitAllIdle(std::int64_t patience_us);
    std::uint32_t EndedLists() const { return endedLists; } ///< so far, for any task

    void Reset(); ///< after a suspension
    void updateDSID(std::uint32_t dsid) { pTunables->UpdateDSID(dsid); }

    /// 1: abort the hardware queue where that hits no other job; else lists run to their end.
    static void setAbortMode(std::uint8_t mode) { abortMode = mode; }
    /// 1: the client hears when nothing was pushed for 2 s and lists are still running.
    static void setResetMode(std::uint8_t mode) { resetMode = mode; }
    static void setTaskSwitchEventDisp(std::uint8_t on) { taskSwitchEventDisp = on; }
    static bool dbgEventPrintOn;

    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    int SignalProcessor(SEMA semaphore) override;

  private:
    static constexpr std::uint32_t queues = neural::reg::tm::queues;
    static constexpr std::uint32_t slots = neural::reg::tm::slots;

    struct Job {
        std::uint32_t userId, jobId;
        bool operator==(const Job&) const = default;
    };
    struct sNexoRequest : _sEngineRequest {
        Job job;
        std::uint32_t priority; ///< the hardware queue
        std::uint64_t startTime;
        std::uint32_t nid;
        bool isLastTDFetched, isLastTDCompleted, isAborting;
        NexoDebugEvents* pDebugEvents;
    };
    enum Command : std::uint32_t {
        EXE_CMD_REQUEST = 1,
        EXE_CMD_ABORT,
        EXE_CMD_CHECK_IDLE,
        EXE_CMD_POWER_UP,
    };
    struct Message {
        Command command;
        union {
            sNexoRequest* pReq;
            Job job;
            bool* pCheckIdle;
        };
    };
    /// A job's requests that are in a priority queue or in a slot.
    struct Schedule {
        static constexpr std::uint32_t none = 0xFFFFFFFF;
        std::uint32_t priority = none;
        std::uint32_t count = 0;
    };
    struct Place {
        std::uint32_t queue, slot;
    };
    using Fifos = std::unique_ptr<std::unique_ptr<CFifo>[]>;

    Fifos MakeFifos(std::size_t count, const char* check, const char* checkEach) const;
    void Post(const Message& message) { neural::post(*pPipe, deliveredMessages_++, message); }
    bool CheckIdle();
    sNexoRequest* allocRequest();
    void releaseRequest(sNexoRequest* pReq);
    void Report(const sNexoRequest& request, eEngineRequestCallBackEvent event) const;
    void SwitchOn();
    void SwitchOffIfIdle();
    bool isNexoIdle() const;

    // scheduling.cpp
    std::uint32_t PriorityIndex(std::uint32_t userId, std::uint32_t priority) const {
        return userId + limits_.maxClinetNbr * priority;
    }
    std::uint32_t JobIndex(Job job) const { return job.userId + limits_.maxClinetNbr * job.jobId; }
    CFifo& PriorityQueue(const sNexoRequest& request) const {
        return *pPriorityQueue[PriorityIndex(request.job.userId, request.priority)];
    }
    CFifo& JobQueue(Job job) const { return *pJobQueue[JobIndex(job)]; }
    bool IsBusy(Place place) const { return reqRunningStatus[place.queue] >> place.slot & 1; }
    bool IsFull(std::uint32_t queue) const { return IsBusy({queue, 0}) && IsBusy({queue, 1}); }
    sNexoRequest& Running(Place place) { return reqRunning[place.queue][place.slot]; }

    void Admit(sNexoRequest* pReq);
    bool isHWReady(const sNexoRequest& request) const;
    bool AvailableScheduleInfo(const sNexoRequest& request) const;
    void AddScheduleInfo(const sNexoRequest& request);
    void RemoveScheduleInfo(const sNexoRequest& request);
    void ScheduleBehind(sNexoRequest* pReq);
    void Refuse(sNexoRequest* pReq);
    void pushToHW(sNexoRequest* pReq);
    void Promote(Job job);
    void Dispatch(std::uint32_t freedQueue, Job job);

    // events.cpp
    static int EventIsr(void* loop);
    static int DbgEventIsr(void* loop);
    void DrainEvents();
    void DrainDebugEvents();
    std::optional<Place> findRunningByNid(std::uint32_t nid) const;
    void HandleEvents();
    void HandleEventInt(const sInterruptBufferNode& entry);
    void EndFlush(Place place);
    void Finish(Place place, bool aborted);
    bool addDbgEvent(); ///< whether there were any
    void printTaskSwitchEvent(const NexoDebugEvents::Event& event, Place place);
    void handleResetSimple();

    // aborting.cpp
    void Abort(Job job);
    void flushPriorityQueues(Job job);
    void flushJobQueue(Job job);
    void Flushed(sNexoRequest* pReq);
    bool Holds(Place place, Job job) { return IsBusy(place) && Running(place).job == job; }
    bool IsShared(std::uint32_t queue, Job job) {
        return IsFull(queue) && (Running({queue, 0}).job != job || Running({queue, 1}).job != job);
    }
    void handleAbort_raisePriority(Job job, std::uint32_t queue);
    void handleAbort_abortRaisePriority(Job job, std::uint32_t queue);
    void AbortQueue(Job job, std::uint32_t queue);

    std::unique_ptr<CPool> pReqPool;
    neural::Mutex poolMutex{"poolMutex != (PELLUMMUTEX)0"};
    Fifos pPriorityQueue, pJobQueue;
    std::unique_ptr<Schedule[]> scheduleInfo;   ///< as the job queues
    std::unique_ptr<CIndexPool> pNidPool;       ///< a NID is its index + 1
    std::uint8_t reqRunningStatus[queues] = {}; ///< a bit for each busy slot
    sNexoRequest reqRunning[queues][slots] = {};
    std::atomic<std::uint32_t> endedLists = 0;

    std::unique_ptr<CInterruptBuffer> pIntBuf, pDbgIntBuf;
    std::uint32_t intHandler = 0, dbgQintHandler = 0;
    neural::Semaphore mySyncSema{"mySyncSema != (SEMA)0"};
    const SEMA myIntSema, dbgQIntSema, myTimeoutSema;
    pellum::port::Timer* pFrameDoneTimer = nullptr;
    std::unique_ptr<CPipe> pPipe;

    std::unique_ptr<CQelTMDrv> pQelDrv;
    std::unique_ptr<CQelNEDrv> pQelNeDrv;
    std::unique_ptr<TunableManager> pTunables;
    bool powered = true; ///< the host starts the firmware so
    bool isAllIdle = true;

    static std::uint8_t abortMode, resetMode, taskSwitchEventDisp;
};
