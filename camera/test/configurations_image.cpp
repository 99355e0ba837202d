// camera-configurations IMAGE: every configuration of the three cameras of the board, and those
// with two exposures of all sensors that a board can start.

#include "camera/demo/SensorRound.h"
#include "camera/demo/run.h"
#include "camera/test/configurations.h"

using namespace camera;

int main(int argc, char** argv) {
    const int result = demo::run(argc, argv, [](chip::CameraSystem& system) {
        for (const std::uint16_t channel : {0, 1, 2})
            if (test::stream_each_configuration(system, channel) <= 0) return false;
        return true;
    });
    if (result != 0) return result;

    // The native machine has no memory for most of them.
    std::vector<demo::FittedSensor> rear = demo::fitted_sensors(chip::Scene());
    std::erase_if(rear, [](const demo::FittedSensor& it) {
        const bool is_done = it.chip == &chip::imx343 || it.chip == &chip::imx353;
        return is_done || it.camera > 1 || it.boot.is_provisioned || it.board != 194;
    });
    for (const auto& now : demo::power_ups(rear)) {
        const int rc = demo::run_unbooted(argc, argv, [&](chip::CameraSystem& system) {
            demo::SensorRound::fit(system, now);
            return system.boot() && std::ranges::all_of(now, [&](const demo::FittedSensor& it) {
                       std::printf("%s\n", it.name);
                       return test::stream_each_configuration(system, it.camera, true) >= 0;
                   });
        });
        if (rc != 0) return rc;
    }
    return 0;
}
