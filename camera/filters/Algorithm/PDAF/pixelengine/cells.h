#pragma once
// Cells as the ISP has recorded them, up to eight at a time. There is plain code and, with the same
// results, code for vectors.

#include "camera/filters/Algorithm/PDAF/pixelengine/Rows.h"

namespace PDAF::PixelEngine {

inline constexpr int LANES = 8;

/// A cell's own pixel, and the mean of its pair.
struct Pixels {
    alignas(16) std::uint16_t phase[LANES], mean[LANES];
};

struct Cells : Pixels {
    enum Kind : std::int16_t { SKIPPED, PLAIN, MEASURED };

    alignas(16) std::int16_t kind[LANES];
    alignas(16) std::int16_t bin[LANES];   ///< of the measure, by its size and sign
    alignas(16) std::int16_t count[LANES]; ///< pixels behind it
    alignas(16) std::int16_t s1[LANES];    ///< its weight times the slope
    alignas(16) std::int16_t s0[LANES];    ///< its weight times the difference of the pair
};

/// What there is in two forms. `count` records from `first` on are read.
struct Decoder {
    void (*cells)(const Row& row, int first, int count, int valueShift, Cells& cells);
    /// As they lie in memory: with 16 bits, or with 12 where they are part of the records.
    void (*pixels)(const Row& row, int first, int count, Pixels& pixels);
};
extern const Decoder plain_decoder, vector_decoder;

} // namespace PDAF::PixelEngine
