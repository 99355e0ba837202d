#pragma once

inline constexpr long SVD_MAX_ORDER = 9;

/// A = U diag(S) VT, with orthogonal factors and falling singular values. All matrices are n x n,
/// column after column; A is overwritten. Needs no heap.
///
/// 0: done. -99: the order isn't 1 to 9, and nothing is written. Anything else: a value wasn't
/// finite, or the iteration didn't converge.
int svd_os(long n, double* A, double* U, double* S, double* VT);
