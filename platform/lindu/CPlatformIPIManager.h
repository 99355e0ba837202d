#pragma once

#include "arch/mmio.h"
#include "pellum/hardware/CIPIManager.h"
#include "platform/lindu/registers.h"

class CPlatformIPIManager final : public CIPIManager {
  public:
    /// With `host` it stands on the host's side of the doorbells.
    CPlatformIPIManager(const char* name, CObject* parent, bool host)
        : CIPIManager(name, parent),
          set_(lindu::doorbells +
               (host ? lindu::doorbell::host_sets : lindu::doorbell::firmware_sets)),
          clear_(lindu::doorbells +
                 (host ? lindu::doorbell::host_clears : lindu::doorbell::firmware_clears)) {}

    void Set(unsigned doorbell) override { arch::write32(set_, 1u << doorbell % 32); }
    void Clear(unsigned doorbell) override { arch::write32(clear_, 1u << doorbell % 32); }
    int Pending(unsigned) const override { return 0; }

  private:
    const std::uintptr_t set_;
    const std::uintptr_t clear_;
};
