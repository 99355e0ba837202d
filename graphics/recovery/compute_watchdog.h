#pragma once

namespace graphics {

/// Background compute work that never ends is stopped, and the host asked what to do with it.
void watch_compute();

} // namespace graphics
