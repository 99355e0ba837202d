#pragma once
// Tensor operations on the firmware's own processor: workers, and a pool of jobs for them.

#include "neural/common/misc/CProfileUtility.h"
#include "neural/softwareEngine/CNexoSwEngineJob.h"
#include "pellum/containers/CIndexPool.h"
#include "pellum/jobs/CJobTask.h"

struct sSweProfileNodeDesc {
    enum Node : std::uint32_t { whole, outer_loop, inner_loop, count };
};

class CNexoSwEngineMaster {
  public:
    struct Config {
        std::uint32_t numWorkers; ///< the first is the most urgent
        std::uint64_t pipeDepth, jobDepth;
    };

    explicit CNexoSwEngineMaster(const Config& cfg);
    ~CNexoSwEngineMaster(); ///< no job is under way

    /// For any task; waits for room in the worker's pipe. False: no such worker, or no free job.
    bool Submit(std::uint32_t worker, const CNexoSwEngineJob::Config& job);
    static CProfileUtility& Profiler();

    static CNexoSwEngineMaster* pInstance_;

  private:
    static constexpr std::uint32_t maxWorkers = 8;
    static constexpr std::uint32_t count_ = 128; ///< of jobs
    static void JobDone(void* pMaster, CJob* pRawJob, std::size_t id, int status);

    const Config config_;
    std::unique_ptr<CJobTask> pWorkers_[maxWorkers];
    std::unique_ptr<CNexoSwEngineJob> pNodes_[count_];
    neural::Mutex mutex_{"mutex_ != (PELLUMMUTEX) 0"}; ///< guards the pool
    std::unique_ptr<CIndexPool> pJobPool_;
    std::unique_ptr<CProfileUtility> pProfiler_;
};
