/*
 * Reads landmarks and occlusion out of heat maps and corrects a face's box by landmarks. Channels
 * lie side by side, so pixel x of a channel is at x * 8 + channel in its row. Landmarks are
 * located as shares of the map, the scale that FwDetectorMap::Sample takes, and the occlusion
 * functions average samples at and between such places. The filter writes into the heat map
 * itself, by a mask such as fwDetectorSumLandmarks makes, so whatever reads that channel later
 * sees the zeros.
 */
#include "camera/filters/DCN/modules/fd/landmarks.h"

#include <algorithm>
#include <cmath>

// Finds the highest pixel, the first in row order if several are equal, then averages the pixel
// centres within 2 of it, weighted by value, for a place finer than a pixel. If only x = 0 and 1
// hold something, 3 and 1, the result is (3 / 32 + 3 / 32) / 4, about 0.047.
FwDetectorLandmark fwDetectorLocateLandmark(const FwDetectorBuffer& heatMap,
                                            std::uint32_t channel) {
    constexpr std::uint32_t reach = 2, last = kFwDetectorLoSize - 1;
    const auto value = [&](std::uint32_t x, std::uint32_t y) {
        return heatMap.At<float>(x * kFwDetectorLoChannels + channel, y);
    };
    float most = -INFINITY;
    std::uint32_t peakX = 0, peakY = 0;
    for (std::uint32_t y = 0; y <= last; ++y)
        for (std::uint32_t x = 0; x <= last; ++x)
            if (value(x, y) > most) most = value(x, y), peakX = x, peakY = y;

    // Pixels are unsigned, so for a peak at 0 or 1 the plain difference would wrap round to a huge
    // number.
    const auto begin = [](std::uint32_t peak) { return peak > reach ? peak - reach : 0; };
    const auto centre = [](std::uint32_t pixel) {
        return static_cast<float>(2 * pixel + 1) / (2 * kFwDetectorLoSize);
    };
    float sum = 0, sumX = 0, sumY = 0;
    for (std::uint32_t y = begin(peakY); y <= std::min(peakY + reach, last); ++y)
        for (std::uint32_t x = begin(peakX); x <= std::min(peakX + reach, last); ++x) {
            sum += value(x, y);
            sumX += value(x, y) * centre(x);
            sumY += value(x, y) * centre(y);
        }
    // This also keeps the division below away from a sum of zero.
    if (sum < 1e-7f) return {0, 0, 0};
    return {sumX / sum, sumY / sum, 1};
}

// Negative values count as 0, so that one channel can't cancel another, and fmax treats
// not-a-number alike. The mask's size rules the loops, so the heat map must have at least as many
// pixels.
void fwDetectorSumLandmarks(const FwDetectorBuffer& heatMap, std::uint32_t excludedChannel,
                            const FwDetectorBuffer& mask) {
    for (std::uint32_t y = 0; y < mask.height; ++y)
        for (std::uint32_t x = 0; x < mask.width; ++x) {
            float& sum = mask.At<float>(x, y) = 0;
            for (std::uint32_t channel = 0; channel < kFwDetectorLoChannels; ++channel)
                if (channel != excludedChannel)
                    sum += std::fmax(heatMap.At<float>(x * kFwDetectorLoChannels + channel, y), 0);
        }
}

void fwDetectorFilterOuterOcclusion(const FwDetectorBuffer& mask, const FwDetectorBuffer& heatMap,
                                    std::uint32_t channel, float threshold) {
    for (std::uint32_t y = 0; y < mask.height; ++y)
        for (std::uint32_t x = 0; x < mask.width; ++x)
            if (mask.At<float>(x, y) < threshold)
                heatMap.At<float>(x * kFwDetectorLoChannels + channel, y) = 0;
}

// Six samples of equal weight: four from p to q, ends included, and two shifted sideways by half
// the segment's length. The order of p and q picks the side: from (0.2, 0.4) to (0.5, 0.4) the two
// lie at y = 0.55, and with the ends swapped at 0.25.
float fwDetectorSegmentOcclusion(const FwDetectorMap& map, const FwDetectorLandmark& p,
                                 const FwDetectorLandmark& q) {
    const float dx = q.x - p.x, dy = q.y - p.y;
    float sum = 0;
    for (int k = 0; k < 4; ++k) {
        const float share = static_cast<float>(k) / 3;
        sum += map.Sample(p.x + share * dx, p.y + share * dy);
    }
    for (const float share : {0.33f, 0.66f})
        sum += map.Sample(p.x + share * dx - 0.5f * dy, p.y + share * dy + 0.5f * dx);
    return sum / 6;
}

namespace {

float mouth_occlusion(const FwDetectorMap& map, const FwDetectorLandmark& p,
                      const FwDetectorLandmark& q) {
    float sum = 0;
    for (int k = 0; k < 4; ++k) {
        const float share = static_cast<float>(k) / 3;
        sum += map.Sample(p.x + share * (q.x - p.x), p.y + share * (q.y - p.y));
    }
    return sum / 4;
}

// The point and its neighbours one pixel to the left, to the right and above, but not below.
float nose_occlusion(const FwDetectorMap& map, const FwDetectorLandmark& p) {
    const float pixel = 1 / static_cast<float>(map.size);
    return (map.Sample(p.x - pixel, p.y) + map.Sample(p.x, p.y) + map.Sample(p.x + pixel, p.y) +
            map.Sample(p.x, p.y - pixel)) /
           4;
}

} // namespace

// Bit i belongs to values[i], and flags is overwritten, not added to. With a threshold of 0.76 the
// values 0.1, 0.8, 0.2 and 0.9 give bits 1 and 3, so flags is 10. A value equal to the threshold
// sets no bit.
bool occlusionFlag(const FwDetectorMap& map,
                   const FwDetectorLandmark (&landmarks)[kFwDetectorLandmarks], float threshold,
                   std::uint32_t& flags, float (&values)[4]) {
    values[0] = fwDetectorSegmentOcclusion(map, landmarks[2], landmarks[0]);
    values[1] = fwDetectorSegmentOcclusion(map, landmarks[1], landmarks[3]);
    values[2] = nose_occlusion(map, landmarks[4]);
    values[3] = mouth_occlusion(map, landmarks[5], landmarks[6]);
    flags = 0;
    for (int i = 0; i < 4; ++i)
        flags |= std::uint32_t{values[i] > threshold} << i;
    return flags != 0;
}

bool fwDetectorFaceBBoxRegress(const FwDetectorLandmark (&points)[kFwDetectorLandmarks],
                               float score, float threshold, float& x, float& y, float& width,
                               float& height) {
    // A box's edges from the landmarks' mean: by their spread, then by the place of each.
    static constexpr float edges[4][1 + 2 * kFwDetectorLandmarks] = {
        {-0.58479977f, -0.05886741f, -0.075221539f, -0.0129902f, -0.19269113f, 0.21084143f,
         0.12542754f, 0.0046876599f, 0.20200357f, -0.057675909f, -0.047254879f, -0.02198172f,
         -0.050036229f, -0.064013854f, 0.03777267f},
        {-0.54838437f, 0.026875321f, -0.097944468f, -0.041756909f, -0.12532519f, 0.03722509f,
         0.31950045f, -0.02089528f, -0.0093180398f, 0.01224819f, -0.090336241f, -0.00316592f,
         -0.080421694f, -0.01053049f, 0.083845191f},
        {0.6896137f, -0.10582192f, 0.026717231f, 0.085921913f, 0.26173276f, 0.15875675f,
         -0.10635044f, 0.034820531f, -0.11874187f, -0.060415968f, 0.076324582f, -0.070458859f,
         0.083681837f, -0.042802438f, -0.2233641f},
        {0.7260291f, -0.02007919f, 0.0039943f, 0.057155199f, 0.3290987f, -0.01485959f, 0.087722473f,
         0.0092375902f, -0.33006349f, 0.0095081301f, 0.033243231f, -0.051643051f, 0.05329638f,
         0.01068092f, -0.17729157f},
    };
    constexpr float tiny = 1e-7f;
    // 1 - threshold is a divisor below. Written this way, the test also turns away not-a-number.
    if (!(threshold > 0 && threshold < 1)) return false;

    float meanX = 0, meanY = 0;
    for (const FwDetectorLandmark& it : points)
        meanX += it.x / kFwDetectorLandmarks, meanY += it.y / kFwDetectorLandmarks;
    float features[1 + 2 * kFwDetectorLandmarks] = {};
    float squares = 0, top = INFINITY, bottom = -INFINITY;
    for (std::size_t i = 0; i < kFwDetectorLandmarks; ++i) {
        // Offsets from the mean make the result follow the landmarks wherever they are, and the
        // box must be in the same units as they are.
        const float dx = features[1 + 2 * i] = points[i].x - meanX;
        const float dy = features[2 + 2 * i] = points[i].y - meanY;
        squares += dx * dx + dy * dy;
        top = std::min(top, points[i].y), bottom = std::max(bottom, points[i].y);
    }
    features[0] = std::sqrt(squares);
    // Landmarks all in one place tell nothing of the face's size.
    if (features[0] < tiny) return false;

    float inside = 0; // 0: they reach the box's edge, or beyond
    if (height >= tiny) {
        // Room above the landmarks is measured against a quarter of the height, room below against
        // 0.15 of it, and the scarcer counts. For a box from 0 to 100 with landmarks from 12.5 to
        // 92.5 both are 0.5, and inside becomes 1 - 0.25 = 0.75.
        const float margin =
            std::min((top - y) / (0.25f * height), (y + height - bottom) / (0.15f * height));
        const float missing = margin < 0 ? 1 : 1 - std::min(margin, 1.0f);
        inside = 1 - missing * missing;
    }
    // The weaker of score and position decides. A score of 0.8 over a threshold of 0.5 gives 0.6,
    // which with 0.75 inside keeps 0.6 of the box. A box with next to no height has inside at 0
    // and is replaced outright.
    const float kept =
        std::min(std::clamp((score - threshold) / (1 - threshold), 0.0f, 1.0f), inside);
    if (kept >= 1) return false;

    const auto edge = [&](int which, float mean) {
        for (std::size_t i = 0; i < std::size(features); ++i)
            mean += edges[which][i] * features[i];
        return mean;
    };
    const float left = edge(0, meanX), upper = edge(1, meanY);
    // Position and size are mixed in the same shares, so the right and lower edges are too. The
    // sizes come from the edges found, not from x and y, which may already be mixed.
    const auto mix = [kept](float found, float& own) { own = (1 - kept) * found + kept * own; };
    mix(edge(2, meanX) - left, width), mix(edge(3, meanY) - upper, height);
    mix(left, x), mix(upper, y);
    return true;
}
