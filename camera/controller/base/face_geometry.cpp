/*
 * Turns the host's face window into pixels and back, and works out which crop the detector gets
 * and at what size. UpdateFDCrop stores the window in the channel, and the other two functions
 * start from that stored window, so it has to run before them. Both directions depend on
 * fdWindowMapMode, which must not change in between: with 1 the window lies in the picture of
 * output 1, otherwise in the coordinates of the preview's crop.
 */
#include "camera/controller/base/face_geometry.h"

#include "arch/saturate.h"
#include "camera/controller/helpers.h"

#include <algorithm>

namespace camera {

namespace {

/// How much wider than high a pixel of the detector's source is.
float pixel_shape(const sDSCChannelInfo& chDescr) {
    const auto binned = [](std::uint8_t code) {
        return code == 2 ? 4.0f : code == 1 ? 2.0f : 1.0f;
    };
    // Code 1 across and code 0 down give 2 / 1 = 2, a pixel twice as wide as high.
    float shape = binned(chDescr.sensorConfig.binW) / binned(chDescr.sensorConfig.binH);
    if (chDescr.sbsShift != 0) shape *= 2;
    // Unequal scaling in the front end bends the pixel further. A crop of 4000x3000 written as
    // 2000x1000 gives 2 / 3, so its pixels are higher than wide.
    if (chDescr.fes.bFESCropFirst)
        shape *= (static_cast<float>(chDescr.zoom1xFesCrop.width) / chDescr.fesOutputWidth) /
                 (static_cast<float>(chDescr.zoom1xFesCrop.height) / chDescr.fesOutputHeight);
    return shape;
}

std::uint32_t even_below(float value) { return arch::saturate<std::uint32_t>(value) & ~1u; }

/// The detector takes its pixels 32 at a time.
std::uint32_t side_for(std::uint32_t other, float wanted) {
    const std::uint32_t side = even_below(wanted), pixels = side * other;
    return pixels % 32 == 0 ? side : quotient(pixels & ~31u, other) & ~1u;
}

} // namespace

void UpdateFDCrop(sDSCChannelInfo& chDescr) {
    const sBTRect shown = chDescr.PreviewCrop(), &crop = chDescr.croppedRectScaler[1];
    const sOutputConfig& output = chDescr.outputConfig[1];
    const sCIspRectNormalized& user = chDescr.fdUserWindow;
    const auto along = [&](std::int32_t origin, std::uint32_t all, std::uint32_t from,
                           std::uint32_t part, std::int32_t cropOrigin, std::uint32_t cropSize,
                           std::uint32_t outputSize) {
        // With an origin of 100, a length of 1920, and 250 and 500 thousandths, the start is 100 +
        // 480 = 580 and the size 960.
        std::int32_t start = origin + static_cast<std::int32_t>(all * from / 1000);
        std::uint32_t size = all * part / 1000;
        // Here the window is moved from the scaler's crop to the scaled picture. If that crop
        // starts at 100, is 1920 long and comes out as 960, the start of 580 becomes 240 and the
        // size of 960 becomes 480. A window that begins before the crop starts at 0.
        if (chDescr.fdWindowMapMode == 1) {
            start = static_cast<std::int32_t>(
                quotient(outputSize * (std::max(start, cropOrigin) - cropOrigin), cropSize));
            size = quotient(std::min(size, cropSize) * outputSize, cropSize);
        }
        // Both come out even. The least size of 2 keeps ComputeFDParam from dividing by a height
        // of zero.
        return std::pair(start & ~1, std::max(size & ~1u, 2u));
    };
    const auto [x, width] =
        along(shown.x, shown.width, user.x, user.width, crop.x, crop.width, output.width);
    const auto [y, height] =
        along(shown.y, shown.height, user.y, user.height, crop.y, crop.height, output.height);
    chDescr.fdWindow = {x, y, width, height};
}

sCIspRectNormalized fd_window_for_host(const sDSCChannelInfo& chDescr) {
    const sBTRect shown = chDescr.PreviewCrop(), &crop = chDescr.croppedRectScaler[1];
    const sOutputConfig& output = chDescr.outputConfig[1];
    sBTRect it = chDescr.fdWindow;
    // This undoes the scaling first and then adds the crop's origin, the reverse of the order in
    // UpdateFDCrop. As that one rounds to even pixels, the host may read back slightly other
    // values than it wrote.
    if (chDescr.fdWindowMapMode == 1)
        it = {crop.x + static_cast<std::int32_t>(quotient(it.x * crop.width, output.width)),
              crop.y + static_cast<std::int32_t>(quotient(it.y * crop.height, output.height)),
              quotient(it.width * crop.width, output.width),
              quotient(it.height * crop.height, output.height)};
    const auto part = [](std::uint32_t length, std::uint32_t of) {
        return static_cast<std::uint16_t>(quotient(length * 1000, of));
    };
    return {part(std::max(it.x - shown.x, 0), shown.width),
            part(std::max(it.y - shown.y, 0), shown.height), part(it.width, shown.width),
            part(it.height, shown.height)};
}

sScaledWindow ComputeFDParam(const sDSCChannelInfo& chDescr) {
    constexpr std::uint32_t least = 128;
    const auto real = [](std::uint32_t value) { return static_cast<float>(value); };
    const float pixel = pixel_shape(chDescr);
    sBTRect crop = chDescr.fdWindow;
    sRectSize size = {chDescr.fdInputWidth, chDescr.fdInputHeight};
    // The configured input size is an upper bound, and one side shrinks to the window's shape. A
    // window of 1600x800 with square pixels has shape 2, so an input of 640x480 becomes 640x320.
    if (const float shape = pixel * real(crop.width) / real(crop.height);
        shape > real(size.width) / real(size.height))
        size.height = side_for(size.width, real(size.width) / shape);
    else
        size.width = side_for(size.height, shape * real(size.height));
    size = {std::max(size.width, least), std::max(size.height, least)};

    const sOutputConfig& output = chDescr.outputConfig[1];
    const sRectSize source = chDescr.fdWindowMapMode == 1
                                 ? sRectSize{output.width, output.height}
                                 : sRectSize{chDescr.fesOutputWidth, chDescr.fesOutputHeight};
    // The crop grows to at least the input's size, so that a small window isn't blown up. Then the
    // side that is too long for the input's shape is cut, and limited to the source.
    crop.width = std::max(crop.width, size.width);
    crop.height = std::max(crop.height, size.height);
    if (const float shape = real(size.width) / real(size.height) / pixel;
        shape > real(crop.width) / real(crop.height))
        crop.height = std::min(even_below(real(crop.width) / shape), source.height);
    else
        crop.width = std::min(even_below(shape * real(crop.height)), source.width);
    // A crop that would stick out is moved back: start 1500 and length 640 in 1920 give 1280. When
    // the length exceeds the source, the difference turns negative as a signed number and the
    // limit becomes 0.
    const auto inside = [](std::int32_t start, std::uint32_t length, std::uint32_t all) {
        return std::min(start, std::max(static_cast<std::int32_t>(all - length), 0));
    };
    crop.x = inside(crop.x, crop.width, source.width);
    crop.y = inside(crop.y, crop.height, source.height);
    return {crop, size};
}

} // namespace camera
