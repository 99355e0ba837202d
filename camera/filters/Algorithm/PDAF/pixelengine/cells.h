#pragma once
// Cells as the ISP has recorded them, some of a row at a time. There is plain code and, with the
// same results, code for vectors.

#include "camera/filters/Algorithm/PDAF/pixelengine/Rows.h"

#include <cstring>

namespace PDAF::PixelEngine {

inline constexpr int LANES = 8; ///< of a vector
inline constexpr int RUN = 32;  ///< records that are read at once, at most

/// A cell's own pixel, and the mean of its pair. Zeros follow the last, so that whole vectors can
/// be added up.
struct Pixels {
    alignas(16) std::uint16_t phase[RUN + LANES];
    alignas(16) std::uint16_t mean[RUN + LANES];

    void end_at(int count) {
        std::memset(phase + count, 0, LANES * sizeof(*phase));
        std::memset(mean + count, 0, LANES * sizeof(*mean));
    }
};

/// A measure's three terms, or the sums of many, side by side in a word.
struct Packed {
    static constexpr int s0 = 25, n = 50; ///< where they begin; s1 is the lowest
    static constexpr int capacity = 1023; ///< measures
};

struct Cells : Pixels {
    using Word [[gnu::may_alias]] = std::uint64_t;

    /// Packed: its weight times the slope, its weight times the difference of the pair, and how
    /// many pixels are behind it. 0: the cell has no measure.
    alignas(16) Word measure[RUN];
    alignas(16) std::uint16_t bin[RUN];   ///< of the measure, by its size and sign
    alignas(16) std::uint16_t plain[RUN]; ///< 1: only its pixels count
};

/// What there is in two forms. They read `count` records from `first` on, at most a run.
struct Decoder {
    void (*cells)(const Row& row, int first, int count, int valueShift, Cells& cells);
    /// As they lie in memory: with 16 bits, or with 12 where they are part of the records.
    void (*pixels)(const Row& row, int first, int count, Pixels& pixels);
};
extern const Decoder plain_decoder, vector_decoder;

} // namespace PDAF::PixelEngine
