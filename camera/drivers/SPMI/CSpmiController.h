#pragma once
// A master of the power-management bus.

#include "camera/devices/CDeviceDriver.h"

class CSpmiController : public CDeviceDriver {
  public:
    CSpmiController(const char* name, CObject* parent, void* configurationBase,
                    void* controllerBase, unsigned int /*line*/, unsigned int /*taskPriority*/)
        : CDeviceDriver(name, parent, controllerBase), configurationBase_(configurationBase) {}

    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
    /// The host may have moved them while the firmware slept. 1 for a null address.
    virtual int ConfigAndBaseAddressSet(void* configurationBase, void* controllerBase) {
        if (configurationBase == nullptr || controllerBase == nullptr) return 1;
        configurationBase_ = configurationBase;
        baseAddr_ = controllerBase;
        return 0;
    }

  protected:
    void* configurationBase_;
};
