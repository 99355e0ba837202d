/*
 * Runs jobs that others post. Post sends only the job's pointer through the pipe at input 0;
 * DataProcessor takes it out, holds a slot while the job runs and completes it last. The job must
 * therefore live until Complete.
 */
#include "pellum/jobs/CJobTask.h"

#include "pellum/filters/CPipe.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

CJobTask::CJobTask(const char* name, CObject* parent, int priority, std::uint32_t pipeCapacity,
                   std::uint32_t jobDepth, std::uint32_t stackSize)
    : CFilter(name, parent, priority, 1, 0, 0),
      slots_(pellum::create_array<Slot>("slots_ != 0", jobDepth)), free_(std::max(jobDepth, 1u)) {
    for (Slot& slot : std::span(slots_, jobDepth))
        free_.Put(&slot);
    Spawn(stackSize, 0, nullptr, true);
    Setup();
    Start();
    pipe_ = pellum::create<CPipe>("pipe_ != 0", "DCNPipeIn", this, static_cast<int>(pipeCapacity));
    BindInput(0, pipe_);
}

CJobTask::~CJobTask() {
    Stop();
    BindInput(0, nullptr);
    delete pipe_;
    // The queue lets go of its slot pointers before the array they point into is deleted.
    free_.Flush();
    delete[] slots_;
}

int CJobTask::Post(CJob* job, int timeout) {
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(job));
    std::memcpy(message.data.bytes, &job, sizeof(job));
    return pipe_->Post(&message, timeout);
}

void CJobTask::DataProcessor(std::size_t pin, std::size_t size, void* data) {
    CJob* job = nullptr;
    if (size >= sizeof(job)) std::memcpy(&job, data, sizeof(job));
    if (job == nullptr) {
        PELLUM_ERROR(DbgLevelGet(), "JobTask Got Null Job\n");
        return;
    }
    if (pin != 0) return job->Complete(0);
    auto* const slot = static_cast<Slot*>(free_.Get());
    // Without a free slot the job is not run, and its owner hears -1.
    if (slot == nullptr) return job->Complete(-1);

    *slot = {Slot::State::running, job};
    BeforeStartJob(job);
    job->Run();
    AfterJobProcessed(job);
    *slot = {};
    // The slot goes back before Complete, whose callback may delete the job; nothing touches the
    // job after that.
    free_.Put(slot);
    job->Complete(0);
}
