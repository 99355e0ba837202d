/*
 * Builds a small edge-finding network, paints a picture to feed it, and works out single result
 * pixels on the processor for comparison. edge_filter and edge_at share the kernel and the gain,
 * so a change to these reaches both. The clamping, the sum and the pooling are written out
 * separately in each and have to be kept in step.
 */
#include "neural/demo/edge_filter.h"

#include <algorithm>
#include <cmath>

namespace neural::demo {

namespace {
constexpr std::int8_t sobel[3][3] = {{-1, 0, 1}, {-2, 0, 2}, {-1, 0, 1}};
constexpr float gain = 0.25f;
} // namespace

chip::Network edge_filter() {
    using chip::layer::Operation;
    // Results are clamped at 0: a gradient and its negative add up to its magnitude.
    chip::NetworkLayer gradients{.operation = Operation::convolution,
                                 .width = 3,
                                 .height = 3,
                                 .bias = {0, 0, 0, 0},
                                 .scale = gain};
    // Gives four channels of nine weights: across, its negative, down, its negative. Swapping the
    // indices transposes the kernel, which turns across into down.
    for (const bool across : {true, false})
        for (const int sign : {1, -1})
            for (int n = 0; n < 9; ++n)
                gradients.weights.push_back(static_cast<std::int8_t>(
                    sign * (across ? sobel[n / 3][n % 3] : sobel[n % 3][n / 3])));
    const chip::NetworkLayer sum{
        .operation = Operation::convolution, .weights = {1, 1, 1, 1}, .bias = {0}};
    const chip::NetworkLayer pooling{
        .operation = Operation::max_pooling, .width = 2, .height = 2, .step_x = 2, .step_y = 2};
    return {{width, height, 1, chip::layer::Element::uint8}, {gradients, sum, pooling}};
}

void paint(std::span<std::byte> picture) {
    for (int y = 0; y < int{height}; ++y)
        for (int x = 0; x < int{width}; ++x) {
            // The larger of the two distances makes the rings square: the frame covers distances
            // 21 to 43.
            const int from_frame = std::max(std::abs(x - 184), std::abs(y - 64));
            const bool disc = (x - 68) * (x - 68) + (y - 72) * (y - 72) < 48 * 48;
            const bool frame = from_frame < 44 && from_frame > 20;
            const bool triangle = y < 178 && 2 * (y - 118) > std::abs(x - 128);
            // The first shape that matches wins. The slope behind them runs from 20 at the left to
            // 83 at the right.
            const int level = disc ? 235 : frame ? 200 : triangle ? 250 : 20 + x / 4;
            picture[static_cast<std::size_t>(y) * width + x] = static_cast<std::byte>(level);
        }
}

// The window must stay inside the picture, so x may be 0 to 126 and y 0 to 94.
int edge_at(std::span<const std::byte> picture, int x, int y) {
    const auto magnitude = [](int gradient) {
        // In the default rounding mode ties go to the even number: 10 gives 2.5 and then 2.
        return static_cast<int>(std::nearbyint(static_cast<float>(std::abs(gradient)) * gain));
    };
    int largest = 0;
    for (int corner = 0; corner < 4; ++corner) {
        int across = 0, down = 0;
        for (int n = 0; n < 9; ++n) {
            const std::size_t row = 2 * y + corner / 2 + n / 3, column = 2 * x + corner % 2 + n % 3;
            const int level = static_cast<int>(picture[row * width + column]);
            across += sobel[n / 3][n % 3] * level;
            down += sobel[n % 3][n / 3] * level;
        }
        largest = std::max(largest, std::min(magnitude(across) + magnitude(down), 255));
    }
    return largest;
}

} // namespace neural::demo
