#pragma once

#include "graphics/wire/host_queue.h"

namespace graphics {

/// Does what an entry of the control queue asks for. Unknown ones have no effect.
void handle_control_entry(const wire::ControlEntry& entry);

} // namespace graphics
