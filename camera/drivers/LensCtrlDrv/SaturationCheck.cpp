/*
 * Collects the extremes of both sensors over a run and judges them in the call after the last
 * sample, whose own values aren't used.
 */
#include "camera/drivers/LensCtrlDrv/SaturationCheck.h"

#include <algorithm>
#include <cstdlib>

void SaturationCheck::Range::Take(int value) {
    min = std::min(min, value);
    max = std::max(max, value);
}

int SaturationCheck::Range::Largest() const { return std::max(std::abs(min), std::abs(max)); }

void SaturationCheck::Restart() {
    sample_ = 0;
    west_ = east_ = {};
    largestWest_ = largestEast_ = 0;
}

/// The first two samples may be older than the sensors' supply.
SaturationCheck::Result SaturationCheck::Step(std::int16_t west, std::int16_t east) {
    if (sample_ < length) {
        if (sample_++ >= 2) {
            west_.Take(west);
            east_.Take(east);
        }
        return Result::unfinished;
    }
    requested = running = false;
    largestWest_ = west_.Largest();
    largestEast_ = east_.Largest();
    // With margins of 600 the limits are -1446 and 1446: a highest code of 1500 is saturated, and
    // one of 2046 is at the end.
    const auto [low, high] = CodeLimits();
    const auto among = [&](auto is_bad) { return is_bad(west_) || is_bad(east_); };
    const bool saturated =
        among([&](const Range& it) { return it.min < low || it.max > high || it.min == it.max; });
    const bool at_the_end =
        among([](const Range& it) { return it.min <= -lastCode || it.max >= lastCode; });
    // Only the count starts over; the ranges stay readable until Restart, which has to come before
    // the next run.
    sample_ = 0;
    if (!saturated) return Result::sound;
    return at_the_end ? Result::at_the_end : Result::saturated;
}
