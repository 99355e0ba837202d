#pragma once

#include <cstdint>
#include <span>

#include "encoder/records/hevc_slice.h"

// Where the hardware begins a picture's slice segments: with each run, where the map changes, and
// at the multiples of a length. Only those of the map begin a slice; the others depend on the one
// before. Rows and addresses are of coding tree blocks.
struct SliceLayout {
    uint32_t widthInCtbs;
    const uint8_t* map = nullptr; // the number of each row's slice; null: there is one slice
    uint32_t rowsPerEntry = 1;
    uint32_t rowsPerSegment = 0;   // 0: no limit
    uint32_t blocksPerSegment = 0; // unless 0, it counts instead

    bool BeginsSlice(uint32_t address) const;
    // Where the segment of this address ends, in a run that ends at `end`.
    uint32_t SegmentEnd(uint32_t address, uint32_t end) const;
};

// Goes through the segments of one run, whose rows are substreams of known sizes.
class SegmentWalk {
  public:
    // `positions` are where the hardware says that the segments begin in the run's bytes. They
    // count only for those that begin inside a row.
    SegmentWalk(const SliceLayout& layout, uint32_t firstRow, std::span<const uint32_t> sizes,
                std::span<const uint32_t> positions);

    bool IsDone() const { return address == end; }
    // Writes the next segment's address, flags and entry points into the record, and answers its
    // bytes: 0 when sizes and positions don't agree.
    uint32_t Next(HEVC_SLICE_HEADER_PARAMS& slice);

  private:
    const SliceLayout layout;
    const uint32_t firstRow;
    const std::span<const uint32_t> sizes;
    const std::span<const uint32_t> positions;
    const uint32_t end;

    uint32_t address;
    uint32_t segments = 0;
    uint32_t position = 0;    // of `address`, in bytes
    uint32_t rowPosition = 0; // of its row
};
