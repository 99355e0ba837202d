#pragma once
// The one way by which finished work becomes visible to the host: stamps, and an event record that
// names them. On the main thread.

#include "graphics/core/shared.h"
#include "graphics/wire/command.h"

#include <cstdint>

namespace graphics {

/// Does nothing when the item is in a list already.
void kqoQueueStampItem(wire::StampList& list, wire::StampItem& item);

/// One of the item's commands is done.
void attach_stamp(wire::StampItem& item, DataMaster kind, std::uint32_t context,
                  const wire::StampSlot& stamp);

/// Writes the stamps of the items that are due, up to the first that isn't. The tag is for the
/// trace.
void kqoSignalStamps(wire::StampList& list, std::uint32_t tag);

/// The work doesn't retire before the host has answered.
enum class Request : std::uint32_t { partial_renders, compute_was_stopped };
void ask_host_about(wire::Channel& channel, const wire::StampSlot& stamp, Request reason);

} // namespace graphics
