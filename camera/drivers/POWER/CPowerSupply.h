#pragma once
// Switches the cameras' supplies, clocks and resets. A board has one; a subclass knows its chip.

#include "camera/devices/CDeviceDriver.h"

class CSMBusController;

class CPowerSupply : public CDeviceDriver {
  public:
    ~CPowerSupply() override { instance = nullptr; }

    int Reset() override;
    int Standby(bool) override { return 1; }

    virtual void WaitTaskReady() {}
    /// Until all is done that was asked for before.
    virtual void WaitHWReady() {}
    virtual void Init() { CmdInit(false); }
    virtual void TurnOnAllRail(); ///< may come back before they are on
    virtual void TurnOffAllRail();

    static CPowerSupply* Instance() { return instance; }
    static inline CPowerSupply* instance = nullptr;

  protected:
    CPowerSupply(const char* name, CObject* parent, unsigned long id);

    virtual void CmdInit(bool /*full*/) {}
    virtual void SupplyAll(bool /*on*/) {}
};
