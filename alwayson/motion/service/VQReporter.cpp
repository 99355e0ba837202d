#include "alwayson/motion/service/VQReporter.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "kernel/image.h"
#include "kernel/port.h"

void VQReporter::start(RunLoop* loop, const OSPRYServiceRecord* sender) {
    fSender = sender;
    fActivity.subscribe<&VQReporter::reportActivity>(this, loop);
    fSteps.subscribe<&VQReporter::reportSteps>(this, loop);
    fStepState.subscribe<&VQReporter::stepStateChanged>(this, loop);
    fFloors.subscribe<&VQReporter::keepFloors>(this, loop);
    fOnBody.subscribe<&VQReporter::reportOnBody>(this, loop);
    fCalibration.subscribe<&VQReporter::reportCalibration>(this, loop);
    fVariances.subscribe<&VQReporter::broadcastVariances>(this, loop);
    fCalibration.activate();
    fVariances.activate();
}

void VQReporter::configure(const vq::Configure& before, const vq::Configure& wanted) {
    const kor_lock_guard guard(fLock);
    fActivity.set(wanted.enableActivity);
    fSteps.set(wanted.enableStepCounting);
    fStepState.set(wanted.enableStepCounting);
    fFloors.set(wanted.enableStepCounting);
    fOnBody.set(wanted.enableOnBodyDetection);
    if (!before.enableActivity && wanted.enableActivity) fReported.activity = false;
    if (!before.enableStepCounting && wanted.enableStepCounting) fReported.steps = false;
    if (!before.enableOnBodyDetection && wanted.enableOnBodyDetection) fReported.onBody = false;
}

void VQReporter::sendState() {
    const kor_lock_guard guard(fLock);
    vq::VersionReport version;
    std::strncpy(version.version, KOR_image.client_version, sizeof version.version - 1);
    std::memcpy(version.identifier, _kor_arch_image_uuid(), sizeof version.identifier);
    fService.send(version);

    if (fReported.activity) reportActivity();
    if (fReported.steps) reportSteps(), reportStepState();
    if (fStateRecord) {
        vq::UserProfile copy = *fStateRecord;
        copy.opcode = static_cast<vq::Opcode>(vq::Kind::profile);
        copy.unused = 0;
        fService.sendEvent(OSPRY_bytes_of(copy).first(offsetof(vq::UserProfile, indexA)));
    }
    if (fReported.onBody) reportOnBody();
}

void VQReporter::reportActivity() {
    const kor_lock_guard guard(fLock);
    const VQActivityRecord record = fActivity.read();
    const auto byte = [](std::uint32_t value) { return static_cast<std::uint8_t>(value); };
    const std::uint64_t now = OSPRY_get_current_timestamp();
    VQ_log("onActivity: %08x", record.word);
    fReported.activity = true;
    fService.send(vq::ActivityReport{.code = byte(record.code),
                                     .steady = record.steady,
                                     .steadyLevel = byte(record.steadyLevel),
                                     .word = record.word,
                                     .inVehicle = record.inVehicle,
                                     .moving = record.moving,
                                     .sequence = fActivitySeq++,
                                     .time = now,
                                     .sampleTime = record.time,
                                     .firstWord = record.firstWord,
                                     .firstCode = byte(record.firstCode),
                                     .contextFlags = record.contextFlags,
                                     .stowedSum = record.sums.stowed,
                                     .armSum = record.sums.arm,
                                     .semiStationarySum = record.sums.semiStationary,
                                     .vehicleKind = byte(record.vehicleKind),
                                     .forcedValue = byte(record.forcedValue)});
    followEpisode(record.isStationary(), now);
}

void VQReporter::followEpisode(bool stationary, std::uint64_t now) {
    if (std::exchange(fStationary, stationary) == stationary) return;
    if (!stationary)
        return fService.send(vq::EpisodeReport{.orientation = fEpisodeStartOrientation,
                                               .start = fEpisodeStart,
                                               .duration = now - fEpisodeStart});
    fEpisodeStartOrientation = fEpisodeOrientation;
    fEpisodeStart = now;
}

void VQReporter::reportSteps() {
    const kor_lock_guard guard(fLock);
    const VQStepRecord record = fSteps.read();
    const std::uint64_t since =
        record.end == 0 ? 0 : vq::age(OSPRY_get_current_timestamp(), record.end);
    VQ_log("onStepCount: %08x", record.count);
    fReported.steps = true;
    fService.send(vq::StepReport{
        .stepLength = record.stepLength,
        .updates = record.updates,
        .count = record.count,
        .floorsUp = fFloorSnapshot.floorsUp,
        .floorsDown = fFloorSnapshot.floorsDown,
        .centimetresUp = fFloorSnapshot.centimetresUp,
        .centimetresDown = fFloorSnapshot.centimetresDown,
        .sequence = fStepSeq++,
        .pace = record.pace,
        .distance = record.centimetres,
        .latestSteps = static_cast<std::uint8_t>(record.steps < 256 ? record.steps : 0),
        .walkState = record.walkState,
        .mode = record.mode,
        .cadence = record.cadence,
        .sinceLastStep = static_cast<std::uint32_t>(std::min<std::uint64_t>(since, UINT32_MAX)),
        .direction = fFloorSnapshot.direction,
        .elevationFlags = fFloorSnapshot.flags,
        .temperature = fFloorSnapshot.temperature,
        .pressureSpread = fFloorSnapshot.pressureSpread,
        .meanPressure = fFloorSnapshot.meanPressure,
        .gait = record.gait});
}

void VQReporter::stepStateChanged() {
    const kor_lock_guard guard(fLock);
    if (fStepState.read().walkingCode != fLastStepState) reportStepState();
}

void VQReporter::reportStepState() {
    const VQStepState state = fStepState.read();
    fLastStepState = state.walkingCode;
    fService.send(vq::ShortReport{vq::Kind::step_state, std::bit_cast<std::uint16_t>(state)});
}

void VQReporter::keepFloors() {
    const kor_lock_guard guard(fLock);
    fFloorSnapshot = fFloors.read();
}

void VQReporter::reportOnBody() {
    const kor_lock_guard guard(fLock);
    fReported.onBody = true;
    fService.send(vq::ShortReport{vq::Kind::on_body, std::bit_cast<std::uint16_t>(fOnBody.read())});
}

void VQReporter::reportCalibration() {
    const VQCalibrationRecord record = fCalibration.read();
    const VQCalibration& fit = record.calibration;
    const bool is_planar = fit.level == vq::CalibrationLevel::planar;
    fService.send(
        vq::CompassReport{.level = fit.level,
                          .wasReset = record.wasReset,
                          .supported = fit.supported,
                          .hostAwake = record.hostAwake,
                          .offset = fit.offset(),
                          .scale = fit.scale,
                          .gravity = fit.gravity,
                          .confidence = fit.confidence,
                          .residual = fit.residual,
                          .coverage = is_planar ? fit.horizontalCoverage : fit.solidCoverage,
                          .magnitudeError = fit.magnitudeError,
                          .flatness = fit.flatness});
}

void VQReporter::broadcastVariances() {
    const VQVector variances = fVariances.read();
    OSPRY_service_broadcast(variances_notification, 0, OSPRY_bytes_of(variances), fSender);
}
