#include "alwayson/motion/stabilisation/VQOsprySensorFusionOIS.h"

#include "alwayson/OSPRY/core/forwarding.h"
#include "arch/saturate.h"

void VQOsprySensorFusionOIS::start(RunLoop* loop, VQModuleHost& service) {
    using Self = VQOsprySensorFusionOIS;
    fMotionService = &service;
    fGyroService.registerDataCallback<&Self::dataCallback>(VQ_gyroscope, this);
    fAccelService.registerDataCallback<&Self::dataCallback>(VQ_accelerometer, this);
    fGaldrinService = OSPRY_service_named("galdrin");
    if (!fGaldrinService) VQ_log("[OIS] Cannot find galdrin.");
    // The chip chooses the nearest rate that it has.
    fRateApplied.init<&Self::configureRates>(this);
    loop->addEventSource(&fRateApplied);
    fGyroService.whenApplied = &fRateApplied;
    fConfigurationClient.subscribe<&Self::configurationChanged>(this, loop);
    fGaldrinWish.subscribe<&Self::galdrinChanged>(this, loop);
    fBiasClient.subscribe<&Self::biasChanged>(this, loop);
    fConfigurationClient.activate();
    fGaldrinWish.activate();
}

// --- samples ----------------------------------------------------------------------------------

void VQOsprySensorFusionOIS::Prediction::advance(VQVector newRate, std::uint64_t time) {
    const VQVector mixed = mixedRate * 0.5335f + rate * 0.4665f;
    if (lastTime != 0) mixedChange = mixed - mixedRate;
    if (lastTime != 0 && time > lastTime) step = vq::seconds_in(time - lastTime);
    attitude = turned(attitude, rate * step);
    mixedRate = mixed;
    rate = newRate;
    lastTime = time;
}

VQQuaternion VQOsprySensorFusionOIS::Prediction::ahead(float horizon) const {
    return turned(attitude, mad(mixedChange, horizon / (2 * step), mixedRate) * horizon);
}

void VQOsprySensorFusionOIS::dataCallback(const OSPRYReport& report) {
    const kor_lock_guard guard(fLock);
    if (const auto gyro = VQ_gyro_sample_of(report))
        return processGyro(gyro->rate * vq::radians_per_degree, gyro->time);
    if (const auto accel = VQ_sample_of(report, zeph::report::acceleration)) {
        fAccelQueue.push(*accel);
        fSource.addAccel(accel->value);
        fFilter.updateGravity();
    }
}

void VQOsprySensorFusionOIS::processGyro(VQVector rate, std::uint64_t time) {
    const std::uint64_t received_at = OSPRY_get_current_timestamp();
    if (const auto step = fSource.stepTo(rate, time)) fFilter.propagate(*step);
    fSource.addGyro(rate, time);
    if (!fRunning) return;
    fPrediction.advance(fSource.rotationRate(), time);
    if (--fRecordCountdown > 0) return;
    fRecordCountdown = fRecordDivider;
    send(makeRecord(time, received_at));
}

vq::StabilisationRecord VQOsprySensorFusionOIS::makeRecord(std::uint64_t time,
                                                           std::uint64_t receivedAt) {
    using Record = vq::StabilisationRecord;
    const float uncertainty =
        std::max(fBias.uncertainty + fConfiguration.ISPUncertaintyOffset, 0.f);
    Record record{.state = uncertainty > 0.6f ? Record::uncertain
                           : fBias.worstCase  ? Record::worst_case
                           : fBias.converged  ? Record::converged
                                              : Record::learning,
                  .time = time,
                  .attitude = fPrediction.attitude,
                  .predicted = fPrediction.ahead(fPredictInterval),
                  .gravity = down_of(fFilter.quaternion()),
                  .flags = fRecordDivider == 1 ? Record::every_sample : std::uint8_t{0},
                  .biasUncertainty = uncertainty,
                  .rotationRate = fPrediction.rate};
    if (!fAccelQueue.empty()) {
        const VQSample accel = fAccelQueue.pop();
        record.flags |= Record::has_acceleration;
        record.accelerationTime = accel.time;
        record.acceleration = accel.value;
    }
    if (fOverrideMode == vq::Configure::isp_timing) {
        const std::uint64_t times[] = {receivedAt, OSPRY_get_current_timestamp(),
                                       0x5a5a5a5a5a5a5a5a};
        record.state = Record::converged;
        std::memcpy(reinterpret_cast<std::byte*>(&record) + offsetof(Record, predicted), times,
                    sizeof times);
    }
    return record;
}

void VQOsprySensorFusionOIS::send(vq::StabilisationRecord record) {
    if (fGaldrinService) OSPRY_service_send_message(fGaldrinService, &record, sizeof record, this);
    if (fOverrideMode == 0) return;
    if (fOverrideMode == vq::Configure::isp_timing) {
        const std::uint64_t sent_at = OSPRY_get_current_timestamp();
        std::memcpy(reinterpret_cast<std::byte*>(&record) + offsetof(decltype(record), gravity),
                    &sent_at, sizeof sent_at);
    }
    const struct {
        vq::Kind kind;
        vq::StabilisationRecord record;
    } copy{vq::Kind::stabilisation, record};
    fMotionService->send(copy);
}

// --- who wants it, and how --------------------------------------------------------------------

void VQOsprySensorFusionOIS::biasChanged() {
    const kor_lock_guard guard(fLock);
    fBias = fBiasClient.read();
    fSource.fBias = fBias.bias;
    fRunning = fClientsEnabled;
}

void VQOsprySensorFusionOIS::configurationChanged() {
    const vq::Configure wanted = fConfigurationClient.read();
    if (!vq::is_usable({wanted.ISPInterval, wanted.ISPPrediction, wanted.ISPUncertaintyOffset}))
        return VQ_log_unusable(wanted.opcode);
    const kor_lock_guard guard(fLock);
    fConfiguration = wanted;
    if (wanted.stickyISP && wanted.ISPMode < fOverrideMode)
        VQ_log("[OIS] override mode %u -> %u\n", wanted.ISPMode, fOverrideMode);
    else
        fOverrideMode = wanted.ISPMode;
    configureRates();
    updateClients(wanted.ISPEnable, fGaldrinClient);
}

void VQOsprySensorFusionOIS::galdrinChanged() {
    const VQCameraWish wish = fGaldrinWish.read();
    const kor_lock_guard guard(fLock);
    VQ_log("[OIS] galdrin intvl %u --> %u", fGaldrinInterval, wish.interval);
    fGaldrinInterval = wish.interval;
    configureRates();
    updateClients(fApClient, wish.enabled);
}

void VQOsprySensorFusionOIS::configureRates() {
    const auto microseconds = [](float seconds) {
        return arch::saturate<std::uint32_t>(seconds * 1e6f + 0.5f);
    };
    const kor_lock_guard guard(fLock);
    const auto gyro = fGyroService.getProperty<std::uint32_t>(zeph::property::interval);
    const std::uint32_t chosen = microseconds(fConfiguration.ISPInterval);
    const std::uint32_t interval = chosen != 0 ? chosen : fGaldrinInterval;
    fRecordDivider = fRecordCountdown = gyro == 0 ? 1 : std::max(interval / gyro, 1u);
    fSource.setGyroInterval(gyro != 0 ? gyro : gyro_interval);
    const float horizon = fConfiguration.ISPPrediction;
    fPredictInterval = horizon > FLT_EPSILON ? horizon : 0.015f;
    VQ_log("[OIS] rate,%u,cnt,%u,gyrointvl,%u,galdrinintvl,%u,overrideintvl,%u,predictintval,%u",
           fRecordDivider, fRecordCountdown, gyro, fGaldrinInterval, chosen,
           microseconds(fPredictInterval));
}

void VQOsprySensorFusionOIS::updateClients(bool ap, bool galdrin) {
    VQ_log("[OIS] clients updated,AP,%d->%d,Galdrin,%d->%d", fApClient, ap, fGaldrinClient,
           galdrin);
    fApClient = ap;
    fGaldrinClient = galdrin;
    const bool wanted = ap || galdrin;
    if (wanted == fClientsEnabled) return;
    if (fConfiguration.stickyISP && fClientsEnabled)
        return VQ_log("[OIS] Overriding ISPEnable.  %u -> %u\n", wanted, fClientsEnabled);
    startStop(fClientsEnabled = wanted);
}

void VQOsprySensorFusionOIS::startStop(bool on) {
    VQ_log("[OIS] start/stop,%d", on);
    fRunning = false;
    fSource.reset();
    fFilter.reset();
    fAccelQueue.clear();
    fPrediction = {};
    fBiasClient.set(on);
    fAccelService.setPropertyU32(on ? 10'000 : 0);
    fAccelService.setProperty(zeph::property::latency, on);
    fGyroService.setPropertyU32(on ? gyro_interval : 0);
    fGyroService.setProperty(zeph::property::latency, on);
}
