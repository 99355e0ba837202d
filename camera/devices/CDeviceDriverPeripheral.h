#pragma once
// A device outside the chip. It is reached over a bus, and for a while that may be another one than
// it was built with.

#include "camera/devices/CIOController.h"
#include "camera/devices/power_rails.h"

class CDeviceDriverPeripheral : public CDeviceDriver {
  public:
    CDeviceDriverPeripheral(const char* name, CObject* parent, void* base)
        : CDeviceDriver(name, parent, base) {}
    CDeviceDriverPeripheral(const char* name, CObject* parent, unsigned long id,
                            CIOController* bus = nullptr)
        : CDeviceDriver(name, parent, id), ioCtrl_(bus), ioCtrlDefault_(bus) {}

    virtual void IOControllerSet(CIOController* ctrl) { ioCtrl_ = ctrl; }
    virtual void IOControllerRestore() { ioCtrl_ = ioCtrlDefault_; }
    virtual void PowerPrepare() {}
    virtual void PowerRailUpdate(const sPowerRailInfo* /*rails*/) {}
    // These switch lines that the device has to itself.
    virtual void PowerOn() {}
    virtual void PowerOff() {}
    /// The supply has taken its power away, and with it all that the chip knew. Comes on the
    /// supply's task, with interrupts masked: only note it.
    virtual void PowerLost() {}

  protected:
    CIOController* ioCtrl_ = nullptr;
    CIOController* ioCtrlDefault_ = nullptr;
};
