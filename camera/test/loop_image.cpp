// SUBJECT-loops IMAGE NAME...: these loops, each on a coprocessor of its own.

#include "camera/test/loop.h"
#include "chip/monitor/core.h"

#include <cstdio>

int main(int argc, char** argv) {
    using camera::test::Loop, camera::test::loops;
    // With argc 1, min() gives subspan(1), which is empty, so the result is 0. The body, which
    // reads argv[1], is reached from three arguments on.
    for (const std::string_view name : std::span(argv, argc).subspan(std::min(argc, 2))) {
        const auto loop = std::ranges::find(loops, name, &Loop::name);
        chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
        if (loop == loops.end() || !core.load(argv[1])) return 2;
        chip::CameraSystem system(core, *chip::read_version_record(core, 0));
        std::string log;
        system.host.log().listen([&](LogKind, std::string_view line) { log += line; });
        // An ERR in the log counts against a loop even if it closes.
        const bool closes = system.boot() && loop->closes(system) && log.find("ERR") == log.npos;
        std::printf("%s%s: %s\n", closes ? "" : log.c_str(), loop->name, closes ? "yes" : "NO");
        if (!closes) return 1;
    }
    return 0;
}
