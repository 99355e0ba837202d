#pragma once
// The machine of a demonstration that works with camera-fw.

#include "chip/host/camera/camera_system.h"
#include "chip/monitor/core.h"

#include <cstdio>

namespace camera::demo {

/// Loads the image that the command line names and calls show(system), which boots it. Where that
/// fails, it prints what the firmware has logged. Answers what main() returns.
template <typename Show>
int run_unbooted(int argc, char** argv, Show show, std::uint32_t board_id = 194) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x20000000});
    if (argc < 2 || !core.load(argv[1])) return 2;
    chip::CameraSystem system(core, *chip::read_version_record(core, 0), board_id);
    std::string log;
    system.host.log().listen([&](LogKind, std::string_view line) { log += line; });
    if (show(system)) return 0;
    std::printf("%sThe firmware hasn't done that.\n", log.c_str());
    return 1;
}

/// The same, already booted.
template <typename Show>
int run(int argc, char** argv, Show show) {
    return run_unbooted(argc, argv,
                        [&](chip::CameraSystem& system) { return system.boot() && show(system); });
}

} // namespace camera::demo
