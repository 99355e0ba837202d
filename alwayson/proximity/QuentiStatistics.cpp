/*
 * Turns the service's measurements and events into two-word messages, a key and a number, for the
 * analytics extension. Distributions go out as fixed-point values and counters as plain
 * increments. Failures to push or count are logged and dropped, so that they never disturb a scan;
 * only flush() hands its result back.
 */
#include "alwayson/proximity/QuentiStatistics.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/proximity/log.h"
#include "arch/saturate.h"

OSPRYResult QuentiStatistics::send(std::uint32_t command, Key key, std::uint32_t number) {
    const std::uint32_t words[] = {key, number};
    return OSPRY_service_control(extension_.service->record, command, words, sizeof words);
}

void QuentiStatistics::push(Key key, float value) {
    // 16 fraction bits: 1.5 becomes 98304, and -2 becomes 0xFFFE0000 in two's complement. Values
    // from 65536 up saturate.
    const float fixed = value * 65536;
    // Only a drift can be negative. A time may need all bits.
    const auto number = fixed < 0 ? static_cast<std::uint32_t>(arch::saturate<std::int32_t>(fixed))
                                  : arch::saturate<std::uint32_t>(fixed);
    if (const OSPRYResult result = send(OSPRYCobdExtension::gather_bucket, key, number))
        QUENTI_LOG(error, "Cobd push distribution failed : 0x%X", result);
}

void QuentiStatistics::increment(Key key) {
    if (const OSPRYResult result = send(OSPRYCobdExtension::gather_sum, key, 1))
        QUENTI_LOG(error, "Cobd increment failed : 0x%X", result);
}

void QuentiStatistics::push(const QuentiDetector::Events& events) {
    if (events.noisyScan) increment(noisy_scan);
    if (events.quietLatch) increment(quiet_latch);
    if (events.otherLatch) increment(other_latch);
    if (events.resetRequested) increment(filter_reset);
    // In the order of events.samples, which differs from that of the enum, so the key can't be
    // computed from the index.
    constexpr Key keys[] = {plain_samples, plain_samples_before_outlier, corrected_samples,
                            corrected_samples_before_outlier};
    for (std::size_t i = 0; i < std::size(keys); ++i)
        if (events.samples[i]) push(keys[i], *events.samples[i]);
}

OSPRYResult QuentiStatistics::flush() {
    const OSPRYResult result =
        OSPRY_service_control(extension_.service->record, OSPRYCobdExtension::flush_all);
    if (result != OSPRY_OK) QUENTI_LOG(error, "Cobd flush failed : 0x%X", result);
    return result;
}
