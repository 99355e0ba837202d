#pragma once

namespace graphics {

/// The progress check has seen data masters stand still, or somebody wants a stop: decides whether
/// the GPU is stuck for good, and keeps the firmware's state.
void evaluate_stop();

} // namespace graphics
