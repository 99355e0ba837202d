/*
 * Turns barometer samples into floors and metres climbed, published once per pass of the
 * pedometer. Samples are corrected for acceleration and filtered as they come; each pass then adds
 * the change of altitude to the sums, except in a vehicle. The smoothed elevation lags behind, so
 * passes wait in fPendingTimes until both it and the step count are known for their time. Activity
 * records decide when the barometer may rest.
 */
#include "alwayson/motion/elevation/VQElevationTracker.h"

#include "alwayson/motion/core/VQOspryServiceInterface.h"
#include "arch/saturate.h"

void VQElevationTracker::start(RunLoop* loop, VQModuleHost& service) {
    using Self = VQElevationTracker;
    fService = &service;
    if (!VQOspryServiceInterface{}.findService(VQ_barometer)) return;
    fPressure.subscribe<&Self::processPressure>(this, loop);
    fActivity.subscribe<&Self::motionStateChanged>(this, loop);
    fStepClient.subscribe<&Self::processSteps>(this, loop);
    fSubscribers.subscribeFunction<&Self::subscribersChanged>(VQ_channels.elevation, this, loop);
    // Only the activity is activated here; the barometer and the steps wait for setActive().
    fActivity.activate();
}

void VQElevationTracker::processCommand(const VQCommand& command) {
    if (command.opcode() == vq::Opcode::activity_session)
        fActivityClass = command.as<vq::ActivitySession>().type;
    if (command.opcode() != vq::Opcode::pressure_compensation) return;
    const VQVector coefficients = command.as<vq::PressureCompensation>().pascalPerG;
    // Unusable coefficients leave the former ones in force.
    if (!is_usable(coefficients)) return VQ_log_unusable(command.opcode());
    fPascalPerG = coefficients;
}

void VQElevationTracker::setActive(bool on) {
    const bool has_subscribers = VQ_channels.elevation.countActive() != 0;
    // Turning on needs a subscriber, turning off doesn't. A call that changes nothing must end
    // here, or it would throw away the running filter.
    if (on == fPressure.isActive() || (on && !has_subscribers)) return;
    fFilter = {};
    fLastAltitude.reset(); // the weather goes on meanwhile
    fRecord.flags |= has_subscribers ? VQFloorEpisode::turned_on : VQFloorEpisode::turned_off;
    fRecord.pressureSpread = -1;
    on ? fPressure.resume() : fPressure.deactivate();
    fStepClient.set(on);
}

void VQElevationTracker::motionStateChanged() {
    const VQActivityRecord activity = fActivity.read();
    // fSuspended still belongs to the record before this one, so after a vehicle, rest can begin
    // with the second record at the earliest.
    if (!(activity.word & vq::word::at_rest) || fSuspended)
        fRestingSince.reset();
    else if (!fRestingSince)
        fRestingSince = activity.time;
    const bool sleeps =
        fRestingSince && vq::age(activity.time, *fRestingSince) >= 60 * vq::one_second;
    if (sleeps) fRecord.temperature = fRecord.no_temperature;
    setActive(!sleeps);
    fSuspended = activity.word & vq::word::vehicle_group;
}

// --- pressure ---------------------------------------------------------------------------------

/// The barometer's membrane has a weight. Nothing while the accelerometer's samples are yet to
/// come.
std::optional<float> VQElevationTracker::accelerationError(std::uint64_t time) const {
    const VQWindowSet& samples = fAccel.at100;
    const std::uint64_t period = fAccel.measuredPeriod;
    // With no period measured there is nothing to look up, and the pressure goes uncorrected.
    if (period == 0 || time == 0) return 0;
    if (time >= samples.time + period) return std::nullopt;
    // Rounds up, to find the last acceleration that isn't later than the pressure. With the newest
    // at 1000 and a period of 10, a time of 975 gives 34 / 10 = 3, the sample at 970. The check
    // above keeps the difference from going below zero.
    const std::uint64_t back = (samples.time + period - 1 - time) / period;
    return back < samples.size() ? dot(fPascalPerG, samples.newest(back)) : 0;
}

void VQElevationTracker::processPressure() {
    // Looks at the sample without taking it. If its acceleration is yet to come, it stays in the
    // queue for the next call.
    while (const auto sample = fPressure.readNext(false)) {
        const auto error = accelerationError(sample->time);
        if (!error) return;
        fPressure.readNext();
        fRecord.temperature = arch::saturate<std::int16_t>(sample->temperature * 10);
        if (!fFilter.add(sample->pressure - *error, sample->time)) continue;
        // The largest spread since the last published record; -1 stands for none.
        fRecord.pressureSpread = std::max(fRecord.pressureSpread, fFilter.fSpread);
        fPressures.add(fFilter.fOutput->value);
        VQ_channels.filteredPressure.publish(*fFilter.fOutput);
    }
}

// --- each pass of the pedometer ---------------------------------------------------------------

void VQElevationTracker::processSteps() {
    // Catches up on samples that were waiting for their acceleration, so that this pass sees the
    // latest pressure.
    processPressure();
    if (fFilter.fOutput) {
        const float altitude = VQ_altitude_at(fFilter.fOutput->value);
        // The first altitude after a pause is compared with itself and gives no change.
        // fLastAltitude also follows during a ride, so the height of the ride isn't added at its
        // end.
        const float change = altitude - std::exchange(fLastAltitude, altitude).value_or(altitude);
        if (!fSuspended) {
            (change > 0 ? fAscended : fDescended) += std::fabs(change);
            // What is remembered is the net of the counted changes, not the altitude, so rides and
            // pauses leave no jump in it.
            remember(fStepClient.read(),
                     {static_cast<float>(fAscended - fDescended), fFilter.fOutput->time});
        }
    }
    constexpr std::int32_t climbing_classes[] = {0, 15, 17, 24};
    if (std::ranges::count(climbing_classes, fActivityClass) == 0)
        fRecord.flags |= VQFloorEpisode::other_activity;
    if (fSuspended) fRecord.flags |= VQFloorEpisode::suspended;

    while (!fPendingTimes.empty()) {
        const std::uint64_t time = fPendingTimes.oldest();
        const auto elevation = fSmoothed.valueAt(time);
        const auto steps = fStepHistory.stepsAt(time);
        // Stops at the first time that isn't ready, as the episode and the gain need their passes
        // in order.
        if (!elevation || !steps) break;
        fEpisode.update(time, fRecord.flags);
        fGain.update(*elevation, *steps);
        fPendingTimes.pop();
    }
    fRecord.floorsUp = fEpisode.floors(1);
    fRecord.floorsDown = fEpisode.floors(-1);
    fRecord.centimetresUp = fGain.gain();
    // The way down is the plain sum of all falls, whereas the way up has passed the test for steps
    // and a sure rise.
    fRecord.centimetresDown = arch::saturate<std::uint32_t>(fDescended * 100);
    fRecord.direction = static_cast<std::int8_t>(fEpisode.direction());
    fRecord.meanPressure = std::exchange(fPressures, {}).mean();
    VQ_channels.elevation.publish(fRecord);
    fRecord.pressureSpread = -1;
    fRecord.flags = 0;
    reportState();
}

void VQElevationTracker::remember(const VQStepRecord& steps, VQTimedValue elevation) {
    // The time also stands still when the filter has had no new output since the last pass. The
    // buffer then starts over, and no smoothed value comes until it is full again.
    if (!fElevationBuffer.empty() && fElevationBuffer.newest().time >= elevation.time) {
        VQ_log("fElevationBuffer timestamp did not move forward, timestamp, %llu", elevation.time);
        fElevationBuffer.clear();
    }
    // Steps and elevations are matched by time, so a step record that doesn't move forward makes
    // the pending times useless too.
    if (!fStepHistory.empty() && fStepHistory.newest().time >= steps.time) {
        VQ_log("fStepHistory timestamp did not move forward, timestamp, %llu", steps.time);
        fElevationBuffer.clear();
        fStepHistory.clear();
        fPendingTimes.clear();
    }
    fStepHistory.push(steps);
    fPendingTimes.push(steps.time);
    fElevationBuffer.push(elevation);
    if (!fElevationBuffer.full()) return;

    // The mean without the two extremes, at the buffer's middle.
    float sum = 0, least = FLT_MAX, most = -FLT_MAX;
    for (const VQTimedValue& each : fElevationBuffer)
        sum += each.value, least = std::min(least, each.value), most = std::max(most, each.value);
    const std::uint64_t middle = fElevationBuffer[fElevationBuffer.capacity / 2].time;
    if (!fSmoothed.empty() && fSmoothed.newest().time >= middle) fSmoothed.clear();
    // With five values 1, 2, 9, 3 and 2, the sum of 17 less 1 and 9 is 7, and a third of that is
    // 2.33: the outlier is gone.
    fSmoothed.push({(sum - least - most) / (fElevationBuffer.capacity - 2), middle});
}

void VQElevationTracker::reportState() {
    // The direction is remembered only while reports are configured, since the exchange isn't
    // reached otherwise.
    if (!fService->fConfiguration.reportElevationState ||
        std::exchange(fReportedDirection, fEpisode.direction()) == fEpisode.direction())
        return;
    const std::uint64_t now = OSPRY_get_current_timestamp();
    fService->send(
        vq::ElevationStateReport{.start = now, .end = now, .direction = fReportedDirection});
    // The report has been sent in any case; this only limits waking the host to once in 180
    // seconds. Zero in fLastWake means that it hasn't been woken yet.
    if (fService->isHostAwake() || (fLastWake != 0 && now - fLastWake < 180 * vq::one_second))
        return;
    fLastWake = now;
    fService->wakeAP(VQModuleHost::WakeReason::elevation);
}
