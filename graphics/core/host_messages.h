#pragma once
// Short messages from the host, which ask threads to look at something.

#include <cstdint>

namespace graphics {

/// Runs in interrupt context.
std::uint32_t kqoHandleHostMessage(void*, std::uint64_t message);

/// From now on messages are handled as they arrive; those that came before are handled here.
void attach_host();
/// Messages stay in their queue until the host is attached again.
void detach_host();

} // namespace graphics
