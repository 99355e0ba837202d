#pragma once
// Messages of buffers, from one filter to the next.

#include "pellum/filters/CPipe.h"

#include <cstring>
#include <initializer_list>

namespace camera {

struct NoExtra {};

/// Posts without waiting; the message takes references of its own. False: the pipe is full. A pin
/// without a pipe takes everything. `sequence` is the sender's count of messages.
template <typename Extra = NoExtra>
bool post_buffers(CPipe* pipe, std::size_t& sequence, std::initializer_list<CBuffer*> buffers,
                  const Extra& extra = {}) {
    constexpr std::size_t size = std::is_empty_v<Extra> ? 0 : sizeof(Extra);
    static_assert(size <= PELLUMMSG_REF_EXTRA_SIZE);
    if (pipe == nullptr) return true;
    pellumMsg message = {};
    message.header =
        pellumMsgHeader(pellumMsgKind::buffer_reference, sequence++, PELLUMMSG_REF_SIZE + size);
    message.references.count = buffers.size();
    std::ranges::copy(buffers, message.references.buffers);
    std::memcpy(message.references.extra, &extra, size);
    return pipe->Post(&message, 0) == 0;
}

} // namespace camera
