#pragma once
// For boards whose cameras are supplied by somebody else: only their clocks and resets are ours.

#include "camera/drivers/POWER/CPowerSupply.h"

class CPowerSupplyAlt final : public CPowerSupply {
  public:
    /// A new driver on those boards, else null.
    static CPowerSupply* IsAttached(CSMBusController* bus, const char* name, CObject* parent);

    CPowerSupplyAlt(const char* name, CObject* parent) : CPowerSupply(name, parent, 0) { Run(); }
    ~CPowerSupplyAlt() override { Halt(); }

    using CObject::Info;
    int Info() const override;

  private:
    void CmdInit(bool full) override;
    int CmdTurnOnDevicePower(std::uint32_t bits) override;
    int CmdTurnOffDevicePower(std::uint32_t bits) override;
};
