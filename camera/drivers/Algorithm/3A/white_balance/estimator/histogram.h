#pragma once
// Counts and weights over the chroma plane, row after row.

#include "camera/drivers/Algorithm/3A/white_balance/colour/numbers.h"

#include <span>

namespace awb {

inline constexpr u32 side = 32, bins = side * side;

using Histogram = std::array<u32, bins>;
using Mask = std::array<u8, bins>; ///< 0: grey never looks like this

/// A bin counts at its centre.
struct Centroid {
    u64 weight = 0;
    u64 twiceX = 0, twiceY = 0;

    constexpr void add(u32 row, u32 column, u64 count) {
        weight += count;
        twiceX += count * (2 * column + 1);
        twiceY += count * (2 * row + 1);
    }
    constexpr explicit operator bool() const { return weight != 0; }
    /// Only with some weight.
    constexpr Point point() const {
        return {float(twiceX >> 1) / float(weight), float(twiceY >> 1) / float(weight)};
    }
    constexpr Point point_or(Point other) const { return weight != 0 ? point() : other; }
};

/// `weigh(count, bin)` is asked for the bins that aren't empty.
template <typename Weigh>
Centroid centroid_of(const Histogram& histogram, Weigh weigh) {
    Centroid centroid;
    for (u32 bin = 0; bin < bins; ++bin)
        if (histogram[bin] != 0)
            centroid.add(bin / side, bin % side, weigh(u64{histogram[bin]}, bin));
    return centroid;
}

inline Centroid weighted_centroid(const Histogram& histogram, const Mask& mask) {
    return centroid_of(histogram, [&](u64 count, u32 bin) { return count * mask[bin]; });
}

/// `share` of the second mask has 12 fraction bits. What the first lets through stays let through.
void blend_masks(Mask& result, const Mask& first, const Mask& second, s32 share);

/// The middle of the hardware's 64 by 64 bins.
void take_centre(Histogram& histogram, std::span<const u32> hardware);

/// Spreads a weight over the up to four bins that a square of one bin around the point touches.
void splat(Histogram& histogram, Point point, float weight);

// --- a histogram that remembers: each moves `kept` towards `fresh` ---

/// The memory's length in tenths of a frame. It is longer at high rates and in the noise of high
/// gains; both have 8 fraction bits.
u32 memory_length(u16 frameRate, u32 analogGain);

/// In integers: the new frame weighs 10 / length.
void follow_by_length(Histogram& kept, const Histogram& fresh, u32 length);
/// In floating point: the past weighs `memory`.
void follow_by_share(Histogram& kept, const Histogram& fresh, float memory);
/// Under a lamp that is known to stay: bins rise at once and fall slowly, unless the centroid has
/// moved far. `appliedX` stands in for that of an empty memory.
void follow_peaks(Histogram& kept, const Histogram& fresh, const Mask& mask, float appliedX);

} // namespace awb
