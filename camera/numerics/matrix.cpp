/*
 * Adds, multiplies and transposes matrices in storage that the caller provides. Both products
 * share one template, which checks pointers and sizes before it writes. The transpose, by
 * contrast, sets the sizes of its result itself.
 */
#include "camera/numerics/matrix.h"

#include "pellum/objects/CLogger.h"

namespace {

template <class Real>
void multiply(const Matrix<Real>* a, const Matrix<Real>* b, const Matrix<Real>* result) {
    if (!a || !b || !result) {
        CLogger::Print("ERROR: NULL input! %p %p %p\n", a, b, result);
        return;
    }
    // The inner sizes must agree, and the result must already have the outer ones: 2 x 3 times 3 x
    // 4 needs a 2 x 4 result.
    if (a->columns != b->rows || result->columns != b->columns || result->rows != a->rows) {
        CLogger::Print("ERROR: Matrix size not match! %d x %d, %d x %d, %d x %d\n", a->rows,
                       a->columns, b->rows, b->columns, result->rows, result->columns);
        return;
    }
    for (std::uint32_t row = 0; row < result->rows; ++row) {
        for (std::uint32_t column = 0; column < result->columns; ++column) {
            Real sum = 0;
            for (std::uint32_t k = 0; k < a->columns; ++k)
                sum += a->at(row, k) * b->at(k, column);
            // Written while later elements still read a and b, which is why the result needs
            // storage of its own.
            result->at(row, column) = sum;
        }
    }
}

} // namespace

void MatrixAdd(const sMatrix* a, const sMatrix* b, sMatrix* result, std::int32_t k) {
    if (a->rows != b->rows || a->rows != result->rows) {
        CLogger::Print("MatrixAdd: ERROR unbalanced row number!\n");
        return;
    }
    if (a->columns != b->columns || a->columns != result->columns) {
        CLogger::Print("MatrixAdd: ERROR unbalanced col number!\n");
        return;
    }
    // Each element depends only on the same index of a and b, so overwriting either is harmless. A
    // k of -1 subtracts b.
    for (std::uint32_t i = 0; i < a->rows * a->columns; ++i)
        result->data[i] = a->data[i] + static_cast<float>(k) * b->data[i];
}

void MatrixMult(const sMatrix* a, const sMatrix* b, sMatrix* result) { multiply(a, b, result); }
void dMatrixMult(const dMatrix* a, const dMatrix* b, dMatrix* result) { multiply(a, b, result); }

void MatrixRotate(sMatrix* result, const sMatrix* source, std::int32_t) {
    // Sizes come first because at() uses the result's column count. For a 2 x 3 source, element
    // (0, 2) moves from index 2 to index 4. The source must be another matrix, since its sizes and
    // elements are still read after this.
    result->rows = source->columns;
    result->columns = source->rows;
    for (std::uint32_t row = 0; row < result->rows; ++row)
        for (std::uint32_t column = 0; column < result->columns; ++column)
            result->at(row, column) = source->at(column, row);
}
