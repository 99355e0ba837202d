#pragma once
// What state-space controllers compute for every sample. Matrices lie column after column. Sums go
// through four lanes, as the vector unit has them, so their order is the same on every processor.

#include <cstdint>
#include <cstring>

enum BLASLITE_TRANSPOSE : std::int32_t {
    BLASLITE_NO_TRANS = 111,
    BLASLITE_TRANS = 112, ///< and so does any other value
};

namespace blaslite {

constexpr int lanes = 4;

template <class Real>
struct Lanes {
    using Vector [[gnu::vector_size(lanes * sizeof(Real))]] = Real;
    Vector values{};

    Lanes() = default;
    explicit Lanes(const Real* from) { std::memcpy(&values, from, sizeof(values)); }
    void store(Real* to) const { std::memcpy(to, &values, sizeof(values)); }
};

// Always inline: with sizes that the compiler knows, the loops go away.

template <class Real>
[[gnu::always_inline]] inline Real dot(int n, const Real* a, const Real* b) {
    Lanes<Real> partial;
    const int whole = n / lanes * lanes;
    for (int i = 0; i < whole; i += lanes)
        partial.values += Lanes(a + i).values * Lanes(b + i).values;
    Real sum = (partial.values[0] + partial.values[2]) + (partial.values[1] + partial.values[3]);
    for (int i = whole; i < n; ++i)
        sum += a[i] * b[i];
    return sum;
}

/// y += factor x
template <class Real>
[[gnu::always_inline]] inline void add_multiple(int n, Real factor, const Real* x, Real* y) {
    const int whole = n / lanes * lanes;
    for (int i = 0; i < whole; i += lanes) {
        Lanes sum(y + i);
        sum.values += factor * Lanes(x + i).values;
        sum.store(y + i);
    }
    for (int i = whole; i < n; ++i)
        y[i] += factor * x[i];
}

template <class Real>
[[gnu::always_inline]] inline void multiply_add(BLASLITE_TRANSPOSE transpose, int m, int n,
                                                const Real* a, const Real* x, Real* y) {
    for (int j = 0; j < n; ++j, a += m) {
        if (transpose == BLASLITE_NO_TRANS)
            add_multiple(m, x[j], a, y);
        else
            y[j] += dot(m, a, x);
    }
}

} // namespace blaslite

template <int N>
float blaslite_dot(const float* a, const float* b) {
    return blaslite::dot(N, a, b);
}

/// y += A x, or A' x, for an A of M rows and N columns.
template <int M, int N>
void blaslite_matrix_vector_mul_add(BLASLITE_TRANSPOSE transpose, const float* a, const float* x,
                                    float* y) {
    blaslite::multiply_add(transpose, M, N, a, x, y);
}

inline void blaslite_matrix_vector_mul_add(BLASLITE_TRANSPOSE transpose, std::int32_t m,
                                           std::int32_t n, const double* a, const double* x,
                                           double* y) {
    blaslite::multiply_add(transpose, m, n, a, x, y);
}
