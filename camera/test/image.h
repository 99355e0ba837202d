/*
 * Runs named checks against a firmware image and counts those that fail. For each chosen part,
 * run_parts builds a new chip, loads the image into its core and calls the part with it. Within a
 * part the host's log lines gather in one string, which says() searches while the host runs, and
 * commands go out through one sender, with or without waiting for their answers.
 */
#pragma once
// Tests of the camera's real image. A machine program runs its parts, each on a coprocessor of its
// own: PROGRAM IMAGE [WORD]. With a word, only parts whose name has it.

#include "camera/test_controller/test_commands.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/host/pellum/command_sender.h"
#include "chip/monitor/core.h"

#include <cstdio>

namespace camera::test {

struct ImageChip {
    explicit ImageChip(const char* image)
        : loaded(core.load(image)),
          host(core, {wrapper.scratch(), wrapper.doorbells()}, *chip::read_version_record(core, 0)),
          io(host, "IO") {
        host.log().listen([this](LogKind, std::string_view line) { log += line; });
    }

    bool says(std::string_view text) {
        if (host.wait([&] { return log.find(text) != log.npos; })) return true;
        std::printf("it never said: %s\n%s\n", text.data(), log.c_str());
        return false;
    }
    bool ends() {
        for (; !core.stopped(); core.pause())
            host.poll();
        // Once more, for what the core wrote just before it stopped.
        host.poll();
        return true;
    }
    /// Without an answer.
    void order(TestOpcode opcode) {
        const TestCommand command{opcode, 0};
        io.send(std::as_bytes(std::span(&command, 1)), sizeof(command),
                [](chip::CommandSender::Answer) {});
    }
    std::uint32_t ask(TestOpcode opcode, std::uint32_t value = 0) {
        const auto answer = io.ask(TestCommand{opcode, value});
        // No answer reads as 0xFFFFFFFF, so a comparison with a small expected value fails as
        // well.
        return answer ? answer->value : ~0u;
    }

    chip::monitor::Core core{{.name = "camera-fw", .lent_memory = 0x10000000}};
    chip::CameraWrapper wrapper{core};
    // Declared before host because members are built in this order: host's initialiser reads the
    // version record from a core that has the image by then.
    bool loaded;
    chip::PellumHost host;
    chip::CommandSender io;
    std::string log;
};

template <typename Chip>
struct ImagePart {
    const char* what;
    bool (*is_so)(Chip& chip);
};

/// How many have gone wrong.
template <typename Chip>
int run_parts(std::span<const ImagePart<Chip>> parts, int argc, char** argv) {
    if (argc < 2) return 1;
    int wrong = 0;
    for (const auto& part : parts) {
        if (argc > 2 && std::strstr(part.what, argv[2]) == nullptr) continue;
        Chip chip(argv[1]);
        const bool right = chip.loaded && part.is_so(chip);
        std::printf("%s: %s\n", part.what, right ? "yes" : "NO");
        wrong += !right;
    }
    return wrong;
}

} // namespace camera::test
