#pragma once
// What the GPU tells about its slots, and how finished work becomes visible to the host.

#include <cstdint>

namespace graphics {

enum class EventKind : std::uint32_t { vertex_slots = 0, commands = 3 };
/// On the interrupt thread. With `force` every slot is looked at, whatever the GPU has said.
void kqoHandleDataMasterEvents(EventKind kind, bool force);

/// The host's answer for a vertex slot that is out of memory: 2 go on, 3 render what is there.
void answer_vertex_slot(std::uint32_t slot, std::uint32_t answer);

} // namespace graphics
