#include "chip/devices/statistics/raw_input.h"

namespace chip::statistics {

SensorInput::SensorInput(const Scene& scene, const SensorFrame& frame, const Cutout& cutout)
    : scene_(scene), frame_(frame), cutout_(cutout) {
    const auto extent = [](std::uint32_t first, std::uint32_t size, std::uint32_t end,
                           std::uint32_t step) {
        return static_cast<std::int32_t>(std::min(size, end - std::min(first, end)) / step);
    };
    width = extent(cutout.x, cutout.width, frame.width, cutout.step_x);
    height = extent(cutout.y, cutout.height, frame.height, cutout.step_y);
}

void SensorInput::set_footprint(float pixels) {
    shot_.emplace(scene_, frame_,
                  pixels * static_cast<float>(std::max(cutout_.step_x, cutout_.step_y)));
}

Quad SensorInput::at(float x, float y) {
    const auto codes =
        shot_->quad(static_cast<float>(cutout_.x) + x * static_cast<float>(cutout_.step_x),
                    static_cast<float>(cutout_.y) + y * static_cast<float>(cutout_.step_y));
    const auto first = static_cast<std::size_t>(bayer_at(cutout_.x, cutout_.y));
    Quad quad;
    for (std::size_t place = 0; place < quad.size(); ++place)
        quad[place] = codes[first ^ place] << (16 - frame_.bits);
    return quad;
}

MemoryInput::MemoryInput(const isp::PixelReader& reader, const Cutout& cutout)
    : reader_(reader), cutout_(cutout) {
    width = static_cast<std::int32_t>(cutout.width / cutout.step_x);
    height = static_cast<std::int32_t>(cutout.height / cutout.step_y);
}

Quad MemoryInput::at(float x, float y) {
    // Each place takes the pixel of its colour that is the point's own, or follows it.
    const auto nearest = [](float place, std::int32_t odd, std::int32_t size) {
        const std::int32_t pixel = std::clamp(static_cast<std::int32_t>(place - 0.5f), 0, size - 2);
        return pixel + ((pixel ^ odd) & 1);
    };
    x *= static_cast<float>(cutout_.step_x);
    y *= static_cast<float>(cutout_.step_y);
    Quad quad;
    for (std::int32_t place = 0; place < 4; ++place)
        quad[place] = reader_.get(cutout_.x + nearest(x, place & 1, cutout_.width),
                                  cutout_.y + nearest(y, place >> 1, cutout_.height));
    return quad;
}

} // namespace chip::statistics
