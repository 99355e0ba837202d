/*
 * Declares the PirolVariant that fills in the power sequences and the sensor voltage for one
 * board.
 */
#pragma once
// The supply of board 196, which has one rear camera.

#include "camera/drivers/POWER/Pirol/PirolVariant.h"

class CPowerSupplyPirolW59 final : public PirolVariant {
  public:
    CPowerSupplyPirolW59(const char* name, CObject* parent, CSMBusController* bus)
        : PirolVariant(name, parent, bus, "W59: %x %x %x %x\n",
                       "W59: shared 3V3 between Bexil & Wide\n") {}
    // From a base class's destructor, virtual calls would no longer reach this class's overrides.
    ~CPowerSupplyPirolW59() override { Halt(); }

    int MiscOutputSet(ePowerOutputSrc src, float value, int level, unsigned long select) override;

  private:
    void CmdInit(bool full) override;
    int CmdTurnOnDevicePower(std::uint32_t bits) override;
    int CmdTurnOffDevicePower(std::uint32_t bits) override;

    // The caller must clear the camera's bit itself.
    void WideOff();
    void FrontOff();
};
