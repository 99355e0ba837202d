#pragma once
// The host of a benchmark that speaks through its log.

#include "camera/bench/words.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/core.h"
#include "chip/monitor/semihosting.h"

#include <cstdio>

/// Boots the image that the command line names on board 194 and prints its figures. Ends the
/// program, with 1 when a figure is above its limit: the firmware still runs, so the models must
/// not be taken down under it.
[[noreturn]] inline void read_figures(chip::monitor::Core& core, chip::CameraWrapper& wrapper,
                                      int argc, char** argv) {
    if (argc != 2 || !core.load(argv[1])) chip::monitor::semihosting::exit(2);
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
    chip::monitor::semihosting::exit(within ? 0 : 1);
}
