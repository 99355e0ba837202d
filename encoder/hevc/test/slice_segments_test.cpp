/*
 * Checks how the coded rows of a run are divided into slice segments. A helper walks through a
 * layout and prints the segments as text, so that an expectation shows addresses, dependence,
 * bytes and entry points at once. The cases cover cuts by the map and by rows, cuts in the middle
 * of a row, and the width of the entry point field.
 */
#include "encoder/hevc/slice_segments.h"

#include <gtest/gtest.h>
#include <memory>
#include <sstream>

namespace {

/// A word for each segment: "d" when it is dependent, its address, its bytes and its entry points.
std::string walk(const SliceLayout& layout, std::uint32_t firstRow,
                 std::vector<std::uint32_t> sizes, std::vector<std::uint32_t> positions = {}) {
    const auto slice = std::make_unique<HEVC_SLICE_HEADER_PARAMS>();
    std::ostringstream text;
    for (SegmentWalk segments(layout, firstRow, sizes, positions); !segments.IsDone();) {
        const std::uint32_t bytes = segments.Next(*slice);
        // Zero bytes mean that sizes and positions don't go together; the walk ends there and the
        // text gets a question mark.
        if (bytes == 0) return text.str() + "?";
        text << (slice->dependent_slice_segment_flag ? "d" : "") << slice->slice_segment_address
             << ":" << bytes;
        for (int i = 0; i < slice->num_entry_point_offsets; ++i)
            text << "," << slice->entry_point_size[i];
        text << " ";
    }
    return text.str();
}

TEST(SegmentWalk, CutsWhereTheMapChangesAndAtMultiplesInPictureRows) {
    const std::uint8_t map[] = {0, 0, 0, 5, 5, 5, 5, 5};
    EXPECT_EQ(walk({.widthInCtbs = 10}, 0, {1, 2, 3, 4}), "0:10,1,2,3 ");
    EXPECT_EQ(walk({.widthInCtbs = 10, .rowsPerSegment = 1}, 0, {1, 2}), "0:1 d10:2 ");
    // The run starts at picture row 2, inside the slice that began at row 0, so its first segment
    // is dependent. Row 3 starts a slice because the map changes, with 2 + 3 bytes. Row 5 is a
    // multiple of 5 and gets a dependent segment of 4 + 5. In the next case a map entry stands for
    // two rows, so the change is at row 6.
    EXPECT_EQ(walk({.widthInCtbs = 10, .map = map, .rowsPerSegment = 5}, 2, {1, 2, 3, 4, 5}),
              "d20:1 30:5,2 d50:9,4 ");
    EXPECT_EQ(walk({.widthInCtbs = 10, .map = map, .rowsPerEntry = 2}, 4, {1, 2, 3, 4}),
              "d40:3,1 60:7,3 ");
}

TEST(SegmentWalk, CarriesAPartlyUsedRowIntoTheNextSegment) {
    const SliceLayout layout = {.widthInCtbs = 4, .blocksPerSegment = 6};
    // Six blocks are a row and a half. The first segment has row 0 and 7 bytes of row 1, up to 17;
    // the second has the other 13 and row 2, 43 in all. A cut at 31 would lie behind row 1, which
    // ends at 30.
    EXPECT_EQ(walk(layout, 0, {10, 20, 30, 40}, {0, 17, 60}), "0:17,10 d6:43,13 d12:40 ");
    EXPECT_EQ(walk(layout, 0, {10, 20, 30, 40}, {0, 31, 60}), "?");
    EXPECT_EQ(walk(layout, 0, {10, 20, 30, 40}, {0}), "?");
}

TEST(SegmentWalk, GivesEntryPointsTheBitsOfTheLargestLessOne) {
    const auto slice = std::make_unique<HEVC_SLICE_HEADER_PARAMS>();
    // An offset is coded less one: 299 needs 9 bits, 255 needs 8 and 256 needs 9, and the length
    // is again written less one. The 5000 has no influence, as the last row needs no entry point.
    for (const auto& [largest, expected] : {std::pair{300u, 8}, {256, 7}, {257, 8}}) {
        const std::uint32_t sizes[] = {100, largest, 129, 5000};
        SegmentWalk({.widthInCtbs = 1}, 0, sizes, {}).Next(*slice);
        EXPECT_EQ(slice->offset_len_minus1, expected) << largest;
    }
}

} // namespace
