#include "arch/saturate.h"
#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "pellum/check.h"

#include <algorithm>
#include <cmath>

std::uint32_t AlgoMisc::CalcMaxInputTileLines(std::uint32_t width, std::uint32_t height,
                                              const sGdcCfg& cfg) const {
    constexpr int steps = 256;
    const double pixel = cfg.pixelSize * 0.001;
    const auto farthest = [&](std::uint32_t length, double offset) {
        return (length - 1.0) / 2 + std::abs(offset / pixel);
    };
    const double across = farthest(width, cfg.offsetX), down = farthest(height, cfg.offsetY);
    const double maxRadius = std::sqrt(across * across + down * down);
    PELLUM_CHECK(ASSERT, maxRadius > 0);

    double maxRadiusDiff = -maxRadius, minRadiusDiff = maxRadius;
    for (int k = 1; k <= steps; ++k) {
        const double radius = maxRadius * k / steps * pixel;
        double percent = 0;
        for (std::size_t i = std::size(cfg.a); i-- != 0;)
            percent = percent * radius * radius + cfg.a[i] + cfg.b[i] * cfg.blend;
        const double moved = (radius - radius / (1 + percent / 100)) / pixel;
        maxRadiusDiff = std::max(maxRadiusDiff, moved);
        minRadiusDiff = std::min(minRadiusDiff, moved);
    }
    PELLUM_CHECK(ASSERT, maxRadiusDiff > minRadiusDiff);
    return arch::saturate<std::uint32_t>(std::ceil(maxRadiusDiff - minRadiusDiff));
}
