/*
 * Turns a frame's metadata into a request to the shared noise model and returns the deviations
 * that the model writes, one for each evenly spaced level.
 */
#pragma once

#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/records/metadata.h"

namespace blocks {

/// A frame's noise at even_levels.
template <std::size_t count>
std::array<std::uint32_t, count> frame_deviations(const sMetaData& md, float gainDivisor = 1) {
    // These values are matched to the request's fields by position, so their order matters.
    // Binning along either axis counts as binned, and of the gains only the sensor's is divided.
    const noise::Request request = {false,
                                    false,
                                    md.binW != 0 || md.binH != 0,
                                    md.slin.isHDR != 0,
                                    false,
                                    md.configIndex,
                                    md.ae.gainAnalog,
                                    divided_gain(md.ae.gainSensor, gainDivisor),
                                    md.blc.gain,
                                    md.ae.hdrRatio};
    std::array<std::uint32_t, count> deviations;
    noise_model().GetStdTableByID(md.sensorId, request, even_levels<count>, deviations.data(),
                                  true);
    return deviations;
}

} // namespace blocks
