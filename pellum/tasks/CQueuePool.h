#pragma once
// Queues. Number 1 is the pool's own.

#include "pellum/tasks/CRTOSObjectPool.h"

class CQueuePool final : public CRTOSObjectPool {
  public:
    CQueuePool(const char* name, CObject* parent, std::size_t maxqueue);
    ~CQueuePool() override;
    int Return(PELLUMQUEUE number); ///< with no event attached any more
    static CQueuePool* Instance() { return instance; }
    static CQueuePool* instance;
};
