/*
 * Feeds compass and accelerometer samples to a calibrator and publishes the calibration records
 * that it hands back. Everything depends on the calibrator that start creates once a compass is
 * found: without one nothing is subscribed, and commands are dropped. The host's commands can seed
 * the calibration, make it forget, or give the field's expected magnitude.
 */
#include "alwayson/motion/compass/VQGeomagneticModule.h"

#include "alwayson/motion/core/VQOspryServiceInterface.h"

void VQGeomagneticModule::start(RunLoop* loop, VQModuleHost& service) {
    using Self = VQGeomagneticModule;
    if (!VQOspryServiceInterface{}.findService(VQ_compass)) return;
    fCalibrator.emplace(VQ_compass_limit(), publishResult, &service);
    fCompass.subscribe<&Self::processCompassSamples>(this, loop);
    fAccel.subscribe<&Self::processAccelSamples>(this, loop);
    fActivity.subscribe<&Self::contextChanged>(this, loop);
    // A passive client gets samples only while some other client keeps the compass active, so
    // calibrating alone never demands it.
    fCompass.setPassive();
    fAccel.activate();
    fActivity.activate();
}

void VQGeomagneticModule::processCommand(const VQCommand& command) {
    if (!fCalibrator) return;
    if (command.opcode() == vq::Opcode::seed_compass) return seed(command.as<vq::SeedCompass>());
    if (command.opcode() == vq::Opcode::reset_compass) {
        VQ_log("Received command to reset compass calibration");
        fCalibrator->forget(OSPRY_get_current_timestamp());
    } else if (command.opcode() == vq::Opcode::geomagnetic_model) {
        const float magnitude = command.as<vq::GeomagneticModel>().fMagnitude;
        VQ_log("fGeomagneticModelDataDispatcher,fMagnitude,%f", magnitude);
        if (!vq::is_usable(magnitude)) return VQ_log_unusable(command.opcode());
        fCalibrator->fMagnitude = magnitude;
    }
}

void VQGeomagneticModule::seed(const vq::SeedCompass& seed) {
    // The seed's offset is taken off before scaling, but a calibration adds its shift afterwards:
    // scale 0.025 and offset 8 give the shift -0.2.
    const VQCalibration calibration{
        .confidence = seed.confidence, .scale = seed.scale, .shift = -(seed.scale * seed.offset)};
    if (!is_usable(seed.offset) || !is_usable(seed.scale) || !vq::is_usable(seed.confidence) ||
        !(calibration.radius() > 0 && vq::is_usable(calibration.radius())))
        return VQ_log_unusable(seed.opcode);
    fCalibrator->seed(calibration);
}

void VQGeomagneticModule::processCompassSamples() {
    // One run of the handler may find several samples waiting, so it reads until none is left.
    while (const auto sample = fCompass.readNext())
        fCalibrator->addField(*sample);
}

void VQGeomagneticModule::processAccelSamples() {
    while (const auto sample = fAccel.readNext())
        fCalibrator->addAccel(*sample);
}

void VQGeomagneticModule::publishResult(void* service, VQCalibrationRecord record) {
    record.hostAwake = static_cast<VQModuleHost*>(service)->isHostAwake();
    VQ_channels.calibration.publish(record);
}
