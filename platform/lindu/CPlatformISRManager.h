#pragma once
// The interrupt controller: one word tells what is pending, and several sources may stand behind
// it.

#include "pellum/hardware/CISRManager.h"

#include <array>

class CPlatformISRManager final : public CISRManager {
  public:
    CPlatformISRManager(const char* name, CObject* parent);

    void Mask(unsigned source) override;
    void Unmask(unsigned source) override;
    void ServiceRoutine() override;

    /// Before the hardware loses its power, and afterwards with `restore`.
    void SaveIntMask();
    void Init(bool restore);

    // --- the external interrupt, source 12 ---
    void SetExtIntSource(unsigned input);
    void SetExtIntMode(unsigned source, unsigned mode); ///< 0 to 3
    void ExtIntMask(unsigned source);
    void ExtIntUnmask(unsigned source);

    using CObject::Info;
    int Info() const override;

    std::array<std::uint32_t, 4> timercounts = {}; ///< interrupts of the wrapper's timers

  private:
    static constexpr std::size_t banks = 4;

    void HandleInterruptExternal(std::uint32_t event);
    void Change(unsigned source, bool mask);
    void LogHandled(unsigned source) override;

    std::uintptr_t externalInput_;
    std::array<std::uint32_t, banks> saved_ = {};
    std::uint32_t wrapperMask_; ///< of the four wrapper sources; the register can't be read
};
