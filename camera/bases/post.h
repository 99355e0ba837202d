#pragma once
// Messages of buffers, from one filter to the next.

#include "pellum/filters/CPipe.h"

#include <cstring>
#include <initializer_list>

namespace camera {

/// Posts without waiting; the message takes references of its own. False: the pipe is full. A pin
/// without a pipe takes everything. `sequence` is the sender's count of messages.
template <typename Extra>
bool post_buffers(CPipe* pipe, std::size_t& sequence, std::initializer_list<CBuffer*> buffers,
                  const Extra& extra) {
    static_assert(sizeof(Extra) <= PELLUMMSG_REF_EXTRA_SIZE);
    if (pipe == nullptr) return true;
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, sequence++,
                                     PELLUMMSG_REF_SIZE + sizeof(Extra));
    message.references.count = buffers.size();
    std::ranges::copy(buffers, message.references.buffers);
    std::memcpy(message.references.extra, &extra, sizeof(Extra));
    return pipe->Post(&message, 0) == 0;
}

} // namespace camera
