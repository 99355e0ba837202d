#pragma once
// The processor's own two timers. They are set anew at each expiry.

#include "arch/processor.h"
#include "pellum/hardware/CTimerManager.h"

class CPlatformTimerManager final : public CTimerManager {
  public:
    CPlatformTimerManager(const char* name, CObject* parent, std::uint32_t minimum,
                          std::uint32_t maximum, unsigned line, bool rtos);

    // In units of 256 ticks of the clock.
    std::uint64_t CountInISRGet() const override;
    std::uint64_t CountGet() const override { return CountInISRGet(); }
    std::uint64_t CountsToMs(std::uint64_t counts) const override;

    using CObject::Info;
    int Info() const override;

    /// What the timers count, in Hz.
    inline static std::uint64_t clock = 24'000'000;

  private:
    void HWReset() override;
    void HWStart() override;
    void HWStop() override;
    void HWClearIRQ() override;
    void LetThrough() const;

    const arch::Timer timer_;
    std::uint32_t reload_ = 1; ///< ticks of a period
    std::uint64_t count_ = 0;  ///< at the start of this period
};
