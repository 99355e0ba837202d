#pragma once
// Events.

#include "pellum/tasks/CRTOSObjectPool.h"

class CSemaphorePool final : public CRTOSObjectPool {
  public:
    CSemaphorePool(const char* name, CObject* parent, std::size_t maxsema);
    ~CSemaphorePool() override;
    int Return(SEMA semaphore); ///< neither signalled nor waited for
    /// In words; `task` gets who waits, 0 when nobody does, and may be null.
    static const char* SemaStatus(SEMA semaphore, TASK* task);
    void Status(PellumPrinter printer, const char* title, bool delimit) const;
    static CSemaphorePool* Instance() { return instance; }
    static CSemaphorePool* instance;

    using CObject::Info;
    int Info() const override;
};
