#pragma once
// How the network that finds faces gets its picture, and leaves what it has found.

#include "camera/filters/DCN/modules/fd/buffers.h"

namespace face_network {

inline constexpr std::uint64_t size = 65536; ///< of its input, and of its output
inline constexpr std::size_t row = 256;      ///< of its input

inline FwDetectorBuffer output(const std::byte* bytes) {
    return {const_cast<std::byte*>(bytes), 1024, 7, 64, kFwDetectorBufferPixelFormatTypeUInt8};
}

} // namespace face_network
