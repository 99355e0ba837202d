#pragma once

#include "camera/records/capture/messages.h"

#include <cstdint>

/// The standard deviation of a sensor's noise at each of `count` signal levels, times 2^shift.
/// `gain` is the analogue one, times 256.
void computeNoiseModelCurve(const sSensorNoiseModel* model, std::uint16_t gain, std::uint8_t shift,
                            const std::uint16_t* levels, std::uint8_t count, std::uint32_t* out);
