#include "neural/common/misc/CProfileUtility.h"

#include "neural/common/misc/time_code.h"
#include "pellum/tasks/CScopedLock.h"

CProfileUtility::CProfileUtility(std::uint32_t numNodes) {
    PELLUM_CHECK(ASSERT, numNodes < kMaxNodeNum);
}

void CProfileUtility::startNode(std::uint32_t node) {
    PELLUM_CHECK(ASSERT, node < kMaxNodeNum);
    const CScopedLock guard(mutex_);
    nodes_[node].used = nodes_[node].running = true;
    nodes_[node].start = IspTimeCodeGet();
}

void CProfileUtility::stopNode(std::uint32_t node) {
    PELLUM_CHECK(ASSERT, node < kMaxNodeNum);
    const CScopedLock guard(mutex_);
    nodes_[node].total += IspTimeCodeGet() - nodes_[node].start;
    ++nodes_[node].count;
    nodes_[node].running = false;
}
