#pragma once
// The engine's compute core.

#include "neural/common/misc/chip_id.h"
#include "neural/drivers/CDeviceDriver.h"

class CQelNEDrv final : public CDeviceDriver {
  public:
    CQelNEDrv(const char* name, CObject* parent, std::uintptr_t base)
        : CDeviceDriver(name, parent, base), chipRevision_(ChipRevGet()) {}

    int Reset() override;
    int Standby(bool) override { return 1; }
    /// Whether the core keeps its kernel for the next TD. If that never comes, it needs a reset.
    bool isRewindMode() const;

  private:
    const eChipRevision chipRevision_;
};
