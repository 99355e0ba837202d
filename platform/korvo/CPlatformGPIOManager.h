/*
 * Gives the framework the scratch registers as 32-bit words behind one device mapping, made at
 * construction. Read and Write check the index against tot_ and turn it into a byte offset, so
 * that index 3 lies 12 bytes behind base_.
 */
#pragma once

#include "arch/mmio.h"
#include "pellum/hardware/CGPIOManager.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/wire.h"
#include "platform/korvo/platform.h"

class CPlatformGPIOManager final : public CGPIOManager {
  public:
    /* tot_ belongs to the base class, which is constructed before base_, so the length of the
       mapping can use it. */
    CPlatformGPIOManager(const char* name, CObject* parent)
        : CGPIOManager(name, parent, pellum::scratch::total),
          base_(CMMU::MapDevice(korvo::platform.scratch_registers, 4 * tot_)) {}

    std::uint32_t Read(std::size_t index) const override {
        PELLUM_CHECK(PRE, index < tot_, return 0);
        return arch::read32(base_ + 4 * index);
    }
    void Write(std::size_t index, std::uint32_t value) override {
        PELLUM_CHECK(PRE, index < tot_, return );
        arch::write32(base_ + 4 * index, value);
    }

    using CObject::Info;
    int Info() const override {
        CGPIOManager::Info();
        return Outputter()("  base address = %p\n", reinterpret_cast<void*>(base_));
    }

  private:
    const std::uintptr_t base_;
};
