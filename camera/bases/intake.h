#pragma once
// Taking messages of buffers out of pipes.

#include "camera/bases/HeldBuffer.h"
#include "pellum/filters/CPipe.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace camera {

/// Makes room in a full pipe. Answers the first buffer of the oldest message, whose others are
/// released.
inline HeldBuffer drop_oldest(CPipe& pipe) {
    pellumMsg message;
    if (pipe.Pend(&message, 0) != 0 || message.kind() != pellumMsgKind::buffer_reference) return {};
    HeldBuffer first;
    for (CBuffer* const buffer : message.buffers()) {
        HeldBuffer held(buffer);
        if (!first) first = std::move(held);
    }
    return first;
}

/// The first buffers of a message, which are released with it; so are any behind them.
template <std::size_t count>
std::array<HeldBuffer, count> take_buffers(std::span<CBuffer* const> buffers) {
    std::array<HeldBuffer, count> held;
    for (std::size_t i = 0; i < buffers.size(); ++i) {
        HeldBuffer buffer(buffers[i]);
        if (i < count) held[i] = std::move(buffer);
    }
    return held;
}

/// What goes with a message's buffers; zeros where the sender has given less.
template <typename Extra>
Extra take_extra(std::size_t size, const void* data) {
    Extra extra = {};
    if (size != 0) std::memcpy(static_cast<void*>(&extra), data, std::min(size, sizeof(extra)));
    return extra;
}

} // namespace camera
