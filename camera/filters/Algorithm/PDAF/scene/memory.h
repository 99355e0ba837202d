#pragma once
// How long a scene's histograms are remembered: long where there is noise, briefly where the scene
// changes.

#include "camera/filters/Algorithm/PDAF/scene/Histogram.h"

#include <cstdint>

namespace PDAF {

struct Memory {
    bool adaptive;       ///< each bin for itself
    float floor;         ///< frames that every bin is remembered at least
    std::int32_t frames; ///< -1: as the scene requires; else so many
};

/// Adds a frame to what is remembered.
void accumulateHistogram(const Memory& memory, const Histogram& current, Histogram& accumulated);

/// How much two histograms differ, against the first.
float change(const Histogram& accumulated, const Histogram& current);

/// The tiles that every bin of a histogram has from noise alone: 0 to 3.
int noise_floor(const Histogram& accumulated);
/// Takes them away from the bins with few tiles.
void remove_noise(int floor, Histogram& histogram);

} // namespace PDAF
