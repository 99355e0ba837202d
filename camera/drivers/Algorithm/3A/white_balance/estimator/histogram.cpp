/*
 * Fills, blends and ages the counts and masks of the chroma plane. New counts come from the middle
 * of the hardware histogram or from single points spread over bins; the follow functions then move
 * a kept histogram towards the fresh one, each with its own kind of memory. Nothing is stored
 * here: the kept histogram belongs to the caller and is changed in place.
 */
#include "camera/drivers/Algorithm/3A/white_balance/estimator/histogram.h"

#include "camera/drivers/Algorithm/3A/white_balance/colour/curve.h"
#include "camera/records/statistics/statistics.h"

namespace awb {

void blend_masks(Mask& result, const Mask& first, const Mask& second, s32 share) {
    for (u32 bin = 0; bin < bins; ++bin) {
        const s32 weight = (first[bin] * (4096 - share) + second[bin] * share + 2048) >> 12;
        // Rounding mustn't close a bin of the first mask: a 1 blended with 0 at a share of 3000
        // would round to 0, and stays 1.
        result[bin] = weight == 0 && first[bin] != 0 ? 1 : u8(weight);
    }
}

void take_centre(Histogram& histogram, std::span<const u32> hardware) {
    constexpr std::size_t border = (FE_COLOR_HISTOGRAM_SIDE - side) / 2;
    for (std::size_t row = 0; row < side; ++row)
        std::copy_n(&hardware[(border + row) * FE_COLOR_HISTOGRAM_SIDE + border], side,
                    &histogram[row * side]);
}

void splat(Histogram& histogram, Point point, float weight) {
    // Written as a negation so that NaN is turned away as well.
    if (!(point.x >= 0 && point.x <= side - 1 && point.y >= 0 && point.y <= side - 1)) return;
    const u32 column = u32(point.x + 0.5f), row = u32(point.y + 0.5f);
    // For x = 10.2 the square reaches from 9.7 to 10.7, so column 9 gets 0.3 and column 10 gets
    // 0.7.
    const float left = float(column) - std::max(point.x - 0.5f, 0.f),
                right = point.x + 0.5f - float(column);
    const float top = float(row) - std::max(point.y - 0.5f, 0.f),
                bottom = point.y + 0.5f - float(row);
    const auto add = [&](u32 bin, float height, float width) {
        // Also guards the index: in row or column 0 the outer part has no extent, so the bin
        // before it is never touched.
        if (height * width > 0)
            histogram[bin] =
                capped<u32>(u64{histogram[bin]} + rounded<u32>(weight * height * width));
    };
    const u32 bin = row * side + column;
    add(bin - side - 1, top, left);
    add(bin - side, top, right);
    add(bin - 1, bottom, left);
    add(bin, bottom, right);
}

u32 memory_length(u16 frameRate, u32 analogGain) {
    // 30 frames a second is 7680 here and gives 1; 120 give 2. The length is never below 20, so
    // `length - 10` in follow_by_length can't wrap.
    const float slowness = std::max(1.f, std::sqrt(frameRate / 30.f / 256));
    return u32((analogGain >> 10 < 2 ? 2 : 4) * slowness * 10);
}

void follow_by_length(Histogram& kept, const Histogram& fresh, u32 length) {
    for (u32 bin = 0; bin < bins; ++bin)
        kept[bin] =
            u32((length / 2 + u64{fresh[bin]} * 10 + u64{kept[bin]} * (length - 10)) / length);
}

void follow_by_share(Histogram& kept, const Histogram& fresh, float memory) {
    for (u32 bin = 0; bin < bins; ++bin)
        if (kept[bin] != 0 || fresh[bin] != 0)
            kept[bin] = rounded<u32>(mix(float(fresh[bin]), float(kept[bin]), memory));
}

void follow_peaks(Histogram& kept, const Histogram& fresh, const Mask& mask, float appliedX) {
    // By the bins that the centroid has moved; of 256.
    static constexpr Curve memoryToTheRight = {{1, 256}, {4, 224}, {10, 192}};
    static constexpr Curve riseToTheLeft = {{0, 256}, {2, 224}, {4, 192}};

    const Point before = weighted_centroid(kept, mask).point_or({appliedX, 0});
    const float shift = weighted_centroid(fresh, mask).point_or(before).x - before.x;
    const u64 memory = shift >= 0 ? saturate<u32>(memoryToTheRight(std::trunc(shift))) : 252;
    const u64 rise = shift >= 0 ? 256 : saturate<u32>(riseToTheLeft(std::trunc(-shift)));
    for (u32 bin = 0; bin < bins; ++bin) {
        const u64 peak = std::max<u64>((rise * fresh[bin] + 128) >> 8, kept[bin]);
        // With a memory of 224, a kept 200 and a fresh 40 become 180. At 256 the peak stays as it
        // is.
        kept[bin] = u32((peak * memory + fresh[bin] * (256 - memory) + 128) >> 8);
    }
}

} // namespace awb
