#pragma once

#include "camera/devices/CGPIODriver.h"

#include <string>

namespace camera::test {

/// A bank of two pins that notes what is done to it. Its first pin has a regulator.
struct Pins : CGPIODriver {
    Pins(const char* name, std::string& diary, std::uint32_t revision = 0)
        : CGPIODriver(name, nullptr, 0, 2), diary_(diary) {
        chipRevision_ = revision;
    }
    bool GpioSet(unsigned int, bool) override { return true; }
    bool GpioRead(unsigned int) override { return true; }
    int Reset() override { return note("reset"), 0; }
    int Deinit() override { return note("deinit"), 1; }
    int IsrRegister(unsigned int pin, Handler) override {
        return note("isr" + std::to_string(pin)), 0;
    }
    bool GetAdcChannel(unsigned int pin, int& voltage, int& current) override {
        voltage = 7, current = -1;
        return pin == 0;
    }
    float GetOutputs(unsigned int channel, bool) override { return channel == 7 ? 2850.5f : 0; }

  private:
    void note(const std::string& what) { diary_ += what + " " + NameGet() + ", "; }
    std::string& diary_;
};

} // namespace camera::test
