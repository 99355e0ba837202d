#pragma once
// The framework's interrupt sources on the kernel's lines. The kernel owns the controller; all
// lines lead to one entry, which serves the handlers that are registered with the framework.

#include "pellum/hardware/CISRManager.h"

#include <array>

class CPlatformISRManager final : public CISRManager {
  public:
    CPlatformISRManager(const char* name, CObject* parent);
    ~CPlatformISRManager() override;

    void Mask(unsigned source) override;
    /// The first time for a line in a task: the kernel allocates a record.
    void Unmask(unsigned source) override;

    // In interrupt context.
    void ServiceRoutine() override; ///< the doorbells that have been rung
    void ServiceRoutine(unsigned source);

    // Around a sleep, in which the controller loses its masks.
    void SaveIntMask();
    void Init(bool restore);

    static CPlatformISRManager* Instance() { return static_cast<CPlatformISRManager*>(instance); }

  private:
    static constexpr unsigned banks = 4, sources = 32 * banks;

    std::uint32_t openDoorbells_ = 0;
    std::array<std::uint32_t, banks> savedMasks_ = {};
};

/// What the kernel calls; the context is the source.
void irqc(void* context);
