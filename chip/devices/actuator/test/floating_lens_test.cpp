/*
 * Checks the closed-form swing against a numerical integration, then drives a whole actuator over
 * the bus and watches its lens. The fixture's clock moves only when after() advances it, so a test
 * writes a code, lets time pass and reads the height. Expected values come from oscillator
 * formulas or from the module's own figures.
 */
#include "chip/devices/actuator/position_actuator.h"

#include <gtest/gtest.h>

#include <numbers>

namespace chip {
namespace {

// Drops every alarm, so nothing happens by itself when time passes.
struct TestClock : Clock {
    std::uint64_t now() override { return time; }
    void set_alarm(Alarm&, std::uint64_t) override {}
    std::uint64_t time = 0;
};

// Its equation of motion, in small steps.
TEST(Suspension, SwingsAsSpringAndGelMakeIt) {
    const Spring spring = {.hertz = 61, .quality = 3.7, .gels = {{{1.77, 0.0019}, {0.155, 0.034}}}};
    using State = std::array<double, 4>; // place, speed, and both grips
    const double speed = 2 * std::numbers::pi * spring.hertz;
    const auto slope = [&](const State& s) {
        const double first = s[0] - s[2], second = s[0] - s[3];
        return State{s[1],
                     -speed / spring.quality * s[1] -
                         speed * speed *
                             (s[0] + spring.gels[0].share * first + spring.gels[1].share * second),
                     first / spring.gels[0].seconds, second / spring.gels[1].seconds};
    };
    const auto plus = [](State s, const State& slopes, double time) {
        for (std::size_t i = 0; i < s.size(); ++i)
            s[i] += time * slopes[i];
        return s;
    };

    const Suspension suspension(spring);
    State now = {-100, 500, -80, -20};
    const Swing swing = suspension.release({now[0], now[1], {now[2], now[3]}});
    constexpr double step = 2e-6;
    // Midpoint steps of 2 microseconds cover 0.1 s, compared every 2 ms.
    for (unsigned i = 0; i <= 50'000; ++i) {
        if (i % 1000 == 0) {
            const Suspension::State state = suspension.state(swing, i * step);
            ASSERT_NEAR(state.place, now[0], 1e-4) << i * step;
            // Speeds are hundreds of times larger than places here, as 2 * pi * 61 is about 383,
            // hence the wider tolerance.
            ASSERT_NEAR(state.speed, now[1], 1e-1);
            ASSERT_NEAR(state.grips[0], now[2], 1e-4);
            ASSERT_NEAR(state.grips[1], now[3], 1e-4);
        }
        now = plus(now, slope(plus(now, slope(now), step / 2)), step);
    }
}

struct FloatingLenses : testing::Test {
    static constexpr std::uint64_t millisecond = 24'000;

    FloatingLenses() {
        lens.connect(wire);
        lens.set(true);
        // This value includes all the bits of the chip's hall_bias and focus_bias, 0x00A0 and
        // 0x0110.
        write(0x02, 0x05BF);
    }
    // Sends the high byte first; -1023 goes out as 0xFC and 0x01.
    void write(std::uint8_t address, int value) {
        SmbusWire::Transfer transfer{
            0x3C,
            {address, static_cast<std::uint8_t>(value >> 8), static_cast<std::uint8_t>(value)}};
        wire.carry(transfer);
    }
    // With 0 it reads the height without moving the clock.
    double after(double milliseconds) {
        clock.time += static_cast<std::uint64_t>(milliseconds * millisecond);
        return lens.lens().place().z;
    }

    // Must stay before the lens, whose constructor is given a reference to it.
    TestClock clock;
    SmbusWire wire;
    PositionActuator lens{clock, actuators::ad5843};
};

// Waits a second before and after, so that both ends are places of rest.
TEST_F(FloatingLenses, StepRingsForATenthOfASecond) {
    const double start = after(1000);
    write(0x06, 250);
    double highest = 0;
    std::vector<double> places;
    for (unsigned i = 0; i < 2000; ++i)
        highest = std::max(highest, places.emplace_back(after(0.1)));
    const double end = after(1000), step = end - start;
    EXPECT_NEAR(step, 100, 2);
    // The overshoot of an oscillator is exp(-pi / sqrt(4 * quality^2 - 1)); a quality of 6 gives
    // 143, and about 0.77 of the step.
    EXPECT_NEAR((highest - end) / step, std::exp(-std::numbers::pi / std::sqrt(143)), 0.001);
    // Searches backwards for the last sample more than 2 away from the end. Sample 0 was taken
    // after 0.1 ms, so the distance to rend(), index plus one, is its time in tenths of a
    // millisecond.
    const auto last = std::find_if(places.rbegin(), places.rend(),
                                   [&](double place) { return std::abs(place - end) > 2; });
    EXPECT_NEAR(0.1 * static_cast<double>(places.rend() - last), 95, 2);
}

// The first code pushes from rest, the next two across the whole way. At the end the height must
// equal the stop exactly.
TEST_F(FloatingLenses, StopsCatchIt) {
    after(1000);
    const auto [low, high] = lens.module().height_stops;
    for (const int code : {-1023, 1023, -1023}) {
        write(0x06, code);
        for (unsigned i = 0; i < 300; ++i) {
            const double place = after(0.5);
            ASSERT_GE(place, low);
            ASSERT_LE(place, high);
        }
        EXPECT_EQ(after(0), code < 0 ? low : high);
    }
    // It comes off again, and overshoots from there.
    write(0x06, 0);
    EXPECT_GT(after(8), lens.module().lift[0] + 50);
    EXPECT_NEAR(after(1000), lens.module().lift[0], 0.01);
}

// Turning from z = 1 to 0 takes one sag off the lens, and turning on to -1 a second one.
TEST_F(FloatingLenses, SagsByItsWeight) {
    const double up = after(1000);
    lens.set_gravity({1, 0, 0});
    EXPECT_NEAR(after(1000) - up, lens.module().sag, 0.5);
    EXPECT_NEAR(lens.lens().place().x, -lens.module().sag, 1e-6);
    lens.set_gravity({0, 0, -1});
    EXPECT_NEAR(after(1000) - up, 2 * lens.module().sag, 1e-6);
}

} // namespace
} // namespace chip
