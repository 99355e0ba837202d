/*
 * Unpacks a reference in two stages: DecodeLZ4 checks the optional prefix, the header and all
 * sizes, then lz4_decode unpacks the block. That runs a fast pass, which copies in large units and
 * stays 128 bytes short of both ends, and then a careful one for the rest. They share a cursor,
 * which the fast pass moves only after a whole sequence. So it can give up in the middle of one,
 * and the careful pass starts that sequence again and decides whether it is valid.
 */
#include "camera/drivers/PDE/reference_container.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

using std::uint8_t;

/// A block is a series of literals and a match: bytes that are there already, `offset` before.
struct Lz4Cursor {
    const uint8_t* from;
    uint8_t* to;
};

// Copies a unit before it looks at `end`, and so may write up to Unit - 1 bytes past it: 33 bytes
// in units of 32 write 64. If the ranges overlap, `from` must be at least a unit behind `to`.
template <std::size_t Unit>
void copy_units(uint8_t* to, const uint8_t* from, const uint8_t* end) {
    do {
        std::memcpy(to, from, Unit);
        to += Unit;
        from += Unit;
    } while (to < end);
}

/// The processor picks sixteen bytes at once.
using Sixteen [[gnu::vector_size(16)]] = uint8_t;

/// Where a pattern of 1 to 15 bytes goes on, for 32 bytes.
constexpr auto pattern_places = [] {
    // For offset 3 the row is 0, 1, 2, 0, 1, 2 and so on. Row 0 stays empty, since an offset of 0
    // is refused before a match is copied.
    std::array<std::array<uint8_t, 32>, 16> places = {};
    for (unsigned offset = 1; offset < 16; ++offset)
        for (unsigned i = 0; i < 32; ++i)
            places[offset][i] = static_cast<uint8_t>(i % offset);
    return places;
}();

void copy_match(uint8_t* to, std::size_t offset, std::size_t length) {
    const uint8_t* const end = to + length;
    if (offset >= 32) return copy_units<32>(to, to - offset, end);
    if (offset >= 16) return copy_units<16>(to, to - offset, end);
    Sixteen bytes, places[2];
    // Reads sixteen bytes though only the first `offset` are there yet; the shuffle picks none of
    // the others.
    std::memcpy(&bytes, to - offset, sizeof(bytes));
    std::memcpy(places, &pattern_places[offset], sizeof(places));
    const Sixteen pattern[] = {__builtin_shuffle(bytes, places[0]),
                               __builtin_shuffle(bytes, places[1])};
    // The largest multiple of the offset within 32, so that each copy begins where the pattern
    // does: 30 for an offset of 3. The last copy may run up to 31 bytes past the end.
    const std::size_t step = 32 - 32 % offset;
    for (; to < end; to += step)
        std::memcpy(to, pattern, sizeof(pattern));
}

/// Adds what follows a length of 15. False where the source ends.
bool extend(std::size_t& length, const uint8_t*& from, const uint8_t* end) {
    // A byte of 255 means that another follows: 15, then 255 and 10, makes 280.
    uint8_t more;
    do {
        if (from >= end) return false;
        more = *from++;
        length += more;
    } while (more == 255);
    return true;
}

// The low byte comes first: 0x34, 0x12 is 0x1234. The caller makes sure that both can be read.
std::size_t offset_at(const uint8_t* from) { return from[0] | from[1] << 8; }

/// Copies more than it needs to, and stops in time: both ends have this many bytes behind them. The
/// cursor ends before a sequence. False if one is broken.
constexpr std::size_t lz4_margin = 128, shortest = 4; ///< of a match
bool lz4_decode_fast(Lz4Cursor& cursor, const uint8_t* begin, const uint8_t* sourceEnd,
                     const uint8_t* targetEnd) {
    for (;;) {
        // Works on copies. Returning true without storing them hands this sequence to the careful
        // pass; false means that the block is broken.
        auto [from, to] = cursor;
        if (from >= sourceEnd || to >= targetEnd) return true;
        const uint8_t token = *from++;
        std::size_t literals = token >> 4, match = token & 15;
        if (literals < 15) {
            std::memcpy(to, from, 16);
            // Most matches are short ones, too, for which both ends are far enough.
            const uint8_t* const next = from + literals;
            uint8_t* const copy = to + literals;
            const std::size_t offset = offset_at(next);
            // Such a match has at most 14 + 4 = 18 bytes, and an offset of at least 18 means that
            // all of them are written already. A single copy of 32 bytes does, and the next
            // sequence overwrites the surplus.
            if (match < 15 && offset >= shortest + 14 &&
                offset <= static_cast<std::size_t>(copy - begin)) {
                std::array<uint8_t, 32> bytes;
                // Goes through a buffer, as the two ranges overlap when the offset is below 32.
                std::memcpy(&bytes, copy - offset, sizeof(bytes));
                std::memcpy(copy, &bytes, sizeof(bytes));
                cursor = {next + 2, copy + match + shortest};
                continue;
            }
        } else {
            if (!extend(literals, from, sourceEnd)) return true;
            if (literals >= static_cast<std::size_t>(sourceEnd - from) ||
                literals >= static_cast<std::size_t>(targetEnd - to))
                return true;
            copy_units<32>(to, from, to + literals);
        }
        from += literals;
        to += literals;

        const std::size_t offset = offset_at(from);
        from += 2;
        if (offset == 0 || offset > static_cast<std::size_t>(to - begin)) return false;
        if (match == 15 && !extend(match, from, sourceEnd)) return true;
        match += shortest;
        // Short literals may have carried `to` past the end, where the subtraction would wrap
        // around; hence the first test.
        if (to >= targetEnd || match >= static_cast<std::size_t>(targetEnd - to)) return true;
        copy_match(to, offset, match);
        cursor = {from, to + match};
    }
}

/// Byte by byte, up to both ends.
bool lz4_decode_safe(Lz4Cursor& cursor, const uint8_t* begin, const uint8_t* sourceEnd,
                     const uint8_t* targetEnd) {
    // References, unlike in the fast pass: progress shows in the caller's cursor at once.
    auto& [from, to] = cursor;
    if (from == sourceEnd) return false;
    while (from != sourceEnd) {
        const uint8_t token = *from++;
        std::size_t literals = token >> 4, match = token & 15;
        if (literals == 15 && !extend(literals, from, sourceEnd)) return false;
        if (literals > static_cast<std::size_t>(sourceEnd - from)) return false;
        // Literals that don't fit are cut off at the target's end, which counts as success.
        const std::size_t room = static_cast<std::size_t>(targetEnd - to);
        std::memcpy(to, from, std::min(literals, room));
        to += std::min(literals, room);
        from += literals;
        if (literals > room || from == sourceEnd) return true;

        if (sourceEnd - from < 2) return false;
        const std::size_t offset = offset_at(from);
        from += 2;
        if (offset == 0 || offset > static_cast<std::size_t>(to - begin)) return false;
        if (match == 15 && !extend(match, from, sourceEnd)) return false;
        // One byte at a time, so that a match may read what it has just written: an offset of 1
        // repeats the last byte.
        for (match += shortest; match != 0; --match, ++to) {
            if (to == targetEnd) return true;
            *to = *(to - offset);
        }
    }
    return true;
}

} // namespace

std::int64_t lz4_decode(void* target, std::size_t capacity, const void* source, std::size_t size) {
    auto* const begin = static_cast<uint8_t*>(target);
    const auto* const from = static_cast<const uint8_t*>(source);
    Lz4Cursor cursor = {from, begin};
    // Below 256 bytes on either side the margins leave too little for the fast pass, and the
    // careful one does everything.
    const bool small = capacity < 2 * lz4_margin || size < 2 * lz4_margin;
    const bool whole = (small || lz4_decode_fast(cursor, begin, from + size - lz4_margin,
                                                 begin + capacity - lz4_margin)) &&
                       lz4_decode_safe(cursor, begin, from + size, begin + capacity);
    if (!whole) return small ? -1 : 0;
    return cursor.to - begin;
}

bool has_reference_prefix(const void* data, std::size_t size) {
    return size >= 8 && std::memcmp(data, "RefFrame", 8) == 0;
}

int DecodeLZ4(const void* source, unsigned sourceSize, void* target, int capacity) {
    constexpr unsigned header_size = 64;
    const auto* from = static_cast<const uint8_t*>(source);
    if (sourceSize < header_size) return LZ4_TOO_SHORT;
    if (has_reference_prefix(from, sourceSize)) {
        if (sourceSize < reference_prefix_size + header_size) return LZ4_PREFIX_TOO_SHORT;
        if (std::any_of(from + 8, from + 16, [](uint8_t byte) { return byte != 0; }))
            return LZ4_UNKNOWN_PREFIX;
        from += reference_prefix_size;
        sourceSize -= reference_prefix_size;
    }
    struct {
        std::uint32_t magic, version, size, packedSize;
    } header;
    std::memcpy(&header, from, sizeof(header));
    // The packed size must be exactly what follows the header: 1064 bytes must announce 1000. This
    // also keeps the decoder within the source.
    if (header.magic != 0x765A7249 || header.version != 1 ||
        header.packedSize != sourceSize - header_size)
        return LZ4_NO_CONTAINER;
    // A negative capacity has to be caught before the cast makes it huge.
    if (capacity < 0 || header.size > static_cast<unsigned>(capacity)) return LZ4_NO_ROOM;
    // Gets the capacity, not the announced size, so that a block which unpacks to more is noticed
    // if there is room for it.
    const std::int64_t size = lz4_decode(target, static_cast<std::size_t>(capacity),
                                         from + header_size, header.packedSize);
    if (size < 0) return LZ4_BROKEN;
    return size == header.size ? static_cast<int>(size) : LZ4_WRONG_SIZE;
}
