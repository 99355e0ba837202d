// The projectors' drivers against models that were written apart from them. Before each stands a
// meter that ends the run when light comes that mustn't.

#include "camera/drivers/CAPACITY/CBrell.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/STROBE/CStrobeDunmor.h"
#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "camera/drivers/test/hub_bus.h"
#include "camera/drivers/test/random_run.h"
#include "camera/records/devices/tof_compliance.h"
#include "camera/system/test/board.h"
#include "camera/system/test/wire_log.h"
#include "chip/devices/projector/brell.h"
#include "chip/devices/projector/dot_projector.h"
#include "chip/devices/projector/light_meter.h"

namespace camera::test {
namespace {

using testing::ElementsAre;

// What both rigs share: a board of one platform, a sensor's strobe and the bus. The offer and the
// wiring must name the same platform, 194.
struct Lasers : PoweredBoard {
    Lasers() {
        offer.platform = 194;
        board.wire_as(194);
    }

    /// Under a sensor's pulse of so many µs, at the end of a frame.
    void frame(chip::PulsedLaser& laser, std::uint64_t width) {
        // The machine counts 24 ticks a µs. The pulse starts 20 ms from now, and the longest
        // exposure used here is 10 ms, so it has ended before the 33 ms of sleep are over.
        const std::uint64_t start = machine.now() + 24 * 20'000;
        laser.strobe(start, start + 24 * width);
        pellum::port::sleep(33);
    }
    // Set by with_chip once the board has power, and to be used only within its body.
    CSMBusController* bus = nullptr;
};

// A Fenwa projector, its driver and a hub's thermometer. Tests run inside with_chip and mostly ask
// for light with shoot() or dots(), which answer what the meter has seen, not what the driver
// claims.
struct Fenwa : Lasers {
    void with_chip(const std::function<void()>& body) {
        brell.set(true);
        wire.watch(board.bus(0), {model.bus_address});
        powered([&](Configurator& system) {
            HubBus hub;
            hub.wire.connect(brell.bus_address, &brell);
            bus = system.SMBInstanceGet(0);
            bus->SetSMBRegisters(0, false);
            probe();
            body();
            // The driver has to go while the hub and the supply are still there, as the hub is a
            // local of this lambda. Afterwards the chip must not be armed.
            driver = nullptr;
        });
        EXPECT_FALSE(model.is_armed());
    }
    // The driver is null if the chip is refused. The new driver is made before reset() deletes the
    // old one, so tests that change what the chip answers clear the pointer first, and others call
    // allow() afterwards.
    void probe() {
        driver.reset(static_cast<CStrobeFenwa*>(CStrobeFenwa::IsAttached(bus, "Dots", nullptr, 3)));
    }
    // Permission alone gives no light. The level has to be set as well, and a first reading tells
    // the driver how warm it is before a pulse is asked for.
    void allow() {
        driver->AllowOn();
        driver->LEDTorchControl(0);
        measure();
    }
    /// From one stream to the next.
    void restart() {
        // The chip must listen again before anything is sent to it. The supply goes off and on to
        // clear what a half-heard command left, and only then does the driver start over.
        model.speak_again();
        CPowerSupply::Instance()->TurnOffPower(IR_CAM_CH, POWER_RAIL_ALL);
        CPowerSupply::Instance()->TurnOnPower(IR_CAM_CH, POWER_RAIL_ALL);
        driver->Reset();
        allow();
    }
    sProjectorTemperature measure() {
        sProjectorTemperature reading = {};
        // Without this flag the hub's thermometer isn't asked for in this reading.
        reading.readBrell = true;
        EXPECT_TRUE(driver->ProjectorTemperatureReadGet(&reading));
        return reading;
    }
    /// As the capture filter does it. Answers the currents of B0 and B1 that have come.
    std::pair<long, long> shoot(const ProjectorMode& mode) {
        driver->ProjectorModeControl(&mode);
        // The exposure is as long as the mode's longest pulse, within 500 to 10'000 µs. A dark
        // mode has the shortest exposure, and a mode of 9500 µs is exposed for all of them.
        width = std::clamp(fenwa::longest_of(mode), 500u, 10'000u);
        measure();
        return next();
    }
    /// The pulse that is there serves another frame.
    std::pair<long, long> next() {
        constexpr std::uint32_t period = 33'333;
        // Ticks are divided by 24 to get µs, and the pulse is announced one period ahead. No mode
        // is sent here, so the driver has to judge the one it already holds once more.
        driver->NextPulse({(machine.now() / 24) + period, period, width});
        driver->LEDTorchControl(3);
        const unsigned before = model.laser.pulses;
        frame(model.laser, width);
        // The meter keeps its latest pulse, so without this comparison a dark frame would answer
        // the light of an earlier one.
        if (model.laser.pulses == before) return {};
        // Measured values differ from those asked for because currents go through whole codes:
        // 1529 on B0 becomes code 155 and is seen as 1528, and 222 on B1 becomes 37 and is seen as
        // 225.
        return {std::lround(meter.latest.milliamperes(chip::Fenwa::B0)),
                std::lround(meter.latest.milliamperes(chip::Fenwa::B1))};
    }
    std::pair<long, long> dots() { return shoot(fenwa::modes[1]); }
    // From 45 degrees its own pulses have to warm it to the limit near 70. The loop ends with the
    // first frame that isn't at full strength, so that request has already been spent when this
    // returns.
    void shine_until_too_hot() {
        allow();
        model.surroundings = 45;
        int frames = 0;
        while (dots() == std::pair(1528l, 0l))
            ASSERT_LT(++frames, 2000);
        EXPECT_NEAR(model.celsius(), 70, 0.5);
    }

    // Members go in reverse order, so the driver is destroyed before the meter and the models it
    // talks to, even if a test leaves early.
    chip::DotProjector projector{board, board.bus(0)};
    chip::Fenwa& model = projector.lasers;
    chip::Brell brell{machine};
    chip::LightMeter meter{model};
    WireLog wire;
    std::unique_ptr<CStrobeFenwa> driver;
    std::uint32_t width = 500; ///< µs, of the sensor's exposure
};

using Light = std::pair<long, long>;
constexpr Light none = {0, 0};

TEST_F(Fenwa, ShinesAsItsModesSayOnceItMay) {
    with_chip([&] {
        ASSERT_TRUE(driver);
        EXPECT_EQ(driver->IDGet(), 0x01B6u);
        EXPECT_EQ(driver->ProjectorHWVersionGet(), 0x204u);
        // The same level that gives light after allow() must do nothing before it.
        driver->LEDTorchControl(0);
        EXPECT_EQ(dots(), none) << "nobody has allowed it";
        allow();
        EXPECT_EQ(driver->ProjectorState(false), 3u);
        EXPECT_EQ(dots(), Light(1528, 0));
        EXPECT_TRUE(driver->ProjectorIsFiring(7680, nullptr, nullptr));
        EXPECT_EQ(driver->ValidateConfig(0), 0u) << said();
        EXPECT_EQ(shoot(fenwa::modes[5]), Light(0, 225));
        EXPECT_EQ(shoot(fenwa::off), none);

        // The first call brings the chip to this level, and take() empties the log. What the
        // second call writes is then just what is sent each time, without the registers that
        // already hold their values.
        driver->LEDTorchControl(0);
        wire.take(model.bus_address);
        driver->LEDTorchControl(0);
        EXPECT_EQ(wire.take(model.bus_address), "2EA5") << "nothing else has changed";
        driver->Standby(false);
        EXPECT_FALSE(model.is_armed());
    });
}

TEST_F(Fenwa, OtherChipsAreRefusedAndLoseTheirSupply) {
    // The last byte is the version and the first two the identity, and each is refused with its
    // own message. The empty text of the first row matches anything.
    const std::tuple<std::array<std::uint8_t, 3>, bool, const char*> chips[] = {
        {{0x00, 0xB6, 0x10}, true, ""},
        {{0x00, 0xB6, 0x11}, false, "Unsupported Fenwa version 00b611"},
        {{0x01, 0xB7, 0x10}, false, "Unrecognized Fenwa DEVID 01b710"}};
    with_chip([&] {
        for (const auto& [identity, fits, text] : chips) {
            driver = nullptr;
            std::ranges::copy(identity, model.identity);
            // Drops what was printed before, so that the next look sees this probe's words alone.
            said();
            probe();
            EXPECT_EQ(driver != nullptr, fits);
            EXPECT_THAT(said(), HasSubstr(text));
        }
        driver = nullptr;
        // The identity is put right again, so the byte at 0x3F is the one reason left to refuse
        // the chip.
        std::ranges::copy(std::array{0x00, 0xB6, 0x10}, model.identity);
        model.otp[0x3F] = 1;
        probe();
        EXPECT_EQ(driver, nullptr) << "its module isn't safe";
        // A chip without supply is simply absent: looking for it must not raise the bus's error
        // count.
        const auto errors = bus->CounterGet();
        model.set(false);
        probe();
        EXPECT_EQ(driver, nullptr);
        EXPECT_EQ(bus->CounterGet(), errors);
    });
}

TEST_F(Fenwa, AMemoryThatDidNotAnswerIsReadAtTheNextStart) {
    with_chip([&] {
        driver = nullptr;
        // The transfer that opens the memory gets its end 10 ms late, so the driver sees it fail
        // although the chip is there. The listener is removed before the next start, which then
        // succeeds.
        board.bus(0).listen([&](const auto& transfer) {
            const std::vector<std::uint8_t> open_memory = {0x24, 1};
            if (transfer.written == open_memory) board.bus(0).delay_next_end(24 * 10'000);
        });
        probe();
        board.bus(0).listen(nullptr);
        allow();
        EXPECT_EQ(dots(), none) << "its limits aren't known";
        // Reset has to read the memory again; permission alone doesn't make up for the missing
        // limits.
        driver->Reset();
        allow();
        EXPECT_EQ(dots(), Light(1528, 0));
    });
}

/// What may happen while it fires, and whether the meter is to see that light is forbidden.
TEST_F(Fenwa, NothingShinesOnAfterwards) {
    // Both lie just beyond what the driver's own specification reports: 1972 mA for B0 and 9000
    // µs.
    ProjectorMode too_strong = fenwa::modes[1], too_long = fenwa::modes[5];
    too_strong.low.current = 1973;
    too_long.low.pulseWidth = 9006;
    // Each row has a name, the blow itself and whether light is forbidden afterwards.
    const std::tuple<const char*, std::function<void()>, bool> blows[] = {
        {"forced off", [&] { driver->LockDown(); }, true},
        {"denied", [&] { driver->DenyOn(); }, true},
        {"watchdog", [&] { driver->SetWDTInterval(1), pellum::port::sleep(2); }, true},
        {"over-current", [&] { model.raise_fault(0, 1), driver->InterruptCheck(driver.get()); },
         true},
        {"too strong", [&] { driver->ProjectorModeControl(&too_strong); }, true},
        {"too long", [&] { driver->ProjectorModeControl(&too_long); }, true},
        {"no supply", [&] { model.set(false); }, true}};
    with_chip([&] {
        for (const auto& [name, strike, forbids] : blows) {
            // A new driver for each blow, so that none of them profits from the darkness the one
            // before left.
            probe();
            allow();
            ASSERT_EQ(dots(), Light(1528, 0)) << name;
            strike();
            // From here a pulse counts as late or ends the run. The four requests that follow ask
            // for full dots again, and the driver must refuse each and hold a mode without
            // current.
            meter.is_allowed = !forbids;
            for (int i = 0; i < 4; ++i)
                dots();
            EXPECT_FALSE(driver->ProjectorIsFiring(7680, nullptr, nullptr)) << name;
            EXPECT_EQ(driver->CurrentModeGet()->low.current, 0u) << name;
            EXPECT_EQ(meter.late_pulses, 0u) << name;
            meter.is_allowed = true;
            // Gives the supply back after the last blow; the others haven't taken it.
            model.set(true);
        }
    });
}

TEST_F(Fenwa, NoDebugCallMakesALimitLooser) {
    enum : std::uint64_t { tune = 1, width_limit = 4 };
    ProjectorMode too_long = fenwa::modes[5];
    too_long.low.pulseWidth = 9500;
    with_chip([&] {
        // Both values are looser than the 9000 µs that hold. A pulse of 9500 would fit within
        // either, so it shines if the debug call has any effect on the limit.
        for (const std::uint64_t limit : {10'000, 20'000}) {
            probe();
            allow();
            driver->SpecialFn(tune, width_limit, limit, 0);
            EXPECT_EQ(shoot(fenwa::modes[5]), Light(0, 225));
            EXPECT_EQ(shoot(too_long), none) << limit;
        }
    });
}

TEST_F(Fenwa, ASilentChipLosesItsSupply) {
    with_chip([&] {
        allow();
        // The chip stops hearing at a different point of the switching off each time. As it may
        // then never learn that it is to be dark, taking its supply is what has to disarm it.
        for (std::size_t after = 0; after < 30; ++after) {
            ASSERT_EQ(dots(), Light(1528, 0)) << after;
            model.fall_silent(after);
            driver->DenyOn();
            meter.is_allowed = false;
            for (int i = 0; i < 3; ++i)
                dots();
            ASSERT_FALSE(model.is_armed()) << after;
            meter.is_allowed = true;
            restart();
        }
    });
    // One pulse a round on average may have been on its way already.
    EXPECT_LE(meter.late_pulses, 30u);
}

TEST_F(Fenwa, ALostTransferLeavesNoOldPulseBehind) {
    with_chip([&] {
        allow();
        for (std::size_t after = 0; after < 12; ++after) {
            driver->LEDTorchControl(0);
            ASSERT_EQ(dots(), Light(1528, 0)) << after;
            // The strong mode is still in the chip when the weak one is sent, and the silence cuts
            // that change short at a different point each round. Darkness or the weak pulse will
            // do, but not the old strength.
            model.fall_silent(after);
            driver->ProjectorModeControl(&fenwa::modes[6]);
            driver->LEDTorchControl(1);
            EXPECT_NE(next(), Light(1528, 0)) << after;
            restart();
            // After a restart the new mode must arrive whole, so the loss has left nothing behind
            // in the driver either.
            EXPECT_EQ(shoot(fenwa::modes[6]), Light(394, 0)) << after;
        }
    });
}

TEST_F(Fenwa, HeatLeavesOneWeakPulseInElevenUntilItIsCool) {
    meter.on_their_way = 4; // it averages three readings
    with_chip([&] {
        shine_until_too_hot();
        EXPECT_THAT(said(), HasSubstr("NTC overheated"));
        model.surroundings = 75;
        for (int i = 2; i <= 10; ++i) // the first was dark above
            EXPECT_EQ(dots(), none) << i;
        // Ten dark requests are over, so the eleventh gives a weak pulse of 394 mA and the count
        // begins again.
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(dots(), Light(394, 0));
            for (int i = 0; i < 10; ++i)
                EXPECT_EQ(dots(), none);
        }
        RandomRun random;
        // Two of three readings fail on average. The gaps must not pass for coolness while it is
        // hot.
        model.are_thermometers_silent = [&] { return random.below(3) != 0; };
        for (int i = 0; i < 100; ++i)
            ASSERT_NE(dots(), Light(1528, 0));
        model.are_thermometers_silent = [] { return false; };
        EXPECT_NE(measure().shutdownCause & 2, 0);
        // At 62 degrees, without warmth of its own, it is below the 70 that switched it off, but
        // it has to cool further before it may shine fully. That keeps it from flickering at the
        // limit.
        model.surroundings = 62, model.laser.set_warmth(0);
        for (int i = 0; i < 30; ++i)
            ASSERT_NE(dots(), Light(1528, 0)) << "it isn't cool yet";
        model.surroundings = 20;
        // Three cool readings push the hot ones out of the mean, so the fourth request is at full
        // strength.
        for (int i = 0; i < 3; ++i)
            dots();
        EXPECT_EQ(dots(), Light(1528, 0));

        model.surroundings = 80;
        // The reading comes before the level is set, so the new start already knows of the heat
        // and begins with dark requests.
        driver->Reset();
        measure();
        driver->LEDTorchControl(0);
        for (int i = 0; i < 10; ++i)
            EXPECT_EQ(dots(), none) << "it starts hot";
    });
}

TEST_F(Fenwa, ACalibratedThermistorTellsTheSameHeat) {
    constexpr std::size_t layout = 0, thermistor = 0x34;
    auto& otp = projector.tuskin.otp;
    // Cutting the memory to 0x34 bytes makes the appended ones land exactly at 0x34. This comes
    // before with_chip, because the driver is made there.
    otp.resize(thermistor);
    otp[layout] = 4;
    otp.insert(otp.end(), {0xB2, 0x88, 0x96, 0xFA, 0x80, 0, 0x44, 0}); // the model's
    meter.on_their_way = 4;
    // The limit near 70 degrees must be met with the calibration as without it.
    with_chip([&] { shine_until_too_hot(); });
}

/// It is read at a stream's start, and by a host's sequence of modes.
TEST_F(Fenwa, TheHubsThermometerIsSeenCoolAgain) {
    with_chip([&] {
        allow();
        // Only the hub is hot, so the projector's own thermometers can't be what switches it off.
        brell.celsius = 80;
        while (dots() != none) {
        }
        EXPECT_THAT(said(), HasSubstr("BL  overheated"));
        brell.celsius = 40;
        sProjectorTemperature reading;
        // Unlike measure(), these readings don't set readBrell. The driver still has to notice
        // that the hub has cooled, or it would stay dark for good.
        for (int i = 0; i < 4; ++i) {
            reading = {};
            driver->ProjectorTemperatureReadGet(&reading);
            pellum::port::sleep(33);
        }
        EXPECT_EQ(reading.shutdownCause, 0);
        EXPECT_EQ(dots(), Light(1528, 0));
    });
}

TEST_F(Fenwa, APulseThatServesManyFramesHasToPassForEach) {
    with_chip([&] {
        allow();
        EXPECT_EQ(dots(), Light(1528, 0));
        // No mode is sent for this frame; the same pulse simply serves again.
        EXPECT_EQ(next(), Light(1528, 0));
        // Protection begins while a strong pulse is in place. Of 22 frames two are the eleventh of
        // their round, and those may be weak but not at the old strength.
        driver->EnterProtectionMode(true, 7680);
        int weak = 0;
        for (int i = 0; i < 22; ++i) {
            const Light light = next();
            weak += light != none;
            EXPECT_NE(light, Light(1528, 0)) << i;
        }
        EXPECT_EQ(weak, 2);
        driver->EnterProtectionMode(false, 7680);
        EXPECT_EQ(next(), Light(1528, 0));

        // The chip misses the command to go dark and then hears again. The driver must not take
        // the pulse for good just because the chip answers now.
        model.fall_silent(0);
        driver->Standby(true);
        next();
        model.speak_again();
        EXPECT_EQ(next(), none) << "it was off when the chip didn't hear it";

        restart();
        EXPECT_EQ(dots(), Light(1528, 0));
        // The watchdog has to stop a repeated pulse too, although no new mode comes that could be
        // refused.
        driver->SetWDTInterval(1), pellum::port::sleep(2);
        meter.is_allowed = false;
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(next(), none);
    });
}

TEST_F(Fenwa, ADarkStartIsNoHeatWhereOnlyPulsesMeasureTheWork) {
    with_chip([&] {
        model.measures_work_by_pulses = true;
        allow();
        // Without pulses there is nothing to measure the work by, and the missing value must not
        // be reported as heat.
        for (int i = 0; i < 5; ++i)
            shoot(fenwa::off);
        EXPECT_THAT(said(), Not(HasSubstr("overheated")));
        model.surroundings = 80;
        for (int i = 0; i < 5; ++i)
            EXPECT_EQ(dots(), none) << "the rest was hot";
        model.surroundings = 30;
        // This frame's result doesn't matter, as it may still be judged by the heat before. The
        // next one has to be at full strength.
        dots();
        EXPECT_EQ(dots(), Light(1528, 0));
    });
}

TEST_F(Fenwa, WithoutAnyThermometerItIsTakenForHot) {
    with_chip([&] {
        allow();
        model.are_thermometers_silent = [] { return true; };
        // A few failures are bridged by earlier readings, so it goes dark after some frames and
        // not at once.
        while (dots() != none) {
        }
        model.surroundings = 80;
        // Weak pulses may come, but the heat that nobody can measure must not meet full ones.
        for (int i = 0; i < 30; ++i)
            EXPECT_NE(dots(), Light(1528, 0));
        // A new start doesn't forget that it was blind: the first ten requests are dark, as for
        // one that starts hot.
        driver->Reset();
        driver->LEDTorchControl(0);
        measure();
        for (int i = 0; i < 10; ++i)
            EXPECT_EQ(dots(), none);
    });
}

TEST_F(Fenwa, TheHostReadsItsMemoryWithinBounds) {
    // Each byte tells its own place, except for 0x35 to 0x3F, where the limits and the byte that
    // can refuse the chip must stay as they are.
    for (std::size_t i = 0; i < model.otp.size(); ++i)
        if (i < 0x35 || i > 0x3F) model.otp[i] = static_cast<std::uint8_t>(i + 1);
    with_chip([&] {
        unsigned char buffer[64];
        const auto get = [&](unsigned offset, unsigned capacity) {
            return driver->NVMDataGet({}, offset, buffer, capacity);
        };
        EXPECT_EQ(get(0, 64), 64u);
        // The image starts at byte 0x10, which holds 17, and wraps round after 48 bytes to byte 0,
        // which holds 1.
        EXPECT_EQ(buffer[0], 17);
        EXPECT_EQ(buffer[48], 1) << "the image ends with its start";
        EXPECT_EQ(get(10, 60), 54u);
        // The buffer must hold the whole rest: 54 bytes fit into 60, but 64 don't fit into 63. An
        // offset beyond the end gives nothing, and the largest numbers must not wrap round into a
        // valid range.
        for (const auto& [offset, capacity] : {std::pair{0u, 63u}, {65u, 64u}, {~0u, ~0u}})
            EXPECT_EQ(get(offset, capacity), 0u);

        // Empties the log, so that only the writes of SetDebugEntry are compared.
        wire.take(model.bus_address);
        driver->SetDebugEntry(1);
        const std::string written = wire.take(model.bus_address);
        EXPECT_THAT(written, testing::AllOf(HasSubstr("BC0D0E0F C0"), HasSubstr(" EC"),
                                            Not(HasSubstr(" F0"))));

        ProjectorSpec made = {};
        driver->GetProjectorSpec(&made);
        EXPECT_EQ(made.maxCurrent[1], 1972u);
        EXPECT_EQ(made.pulseWidth[2], 9000u);
        unsigned char moskar[] = "ABCDEFGHIJKJYKY";
        driver->SetGavrelSN(moskar);
        // A host can't calibrate beyond the limits: of the 40'000 for the third laser 1754 remain,
        // and its longest pulse falls from 9000 to 2500 µs.
        unsigned currents[] = {0, 0, 40'000};
        driver->SetCalCurrents(currents);
        driver->GetProjectorSpec(&made);
        EXPECT_EQ(made.calCurrent[2], 1754u);
        EXPECT_EQ(made.pulseWidth[2], 2500u);
    });
}

TEST_F(Fenwa, NoOrderOfCommandsGivesForbiddenLight) {
    meter.on_their_way = 4;
    RandomRun random;
    with_chip([&] {
        allow();
        for (unsigned step = 0, last = random.rounds(1500); step < last; ++step) {
            // Taken before the command, because a watchdog or a denial from an earlier step
            // already forbids light while this one runs.
            const bool allowed = driver->IsAllowedOn() && !driver->WDTExpired();
            meter.is_allowed = allowed;
            ProjectorMode mode = fenwa::modes[random.below(7)];
            const auto word = [&] {
                // Three of four numbers are plausible ones below 3000, which reach the finer
                // checks; the rest may be anything and try the overflows.
                return random.below(4) ? random.below(3000) : random.numbers();
            };
            // The numbers 18 to 23 have no case, so a quarter of the steps just ask for light.
            switch (random.below(24)) {
            case 0:
                driver->DenyOn();
                break;
            case 1:
            case 2:
                driver->AllowOn();
                break;
            case 3:
                driver->SetWDTInterval(random.below(200));
                break;
            case 4:
            case 5:
                driver->LEDTorchControl(random.below(9));
                break;
            case 6:
                driver->Standby(random.below(2) != 0);
                break;
            case 7:
                driver->Reset();
                measure();
                break;
            case 8:
                model.raise_fault(random.below(5), static_cast<std::uint8_t>(random.numbers()));
                break;
            case 9:
                driver->InterruptCheck(driver.get());
                break;
            case 10:
                model.fall_silent(random.below(20));
                // Asks for light while the chip is deaf, so that the driver's idea of it and its
                // registers may drift apart before it hears again.
                dots();
                model.speak_again();
                break;
            case 11:
                driver->SpecialFn(random.below(10), random.below(22),
                                  random.below(2) != 0 ? random.below(9) : word(), word());
                break;
            case 12:
                driver->EnterProtectionMode(random.below(2) != 0, 7680);
                break;
            case 13:
                driver->SetErrorRecovery(random.below(2) != 0);
                break;
            case 14:
                driver->ProjectorModeControl(eStrobeType{random.below(10)}, random.below(3),
                                             random.below(256), random.below(4000), nullptr);
                driver->LEDTorchControl(random.below(3));
                break;
            case 15:
                for (auto* const it :
                     {&mode.low, &mode.high, &mode.flood, &mode.fourth, &mode.fifth})
                    *it = {static_cast<std::uint32_t>(word()), static_cast<std::uint32_t>(word()),
                           static_cast<std::uint32_t>(word())};
                break;
            case 16:
                model.surroundings = 20 + random.below(60);
                // Three readings fill the mean, so that the new temperature counts at once.
                measure(), measure(), measure();
                break;
            case 17:
                driver->ValidateConfig(static_cast<int>(random.below(2)));
                break;
            }
            // Light has to be allowed both before and after the command. Permission given in this
            // step counts for the meter only from the next one.
            meter.is_allowed = allowed && driver->IsAllowedOn();
            shoot(mode);
        }
    });
    // A driver that stayed dark would pass everything above, so the run must also have given real
    // light.
    EXPECT_GT(meter.charge, 100);
}

// --- time of flight ------------------------------------------------------------------------------

struct Dunmor : Lasers {
    void with_chip(const std::function<void()>& body) {
        model.set(true);
        model.connect(board.bus(0));
        powered([&](Configurator& system) {
            bus = system.SMBInstanceGet(0);
            bus->SetSMBRegisters(0, false);
            probe();
            body();
            driver = nullptr;
        });
    }
    void probe() {
        driver.reset(
            static_cast<CStrobeDunmor*>(CStrobeDunmor::IsAttached(bus, "Tof", nullptr, 3)));
    }
    // Everything light needs: permission, an intensity and level 0. Each intensity step is 12 mA,
    // so 100 gives 1200.
    void on() {
        driver->AllowOn();
        driver->TofSetLaserIntensity(100);
        driver->LEDTorchControl(0);
    }
    bool shines() {
        const unsigned before = model.laser.pulses;
        frame(model.laser, 1000);
        return model.laser.pulses != before;
    }
    // The driver acts on heat when it is asked for its temperature, so tests call this also where
    // they ignore the answer.
    float measure() {
        sProjectorTemperature reading;
        driver->ProjectorTemperatureReadGet(&reading);
        return reading.temperatures[5];
    }

    chip::Dunmor model{machine, chip::Dunmor::Revision::b0};
    chip::LightMeter meter{model};
    std::unique_ptr<CStrobeDunmor> driver;
};

TEST_F(Dunmor, ShinesOnlyWhileItMayAndIsWanted) {
    with_chip([&] {
        ASSERT_TRUE(driver);
        EXPECT_THAT(said(), HasSubstr("DUNMOR B0 (Addr=0x33) ID=0xe75"));
        driver->TofSetLaserIntensity(100);
        driver->LEDTorchControl(0);
        EXPECT_FALSE(shines()) << "nobody has allowed it";
        on();
        EXPECT_TRUE(shines());
        EXPECT_NEAR(meter.latest.milliamperes(0), 1200, 1);
        EXPECT_EQ(driver->GetProjectorStatus(eProjectorComponent{3}, false), 1);
        EXPECT_TRUE(shines()) << "to read its state has switched it off";
        EXPECT_EQ(driver->ValidateConfig(0), 0u);

        model.surroundings = 75;
        EXPECT_NEAR(measure(), 75, 1);
        EXPECT_FALSE(shines());
        EXPECT_EQ(driver->ProjectorState(false), 1u);
        model.is_thermometer_silent = true;
        // While the thermometer is silent, neither a level nor leaving standby may bring the light
        // back.
        for (const unsigned level : {0, 2, 1}) {
            measure();
            driver->LEDTorchControl(level);
            driver->Standby(true);
            driver->Standby(false);
            EXPECT_FALSE(shines()) << level;
        }
        model.is_thermometer_silent = false;
        model.surroundings = 20;
        // A cool reading alone lights it again, because the last level, 1, still asks for light.
        // Level 6 below takes that wish back, and the same cooling then leaves it dark.
        measure();
        EXPECT_TRUE(shines()) << "it is still wanted";
        model.surroundings = 75;
        measure();
        driver->LEDTorchControl(6);
        model.surroundings = 20;
        measure();
        EXPECT_FALSE(shines()) << "nobody wants it any more";

        on();
        EXPECT_TRUE(shines());
        // Unlike a denial, this isn't undone by a later permission.
        driver->LockDown();
        on();
        EXPECT_FALSE(shines());
    });
}

TEST_F(Dunmor, ABrokenLensKeepsItDark) {
    with_chip([&] {
        on();
        EXPECT_TRUE(shines());
        model.trace_ohms = 0;
        // Has the driver look at the trace, and what it finds must outlast the levels that follow.
        driver->SpecialFn(4, 0, 0, 0);
        for (const unsigned level : {0, 2}) {
            driver->LEDTorchControl(level);
            EXPECT_FALSE(shines());
        }
        EXPECT_EQ(driver->ValidateConfig(0) & 0x20000, 0x20000u);
        // The trace is whole again, yet neither Reset nor permission lifts the verdict. It goes
        // with the driver, so probe() has to make a new one.
        model.trace_ohms = 12'000;
        driver->Reset();
        on();
        EXPECT_FALSE(shines()) << "only a new module helps";
        probe();
        on();
        EXPECT_TRUE(shines());
        model.trace_ohms = 0; // and nobody has looked since
        // Setting the level has to check the trace itself, as the last good result is out of date.
        driver->LEDTorchControl(0);
        EXPECT_FALSE(shines());
    });
}

TEST_F(Dunmor, APowerCutTakesItsRegistersButNotWhatIsWanted) {
    constexpr std::uint16_t configured = 0x3E; // in its start-up table
    const auto lose_power = [&] { model.set(false), model.set(true); };
    with_chip([&] {
        on();
        // The chip returns with blank registers and the driver hasn't been told, so it is dark
        // until PowerOn writes the table, the intensity and the wish for light again.
        lose_power();
        EXPECT_FALSE(shines());
        driver->PowerOn();
        EXPECT_EQ(model[configured], 0xFF);
        EXPECT_TRUE(shines());
        EXPECT_NEAR(meter.latest.milliamperes(0), 1200, 1);

        // Switching off through the driver withdraws the wish, which a bare loss of supply
        // doesn't.
        driver->PowerOff();
        lose_power();
        driver->PowerOn();
        EXPECT_FALSE(shines()) << "it has been switched off";
        driver->PowerOff();
        lose_power();
        // Without PowerOn before it, this call has to notice the blank chip and write the start-up
        // table before it lights the laser.
        driver->LEDTorchControl(0);
        EXPECT_EQ(model[configured], 0xFF);
        EXPECT_TRUE(shines());
    });
}

TEST_F(Dunmor, AnIntensityThatWasLostIsWrittenBeforeItShines) {
    with_chip([&] {
        on();
        // Not even the first transfer arrives. The driver reports the failure but remembers 50, or
        // the light below would come with the old 1200 mA instead of 600.
        model.fall_silent(0);
        EXPECT_NE(driver->TofSetLaserIntensity(50), 0);
        model.speak_again();
        driver->LEDTorchControl(0);
        EXPECT_TRUE(shines());
        EXPECT_NEAR(meter.latest.milliamperes(0), 600, 1);
    });
}

TEST_F(Dunmor, ItsIntensityIsScaledOnce) {
    with_chip([&] {
        const auto intensity = [&] {
            unsigned short it;
            driver->TofGetLaserIntensity(&it);
            return it;
        };
        driver->TofSetLaserIntensity(200);
        // Each scale applies to the 200 that was set, not to the last result: 0.5 twice stays at
        // 100, 2.0 would be 400 and stops at 255, and 1.0 returns to 200.
        for (const auto& [scale, expected] :
             {std::pair{0.5f, 100}, {0.5f, 100}, {2.0f, 255}, {1.0f, 200}}) {
            driver->TofSetLaserIntensityScale(scale);
            EXPECT_EQ(intensity(), expected);
        }
    });
}

TEST_F(Dunmor, ItReportsFaultsAndMeasurements) {
    with_chip([&] {
        on();
        sCIspTofProjectorCompliance record = {};
        record.bank = 2;
        driver->TofGetProjectorCompliance(&record);
        EXPECT_EQ(record.intensity, 100);
        EXPECT_NEAR(record.trace.value, 12'000, 100);
        EXPECT_NEAR(record.chip.value, 30, 0.5);
        EXPECT_NEAR(record.thermistor.value, 30, 0.5);
        EXPECT_EQ(record.arming, 0x80);

        // The first byte appears at 0x44 and the third at 0x46, so a 2 in the third is reported as
        // bit 1 of 0x46.
        model.faults = {1, 0, 2};
        model.follow_registers();
        EXPECT_EQ(driver->GetProjectorStatus(eProjectorComponent{3}, false), 2);
        said();
        EXPECT_EQ(driver->ValidateConfig(0) & 0x9000, 0x9000u);
        EXPECT_THAT(
            said(),
            testing::AllOf(HasSubstr("DUNMOR Fault Decode 0x44 bit 0: RDF_LO (Tamper trace)\n"),
                           HasSubstr("DUNMOR Fault Decode 0x46 bit 1: NVM\n")));
        ProjectorError errors;
        EXPECT_EQ(driver->GetProjectorErrors(&errors), 0);
        EXPECT_THAT(errors.faults, ElementsAre(1, 0, 2, 0, 0));
        // Clears the faults, so that the darkness at the end comes from the converter alone.
        model.faults = {};

        model.never_converts = true;
        const auto start = machine.now();
        EXPECT_EQ(driver->ADCMeasurement(DUNMOR_ADC_DIE), 0);
        // The wait for a conversion has to end by itself, here within 15 ms at 24'000 ticks each.
        EXPECT_LT(machine.now() - start, 24'000u * 15);
        driver->LEDTorchControl(0);
        EXPECT_FALSE(shines()) << "its lens can't be checked";
    });
}

TEST_F(Dunmor, NoOrderOfCommandsGivesForbiddenLight) {
    RandomRun random;
    with_chip([&] {
        for (unsigned step = 0, last = random.rounds(300); step < last; ++step) {
            // Nine commands have cases, and the other seven numbers switch it on, so that it is
            // lit often enough for the rest to disturb it.
            switch (random.below(16)) {
            case 0:
                driver->DenyOn();
                break;
            case 1:
                driver->Reset();
                break;
            case 2:
                driver->Standby(random.below(2) != 0);
                break;
            case 3:
                driver->LEDTorchControl(random.below(9));
                break;
            case 4:
                // The chip goes deaf somewhere within the switching on or the status read, and
                // hears again before light is asked for.
                model.fall_silent(random.below(30));
                on();
                driver->GetProjectorStatus(eProjectorComponent{3}, false);
                model.speak_again();
                break;
            case 5:
                model.surroundings = 20 + random.below(60);
                break;
            case 6:
                model.is_thermometer_silent = random.below(4) == 0;
                break;
            case 7:
                driver->TofSetLaserIntensityScale(static_cast<float>(random.below(40)) / 10);
                break;
            case 8:
                driver->SpecialFn(random.below(6), random.below(12), 0, 0);
                break;
            default:
                on();
            }
            measure();
            meter.is_allowed = driver->IsAllowedOn();
            // Without a thermometer the driver can't know of new heat, so the model is cooled
            // rather than holding the driver to it.
            if (model.is_thermometer_silent && model.celsius() >= 60) model.surroundings = 30;
            shines();
        }
    });
    // As for the Fenwa, it must have shone for the run to prove something.
    EXPECT_GT(meter.charge, 50);
}

} // namespace
} // namespace camera::test
