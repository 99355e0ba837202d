/*
 * Feeds gyroscope samples through the temperature model into the estimator core, publishes the
 * total bias as accelerometer samples arrive, and decides when both sensors run. Subscribers and
 * the device's activity meet in subscribersChanged, which starts and stops the two readers
 * together. Resting can also start a short proactive run that nobody subscribed to. When samples
 * stop, the idle timer notices and reports the run to the host. start() has to come first, since
 * it creates the core that the other methods use without a check.
 */
#include "alwayson/motion/bias/VQEmbeddedBiasEstimation.h"

void VQEmbeddedBiasEstimation::start(RunLoop* loop, VQModuleHost& service) {
    using Self = VQEmbeddedBiasEstimation;
    fService = &service;
    fCore.emplace();
    fIdleTimer.init<&Self::idleTimerFired>(this);
    fIdleTimer.stop();
    loop->addEventSource(&fIdleTimer);
    fAccel.subscribe<&Self::processAccel>(this, loop);
    fGyro.subscribe<&Self::processGyro>(this, loop);
    fRate.subscribe<&Self::gyroRateChanged>(this, loop);
    fActivity.subscribe<&Self::motionStateChanged>(this, loop);
    fCharger.subscribe<&Self::chargingChanged>(this, loop);
    fSubscribers.subscribeFunction<&Self::subscribersChanged>(VQ_channels.gyroBias, this, loop);
    // Just the three state channels are activated here. The two sample readers wait for
    // subscribersChanged.
    fRate.activate();
    fActivity.activate();
    fCharger.activate();
}

// --- the host's commands ----------------------------------------------------------------------

void VQEmbeddedBiasEstimation::processCommand(const VQCommand& command) {
    if (command.opcode() != vq::Opcode::charge_state) return;
    const auto charge = command.as<vq::ChargeState>();
    fCoexEnabled = charge.wireless;
    // With a cable attached as well, learning goes on even while the charger is not cloaked.
    fCoexPossible = charge.wireless && !charge.wired;
    if (fChargerKnown) chargingChanged(); // the two come in any order
}

void VQBiasFitModule::processCommand(const VQCommand& command) {
    if (command.opcode() != vq::Opcode::bias_fit)
        return VQEmbeddedBiasEstimation::processCommand(command);
    const auto fit = command.as<vq::BiasFit>();
    const auto [slope, intercept] = fit.line;
    VQ_log("GyroBiasFit [%f %f %f] + [%f %f %f]", slope.x, slope.y, slope.z, intercept.x,
           intercept.y, intercept.z);
    VQ_log_detail("SENSOR,GyroBiasEstimator,slope.x,%f,.y,%f,.z,%f,intercept.x,%f,.y,%f,.z,%f,"
                  "hours,%u",
                  slope.x, slope.y, slope.z, intercept.x, intercept.y, intercept.z, fit.hours);
    if (!VQ_is_usable(fit)) return VQ_log_unusable(fit.opcode);
    // The check above has to come first: changeModel reads the old model, runs this store and then
    // dereferences the new one, so the store must leave a model behind.
    changeModel([&] { fFit = fit; });
}

void VQBiasTableModule::processCommand(const VQCommand& command) {
    if (command.opcode() != vq::Opcode::bias_table)
        return VQEmbeddedBiasEstimation::processCommand(command);
    const auto table = command.as<vq::BiasTable>();
    if (!VQ_is_usable(table)) return VQ_log_unusable(table.opcode);
    // Without a table the core never becomes ready and learns no bias, but its variance grows with
    // the samples, and this puts it back to the initial value. A later table finds a learnt bias,
    // which changeModel carries over.
    if (!fTable) fCore->biasFitReset();
    changeModel([&] { fTable = table; });
}

// --- samples ----------------------------------------------------------------------------------

namespace {
/// The gravity's low-pass has settled after so many.
constexpr unsigned bias_gravity_samples = 100;
} // namespace

void VQEmbeddedBiasEstimation::processAccel() {
    while (const auto sample = fAccel.readNext()) {
        fGravity.feed(sample->value);
        // Stops at the limit, so the count cannot overflow however long the sensor runs.
        fGravitySamples = std::min(fGravitySamples + 1, bias_gravity_samples);
        publishRecord();
    }
}

void VQEmbeddedBiasEstimation::publishRecord() {
    // The low-pass has a time constant of 1 s and a period of 0.01 s, so 100 samples are one time
    // constant. Until then the gravity in the record would still lean on the filter's start.
    if (!fCore->fReady || fGravitySamples < bias_gravity_samples) return;
    // Taking fUpdated clears it, so one record alone announces what was learnt. The early return
    // above leaves the flag set for the next record that does go out.
    VQ_channels.gyroBias.publish({.bias = fCore->totalBias(),
                                  .time = fCore->fLastTimestamp,
                                  .variance = largest_magnitude(fCore->variance()),
                                  .uncertainty = fCore->biasUncertainty(),
                                  .temperature = fTemperature.value_or(0),
                                  .ready = true,
                                  .converged = fCore->fConverged,
                                  .worstCase = fCore->fWorstCase,
                                  .updated = std::exchange(fUpdated, false),
                                  .gravity = normalised(fGravity.value())});
}

void VQEmbeddedBiasEstimation::processGyro() {
    while (const auto sample = fGyro.readNext()) {
        // Has to run before fLastSample is overwritten, because startRun measures the pause from
        // it.
        if (fLastSample == 0 || sample->time - fLastSample > vq::one_second) startRun(sample->time);
        fLastSample = sample->time;
        fTemperature = sample->temperature;
        fLeastTemperature = std::min(fLeastTemperature, sample->temperature);
        fMostTemperature = std::max(fMostTemperature, sample->temperature);
        // Comes before learn, which subtracts the model's bias from the measured mean and is never
        // ready without a model.
        if (const auto model = modelAt(sample->temperature)) fCore->updateTemperatureBias(*model);
        learn(*sample);
    }
    // The timer runs on until it finds that the samples have stopped.
    if (!fIdleTimer.enabled) fIdleTimer.arm(vq::one_second, 0);
}

void VQEmbeddedBiasEstimation::startRun(std::uint64_t time) {
    // With no earlier sample the pause counts as cold_pause, which forces a cold start. Otherwise
    // the core decides by the true length of the gap whether to keep its bias.
    fCore->reset(fLastSample == 0 ? fCore->cold_pause : vq::age(time, fLastSample));
    fRunStart = time;
    fReadinessStart = 0;
    fToldNotReady = false;
    // Taken after the reset, which may clear the learnt part. The idle timer reports the change
    // from here.
    fBiasAtStart = fCore->totalBias();
}

void VQEmbeddedBiasEstimation::learn(const VQGyroSample& sample) {
    constexpr std::uint64_t readiness_limit = 3 * vq::one_second;
    if (fService->fConfiguration.disableDynamicBias || (fCoexPossible && !fCloaked)) {
        fCore->fReady = fCore->hasModel(); // which then is all that there is to know
        return;
    }
    // Gathers over several samples, since one that teaches nothing must not erase an update that
    // has yet to be published.
    fUpdated |= fCore->learn(sample.rate * vq::radians_per_degree, sample.time);
    // The three seconds count from the first sample that is learnt from, not from the start of the
    // run, which may have begun with learning switched off.
    if (fReadinessStart == 0) fReadinessStart = sample.time;
    if (!fCore->fReady && vq::age(sample.time, fReadinessStart) >= readiness_limit &&
        !std::exchange(fToldNotReady, true))
        VQ_log("VQEmbeddedBiasEstimation failed to be ready in %llu (us)", readiness_limit);
}

// --- when to run ------------------------------------------------------------------------------

void VQEmbeddedBiasEstimation::subscribersChanged() {
    const bool is_wanted = fProactive || VQ_channels.gyroBias.countActive() != 0;
    if (is_wanted == fGyro.isActive()) return;
    if (!is_wanted) {
        fGyro.deactivate();
        return fAccel.deactivate();
    }
    // The filter still holds the gravity from before the sensors stopped, so publishing waits for
    // another 100 samples.
    fGravity.restart();
    fGravitySamples = 0;
    fGyro.resume();
    fAccel.resume();
}

void VQEmbeddedBiasEstimation::gyroRateChanged() {
    // An interval of zero leaves the last one in place. Longer ones are capped at 65535, the most
    // that the report's field holds.
    if (const std::uint32_t interval = fRate.read())
        fGyroInterval = static_cast<std::uint16_t>(std::min(interval, 0xffffu));
}

void VQEmbeddedBiasEstimation::motionStateChanged() {
    const VQActivityRecord activity = fActivity.read();
    // Goes first because it sets fProactive, from which subscribersChanged then works out whether
    // the sensors should run.
    runProactively(activity);
    subscribersChanged();
    relaxMean(activity);
}

void VQEmbeddedBiasEstimation::runProactively(const VQActivityRecord& activity) {
    const bool rests = activity.word == vq::word::at_rest;
    const std::uint64_t elapsed = vq::age(activity.time, fProactiveStart);
    if (fProactive) {
        VQ_log("[GBE] runProactiveBiasEstimator(): Enable->Off (0x%x,%u,%llu)", activity.word,
               fCore->fConverged, elapsed);
        const bool is_late = elapsed > 10 * vq::one_second;
        // fConverged may be left from an earlier run until the first new sample resets it, so a
        // sample from this run is required too.
        const bool has_learnt = fCore->fConverged && fLastSample > fProactiveStart;
        // Tested only when an activity record arrives, so a run can last longer than ten seconds.
        if (!is_late && rests && !has_learnt) return;
        using End = vq::BiasRunEnd;
        fProactive = false;
        // Lateness wins over the other reasons: a device that moves 11 s after the start ends its
        // run as timed out.
        fRunEnd = is_late ? End::timed_out : !rests ? End::moved : End::learnt;
        // After success the interval counts from the end of the run, otherwise from its start.
        // With an interval of 600 s, a run from 1000 s to 1008 s allows the next after 1608 s if
        // it learnt, and after 1600 s if the device moved.
        if (fRunEnd == End::learnt) fProactiveStart = OSPRY_get_current_timestamp();
        return;
    }
    // No run starts while there are subscribers, who keep the gyroscope on anyway. A start time of
    // zero means that none has run yet, so the first rest need not wait.
    const std::uint16_t interval = fService->fConfiguration.proactiveBiasInterval;
    if (!rests || interval == vq::Configure::never || VQ_channels.gyroBias.countActive() != 0 ||
        (fProactiveStart != 0 && elapsed <= interval * vq::one_second))
        return;
    VQ_log("[GBE] runProactiveBiasEstimator(), Off->Enable (%llu)", elapsed);
    fProactive = true;
    fProactiveStart = OSPRY_get_current_timestamp();
}

// After 15 minutes of unbroken rest the core accepts a much larger offset on a single axis. The
// first record at rest only notes the time: with rest from 100 s on, a record at 1000 s switches
// the mode on. Any other activity ends it at once.
void VQEmbeddedBiasEstimation::relaxMean(const VQActivityRecord& activity) {
    if (activity.word != vq::word::at_rest) {
        fRestingSince.reset();
        if (std::exchange(fCore->fAllowRelaxedMean, false))
            VQ_log("SENSOR,GyroBiasEstimator,exit relaxed mean mode");
    } else if (!fRestingSince) {
        fRestingSince = activity.time;
    } else if (vq::age(activity.time, *fRestingSince) >= 900 * vq::one_second &&
               !std::exchange(fCore->fAllowRelaxedMean, true)) {
        VQ_log("SENSOR,GyroBiasEstimator,enter relaxed mean mode");
    }
}

void VQEmbeddedBiasEstimation::chargingChanged() {
    fChargerKnown = true;
    const vq::Charger charger = fCharger.read();
    VQ_log("SENSOR,[GBE],charge status %u,%u,%u", fCoexEnabled, charger.state, charger.value > 0);
    // Cloaked here means that no wireless power flows. As fCloaked starts out false, a first event
    // without such power already counts as a change and resets the core.
    const bool cloaked =
        !(charger.state == charger.transferring && charger.value > 0 && fCoexEnabled);
    if (std::exchange(fCloaked, cloaked) == cloaked) return;
    VQ_log("[GBE] coex cloaked %d", cloaked);
    if (!cloaked) return;
    // Published before the reset, which clears fReady and would hold the record back. fUpdated is
    // cleared separately because publishRecord may have returned early, and the flag would then
    // mark a record of the new estimate.
    publishRecord();
    fUpdated = false;
    fCore->reset(fCore->cold_pause);
}

void VQEmbeddedBiasEstimation::idleTimerFired() {
    using End = vq::BiasRunEnd;
    const std::uint64_t idle = vq::age(OSPRY_get_current_timestamp(), fLastSample);
    // Samples do not push the timer back. It looks at the age of the last one and sleeps for the
    // rest: 0.3 s after a sample it waits another 0.7 s.
    if (idle < vq::one_second) return fIdleTimer.arm(vq::one_second - idle, 0);
    fIdleTimer.stop();

    // fRunEnd is set only where a proactive run ends, so here it also tells which kind of run this
    // was.
    const bool was_proactive = fRunEnd != End::none;
    const End state = was_proactive       ? fRunEnd
                      : fCore->fConverged ? End::converged
                                          : End::unconverged;
    const VQVector change = fCore->totalBias() - fBiasAtStart;
    // A length beyond 4,294,967,295 microseconds, about 71 minutes, is sent as that number. Taking
    // the temperature extremes also resets them, so that the next run starts with its own.
    fService->send(vq::BiasRunReport{.state = state,
                                     .reason = was_proactive,
                                     .length = static_cast<std::uint32_t>(std::min<std::uint64_t>(
                                         fLastSample - fRunStart, UINT32_MAX)),
                                     .leastTemperature = std::exchange(fLeastTemperature, FLT_MAX),
                                     .mostTemperature = std::exchange(fMostTemperature, -FLT_MAX),
                                     .biasChange = length(change),
                                     .largestBiasChange = largest_magnitude(change)});
    if (fService->fConfiguration.LogLevel != vq::Configure::log_off)
        fService->send(vq::BiasDetailsReport{.wasProactive = was_proactive,
                                             .state = state,
                                             .gyroInterval = fGyroInterval,
                                             .temperature = fTemperature.value_or(0),
                                             .bias = fCore->totalBias(),
                                             .variance = fCore->variance()});
    fRunEnd = End::none;
}
