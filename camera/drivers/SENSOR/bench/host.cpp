// sensors-bench-host IMAGE: gives the benchmark's firmware an IMX343, an IMX405 and a VD56G0, and
// prints what it has counted. Fails when a figure is above its limit.

#include "camera/bench/reader.h"
#include "chip/devices/calibration/measured.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/devices/sensor/image_sensor.h"

#include <algorithm>

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "sensors-bench", .lent_memory = 0x10000000});
    chip::CameraWrapper wrapper(core);
    chip::CameraBoard board(core, wrapper);

    // A calibrated module, with a list of defects that is as long as it can be.
    using namespace chip::calibration;
    constexpr std::size_t first_defect = 0xA85;
    chip::SensorModule module = {measured_image(Position::wide, {})};
    std::generate(module.nvm.begin() + first_defect, module.nvm.end(),
                  [state = 1u]() mutable { return (state *= 69069) >> 24; });
    chip::ImageSensor sensor(board.clock(), chip::imx343, module);
    sensor.set(true);
    board.bus(0).connect(chip::imx343.bus_address, &sensor);

    chip::ImageSensor wide(board.clock(), chip::imx405);
    wide.set(true);
    board.bus(1).connect(chip::imx405.bus_address, &wide);

    chip::ImageSensor infrared(board.clock(), chip::vd56g0);
    infrared.set(true);
    board.bus(2).connect(chip::vd56g0.bus_address, &infrared);

    read_figures(core, wrapper, argc, argv);
}
