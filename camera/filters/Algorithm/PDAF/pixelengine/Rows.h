#pragma once
// The rows of cells that an engine's run reads, wherever they lie in its planes.

#include "camera/filters/Algorithm/PDAF/pixelengine/Context.h"

#include <algorithm>

namespace PDAF::PixelEngine {

/// The records of one input, and its pixel values if they come apart from them.
struct Row {
    const std::uint8_t* afe;
    const std::uint8_t* fpc;
    int records;
    int phase;  ///< of the first record: its PixelType
    bool turns; ///< the phase alternates between the pixels of a pair

    int phase_of(int record) const { return phase ^ (turns && record % 2 != 0); }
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
    /// Some records of a row, wherever they lie: `visitor` gets an input's row, its first record of
    /// them, and the end.
    template <typename Visitor>
    void visit(int row, int first, int count, Visitor&& visitor) const {
        for (int input = 0; input < 2; ++input) {
            if (inputs_[input].records == 0) continue;
            const Row it = this->row(row, input);
            const int from = std::max(first, 0), end = std::min(first + count, it.records);
            if (from < end) visitor(it, from, end);
            first -= it.records;
        }
    }
    bool has_fpc() const { return recordSize_ == 6; }

  private:
    /// One of the two, from its first cell on.
    struct Input {
        const std::uint8_t *afe = nullptr, *fpc = nullptr;
        int records = 0; ///< of a row; 0: it has no cells
        std::uint32_t rowBytes = 0;
    };

    std::uint32_t afe_row(const Geometry::AFE& input, int row) const;

    const Geometry& geometry_;
    Input inputs_[2];
    const std::uint32_t type_;
    const std::uint32_t recordSize_;

  public:
    const int rowsPerCell, recordsPerCell;
};

} // namespace PDAF::PixelEngine
