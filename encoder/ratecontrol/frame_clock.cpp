/*
 * Turns time stamps into seconds for each frame and into a smoothed rate and duration. Arrived
 * puts a frame's stamp into a small ring, in display order; Measure later takes two neighbours
 * from it, so both must still be there. Where stamps are missing, time goes on by one frame at the
 * current rate.
 */
#include "encoder/ratecontrol/frame_clock.h"

#include "arch/saturate.h"

void FrameClock::Start(float expectedRate) {
    *this = FrameClock();
    rate = expectedRate;
}

void FrameClock::Arrived(std::uint32_t frame, std::uint64_t pts, std::int32_t timescale) {
    double step = 1 / static_cast<double>(rate);
    if (timescale > 0 && timescale == latest.timescale)
        step = static_cast<double>(static_cast<std::int64_t>(pts - latest.pts)) / timescale;
    else if (timescale > 0 && latest.timescale > 0)
        step = static_cast<double>(pts) / timescale -
               static_cast<double>(latest.pts) / latest.timescale;

    latest = {pts, timescale, latest.seconds + (step > 0 ? step : 0)};
    slots[frame % slotCount] = latest;
    hasTimestamps = timescale > 0;
}

void FrameClock::Measure(std::uint32_t frame, std::int32_t timescale) {
    if (timescale <= 0 || frame == 0 || duration == 0) { // nothing to measure by
        duration = averageDuration = static_cast<float>(timescale) / rate;
        unit = timescale;
        return;
    }

    const Slot& current = slots[frame % slotCount];
    const Slot& previous = slots[(frame - 1) % slotCount];
    if (current.timescale <= 0 || previous.timescale <= 0) return;

    // Durations are in ticks: with a new unit the old ones change too. The unit is that of the last
    // measurement, not of the frame before: frames are measured in coding order, some of them
    // twice.
    const float newTicks = static_cast<float>(current.timescale) / unit;
    unit = current.timescale;
    const double ticks =
        current.timescale == previous.timescale
            ? static_cast<double>(static_cast<std::int64_t>(current.pts - previous.pts))
            : static_cast<double>(current.pts) -
                  static_cast<double>(current.timescale) * previous.pts / previous.timescale;
    // The average goes over to the new unit before it is blended: from 1000 to 90000 ticks a
    // second, 33 becomes 2970. If time did not advance, the last duration is converted too and the
    // rate stays.
    averageDuration *= newTicks;
    if (ticks <= 0) {
        duration *= newTicks;
        return;
    }
    duration = static_cast<float>(ticks);
    averageDuration = 0.5f * duration + 0.5f * averageDuration;
    const float measured = static_cast<float>(current.timescale / ticks);
    // Frame 1 replaces the expected rate at once. Later measurements count half: 30 before and 20
    // measured give 25.
    rate = frame == 1 ? measured : 0.5f * measured + 0.5f * rate;
}

float FrameClock::AverageDuration(std::int32_t timescale) const {
    return unit > 0 ? averageDuration * (static_cast<float>(timescale) / unit) : 0;
}

void FrameClock::TruncateRate() {
    // A rate below 1 would become 0, and Arrived and Measure divide by it.
    if (rate >= 1) rate = static_cast<float>(arch::saturate<std::int32_t>(rate));
}
