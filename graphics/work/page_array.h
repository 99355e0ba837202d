#pragma once
// From the host's ring of pages into the array that the GPU takes them from.

#include "graphics/wire/parameter_buffer.h"

#include <cstdint>

namespace graphics {

/// Reads the ring up to `end`, and lists its pages from this position of the array on, which is in
/// the address space `context`. Answers how many they were. What makes no sense or has no room is
/// logged, and stays in the ring.
std::uint32_t append_pages(wire::ParameterBuffer& buffer, std::uint32_t context,
                           std::uint32_t position, std::uint32_t end);

} // namespace graphics
