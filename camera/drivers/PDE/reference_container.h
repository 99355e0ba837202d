#pragma once
// References of the projector's dots come packed: a header, and a block in LZ4's format. All of it
// is the host's, and may be anything.

#include <cstddef>
#include <cstdint>

/// A signature may stand before the data, and takes this much.
inline constexpr std::size_t reference_prefix_size = 512;
bool has_reference_prefix(const void* data, std::size_t size);

enum DecodeLZ4Error : int {
    LZ4_TOO_SHORT = -1,
    LZ4_PREFIX_TOO_SHORT = -2,
    LZ4_UNKNOWN_PREFIX = -3,
    LZ4_NO_CONTAINER = -4, ///< perhaps a reference that isn't packed
    LZ4_BROKEN = -5,
    LZ4_WRONG_SIZE = -6, ///< or broken, if the block isn't small
    LZ4_NO_ROOM = -7,
};

/// Unpacks a reference. Returns its size, or an error.
int DecodeLZ4(const void* source, unsigned sourceSize, void* target, int capacity);

/// Unpacks a block. Returns the bytes written, which end with the target if there are more; 0 or
/// less if the block is broken.
std::int64_t lz4_decode(void* target, std::size_t capacity, const void* source, std::size_t size);
