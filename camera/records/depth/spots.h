#pragma once
// Where a projector's dots are that spell its code words. While it probes itself, it lights half of
// them: the code word tells that these are its own dots, and that they all shine.
//
// The host's file, without padding: a version and the two expected words (SpotFile), then for each
// pattern its number (4 bytes), how many references it has (1 byte), and for each of those the
// number of spots (2 bytes) and the spots.

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace spots {

/// A word has a bit for each position, the first one the highest. Half of them are lit.
inline constexpr unsigned positions = 10, lit_positions = 5, words = 32;
/// Each position has a spot in each of so many groups all over the picture.
inline constexpr unsigned groups = 108;
/// What the projector shows while it probes. The first one's positions come second in a group.
inline constexpr unsigned probing_types = 2;
inline constexpr unsigned group_size_least = probing_types * positions;

constexpr bool is_lit(std::uint32_t word, unsigned position) {
    return (word >> (positions - 1 - position) & 1) != 0;
}

/// Stand-ins for the vendor's code words, for both kinds of probing: every seventh number that has
/// half of its bits set.
inline constexpr auto code_book = [] {
    constexpr unsigned every = 7;
    std::array<std::uint16_t, words> book = {};
    unsigned found = 0;
    for (std::uint16_t word = 0; word < 1 << positions; ++word)
        if (std::popcount(word) == lit_positions && found++ % every == 0 && found / every < words)
            book[found / every] = word;
    return book;
}();
static_assert(code_book.back() != 0);

#pragma pack(push, 1)
struct SpotFile {
    static constexpr std::uint32_t versions[] = {1, 2};
    std::uint32_t version = versions[1];
    std::uint32_t expected = 0; ///< a word for each kind of probing, the first one in the low bits
    std::uint8_t patterns = 0;
};
struct PatternHead {
    std::uint32_t pattern = 0;
    std::uint8_t references = 0;
};
/// In the reference, in 32nds of a pixel.
struct Spot {
    static constexpr std::uint16_t absent = 0xFFFF;
    std::uint16_t x = absent, y = absent;
    std::uint16_t unused = 0;
};
#pragma pack(pop)
static_assert(sizeof(SpotFile) == 9 && sizeof(PatternHead) == 5 && sizeof(Spot) == 6);

inline constexpr unsigned patterns_most = 4, references_most = 27;

} // namespace spots
