#pragma once
// The supply of boards 194 and 195. The two rear cameras share lens_supply, ldo_21 and
// flash_enable; the front and the infrared camera share a clock.

#include "camera/drivers/POWER/Pirol/PirolVariant.h"

class CPowerSupplyPirolQ57 final : public PirolVariant {
  public:
    CPowerSupplyPirolQ57(const char* name, CObject* parent, CSMBusController* bus)
        : PirolVariant(name, parent, bus, "Q5x: %x %x %x %x\n",
                       "Q57: shared 3V3 between Bexil & Wide\n") {}
    ~CPowerSupplyPirolQ57() override { Halt(); }

    int MiscOutputSet(ePowerOutputSrc src, float value, int level, unsigned long select) override;

  private:
    void CmdInit(bool full) override;
    int CmdTurnOnDevicePower(std::uint32_t bits) override;
    int CmdTurnOffDevicePower(std::uint32_t bits) override;

    /// Whether a camera's sequence must be played: it is off, or its `reg` has lost power. One that
    /// is left on is switched off first.
    bool NeedsStart(ePowerGroup group, unsigned short reg, std::uint32_t bits);
    void CameraOff(ePowerGroup group);
};
