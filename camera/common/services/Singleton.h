#pragma once
// A service has one object, which its users find in `instance`; null while there is none.

#include "pellum/check.h"

template <typename Service>
class Singleton {
  public:
    static inline Service* instance = nullptr;

    Singleton(const Singleton&) = delete;
    Singleton& operator=(const Singleton&) = delete;

  protected:
    Singleton() { PELLUM_CHECK(ASSERT, NULL == instance); }
    ~Singleton() { instance = nullptr; }

    /// The last step of a service's constructor: other tasks may use it from then on.
    static void Publish(Service* service) { instance = service; }
};
