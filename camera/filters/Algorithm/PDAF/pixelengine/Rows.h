#pragma once
// The rows of cells that an engine's run reads, wherever they lie in its planes.

#include "camera/filters/Algorithm/PDAF/pixelengine/Context.h"

namespace PDAF::PixelEngine {

/// The records of one input, and its pixel values if they come apart from them.
struct Row {
    const std::uint8_t* afe;
    const std::uint8_t* fpc;
    int records;
    int phase;  ///< of the first record: its PixelType
    bool turns; ///< the phase alternates between the pixels of a pair
};

class Rows {
  public:
    Rows(const Context& context, const std::uint8_t* const (&fpc)[2],
         const std::uint8_t* const (&afe)[2]);

    int count() const { return rowsPerCell * static_cast<int>(geometry_.roi.cellCountY); }
    bool is_vertical(int row) const {
        return type_ == PAIRS_CROSS ? row % 2 != 0 : type_ == PAIRS_CROSS_LOW && row % 2 == 0;
    }
    /// Without records where the input has no cells.
    Row row(int row, int input) const;
    bool has_fpc() const { return recordSize_ == 6; }

  private:
    std::uint32_t afe_row(const Geometry::AFE& input, int row) const;

    const Geometry& geometry_;
    const std::uint8_t *fpc_[2], *afe_[2];
    const std::uint32_t type_;
    const std::uint32_t recordSize_;

  public:
    const int rowsPerCell, recordsPerCell;
};

} // namespace PDAF::PixelEngine
