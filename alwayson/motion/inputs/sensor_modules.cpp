/*
 * Turns the sensor services' reports into samples on shared channels. Each module registers its
 * data callback first and gives up if that fails; the compass then runs all the time, while the
 * others follow the number of active readers on their channel. Pressure is corrected for
 * temperature and slowed down at rest. VQGyroHub measures the interval of its samples to fit its
 * filter to it. The locks guard what both data callbacks and commands change.
 */
#include "alwayson/motion/inputs/sensor_modules.h"

#include <string_view>

// --- pressure ---------------------------------------------------------------------------------

void VQPressureModule::start(RunLoop* loop, VQModuleHost&) {
    using Self = VQPressureModule;
    if (!fPressure.registerDataCallback<&Self::dataCallback>(VQ_barometer, this)) return;
    const auto part = fPressure.getProperty<std::array<char, 16>>(zeph::property::model);
    // Settled before activityChanged is subscribed. Parts with this prefix stay at the fast rate
    // for as long as there is demand.
    fRateControl = !std::string_view(part.data(), part.size()).starts_with("Bosch-K");
    fDemand.subscribeFunction<&Self::demandChanged>(VQ_channels.pressure, this, loop);
    fActivity.subscribe<&Self::activityChanged>(this, loop);
    fActivity.activate();
    fFit.attach();
}

void VQPressureModule::dataCallback(const OSPRYReport& report) {
    if (report.header->type != zeph::report::event) return;
    const auto sample = OSPRYRequest{.data = report.payload}.read<zeph::PressureSample>();
    const float temperature = static_cast<float>(sample.temperature) * 0x1p-16f;
    // 16 fractional bits, and a factor of 1000: a raw 6,553,600 is 100, published as 100,000
    // before the corrections.
    const float pressure = static_cast<float>(sample.pressure) * (1000 * 0x1p-16f);
    const vq::PressureBiasFit fit = fFit.read();
    // Above the limit the drift stays at what it is there: with a coefficient of 2 and a limit of
    // 40, 30 degrees give 60 and 45 give 80.
    const float drift =
        fit.fMedianTemperatureOffsetCoefficient * std::min(temperature, fit.temperatureLimit);
    VQ_channels.pressure.publish({fit.fPressureMedToc_FactoryTemp + (pressure - drift), temperature,
                                  report.header->timestamp});
}

void VQPressureModule::demandChanged() {
    const bool has_demand = VQ_channels.pressure.countActive() != 0;
    // Only the step between no reader and some counts, so a further reader doesn't undo the slow
    // rate.
    if (has_demand != (fRateState != Rate::off)) setRate(has_demand ? Rate::fast : Rate::off, 0);
}

void VQPressureModule::activityChanged() {
    if (!fRateControl || fRateState == Rate::off) return;
    const VQActivityRecord record = fActivity.read();
    const Rate fitting = record.isStationary() ? Rate::slow : Rate::fast;
    // fRateSince is when a record last agreed with the current rate, and 0 starts the wait afresh.
    // At the slow rate, with the last stationary record at 10 s, movement at 11 s changes nothing,
    // but at 12.5 s it has outlasted the 2 s and brings the fast rate.
    if (fRateSince == 0 || fRateState == fitting) fRateSince = record.time;
    const std::uint64_t patience = (fitting == Rate::fast ? 2 : 5) * vq::one_second;
    if (vq::age(record.time, fRateSince) > patience) setRate(fitting, record.time);
}

void VQPressureModule::setRate(Rate rate, std::uint64_t since) {
    fRateState = rate;
    fRateSince = since;
    fPressure.setPropertyU32(rate == Rate::fast ? 40'000 : rate == Rate::slow ? 1'000'000 : 0);
}

// --- compass ----------------------------------------------------------------------------------

void VQCompassModule::start(RunLoop*, VQModuleHost& service) {
    fService = &service;
    if (!fCompass.registerDataCallback<&VQCompassModule::dataCallback>(VQ_compass, this)) return;
    // Samples are compared with the attitude of now, so they can't wait for a host's batches.
    fCompass.setProperty(zeph::property::latency, 10'000);
    fCompass.setPropertyU32(10'000);
}

void VQCompassModule::processCommand(const VQCommand& command) {
    if (command.opcode() != vq::Opcode::reset_field_extremes) return;
    const kor_lock_guard guard(fLock);
    fExtremes = {};
}

void VQCompassModule::dataCallback(const OSPRYReport& report) {
    constexpr std::uint32_t half_an_hour = 180'000; // samples
    const auto sample = VQ_sample_of(report, zeph::report::magnetic_field);
    if (!sample) return;
    VQ_channels.compass.publish(*sample);

    const kor_lock_guard guard(fLock);
    const float strength = length(sample->value);
    fExtremes = {std::min(fExtremes.least, strength), std::max(fExtremes.most, strength),
                 (fExtremes.samples + 1) % half_an_hour};
    // The count wraps to 0 at the 180,000th sample, 10 ms apart. Only the count starts over: the
    // extremes last until the host resets them.
    if (fExtremes.samples == 0)
        fService->send(vq::FieldExtremesReport{.most = fExtremes.most, .least = fExtremes.least});
}

// --- gyroscope --------------------------------------------------------------------------------

void VQGyroHub::start(RunLoop* loop, VQModuleHost& service) {
    fService = &service;
    if (!fGyro.registerDataCallback<&VQGyroHub::dataCallback>(VQ_gyroscope, this)) return;
    fGyro.setProperty(zeph::property::periodic, 1);
    fGyro.setPropertyU32(0);
    fRate.subscribe<&VQGyroHub::rateRequested>(this, loop);
    fRate.activate();
    fDemand.subscribeFunction<&VQGyroHub::demandChanged>(VQ_channels.slowGyro, this, loop);
}

void VQGyroHub::processCommand(const VQCommand& command) {
    if (command.opcode() != vq::Opcode::reset_gyro_statistics) return;
    const kor_lock_guard guard(fLock);
    fIntervalSum = 0;
    fPeakRate = -1;
}

void VQGyroHub::demandChanged() {
    fGyro.setPropertyU32(VQ_channels.slowGyro.countActive() != 0 ? 20'000 : 0);
}

void VQGyroHub::rateRequested() {
    const std::uint32_t requested = fRate.read();
    const kor_lock_guard guard(fLock);
    if (requested == fInterval) return;
    if (requested != 0) return selectInterval(requested);
    // A request of 0 ends a run: the host gets its statistics, and the cleared time makes the next
    // sample a first one. fInterval and the filter's settings stay.
    fService->send(vq::GyroStatisticsReport{.runningTime = fIntervalSum, .peakRate = fPeakRate});
    fLastTime = 0;
}

// Called with fLock held. Picks the nearest standard interval and the borders within which it is
// kept: 4000 lies between 3750 and 7500, so it becomes 5000. The last border is above whatever
// passes the too_slow test, so the search ends inside the table.
void VQGyroHub::selectInterval(std::uint32_t measured) {
    constexpr std::uint32_t standard[] = {1000, 1250, 2500, 5000, 10'000, 20'000};
    constexpr std::uint32_t too_slow = 28'572, longest = 0xffff;
    if (measured == 0) {
        fLastTime = 0;
        return;
    }
    if (measured >= too_slow) {
        fInterval = measured, fShortest = too_slow - 1, fLongest = longest;
        fFilter = {period, period, 0};
        return;
    }
    const auto border = [&](std::size_t i) {
        return i + 1 < std::size(standard) ? (standard[i] + standard[i + 1]) / 2 : longest;
    };
    std::size_t nearest = 0;
    while (measured >= border(nearest))
        ++nearest;
    // The same choice again keeps the filter, and with it what it has gathered so far.
    if (std::exchange(fInterval, standard[nearest]) == standard[nearest]) return;
    fShortest = nearest == 0 ? 0 : border(nearest - 1);
    fLongest = border(nearest);
    fFilter = {vq::seconds_in(fInterval), period, time_constant};
}

void VQGyroHub::dataCallback(const OSPRYReport& report) {
    auto sample = VQ_gyro_sample_of(report);
    const kor_lock_guard guard(fLock);
    if (!sample || sample->time < fLastTime) return;
    const bool is_first = fLastTime == 0;
    // A first sample has no interval, so 40,000 is assumed for the running time and no rate is
    // picked from it. Later gaps count for 65,535 at most. Until a rate is picked both limits are
    // 0, so the second sample leads to selectInterval.
    const auto interval = static_cast<std::uint32_t>(
        is_first ? 40'000 : std::min<std::uint64_t>(sample->time - fLastTime, 0xffff));
    if (is_first)
        fFilter.restart();
    else if (interval < fShortest || interval > fLongest)
        selectInterval(interval);
    fLastTime = sample->time;
    fIntervalSum += interval;
    fPeakRate = std::max(fPeakRate, length(sample->rate));

    if (const auto output = fFilter.feed(sample->rate))
        VQ_channels.slowGyro.publish({*output, sample->temperature, sample->time});
}

void VQGyroRawHub::start(RunLoop* loop, VQModuleHost&) {
    if (fGyro.registerDataCallback<&VQGyroRawHub::dataCallback>(VQ_gyroscope, this))
        fDemand.subscribeFunction<&VQGyroRawHub::demandChanged>(VQ_channels.gyro, this, loop);
}

void VQGyroRawHub::demandChanged() {
    // 5000 microseconds make the 200 samples a second that VQSampleBatcher takes as the full rate.
    fGyro.setPropertyU32(VQ_channels.gyro.countActive() != 0 ? 5000 : 0);
}

void VQGyroRawHub::dataCallback(const OSPRYReport& report) {
    if (const auto sample = VQ_gyro_sample_of(report)) VQ_channels.gyro.publish(*sample);
}
