#include "camera/controller/Cresk/stat_windows.h"

#include "camera/controller/helpers.h"

#include <algorithm>

namespace camera {

namespace {

constexpr std::uint32_t thousand = 1000;

/// The statistics work on squares of four pixels a side.
sBTRect on_statistics_grid(std::uint32_t x, std::uint32_t y, std::uint32_t width,
                           std::uint32_t height) {
    constexpr std::uint32_t grid = 0x7FFFFC, least = 4;
    return {static_cast<std::int32_t>(x & grid), static_cast<std::int32_t>(y & grid),
            std::max(width & grid, least), std::max(height & grid, least)};
}

/// What the front-end scaler makes `shown` of, when it takes `source` and gives `scaled`.
sBTRect before_scaler(const sBTRect& source, sRectSize scaled, const sBTRect& shown, int shift) {
    const auto across = [&](std::uint32_t length) {
        return quotient(source.width * length, scaled.width);
    };
    const auto down = [&](std::uint32_t length) {
        return quotient(source.height * length, scaled.height);
    };
    const auto x = static_cast<std::int32_t>(across(static_cast<std::uint32_t>(shown.x)));
    const auto y = static_cast<std::int32_t>(down(static_cast<std::uint32_t>(shown.y)));
    return {(source.x + x) << shift, source.y + y, across(shown.width) << shift,
            down(shown.height)};
}

} // namespace

bool takes_windows(sDSCChannelInfo& chDescr) {
    // At rest no frame empties the filter's queue, which a few taps or a pinch would fill.
    if (chDescr.standby) chDescr.bStatAreasWait = true;
    return chDescr.bStatWindowsSet && !chDescr.standby;
}

sBTRect mapped_area(const sDSCChannelInfo& chDescr) {
    sBTRect area = before_scaler(chDescr.fesCrop, {chDescr.fesOutputWidth, chDescr.fesOutputHeight},
                                 chDescr.PreviewCrop(), chDescr.sbsShift);
    // A frame from the host hasn't been cropped for a zoom.
    if (chDescr.rawReprocessEnable == FrameSource::reprocessing) return area;
    area.x += chDescr.sensorReadOutCrop.x + chDescr.dmaSrcCrop.x;
    area.y += chDescr.sensorReadOutCrop.y + chDescr.dmaSrcCrop.y;
    return area;
}

sBTRect unzoomed_area(const sDSCChannelInfo& chDescr) {
    if (chDescr.rawReprocessEnable == FrameSource::reprocessing) return mapped_area(chDescr);
    const sBTRect& full = chDescr.zoom1xFesCrop;
    const sRectSize scaled = {chDescr.fesOutputWidth, chDescr.fesOutputHeight};
    return before_scaler(
        full, chDescr.fes.bFESCropFirst ? scaled : sRectSize{full.width, full.height},
        chDescr.besOutSel < 2 ? chDescr.zoom1xBesCrop[chDescr.besOutSel] : chDescr.yccCrop,
        chDescr.sbsShift);
}

sBTRect StatWindowMap(const sDSCChannelInfo& chDescr, const sCIspRectNormalized& window) {
    const sBTRect area = mapped_area(chDescr);
    const std::uint32_t dx = std::min(area.width * window.x / thousand, area.width);
    const std::uint32_t dy = std::min(area.height * window.y / thousand, area.height);
    return on_statistics_grid(static_cast<std::uint32_t>(area.x) + dx,
                              static_cast<std::uint32_t>(area.y) + dy,
                              std::min(area.width * window.width / thousand, area.width - dx),
                              std::min(area.height * window.height / thousand, area.height - dy));
}

sCIspRectNormalized StatWindow2User(const sDSCChannelInfo& chDescr, const sBTRect& window) {
    const sBTRect area = mapped_area(chDescr);
    const auto part = [](std::int64_t length, std::uint32_t of) {
        return static_cast<std::uint16_t>(
            std::clamp<std::int64_t>(quotient(length * thousand, of), 0, thousand));
    };
    return {part(window.x - area.x, area.width), part(window.y - area.y, area.height),
            part(window.width, area.width), part(window.height, area.height)};
}

sBTRect MapNormalizedRawRect2Stat(const sDSCChannelInfo& chDescr,
                                  const sCIspRectNormalized& window) {
    const std::uint32_t width = chDescr.sensorRect.width, height = chDescr.sensorRect.height;
    return on_statistics_grid(width * window.x / thousand, height * window.y / thousand,
                              width * window.width / thousand, height * window.height / thousand);
}

} // namespace camera
