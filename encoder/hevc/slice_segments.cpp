/*
 * Divides a run of coding tree block rows into slice segments and fills in the header record of
 * each. SliceLayout decides by address where segments and slices begin; SegmentWalk keeps the
 * place in the run, both as an address and in bytes. A caller makes one walk per run and calls
 * Next until IsDone. An answer of 0 ends the walk early, since the address has not moved.
 */
#include "encoder/hevc/slice_segments.h"

#include "encoder/print.h"

#include <algorithm>
#include <bit>

bool SliceLayout::BeginsSlice(std::uint32_t address) const {
    if (address == 0) return true;
    // With 30 blocks per row and 2 rows per entry, address 60 is the start of entry 1 and is
    // compared with entry 0, while address 30 lies inside an entry and begins nothing.
    const std::uint32_t blocksPerEntry = widthInCtbs * rowsPerEntry,
                        entry = address / blocksPerEntry;
    return map && address % blocksPerEntry == 0 && map[entry] != map[entry - 1];
}

std::uint32_t SliceLayout::SegmentEnd(std::uint32_t address, std::uint32_t end) const {
    const std::uint64_t length =
        blocksPerSegment ? blocksPerSegment : std::uint64_t{rowsPerSegment} * widthInCtbs;
    // The next multiple after the address: with a length of 50, address 120 ends at 150, or at the
    // run's end if that is nearer.
    if (length != 0)
        end = static_cast<std::uint32_t>(
            std::min<std::uint64_t>(end, (address / length + 1) * length));
    // Slices begin at row starts, so only those are tried.
    for (std::uint32_t next = (address / widthInCtbs + 1) * widthInCtbs; map && next < end;
         next += widthInCtbs)
        if (BeginsSlice(next)) return next;
    return end;
}

// The spans and the map are not copied and must outlive the walk.
SegmentWalk::SegmentWalk(const SliceLayout& itsLayout, std::uint32_t itsFirstRow,
                         std::span<const std::uint32_t> itsSizes,
                         std::span<const std::uint32_t> itsPositions)
    : layout(itsLayout), firstRow(itsFirstRow), sizes(itsSizes), positions(itsPositions),
      end((firstRow + static_cast<std::uint32_t>(sizes.size())) * layout.widthInCtbs),
      address(firstRow * layout.widthInCtbs) {}

std::uint32_t SegmentWalk::Next(HEVC_SLICE_HEADER_PARAMS& slice) {
    const std::uint32_t next = layout.SegmentEnd(address, end), begin = position;
    const std::uint32_t row = address / layout.widthInCtbs,
                        lastRow = (next - 1) / layout.widthInCtbs;
    slice.first_slice_segment_in_pic_flag = address == 0;
    slice.dependent_slice_segment_flag = !layout.BeginsSlice(address);
    slice.slice_segment_address = address;

    // Each row but the last ends at an entry point.
    std::uint32_t largest = 0;
    // A segment that begins inside a row has only the rest of it as its first entry: at position
    // 60 in a row of 100 bytes that is 40.
    for (std::uint32_t i = 0; i < lastRow - row; ++i) {
        rowPosition += sizes[row + i - firstRow];
        if (rowPosition <= position) return 0;
        largest = std::max(largest, rowPosition - position);
        slice.entry_point_size[i] = static_cast<std::int32_t>(rowPosition - position);
        position = rowPosition;
    }
    slice.num_entry_point_offsets = static_cast<std::int32_t>(lastRow - row);
    if (layout.blocksPerSegment == 0) {
        // Offsets are coded minus 1, so a largest of 257 needs 9 bits and gives 8.
        slice.offset_len_minus1 =
            largest > 1 ? static_cast<std::int32_t>(std::bit_width(largest - 1)) - 1 : 0;
        encoderDebug("Row: %d, numEntryPointOffsets: %d offset_len_minus1 %d\n", row,
                     slice.num_entry_point_offsets, slice.offset_len_minus1);
    } else {
        slice.offset_len_minus1 = static_cast<std::int32_t>(std::bit_width(largest));
        encoderDebug("Pos: %d, numEntryPointOffsets: %d offset_len_minus1 %d\n", address,
                     slice.num_entry_point_offsets, slice.offset_len_minus1);
        for (std::int32_t i = 0; i < slice.num_entry_point_offsets; ++i)
            encoderDebug("\t%d : %d\n", i, slice.entry_point_size[i]);
    }

    ++segments;
    // rowPosition is still the start of the last row here.
    const std::uint32_t rowEnd = rowPosition + sizes[lastRow - firstRow];
    const bool endsWithRow = next % layout.widthInCtbs == 0;
    const std::uint32_t stop = endsWithRow                   ? rowEnd
                               : segments < positions.size() ? positions[segments]
                                                             : 0;
    if (stop <= position || stop > rowEnd) return 0;
    // Inside a row it stays, because the next call adds the whole row's size again.
    if (endsWithRow) rowPosition = rowEnd;
    position = stop;
    address = next;
    return stop - begin;
}
