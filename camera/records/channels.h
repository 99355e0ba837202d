#pragma once

#include <cstddef>

/// How many cameras can be at work at once.
inline constexpr std::size_t ISP_CAMERA_CHANNEL_TOT = 4;

/// Which camera a channel has: the two at the rear, the front colour camera, the infrared one.
inline constexpr std::size_t WIDE_CAM_CH = 0, TELE_CAM_CH = 1, RGB_CAM_CH = 2, IR_CAM_CH = 3;
