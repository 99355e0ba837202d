#pragma once

#include "camera/records/frame/white_balance.h"

#include <algorithm>

/// `normGains` are `gains` over how far the largest of them lies above the smallest.
inline void normalise_gains(sAWBMetaData& awb) {
    const auto over = [](std::uint32_t gain, std::uint32_t divisor) {
        return static_cast<std::uint16_t>(divisor != 0 ? std::min(gain * 4096 / divisor, 0xFFFFu)
                                                       : 0);
    };
    const auto [least, most] = std::ranges::minmax(awb.gains);
    awb.gainSpread = over(most, least);
    std::ranges::transform(awb.gains, awb.normGains,
                           [&](std::uint16_t gain) { return over(gain, awb.gainSpread); });
}
