#pragma once
// The power chip's switches and regulators as pins. The chip's driver owns this one.

#include "camera/devices/CGPIODriver.h"

class CSMBusController;

class CGPIODriverPirol final : public CGPIODriver {
  public:
    static constexpr unsigned short chipAddress = 0x40;

    CGPIODriverPirol(const char* name, CObject* parent, CSMBusController* smb_interface);
    ~CGPIODriverPirol() override { instance = nullptr; }

    bool GpioSet(unsigned int pin, bool level) override;
    bool GpioRead(unsigned int pin) override;

    static CGPIODriverPirol* Instance() { return instance; }
    static inline CGPIODriverPirol* instance = nullptr;

  private:
    unsigned short RegisterOf(unsigned int pin);
};
