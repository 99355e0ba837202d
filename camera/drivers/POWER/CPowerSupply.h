#pragma once
// Switches the cameras' supplies, clocks and resets. A board has one; a subclass knows its chip.

#include "camera/devices/CDeviceDriver.h"

class CSMBusController;
struct sPowerRailInfo;
enum ePowerOutputSrc : std::uint32_t {};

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
    virtual int GetPowerRail(unsigned long /*channel*/, int, const void** /*map*/) { return 0; }
    virtual void PowerRailMapping(const void* /*map*/, sPowerRailInfo*) {}
    virtual std::uint64_t GetPowerOnTimeCode(unsigned int /*rail*/) { return 0; }
    virtual int MiscOutputSet(ePowerOutputSrc, float, int, unsigned long) { return 0; }

    static CPowerSupply* Instance() { return instance; }
    static inline CPowerSupply* instance = nullptr;

  protected:
    CPowerSupply(const char* name, CObject* parent, unsigned long id);

    virtual void CmdInit(bool /*full*/) {}
    virtual void SupplyAll(bool /*on*/) {}
};
