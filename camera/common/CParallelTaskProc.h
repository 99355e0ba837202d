#pragma once
// A worker with a task of its own, for one job at a time: give each of two a job, then wait for
// both.

#include "camera/bases/command.h"
#include "camera/common/PooledMutex.h"
#include "pellum/filters/CFilter.h"

class CParallelTaskProc final : public CFilter {
  public:
    using Job = void (*)(void* first, void* second);

    CParallelTaskProc(const char* name, CObject* parent, int priority);

    /// Comes back at once. Every job is waited for before the next.
    int Submit(Job jobFunc, void* first, void* second);
    int Wait();

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

  private:
    void CmdRun(const camera::NowHead&, Job job, void* first, void* second);
    /// Commands run in their order, so that its end tells of the job's.
    void CmdSynchronise(const camera::NowHead&) {}

    PooledMutex mutex_;
    bool jobPending_ = false;
};
