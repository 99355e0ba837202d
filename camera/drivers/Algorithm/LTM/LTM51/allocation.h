#pragma once
// A tone curve shares a budget of perceived brightness among the parts of the input's range.

#include "camera/drivers/Algorithm/LTM/LTM51/measures.h"

namespace ltm {

/// Finds gains near `source` by which the weights add up to `total`; `alloc` gets the products.
/// What is left over first lifts the gains to `lower`, then to 1, then beyond.
void scaleToFitRange(std::span<float> alloc, const float* lower, const float* source,
                     const float* weights, float total);

/// What all of a frame's curves have in common.
struct Budget {
    float total;
    float headroom;
    float side;     ///< of the kernel that smooths a histogram
    float exponent; ///< how much a crowded part gains over an empty one
    Knots inverse;  ///< the level that looks like each 32nd of the total
};

/// A curve in perceived brightness. Parts with many pixels get their share of `gradient`, the
/// others at least `floor` of it, and what lies below the highlight no more than its target.
Knots brightnessAllocTone(const Budget& budget, const Bins& histogram, Highlight highlight,
                          const Bins& gradient, Bins lower, const Bins& floor);

/// Brings each block's curve closer to those of its neighbours.
void levelSmooth(PerBlock<Knots>& curves, bool strong);

} // namespace ltm
