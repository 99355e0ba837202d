#pragma once
// The supply of boards with the Pirol chip.

#include "camera/drivers/GPIO/CGPIODriverPirol.h"
#include "camera/drivers/POWER/CPowerSupply.h"

class CPowerSupplyPirol : public CPowerSupply {
  public:
    /// A new driver when the chip answers on this bus, else null.
    static CPowerSupply* IsAttached(CSMBusController* bus, const char* name, CObject* parent);

    CPowerSupplyPirol(const char* name, CObject* parent, CSMBusController* bus);
    ~CPowerSupplyPirol() override; ///< switches everything off

  protected:
    void SupplyAll(bool on) override;

  private:
    CGPIODriverPirol* const gpioDrv_;
};
