// sensors-bench-host IMAGE: gives the benchmark's firmware an IMX343, and prints what it has
// counted. Fails when a figure is above its limit.

#include "camera/common/imageflow/bench/words.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/devices/sensor/image_sensor.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/core.h"
#include "chip/monitor/semihosting.h"

#include <algorithm>
#include <cstdio>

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

    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));
    std::string log;
    bool within = false, above = false; // other tasks may log after the verdict
    host.log().listen([&](LogKind, std::string_view line) {
        log += line;
        within |= log.ends_with(all_within_limits);
        above |= log.ends_with(some_above_limits);
        if (line.starts_with(figure_mark))
            std::printf("%.*s", static_cast<int>(line.size()), line.data());
    });
    std::printf("%84s\n", "at most");
    const auto finished = [&] { return within || above; };
    if (!host.start({.platform = 194}) || !host.wait(finished)) std::printf("%s", log.c_str());
    // The firmware still runs, so the models must not be taken down under it.
    chip::monitor::semihosting::exit(within ? 0 : 1);
}
