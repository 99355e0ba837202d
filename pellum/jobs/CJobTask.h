#pragma once
// A task that runs jobs, one after the other. They come as data messages that begin with the job's
// address.

#include "pellum/containers/CFifo.h"
#include "pellum/filters/CFilter.h"
#include "pellum/jobs/CJob.h"

class CJobTask : public CFilter {
  public:
    /// Started at once. Up to `pipeCapacity` jobs may wait; with a depth of 0 none is run.
    CJobTask(const char* name, CObject* parent, int priority, std::uint32_t pipeCapacity,
             std::uint32_t jobDepth, std::uint32_t stackSize);
    ~CJobTask() override; ///< jobs that still wait are dropped

    /// For any task. -1 when the pipe stays full.
    int Post(CJob* job, int timeout);
    CPipe* Pipe() const { return pipe_; }

  protected:
    // On the job task.
    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    virtual void BeforeStartJob(CJob*) {}
    virtual void AfterJobProcessed(CJob*) {}

  private:
    struct Slot {
        enum class State : std::uint32_t { unused = 0, running = 3 };
        State state = State::unused;
        CJob* job = nullptr;
    };

    CPipe* pipe_ = nullptr;
    Slot* const slots_;
    CFifo free_; ///< slots
};
