/*
 * Follows both axes through a run: Start opens it, the fifteenth Add closes it and adds it to the
 * totals, and Result reads those over the runs so far.
 */
#include "camera/drivers/LensCtrlDrv/SettlingMeasurement.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Widened first, because the absolute value of the smallest int doesn't fit an int.
std::uint32_t way(int place) { return static_cast<std::uint32_t>(std::abs(std::int64_t{place})); }

} // namespace

void SettlingMeasurement::Start(int stepX, int stepY) {
    axes_[0].last[step] = way(stepX);
    axes_[1].last[step] = way(stepY);
    for (Axis& it : axes_)
        it.arrived = -1;
    samples_ = 0;
    isRunning_ = true;
}

void SettlingMeasurement::Add(int x, int y) {
    if (!isRunning_) return;
    const int places[] = {x, y};
    for (unsigned i = 0; i < axes_.size(); ++i) {
        int& arrived = axes_[i].arrived;
        // Leaving the middle forgets the arrival: near in sample 3, out in 5 and back in 6 gives
        // 6. A place of exactly 640 is still near.
        if (places[i] < -near || places[i] > near)
            arrived = -1;
        else if (arrived < 0)
            arrived = static_cast<int>(samples_);
    }
    if (++samples_ < length) return;

    isRunning_ = false;
    ++runs_;
    for (unsigned i = 0; i < axes_.size(); ++i) {
        Axis& it = axes_[i];
        it.last[time] = it.arrived > 0 ? static_cast<std::uint32_t>(it.arrived) : length;
        it.last[error] = way(places[i]);
        for (unsigned q = 0; q < quantities; ++q) {
            it.sum[q] += it.last[q];
            it.max[q] = std::max(it.max[q], it.last[q]);
        }
    }
}

SettlingMeasurement::Statistics SettlingMeasurement::Result() const {
    Statistics result = {};
    const auto& [x, y] = axes_;
    for (unsigned q = 0; q < quantities; ++q) {
        result.last[q] = std::max(x.last[q], y.last[q]);
        result.max[q] = std::max(x.max[q], y.max[q]);
        if (runs_ == 0) continue;
        // Each axis is divided in whole numbers before the two are averaged: sums of 10 and 15
        // over 4 runs give (2 + 3) / 2 = 2.5.
        result.mean[q] =
            (static_cast<float>(x.sum[q] / runs_) + static_cast<float>(y.sum[q] / runs_)) / 2;
    }
    return result;
}
