#pragma once
// The host's two commands for the link to the neural accelerator, from its rings to the client.
// Each answers 0, or -1 when nothing has changed. For the controller's task.

#include "camera/wire/system_commands.h"

namespace camera {

/// The neural side has been bound before: it writes the rings' headers.
int bind_neural_link(const sCIspRingPair& rings);
/// Lets go of the rings that were bound, whichever the host names now.
int unbind_neural_link(std::uint32_t endpoint);

} // namespace camera
