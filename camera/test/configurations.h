#pragma once

#include "chip/host/camera/camera_system.h"

namespace camera::test {

/// Streams some frames in each of a camera's configurations, or in those with two exposures, with
/// all that a host normally sends. Answers how many have streamed; -1 when one hasn't.
int stream_each_configuration(chip::CameraSystem& system, std::uint16_t channel,
                              bool only_two_exposures = false);

} // namespace camera::test
