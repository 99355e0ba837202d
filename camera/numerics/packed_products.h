#pragma once
// The inner loops of detectors: products with weights that a configuration stores in the order in
// which they are read. The order of summing is the same on every processor, and so are the results.

#include <cstdint>

/// `outputs` dot products, shared out evenly among consecutive vectors of `inputs` values. Writes
/// nothing when they can't be. Blocks of 16, 8, 4 and at last 3 to 1 outputs follow each other in
/// the weights.
void blaslite_lstm_sdot_arm64(std::uint64_t inputs, std::int64_t outputs, std::int64_t vectors,
                              const float* weights, const float* from, float* to);

/// C += A B. B and C lie column after column; A is packed in panels of 8 rows, then of 4, 2 and 1.
/// K is 1 to 12288, else nothing happens.
void blaslite_lstm_sgemm_arm64(std::int32_t n, std::int32_t m, std::int32_t k, const float* a,
                               const float* b, float* c);

/// The same for whole panels of 8 rows and groups of 4 columns; other sizes change nothing. A
/// column of C starts `distance` floats after the one before it.
void lite_sgemm_compute_block_4x8x2_arm64(std::int64_t columns, std::int64_t rows, std::uint64_t k,
                                          const float* panels, const float* b, float* c,
                                          std::int64_t distance);

float bmVectorDotCore(const float* a, const float* b, std::uint32_t n);
