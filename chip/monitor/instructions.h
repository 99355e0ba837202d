#pragma once
// Counts the instructions of a firmware, and only those: not the monitor's for its register
// accesses. Each processor counts for itself, so models ask here while the firmware waits for them.

#include "arch/aarch64/sysreg.h"

#include <cstdint>

namespace chip::monitor {

/// On the processor that asks, as the next function.
inline void count_instructions() {
    constexpr std::uint64_t retired_at_level_1 = 0x08;
    ARCH_WRITE(pmevtyper0_el0, retired_at_level_1);
    ARCH_WRITE(pmcntenset_el0, 1);
    ARCH_WRITE(pmcr_el0, ARCH_READ(pmcr_el0) | 1);
}
inline std::uint64_t instructions() { return ARCH_READ(pmevcntr0_el0); }

/// The same for the monitor's own, to learn what a model costs. Time should be held meanwhile.
inline void count_own_instructions() {
    constexpr std::uint64_t retired_at_level_2 = 0xC8000008;
    ARCH_WRITE(pmevtyper1_el0, retired_at_level_2);
    ARCH_WRITE(pmcntenset_el0, 2);
    ARCH_WRITE(pmcr_el0, ARCH_READ(pmcr_el0) | 1);
}
inline std::uint64_t own_instructions() { return ARCH_READ(pmevcntr1_el0); }

} // namespace chip::monitor
