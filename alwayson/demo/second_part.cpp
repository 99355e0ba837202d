/*
 * Plays two groups of scenes on a machine that is already running: compass and pressure while the
 * device moves, then echoes and a trace through the hub. The first keeps the latest readings in
 * local variables that a listener fills. The second attaches a trace ring before it causes any
 * traffic, then wakes the host by a loose connector and counts the records. Both return false when
 * a step or a final check fails.
 */
#include "alwayson/demo/second_part.h"

#include "chip/host/hub/profile_ring.h"

#include <cstdio>

bool show_environment(HubMachine& machine) {
    using namespace chip::hub;
    using zeph::property::interval;
    std::puts("\n-- the device is turned face up, then to the east, and lifted by 3 m");
    double heading = 0, pascal = 0;
    HubHost& hub = machine.hub;
    // Holds references to the two locals above, so it must be replaced before they go. That is why
    // a failure below is kept in `runs` instead of returning at once.
    hub.listen([&](const Report& report) {
        const auto field = unpack<zeph::AxisSample>(report.payload);
        if (report.service.name == "compass") heading = std::atan2(field.y, field.x) / chip::degree;
        // The sample is in kilopascals as 16.16 fixed point: 101.325 kPa arrives as 6,640,435, and
        // dividing by 65.536 gives 101,325 Pa.
        if (report.service.name == "pressure")
            pascal = unpack<zeph::PressureSample>(report.payload).pressure / 65.536;
    });
    // Undoes the half turn about x that the sensor scenes have left behind.
    machine.world.turn(machine.now(), 0.1, chip::x_axis, -180);
    bool runs = hub.set("compass", zeph::property::latency, 20'000) &&
                hub.set("compass", interval, 20'000) && hub.set("pressure", interval, 40'000) &&
                hub.pass(150'000);
    // Kept before the lift as the reference. Both movements below take 0.3 s, and the six passes
    // of 70 ms last 0.42 s.
    const double on_the_ground = pascal;
    machine.world.turn(machine.now(), 0.3, chip::z_axis, -90);
    machine.world.move(machine.now(), 0.3, {0, 0, 3});
    for (int line = 0; runs && line < 6; ++line) {
        runs = hub.pass(70'000);
        std::printf("heading %5.1f degrees, %.1f Pa\n", heading, pascal);
    }
    hub.listen([](const Report&) {});
    // A turn by -90 degrees about z, clockwise from above, takes the heading from north to east.
    // Near the ground air pressure falls by about 12 Pa a metre, so 3 m make 36.
    return runs && std::abs(heading - 90) < 1 && std::abs(on_the_ground - pascal - 36) < 1 &&
           hub.set("compass", interval, 0) && hub.set("pressure", interval, 0);
}

namespace {

bool ping_modem(chip::hub::HubHost& hub) {
    using namespace chip::hub;
    namespace modem = zeph::modem;
    if (!hub.set("baseband", modem::disabled, 0) ||
        !hub.command("baseband", modem::send_echo, pack('\1', '\2')) || !hub.pass(10'000))
        return false;
    const Response echo = hub.command("baseband", modem::read_echo);
    std::printf("the modem answers 01 02 with");
    for (const std::byte byte : echo.reply)
        std::printf(" %02X", static_cast<unsigned>(byte));
    std::puts("");
    // The echo is a zero followed by the complement of each byte sent: 01 becomes FE and 02
    // becomes FD.
    return echo.reply == pack(0, '\xfe', '\xfd');
}

} // namespace

bool show_camera_and_trace(HubMachine& machine) {
    using namespace chip::hub;
    namespace isp = zeph::link;
    HubHost& hub = machine.hub;
    std::puts("\n-- the host pings modem and camera through the hub; the camera reads its "
              "companion chip");
    ProfileRing ring(machine.core, hub, 64);
    // The trace is to have only the modem's service, and the host's wakes.
    if (!hub.command("profile", zeph::profile::configure_by_text, pack("6:0:20,a:0:2")) ||
        !hub.command("profile", zeph::profile::keep_newest, pack(0)) || !ring.attach() ||
        !ping_modem(hub))
        return false;
    const Bytes link = pack(std::uint8_t{isp::control});
    // The camera's end is opened first, so that it is there to answer the ping.
    if (!machine.camera.open(isp::control) || !hub.command("galdrincontrol", isp::ping, link) ||
        !hub.pass(2000))
        return false;
    const Response answer = hub.command("galdrincontrol", isp::read_ping, link);
    const auto ping = unpack<isp::PingRecord>(answer.reply);
    const Response identity =
        machine.camera.ask(isp::control, isp::i2c_read,
                           pack(isp::I2CRequest{0, 0, zeph::board::companion_address, 0, 2}));
    std::printf("answered after %llu us; the chip says %#x\n",
                static_cast<unsigned long long>(ping.answered_at - ping.sent_at), identity.word());

    std::puts(
        "\n-- the projector's connector comes loose while the host sleeps; the trace of all that");
    // The pin may change only after the hub has been told that the host sleeps, or the trace would
    // lack the wake it is meant to show.
    if (!hub.sleep()) return false;
    machine.board.pins[0].input(zeph::board::projector_pin).set(true);
    if (!hub.pass(2000) || !hub.wake() || !hub.command("profile", zeph::profile::sync) ||
        !hub.pass(2000))
        return false;
    const auto records = ring.drain();
    for (const OSPRYProfileRecord& record : records)
        std::puts(describe(record).c_str());

    constexpr std::uint16_t measure_clock = 40;
    const auto hertz = unpack<std::uint64_t>(hub.command("OSPRYApp", measure_clock).reply);
    std::printf("the core counts %.0f million cycles a second\n", static_cast<double>(hertz) / 1e6);
    // The number of records is exact, so another modem command or another sleep between attach()
    // and drain() can change it.
    return answer && identity.word() == zeph::board::companion_identity && records.size() == 11 &&
           hertz != 0;
}
