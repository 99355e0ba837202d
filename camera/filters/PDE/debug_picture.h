#pragma once
// The host can have the pictures of pairs in a section of its own.

#include "camera/filters/PDE/DepthFrame.h"

#include <cstring>

/// A picture that is too large for it stays out.
inline void copy_picture_to_host(const DepthFrame& frame) {
    constexpr std::size_t section = 32, head = 4, room = 1437696;
    const CBuffer& image = *frame.image();
    const std::span<std::byte> area = frame.host().bytes(section);
    if (!area.empty() && image.Size() <= room)
        std::memcpy(area.data() + head, image.DataPointer(), image.Size());
}
