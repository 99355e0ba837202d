#pragma once
// A timer of the kernel's. The kernel needs no tick of the framework: the manager that stands for
// that is never started.

#include "kernel/time/timer.h"
#include "pellum/hardware/CTimerManager.h"

class CPlatformTimerManager final : public CTimerManager {
  public:
    CPlatformTimerManager(const char* name, CObject* parent, std::uint32_t minimum,
                          std::uint32_t maximum, bool rtos);
    ~CPlatformTimerManager() override { Stop(); }

    // Ticks of the system clock.
    std::uint64_t CountInISRGet() const override;
    std::uint64_t CountGet() const override { return CountInISRGet(); }
    std::uint64_t CountsToMs(std::uint64_t counts) const override { return counts * 1000 / clock; }

    static constexpr std::uint64_t clock = 24'000'000; ///< Hz

  private:
    void HWReset() override {}
    void HWStart() override;
    void HWStop() override { KOR_timer_cancel(&timer_); }
    void HWClearIRQ() override {}

    kor_timer timer_ = {};
};
