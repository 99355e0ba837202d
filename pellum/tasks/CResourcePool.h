#pragma once
// Mutexes, ready for use. They go back with ObjectReturn.

#include "pellum/tasks/CRTOSObjectPool.h"

class CResourcePool final : public CRTOSObjectPool {
  public:
    CResourcePool(const char* name, CObject* parent, std::size_t maxres);
    ~CResourcePool() override;
    static CResourcePool* Instance() { return instance; }
    static CResourcePool* instance;
};
