/*
 * Keeps a ring of what the last frames cost and sums it over the window of a limit.
 * updateDataRateLimitsBuffer moves the windows' end and books a frame's bits; BitsWithin counts
 * back from that end, so a frame must be booked before it shows in the sum. Times are 32-bit
 * ticks, whose unsigned differences stay right across the wrap.
 */
#include "encoder/ratecontrol/data_rate_limits.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr double ticksPerSecond = 10000;

/// Wraps around. Frames that were on their way at a reset have a time before 0.
std::uint32_t Ticks(double seconds) {
    return static_cast<std::uint32_t>(
        static_cast<std::int64_t>(std::fmod(seconds * ticksPerSecond, 0x1p32)));
}
} // namespace

void DataRateLimits::Set(const float seconds[2], const float bits[2]) {
    for (std::uint32_t i = 0; i < 2; ++i)
        limits[i] = {seconds[i], bits[i]};
}

void DataRateLimits::updateDataRateLimitsBuffer(std::uint32_t bits, double seconds) {
    latestSeconds = std::max(latestSeconds, seconds);
    if (bits == 0) return;
    const float longest = std::max(limits[0].seconds, limits[1].seconds);
    const std::uint32_t spacing =
        arch::saturate<std::uint32_t>(longest * ticksPerSecond / (size - 1));
    const std::uint32_t time = Ticks(seconds);
    Record& last = records[newest];
    // The distance counts both ways, as a B frame is shown before frames coded earlier. For 8 s
    // the spacing is 80000 / 480 = 166 ticks: 60 frames a second get a record each, at 120 two
    // share one.
    if (last.bits && std::min(time - last.time, last.time - time) < spacing) {
        last.bits += bits;
        return;
    }
    newest = (newest + 1) % size;
    records[newest] = {bits, time};
}

std::uint64_t DataRateLimits::BitsWithin(const Limit& limit) const {
    const std::uint32_t time = Ticks(latestSeconds);
    const std::uint32_t duration = arch::saturate<std::uint32_t>(limit.seconds * ticksPerSecond);
    std::uint64_t sum = 0;
    for (const Record& record : records)
        if (time - record.time < duration) sum += record.bits;
    return sum;
}
