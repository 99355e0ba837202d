// The singular value decomposition against a closed form and against its definition, on either
// processor.

#include "camera/numerics/svd.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>

namespace {

using Matrix = std::array<double, SVD_MAX_ORDER * SVD_MAX_ORDER>;

struct Decomposition {
    // The copy in original is taken before svd_os gets a's storage, so holds() compares with the
    // input whatever becomes of a.
    Decomposition(int order, Matrix a)
        : n(order), original(a), result(svd_os(n, a.data(), u.data(), s.data(), vt.data())) {}

    /// Whether the factors are orthogonal and give the matrix again, and the values fall.
    bool holds() const {
        // Read backwards, s[n - 1] to s[0] must rise; the last value then bounds the others from
        // below. Needs n of at least 1.
        bool good = result == 0 && std::is_sorted(s.rend() - n, s.rend()) && s[n - 1] >= 0;
        for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j) {
                double rebuilt = 0, left = 0, right = 0;
                for (int k = 0; k < n; ++k) {
                    rebuilt += u[i + k * n] * s[k] * vt[k + j * n];
                    left += u[i + k * n] * u[j + k * n];
                    right += vt[i + k * n] * vt[j + k * n];
                }
                // The comparison i == j counts as 1 or 0, the identity's element. A NaN fails the
                // test too, as it compares false.
                for (const double error :
                     {rebuilt - original[i + j * n], left - (i == j), right - (i == j)})
                    good = good && std::fabs(error) < 1e-12;
            }
        }
        return good;
    }

    int n;
    // Must stay ahead of result: members are initialised in this order, and zeroing the factors
    // after svd_os ran would wipe them.
    Matrix original, u = {}, s = {}, vt = {};
    int result;
};

// The matrix is symmetric and positive definite, so its singular values are its eigenvalues, 2 - 2
// cos(k pi / 10): from 3.902113 down to 0.097887.
void second_differences() {
    Matrix a = {};
    for (int i = 0; i < 9; ++i)
        for (int j = 0; j < 9; ++j)
            a[i + 9 * j] = i == j ? 2 : std::abs(i - j) == 1 ? -1 : 0;
    const Decomposition it(9, a);
    std::printf("second differences:");
    for (int k = 0; k < 9; ++k)
        std::printf(" %.6f", it.s[k]);
    std::printf("\n");
}

void random_matrices() {
    std::uint64_t state = 1;
    int good = 0;
    constexpr int rounds = 900;
    for (int round = 0; round < rounds; ++round) {
        const int n = 1 + round % 9;
        Matrix a;
        for (double& value : a) {
            // Wraps modulo 2^64 from a fixed seed, so each run sees the same matrices.
            state = state * 6364136223846793005u + 1442695040888963407u;
            const bool sparse = round % 5 == 0 && state >> 62 != 0;
            // Bits 24 to 55 as a signed number, scaled to [-1, 1).
            value = sparse ? 0 : static_cast<std::int32_t>(state >> 24) / 0x1p31;
        }
        // Column 1 becomes a copy of column 0.
        if (round % 4 == 0 && n > 1) std::copy_n(a.begin(), n, a.begin() + n); // of lower rank
        good += Decomposition(n, a).holds();
    }
    std::printf("%d of %d random matrices are rebuilt\n", good, rounds);
}

void failures() {
    std::printf("orders 0 and 10: %d %d\n", Decomposition(0, {}).result,
                Decomposition(10, {}).result);
    int unnoticed = 0;
    for (int n = 1; n <= 4; ++n) {
        // 1 + 4 + 9 + 16 places, each with both values: 60 cases.
        for (int at = 0; at < n * n; ++at) {
            for (const double bad : {NAN, INFINITY}) {
                Matrix a = {};
                a[at] = bad;
                unnoticed += Decomposition(n, a).result == 0;
            }
        }
    }
    std::printf("%d values that aren't finite go unnoticed\n", unnoticed);
}

} // namespace

int main() {
    second_differences();
    random_matrices();
    failures();
    return 0;
}
