#include "pellum/tasks/CResourcePool.h"

#include "pellum/check.h"
#include "pellum/tasks/CQueuePool.h"

CResourcePool* CResourcePool::instance = nullptr;

CResourcePool::CResourcePool(const char* name, CObject* parent, std::size_t maxres)
    : CRTOSObjectPool(name, parent) {
    PELLUM_CHECK(PRE, maxres > 0);
    queue_ = CQueuePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, queue_ != (PELLUMQUEUE)0);
    Start(1, maxres);
    instance = this;
}

CResourcePool::~CResourcePool() {
    PELLUM_CHECK(PRE, instance != 0);
    Stop();
    CQueuePool::Instance()->Return(queue_);
    instance = nullptr;
}
