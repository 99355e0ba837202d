#pragma once
// Numbers that are given out only once: the versions of register images' contents.

#include "camera/common/PooledMutex.h"
#include "pellum/objects/CObject.h"

class CIspUUId final : public CObject {
  public:
    CIspUUId(const char* name, CObject* parent) : CObject(name, parent) {
        PELLUM_CHECK(ASSERT, NULL == instance);
        instance = this;
    }
    ~CIspUUId() override { instance = nullptr; }

    /// For any task.
    static std::uint32_t Get() {
        PELLUM_CHECK(ASSERT, NULL != instance);
        const CScopedLock lock(instance->mutex_);
        return instance->counter_++;
    }

    static inline CIspUUId* instance = nullptr;

  private:
    PooledMutex mutex_{"0 != mutex"};
    std::uint32_t counter_ = 0;
};
