#include "encoder/ratecontrol/data_rate_limits.h"

#include <algorithm>

#include "encoder/ratecontrol/numbers.h"

namespace {
constexpr double ticksPerSecond = 10000;

uint32_t Ticks(double seconds) {
    return static_cast<uint32_t>(static_cast<uint64_t>(seconds * ticksPerSecond));
}
} // namespace

void DataRateLimits::Set(const float seconds[2], const float bits[2]) {
    for (uint32_t i = 0; i < 2; ++i)
        limits[i] = {seconds[i], bits[i]};
}

void DataRateLimits::Add(uint32_t bits, double now) {
    const float longest = std::max(limits[0].seconds, limits[1].seconds);
    const uint32_t spacing = toUnsigned(longest * ticksPerSecond / (size - 1));
    const uint32_t time = Ticks(now);
    if (records[newest].bits && time - records[newest].time < spacing) {
        records[newest].bits += bits;
        return;
    }
    newest = (newest + 1) % size;
    records[newest] = {bits, time};
}

uint64_t DataRateLimits::BitsWithin(const Limit& limit, double now) const {
    const uint32_t time = Ticks(now);
    const uint32_t duration = toUnsigned(limit.seconds * ticksPerSecond);
    uint64_t sum = 0;
    for (const Record& record : records)
        if (time - record.time < duration) sum += record.bits;
    return sum;
}
