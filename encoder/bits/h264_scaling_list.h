#pragma once

#include "encoder/bits/write_bits.h"

#include <cstdint>
#include <span>

/// The twelve scaling lists of a sequence or picture: 0 to 5 for 4x4 blocks, 6 to 11 for 8x8
/// blocks, in zig-zag order.
struct H264ScalingLists {
    std::span<const std::uint8_t, 12> present;
    std::span<const std::uint8_t, 12> useDefault;
    std::span<std::int16_t[16], 6> lists4x4;
    std::span<std::int16_t[64], 6> lists8x8;

    /// Writes the first lists and leaves in them what a decoder reads: the hardware quantises with
    /// these values.
    void write(WriteBits& writer, std::uint32_t count) const;

    /// Fills the lists that a sequence doesn't code: all are flat unless it `hasLists`.
    void inferAbsent(bool hasLists) const;
};
