#pragma once

#include "pellum/filters/CPipe.h"

namespace camera {

/// The message takes references of its own. -1 when the pipe is full.
inline int post_buffers(CPipe& pipe, std::initializer_list<CBuffer*> buffers) {
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, 0, PELLUMMSG_REF_SIZE);
    message.references.count = buffers.size();
    std::ranges::copy(buffers, message.references.buffers);
    return pipe.Post(&message, 0);
}

} // namespace camera
