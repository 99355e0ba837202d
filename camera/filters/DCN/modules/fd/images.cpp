/*
 * Works on small float pictures and on boxes in them. The two 3 x 3 filters share one routine and
 * differ only in their comparison, the circle's area is put together from four quadrants, and a
 * map is sampled between its pixels' centres. The box functions are plain arithmetic. Nothing is
 * kept between calls, so their order is free.
 */
#include "camera/filters/DCN/modules/fd/images.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

/// `better` says whether its second argument takes the first one's place.
template <class Better>
void extreme_of_3x3(const FwDetectorBuffer& src, const FwDetectorBuffer& dst, Better better) {
    // dst must not share memory with src, since row y, once written, would be read again as the
    // row above y + 1. Three rows and columns are the least with a pixel that has neighbours on
    // all sides.
    PELLUM_CHECK_TEXT(ASSERT, "Image too small!", src.width > 2 && src.height > 2);
    PELLUM_CHECK_TEXT(ASSERT, "Float buffer only!",
                      src.pixelFormat == kFwDetectorBufferPixelFormatTypeFloat &&
                          dst.pixelFormat == kFwDetectorBufferPixelFormatTypeFloat);
    PELLUM_CHECK_TEXT(ASSERT, "Buffer sizes mismatch!",
                      src.width == dst.width && src.height == dst.height);
    const auto extreme = [&](float a, float b, float c) {
        const float first = better(a, b) ? b : a;
        return better(first, c) ? c : first;
    };
    const std::uint32_t last = src.width - 1;
    for (std::uint32_t y = 1; y < src.height - 1; ++y) {
        const float *const above = src.Row<const float>(y - 1),
                           *const here = src.Row<const float>(y),
                           *const below = src.Row<const float>(y + 1);
        // A column's extreme serves up to three neighbouring pixels, so a step to the right works
        // out one new column, not nine pixels.
        const auto column = [&](std::uint32_t x) { return extreme(above[x], here[x], below[x]); };
        float* const to = dst.Row<float>(y);
        float left = column(0), middle = column(1);
        for (std::uint32_t x = 1; x < last; ++x) {
            const float right = column(x + 1);
            to[x] = extreme(left, middle, right);
            left = middle, middle = right;
        }
        // The edges wait until the row is done, and the outer rows are copied after that with
        // their edges, which fills the corners too.
        to[0] = to[1], to[last] = to[last - 1];
    }
    const std::size_t row = src.width * sizeof(float);
    std::memcpy(dst.Row<float>(0), dst.Row<float>(1), row);
    std::memcpy(dst.Row<float>(src.height - 1), dst.Row<float>(src.height - 2), row);
}

/// The part of the unit circle between its centre and (a, b).
float quadrant_area(float a, float b) {
    constexpr float quarter = 1.5707964f;
    if (a * a + b * b < 1) return a * b;
    // Minus twice what a line at edge cuts off the quadrant, or 0 if it misses the circle. With
    // (a, b) outside the circle the two pieces can't overlap, so both may be taken off: (1, 1)
    // leaves 0.785, the whole quadrant.
    const auto segment = [](float edge) {
        const float square = edge * edge;
        return edge < 1 ? std::sqrt(square - square * square) - std::acos(edge) : 0;
    };
    return (segment(a) + segment(b) + quarter) / 2;
}

} // namespace

void fwDetectorDilateBox3x3(const FwDetectorBuffer& src, const FwDetectorBuffer& dst) {
    extreme_of_3x3(src, dst, [](float a, float b) { return a < b; });
}

void fwDetectorErodeBox3x3(const FwDetectorBuffer& src, const FwDetectorBuffer& dst) {
    extreme_of_3x3(src, dst, [](float a, float b) { return !(a < b); });
}

float fwDetectorRectCircleIntersectArea(float x, float y, float w, float h, float cx, float cy,
                                        float r) {
    // In units of the radius the circle is a unit circle, and r * r undoes this at the end. r must
    // not be 0.
    const float left = (x - cx) / r, right = (x + w - cx) / r;
    const float top = (y - cy) / r, bottom = (y + h - cy) / r;
    // Quadrants add up when the centre is between the edges, else they are subtracted.
    const float across = left * right < 0 ? 1 : -1, down = top * bottom < 0 ? 1 : -1;
    const auto corner = [](float a, float b) { return quadrant_area(std::abs(a), std::abs(b)); };
    // With radius 1 and edges at 0.1 and 0.5 across, 0 and 0.5 down, this is 0.25 - 0.05 = 0.2. It
    // can be negative for a rectangle left of or above the centre, hence the abs.
    const float area = across * down * corner(left, top) + down * corner(right, top) +
                       across * corner(left, bottom) + corner(right, bottom);
    return std::abs(area) * r * r;
}

float FwDetectorMap::Sample(float u, float v) const {
    struct Place {
        std::uint32_t cell;
        float fraction;
    };
    const auto place = [this](float at) -> Place {
        const float last = static_cast<float>(size - 1);
        // Pixel i has its centre at (i + 0.5) / size: with a size of 4, 0.5 becomes 1.5, halfway
        // between pixels 1 and 2.
        const float pixel = static_cast<float>(size) * at - 0.5f;
        if (!(pixel > 0)) return {0, 0}; // nor is not-a-number
        // The last cell with a full fraction gives the border pixel and keeps x + 1 and y + 1
        // inside the map.
        if (pixel >= last) return {size - 2, 1};
        const auto cell = static_cast<std::uint32_t>(pixel);
        return {cell, pixel - static_cast<float>(cell)};
    };
    const auto [x, right] = place(u);
    const auto [y, below] = place(v);
    return (1 - right) * (1 - below) * At(x, y) + right * (1 - below) * At(x + 1, y) +
           (1 - right) * below * At(x, y + 1) + right * below * At(x + 1, y + 1);
}

// Compares centres only. Two boxes of 60 x 60 match up to 80 apart across and 60 down, so they
// need not overlap.
bool fwDetectorSameFace(const sCIspFwDetectorBoundingBox& a, const sCIspFwDetectorBoundingBox& b) {
    const float dx = (a.x + a.width / 2) - (b.x + b.width / 2);
    const float dy = (a.y + a.height / 2) - (b.y + b.height / 2);
    return std::abs(dx) <= (a.width + b.width) / 1.5f &&
           std::abs(dy) <= (a.height + b.height) * 0.5f;
}

bool fwDetectorIsVisible(const sCIspFwDetectorBoundingBox& box, std::uint32_t width,
                         std::uint32_t height) {
    return box.width > 0 && box.height > 0 && box.x < static_cast<float>(width) - 1 &&
           box.y < static_cast<float>(height) - 1 && box.x + box.width - 1 >= 0 &&
           box.y + box.height - 1 >= 0;
}

// Keeps the face's centre: 100 x 120 at (50, 40) gives a side of 159.6 at (20.2, 20.2).
FwDetectorFaceSquare::FwDetectorFaceSquare(const sCIspFwDetectorBoundingBox& face)
    : side(1.33f * std::max(face.width, face.height)) {
    x = face.x + face.width / 2 - side / 2;
    y = face.y + face.height / 2 - side / 2;
}
