#include "neural/softwareEngine/CNexoSwEngineMaster.h"

#include "pellum/tasks/CScopedLock.h"

#include <cstdio>

CNexoSwEngineMaster* CNexoSwEngineMaster::pInstance_ = nullptr;

namespace {
constexpr int first_worker_priority = 60, worker_priority_step = 4;
constexpr std::uint32_t worker_stack = 0x4000;
} // namespace

CNexoSwEngineMaster::CNexoSwEngineMaster(const Config& cfg) : config_(cfg) {
    PELLUM_CHECK(PRE, !pInstance_);
    PELLUM_CHECK_TEXT(PRE, "cfg.numWorkers <= (8)", cfg.numWorkers <= maxWorkers);
    char name[CObject::nameSize];
    for (int i = 0; i < static_cast<int>(cfg.numWorkers); ++i) {
        std::snprintf(name, sizeof(name), "worker%d", i);
        pWorkers_[i] = neural::make<CJobTask>(
            "pWorkers_[i]", name, nullptr, first_worker_priority + worker_priority_step * i,
            static_cast<std::uint32_t>(cfg.pipeDepth), static_cast<std::uint32_t>(cfg.jobDepth),
            worker_stack);
    }
    for (std::uint32_t i = 0; i < count_; ++i) {
        std::snprintf(name, sizeof(name), "job%d", i);
        pNodes_[i] = neural::make<CNexoSwEngineJob>("pNodes_[i]", name, nullptr, JobDone, this, i);
    }
    pJobPool_ = neural::make<CIndexPool>("__null != pJobPool_", count_);
    pProfiler_ = neural::make<CProfileUtility>("pProfiler_", sSweProfileNodeDesc::count);
    pInstance_ = this;
}

CNexoSwEngineMaster::~CNexoSwEngineMaster() {
    for (auto& worker : pWorkers_)
        worker.reset(); // one may still be in its last job's callback
    pInstance_ = nullptr;
}

CProfileUtility& CNexoSwEngineMaster::Profiler() {
    PELLUM_CHECK(PRE, pInstance_);
    PELLUM_CHECK(PRE, pInstance_->pProfiler_);
    return *pInstance_->pProfiler_;
}

bool CNexoSwEngineMaster::Submit(std::uint32_t worker, const CNexoSwEngineJob::Config& job) {
    if (worker >= config_.numWorkers) return false;
    const std::size_t id = (CScopedLock(mutex_), pJobPool_->Get());
    if (id == CIndexPool::invalidIndex) return false;
    pNodes_[id]->config = job;
    pNodes_[id]->config.id = static_cast<std::uint32_t>(id);
    return pWorkers_[worker]->Post(pNodes_[id].get(), PELLUM_FOR_EVER) == 0;
}

void CNexoSwEngineMaster::JobDone(void* pMaster, CJob* pRawJob, std::size_t id, int status) {
    PELLUM_CHECK(PRE, pRawJob);
    PELLUM_CHECK(PRE, pMaster);
    PELLUM_CHECK(PRE, id < count_);
    auto& master = *static_cast<CNexoSwEngineMaster*>(pMaster);
    // A copy: once it is back in the pool, somebody else may fill the job.
    const CNexoSwEngineJob::Config job = static_cast<CNexoSwEngineJob*>(pRawJob)->config;
    const int rc = (CScopedLock(master.mutex_), master.pJobPool_->Return(id));
    PELLUM_CHECK(ASSERT, rc == 0);
    if (job.callback != nullptr)
        job.callback(status, job.result, job.arguments[0], job.arguments[1]);
}
