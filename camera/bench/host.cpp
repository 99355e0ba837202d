// camera-bench IMAGE: what a command of the host's costs the camera's firmware, and how many it
// answers in a second of the machine's time.
//
// The firmware's own processor counts, and only while the firmware runs: not the monitor's work for
// register accesses. So the commands that are counted come from there, too: from a timer that the
// firmware leaves alone, while it sleeps.

#include "camera/test_controller/test_commands.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/core.h"
#include "chip/monitor/instructions.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

using chip::monitor::instructions;

using camera::TestCommand;
using camera::TestOpcode;

constexpr unsigned rounds = 100;

/// The timer, at which the next command goes out.
struct Clock final : chip::Line {
    void set(bool level) override {
        if (!level) return;
        ARCH_WRITE(cntv_ctl_el0, 0);
        sent_at = instructions();
        io.send(command);
    }
    static void start() {
        constexpr std::uint64_t microsecond = 24;
        ARCH_WRITE(cntv_tval_el0, 50 * microsecond); // the firmware sleeps by then
        ARCH_WRITE(cntv_ctl_el0, 1);
    }
    Clock(chip::Channel& channel, const chip::RingMessage& message)
        : io(channel), command(message) {}

    chip::Channel& io;
    const chip::RingMessage command;
    std::uint64_t sent_at = 0;
};

/// The host's interrupt: the answer is there.
struct Stopwatch final : chip::Line {
    explicit Stopwatch(Clock& it) : clock(it) {}
    void set(bool level) override {
        if (!level || answers == rounds) return;
        // The kernel's tick may come in between; the shortest time is the command's alone.
        if (answers == 0)
            chip::monitor::count_instructions();
        else
            shortest = std::min(shortest, instructions() - clock.sent_at);
        if (++answers != rounds) Clock::start();
    }
    Clock& clock;
    unsigned answers = 0;
    std::uint64_t shortest = ~0ull;
};

/// Commands a second, with so many on their way. They go out together: a host that replaces each
/// answered command at once interrupts the firmware for every one, or not, as the emulator's cores
/// happen to take turns, and the figure jumps by a factor of two.
std::uint64_t rate(chip::PellumHost& host, const chip::RingMessage& command, unsigned on_the_way) {
    constexpr unsigned total = 2000;
    constexpr std::uint64_t second = 24'000'000;
    chip::Channel& io = host.channel("IO");
    unsigned sent = 0, answered = 0;
    io.receive([&](const chip::RingMessage&) { ++answered; });
    const std::uint64_t start = host.coprocessor().now();
    while (answered < total) {
        for (; sent - answered < on_the_way; ++sent)
            io.send(command);
        if (!host.wait([&] { return answered == sent; })) return 0;
    }
    io.receive([](const chip::RingMessage&) {});
    return answered * second / (host.coprocessor().now() - start);
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    chip::CameraWrapper wrapper(core);
    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));
    if (!host.start()) return 1;

    const chip::SharedMemory buffer = core.lend(sizeof(TestCommand));
    const TestCommand command{TestOpcode::count, 0};
    std::memcpy(buffer.data, &command, sizeof(command));
    const chip::RingMessage message{static_cast<std::uint32_t>(buffer.address), sizeof(command),
                                    sizeof(command)};
    const std::uint64_t one = rate(host, message, 1), eight = rate(host, message, 8);
    std::printf("commands a second, one at a time      %8llu\n",
                static_cast<unsigned long long>(one));
    std::printf("commands a second, eight on their way %8llu\n",
                static_cast<unsigned long long>(eight));

    Clock clock(host.channel("IO"), message);
    Stopwatch stopwatch(clock);
    constexpr unsigned virtual_timer = 1;
    core.connect_timer(virtual_timer, clock);
    wrapper.doorbells().connect_host(stopwatch);
    clock.io.send(message);
    if (!host.wait([&] { return stopwatch.answers == rounds; })) return 1;
    std::printf("instructions from the doorbell to the answered command %llu\n",
                static_cast<unsigned long long>(stopwatch.shortest));
    return one != 0 && eight != 0 ? 0 : 1;
}
