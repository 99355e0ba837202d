#include "camera/controller/base/zoom_limits.h"

#include "camera/controller/channel_info.h"
#include "camera/controller/helpers.h"

#include <algorithm>

namespace camera {

namespace {

struct Factors {
    std::uint16_t x = zoom_1x, y = zoom_1x;
};

std::uint16_t factor_of(std::uint32_t source, std::uint32_t target) {
    return static_cast<std::uint16_t>(std::min(quotient(source * zoom_1x, target), 0xFFFFu));
}

/// `least` times the output's size stays in the crop, where that has so much.
Factors scaler_limits(const sDSCChannelInfo& chDescr, const sOutputConfig& output,
                      const sBTRect& crop, std::uint32_t margin, std::uint32_t least) {
    constexpr std::uint32_t memory_margin = 410;
    const auto along = [&](std::uint32_t size, std::uint32_t available) {
        const auto with = [&](std::uint32_t part) {
            return std::min(size + size * part / 4096, available);
        };
        std::uint32_t kept = with(chDescr.zoomMarginEnabled ? margin : 0);
        if (chDescr.bForceM2M) kept = std::max(kept, with(memory_margin));
        return factor_of(available, std::max(kept, std::min(least * size, available)));
    };
    return {along(output.width, crop.width), along(output.height, crop.height)};
}

bool scalers_cannot_zoom(const sDSCChannelInfo& chDescr, std::uint16_t scaler0MaxX) {
    const std::uint32_t config = chDescr.configNum;
    switch (chDescr.sensorID) {
    case 567:
        return config == 5 || config == 7 || config == 13;
    case 583:
        return config == 5;
    case 771:
    case 787:
        return (config == 2 || config == 3) && chDescr.bSBSEnabled && scaler0MaxX <= 1125;
    default:
        return false;
    }
}

} // namespace

sMaxZoomFactor zoom_limits(const sDSCChannelInfo& chDescr, std::uint32_t margin,
                           std::uint32_t chip) {
    Factors fes, first, second;
    if (chDescr.fes.bFESCropFirst && !(chip == 9 && chDescr.bSBSEnabled)) {
        const sBTRect& crop = chDescr.zoom1xFesCrop;
        fes = {std::min(factor_of(crop.width, chDescr.fesOutputWidth),
                        factor_of(crop.width, chDescr.fesOutputWidthSet)),
               factor_of(crop.height, chDescr.fesOutputHeight)};
    }
    if (chDescr.fes.bFESZoomOut0)
        first =
            scaler_limits(chDescr, chDescr.outputConfig[0], chDescr.zoom1xBesCrop[0], margin, 0);
    if (chDescr.fes.bFESZoomOut1)
        second = scaler_limits(chDescr, chDescr.outputConfig[1], chDescr.zoom1xBesCrop[1], margin,
                               chip == 10 ? 2 : 0);
    if (scalers_cannot_zoom(chDescr, first.x)) first = second = {};

    const auto through_both = [&](std::uint16_t x, std::uint16_t y) {
        return std::min(zoom_product(x, fes.x), zoom_product(y, fes.y));
    };
    return {fes.x,
            fes.y,
            first.x,
            second.x,
            first.y,
            second.y,
            through_both(std::max(first.x, second.x), std::max(first.y, second.y)),
            through_both(first.x, first.y),
            through_both(second.x, second.y),
            std::min(fes.x, fes.y)};
}

} // namespace camera
