#pragma once
// Makes a message of buffer references.

#include "pellum/filters/message.h"

#include <cstring>

/// Null buffers keep their places. `extra` goes along by value.
template <typename Extra>
pellumMsg pellumMsgOfBuffers(std::uint64_t sequence, std::span<CBuffer* const> buffers,
                             const Extra& extra) {
    static_assert(sizeof(extra) <= PELLUMMSG_REF_EXTRA_SIZE);
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, sequence,
                                     PELLUMMSG_REF_SIZE + sizeof(extra));
    message.references.count = std::min(buffers.size(), PELLUMMSG_REF_MAX);
    std::copy_n(buffers.begin(), message.references.count, message.references.buffers);
    std::memcpy(message.references.extra, &extra, sizeof(extra));
    return message;
}
