/*
 * Sets up one camera channel's outputs, lends the firmware memory for their pictures and passes on
 * those that arrive. The calls share output_: configure() empties it, set_output() fills an entry,
 * and start() and take() derive the plane sizes from it. An output wanted in the stream therefore
 * has to be set after configure() and before start(). Deliveries reach take(), which raises the
 * counts that the waiting calls watch.
 */
#include "chip/host/camera/preview_stream.h"

#include "arch/round_up.h"
#include "chip/files.h"

namespace chip {

namespace {

// Indexed by Output, so the order has to stay that of the enum: preview, second, still.
constexpr eCIspPool pools[] = {CISP_POOL_RENDERED, CISP_POOL_RENDERED_SCL1,
                               CISP_POOL_CAPTURE_FULL_RES};
constexpr std::uint16_t newest = 2; // of the frames in the history
constexpr std::byte guard{0xA5};
constexpr std::size_t guard_bytes = 256; // behind each plane

// Any byte outside the picture that differs from the guard value has been written. Each row is
// searched from its width to its stride, and what is left after the last row is the guard behind
// the plane. A width of 1056 and a stride of 1088 leave 32 bytes in each row, then the 256.
bool is_overrun(std::span<const std::byte> plane, std::size_t width, std::size_t stride) {
    const auto written = [](std::span<const std::byte> bytes) {
        return std::ranges::any_of(bytes, [](std::byte it) { return it != guard; });
    };
    for (; plane.size() > guard_bytes; plane = plane.subspan(stride))
        if (written(plane.subspan(width, stride - width))) return true;
    return written(plane);
}

} // namespace

bool PreviewStream::configure(std::uint32_t configuration, std::uint32_t width,
                              std::uint32_t height) {
    // An entry of zeros has no luma bytes, which tells start() to lend nothing for that output.
    std::ranges::fill(output_, sCIspCmdChOutputConfigSet{}); // the last stream's
    return camera_.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(channel_,
                                                         {.configuration = configuration}) &&
           (raw_buffers != 0 ? raw_.configure(configuration)
                             : bool{camera_.ask<CISP_CMD_CH_LOCAL_RAW_BUFFER_ENABLE>(
                                   channel_, {.enable = 1})}) &&
           set_output(preview, width, height);
}

bool PreviewStream::set_output(Output output, std::uint32_t width, std::uint32_t height,
                               eCIspVOutputColorRangeModes range) {
    const auto stride = static_cast<std::uint32_t>(arch::round_up(width, 64));
    const auto& it = output_[output] = {.width = width,
                                        .height = height,
                                        .colorRangeMode = range,
                                        .stride = {stride, stride},
                                        .bufferHeight = height};
    if (output == preview) return bool{camera_.ask<CISP_CMD_CH_OUTPUT_CONFIG_SET>(channel_, it)};
    if (output == second)
        return bool{camera_.ask<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET>(channel_, it)};
    return camera_.ask<CISP_CMD_CH_CAPTURE_OUTPUT_CONFIG_SET>(channel_, it) &&
           camera_.ask<CISP_CMD_CH_TIMEMACHINE_DEPTH_SET>(
               channel_, {.depth = 1, .frameSelectionType = newest});
}

// Each step runs only if the one before has succeeded, and the channel starts last, with its
// buffers already lent. The listener is set before any lending, so that no delivery gets past
// take().
bool PreviewStream::start(unsigned buffers) {
    constexpr unsigned stills = 2;
    const auto info = camera_.ask<CISP_CMD_CH_INFO_GET>(channel_);
    if (!info) return false;
    camera_.listen(channel_, [this](const CameraHost::Delivery& delivery) { take(delivery); });
    const auto lend = [&](Output output, unsigned count) {
        // 1056 by 756 takes 1088 * 756 = 822528 bytes of luma and half as many, 411264, of chroma,
        // each with its guard behind it.
        const std::size_t luma = luma_bytes(output);
        return luma == 0 || camera_.lend(channel_, pools[output], count,
                                         {luma + guard_bytes, luma / 2 + guard_bytes}, guard);
    };
    return camera_.lend(channel_, CISP_POOL_META, buffers, {info->metaData.size}) &&
           (luma_bytes(still) == 0 || camera_.lend(channel_, CISP_POOL_META_CAPTURE_FULL_RES,
                                                   still_blocks, {info->metaData.size})) &&
           (raw_buffers == 0 || raw_.lend(raw_buffers)) && lend(preview, buffers) &&
           lend(second, buffers) && lend(still, stills) && camera_.ask<CISP_CMD_CH_START>(channel_);
}

bool PreviewStream::stop() { return camera_.stop_channel(channel_); }

bool PreviewStream::take_still() {
    // Read before the command goes out, as the still may arrive while the answer is awaited.
    // Waiting for one more would then mean waiting for a second still.
    const unsigned before = pictures_[still];
    return camera_.ask<CISP_CMD_CH_TIMEMACHINE_CAPTURE_NOW>(channel_,
                                                            {.retain = 1, .mode = newest}) &&
           (pictures_[still] != before || wait_for_pictures(1, still));
}

bool PreviewStream::wait_for_pictures(unsigned count, Output output) {
    const unsigned& arrived = pictures_[output];
    // arrived refers to the count that take() raises, so it changes during wait(). Each round
    // waits for a single change.
    for (const unsigned goal = arrived + count; arrived < goal;)
        if (!camera_.host().wait([&, before = arrived] { return arrived != before; })) return false;
    return true;
}

void PreviewStream::take(const CameraHost::Delivery& delivery) {
    if (on_delivery) on_delivery(delivery);
    if (!delivery.pin) return; // not shown: the firmware has had no use for them
    const std::uint64_t arrival = camera_.host().coprocessor().now();
    // One delivery can bring pictures of several outputs. They are counted even without a
    // callback, because the waiting calls rely on the counts.
    for (const Output output : {preview, second, still}) {
        const auto planes = delivery.of(pools[output]);
        if (planes.empty()) continue;
        ++pictures_[output];
        if (!on_picture) continue;
        const std::size_t size = luma_bytes(output);
        const auto luma = planes.first(size + guard_bytes),
                   chroma = planes.last(size / 2 + guard_bytes);
        auto metadata = delivery.of(CISP_POOL_META);
        if (metadata.empty()) metadata = delivery.of(CISP_POOL_META_CAPTURE_FULL_RES);
        const sCIspCmdChOutputConfigSet& it = output_[output];
        const std::uint32_t stride = it.stride[0];
        on_picture({luma.first(size), chroma.first(size / 2), metadata, it.width, it.height, stride,
                    output, arrival,
                    is_overrun(luma, it.width, stride) || is_overrun(chroma, it.width, stride),
                    raw_.frame_in(delivery)});
    }
}

std::array<std::uint8_t, 3> PreviewStream::Picture::ycc(std::uint32_t x, std::uint32_t y) const {
    // Two rows share a row of chroma, and two columns a pair of Cb and Cr: for x = 5 and y = 3 the
    // pair begins at stride + 4. Both must lie within the picture.
    const std::size_t pair = std::size_t{y / 2} * stride + (x & ~1u);
    return {std::to_integer<std::uint8_t>(luma[std::size_t{y} * stride + x]),
            std::to_integer<std::uint8_t>(chroma[pair]),
            std::to_integer<std::uint8_t>(chroma[pair + 1])};
}

Rgb8 PreviewStream::Picture::rgb(std::uint32_t x, std::uint32_t y) const {
    return rgb_of(ycc(x, y));
}

// Adding 500 rounds to the nearest level. For {100, 128, 228}, red is 100, so the result is
// (100000 + 140200 + 500) / 1000 = 240, then (100000 - 71400 + 500) / 1000 = 29, and 100.
Rgb8 rgb_of(const std::array<std::uint8_t, 3>& ycc) {
    const auto [grey, cb, cr] = ycc;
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
