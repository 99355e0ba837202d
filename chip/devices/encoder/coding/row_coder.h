#pragma once

#include "chip/devices/encoder/coding/macroblock.h"

#include <vector>

namespace chip::video {

using Row = std::vector<Samples>;

/// Takes a coder through the rows of a run, and keeps the row above for it.
class RowCoder {
  public:
    RowCoder(const MacroblockCoder& coder, std::size_t width)
        : coder_(coder), above_(width), current_(width) {}

    /// For a run whose first slice began in an earlier one.
    void continue_below(const Row& above);

    /// The symbols come with the beginnings of slices marked. Returns the reconstruction.
    const Row& code(const Row& source, std::span<const Row> references, std::span<Symbols> symbols);

    const Statistics& statistics() const { return statistics_; }

  private:
    const MacroblockCoder& coder_;
    Row above_, current_;
    std::size_t in_slice_ = 0; ///< macroblocks so far
    Statistics statistics_;
};

} // namespace chip::video
