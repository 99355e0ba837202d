#include "pellum/tasks/CQueuePool.h"

#include "pellum/check.h"

CQueuePool* CQueuePool::instance = nullptr;

CQueuePool::CQueuePool(const char* name, CObject* parent, std::size_t maxqueue)
    : CRTOSObjectPool(name, parent) {
    PELLUM_CHECK(PRE, maxqueue > 1);
    queue_ = 1;
    Start(2, maxqueue - 1);
    instance = this;
}

CQueuePool::~CQueuePool() {
    PELLUM_CHECK(PRE, instance != 0);
    Stop();
    instance = nullptr;
}

int CQueuePool::Return(PELLUMQUEUE number) {
    using pellum::QueueCondition;
    PELLUM_CHECK_TEXT(ASSERT, "queue != 0", number != 0, return -1);
    PELLUM_CHECK_TEXT(ASSERT, "queue <= nqueues",
                      static_cast<std::size_t>(number) <= pellum::queues(), return -1);
    const pellum::Queue& it = pellum::queue(number);
    PELLUM_CHECK_TEXT(ASSERT, "qheader[queue].fsema == NULLSEMA",
                      it.attached(QueueCondition::full) == 0, (void)0);
    PELLUM_CHECK_TEXT(ASSERT, "qheader[queue].nesema == NULLSEMA",
                      it.attached(QueueCondition::not_empty) == 0, (void)0);
    PELLUM_CHECK_TEXT(ASSERT, "qheader[queue].esema == NULLSEMA",
                      it.attached(QueueCondition::empty) == 0, (void)0);
    PELLUM_CHECK_TEXT(ASSERT, "qheader[queue].nfsema == NULLSEMA",
                      it.attached(QueueCondition::not_full) == 0, (void)0);
    return ObjectReturn(number);
}
