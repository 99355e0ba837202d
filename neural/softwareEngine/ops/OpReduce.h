#pragma once
// The position of the largest element along one axis; among equals, the first. A job that breaks
// the rules is a fault of the firmware's own, and stops it.

#include "neural/softwareEngine/job_config.h"

namespace swe {

struct OpReduce {
    static int Compute(const JobConfig& req);
};

} // namespace swe
