#pragma once
// The deblocking filters, which smooth a picture's blocks after all of it is coded, as a decoder
// will.

#include "chip/devices/encoder/coding/row_coder.h"

namespace chip::video {

/// What they need to know of 8 by 8 samples of luma.
struct FilterBlock {
    bool is_intra() const { return mode == Prediction::intra || mode == Prediction::pcm; }

    Prediction::Mode mode = Prediction::intra;
    std::uint8_t levels = 0; ///< a bit for each 4 by 4 samples that have any, line by line
    std::uint32_t slice = 0;
    std::array<std::uint64_t, 2> references{}; ///< addresses in order, 0 for none
};

struct FilterSettings {
    int qp = 26;
    std::array<int, 2> chroma_qp_offsets{};
    /// Change the QPs by which the filter is as strong as it is, and by which it spares edges.
    int strength_offset = 0, threshold_offset = 0;
    bool across_slices = true;
};

// `blocks` has those of the whole picture, line by line.
void filter_h264(std::vector<Row>& picture, std::span<const FilterBlock> blocks,
                 const FilterSettings& settings);
void filter_hevc(std::vector<Row>& picture, std::span<const FilterBlock> blocks,
                 const FilterSettings& settings);

} // namespace chip::video
