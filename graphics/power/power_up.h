#pragma once

namespace graphics {

/// Brings the GPU from off to running. Does nothing while it is on.
void KQOAInitSequence();

} // namespace graphics
