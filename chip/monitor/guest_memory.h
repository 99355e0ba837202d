#pragma once

#include "arch/processor.h"

#include <cstdint>

namespace chip::monitor {

/// What the firmware on the calling processor has at an address of its own; 0 when it isn't mapped.
inline std::uint32_t instruction_at(std::uint64_t address) {
    constexpr std::uint64_t page_offset = 0xfff, frame_bits = 0x0000fffffffff000;
    const auto own = ARCH_READ(par_el1); // the firmware may be using it
    asm volatile("at s12e1r, %0\n\tisb" ::"r"(address) : "memory");
    const auto result = ARCH_READ(par_el1);
    ARCH_WRITE(par_el1, own);
    if (result & 1) return 0;
    return *reinterpret_cast<const std::uint32_t*>((result & frame_bits) | (address & page_offset));
}

} // namespace chip::monitor
