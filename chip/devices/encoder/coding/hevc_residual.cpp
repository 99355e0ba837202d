// The levels of a block: 8 by 8 of luma in four groups, or 4 by 4 of chroma in one.

#include "chip/devices/encoder/coding/hevc_writer.h"

#include <algorithm>
#include <cstdlib>

namespace chip::video {
namespace {

// Places within a group, line by line, in the order of the diagonal scan.
constexpr std::uint8_t diagonal[16] = {0, 4, 1, 8, 5, 2, 12, 9, 6, 3, 13, 10, 7, 14, 11, 15};

// `neighbours` has bit 0 for levels in the group to the right, bit 1 for the one below.
unsigned significance_context(bool is_luma, int group, int place, unsigned neighbours) {
    // The 27 contexts before these belong to luma, so chroma places start counting from there.
    constexpr std::uint8_t of_chroma[16] = {0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8, 8};
    if (!is_luma) return 27 + of_chroma[place];
    if (group == 0 && place == 0) return 0;
    const int x = place % 4, y = place / 4;
    // With no coded neighbour the context falls with the distance from the corner. A coded group
    // to the right makes only the line count, one below only the column. Place 5 of group 0, at x
    // 1 and y 1, gives 9 + 1 = 10 when neither is coded.
    const int nearness[] = {x + y == 0 ? 2 : x + y < 3, std::max(2 - y, 0), std::max(2 - x, 0), 2};
    return (group == 0 ? 9 : 12) + nearness[neighbours];
}

} // namespace

void HevcWriter::residual(std::span<const std::int16_t> levels, bool is_luma) {
    // Groups go down before they go right: group 1 lies below group 0, group 2 to its right. For i
    // = 37, group 2 and diagonal[5] = 2 give x = 6, y = 0.
    const auto position = [](int i) -> Position {
        return {i / 32 * 4 + diagonal[i % 16] % 4, i / 16 % 2 * 4 + diagonal[i % 16] / 4};
    };
    const auto level = [&](int i) -> int {
        return levels[position(i).y * (is_luma ? 8 : 4) + position(i).x];
    };
    // At least one level must be non-zero, or this search would run past the start. transform_unit
    // calls only for planes that have some.
    int last = static_cast<int>(levels.size()) - 1;
    while (level(last) == 0)
        --last;
    last_position(position(last), is_luma);

    bool is_coded[4] = {}, had_large = false;
    for (int group = last / 16; group >= 0; --group) {
        std::array<int, 16> found;
        std::size_t count = 0;
        for (int i = 16 * group + 15; i >= 16 * group; --i)
            if (level(i) != 0) found[count++] = level(i);
        // Groups run from the last to the first, so what is asked of the right and lower ones is
        // already known.
        const bool right = group < 2 && is_coded[group + 2];
        const bool below = group % 2 == 0 && is_coded[group + 1];
        is_coded[group] = count > 0;

        // A group that says that it has levels needn't say so again of the only place left.
        const bool has_flag = group > 0 && group < last / 16;
        if (has_flag) put(hevc_contexts::group_coded + (right || below), count > 0);
        if (has_flag && count == 0) continue;
        // The last level gets no flag of its own, since its position has told of it.
        for (int i = std::min(16 * group + 15, last - 1); i >= 16 * group; --i) {
            if (has_flag && i == 16 * group && count == 1 && level(i) != 0) break;
            put(hevc_contexts::significant +
                    significance_context(is_luma, group, diagonal[i % 16], right + 2 * below),
                level(i) != 0);
        }
        if (count > 0) sizes({found.data(), count}, is_luma, group > 0 ? 2 : 0, had_large);
    }
}

void HevcWriter::last_position(Position last, bool is_luma) {
    const auto put_prefix = [&](unsigned first, int value) {
        // A luma value of 6 gives prefix 5: five ones and no closing zero, as that is the longest.
        // Its suffix bit, 6 % 2 = 0, waits until both prefixes are out.
        const int prefix = value < 4 ? value : value / 2 + 2, longest = is_luma ? 5 : 3;
        for (int bin = 0; bin <= prefix && bin < longest; ++bin)
            put(first + (is_luma ? 3 + bin / 2 : 15 + bin), bin < prefix);
    };
    put_prefix(hevc_contexts::last_x, last.x);
    put_prefix(hevc_contexts::last_y, last.y);
    for (const int value : {last.x, last.y})
        if (value >= 4) coder_.bypass(value % 2);
}

void HevcWriter::sizes(std::span<const int> levels, bool is_luma, unsigned set, bool& had_large) {
    constexpr std::size_t flagged = 8; // levels of a group that tell whether they are above one
    // Here had_large still speaks of the group written before; further down it is set anew for the
    // next.
    set += had_large + (is_luma ? 0 : 4);
    std::size_t first_large = levels.size();
    for (std::size_t i = 0; i < std::min(levels.size(), flagged); ++i) {
        const bool is_large = std::abs(levels[i]) > 1;
        put(hevc_contexts::above_one + 4 * set +
                (first_large < i ? 0 : std::min<unsigned>(i + 1, 3)),
            is_large);
        if (is_large) first_large = std::min(first_large, i);
    }
    had_large = first_large < levels.size();
    if (had_large) put(hevc_contexts::above_two + set, std::abs(levels[first_large]) > 2);

    for (const int level : levels)
        coder_.bypass(level < 0);
    unsigned rice = 0;
    for (std::size_t i = 0; i < levels.size(); ++i) {
        const unsigned size = std::abs(levels[i]);
        // The least size that needs a remainder after the flags. Of 1, -3, 2 the flags tell all of
        // the 1, while -3 leaves 3 - 3 = 0 to write and 2 leaves 2 - 2 = 0.
        const unsigned told = i >= flagged ? 1 : i == first_large ? 3 : 2;
        if (size < told) continue;
        remainder(size - told, rice);
        if (size > 3u << rice) rice = std::min(rice + 1, 4u);
    }
}

void HevcWriter::remainder(unsigned value, unsigned rice) {
    // Below 4 << rice the quotient goes out as ones and a zero, then the low bits: 5 with rice 1
    // gives 110 and 1. From there on four ones announce an exponential Golomb code for what
    // exceeds the bound.
    if (value >= 4u << rice) {
        coder_.bypass(0b1111, 4);
        return coder_.bypass_golomb(value - (4u << rice), rice + 1);
    }
    coder_.bypass(~1u, (value >> rice) + 1);
    coder_.bypass(value, rice);
}

} // namespace chip::video
