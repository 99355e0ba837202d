#pragma once
// The GPU's timeline block, which writes counters and marks into memory by itself.

namespace graphics {

/// With the first of the host's descriptions.
void kqoStartCounterBlock();
/// At the first mark of work since the GPU came on.
void run_timeline();
void kqoStopCounterSampling();
/// Before the GPU goes off or is set up anew: keeps how far the block has come.
void pause_timeline();

} // namespace graphics
