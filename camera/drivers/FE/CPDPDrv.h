#pragma once
// The stage that takes out a sensor's phase-detection pixels.

#include "camera/devices/CDeviceDriver.h"

class CPDPDrv : public CDeviceDriver {
  public:
    CPDPDrv(const char* name, CObject* parent, void* bank0, void* bank1)
        : CDeviceDriver(name, parent, bank0, bank1) {}
};
