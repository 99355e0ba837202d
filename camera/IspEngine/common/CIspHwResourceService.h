#pragma once
// The one way to the pipeline's shared hardware. The generation's subclass has the operations.

#include "camera/common/PooledMutex.h"
#include "pellum/filters/CFilter.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

class CIspHwResourceService : public CFilter {
  public:
    ~CIspHwResourceService() override { instance = nullptr; }

    /// These nest. The hardware state's lock is taken inside this one.
    void lock();
    void unlock();

    static inline CIspHwResourceService* instance = nullptr;

  protected:
    CIspHwResourceService(const char* name, CObject* parent, int priority);

  private:
    PooledMutex mutex_;
    int depth_ = 0;
};

/// A semaphore and its unit of the signal pool, for CIOObject::Spawn(), which takes them over.
SEMA AcquireTaskSignal(const char* check);
