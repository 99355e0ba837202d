#pragma once
// A budget: each event that an interrupt handler signals takes one unit of it.

#include "pellum/objects/CObject.h"

class CSignalPool final : public CObject {
  public:
    CSignalPool(const char* name, CObject* parent, std::size_t maxsig);
    ~CSignalPool() override;

    bool Acquire(); ///< false when none is left; also in interrupts, as Return
    void Return();
    std::size_t Available() const { return available_; }
    std::size_t Managed() const { return tot_; }

    using CObject::Info;
    int Info() const override;

    static CSignalPool* Instance() { return instance; }
    static CSignalPool* instance;

  private:
    std::size_t tot_, available_;
    std::size_t exchanged_ = 0;
    std::size_t watermark_ = 0;
};
