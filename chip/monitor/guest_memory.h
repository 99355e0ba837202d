#pragma once

#include "arch/processor.h"

#include <cstddef>
#include <cstdint>

namespace chip::monitor {

/// Where the firmware on the calling processor has an address of its own; null when it isn't
/// mapped.
inline const std::byte* place_of(std::uint64_t address) {
    constexpr std::uint64_t page_offset = 0xfff, frame_bits = 0x0000fffffffff000;
    const auto own = ARCH_READ(par_el1); // the firmware may be using it
    asm volatile("at s12e1r, %0\n\tisb" ::"r"(address) : "memory");
    const auto result = ARCH_READ(par_el1);
    ARCH_WRITE(par_el1, own);
    if (result & 1) return nullptr;
    return reinterpret_cast<const std::byte*>((result & frame_bits) | (address & page_offset));
}

/// 0 when there is none.
inline std::uint32_t instruction_at(std::uint64_t address) {
    const auto* const place = reinterpret_cast<const std::uint32_t*>(place_of(address));
    return place == nullptr ? 0 : *place;
}

} // namespace chip::monitor
