// sensors-bench-host IMAGE: gives the benchmark's firmware an IMX343, and prints what it has
// counted. Fails when a figure is above its limit.

#include "camera/common/imageflow/bench/reader.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/devices/sensor/image_sensor.h"

#include <algorithm>

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "sensors-bench", .lent_memory = 0x10000000});
    chip::CameraWrapper wrapper(core);
    chip::CameraBoard board(core, wrapper);

    // The older layout, and a list of defects that is as long as it can be.
    chip::SensorModule module = {std::vector<std::uint8_t>(4096)};
    std::ranges::generate(module.nvm, [state = 1u]() mutable { return (state *= 69069) >> 24; });
    module.nvm[0] = 1;
    module.nvm[1] = 25;
    chip::ImageSensor sensor(board.clock(), chip::imx343, module);
    sensor.set(true);
    board.bus(0).connect(chip::imx343.bus_address, &sensor);

    read_figures(core, wrapper, argc, argv);
}
