/*
 * Feeds a row of macroblocks to the coder, each with the neighbours it may use. Swapping the two
 * buffers turns the last reconstruction into the row above, so a returned row holds only until the
 * next call.
 */
#include "chip/devices/encoder/coding/row_coder.h"

namespace chip::video {

void RowCoder::continue_below(const Row& above) {
    current_ = above;
    in_slice_ = above.size();
}

const Row& RowCoder::code(const Row& source, std::span<const Row> references,
                          std::span<Symbols> symbols) {
    above_.swap(current_);
    std::vector<const Samples*> pictures(references.size());
    for (std::size_t x = 0; x < source.size(); ++x, ++in_slice_) {
        if (symbols[x].begins == Symbols::slice) in_slice_ = 0;
        for (std::size_t i = 0; i < references.size(); ++i)
            pictures[i] = &references[i][x];
        // In a row of 4 with a slice begun at x = 2, the next row's x = 1 has a count of 3 and
        // nothing above it in the slice; x = 2 has 4.
        const Surroundings around{x > 0 && in_slice_ > 0 ? &current_[x - 1] : nullptr,
                                  in_slice_ >= source.size() ? &above_[x] : nullptr, pictures};
        coder_.code(source[x], around, symbols[x], current_[x], statistics_);
    }
    return current_;
}

} // namespace chip::video
