#include "neural/common/framework/CRPCTraceQueue.h"

#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <utility>

bool CRPCTraceQueue::Add(const sCQelCmdSignpost& record) {
    const CScopedLock guard(mutex_);
    const bool closes = filled_ == perGroup;
    if (closes) {
        ++full_;
        filled_ = 0;
    }
    if (full_ == groups)
        CLogger::Error("ERR: ", __FILE__, __LINE__,
                       "All %d of trace buffer cache is used. (trace point drops)", int{groups});
    else
        records_[(oldest_ + full_) % groups][filled_++] = record;
    return closes;
}

void CRPCTraceQueue::Take(sCQelCmdSignpostGroup& block) {
    const CScopedLock guard(mutex_);
    const std::uint32_t count = full_ != 0 ? perGroup : std::exchange(filled_, 0);
    std::copy_n(records_[oldest_], count, block.records);
    block.count = count;
    if (full_ == 0) return;
    --full_;
    oldest_ = (oldest_ + 1) % groups;
}
