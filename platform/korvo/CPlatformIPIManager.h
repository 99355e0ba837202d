/*
 * Rings and clears doorbells through two registers, one address for each action, picked at
 * construction by whether there is a host. A write carries a single bit and needs no read before
 * it, so the other doorbells are left alone. The clear register also serves as the status that
 * Pending looks at.
 */
#pragma once

#include "arch/mmio.h"
#include "pellum/hardware/CIPIManager.h"
#include "pellum/hardware/CMMU.h"
#include "platform/korvo/platform.h"

class CPlatformIPIManager final : public CIPIManager {
  public:
    CPlatformIPIManager(const char* name, CObject* parent, bool hostMode)
        : CPlatformIPIManager(name, parent,
                              hostMode ? korvo::platform.doorbells_without_host
                                       : korvo::platform.doorbells) {}

    void Set(unsigned doorbell) override { Write(set_, doorbell); }
    void Clear(unsigned doorbell) override { Write(clear_, doorbell); }
    // Read() covers one word. The test for 32 stands before the shift, which would be undefined
    // from 32 on.
    int Pending(unsigned doorbell) const override {
        return korvo::platform.tells_pending && doorbell < 32 && (Read() >> doorbell & 1) != 0;
    }
    /// The doorbells that the other side has rung, a bit for each.
    std::uint32_t Read() const { return arch::read32(clear_); }

    static CPlatformIPIManager* Instance() { return static_cast<CPlatformIPIManager*>(instance); }

  private:
    CPlatformIPIManager(const char* name, CObject* parent, const korvo::Platform::Doorbells& at)
        : CIPIManager(name, parent), set_(CMMU::MapDevice(at.set, 4)),
          clear_(CMMU::MapDevice(at.clear, 4)) {}
    // Doorbell 5 becomes the value 0x20 at offset 0.
    static void Write(std::uintptr_t bank, unsigned doorbell) {
        arch::write32(bank + doorbell / 32 * 4, 1u << doorbell % 32);
    }

    const std::uintptr_t set_;
    const std::uintptr_t clear_;
};
