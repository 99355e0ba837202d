/*
 * Fuses accelerometer, gyroscope and compass into an attitude for each attached client, and
 * publishes it at the gyroscope's pace. Samples go through the shared fSource and fCompassInput,
 * from which the clients' filters update themselves. updateState derives the accelerometer's and
 * the compass's state from all clients' wishes, while processAccel switches the gyroscope, also by
 * the motion it sees. The bias and the calibration arrive through callbacks and are kept for
 * clients that attach later. Status flags gather in an attachment until its next sample is
 * published.
 */
#include "alwayson/motion/device_motion/VQOspryDMProvider.h"

#include "alwayson/motion/core/VQOspryServiceInterface.h"

void VQOspryDMProvider::start(RunLoop* loop, VQModuleHost&) {
    using Self = VQOspryDMProvider;
    fCompassLimit = VQ_compass_limit();
    fBias.subscribe<&Self::locked<&Self::biasChanged>>(this, loop);
    fCalibration.subscribe<&Self::locked<&Self::calibrationChanged>>(this, loop);
    fVisionBias.subscribe<&Self::locked<&Self::visionBiasChanged>>(this, loop);
    fActivity.subscribe<&Self::locked<&Self::activityChanged>>(this, loop);
    fGps.subscribe<&Self::locked<&Self::gpsChanged>>(this, loop);
    fGyro.subscribe<&Self::locked<&Self::processGyro>>(this, loop);
    fAccel.subscribe<&Self::locked<&Self::processAccel>>(this, loop);
    fCompass.subscribe<&Self::locked<&Self::processCompass>>(this, loop);
    // Only the channels of other modules' findings and the host's are activated here. The sensors
    // and the gyroscope's bias wait for updateState and runGyro, so this module asks for no
    // samples before a client needs them.
    fCalibration.activate();
    fVisionBias.activate();
    fActivity.activate();
    fGps.activate();
}

// --- the services' wishes ---------------------------------------------------------------------

void VQOspryDMProvider::attach(Client& client) {
    Client::Attachment& state =
        client.attached.emplace(Client::Attachment{.filter{fSource, fCompassInput}});
    // The callbacks mark only the clients attached at that moment, so a later one has to be told
    // here of a bias and a calibration that are already known.
    state.mark(vq::status::has_bias, fHasBias);
    if (client.usesCompass) markCalibration(state);
    updateState();
}

void VQOspryDMProvider::resetClient(Client& client) {
    client.attached.reset();
    client.requested = false;
    updateState();
}

void VQOspryDMProvider::setRequested(Client& client, bool requested) {
    if (std::exchange(client.requested, requested) != requested) updateState();
}

void VQOspryDMProvider::updateState() {
    State wanted = State::off;
    bool hears_compass = false, demands_compass = false;
    // The most demanding client decides, which relies on the states' order: off, accelerometer,
    // gyroscope. With one client merely attached and another requesting, the result is gyroscope.
    // The compass becomes active only for an attached client that uses it and requests; without
    // the request it is passive.
    for (const Client* client = Client::first; client; client = client->next) {
        wanted = std::max(wanted, client->requested  ? State::gyroscope
                                  : client->attached ? State::accelerometer
                                                     : State::off);
        hears_compass |= client->attached && client->usesCompass;
        demands_compass |= client->attached && client->usesCompass && client->requested;
    }
    if (wanted == State::off) {
        fAccel.deactivate();
        runGyro(false);
    } else if (fState == State::off) {
        // What was gathered before the pause is stale. The gyroscope isn't started here:
        // processAccel does that at the end of its next batch.
        fSource.reset();
        fQuiescenceCounter = 0;
        fAccel.resume();
    }
    // Fields from before a switch must not mix with those after it. While the samples are empty,
    // publish holds back the clients that use the compass.
    if (demands_compass != fCompass.isActive() || !hears_compass) {
        fCompass.skipToNewest();
        fCompassInput.samples.clear();
        fDisturbance = {};
    }
    demands_compass ? fCompass.activate()
    : hears_compass ? fCompass.setPassive()
                    : fCompass.deactivate();
    VQ_log("[VQOspryDMProvider] state,%d->%d,hasActiveMagnetometerClient,%d", fState, wanted,
           demands_compass);
    fState = wanted;
}

void VQOspryDMProvider::runGyro(bool runs) {
    if (runs == fGyro.isActive()) return;
    fSource.restart();
    if (!runs) {
        fGyro.deactivate();
        fBias.setPassive();
        return VQ_log("[VQOspryDMProvider] gyroEnabled,0");
    }
    fGyro.resume();
    fBias.activate();
    VQ_log(
        "GyroInterval, GyroFreq, %.1f, rotationDecimation, %u, numSamplesForPartialGyroStats, %u",
        200.f, 1, unsigned{fSource.fRates.capacity});
    VQ_log("[VQOspryDMProvider] gyroEnabled,1");
}

// --- samples ----------------------------------------------------------------------------------

void VQOspryDMProvider::processAccel() {
    if (fState == State::off) return;
    while (const auto sample = fAccel.readNext()) {
        fSource.addAccel(sample->value);
        const bool is_saturated = largest_magnitude(sample->value) > 6.4f;
        forEachAttached([&](Client&, Client::Attachment& state) {
            if (is_saturated) state.mark(vq::status::accel_saturated);
            if (state.filter.updateGravity()) state.mark(vq::status::gravity_applied);
        });
        followQuiescence();
    }
    // Clients that are attached but request nothing still get the gyroscope while the device
    // moves, and until the countdown ends. Without it no filter is propagated, so each batch
    // widens their uncertainty by a fixed amount instead: 5e-9 at rest, 1e-4 otherwise.
    runGyro(fState == State::gyroscope || fQuiescenceCounter != 0);
    if (fGyro.isActive()) return;
    const bool is_still = fSource.isStill();
    if (!is_still) fDisturbance.forgetDirection();
    const float unnoticed = is_still ? 5e-9f : 1e-4f;
    forEachAttached([&](Client&, Client::Attachment& state) {
        state.filter.addUncertainty(unnoticed);
        state.mark(vq::status::quiescent);
    });
}

void VQOspryDMProvider::followQuiescence() {
    const auto& recent = fSource.fAccel;
    if (recent.size() < 4) return;
    // Compares the mean of the two newest samples with that of the two before. If z goes -1, -1,
    // -0.98, -0.98, the sums differ by 0.04 and the means by 0.02 g, so the countdown starts
    // afresh; below 0.01 g it loses one per sample.
    const VQVector change =
        recent.newest(0) + recent.newest(1) - recent.newest(2) - recent.newest(3);
    if (largest_magnitude(change) / 2 >= 0.01f)
        fQuiescenceCounter = quiescence_samples;
    else if (fQuiescenceCounter != 0)
        --fQuiescenceCounter;
}

void VQOspryDMProvider::processGyro() {
    if (!fGyro.isActive()) return;
    while (const auto sample = fGyro.readNext()) {
        const VQVector rate = sample->rate * vq::radians_per_degree;
        const auto step = fSource.stepTo(rate, sample->time);
        // The device's running rotation, kept apart from any client's filter, against which
        // processCompass has the field judged. Normalising keeps rounding from piling up. Without
        // a step, neither this nor the filters turn.
        if (step) fIntegrated = normalised(fIntegrated * step->rotation);
        const bool is_saturated = largest_magnitude(rate) > 27.92f;
        if (is_saturated || (step && step->seconds > 1))
            fDisturbance = {}; // it may have turned in any way
        fSource.addGyro(rate, sample->time);
        forEachAttached([&](Client& client, Client::Attachment& state) {
            if (step) state.filter.propagate(*step);
            if (is_saturated) { // it has turned further than that
                state.mark(vq::status::gyro_saturated);
                state.filter.addUncertainty(1e-4f);
            }
            if (state.inCourseMode) steer(state, sample->time);
            publish(client, sample->time);
        });
    }
}

// The client has to be attached. An early return leaves the flags alone, so marks made meanwhile
// go out with the next sample that is published.
void VQOspryDMProvider::publish(Client& client, std::uint64_t time) {
    Client::Attachment& state = *client.attached;
    if (fSource.fAccel.empty() || (client.usesCompass && fCompassInput.samples.empty())) return;
    state.mark(vq::status::attitude_valid, state.filter.isInitialized());
    const VQQuaternion attitude = state.filter.reportedQuaternion();
    // At rest the accelerometer reads the down direction, so the difference is the user's share.
    // With the device level, down is (0, 0, -1), and a reading of (0.1, 0, -1) gives (0.1, 0, 0).
    const VQVector user = fSource.fAccel.newest() - down_of(attitude);
    if (client.usesCompass) {
        const VQCalibration& calibration = fCompassInput.calibration;
        const VQCourseFilter::Heading heading = state.filter.getCourseAccuracy();
        state.mark(vq::status::has_heading, state.filter.hasNorth());
        state.mark(vq::status::course_mode, state.inCourseMode);
        const vq::DeviceMotionSample sample{.level = calibration.level,
                                            .flags = state.flags,
                                            .confidence = calibration.confidence,
                                            .field = fCompassInput.samples.newest(),
                                            .attitude = attitude,
                                            .rotationRate = fSource.rotationRate(),
                                            .userAcceleration = user,
                                            .heading = heading.degrees,
                                            .headingAccuracy = heading.accuracy,
                                            .hardIron = calibration.offset(),
                                            .visionBias = state.visionBias};
        client.publishSample(OSPRY_bytes_of(sample), time);
    } else {
        const vq::AttitudeSample sample{.flags = state.flags,
                                        .attitude = attitude,
                                        .rotationRate = fSource.rotationRate(),
                                        .userAcceleration = user};
        client.publishSample(OSPRY_bytes_of(sample), time);
    }
    // The low byte has gone out with this sample and starts anew, while the high byte stays until
    // it is marked otherwise: 0x0103 becomes 0x0100.
    state.flags &= 0xff00;
}

void VQOspryDMProvider::processCompass() {
    while (const auto sample = fCompass.readNext()) {
        const float strongest = largest_magnitude(sample->value);
        if (strongest == 0) VQ_log("zero magnitude raw field, ignoring.");
        if (strongest == 0 || strongest >= fCompassLimit) continue;
        fCompassInput.samples.push(sample->value);
        const VQVector field = fCompassInput.calibration.apply(sample->value);
        fCompassInput.magnitudeError = length(field) - 1;

        // Judged at most once per sample, for the first client that uses the compass and has an
        // initialised filter, then reused for the others.
        std::optional<bool> is_undisturbed;
        forEachAttached([&](Client& client, Client::Attachment& state) {
            if (!client.usesCompass || !state.filter.isInitialized()) return;
            if (!is_undisturbed) // all filters agree on where down is
                is_undisturbed = fDisturbance.isUndisturbed(
                    field, down_of(state.filter.quaternion()), fIntegrated, sample->time);
            // The field lags behind the gyroscope, which shows above a radian a second.
            fCompassInput.isReliable = *is_undisturbed && fSource.fRates.mean() < 1;
            state.mark(vq::status::field_disturbed, !*is_undisturbed);
            // In course mode, once north is known, the field no longer corrects the filter.
            // Otherwise updateHeading is tried; it takes no arguments, so fCompassInput has to be
            // filled in by then.
            if (state.inCourseMode && state.filter.hasNorth())
                state.mark(vq::status::course_aided);
            else if (state.filter.updateHeading())
                state.mark(vq::status::field_fused);
        });
    }
}

// --- what other modules find ------------------------------------------------------------------

void VQOspryDMProvider::biasChanged() {
    const VQBiasRecord record = fBias.read();
    fSource.fBias = record.bias;
    fHasBias = true;
    forEachAttached([&](Client&, Client::Attachment& state) {
        state.mark(vq::status::has_bias | (record.updated ? vq::status::bias_updated : 0));
    });
}

void VQOspryDMProvider::calibrationChanged() {
    const VQCalibrationRecord record = fCalibration.read();
    fCompassInput.calibration = record.calibration;
    fCalibratedInVehicle = record.madeInVehicle;
    fDisturbance = {};
    forEachAttached([&](Client& client, Client::Attachment& state) {
        if (!client.usesCompass) return;
        // Looks at the level alone: a new calibration of the same level leaves this false, though
        // its scale and shift apply from the next compass sample on.
        state.hasNewCalibration = record.calibration.level != state.filter.calibrationLevel();
        markCalibration(state);
    });
}

void VQOspryDMProvider::markCalibration(Client::Attachment& state) const {
    state.mark(vq::status::calibrated,
               fCompassInput.calibration.level != vq::CalibrationLevel::none);
    state.mark(vq::status::calibrated_in_vehicle, fCalibratedInVehicle);
}
