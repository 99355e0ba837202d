#pragma once

#include "encoder/records/hevc_slice.h"

#include <cstdint>
#include <span>

/// Where the hardware begins a picture's slice segments: with each run, where the map changes, and
/// at the multiples of a length. Only those of the map begin a slice; the others depend on the one
/// before. Rows and addresses are of coding tree blocks.
struct SliceLayout {
    std::uint32_t widthInCtbs;
    const std::uint8_t* map = nullptr; ///< the number of each row's slice; null: there is one slice
    std::uint32_t rowsPerEntry = 1;
    std::uint32_t rowsPerSegment = 0;   ///< 0: no limit
    std::uint32_t blocksPerSegment = 0; ///< unless 0, it counts instead

    bool BeginsSlice(std::uint32_t address) const;
    /// Where the segment of this address ends, in a run that ends at `end`.
    std::uint32_t SegmentEnd(std::uint32_t address, std::uint32_t end) const;
};

/// Goes through the segments of one run, whose rows are substreams of known sizes.
class SegmentWalk {
  public:
    /// `positions` are where the hardware says that the segments begin in the run's bytes. They
    /// count only for those that begin inside a row.
    SegmentWalk(const SliceLayout& layout, std::uint32_t firstRow,
                std::span<const std::uint32_t> sizes, std::span<const std::uint32_t> positions);

    bool IsDone() const { return address == end; }
    /// Writes the next segment's address, flags and entry points into the record, and answers its
    /// bytes: 0 when sizes and positions don't agree.
    std::uint32_t Next(HEVC_SLICE_HEADER_PARAMS& slice);

  private:
    const SliceLayout layout;
    const std::uint32_t firstRow;
    const std::span<const std::uint32_t> sizes;
    const std::span<const std::uint32_t> positions;
    const std::uint32_t end;

    std::uint32_t address;
    std::uint32_t segments = 0;
    std::uint32_t position = 0;    ///< of `address`, in bytes
    std::uint32_t rowPosition = 0; ///< of its row
};
