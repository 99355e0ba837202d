#pragma once
// Lists of registers with fixed values.

#include "camera/drivers/PDE/tarsa_registers.h"

/// Registers that get the same value, `stride` bytes apart.
struct TarsaSetting {
    std::uint32_t offset, value;
    std::uint32_t count = 1, stride = 4;
    std::uint32_t mask = ~0u; ///< the other bits stay
};

template <std::size_t Size>
void apply(tarsaRegs_t& image, const TarsaSetting (&settings)[Size], std::uint32_t base = 0) {
    for (const TarsaSetting& setting : settings)
        for (std::uint32_t i = 0; i < setting.count; ++i) {
            std::uint32_t& word = image.at(base + setting.offset + i * setting.stride);
            word = (word & ~setting.mask) | setting.value;
        }
}
