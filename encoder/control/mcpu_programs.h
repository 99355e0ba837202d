#pragma once

#include <cstdint>
#include <span>

/// The sub-processors' programs. Placeholders: a label, then filler to the real program's size.
/// Slot 0 is for H.264, 1 for H.265, 2 a second one for H.265. Empty where a unit has none.
std::span<const std::uint32_t> mcpuProgram(std::uint32_t unit, std::uint32_t slot);
