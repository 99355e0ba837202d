#pragma once

#include <cstddef>

/// How many cameras can be at work at once.
inline constexpr std::size_t ISP_CAMERA_CHANNEL_TOT = 4;
