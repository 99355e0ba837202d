// camera-test IMAGE [WORD]: what only the real image can show, each part on a coprocessor of its
// own. With a word, only parts whose name has it.

#include "camera/test_commands.h"
#include "chip/devices/camera_wrapper.h"
#include "chip/host/command_sender.h"
#include "chip/monitor/core.h"

#include <cstdio>

using camera::TestCommand;
using camera::TestOpcode;

namespace {

struct Chip {
    explicit Chip(const char* image)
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
        return answer ? answer->value : ~0u;
    }

    chip::monitor::Core core{{.name = "camera-fw", .lent_memory = 0x10000000}};
    chip::CameraWrapper wrapper{core};
    bool loaded;
    chip::PellumHost host;
    chip::CommandSender io;
    std::string log;
};

bool counts_its_starts(Chip& chip) {
    return chip.host.start() && chip.says("Restart count : 1") && chip.host.start() &&
           chip.says("Restart count : 2") && chip.ask(TestOpcode::count) == 1;
}

bool sleeps(Chip& chip) {
    constexpr std::uint32_t cadence = 10'000; // a timer that runs
    if (!chip.host.start() || chip.ask(TestOpcode::cadence, cadence) != 0) return false;
    std::uint32_t answer = 0;
    const TestCommand command{TestOpcode::suspend, 14};
    chip.io.send(std::as_bytes(std::span(&command, 1)), sizeof(command),
                 [&](chip::CommandSender::Answer it) {
                     std::memcpy(&answer, &it[sizeof(TestOpcode)], sizeof(answer));
                 });
    if (!chip.host.wait_for_sleep()) return false;
    chip.wrapper.reset();
    return chip.host.resume() && chip.says("------- Resumed -------") &&
           chip.host.wait([&] { return answer == 42; }) && chip.ask(TestOpcode::cadence) == 0 &&
           chip.ask(TestOpcode::count) == 4;
}

bool shuts_down(Chip& chip) {
    if (!chip.host.start()) return false;
    chip.order(TestOpcode::shut_down);
    if (!chip.host.wait_for_sleep()) return false;
    constexpr std::uint64_t shutdown = 0x48;
    chip.wrapper.core().configuration()[shutdown] = 1;
    chip.wrapper.doorbells().ring(0);
    return chip.ends();
}

bool reports_faults(Chip& chip) {
    if (!chip.host.start()) return false;
    chip.order(TestOpcode::fault);
    return chip.ends() && chip.says("  Type: 0 (Synchronous)\n") &&
           chip.says("   FAR: 0x0000000000000010\n") && chip.says("Possible Exception TASK = ISP");
}

bool reports_faults_of_interrupts(Chip& chip) {
    if (!chip.host.start()) return false;
    chip.order(TestOpcode::late_fault);
    return chip.ends() && chip.says("   FAR: 0x0000000000000010\n") && chip.says("Backtrace:: \n");
}

bool tells_why_it_doesnt_start(Chip& chip) {
    if (!chip.host.greet()) return false;
    sBootArgs block = chip.host.prepare({});
    --block.extra_heap_size;
    if (chip.host.lend(block)) return false;
    const auto memory = chip.core.memory(0, 16 << 20);
    const std::string_view ram(reinterpret_cast<const char*>(memory.data()), memory.size());
    return ram.find(": *extra_heap_size >= extra_heap_size_min\n") != ram.npos;
}

} // namespace

int main(int argc, char** argv) {
    constexpr struct {
        const char* what;
        bool (*is_so)(Chip& chip);
    } parts[] = {
        {"counts its cold starts", counts_its_starts},
        {"sleeps and goes on", sleeps},
        {"shuts down on a stack in lent memory", shuts_down},
        {"reports faults", reports_faults},
        {"reports faults of interrupt handlers", reports_faults_of_interrupts},
        {"tells why it doesn't start", tells_why_it_doesnt_start},
    };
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
