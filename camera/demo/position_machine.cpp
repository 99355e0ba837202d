// camera-position IMAGE: a lens with position sensors goes where the host tells it, and the host is
// told where it is. The board knows better.

#include "camera/demo/run.h"
#include "chip/host/camera/camera_stream.h"

#include <cmath>
#include <cstdio>

namespace {

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t closed_loop = 1;
constexpr double q8 = 256;                    ///< heights have so many steps in a µm
constexpr std::uint32_t direct_focus = 0x710; // positions go past the focus filter

bool show(chip::CameraSystem& system) {
    chip::CameraHost& camera = system.camera;
    chip::CameraStream stream(camera, wide);
    system.board.front_end().set_detail(chip::Detail::none); // nobody looks at these frames
    if (!camera.start(1 << wide) || !stream.configure(6) || !stream.start() ||
        !stream.wait_for_frames(2))
        return false;
    camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {.property = direct_focus, .value = 1});
    if (!camera.ask<CISP_CMD_CH_APS_RUN_MODE_SET>(wide, {.value = closed_loop})) return false;

    std::printf("An AD5844 moves the wide camera's lens.\n"
                "      asked      told     it is at\n");
    bool agree = true;
    for (const int height : {150, 60, 300, 10, 220}) {
        if (!camera.ask<CISP_CMD_CH_APS_POSITION_SET>(
                wide, {.value = static_cast<std::int32_t>(height * q8)}) ||
            !stream.wait_for_frames(8))
            return false;
        const auto answer = camera.ask<CISP_CMD_CH_APS_POSITION_GET>(wide);
        if (!answer) return false;
        const double told = answer->value.position / q8;
        const double truth = system.cameras.floating_lens(wide).lens().place().z;
        std::printf("%8d um %7.1f um %9.1f um\n", height, told, truth);
        agree = agree && std::abs(told - truth) < 2 && std::abs(truth - height) < 3;
    }
    return stream.stop() && agree;
}

} // namespace

int main(int argc, char** argv) {
    return camera::demo::run_unbooted(argc, argv, [](chip::CameraSystem& system) {
        // Nobody tells the firmware how the device is held, so it takes the lens to look down.
        system.cameras.fit(wide, chip::actuators::ad5844).set_gravity({0, 0, -1});
        return system.boot() && show(system);
    });
}
