#pragma once

#include "arch/mmio.h"
#include "pellum/hardware/CGPIOManager.h"
#include "pellum/link/wire.h"
#include "platform/lindu/registers.h"

class CPlatformGPIOManager final : public CGPIOManager {
  public:
    CPlatformGPIOManager(const char* name, CObject* parent)
        : CGPIOManager(name, parent, pellum::scratch::total) {}

    std::uint32_t Read(std::size_t index) const override { return arch::read32(Address(index)); }
    void Write(std::size_t index, std::uint32_t value) override {
        arch::write32(Address(index), value);
    }

    using CObject::Info;
    int Info() const override {
        CGPIOManager::Info();
        return Outputter()("  base address = %p\n",
                           reinterpret_cast<void*>(lindu::scratch_registers));
    }

  private:
    std::uintptr_t Address(std::size_t index) const {
        PELLUM_CHECK_TEXT(ASSERT, "index < tot", index < tot_);
        return lindu::scratch_registers + 4 * index;
    }
};
