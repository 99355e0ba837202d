#pragma once
// A bank of general-purpose pins, on the chip or on a companion. A driver has to set and read them;
// all else is optional.

#include "camera/devices/CDeviceDriverPeripheral.h"

enum gpioAttrib : std::uint32_t {};

class CGPIODriver : public CDeviceDriverPeripheral {
  public:
    using Handler = void (*)(void* argument);

    CGPIODriver(const char* name, CObject* parent, unsigned long id, unsigned short pins)
        : CDeviceDriverPeripheral(name, parent, id), pinCount_(pins) {}

    int Reset() override { return ResetPins(0); }
    int Standby(bool) override { return 0; }

    // 0: done, which includes that there was nothing to do.
    virtual int Probe() { return 0; }
    virtual int Init() { return InitPins(0); }
    virtual int InitPins(unsigned int /*options*/) { return 0; }
    virtual int Deinit() { return 0; }
    virtual int ResetPins(unsigned int /*options*/) { return 0; }
    virtual int Configure(unsigned int /*pin*/, gpioAttrib) { return 0; }
    virtual int Reconfigure(unsigned int pin, gpioAttrib attributes) {
        return Configure(pin, attributes);
    }
    // 1: the bank can't.
    virtual int IrqEnable(unsigned int /*pin*/) { return 1; }
    virtual int IrqDisable(unsigned int /*pin*/) { return 1; }

    /// The revision of the chip that the pins belong to, where its driver has read one.
    std::uint32_t ChipRevisionGet() const { return chipRevision_; }
    virtual unsigned short PinCountGet() { return pinCount_; }
    virtual bool PinValid(unsigned int pin) { return pin < pinCount_; }
    /// True: done.
    virtual bool GpioSet(unsigned int pin, bool level) = 0;
    virtual bool GpioRead(unsigned int pin) = 0;
    virtual bool GpioToggle(unsigned int /*pin*/) { return false; }

    /// What a channel of the bank's converter measures, in mV, uA or degrees Celsius.
    virtual float GetOutputs(unsigned int /*channel*/, bool /*print*/) { return 0.0f; }
    /// The channels that measure a pin's regulator. False: it isn't measured.
    virtual bool GetAdcChannel(unsigned int /*pin*/, int& /*voltage*/, int& /*current*/) {
        return false;
    }

    // 1: the bank has no interrupts.
    virtual int IsrRegister(unsigned int /*pin*/, Handler) { return 1; }
    virtual int IsrUnregister(unsigned int /*pin*/, Handler) { return 1; }

  protected:
    std::uint16_t pinCount_;
    std::uint32_t chipRevision_ = 0;
};
