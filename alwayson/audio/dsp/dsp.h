#pragma once
// Single-precision kernels for the keyword detector and the motion classifier. They work on the
// caller's buffers, allocate nothing and are re-entrant. Strides count elements and may be
// negative; a stride of 1 is the fast one. Both processors give the same results, bit for bit.

#include <cstddef>
#include <cstdint>

using dsp_stride = std::ptrdiff_t;

// The transform X of 512 or 256 reals, doubled and packed: out[0] is 2 X[0], out[1] twice the
// Nyquist term, and out[2k], out[2k + 1] are the parts of 2 X[k]. Input and output may be the same.
void dsp_fft512_real(const float* x, float* out);
void dsp_fft256_real(const float* x, float* out);

enum dsp_order { dsp_row_major = 101, dsp_column_major = 102 };
enum dsp_transpose { dsp_no_transpose = 111, dsp_transposed = 112, dsp_conjugate_transposed = 113 };
/// y += A x. Stops the processor unless A is row major and not transposed, and alpha, beta and both
/// increments are 1.
void dsp_sgemv(dsp_order order, dsp_transpose trans, int M, int N, const float* A, int lda,
               const float* x, int incX, float alpha, float beta, float* y, int incY);

/// Takes n interleaved complex values, in place if wanted. The strides are ignored.
void dsp_complex_mag_squared(const float* in, dsp_stride, float* out, dsp_stride, std::size_t n);

void dsp_dot(const float* a, dsp_stride strideA, const float* b, dsp_stride strideB, float* result,
             std::size_t n);
void dsp_sum(const float* in, dsp_stride stride, float* result, std::size_t n);
void dsp_mean(const float* in, dsp_stride stride, float* result, std::size_t n);

void dsp_int16_to_float(const std::int16_t* in, dsp_stride strideIn, float* out,
                        dsp_stride strideOut, std::size_t n);
void dsp_mul(const float* a, dsp_stride strideA, const float* b, dsp_stride strideB, float* out,
             dsp_stride strideOut, std::size_t n);
void dsp_neg(const float* in, dsp_stride strideIn, float* out, dsp_stride strideOut, std::size_t n);
void dsp_add_scalar(const float* in, dsp_stride strideIn, const float* s, float* out,
                    dsp_stride strideOut, std::size_t n);
/// fma(in, a, b)
void dsp_scale_offset(const float* in, dsp_stride strideIn, const float* a, const float* b,
                      float* out, dsp_stride strideOut, std::size_t n);
/// fma(b, t, a s)
void dsp_scaled_sum(const float* a, dsp_stride strideA, const float* s, const float* b,
                    dsp_stride strideB, const float* t, float* out, dsp_stride strideOut,
                    std::size_t n);

void dsp_reciprocal(float* out, const float* in, const int* count);
void dsp_sqrt(float* out, const float* in, const int* count);
/// Never 0 and never infinite: the arguments are clamped.
void dsp_exp(float* out, const float* in, const int* count);
/// Subnormal arguments count as 0.
void dsp_log(float* out, const float* in, const int* count);
