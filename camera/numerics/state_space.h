#pragma once
// A controller as a row of matrices: x' = A x + B u, y = c x + d u. Matrices lie column after
// column without gaps, so a smaller one leaves the end of its array empty.

#include "camera/numerics/blaslite.h"

struct StateSpace {
    static constexpr int most = 9, mostInputs = 3;

    int order = 0, inputs = 0;
    float a[most * most] = {}, b[most * mostInputs] = {}, c[most] = {}, d[mostInputs] = {};
};

/// What a controller remembers between two samples.
struct StateSpaceMemory {
    float x[StateSpace::most] = {};

    /// The output belongs to the state before the step.
    float Step(const StateSpace& row, const float* u) {
        const float y = blaslite::dot(row.order, row.c, x) + blaslite::dot(row.inputs, row.d, u);
        float next[StateSpace::most] = {};
        blaslite::multiply_add(BLASLITE_NO_TRANS, row.order, row.order, row.a, x, next);
        blaslite::multiply_add(BLASLITE_NO_TRANS, row.order, row.inputs, row.b, u, next);
        std::memcpy(x, next, sizeof(x));
        return y;
    }
};
