// camera-position IMAGE: two lenses with position sensors, of two makes, go where the host tells
// them, and the host is told where they are. The board knows better.

#include "camera/demo/run.h"
#include "chip/host/camera/camera_stream.h"

#include <cmath>
#include <cstdio>

namespace {

enum Camera : std::uint16_t { wide, tele };
constexpr double q8 = 256;                    ///< heights have so many steps in a µm
constexpr std::uint32_t direct_focus = 0x710; // positions go past the focus filter

bool show(chip::CameraSystem& system, Camera it) {
    chip::CameraHost& camera = system.camera;
    chip::CameraStream stream(camera, it);
    if (!stream.configure(6) || !stream.start() || !stream.wait_for_frames(2)) return false;
    camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(it, {.property = direct_focus, .value = 1});
    if (!camera.ask<CISP_CMD_CH_APS_RUN_MODE_SET>(it, {.value = LC_APS_MODE_GCOL})) return false;

    std::printf("      asked      told     it is at\n");
    bool agree = true;
    for (const int height : {150, 60, 300, 40, 220}) {
        if (!camera.ask<CISP_CMD_CH_APS_POSITION_SET>(
                it, {.value = static_cast<std::int32_t>(height * q8)}) ||
            !stream.wait_for_frames(8))
            return false;
        const auto answer = camera.ask<CISP_CMD_CH_APS_POSITION_GET>(it);
        if (!answer) return false;
        const double told = answer->value.position / q8;
        const double truth = system.cameras.floating_lens(it).lens().place().z;
        std::printf("%8d um %7.1f um %9.1f um\n", height, told, truth);
        agree = agree && std::abs(told - truth) < 2 && std::abs(truth - height) < 3;
    }
    return stream.stop() && agree;
}

/// What the factory has once measured, found again on the finished device.
bool measure(chip::CameraHost& camera, Camera it) {
    const auto focus = camera.ask<CISP_CMD_CH_CAMERA_AF_IDENT_CALIBRATION>(it);
    const auto sideways = camera.ask<CISP_CMD_CH_CAMERA_GLD_IDENT_CALIBRATION>(it);
    const auto influence = camera.ask<CISP_CMD_CH_CAMERA_APS_GLD_INTR_CALIBRATION>(it);
    const auto stops = camera.ask<CISP_CMD_CH_CAMERA_GLD_ENDSTOP_CALIBRATION>(it);
    const auto stop = camera.ask<CISP_CMD_CH_CAMERA_APS_FIELD_CALIBRATION>(it);
    if (!focus || !sideways || !influence || !stops || !stop) return false;
    const auto swings = [](const char* way, float hertz, float quality) {
        std::printf("%-9s %5.1f Hz, quality %3.1f\n", way, hertz / q8, quality / q8);
        return std::abs(hertz / q8 - 75) < 3 && std::abs(quality / q8 - 6) < 1;
    };
    bool agree = swings("along", focus->value.resFreqQ8, focus->value.resQQ8);
    agree &= swings("across x", sideways->value.resFreqXQ8, sideways->value.resQXQ8);
    agree &= swings("across y", sideways->value.resFreqYQ8, sideways->value.resQYQ8);
    std::printf("Its lower stop is at %.0f um.\n", stop->value.endStopPosUncorrected / q8);
    return agree && (influence->value.flags | stops->value.flags | stop->value.flags) == 0;
}

/// The older one subtracts its sensor's halves, and takes its coil for straight.
chip::LensModule older_lens() {
    chip::LensModule it;
    it.focus_sensor.is_difference = true;
    it.lift[2] = it.lift[3] = 0;
    return it;
}

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run_unbooted(argc, argv, [](chip::CameraSystem& system) {
        system.cameras.fit(wide, chip::actuators::ad5844);
        system.cameras.fit(tele, chip::actuators::rohm64305_early, older_lens());
        for (const Camera it : {wide, tele}) {
            chip::PositionActuator& lens = system.cameras.floating_lens(it);
            lens.set_temperature(system.cameras[it].celsius);
            // Nobody tells the firmware how the device is held, so it takes the lenses to look
            // down.
            lens.set_gravity({0, 0, -1});
        }
        system.board.front_end().set_detail(chip::Detail::none); // nobody looks at these frames
        if (!system.boot() || !system.camera.start(1 << wide | 1 << tele)) return false;
        std::printf("An AD5844 moves the wide camera's lens.\n");
        if (!show(system, wide)) return false;
        std::printf("A ROHM64305 moves the tele camera's lens.\n");
        if (!show(system, tele)) return false;
        std::printf("Measured again, the wide camera's lens swings\n");
        return measure(system.camera, wide);
    });
}
