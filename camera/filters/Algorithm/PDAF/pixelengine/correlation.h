#pragma once
// What a correlation spends its time on, as plain code and for vectors.

#include "camera/filters/Algorithm/PDAF/pixelengine/Context.h"

namespace PDAF::PixelEngine {

/// A sample that saturated pixels have spoilt.
inline constexpr std::uint32_t invalid = 65535;

/// Over the samples that are valid in both, for so many places of `b` that follow each other.
/// `count` is a multiple of 8 and `shifts` of 4, and a sample has 12 bits.
using SumChunk = void(const std::uint16_t* a, const std::uint16_t* b, std::uint32_t count,
                      int shifts, CorrelationRecord::Sums* to);
SumChunk sum_chunk, sum_chunk_vector;

} // namespace PDAF::PixelEngine
