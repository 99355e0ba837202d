#pragma once
// The receiver of the sensors' low-power serial links.

#include "camera/devices/CDeviceDriver.h"

class CLPDPFISKE final : public CDeviceDriver {
  public:
    CLPDPFISKE(const char* name, CObject* parent, void* base, int /*intSrcLine*/)
        : CDeviceDriver(name, parent, base) {}

    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
};
