#pragma once

#include <cstdint>

namespace graphics {

/// Takes over what the host has queued, powers the GPU up for it, and keeps the data masters busy.
/// Work queue `queue` was announced, all four are served. On the main thread.
void kqoProcessHostQueue(std::uint32_t queue, std::uint32_t* pending);

} // namespace graphics
