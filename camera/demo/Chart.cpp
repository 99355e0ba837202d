/*
 * Finds the patches of the colour chart in a preview picture and works out the colour they should
 * have there. Positions start in the chart's coordinates, go through `shot_` to the sensor's
 * frame, and are then scaled to picture pixels. `shown` and `expected` use the same pixel, so
 * their results compare directly.
 */
#include "camera/demo/Chart.h"

#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_pipeline.h"

#include <cmath>

namespace camera::demo {

std::uint32_t frame_number(const chip::PreviewStream::Picture& picture) {
    const HostBlock metadata(picture.metadata.data(), picture.metadata.size());
    return metadata ? metadata.header()->frameCount : ~0u;
}

// `picture_` is a reference, so the picture must outlive the chart. The one factor for both axes
// assumes that the picture keeps the frame's proportions.
Chart::Chart(const chip::Scene& scene, const chip::SensorFrame& frame, const Picture& picture)
    : shot_(scene, frame), picture_(picture), scale_(float(picture.width) / float(frame.width)) {}

chip::Shot::Point Chart::place_of(float x, float y) const {
    const auto at = shot_.locate(x, y);
    return {at.x * scale_, at.y * scale_};
}

Chart::Pixel Chart::middle_of(unsigned patch) const {
    const chip::Area area = chip::subjects::chart_patch(patch);
    const auto [x, y] = place_of((area.left + area.right) / 2, (area.top + area.bottom) / 2);
    return {static_cast<std::uint32_t>(x), static_cast<std::uint32_t>(y)};
}

chip::Rgb8 Chart::shown(unsigned patch) const {
    const auto [x, y] = middle_of(patch);
    return picture_.rgb(x, y);
}

chip::Rgb8 Chart::expected(unsigned patch) {
    const HostBlock metadata(picture_.metadata.data(), picture_.metadata.size());
    const auto* const raw = metadata.section<sCIspMetaDataSharedRawProc>();
    const auto* const colour = metadata.section<sCIspMetaDataSharedRGBProc>();
    if (raw == nullptr || colour == nullptr) return {};

    const auto [x, y] = middle_of(patch);
    const auto light =
        std::bit_cast<std::array<float, 3>>(shot_.level(float(x) / scale_, float(y) / scale_));
    chip::Rgb8 result;
    for (std::size_t out = 0; out < 3; ++out) {
        float linear = 0;
        // Each channel is limited to 1 after its gain and before the matrix; 4096 stands for 1.0
        // in both.
        for (std::size_t in = 0; in < 3; ++in)
            linear += raw->ccm[3 * out + in] / 4096.0f *
                      std::min(light[in] * raw->wbGains[in] / 4096, 1.0f);
        // The limit of 255.99 keeps `point[1]` at entry 256 or below. A linear 0.501 gives
        // 128.256, about a quarter of the way from entry 128 to 129.
        const float place = std::clamp(256 * linear, 0.0f, 255.99f);
        const auto* const point = &colour->toneCurve[static_cast<std::size_t>(place)];
        const float level = std::lerp(float(point[0]), float(point[1]), place - std::floor(place));
        result[out] = static_cast<std::uint8_t>(std::lround(level / 257));
    }
    return result;
}

float Chart::edge_error() const {
    const chip::Area area = chip::subjects::chart_patch(white);
    const auto first = place_of(area.left, area.top), last = place_of(area.right, area.bottom);
    const auto [x, y] = middle_of(white);
    const int half = picture_.ycc(x, y)[0] / 2;
    // From the patch's middle to the black board around it.
    const auto reach = [&](int dx, int dy) {
        int steps = 0;
        // The coordinates are unsigned: a step left or up from 0 wraps to a huge number, which
        // fails the bounds check and ends the walk.
        for (std::uint32_t u = x, v = y;
             u < picture_.width && v < picture_.height && picture_.ycc(u, v)[0] > half;
             u += dx, v += dy)
            ++steps;
        return float(steps);
    };
    // The walk counts its starting pixel. With x = 100 and columns 95 to 105 bright, both walks
    // give 6: left is 95, and right is 106, just past the last.
    const float left = float(x) + 1 - reach(-1, 0), right = float(x) + reach(1, 0);
    const float top = float(y) + 1 - reach(0, -1), bottom = float(y) + reach(0, 1);
    return std::max({std::abs(left - first.x), std::abs(right - last.x), std::abs(top - first.y),
                     std::abs(bottom - last.y)});
}

} // namespace camera::demo
