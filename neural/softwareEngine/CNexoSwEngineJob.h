#pragma once

#include "neural/softwareEngine/job_config.h"
#include "neural/softwareEngine/ops/OpReduce.h"
#include "pellum/jobs/CJob.h"

class CNexoSwEngineJob final : public CJob {
  public:
    using Config = swe::JobConfig;

    CNexoSwEngineJob(const char* name, CObject* parent, Callback callback, void* master,
                     std::uint32_t index)
        : CJob(name, parent, callback, master, index), config{.id = index} {}

    /// Does nothing for an operation that it doesn't know.
    int Processor() { return config.operation == swe::reduce ? swe::OpReduce::Compute(config) : 0; }
    void Run() override { Processor(); }

    Config config;
};
