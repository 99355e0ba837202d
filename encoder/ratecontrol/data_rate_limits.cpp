#include "encoder/ratecontrol/data_rate_limits.h"

#include <algorithm>
#include <cmath>

#include "arch/saturate.h"

namespace {
constexpr double ticksPerSecond = 10000;

// Wraps around. Frames that were on their way at a reset have a time before 0.
uint32_t Ticks(double seconds) {
    return static_cast<uint32_t>(static_cast<int64_t>(std::fmod(seconds * ticksPerSecond, 0x1p32)));
}
} // namespace

void DataRateLimits::Set(const float seconds[2], const float bits[2]) {
    for (uint32_t i = 0; i < 2; ++i)
        limits[i] = {seconds[i], bits[i]};
}

void DataRateLimits::updateDataRateLimitsBuffer(uint32_t bits, double seconds) {
    latestSeconds = std::max(latestSeconds, seconds);
    if (bits == 0) return;
    const float longest = std::max(limits[0].seconds, limits[1].seconds);
    const uint32_t spacing = arch::saturate<uint32_t>(longest * ticksPerSecond / (size - 1));
    const uint32_t time = Ticks(seconds);
    Record& last = records[newest];
    if (last.bits && std::min(time - last.time, last.time - time) < spacing) {
        last.bits += bits;
        return;
    }
    newest = (newest + 1) % size;
    records[newest] = {bits, time};
}

uint64_t DataRateLimits::BitsWithin(const Limit& limit) const {
    const uint32_t time = Ticks(latestSeconds);
    const uint32_t duration = arch::saturate<uint32_t>(limit.seconds * ticksPerSecond);
    uint64_t sum = 0;
    for (const Record& record : records)
        if (time - record.time < duration) sum += record.bits;
    return sum;
}
