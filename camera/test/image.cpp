// camera-test IMAGE: what only the real image can show of starts, sleep and faults.

#include "camera/test/image.h"

#include "chip/devices/camera/camera_board.h"

using camera::TestCommand;
using camera::TestOpcode;

namespace {

using Chip = camera::test::ImageChip;

// The log is kept over both starts, so each search needs a number of its own: the first line is
// still there after the second start. The last answer is 1 though there were two starts, for count
// is the one command sent since the second.
bool counts_its_starts(Chip& chip) {
    return chip.host.start() && chip.says("Restart count : 1") && chip.host.start() &&
           chip.says("Restart count : 2") && chip.ask(TestOpcode::count) == 1;
}

bool sleeps(Chip& chip) {
    constexpr std::uint32_t cadence = 10'000; // a timer that runs
    if (!chip.host.start() || chip.ask(TestOpcode::cadence, cadence) != 0) return false;
    // The listener below writes here when the answer comes, which is looked for only after the
    // resume. So this variable has to live until the wait at the end is over.
    std::uint32_t answer = 0;
    const TestCommand command{TestOpcode::suspend, 14};
    chip.io.send(std::as_bytes(std::span(&command, 1)), sizeof(command),
                 [&](chip::CommandSender::Answer it) {
                     std::memcpy(&answer, &it[sizeof(TestOpcode)], sizeof(answer));
                 });
    if (!chip.host.wait_for_sleep()) return false;
    chip.wrapper.reset();
    // The commands since the start are cadence, suspend, cadence and count itself, which matches
    // the 4: the sleep hasn't set the tally back.
    return chip.host.resume() && chip.says("------- Resumed -------") &&
           chip.host.wait([&] { return answer == 42; }) && chip.ask(TestOpcode::cadence) == 0 &&
           chip.ask(TestOpcode::count) == 4;
}

bool cycles_its_board(Chip& chip) {
    constexpr std::uint16_t regulator = 0x302;
    chip::CameraBoard board(chip.core, chip.wrapper);
    if (!chip.host.start()) return false;
    std::uint32_t heap = 0;
    std::size_t loans = 0;
    for (int cycle = 0; cycle < 100; ++cycle) {
        if (chip.ask(TestOpcode::power_on) != 4 || board.power_chip()[regulator] != 1) return false;
        const std::uint32_t in_use = chip.ask(TestOpcode::power_off);
        // The first cycle sets the measure, so what it allocates for good isn't taken for a leak.
        // Later cycles must come back to the same heap; the lent blocks are compared once, at the
        // end.
        if (cycle == 0) heap = in_use, loans = chip.host.memory().blocks().size();
        if (in_use != heap || board.power_chip()[regulator] != 0) return false;
    }
    return chip.host.memory().blocks().size() == loans && chip.log.find("ERR") == chip.log.npos;
}

bool shuts_down(Chip& chip) {
    if (!chip.host.start()) return false;
    chip.order(TestOpcode::shut_down);
    if (!chip.host.wait_for_sleep()) return false;
    constexpr std::uint64_t shutdown = 0x48;
    chip.wrapper.core().configuration()[shutdown] = 1;
    chip.wrapper.doorbells().ring(0);
    // In the good case says() fails here, and so prints "it never said: Exception" and the log
    // although the part is right.
    return chip.ends() && !chip.says("Exception");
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
    // One less than prepare() has put there must already be too little. The reason is searched for
    // in the first 16 MiB of the core's memory (16 << 20), not in the host's log.
    --block.extra_heap_size;
    if (chip.host.lend(block)) return false;
    const auto memory = chip.core.memory(0, 16 << 20);
    const std::string_view ram(reinterpret_cast<const char*>(memory.data()), memory.size());
    return ram.find(": *extra_heap_size >= extra_heap_size_min\n") != ram.npos;
}

} // namespace

int main(int argc, char** argv) {
    constexpr camera::test::ImagePart<Chip> parts[] = {
        {"counts its cold starts", counts_its_starts},
        {"sleeps and goes on", sleeps},
        {"powers its board on and off 100 times", cycles_its_board},
        {"shuts down on a stack in lent memory", shuts_down},
        {"reports faults", reports_faults},
        {"reports faults of interrupt handlers", reports_faults_of_interrupts},
        {"tells why it doesn't start", tells_why_it_doesnt_start},
    };
    return camera::test::run_parts<Chip>(parts, argc, argv);
}
