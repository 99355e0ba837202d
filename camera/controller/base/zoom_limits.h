#pragma once
// How far a channel can zoom before a scaler would have to enlarge.

#include <cstdint>

struct sDSCChannelInfo;

/// Factors have 10 fraction bits.
struct sMaxZoomFactor {
    std::uint16_t fesMaxX, fesMaxY;
    std::uint16_t scaler0MaxX, scaler1MaxX, scaler0MaxY, scaler1MaxY;
    std::uint16_t totalMax, output0Max, output1Max, yccMax;
};

namespace camera {

/// `margin`, of 4096, is what a crop keeps around an output where the channel asks for one.
sMaxZoomFactor zoom_limits(const sDSCChannelInfo& chDescr, std::uint32_t margin,
                           std::uint32_t chip);

} // namespace camera
