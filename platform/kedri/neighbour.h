#pragma once
// How this processor and its neighbour on the media bus interrupt each other.

#include "platform/kedri/registers.h"

namespace kedri::neighbour {

// The neighbour sets this bit in our interrupt controller, and we clear it.
inline constexpr unsigned interrupt = 104;
inline constexpr std::uint32_t bit = 1u << interrupt % 32;
inline constexpr std::uint64_t clear_register = wrapper + 0x98c;

/// Makes the neighbour's register reachable, in the window for other processors' registers. False
/// when it can't lie there.
bool map_doorbell(std::uint32_t address);

} // namespace kedri::neighbour
