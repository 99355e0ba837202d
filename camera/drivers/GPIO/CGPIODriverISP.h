#pragma once
// The ISP's own pins: four gates of sensor clocks, then ten plain outputs.

#include "camera/devices/CGPIODriver.h"

class CGPIODriverISP final : public CGPIODriver {
  public:
    CGPIODriverISP(const char* name, CObject* parent);
    ~CGPIODriverISP() override { instance = nullptr; }

    bool GpioSet(unsigned int pin, bool level) override { return RegAccess(true, pin, level); }
    bool GpioRead(unsigned int pin) override { return RegAccess(false, pin, false); }

    static CGPIODriverISP* Instance() { return instance; }
    static inline CGPIODriverISP* instance = nullptr;

  private:
    bool RegAccess(bool set, unsigned int gpio, bool value);
};
