/*
 * Merges the clients' wishes into one period and latency for the sensor, and hands its samples out
 * to them. A sample goes from publish through the virtual pass, which may add a second version of
 * it, to deliver, which checks who is due, adds the dither and sends the reports. Due times are
 * kept half a sensor period early, and the earliest of them is cached in earliest_due_. Whatever
 * changes a due time or a period has to set that cache back to unknown.
 */
#include "alwayson/OSPRY/sensors/SensorController.h"

#include "alwayson/OSPRY/core/utilities.h"
#include "alwayson/OSPRY/sensors/UmbelSensor.h"

namespace {
/// Soon after the start, half of a slow sensor's period reaches back beyond time 0.
std::uint64_t earlier_by(std::uint64_t time, std::uint64_t span) {
    return time - std::min(time, span);
}
} // namespace

// --- the clients' wishes ----------------------------------------------------------------------

std::uint32_t SensorController::effectivePeriod() {
    if (mode == SensorTestMode::no_clients || mode == SensorTestMode::suspended) return 0;
    if (mode == SensorTestMode::host_only) return clients.query(Value::period, primaryClient);
    return minimumInterval();
}

// A client can't be served more often than its period, so a period of 20000 with a latency of 5000
// counts as 20000. Clients that gave no latency are left out; when none gave one, the shortest
// period is used.
std::uint32_t SensorController::effectiveLatency() {
    std::optional<std::uint32_t> least;
    for (const SensorClient& client : clients.taken())
        if (client.period != 0 && client.latency != 0)
            least = std::min(least.value_or(UINT32_MAX), std::max(client.period, client.latency));
    return least ? *least : minimumInterval();
}

void SensorController::setClientPeriod(std::uint32_t period, const void* owner) {
    if (!owner) return;
    SensorClient& client = clients.findOrTake(owner);
    client.period = period;
    client.tolerance = service_.samplePeriod();
    // The due time already lies in the past, so the next sample goes to this client without
    // waiting a period.
    client.due = earlier_by(OSPRY_get_current_timestamp(), client.tolerance / 2);
    earliest_due_ = unknown;
}

void SensorController::servicePeriodChanged(std::uint32_t period) {
    earliest_due_ = unknown;
    for (SensorClient& client : clients.taken()) {
        if (client.period == 0) continue;
        // Adding half the old tolerance restores the exact due time before half the new period is
        // taken off. An exact time of 100000 is held as 95000 at a period of 10000, and becomes
        // 99000 at 2000.
        client.due = earlier_by(client.due + client.tolerance / 2, period / 2);
        client.tolerance = period;
    }
}

// --- delivery ---------------------------------------------------------------------------------

void SensorController::copySample(Sample& to, const OSPRYReportHeader& header,
                                  OSPRYPieces payload) {
    const std::size_t length = OSPRY_iovec_length(payload);
    // The payload goes into a fixed buffer on the stack, so a longer one stops the firmware rather
    // than being cut short.
    if (length > sizeof to.payload) OSPRY_abort("SensorController", 474, length);
    to.header = header;
    to.header.payloadSize = static_cast<std::uint32_t>(OSPRY_iovec_copy(to.payload, payload));
}

void SensorController::copyAsRaw(Sample& to, const Sample& from) {
    to.header = from.header;
    to.header.type = zeph::report::raw_acceleration;
    OSPRY_copy(to.payload, from.payload, from.header.payloadSize);
}

OSPRY_SAMPLE_PATH void SensorController::publish(const OSPRYReportHeader& header,
                                                 OSPRYPieces payload, bool forced,
                                                 std::uint32_t flags) {
    // The second slot stays unset until pass fills it, so only as many samples as pass hands on
    // may be read.
    Sample samples[2];
    copySample(samples[0], header, payload);
    pass(samples, forced, flags);
}

void SensorController::pass(std::span<Sample, 2> samples, bool forced, std::uint32_t flags) {
    const bool is_acceleration = samples[0].header.type == zeph::report::acceleration;
    if (is_acceleration) copyAsRaw(samples[1], samples[0]);
    deliver(samples.first(is_acceleration ? 2 : 1), forced, flags);
}

std::uint64_t SensorController::earliestDue() {
    // The unknown value is also the largest one, so the search can start from it. With no active
    // client it stays unknown, and every sample that isn't forced is dropped.
    if (earliest_due_ != unknown) return earliest_due_;
    for (const SensorClient& client : clients.taken())
        if (client.period != 0) earliest_due_ = std::min(earliest_due_, client.due);
    return earliest_due_;
}

std::int32_t SensorController::ditherAmplitude() const {
    return service_.convertCounts(static_cast<std::int32_t>(ditherLevel));
}

/// Noise of about a count hides the chip's own pattern of errors, by which a device could be told
/// from all others.
OSPRY_SAMPLE_PATH void SensorController::dither(std::span<Sample> samples) const {
    const std::uint16_t type = samples[0].header.type;
    if (type != zeph::report::raw_acceleration &&
        (type < zeph::report::rotation || type > zeph::report::magnetic_field))
        return;
    const std::int32_t amplitude = ditherAmplitude();
    if (amplitude == INT32_MAX) OSPRY_abort("SensorController", 289);

    const bool replaces = mode == SensorTestMode::dither;
    // An amplitude of 4 gives a reach of 3 and a bound of 7; draws from 0 to 6 become -3 to 3 once
    // the reach is taken off. Amplitudes of 0 and 1 both give a reach of 0.
    const auto reach = static_cast<std::uint32_t>(std::max(amplitude, 1) - 1);
    // A fixed dither is the amplitude itself, once the reach has been taken off.
    const std::uint32_t fixed = static_cast<std::uint32_t>(amplitude) + reach;
    const auto [x, y, z] = replaces && ditherKind == 0 ? std::array{fixed, fixed, fixed}
                                                       : OSPRY_random_uniform_3(2 * reach + 1);
    // A mask of 0 drops the measured value, leaving only the dither. The sum is done unsigned so
    // that an overflow wraps instead of being undefined.
    const std::uint32_t kept = replaces ? 0 : ~0u;
    const auto with = [=](std::int32_t value, std::uint32_t noise) {
        return static_cast<std::int32_t>((static_cast<std::uint32_t>(value) & kept) + noise -
                                         reach);
    };
    // Both versions of a sample get the same three draws, so the noise doesn't change the
    // difference between them.
    for (Sample& sample : samples) {
        zeph::AxisSample& axes = sample.axes();
        axes.x = with(axes.x, x);
        axes.y = with(axes.y, y);
        axes.z = with(axes.z, z);
    }
}

OSPRY_SAMPLE_PATH void SensorController::deliver(std::span<Sample> samples, bool forced,
                                                 std::uint32_t flags) {
    const std::uint64_t time = samples[0].header.timestamp;
    // This test comes before the dither, so no random numbers are drawn for a sample that nobody
    // is due for.
    if (!forced && time < earliestDue()) return;
    dither(samples);

    const auto report_of = [&](const Sample& sample) {
        return OSPRYReport{
            service_.record, &sample.header, {sample.payload, sample.header.payloadSize}, flags};
    };
    // With a single sample both entries describe the same one, and the size passed on below keeps
    // the second from being sent.
    const OSPRYReport reports[] = {report_of(samples.front()), report_of(samples.back())};
    const bool waits_for_due = (options & only_when_due) && !(flags & OSPRY_report::wake);
    for (SensorClient& client : clients.taken()) {
        if (!forced) {
            // A client without a period is skipped unless it has cleared periodic, in which case
            // it takes whatever gets this far. For the others, a period of 20000 at a tolerance of
            // 5000 makes a sample at 100000 set the next due time to 117500.
            if (client.period == 0 ? client.periodic : waits_for_due && time < client.due) continue;
            // Half a sample early, so that jitter doesn't cost a whole one.
            client.due = time + client.period - client.tolerance / 2;
            earliest_due_ = unknown;
        }
        if (client.owner == primaryClient) ++primaryDeliveries;
        OSPRY_service_deliver({reports, samples.size()}, client.owner);
    }
}

// --- the gyroscope's and the accelerometer's --------------------------------------------------

void ShiftedSensorController::pass(std::span<Sample, 2> samples, bool forced, std::uint32_t flags) {
    // The time is shifted before delivery, so the due test and the clients both see the corrected
    // one.
    if (samples[0].header.type == zeph::report::rotation) samples[0].header.timestamp -= delay;
    deliver(samples.first(1), forced, flags);
}

std::uint32_t FilteredSensorController::effectivePeriod() {
    std::uint32_t period = SensorController::effectivePeriod();
    if (period == 0) return 0;
    // With the clamp, a wish for 20000 becomes 1250, which also lets the filters run; a wish for
    // 500 stays as it is.
    if (options & clamp_to_filter) period = std::min(period, filter_period);
    // This has to look at the option before it is updated below: filters that were off start
    // afresh, without inputs from before the gap.
    if (!(options & filter_active)) resetFilters();
    setOption(filter_active, period <= filter_period && (options & filter_enabled));
    return period;
}

void FilteredSensorController::resetFilters() {
    for (LowPassFilter* const filter : {&x_, &y_, &z_})
        filter->reset();
}

OSPRY_SAMPLE_PATH void FilteredSensorController::pass(std::span<Sample, 2> samples, bool forced,
                                                      std::uint32_t flags) {
    Sample &raw = samples[0], &filtered = samples[1];
    if (raw.header.type != zeph::report::acceleration)
        return deliver(samples.first(1), forced, flags);
    // The raw version stays in the first slot because it is the one sent alone while the filters
    // settle. The copy takes the acceleration type, and keeps the unfiltered values if the filters
    // are skipped.
    copyAsRaw(filtered, raw);
    raw.header.type = zeph::report::raw_acceleration;
    filtered.header.type = zeph::report::acceleration;

    zeph::AxisSample& axes = filtered.axes();
    if (axes.index == axes.sample && service_.isCalibrated() && (options & filter_active)) {
        axes.x = x_.step(axes.x);
        axes.y = y_.step(axes.y);
        axes.z = z_.step(axes.z);
        // The three filters are stepped and reset together, so one speaks for all. The first eight
        // samples go out raw only; the ninth brings the filtered version too.
        if (!x_.hasSettled()) return deliver(samples.first(1), forced, flags);
    }
    deliver(samples, forced, flags);
}
