// Phase detection has no result.

#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"

CPDAF::CPDAF(const char* name, CObject* parent, int priority, std::size_t channels)
    : StandIn(name, parent, priority, channels, channels, 1, 1, 3, 2, 1) {}

int CPDAF::setUserDefinedROI(std::size_t channel, std::span<const sCIspRectNormalized> windows,
                             std::span<const bool> weighted, bool wait) {
    constexpr std::uint8_t usual = 15, tap = 31;
    int left = INT32_MAX, top = INT32_MAX, right = 0, bottom = 0;
    for (std::size_t i = 0; i < windows.size(); ++i) {
        const auto [x, y, width, height] = windows[i];
        if (!weighted[i] || width == 0 || height == 0) continue;
        left = std::min<int>(left, x);
        top = std::min<int>(top, y);
        right = std::max(right, x + width);
        bottom = std::max(bottom, y + height);
    }
    sBTRect all = {};
    if (right != 0) all = {left, top, std::uint32_t(right - left), std::uint32_t(bottom - top)};
    const auto count = std::ranges::count(weighted, true);
    sCIOObjectCmd cmd = pdaf_command::setUserDefinedROI.build(
        *this, {channel, true}, all, count == 1 || count == std::ssize(weighted) ? tap : usual);
    return Cmd(&cmd, wait ? PELLUM_FOR_EVER : 0);
}
