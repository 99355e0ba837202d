/*
 * Runs the wide camera's preview and measures the last picture it kept. After start(), look() and
 * take_still() hang a handler on the stream for the length of one call, and keep() copies the
 * chosen picture into the object. The measurements read that copy, so one of the two must have
 * succeeded first, and they describe the same picture until the next is kept.
 */
#include "camera/demo/tone/Viewer.h"

#include "chip/devices/scene/shot.h"

#include <cmath>

namespace camera::demo {

namespace {

// Inverts the BT.709 curve: a straight part below 0.081, a power above it. Level 255 gives 1,
// while level 128 is a signal of 0.502 and gives about 0.26, so levels can't be compared as light
// without this.
float linear(float level) {
    const float signal = level / 255;
    return signal < 0.081f ? signal / 4.5f : std::pow((signal + 0.099f) / 1.099f, 1 / 0.45f);
}

} // namespace

// The stream is declared before system_ and so is built first; that is why it takes the camera
// from the parameter and not from the member.
Viewer::Viewer(chip::CameraSystem& system, bool saves)
    : stream(system.camera, wide), system_(system), saves_(saves) {}

bool Viewer::start(std::uint32_t configuration) {
    return stream.configure(configuration, width, height) &&
           stream.set_output(stream.still, width, height) && stream.start();
}

bool Viewer::take_still() {
    // Preview pictures may pass while the still is awaited, so the handler picks by output.
    stream.on_picture = [this](const chip::PreviewStream::Picture& picture) {
        if (picture.output == stream.still) keep(picture);
    };
    const bool taken = stream.take_still();
    stream.on_picture = nullptr;
    return taken;
}

bool Viewer::property(std::uint32_t id, std::uint32_t value) {
    return bool{
        system_.camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {.property = id, .value = value})};
}

bool Viewer::look(unsigned pictures, const char* path) {
    if (!saves_) path = nullptr;
    const auto set_detail = [this](chip::Detail detail) {
        system_.board.front_end().set_detail(detail);
        system_.board.isp().set_detail(detail);
    };
    // With the count at 10, look(4) makes this 14: fine detail goes on when the count is 12, and
    // the picture at 14 is kept.
    const unsigned last = stream.pictures() + pictures;
    stream.on_picture = [&](const chip::PreviewStream::Picture& picture) {
        if (picture.output != stream.preview) return;
        // The frame that is on its way is still coarse.
        if (path != nullptr && stream.pictures() + 2 == last) set_detail(chip::Detail::fine);
        if (stream.pictures() != last) return;
        // Back to coarse as soon as the wanted picture is there, since fine detail is slow.
        set_detail(chip::Detail::coarse);
        keep(picture);
    };
    const bool seen = stream.wait_for_pictures(pictures);
    // The handler refers to locals of this call, so it must be gone before the return.
    stream.on_picture = nullptr;
    return seen && (path == nullptr || kept_.save(path));
}

void Viewer::keep(const chip::PreviewStream::Picture& picture) {
    kept_ = picture;
    luma_.assign(picture.luma.begin(), picture.luma.end());
    chroma_.assign(picture.chroma.begin(), picture.chroma.end());
    metadata_.assign(picture.metadata.begin(), picture.metadata.end());
    // The copied record still has the stream's spans; they are turned to the copies here, after
    // the vectors have their final storage.
    kept_.luma = luma_;
    kept_.chroma = chroma_;
    kept_.metadata = metadata_;
}

chip::Rgb Viewer::level(float x, float y) const {
    // The mean of 81 samples, which reach 0.012 of the picture to each side. A place nearer to an
    // edge than that would read outside the picture; corners() stays at 0.015.
    constexpr int reach = 4, points = (2 * reach + 1) * (2 * reach + 1);
    constexpr float step = 0.003f;
    chip::Rgb sum = {};
    for (int row = -reach; row <= reach; ++row)
        for (int column = -reach; column <= reach; ++column) {
            const auto [r, g, b] =
                kept_.rgb(std::uint32_t((x + step * float(column)) * float(kept_.width)),
                          std::uint32_t((y + step * float(row)) * float(kept_.height)));
            sum = sum + chip::Rgb{float(r), float(g), float(b)};
        }
    return sum * (1.0f / points);
}

float Viewer::level(const chip::Area& area) const {
    const chip::SensorFrame& frame = system_.cameras[wide].frame();
    // The place is found on the sensor and turned into a fraction of its frame, which fits the
    // picture only while that shows the whole sensor.
    const auto at = chip::Shot(system_.board.scene(), frame)
                        .locate((area.left + area.right) / 2, (area.top + area.bottom) / 2);
    const chip::Rgb it = level(at.x / float(frame.width), at.y / float(frame.height));
    return 0.299f * it.r + 0.587f * it.g + 0.114f * it.b;
}

Viewer::Corners Viewer::corners() const {
    constexpr float near = 0.015f, far = 1 - near;
    const chip::Rgb centre = level(0.5f, 0.5f);
    Corners found = {};
    for (const auto& [x, y] : {std::pair{near, near}, {far, near}, {near, far}, {far, far}}) {
        const chip::Rgb corner = level(x, y);
        // Each corner adds a quarter of its ratio, so the sum is the mean. The centre divides and
        // must not be black.
        found.green += linear(corner.g) / linear(centre.g) / 4;
        for (const auto colour : {&chip::Rgb::r, &chip::Rgb::g, &chip::Rgb::b})
            found.uneven = std::max(found.uneven,
                                    std::abs(linear(corner.*colour) / linear(centre.*colour) - 1));
    }
    return found;
}

} // namespace camera::demo
