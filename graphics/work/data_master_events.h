#pragma once
// What the GPU tells about its vertex slots, and what becomes of those that are out of memory.

#include "graphics/core/shared.h"

#include <cstdint>

namespace graphics {

enum class EventKind : std::uint32_t { vertex_slots = 0, commands = 3 };
/// On the interrupt thread. With `force` every slot is looked at, whatever the GPU has said.
void kqoHandleDataMasterEvents(EventKind kind, bool force);

/// The host's answer for a vertex slot that is out of memory.
void answer_vertex_slot(std::uint32_t slot, wire::VertexRecord::OutOfMemory::Answer answer);

/// A vertex slot can't go on by itself, and others may have to work for it.
inline bool is_vertex_waiting() {
    const auto& slots = vertex_record().slots;
    return slots[0].flag_b || slots[1].flag_b;
}

} // namespace graphics
