// camera-white-balance IMAGE [briefly]

#include "camera/filters/Algorithm/3A/white_balance/demo/lamps.h"
#include "chip/monitor/core.h"

#include <cstdio>

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    // Exit code 2 means no usable image; a failed run ends with 1 and a good one with 0.
    if (argc < 2 || !core.load(argv[1])) return 2;
    chip::CameraSystem system(core, *chip::read_version_record(core, 0));
    std::string log;
    // The firmware's log is collected quietly and printed only if the run fails.
    system.host.log().listen([&](LogKind, std::string_view line) { log += line; });
    // Any second argument, whatever it says, asks for the brief run.
    const char* const fault = system.boot() && system.camera.start(1)
                                  ? camera::demo::change_lamps(system, argc > 2)
                                  : "the camera doesn't start";
    if (fault != nullptr) std::printf("%sFailed: %s.\n", log.c_str(), fault);
    return fault != nullptr;
}
