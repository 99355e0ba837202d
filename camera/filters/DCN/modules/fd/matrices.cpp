/*
 * Checks the shapes of buffers and passes them to packed kernels as bare pointers and counts. The
 * kernels get no row stride, so wherever a second row is read the rows must follow each other
 * without padding. Nothing is allocated or kept here.
 */
#include "camera/filters/DCN/modules/fd/matrices.h"

#include "camera/numerics/packed_products.h"

namespace {

bool is_dense(const FwDetectorBuffer& it) { return it.rowBytes == it.width * sizeof(float); }
float* floats(const FwDetectorBuffer& it) { return static_cast<float*>(it.data); }

} // namespace

void fwDetectorMatrixGemmA1B1(const FwDetectorBuffer& A, const FwDetectorBuffer& B,
                              const FwDetectorBuffer& C) {
    // A has a row for each element of B's vectors, as wide as a vector of C: B of 32 x 1 and C of
    // 64 x 1 need A 64 wide and 32 high.
    PELLUM_CHECK_TEXT(ASSERT, "Incompatible matrix sizes!",
                      A.height == B.width && A.width == C.width && B.height == C.height);
    PELLUM_CHECK_TEXT(ASSERT, "Matrix must not have paddings!",
                      is_dense(A) && is_dense(B) && is_dense(C));
    blaslite_lstm_sgemm_arm64(static_cast<std::int32_t>(B.height),
                              static_cast<std::int32_t>(A.width),
                              static_cast<std::int32_t>(A.height), floats(A), floats(B), floats(C));
}

void fwDetectorVectorDotBatch(const FwDetectorBuffer& V, const FwDetectorBuffer& U,
                              const FwDetectorBuffer& W) {
    // The first test must come first, as a remainder by 0 is undefined. With 6 rows in V and 2 in
    // U, each of U's serves 3.
    PELLUM_CHECK_TEXT(ASSERT, "Invalid numbers of columns!",
                      U.height != 0 && V.height % U.height == 0 && U.height <= V.height);
    PELLUM_CHECK_TEXT(ASSERT, "Vector sizes mismatch!", U.width == V.width && W.width == V.height);
    PELLUM_CHECK_TEXT(ASSERT, "Matrix must not have paddings!",
                      (V.height == 1 || is_dense(V)) && (U.height == 1 || is_dense(U)) &&
                          (W.height == 1 || is_dense(W)));
    blaslite_lstm_sdot_arm64(V.width, V.height, U.height, floats(V), floats(U), floats(W));
}

float fwDetectorVectorDot(const FwDetectorBuffer& A, const FwDetectorBuffer& B) {
    // A vector is one row, so a taller A gives only its first.
    PELLUM_CHECK_TEXT(ASSERT, "Buffer B is not a column vector!", B.height == 1);
    PELLUM_CHECK_TEXT(ASSERT, "Vector sizes mismatch!", A.width == B.width);
    return bmVectorDotCore(floats(A), floats(B), A.width);
}
