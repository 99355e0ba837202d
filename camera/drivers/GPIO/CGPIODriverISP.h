#pragma once
// The ISP's own pins: four gates of sensor clocks, then ten plain outputs.

#include "camera/devices/CGPIODriver.h"

class CGPIODriverISP final : public CGPIODriver {
  public:
    CGPIODriverISP(const char* name, CObject* parent);
    ~CGPIODriverISP() override { instance = nullptr; }

    bool GpioSet(unsigned int pin, bool level) override;
    bool GpioRead(unsigned int pin) override;

    static CGPIODriverISP* Instance() { return instance; }
    static inline CGPIODriverISP* instance = nullptr;
};
