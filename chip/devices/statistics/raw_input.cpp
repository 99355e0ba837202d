/*
 * Gives the raw quad at a point of an engine's picture, either computed from the scene or read
 * from a frame in memory. Both inputs take points in pixels of the cutout and scale them by its
 * steps. set_footprint() comes before at(): it builds the shot that a sensor's points are taken
 * from, and decides in both inputs how a decimated pixel is put together.
 */
#include "chip/devices/statistics/raw_input.h"

namespace chip::statistics {

SensorInput::SensorInput(const Scene& scene, const SensorFrame& frame, const Cutout& cutout)
    : scene_(scene), frame_(frame), cutout_(cutout) {
    const auto extent = [](std::uint32_t first, std::uint32_t size, std::uint32_t end,
                           std::uint32_t step) {
        // Cuts the size at the frame's end before it divides by the step: 4000 pixels from 100 on,
        // in a frame of 4000 with a step of 2, leave 3900 / 2 = 1950. The inner min keeps a start
        // behind the end from wrapping around; it gives 0.
        return static_cast<std::int32_t>(std::min(size, end - std::min(first, end)) / step);
    };
    width = extent(cutout.x, cutout.width, frame.width, cutout.step_x);
    height = extent(cutout.y, cutout.height, frame.height, cutout.step_y);
}

void SensorInput::set_footprint(float pixels) {
    // The footprint counts in the sensor's pixels from here on, by the larger step. A footprint of
    // 1 with a step of 4 is 4, and so a decimated pixel.
    const float sent = pixels * static_cast<float>(std::max(cutout_.step_x, cutout_.step_y));
    shot_.emplace(scene_, frame_, sent);
    exact_ = is_decimated_pixel(sent);
}

SensorInput::Codes SensorInput::codes_at(float x, float y) {
    return shot_->quad(static_cast<float>(cutout_.x) + x * static_cast<float>(cutout_.step_x),
                       static_cast<float>(cutout_.y) + y * static_cast<float>(cutout_.step_y));
}

Quad SensorInput::at(float x, float y) {
    Codes codes = codes_at(x, y);
    if (exact_) {
        // Half a pixel from the middle of their quad.
        constexpr auto red = static_cast<std::size_t>(Bayer::red),
                       blue = static_cast<std::size_t>(Bayer::blue);
        // The offsets are in pixels of the cutout, so the step scales them too. The greens keep
        // the codes from the middle.
        codes[red] = codes_at(x - 0.5f, y - 0.5f)[red];
        codes[blue] = codes_at(x + 0.5f, y + 0.5f)[blue];
    }
    const auto first = static_cast<std::size_t>(bayer_at(cutout_.x, cutout_.y));
    Quad quad;
    // The corner's colour XOR the place gives the colour there: a corner of 1 makes the places
    // take 1, 0, 3, 2. The shift brings the codes to 16 bits, 10-bit ones by 6.
    for (std::size_t place = 0; place < quad.size(); ++place)
        quad[place] = codes[first ^ place] << (16 - frame_.bits);
    return quad;
}

MemoryInput::MemoryInput(const isp::PixelReader& reader, const Cutout& cutout)
    : reader_(reader), cutout_(cutout) {
    width = static_cast<std::int32_t>(cutout.width / cutout.step_x);
    height = static_cast<std::int32_t>(cutout.height / cutout.step_y);
}

void MemoryInput::set_footprint(float pixels) {
    const float sent = pixels * static_cast<float>(std::max(cutout_.step_x, cutout_.step_y));
    averages_ = is_decimated_pixel(sent);
}

Quad MemoryInput::at(float x, float y) {
    x *= static_cast<float>(cutout_.step_x);
    y *= static_cast<float>(cutout_.step_y);
    if (!averages_) return nearest(x, y);
    Quad sum = {};
    // One pixel to each side reaches the quads around the point: from x = 10 the two columns of
    // quads start at pixels 8 and 10.
    for (const float down : {-1, 1})
        for (const float right : {-1, 1})
            std::ranges::transform(sum, nearest(x + right, y + down), sum.begin(), std::plus());
    for (std::int32_t& value : sum)
        value /= 4;
    return sum;
}

Quad MemoryInput::nearest(float x, float y) const {
    // Each place takes the pixel of its colour that is the point's own, or follows it.
    const auto pixel_at = [](float place, std::int32_t odd, std::int32_t size) {
        // The limit of size - 2 leaves room for the step to the next pixel. At 10 the pixel is 9:
        // the odd place takes it, the even one takes 10.
        const std::int32_t pixel = std::clamp(static_cast<std::int32_t>(place - 0.5f), 0, size - 2);
        return pixel + ((pixel ^ odd) & 1);
    };
    Quad quad;
    for (std::int32_t place = 0; place < 4; ++place)
        quad[place] = reader_.get(cutout_.x + pixel_at(x, place & 1, cutout_.width),
                                  cutout_.y + pixel_at(y, place >> 1, cutout_.height));
    return quad;
}

} // namespace chip::statistics
