#pragma once
// A stage of a pixel pipe with two banks of registers: one is written while the other is at work.

#include "camera/devices/CDeviceDriver.h"
#include "pellum/check.h"

class BankedStage : public CObject {
  public:
    BankedStage(const char* name, CObject* parent, void* bank0, void* bank1)
        : CObject(name, parent), baseAddr_(bank0), bank0Addr_(bank0), bank1Addr_(bank1) {}

    virtual void RegisterBankSelect(eRegisterBankSelection bank) {
        PELLUM_CHECK(PRE, bank < REGISTER_BANK_SELECTION_TOTAL, return );
        bankInUse_ = bank;
        baseAddr_ = bank == REGISTER_BANK_SELECTION_0 ? bank0Addr_ : bank1Addr_;
    }

  protected:
    void* baseAddr_; ///< of the bank in use
    void* const bank0Addr_;
    void* const bank1Addr_;
    std::uint32_t bankInUse_ = 0;
};
