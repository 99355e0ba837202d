#pragma once
// Dense matrices, row after row, in storage of the caller's. Sizes that don't fit together are
// logged, and nothing is written.

#include <cstdint>

template <class Real>
struct Matrix {
    std::uint32_t rows, columns;
    Real* data;

    Real& at(std::uint32_t row, std::uint32_t column) const { return data[row * columns + column]; }
};
using sMatrix = Matrix<float>;
using dMatrix = Matrix<double>;

/// result = a + k b. The result may be one of the two.
void MatrixAdd(const sMatrix* a, const sMatrix* b, sMatrix* result, std::int32_t k);

/// result = a b. The result shares no storage with them.
void MatrixMult(const sMatrix* a, const sMatrix* b, sMatrix* result);
void dMatrixMult(const dMatrix* a, const dMatrix* b, dMatrix* result);

/// Transposes. The result gets its sizes here, and must have room for the source's elements.
void MatrixRotate(sMatrix* result, const sMatrix* source, std::int32_t unused = 0);
