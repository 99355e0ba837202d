/*
 * Compares where the lens should have gone with where it was measured and, once it rests away from
 * its target, takes that place for a stop. Hold filters the measurements, counts the calls at rest
 * and tracks the error's spread; Learn then moves one bound, which limits the targets that follow.
 */
#include "camera/drivers/FOCUS/position/end_stop_clamp.h"

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/position/curve.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace focus {

namespace {

constexpr std::uint16_t window_begins = 30; // calls at rest
constexpr float tolerated = 3 * um, steady = 2 * um;
constexpr int margin = 10 * um, shortest_travel = 100 * um;

} // namespace

void EndStopClamp::ModeSet(int mode) {
    mode_ = mode;
    if (mode == off || mode == learning) restarts_ = 0;
    if (mode != learning) return;
    trustedFrom_ = restartFrom_ = patience_;
    mostRestarts_ = 100;
    bottom_ = -110 * um;
    top_ = 470 * um;
    bottomOpen_ = topOpen_ = true;
}

int EndStopClamp::Hold(int height, int measured) {
    if (mode_ == off) return height;
    // The weights 0.7267 + 2 * 0.1367 add up to about 1, so at rest the follower settles on the
    // measured height itself.
    follower_ = 0.7267f * follower_ +
                0.1367f * (static_cast<float>(previousMeasured_) + static_cast<float>(measured));
    previousMeasured_ = measured;
    const float error = static_cast<float>(output_) - follower_;
    if (std::abs(output_ - previousOutput_) > um) {
        atRest_ = 0;
    } else if (atRest_ < std::numeric_limits<std::uint16_t>::max()) {
        ++atRest_;
    }
    if (atRest_ == window_begins) {
        lowest_ = highest_ = error;
    } else if (atRest_ > window_begins) {
        lowest_ = std::min(lowest_, error);
        highest_ = std::max(highest_, error);
        if (atRest_ > trustedFrom_ && std::abs(error) >= tolerated) Learn(error);
    }
    previousOutput_ = output_;
    return output_ = limit(height, bottom_, top_);
}

void EndStopClamp::Learn(float error) {
    if (highest_ - lowest_ >= steady) { // still on its way: look again
        if (restarts_ == mostRestarts_) return;
        ++restarts_;
        // One less than the window's beginning, so the next resting call starts lowest_ and
        // highest_ afresh.
        atRest_ = window_begins - 1;
        trustedFrom_ = restartFrom_ + window_begins;
        return;
    }
    // The filtered place of the lens: told to go to -60 µm with an error of -30 µm, it stands at
    // -30 µm, and the bound is set 10 µm inside, at -20.
    const int stop = arch::saturate<int>(static_cast<float>(output_) - std::trunc(error));
    if (error < 0 && output_ < 50 * um && bottomOpen_ && stop > -110 * um && stop < 90 * um) {
        bottom_ = stop + margin;
        bottomOpen_ = false;
    }
    if (error > 0 && output_ > 150 * um && topOpen_ && stop > bottom_ + margin + shortest_travel &&
        stop < bottom_ + margin + longestTravel_ * um) {
        top_ = stop - margin;
        topOpen_ = false;
    }
}

} // namespace focus
