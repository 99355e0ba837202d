#pragma once
// Section 0: interrupts, routing and time. camera/drivers/FE/ names its registers.

#include "camera/IspEngine/registers/description.h"

namespace isp::configuration {

inline constexpr Section section = {.id = 0, .pieces = Pieces().then({Range{0x0, 0x5E8}})};

/// The registers that choose what feeds a block, by their index. Nothing answers at index 11.
inline constexpr std::array<std::uint32_t, 28> pipe_selects = {
    0x150, 0x154, 0x158, 0x15C, 0x160, 0x164, 0x30C, 0x310, 0x314, 0x5C8,
    0x5D0, 0x000, 0x5D4, 0x5D8, 0x5DC, 0x5E0, 0x318, 0x320, 0x328, 0x32C,
    0x330, 0x334, 0x338, 0x33C, 0x340, 0x344, 0x31C, 0x324};

} // namespace isp::configuration
