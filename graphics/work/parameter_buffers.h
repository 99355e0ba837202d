#pragma once
// The pages that vertex work writes and pixel work reads. While a buffer is bound to a descriptor
// the GPU has its positions. Everything here happens under kqoInterruptLock; a line says where that
// isn't the caller's business.

#include "graphics/core/shared.h"
#include "graphics/wire/command.h"

#include <cstdint>

namespace graphics {

/// What the host has attached to vertex work. These take the lock.
void kqoSetUpParameterBuffer(const wire::ParameterBufferUpdate& update);
void kqoUpdateParameterBuffer(const wire::ParameterBufferUpdate& update);

/// Streams know it by this index from now on, which must be below wire::no_buffer.
void kqoBindParameterBuffer(wire::ParameterBuffer& buffer, std::uint32_t index);
/// Brings the record of a bound buffer up to date.
void kqoSyncParameterBuffer(wire::ParameterBuffer& buffer);
/// Adds the pages that the host has given. Answers how many.
std::uint32_t kqoGrowParameterBuffer(wire::ParameterBuffer& buffer, std::uint32_t context);
/// Takes the buffer back from the GPU; without one, all that slots have used.
void KQOParameterBufferCleanup(wire::ParameterBuffer* buffer);

/// Tells the selected vertex or pixel slot which buffer it works with.
void use_parameter_buffer(DataMaster kind, std::uint32_t slot, std::uint32_t index);
void use_no_parameter_buffer(DataMaster kind, std::uint32_t slot);
/// That of the work in a vertex slot, or null.
wire::ParameterBuffer* parameter_buffer_of(std::uint32_t vertex_slot);
/// No slot has a buffer any more.
void forget_parameter_buffers();

} // namespace graphics
