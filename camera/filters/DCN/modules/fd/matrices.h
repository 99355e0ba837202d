#pragma once
// Products of buffers as matrices, whose rows are vectors. Weights lie in the order of
// camera/numerics/packed_products.h.

#include "camera/filters/DCN/modules/fd/buffers.h"

/// C += A B, for each vector of B.
void fwDetectorMatrixGemmA1B1(const FwDetectorBuffer& A, const FwDetectorBuffer& B,
                              const FwDetectorBuffer& C);
/// W gets the products of V's rows with those of U, which they share evenly.
void fwDetectorVectorDotBatch(const FwDetectorBuffer& V, const FwDetectorBuffer& U,
                              const FwDetectorBuffer& W);
float fwDetectorVectorDot(const FwDetectorBuffer& A, const FwDetectorBuffer& B);
