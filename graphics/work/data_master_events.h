#pragma once
// What the GPU tells about its vertex slots, and what becomes of those that are out of memory.

#include "graphics/core/shared.h"

#include <algorithm>
#include <cstdint>

namespace graphics {

enum class EventKind : std::uint32_t { vertex_slots = 0, commands = 3 };
/// On the interrupt thread. With `force` every slot is looked at, whatever the GPU has said.
void kqoHandleDataMasterEvents(EventKind kind, bool force);

/// The host's answer for a vertex slot that is out of memory.
void answer_vertex_slot(std::uint32_t slot, wire::VertexRecord::OutOfMemory::Answer answer);

/// The vertex slot has no memory, and others may have to work for it. One that has stopped needs
/// nobody, even if it can't leave before an older one that hangs.
inline bool is_without_memory(const wire::SlotStatus& slot) {
    return slot.flag_b == wire::SlotStatus::out_of_memory || slot.flag_b == wire::SlotStatus::saved;
}
inline bool is_vertex_waiting() {
    return std::ranges::any_of(vertex_record().slots, is_without_memory);
}

} // namespace graphics
