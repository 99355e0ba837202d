/*
 * Follows rises and falls through two borrowed histories. A change over two periods opens an
 * episode; later updates extend it, turn it round or let it stall, and valueAt() decides whether
 * its height counts. Heights that count go into the tally for their direction.
 */
#include "alwayson/motion/elevation/VQFloorEpisode.h"

#include "arch/saturate.h"

namespace {
constexpr std::uint64_t floor_update_period = 2'560'000;
/// Metres over two periods. Once on the stairs, less will do.
constexpr float continuing_change = 0.5f, starting_change = 0.75f;
} // namespace

VQFloorEpisode::Point VQFloorEpisode::at(std::uint64_t time, std::uint64_t before) const {
    const std::uint64_t then = vq::age(time, before * floor_update_period);
    return {fElevations.valueAt(then).value_or(0), fSteps.stepsAt(then).value_or(0)};
}

void VQFloorEpisode::update(std::uint64_t time, std::uint16_t& flags) {
    const Point now = at(time);
    const float change = now.elevation - at(time, 2).elevation;
    if (fDirection == 0) {
        // The start is put 10.24 s back, because the change is measured over 5.12 s and may have
        // begun earlier.
        if (std::fabs(change) > starting_change) begin(change > 0 ? 1 : -1, at(time, 4));
        return;
    }
    ++fUpdates;
    const float onward = change * static_cast<float>(fDirection);
    if (onward > continuing_change) {
        fStalls = 0;
        if (const float value = valueAt(now, flags); value > floor_height)
            fLargestChange = std::max(fLargestChange, value);
    } else if (onward < -starting_change) {
        const Point turn = turningPoint(time);
        end(turn, flags);
        begin(-fDirection, turn);
    } else if (++fStalls >= 3) {
        // The third stall in a row closes the episode. Steps are taken from 7.68 s ago, so that
        // walking on the level since then can't pass for climbing.
        end({now.elevation, at(time, 3).steps}, flags);
        fDirection = 0;
    }
}

VQFloorEpisode::Point VQFloorEpisode::turningPoint(std::uint64_t time) const {
    Point extreme = at(time, 4);
    for (std::uint64_t before = 4; before-- > 0;)
        if (const Point point = at(time, before);
            (point.elevation - extreme.elevation) * static_cast<float>(fDirection) > 0)
            extreme = point;
    return extreme;
}

void VQFloorEpisode::begin(int direction, Point start) {
    fDirection = direction;
    fStart = start;
    fUpdates = 1;
    fStalls = 0;
}

/// The height that has been climbed up to that point; 0 when it doesn't count.
float VQFloorEpisode::valueAt(Point point, std::uint16_t& flags) const {
    const float height = std::fabs(point.elevation - fStart.elevation);
    const float seconds = vq::seconds_in(fUpdates * floor_update_period);
    const auto steps = static_cast<float>(static_cast<std::int32_t>(point.steps - fStart.steps));
    // Five updates and 2 m come first; speed and steps are judged after that. A rise of 3.4 m
    // needs more than 9.28 steps, a fall of 3.4 m more than 11.22.
    unsigned faults = (fUpdates <= 4 ? too_short : 0) | (height < 2 ? too_low : 0);
    if (faults == 0)
        faults = (height <= 0.12f * seconds ? too_slow : 0) |
                 (steps <= (fDirection > 0 ? 2.73f : 3.3f) * height ? too_few_steps : 0);
    flags |= faults;
    return faults != 0 || (flags & (suspended | other_activity)) ? 0 : height;
}

void VQFloorEpisode::end(Point point, std::uint16_t& flags) {
    // The largest height that counted survives a poor ending, such as a pause that makes the whole
    // too slow.
    const float change = std::max(valueAt(point, flags), fLargestChange);
    if (change > 0) (fDirection > 0 ? fUp : fDown).add(change);
    fLargestChange = 0;
}

void VQFloorEpisode::Tally::add(float change) {
    floors += arch::saturate<std::uint32_t>(change / floor_height);
    const float rest = std::fmod(change, floor_height);
    // 5.4 m is one floor and a rest of 2 m. That is over 1.7 m, so a second floor is counted and
    // the carry becomes -1.4 m.
    carry += rest;
    // More than half a floor is rounded up, unless a whole one is owed by then.
    if (rest > floor_height / 2 ? carry > 0 : carry > floor_height) {
        ++floors;
        carry -= floor_height;
    }
}

// end() adds at least the height used here, so closing an episode doesn't lower the count.
std::uint32_t VQFloorEpisode::floors(int direction) const {
    return (direction > 0 ? fUp : fDown).floors +
           (direction == fDirection ? arch::saturate<std::uint32_t>(fLargestChange / floor_height)
                                    : 0);
}
