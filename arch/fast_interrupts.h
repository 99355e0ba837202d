#pragma once
// Whether fast interrupts are unmasked; processor.h masks and unmasks them.

#include "arch/processor.h"

namespace arch {

#ifdef FW_IMAGE
inline bool fiq_enabled() {
    constexpr std::uint64_t fiq_mask_bit = 1u << 6; // DAIF.F
    return (ARCH_READ(daif) & fiq_mask_bit) == 0;
}
#else
bool fiq_enabled();
#endif

} // namespace arch
