#include "chip/host/camera/preview_stream.h"

#include "chip/files.h"

namespace chip {

bool PreviewStream::configure(std::uint32_t configuration, std::uint32_t width,
                              std::uint32_t height) {
    const std::uint32_t stride = (width + 63) / 64 * 64;
    output_ = {
        .width = width, .height = height, .stride = {stride, stride}, .bufferHeight = height};
    return camera_.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(channel_,
                                                         {.configuration = configuration}) &&
           camera_.ask<CISP_CMD_CH_LOCAL_RAW_BUFFER_ENABLE>(channel_, {.enable = 1}) &&
           camera_.ask<CISP_CMD_CH_OUTPUT_CONFIG_SET>(channel_, output_);
}

bool PreviewStream::start(unsigned buffers) {
    const auto info = camera_.ask<CISP_CMD_CH_INFO_GET>(channel_);
    if (!info) return false;
    camera_.listen(channel_, [this](const CameraHost::Delivery& delivery) { take(delivery); });
    return camera_.lend(channel_, CISP_POOL_META, buffers, {info->metaData.size}) &&
           camera_.lend(channel_, CISP_POOL_RENDERED, buffers, {luma_bytes(), luma_bytes() / 2}) &&
           camera_.ask<CISP_CMD_CH_START>(channel_);
}

bool PreviewStream::stop() { return camera_.stop_channel(channel_); }

bool PreviewStream::wait_for_pictures(unsigned count) {
    for (const unsigned goal = pictures_ + count; pictures_ < goal;)
        if (!camera_.host().wait([this, before = pictures_] { return pictures_ != before; }))
            return false;
    return true;
}

void PreviewStream::take(const CameraHost::Delivery& delivery) {
    const auto planes = delivery.of(CISP_POOL_RENDERED);
    if (planes.empty()) return;
    ++pictures_;
    if (on_picture)
        on_picture({planes.first(luma_bytes()), planes.last(luma_bytes() / 2),
                    delivery.of(CISP_POOL_META), output_.width, output_.height, output_.stride[0]});
}

std::array<std::uint8_t, 3> PreviewStream::Picture::ycc(std::uint32_t x, std::uint32_t y) const {
    const std::size_t pair = std::size_t{y / 2} * stride + (x & ~1u);
    return {std::to_integer<std::uint8_t>(luma[std::size_t{y} * stride + x]),
            std::to_integer<std::uint8_t>(chroma[pair]),
            std::to_integer<std::uint8_t>(chroma[pair + 1])};
}

Rgb8 PreviewStream::Picture::rgb(std::uint32_t x, std::uint32_t y) const {
    const auto [grey, cb, cr] = ycc(x, y);
    const auto plus = [level = int{grey}](int thousandths) {
        return static_cast<std::uint8_t>(
            std::clamp((1000 * level + thousandths + 500) / 1000, 0, 255));
    };
    const int blue = cb - 128, red = cr - 128;
    return {plus(1402 * red), plus(-344 * blue - 714 * red), plus(1772 * blue)};
}

bool PreviewStream::Picture::save(const char* path) const {
    return write_file(path, png_of(width, height,
                                   [this](std::uint32_t x, std::uint32_t y) { return rgb(x, y); }));
}

} // namespace chip
