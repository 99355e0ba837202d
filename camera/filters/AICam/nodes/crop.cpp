#include "camera/filters/AICam/nodes/views.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float largest_zoom = 4, smallest_zoom = 0.5f;

/// In pixels of the level that the image pipe reads.
struct Choice {
    std::uint32_t level;
    float x, y, width, height;
    float zoom; ///< of the crop's size to the output's
};

bool choose_level(std::uint32_t imageWidth, std::uint32_t imageHeight,
                  const AcV1InputPyramidInfo& pyramid, float dstWidth, float dstHeight,
                  const AcV1Rect& rect, Choice& choice) {
    for (std::uint32_t level = 0; level < pyramid.numLevels; ++level) {
        if (level > 0) {
            PELLUM_CHECK_TEXT(ASSERT, "Pyramid width increases!",
                              pyramid.widths[level] <= pyramid.widths[level - 1]);
            PELLUM_CHECK_TEXT(ASSERT, "Pyramid height increases!",
                              pyramid.heights[level] <= pyramid.heights[level - 1]);
        }
        const float scale =
            std::min(static_cast<float>(pyramid.widths[level]) / static_cast<float>(imageWidth),
                     static_cast<float>(pyramid.heights[level]) / static_cast<float>(imageHeight));
        const float width = scale * rect.width, height = scale * rect.height;
        const float zoom =
            std::min(dstWidth / std::max(width, 1.0f), dstHeight / std::max(height, 1.0f));
        if (zoom > largest_zoom) return false;
        if (zoom < smallest_zoom) continue;
        choice = {level, scale * rect.x, scale * rect.y, width, height, zoom};
        return choice.x <= static_cast<float>(pyramid.widths[level] - 1) &&
               choice.y <= static_cast<float>(pyramid.heights[level] - 1);
    }
    return false;
}

} // namespace

bool acCropResizeGenerateConfig(std::uint32_t imageWidth, std::uint32_t imageHeight,
                                const AcV1InputPyramidInfo& pyramid, std::uint32_t dstWidth,
                                std::uint32_t dstHeight, const AcV1Rect& rect,
                                AcV1CropResizeCfg* config) {
    PELLUM_CHECK_TEXT(ASSERT, "Destination size must be even numbers!",
                      dstWidth % 2 == 0 && dstHeight % 2 == 0);
    PELLUM_CHECK_TEXT(ASSERT, "Invalid srcPyrInfo!",
                      pyramid.numLevels <= std::size(pyramid.widths));
    *config = {};
    if (!(rect.x >= 0 && rect.y >= 0)) return false;
    if (pyramid.format > 1) {
        PELLUM_ERROR(10, "Unexpected srcPyrInfo.format!");
        return false;
    }
    Choice crop;
    if (!choose_level(imageWidth, imageHeight, pyramid, static_cast<float>(dstWidth),
                      static_cast<float>(dstHeight), rect, crop))
        return false;

    // The pipe reads from addresses of a multiple of 64, and from even rows.
    const auto eighths = [](float pixels) {
        return static_cast<std::uint32_t>(std::lround(8 * pixels));
    };
    const std::uint32_t x = eighths(crop.x), y = eighths(crop.y);
    const std::uint32_t left = x / 8 & 0x1fc0, top = y / 8 & 0x1ffe;
    const std::uint32_t width = pyramid.widths[crop.level], height = pyramid.heights[crop.level];
    PELLUM_CHECK_TEXT(ASSERT, "Pyramid offset invalid!", left < width && top < height);
    const auto& [luma, chroma] = pyramid.strides[crop.level];
    const std::uint32_t leftBytes = left * (pyramid.format + 1);
    const auto half = [](std::uint32_t value) { return static_cast<std::uint16_t>(value / 2); };
    const auto step = static_cast<std::uint16_t>(std::lround(16384 / crop.zoom));
    const std::uint32_t xStart = x - 8 * left, yStart = y - 8 * top;
    *config = {
        .isValid = 1,
        .pyrIndex = static_cast<std::uint8_t>(crop.level),
        .srcWidth = std::min(width - left, static_cast<std::uint32_t>(crop.width) + 63),
        .srcHeight = std::min(height - top, static_cast<std::uint32_t>(crop.height) + 1),
        .lumaOffset = leftBytes + luma * top,
        .chromaOffset = leftBytes + chroma * (top / 2),
        .dstWidth = static_cast<std::uint16_t>(dstWidth),
        .dstHeight = static_cast<std::uint16_t>(dstHeight),
        .xStartY = static_cast<std::uint16_t>(xStart),
        .xStartC = half(xStart),
        .yStartY = static_cast<std::uint16_t>(yStart),
        .yStartC = half(yStart),
        .xStepY = step,
        .xStepC = half(step),
        .yStepY = step,
        .yStepC = half(step),
    };
    return true;
}
