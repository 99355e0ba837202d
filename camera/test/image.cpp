// camera-test IMAGE [WORD]: what only the real image can show, each part on a coprocessor of its
// own. With a word, only parts whose name has it.

#include "camera/test/host.h"
#include "chip/monitor/core.h"

#include <string_view>

using camera::TestCommand;
using camera::TestOpcode;
using camera::test::Host;

namespace {

struct Chip {
    explicit Chip(const char* image) { loaded = core.load(image); }

    bool says(std::string_view text) {
        const std::uint64_t patience = core.now() + 24'000'000;
        host.wait([&] { return host.log.find(text) != host.log.npos || core.now() > patience; });
        if (host.log.find(text) != host.log.npos) return true;
        std::printf("it never said: %s\n%s\n", text.data(), host.log.c_str());
        return false;
    }
    void order(TestOpcode opcode, std::uint32_t value = 0) {
        const TestCommand command{opcode, value};
        buffer = static_cast<std::uint32_t>(core.lend(64).address);
        host.send(&command, sizeof(command), buffer);
    }

    chip::monitor::Core core{{.name = "camera-fw", .lent_memory = 0x10000000}};
    Host host{core};
    std::uint32_t buffer = 0;
    bool loaded;
};

bool counts_its_starts(Chip& chip) {
    chip.host.boot();
    if (!chip.says("Restart count : 1")) return false;
    chip.host.boot();
    return chip.says("Restart count : 2") && chip.host.ask(TestOpcode::count).value == 1;
}

bool sleeps(Chip& chip) {
    chip.host.boot();
    chip.host.ask(TestOpcode::cadence, 10'000); // a timer that runs
    chip.host.registers.set_scratch(0, 0);
    chip.order(TestOpcode::suspend, 14);
    chip.host.wait([&] { return chip.host.registers.scratch(0) == pellum_handshake_word; });
    chip.host.registers.lose_power();
    chip.core.start();
    chip.host.take();
    TestCommand answer;
    std::memcpy(&answer, chip.core.memory(chip.buffer, sizeof(answer)).data(), sizeof(answer));
    return answer.value == 42 && chip.says("------- Resumed -------") &&
           chip.host.ask(TestOpcode::cadence, 0).value == 0 &&
           chip.host.ask(TestOpcode::call_host, 1).value == 2;
}

bool shuts_down(Chip& chip) {
    chip.host.boot();
    chip.host.registers.set_scratch(0, 0);
    chip.order(TestOpcode::shut_down);
    chip.host.wait([&] { return chip.host.registers.scratch(0) == pellum_handshake_word; });
    chip.host.registers.end_shutdown();
    chip.host.registers.ring(0);
    chip.host.wait([&] { return chip.core.stopped(); });
    return true;
}

bool reports_faults(Chip& chip) {
    chip.host.boot();
    chip.order(TestOpcode::fault);
    return chip.says("  Type: 0 (Synchronous)\n") && chip.says("   FAR: 0x0000000000000010\n") &&
           chip.says("Possible Exception TASK = ISP");
}

bool reports_faults_of_interrupts(Chip& chip) {
    chip.host.boot();
    chip.order(TestOpcode::late_fault);
    return chip.says("   FAR: 0x0000000000000010\n") && chip.says("Backtrace:: \n");
}

bool tells_why_it_doesnt_start(Chip& chip) {
    chip.host.offer({.extra_heap = 58 << 20});
    const auto memory = chip.core.memory(0, 16 << 20);
    const std::string_view ram(reinterpret_cast<const char*>(memory.data()), memory.size());
    constexpr std::string_view text = ": *extra_heap_size >= extra_heap_size_min\n";
    for (int i = 0; i < 10; ++i)
        chip.core.pause();
    return ram.find(text) != ram.npos && chip.host.registers.scratch(7) != pellum_handshake_word;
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
