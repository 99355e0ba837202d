#include "encoder/hevc/regions.h"

#include "arch/saturate.h"
#include "encoder/print.h"

#include <span>

ScaledRegions scaleRegions(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t width,
                           std::uint32_t height) {
    ScaledRegions scaled = {};
    for (PICMGMT_REGION region : std::span(picture.regions).first(picture.regionCount)) {
        if (region.iBase == 0) continue;
        const auto scale = [&](std::int32_t& value, std::uint32_t size) {
            const float share = static_cast<float>(value) / static_cast<float>(region.iBase);
            value = arch::saturate<std::int32_t>(double{share * static_cast<float>(size)} + 0.5);
        };
        scale(region.iX, width), scale(region.iWidth, width);
        scale(region.iY, height), scale(region.iHeight, height);
        region.priority *= 100;

        const auto block = [](std::int64_t sample) {
            return static_cast<std::int32_t>(sample >> 4);
        };
        const std::int32_t x0 = block(region.iX),
                           x1 = block(std::int64_t{region.iX} + region.iWidth);
        const std::int32_t y0 = block(region.iY),
                           y1 = block(std::int64_t{region.iY} + region.iHeight);
        encoderDebug("ROIDebug: x %d y %d width %d height %d priority %d, blocks %d,%d to %d,%d\n",
                     region.iX, region.iY, region.iWidth, region.iHeight, region.priority, x0, y0,
                     x1, y1);
        if (region.priority <= scaled.kThreshold) continue;
        scaled.sRect[scaled.count] = region;
        scaled.blocks[scaled.count++] = {x0, y0, x1, y1, x1 - x0 + 1, y1 - y0 + 1};
    }
    return scaled;
}
