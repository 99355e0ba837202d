#pragma once
// The core's cycle counter, running for as long as the object lives. A native build has no core of
// its own, and counts the time base.

#include "arch/processor.h"

class kor_cycle_counter {
  public:
#ifdef FW_IMAGE
    kor_cycle_counter() {
        asm volatile("mrs %0, pmcr_el0; mrs %1, pmcntenset_el0" : "=r"(control_), "=r"(enabled_));
        asm volatile("msr pmcr_el0, %0; msr pmcntenset_el0, %1; isb" ::"r"(control_ | 1),
                     "r"(cycles));
    }
    ~kor_cycle_counter() {
        asm volatile("msr pmcr_el0, %0; msr pmcntenclr_el0, %1; isb" ::"r"(control_),
                     "r"(cycles & ~enabled_));
    }
    std::uint64_t read() const {
        std::uint64_t count;
        asm volatile("isb; mrs %0, pmccntr_el0" : "=r"(count));
        return count;
    }

  private:
    static constexpr std::uint64_t cycles = 1u << 31;
    std::uint64_t control_, enabled_;
#else
    std::uint64_t read() const { return arch::counter(); }
#endif
};
