/*
 * Tests the projectors' lasers by the light that comes out, not by their registers. The first
 * fixture writes registers over a bare bus and makes its own pulses on a manual clock. The other
 * puts a whole dot projector on a board, where a camera's exposures set the pulses. The light is
 * read through a `LightMeter` or directly from `on_light`.
 */
#include "chip/devices/camera/test/bare_cameras.h"
#include "chip/devices/projector/dot_projector.h"
#include "chip/devices/projector/light_meter.h"

namespace {

struct Lasers : testing::Test {
    void write(std::uint8_t address, std::initializer_list<std::pair<int, int>> registers) {
        for (const auto& [at, value] : registers) {
            chip::SmbusWire::Transfer transfer{
                address, {static_cast<std::uint8_t>(at), static_cast<std::uint8_t>(value)}};
            bus.carry(transfer);
        }
    }
    void pulse(chip::PulsedLaser& laser, std::uint64_t microseconds) {
        // A millisecond has 24,000 ticks. The pulse starts 1 ms ahead and must end within the 33
        // ms that follow, or its light isn't counted yet when this returns.
        laser.strobe(clock.now() + 24'000, clock.now() + 24'000 + 24 * microseconds);
        clock.advance(24'000 * 33);
    }
    ManualClock clock;
    chip::SmbusWire bus;
};

TEST_F(Lasers, FenwaShinesOnlyArmedAndSelected) {
    chip::Fenwa projector(clock);
    chip::LightMeter meter(projector);
    projector.set(true);
    bus.connect(chip::Fenwa::bus_address, &projector);
    // The meter's charge only grows, so one pulse's share is the difference. Without light the
    // meter isn't called, and it is 0.
    const auto charge = [&] {
        const double before = meter.charge;
        pulse(projector.laser, 1000);
        return meter.charge - before;
    };
    write(0x55, {{0x4C, 155}, {0x4D, 37}, {0x54, 1}, {0x49, 2}});
    EXPECT_EQ(charge(), 0);
    // The currents written before arming still count: 1.528 mA s in 1 ms are 1,528 mA.
    write(0x55, {{0x2E, projector.arm_key}});
    EXPECT_NEAR(charge(), 1.528, 0.001);
    write(0x55, {{0x49, 4}});
    EXPECT_NEAR(charge(), 0.225, 0.001);
    EXPECT_GT(projector.dose(0, clock.now()).lux_seconds, 0);
    projector.raise_fault(1, 1);
    EXPECT_EQ(charge(), 0);
    write(0x55, {{0x2E, projector.arm_key}}); // the fault is still there
    EXPECT_EQ(charge(), 0);
    EXPECT_EQ(meter.late_pulses, 0u);
}

TEST_F(Lasers, TheMeterEndsTheRunWhenForbiddenLightGoesOn) {
    chip::Dunmor projector(clock, chip::Dunmor::Revision::b0);
    chip::LightMeter meter(projector);
    projector.set(true);
    projector.connect(bus);
    write(0x33, {{0x54, 200}, {0x55, 1}});
    pulse(projector.laser, 1000);
    EXPECT_NEAR(meter.charge, 2.4, 0.001);

    // The first pulse left 0.053 degrees. With them the next starts just below 70, and the one
    // after it just above.
    projector.surroundings = 69.94;
    pulse(projector.laser, 1000);
    pulse(projector.laser, 1000); // on its way when it got too hot
    EXPECT_EQ(meter.late_pulses, 1u);
    // The death happens in a child process. Here the clock, the laser and the count of late pulses
    // stay as they were.
    EXPECT_DEATH(pulse(projector.laser, 1000), "too hot");
    // Below 60 even with the warmth left over, so this pulse is allowed and ends the row of late
    // ones. Between 60 and 70 the module would still count as hot.
    projector.surroundings = 59;
    pulse(projector.laser, 1000);
    meter.is_allowed = false;
    pulse(projector.laser, 1000);
    EXPECT_DEATH(pulse(projector.laser, 1000), "the host forbids it");
}

struct LasersUnderASensor : BareCameras {
    // The member `projector` is built before this body runs, so it is there when the supplies come
    // on.
    LasersUnderASensor() { supply(board.wiring().projector); }
    chip::DotProjector projector{board, board.bus(3)};
};

TEST_F(LasersUnderASensor, EachPulseLastsAsLongAsItsExposureAfterARestartToo) {
    constexpr std::uint32_t frame_length = 3198; // 16.7 ms
    std::vector<double> widths;
    projector.lasers.laser.on_light = [&](const chip::PulsedLaser::Light& light) {
        widths.push_back(light.widths[chip::Fenwa::B0]);
    };
    const std::uint8_t settings[][2] = {
        {0x4C, 155}, {0x54, 1}, {0x49, 2}, {0x2E, projector.lasers.arm_key}};
    for (const auto& [at, value] : settings) {
        chip::SmbusWire::Transfer transfer{chip::Fenwa::bus_address, {at, value}};
        board.bus(3).carry(transfer);
    }
    cameras[0].listen([&](const auto&) { projector.follow(cameras[0]); });
    load_rear_mode(0);
    set(0, {{0x0155, 4 * frame_length, 3}});
    stream(0);
    // Breaks off in the middle of a long frame. The second run has frames a quarter as long, yet
    // the pulses of both must have the same width.
    core.advance(104 * millisecond); // its second frame would go on until 144
    stream(0, false);
    set(0, {{0x0155, frame_length, 3}});
    stream(0);
    core.advance(100 * millisecond);
    cameras[0].listen({});
    EXPECT_EQ(widths.size(), 6u);
    for (const double width : widths)
        EXPECT_NEAR(width, 9997, 2);
}

} // namespace
