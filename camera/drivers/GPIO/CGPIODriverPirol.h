#pragma once
// The power chip's switches and regulators as pins, and its converter. The chip's driver owns this
// one.

#include "camera/common/PooledMutex.h"
#include "camera/devices/CGPIODriver.h"

class CSMBusController;

class CGPIODriverPirol final : public CGPIODriver {
  public:
    static constexpr std::uint64_t adcDump = 0xADC, allChannels = 0xCA1B; ///< for SpecialFn()

    CGPIODriverPirol(const char* name, CObject* parent, CSMBusController* smb_interface);
    ~CGPIODriverPirol() override { instance = nullptr; }

    /// With adcDump it prints conversions: of channel `a`, of allChannels, or, with a count, of the
    /// 32-bit channel numbers at `a` in the host's memory.
    std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t count,
                            std::uint64_t) override;

    bool GpioSet(unsigned int pin, bool level) override;
    bool GpioRead(unsigned int pin) override; ///< false when the chip doesn't answer
    float GetOutputs(unsigned int channel, bool print) override; ///< 0 when the conversion fails
    bool GetAdcChannel(unsigned int pin, int& voltage, int& current) override;

    static CGPIODriverPirol* Instance() { return instance; }
    static inline CGPIODriverPirol* instance = nullptr;

    /// Held from the choice of a channel until its result is read.
    const PooledMutex converter;

  private:
    unsigned short RegisterOf(unsigned int pin);
    int Convert(unsigned int channel);
};
