/*
 * Turns a map of 23 x 23 scores into a movement in pixels of the search window. The scores are
 * first normalized and mixed with a window that favours the expected place; then the highest one
 * is found, and the map is enlarged around it to place the peak more finely. All steps work in
 * place on one Maps, so the normalization must come before the search for the peak, and the peak
 * must come from the same scores as the shift.
 */
#include "camera/filters/AICam/nodes/tracking_scores.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace tracking {

namespace {

/// Falls to both sides, and has a sum of 1.
constexpr std::array<float, map_size> window = [] {
    std::array<float, map_size> values{};
    // The values rise from 0 at the ends to 2 / 22 = 0.091 at index 11.
    for (std::uint32_t i = 0; i < map_size; ++i)
        values[i] = static_cast<float>((1 - std::cos(2 * std::numbers::pi * i / (map_size - 1))) /
                                       (map_size - 1));
    return values;
}();

constexpr float window_influence = 0.25f;
constexpr float least_threshold = 0.56f; ///< of the peak

template <std::size_t size>
BmBuffer view_of(float (&map)[size][size]) {
    return {reinterpret_cast<std::byte*>(map), size, size, size * sizeof(float),
            kBmBufferPixelFormatType_Float};
}

template <std::size_t size>
Peak find_peak(const float (&map)[size][size], BmRange rows, BmRange columns) {
    Peak peak;
    peak.row = rows.first;
    peak.column = columns.first;
    for (std::uint32_t row = rows.first; row < rows.end; ++row)
        for (std::uint32_t column = columns.first; column < columns.end; ++column)
            if (map[row][column] > peak.score) peak = {map[row][column], row, column};
    return peak;
}

// Takes a signed index, so that -1 becomes 0 and doesn't wrap round to a huge one.
std::uint32_t clamp(int at) {
    return static_cast<std::uint32_t>(std::clamp(at, 0, int{map_size - 1}));
}

} // namespace

void acTrkV1ScoreNormalizeApplyPenalty(Maps& maps, int dx, int dy) {
    float* const first = &maps.scores[0][0];
    float* const last = first + map_size * map_size;
    const float smallest = *std::min_element(first, last);
    float sum = 0;
    for (float* it = first; it != last; ++it)
        sum += * it -= smallest;
    // The scores get a share of 0.75 and the window 0.25. In a flat map all scores are 0 by now;
    // dividing by 1 then leaves the window alone to decide.
    const float scale = (1 - window_influence) / (sum > 1e-7f ? sum : 1);
    for (int row = 0; row < int{map_size}; ++row) {
        const float influence = window_influence * window[clamp(row - dy)];
        for (int column = 0; column < int{map_size}; ++column) {
            float& score = maps.scores[row][column];
            // With dx = -8, column 3 reads the window at 11, its highest value. Places beyond the
            // window's ends read an end value, which is about 0.
            score = scale * score + influence * window[clamp(column - dx)];
        }
    }
}

Peak FindPeak(const Maps& maps) { return find_peak(maps.scores, {0, map_size}, {0, map_size}); }

float acTrkV1ScoreKillThreshold(const Maps& maps, const Peak& peak) {
    float around[9], *next = around;
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx)
            *next++ = maps.scores[clamp(static_cast<int>(peak.row) + dy)]
                                 [clamp(static_cast<int>(peak.column) + dx)];
    std::sort(std::begin(around), std::end(around));
    // Leaves out the lowest of the nine and the four highest, the peak among them. At the map's
    // edge, clamped neighbours count more than once.
    const float mean = (around[1] + around[2] + around[3] + around[4]) / 4;
    return std::max(mean, least_threshold * peak.score);
}

Shift FindShift(Maps& maps, const Peak& peak) {
    constexpr float scale = static_cast<float>(upsampled_size) / map_size;
    const auto around = [](std::uint32_t at) {
        const float middle = static_cast<float>(at), size = upsampled_size;
        return BmRange{
            static_cast<std::uint32_t>(std::lround(std::max((middle - 2) * scale, 0.0f))),
            static_cast<std::uint32_t>(std::lround(std::min((middle + 2) * scale + 1, size)))};
    };
    // A peak at 11 gives 35 to 50 of the 89 places. Only these are computed, so the search below
    // must keep to the same ranges.
    const BmRange rows = around(peak.row), columns = around(peak.column);
    bmBufferPartialResizeCHW(view_of(maps.scores), 1, rows, columns, view_of(maps.upsampled));
    const Peak exact = find_peak(maps.upsampled, rows, columns);
    const auto from_middle = [](std::uint32_t at) {
        // Place 44 is the middle, and one place is 4 / 4 = 1 pixel: 12 gives -32.
        return (static_cast<float>(at) - (upsampled_size - 1) / 2) * map_stride / upsampling;
    };
    return {from_middle(exact.column), from_middle(exact.row)};
}

} // namespace tracking
