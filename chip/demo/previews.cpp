#include "chip/demo/previews.h"

#include "camera/records/host_metadata.h"
#include "chip/host/camera/shading.h"

namespace chip::demo {

namespace {

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t binned = 8; // the sensor's configuration

VideoPicture planes_of(const PreviewStream::Picture& preview) {
    VideoPicture picture(preview.width, preview.height);
    for (unsigned y = 0; y < picture.height; ++y)
        std::memcpy(picture.line(0, y).data(), &preview.luma[y * preview.stride], picture.width);
    for (const unsigned plane : {1, 2})
        for (unsigned y = 0; y < picture.height_of(plane); ++y)
            for (std::size_t at = y * preview.stride + plane - 1;
                 std::uint8_t & sample : picture.line(plane, y)) {
                sample = std::to_integer<std::uint8_t>(preview.chroma[at]);
                at += 2;
            }
    return picture;
}

} // namespace

Previews::Previews(CameraSystem& camera, Size size)
    : system_(camera), stream_(camera_, wide), size_(size) {
    stream_.on_picture = [this](const PreviewStream::Picture& picture) { take(picture); };
}

bool Previews::start() {
    constexpr unsigned buffers = 6;
    last_frame_.reset();
    reading_ = {};
    return check(
        camera_.start(1 << wide) && start_shading_and_tones(camera_, wide) &&
            stream_.configure(binned, size_.width, size_.height) &&
            camera_.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(wide, {.value = frame_rate << 8}) &&
            camera_.ask<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(wide, {.value = frame_rate << 8}) &&
            (!is_steady_ || switch_stabiliser()) && stream_.start(buffers),
        "the camera doesn't stream");
}

bool Previews::switch_stabiliser() {
    // The firmware knows no focal length for this lens: the host has it from the factory.
    constexpr unsigned unit = 65536, half_width = 4224 / 2;
    const auto pixels =
        static_cast<std::int32_t>(half_width / system_.board.scene().optics[wide].field * unit);
    sLensCalibrationWords lens = {};
    lens.lensCoefficients[1] = lens.lensCoefficients[3] = pixels;
    return camera_.ask<CISP_CMD_CH_SENSOR_LENS_CALIBRATION_DATA_SET>(wide, {.value = lens}) &&
           camera_.ask<CISP_CMD_CH_VIS_CONTROL>(wide, {.first = 1, .second = 1});
}

bool Previews::stop() { return check(stream_.stop() && camera_.stop(), "the camera doesn't stop"); }

bool Previews::place_lens(std::uint8_t position) {
    return check(bool{camera_.ask<CISP_CMD_CH_FOCUS_POSITION_SET>(wide, {.position = position})},
                 "the camera refuses to move its lens");
}

bool Previews::focus_continuously() {
    return check(camera_.ask<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>(wide, {.value = {1}}) &&
                     camera_.ask<CISP_CMD_VEMRA_CH_AF_CONTINUOUS_FOCUS_ENABLE>(
                         wide, {.first = 1, .second = AF_CONTINUOUS_ONE_SHOT}),
                 "the camera refuses continuous focus");
}

void Previews::take(const PreviewStream::Picture& picture) {
    const HeldTime held(system_.host.coprocessor());
    ++count_;
    on_picture(planes_of(picture));
    const HostBlock block(picture.metadata.data(), picture.metadata.size());
    const std::uint32_t frame = block.header()->frameCount;
    missing_ += picture.overrun + (frame - last_frame_.value_or(frame - 1) - 1);
    last_frame_ = frame;
    reading_.began_at = block.header()->timestamp.value();
    if (const auto* it = block.section<sCIspMetaDataSharedAE>()) reading_.exposure = *it;
    if (const auto* it = block.section<sCIspMetaDataSharedAWB>()) reading_.balance = *it;
    if (const auto* it = block.section<sCIspMetaDataSharedAF>(); it && it->metaDataValid)
        reading_.focus = *it;
}

void Previews::set_detail(Detail detail) {
    system_.board.front_end().set_detail(detail);
    // More cells than the preview has columns would only refine what nobody looks at.
    system_.board.isp().set_detail(detail == Detail::exact ? detail
                                                           : std::min(detail, Detail{size_.width}));
}

} // namespace chip::demo
