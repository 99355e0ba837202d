#pragma once
// The pages that vertex work writes and pixel work reads.

#include <cstdint>

namespace graphics {

/// The host has given pages to the buffer of the work in this vertex slot. Answers how many.
std::uint32_t grow_parameter_buffer_of(std::uint32_t vertex_slot, std::uint32_t context);
/// No buffer is bound to a slot any more.
void forget_parameter_buffers();
/// Before the GPU goes off: retires all that is done and takes every buffer back.
void kqoRetireAllBeforePowerDown();

} // namespace graphics
