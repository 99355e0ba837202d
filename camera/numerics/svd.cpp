// Householder reflections make the matrix bidiagonal; LAPACK does the rest.

#include "camera/numerics/svd.h"

#include <cmath>
#include <cstddef>

extern "C" {

void dbdsqr_(const char* uplo, const int* n, const int* ncvt, const int* nru, const int* ncc,
             double* d, double* e, double* vt, const int* ldvt, double* u, const int* ldu,
             double* c, const int* ldc, double* work, int* info, std::size_t uploLength);

/// LAPACK's own would print and stop through the Fortran library. Its callers report through `info`
/// too.
void xerbla_(const char*, const int*, std::size_t) {}
}

namespace {

/// A square matrix, or its transpose: what is done to the columns of one is done to the rows of the
/// other.
struct SquareView {
    double* data;
    int order;
    bool transposed = false;

    double& operator()(int row, int column) const {
        return transposed ? data[column + row * order] : data[row + column * order];
    }
    SquareView transpose() const { return {data, order, !transposed}; }
};

/// I - tau v v', kept in a column: tau stands in row `first`, where v is 1, and the rest of v
/// below.
struct Reflection {
    SquareView home;
    int first, column;

    /// Makes the one that clears its column below `first`, and answers what remains there.
    double make() const {
        const double alpha = home(first, column);
        double sigma = 0;
        for (int i = first + 1; i < home.order; ++i)
            sigma += home(i, column) * home(i, column);
        home(first, column) = 0;
        if (sigma == 0) return alpha;

        const double beta = -std::copysign(std::sqrt(alpha * alpha + sigma), alpha);
        for (int i = first + 1; i < home.order; ++i)
            home(i, column) *= 1 / (alpha - beta);
        home(first, column) = (beta - alpha) / beta;
        return beta;
    }

    /// To the target's columns from `from` on.
    void apply(SquareView target, int from) const {
        const auto v = [this](int i) { return i == first ? 1 : home(i, column); };
        for (int j = from; j < home.order; ++j) {
            double product = 0;
            for (int i = first; i < home.order; ++i)
                product += v(i) * target(i, j);
            for (int i = first; i < home.order; ++i)
                target(i, j) -= home(first, column) * product * v(i);
        }
    }
};

/// The product of the reflections in `home`, each of which begins `below` rows under the diagonal.
void multiply_out(SquareView factor, SquareView home, int below) {
    for (int j = 0; j < home.order; ++j)
        for (int i = 0; i < home.order; ++i)
            factor(i, j) = i == j;
    for (int k = home.order - 2; k >= 0; --k)
        Reflection{home, k + below, k}.apply(factor, k + below);
}

/// Answers as svd_os does: the column of a bad value, negative on the diagonal, and never 0.
int make_bidiagonal(SquareView a, double* diagonal, double* above) {
    const int last = a.order - 1;
    for (int k = 0; k < last; ++k) {
        const Reflection left = {a, k, k}, right = {a.transpose(), k + 1, k};
        diagonal[k] = left.make();
        if (!std::isfinite(diagonal[k])) return k != 0 ? -k : -1;
        left.apply(a, k + 1);
        above[k] = right.make();
        if (!std::isfinite(above[k])) return k != 0 ? k : -1;
        right.apply(a.transpose(), k + 1);
    }
    diagonal[last] = a(last, last);
    return std::isfinite(diagonal[last]) ? 0 : -1;
}

} // namespace

int svd_os(long n, double* A, double* U, double* S, double* VT) {
    if (n < 1 || n > SVD_MAX_ORDER) return -99;
    if (n == 1) {
        *U = std::copysign(1.0, *A);
        *S = std::fabs(*A);
        *VT = 1;
        return std::isfinite(*S) ? 0 : -1;
    }
    const int order = static_cast<int>(n), none = 0, one = 1;
    const SquareView a = {A, order};
    double above[SVD_MAX_ORDER], work[4 * SVD_MAX_ORDER];
    if (const int failure = make_bidiagonal(a, S, above)) return failure;
    multiply_out({U, order}, a, 0);
    multiply_out({VT, order, true}, a.transpose(), 1);

    int info = 0;
    dbdsqr_("U", &order, &order, &order, &none, S, above, VT, &order, U, &order, nullptr, &one,
            work, &info, 1);
    return info != 0;
}
