// camera-bench IMAGE: what a command of the host's costs the camera's firmware, how many it answers
// in a second of the machine's time, and how much heap it needs.
//
// The firmware's own processor counts, and only while the firmware runs: not the monitor's work for
// register accesses. So the commands that are counted come from there, too: from a timer that the
// firmware leaves alone, while it sleeps.

#include "chip/host/camera/camera_system.h"
#include "chip/host/pellum/debug_client.h"
#include "chip/monitor/core.h"
#include "chip/monitor/instructions.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

using chip::monitor::instructions;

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

/// A record of zeros, where the firmware can read it.
chip::RingMessage blank_command(chip::Coprocessor& core, const camera::wire::CommandRow& row) {
    const chip::SharedMemory buffer = core.lend(row.size);
    std::memset(buffer.data, 0, row.size);
    std::memcpy(buffer.data + offsetof(sCIspControllerCmdHdr, id), &row.id, sizeof(row.id));
    if (row.id == CISP_CMD_START)
        buffer.data[sizeof(sCIspControllerCmdHdr)] = std::byte{1}; // of no channel
    return {static_cast<std::uint32_t>(buffer.address), row.size, row.size};
}

/// A line of the log would ring the host's doorbell before the answer does.
void silence(chip::PellumHost& host) {
    chip::DebugClient agent(host);
    agent.set_levels(0, 0);
    for (const chip::DebugClient::Machine& machine : agent.machines())
        agent.set_machine_level(machine.handle, 0);
}

/// At their full size, with raw buffers that the firmware gets for itself.
bool stream_two_cameras(chip::CameraHost& camera) {
    for (const std::uint16_t channel : {0, 1})
        if (!camera.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(channel) ||
            !camera.ask<CISP_CMD_CH_START>(channel))
            return false;
    return camera.ask<CISP_CMD_CH_STOP>(0) && camera.ask<CISP_CMD_CH_STOP>(1);
}

/// A figure of the debug agent's report on the heap.
std::size_t heap_figure(chip::PellumHost& host, std::string_view label) {
    const auto report = chip::DebugClient(host).report(chip::DebugClient::Command::heap);
    const std::size_t at = report ? report->find(label) : std::string::npos;
    return at != std::string::npos ? std::strtoul(&(*report)[at + label.size()], nullptr, 10) : 0;
}

/// What a stop sets free goes back a moment after its answer, within the time of a question or two.
std::size_t settled_heap(chip::PellumHost& host) {
    std::size_t bytes = 0;
    for (int question = 0; question < 4; ++question)
        bytes = heap_figure(host, "allocated memory: ");
    return bytes;
}

} // namespace

int main(int argc, char** argv) {
    using camera::wire::commands;
    constexpr std::uint64_t instruction_budget = 41'000; // a hundredth of a frame at 240 a second
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::CameraSystem system(core, *chip::read_version_record(core, 0));
    chip::PellumHost& host = system.host;
    if (!system.boot() || !system.camera.start(0b0011) || !stream_two_cameras(system.camera))
        return 1;

    const std::size_t heap = heap_figure(host, "allocated wm: "),
                      granted = host.wishes().extra_heap;
    std::printf("peak heap with two cameras, KiB of the %zu granted %8zu\n", granted >> 10,
                heap >> 10);

    std::size_t left[2];
    for (std::size_t& bytes : left) {
        if (!system.camera.stop()) return 1;
        bytes = settled_heap(host);
        if (!system.camera.start(0b0011) || !stream_two_cameras(system.camera)) return 1;
    }
    std::printf("bytes of heap that a round leaves behind %5ld\n",
                static_cast<long>(left[1] - left[0]));

    silence(host);
    const chip::RingMessage query = blank_command(core, *camera::wire::find(CISP_CMD_CONFIG_GET));
    const std::uint64_t one = rate(host, query, 1), eight = rate(host, query, 8);
    std::printf("commands a second, one at a time      %8llu\n",
                static_cast<unsigned long long>(one));
    std::printf("commands a second, eight on their way %8llu\n",
                static_cast<unsigned long long>(eight));

    bool within = one != 0 && eight != 0 && heap != 0 && heap <= granted && left[0] == left[1];
    std::printf("instructions from the doorbell to the answer\n");
    for (const eCIspCmdID id :
         {commands[0].id, CISP_CMD_CONFIG_GET, CISP_CMD_CH_CROP_GET, std::end(commands)[-1].id}) {
        const camera::wire::CommandRow& row = *camera::wire::find(id);
        Clock clock(host.channel("IO"), blank_command(core, row));
        Stopwatch stopwatch(clock);
        constexpr unsigned virtual_timer = 1;
        core.connect_timer(virtual_timer, clock);
        system.wrapper.doorbells().connect_host(stopwatch);
        clock.io.send(clock.command);
        if (!host.wait([&] { return stopwatch.answers == rounds; })) return 1;
        std::printf("  0x%04x %-46s %8llu\n", row.id, row.name,
                    static_cast<unsigned long long>(stopwatch.shortest));
        within &= stopwatch.shortest < instruction_budget;
    }
    return within ? 0 : 1;
}
