/*
 * Works on a copy of the matrix, turning one pair of axes at a time so that one off-diagonal
 * element becomes zero. The same turns go to vectors that start as the unit axes, so these end as
 * the eigenvectors, of unit length and at right angles, while the diagonal ends up holding the
 * eigenvalues.
 */
#pragma once
// Eigenvalues and eigenvectors of a symmetric matrix, by Jacobi's rotations.

#include <algorithm>
#include <array>
#include <cmath>

template <typename Real, std::size_t N>
using VQSquareMatrix = std::array<std::array<Real, N>, N>;

template <typename Real, std::size_t N>
struct VQEigenpair {
    Real value;
    std::array<Real, N> vector;
};

/// The largest comes first.
template <typename Real, std::size_t N>
std::array<VQEigenpair<Real, N>, N> VQ_eigenpairs(VQSquareMatrix<Real, N> a, int sweeps = 10) {
    std::array<VQEigenpair<Real, N>, N> pairs{};
    for (std::size_t i = 0; i < N; ++i)
        pairs[i].vector[i] = 1;

    const auto rotate = [&](std::size_t p, std::size_t q) {
        // Called only when a[p][q] isn't 0, or this would divide by it. Of the two possible turns
        // the smaller is taken, at most 45 degrees. For {{2, 1}, {1, 2}}, theta is 0 and t is 1,
        // so the diagonal becomes 1 and 3.
        const Real theta = (a[q][q] - a[p][p]) / (2 * a[p][q]);
        const Real t = std::copysign(1 / (std::fabs(theta) + std::sqrt(1 + theta * theta)), theta);
        const Real c = 1 / std::sqrt(1 + t * t), s = t * c;
        const auto mix = [=](Real& x, Real& y) {
            const Real first = c * x - s * y;
            y = s * x + c * y;
            x = first;
        };
        a[p][p] -= t * a[p][q];
        a[q][q] += t * a[p][q];
        a[p][q] = a[q][p] = 0;
        for (std::size_t k = 0; k < N; ++k) {
            mix(pairs[p].vector[k], pairs[q].vector[k]);
            if (k == p || k == q) continue;
            mix(a[k][p], a[k][q]);
            // Both triangles have to stay equal, since later turns read whole columns.
            a[p][k] = a[k][p], a[q][k] = a[k][q];
        }
    };
    for (int sweep = 0; sweep < sweeps; ++sweep) {
        Real remaining = 0;
        for (std::size_t p = 0; p < N; ++p)
            for (std::size_t q = p + 1; q < N; ++q)
                remaining += std::fabs(a[p][q]);
        if (remaining == 0) break;
        // The first sweeps leave the small elements alone; later ones drop what no longer counts.
        const Real threshold = sweep < 3 ? remaining / (5 * N * N) : 0;
        for (std::size_t p = 0; p < N; ++p)
            for (std::size_t q = p + 1; q < N; ++q) {
                const Real least = std::min(std::fabs(a[p][p]), std::fabs(a[q][q]));
                if (sweep > 3 && least + 100 * std::fabs(a[p][q]) == least) a[p][q] = a[q][p] = 0;
                if (std::fabs(a[p][q]) > threshold) rotate(p, q);
            }
    }
    for (std::size_t i = 0; i < N; ++i)
        pairs[i].value = a[i][i];
    for (auto first = pairs.begin(); first != pairs.end(); ++first)
        std::iter_swap(
            first, std::ranges::max_element(first, pairs.end(), {}, &VQEigenpair<Real, N>::value));
    return pairs;
}
