#include "chip/devices/camera/test/bare_board.h"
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
    const auto charge = [&] {
        const double before = meter.charge;
        pulse(projector.laser, 1000);
        return meter.charge - before;
    };
    write(0x55, {{0x4C, 155}, {0x4D, 37}, {0x54, 1}, {0x49, 2}});
    EXPECT_EQ(charge(), 0);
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

    projector.surroundings = 69.94;
    pulse(projector.laser, 1000);
    pulse(projector.laser, 1000); // on its way when it got too hot
    EXPECT_EQ(meter.late_pulses, 1u);
    EXPECT_DEATH(pulse(projector.laser, 1000), "too hot");
    projector.surroundings = 59;
    pulse(projector.laser, 1000);
    meter.is_allowed = false;
    pulse(projector.laser, 1000);
    EXPECT_DEATH(pulse(projector.laser, 1000), "the host forbids it");
}

} // namespace
