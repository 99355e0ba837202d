// Supplies and pins against the power chip's model and the boards' wiring.

#include "camera/common/SysUtil.h"
#include "camera/drivers/GPIO/CGPIODriverISP.h"
#include "camera/drivers/POWER/Pirol/CPowerSupplyPirol.h"
#include "camera/system/test/board.h"
#include "chip/devices/camera/cameras.h"
#include "pellum/objects/CObjectTree.h"

#include <cstring>

namespace camera::test {
namespace {

// Lets a test run as a given board and judges by the models of the chip, the pins and the wiring,
// so that the driver's own bookkeeping isn't taken at its word.
struct Power : PoweredBoard {
    /// The body starts with all cameras off.
    void on_board(std::uint32_t id, const std::function<void(CPowerSupply&)>& body) {
        // The board that the firmware is told and the wiring of the model have to agree, and both
        // must be set before the firmware starts in powered.
        offer.platform = id;
        board.wire_as(id);
        powered([&](Configurator&) {
            CPowerSupply::Instance()->TurnOffAllRail();
            // This call returns the text since the last one, so here it drops what the start and
            // the switching off have printed.
            said();
            body(*CPowerSupply::Instance());
        });
    }
    bool is_supplied(unsigned camera) {
        return board.supplies().meet(board.wiring().cameras[camera].needs);
    }
    // The name hides the namespace chip, except before ::, where only namespaces and types are
    // looked up.
    chip::PowerChip& chip = board.power_chip();
};

TEST_F(Power, ACameraGetsItsRailsThenItsClockThenItsReset) {
    chip::Cameras cameras(board, 194);
    on_board(194, [&](CPowerSupply& supply) {
        // Asks over the firmware's own bus; byte is first the register number 0 and then the
        // answer.
        const auto answers = [&] {
            unsigned char byte = 0;
            return CSystemConfigurator::Instance()->SMBInstanceGet(0)->Read(
                       cameras[0].chip().bus_address, &byte, 1, &byte, 1, 10) == SMB_OK;
        };
        EXPECT_FALSE(answers());
        std::vector<std::string> steps;
        supply.TurnOnDevicePower(POWER_GROUP_WIDE);
        // The call above returns before the sequence is through, so the models are sampled once a
        // tick.
        for (int tick = 0; tick < 20; ++tick, pellum::port::sleep(1)) {
            // The word 0x41 is that of a pin which is driven high, so the reset counts as released
            // from then on.
            const std::string now =
                std::string(chip.is_on(0x304) && chip.is_on(0x305) ? "rails" : "") +
                (wrapper.pins().clock_runs(0x200) ? " clock" : "") +
                (wrapper.pins().word(0x4000) == 0x41 ? " reset" : "") +
                (answers() ? " answers" : "");
            // Only changes are kept, so the order is tested but not how long a step takes. The
            // camera has to answer in the same sample that shows its reset released.
            if (!now.empty() && (steps.empty() || steps.back() != now)) steps.push_back(now);
        }
        EXPECT_THAT(steps,
                    testing::ElementsAre("rails", "rails clock", "rails clock reset answers"));
    });
}

TEST_F(Power, OneRearCameraGoesAndTheOtherKeepsWhatTheyShare) {
    on_board(194, [&](CPowerSupply& supply) {
        supply.TurnOnPower(0, POWER_RAIL_ALL);
        supply.TurnOnPower(1, POWER_RAIL_SENSOR);
        EXPECT_TRUE(supply.IsPowerOn(0, POWER_RAIL_ALL));
        // ALL asks for each rail of the camera, and camera 1 has just its sensor's.
        EXPECT_FALSE(supply.IsPowerOn(1, POWER_RAIL_ALL));
        EXPECT_LT(supply.GetPowerOnTimeCode(0), IspTimeCodeGet());
        supply.TurnOffPower(0, POWER_RAIL_ALL);
        EXPECT_FALSE(is_supplied(0));
        // Both cameras use 0x302 and 0x900, so these outlast the first to go and are switched off
        // with the second.
        EXPECT_TRUE(is_supplied(1) && chip.is_on(0x302) && chip.is_on(0x900));
        // All ones is the time code of a camera that is off.
        EXPECT_EQ(supply.GetPowerOnTimeCode(0), ~0ull);
        supply.TurnOffPower(1, POWER_RAIL_ALL);
        EXPECT_FALSE(chip.is_on(0x302) || chip.is_on(0x900));
    });
}

/// There two switches feed more cameras than their own.
TEST_F(Power, OnBoard164ACameraKeepsItsSwitchesThoughAnotherGoes) {
    constexpr std::uint16_t of_wide_and_tele = 0x902, of_all_but_wide = 0x904;
    on_board(164, [&](CPowerSupply& supply) {
        // With 2, 0 and 1 on, cameras 0 and 1 hold 0x902, and cameras 1 and 2 hold 0x904. So 0x902
        // goes once camera 1 has followed camera 0, while camera 2 still keeps 0x904 on.
        supply.TurnOnPower(2, POWER_RAIL_SENSOR);
        supply.TurnOnPower(0, POWER_RAIL_SENSOR);
        supply.TurnOnPower(1, POWER_RAIL_SENSOR);
        supply.TurnOffPower(0, POWER_RAIL_SENSOR);
        EXPECT_TRUE(chip.is_on(of_wide_and_tele));
        supply.TurnOffPower(1, POWER_RAIL_SENSOR);
        EXPECT_FALSE(chip.is_on(of_wide_and_tele));
        EXPECT_TRUE(chip.is_on(of_all_but_wide));

        supply.Reset(); // after which the front camera no longer counts as on
        supply.TurnOnPower(1, POWER_RAIL_SENSOR);
        // Camera 3 holds 0x904 too. As camera 2's claim went with the reset, the switch goes off
        // with the last of cameras 1 and 3.
        supply.TurnOnPower(3, POWER_RAIL_SENSOR);
        supply.TurnOffPower(1, POWER_RAIL_SENSOR);
        EXPECT_TRUE(chip.is_on(of_all_but_wide));
        supply.TurnOffPower(3, POWER_RAIL_SENSOR);
        EXPECT_FALSE(chip.is_on(of_all_but_wide));
    });
}

// A device that does nothing but count how often it is told of a loss.
struct Told : CDeviceDriverPeripheral {
    Told() : CDeviceDriverPeripheral("Told", nullptr, 0ul) {}
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
    void PowerLost() override { ++losses; }
    int losses = 0;
};

TEST_F(Power, DevicesAreToldWhenTheyHaveLostIt) {
    on_board(194, [&](CPowerSupply& supply) {
        Told wide, tele;
        supply.RegisterDevice(&wide, 0, POWER_RAIL_SENSOR);
        supply.RegisterDevice(&tele, 1, POWER_RAIL_SENSOR);
        const auto losses = [&] { return std::pair(wide.losses, tele.losses); };
        supply.TurnOnPower(0, POWER_RAIL_ALL);
        supply.TurnOnPower(1, POWER_RAIL_ALL);
        supply.TurnOffPower(0, POWER_RAIL_ALL);
        EXPECT_EQ(losses(), std::pair(1, 0));
        supply.TurnOffAllRail(); // which the first one doesn't notice
        EXPECT_EQ(losses(), std::pair(1, 1));
        supply.TurnOnDevicePower(POWER_GROUPS_REAR);
        // A reset is a loss for both as well, though no call has switched them off.
        supply.Reset();
        EXPECT_EQ(losses(), std::pair(2, 2));
        supply.TurnOnPower(0, POWER_RAIL_SENSOR);
        // The two devices end with this body while the supply lives on, so they have to be
        // unregistered before that. Switching off in between shows that an unregistered device is
        // no longer told.
        supply.UnregisterDevices(0);
        supply.TurnOffPower(0, POWER_RAIL_SENSOR);
        supply.UnregisterDevices(1);
        EXPECT_EQ(losses(), std::pair(2, 2));
    });
}

struct SupplyCase {
    std::uint32_t board;
    const char* name;
    std::string cameras;    ///< that the supply switches
    std::string afterReset; ///< that are on then
    std::uint32_t wish = 0; ///< of the 3.3 V
};
struct EverySupply : Power, testing::WithParamInterface<SupplyCase> {};

TEST_P(EverySupply, GoesThroughOnOffAndReset) {
    const SupplyCase& wanted = GetParam();
    offer.words = std::vector<std::uint32_t>(14);
    offer.words[12] = 1;
    offer.words[13] = wanted.wish;
    // The digits of the cameras that have their supplies at the moment, in the order of the case,
    // for comparison with strings such as "23".
    const auto supplied = [&] {
        std::string numbers;
        for (const char camera : wanted.cameras)
            if (is_supplied(camera - '0')) numbers += camera;
        return numbers;
    };
    on_board(wanted.board, [&](CPowerSupply& supply) {
        EXPECT_THAT(info_of(supply), HasSubstr(wanted.name));
        for (const char camera : wanted.cameras) {
            EXPECT_EQ(supplied(), "");
            supply.TurnOnPower(camera - '0', POWER_RAIL_ALL);
            // A substring and not equality, as a camera may bring up another's supplies along with
            // its own.
            EXPECT_THAT(supplied(), HasSubstr(std::string(1, camera)));
            supply.TurnOffAllRail();
        }
        supply.TurnOnAllRail();
        // Switching on goes on after the call, so the supplies are complete only after this wait.
        supply.WaitHWReady();
        EXPECT_EQ(supplied(), wanted.cameras);
        // Of the six bits, 0, 1, 3, 4 and 5 are set, so camera 2 is the one left on.
        supply.TurnOffSelRail(0b111011, 6);
        EXPECT_EQ(supplied(), "2");
        supply.TurnOffAllRail();
        supply.Reset();
        // A reset can leave cameras supplied, on board 162 those of "23", and yet the driver must
        // not count camera 2 as on.
        EXPECT_EQ(supplied(), wanted.afterReset);
        EXPECT_FALSE(supply.IsPowerOn(2, POWER_RAIL_SENSOR));
        EXPECT_THAT(said(), AllOf(Not(HasSubstr("ERR")), Not(HasSubstr("TESTMODE"))));
    });
    // The driver has ended with on_board, and its end has to leave these regulators off whatever
    // the reset had switched on.
    for (std::uint16_t regulator = 0x302; regulator <= 0x30C; ++regulator)
        EXPECT_FALSE(chip.is_on(regulator)) << "after the driver's end";
}
// The board number becomes the test's name, so a board can occur just once in this list.
INSTANTIATE_TEST_SUITE_P(, EverySupply,
                         testing::Values(SupplyCase{0, "Pirol", "012", ""},
                                         SupplyCase{162, "Pirol", "0123", "23"},
                                         SupplyCase{170, "Alt", "023", "23"},
                                         SupplyCase{194, "Pirol", "0123", "23"},
                                         SupplyCase{195, "Pirol", "0123", "23", 2},
                                         SupplyCase{196, "Pirol", "023", "23", 1}),
                         [](const auto& it) { return std::to_string(it.param.board); });

TEST_F(Power, AGroupThatWasLeftOnIsCycledAndAShortIsSwitchedOff) {
    on_board(162, [&](CPowerSupply& supply) {
        // The regulator is on without the driver having switched it. The driver must not take that
        // as done: it has to write 0 and then 1.
        chip[0x30A] = 1;
        std::vector<int> values;
        board.bus(0).listen([&](const auto& transfer) {
            const auto& bytes = transfer.written;
            // A write of three bytes is a register number, high byte first, and a value, so 03 0A
            // matches register 0x30A.
            if (bytes.size() == 3 && bytes[0] == 3 && bytes[1] == 0x0A) values.push_back(bytes[2]);
        });
        supply.TurnOnPower(0, POWER_RAIL_SENSOR);
        board.bus(0).listen(nullptr);
        EXPECT_THAT(values, testing::ElementsAre(0, 1));

        // Too low a voltage for camera 1's supply: its regulator 0x305 has to end at 0x40 instead
        // of the 1 of a working one. The log then holds both halves of the test, the cycled WIDE
        // group and this measurement.
        chip.force(0x16, 2293); // 0.84 V
        supply.TurnOnPower(1, POWER_RAIL_SENSOR);
        EXPECT_EQ(chip[0x305], 0x40);
        EXPECT_THAT(said(), AllOf(HasSubstr("WIDE power sb off"), HasSubstr("LDO10= 0.8399")));
    });
}

TEST_F(Power, ALostReadingOfATeleCamerasSupplyIsNoShort) {
    on_board(162, [&](CPowerSupply& supply) {
        bool isLost = false;
        board.bus(0).listen([&](const auto& transfer) {
            const std::vector<std::uint8_t> measure = {0x40, 0x00, 0x16};
            // The exchange runs only for a matching transfer, so just the first measurement of
            // this channel loses a byte of its answer.
            if (transfer.written == measure && !std::exchange(isLost, true))
                board.bus(0).shorten_next_read(1);
        });
        supply.TurnOnPower(1, POWER_RAIL_SENSOR);
        board.bus(0).listen(nullptr);
        // Without this the test would pass even if the measurement had never been made.
        EXPECT_TRUE(isLost);
        EXPECT_TRUE(is_supplied(1));
        EXPECT_THAT(said(), Not(HasSubstr("shorted")));
    });
}

TEST_F(Power, AHostThatReadsTheSuppliesMeanwhileShortsNoTeleCamera) {
    on_board(162, [&](CPowerSupply& supply) {
        // Waits of 4 to 11 ms put the host's readings before, around and after the driver's own.
        for (int wait = 4; wait < 12; ++wait) { // its own supply is measured after some 6 ms
            supply.TurnOnDevicePower(POWER_GROUP_TELE);
            pellum::port::sleep(wait);
            sPowerSupplyMeasurements wish = {{~0u}};
            supply.MeasurementsReadGet(&wish);
            supply.WaitHWReady();
            EXPECT_TRUE(is_supplied(1)) << "after " << wait << " ms";
            supply.TurnOffDevicePower(POWER_GROUP_TELE);
        }
        EXPECT_THAT(said(), Not(HasSubstr("shorted")));
    });
}

TEST_F(Power, TheRailThatAFlashHasSwitchedOffComesBackWithTheNext) {
    on_board(162, [&](CPowerSupply& supply) {
        supply.TurnOnPower(0, POWER_RAIL_ALL);
        supply.TurnOffPower(0, POWER_RAIL_FLASH);
        EXPECT_FALSE(chip.is_on(0x309));
        supply.TurnOnPower(0, POWER_RAIL_FLASH);
        EXPECT_TRUE(chip.is_on(0x309));
    });
}

/// A board, and its wish of the 3.3 V.
struct Asleep : Power, testing::WithParamInterface<std::pair<unsigned, unsigned>> {};
TEST_P(Asleep, NoRegulatorStaysOn) {
    offer.words = std::vector<std::uint32_t>(14);
    offer.words[12] = 1;
    offer.words[13] = GetParam().second;
    on_board(GetParam().first, [&](CPowerSupply& supply) {
        // Twice, because Reset can leave cameras supplied, as the cases of EverySupply show, and
        // the second sleep has to end those too.
        for (int sleep = 0; sleep < 2; ++sleep) {
            supply.TurnOnAllRail();
            supply.TurnOffAllRail();
            for (std::uint16_t regulator = 0x302; regulator <= 0x30E; ++regulator)
                EXPECT_FALSE(chip.is_on(regulator)) << std::hex << regulator;
            supply.Reset();
        }
    });
}
INSTANTIATE_TEST_SUITE_P(, Asleep,
                         testing::Values(std::pair(162, 0), std::pair(194, 0), std::pair(194, 1),
                                         std::pair(194, 2), std::pair(196, 0), std::pair(196, 1),
                                         std::pair(196, 2)));

TEST_F(Power, Board164KeepsItsFrontCameraOnAndHasItsOwnTeleSwitch) {
    on_board(164, [&](CPowerSupply& supply) {
        supply.TurnOnPower(2, POWER_RAIL_ALL);
        EXPECT_EQ(chip[0x2800], 0xA5);
        supply.TurnOffAllRail();
        EXPECT_TRUE(is_supplied(2));
        // A reading of 0 looks like a short. On this board camera 1 is behind switch 0x902, so
        // that one goes to 0x40 and 0x305 stays at 1, unlike on board 162.
        chip.force(0x16, 0);
        supply.TurnOnPower(1, POWER_RAIL_SENSOR);
        EXPECT_EQ(chip[0x902], 0x40);
        EXPECT_EQ(chip[0x305], 1);
    });
}

/// Each has slept with power, so it is switched off and on again. They share switches and a clock.
TEST_F(Power, OnBoard164ACameraThatStartsLeavesTheOthersTheirPower) {
    on_board(164, [&](CPowerSupply& supply) {
        for (const std::string order : {"012", "10", "21", "32"}) {
            supply.TurnOnAllRail();
            supply.Reset();
            for (std::string on; const char camera : order) {
                supply.TurnOnDevicePower(1u << (camera - '0'));
                // The cameras started earlier are watched for 30 ticks after each start, since a
                // dip while this one is cycled could be over by the end.
                for (int tick = 0; tick < 30; ++tick, pellum::port::sleep(1))
                    for (const char other : on)
                        ASSERT_TRUE(is_supplied(other - '0')) << order << " at " << tick;
                on += camera;
            }
        }
        const std::string text = said();
        // Shows that the cameras really were cycled; otherwise the loop above would have tested
        // nothing.
        for (const char* const name : {"WIDE", "TELE", "FCAM"})
            EXPECT_THAT(text, HasSubstr(std::string(name) + " power sb off"));
    });
}

TEST_F(Power, ABorrowerSwitchesTheLendersRailsOn) {
    on_board(80, [&](CPowerSupply& supply) {
        // Camera 5 uses the rails of camera 2 here, so powering it makes camera 2 count as on.
        supply.TurnOnPower(5, POWER_RAIL_ALL);
        EXPECT_TRUE(supply.IsPowerOn(2, POWER_RAIL_ALL));
        EXPECT_EQ(supply.ConvertPowerRailBitfields(2, POWER_RAIL_STROBE), 0x04u);
        EXPECT_EQ(supply.ConvertPowerRailBitfields(3, POWER_RAIL_FOCUS), 0x18u);
    });
}

TEST_F(Power, TheInfraredCameraAndSoItsLasersStopWithTheFirmware) {
    // A named false, since the text of the failed condition is what the stop reports.
    constexpr bool is_well = false;
    offer.platform = 194;
    board.wire_as(194);
    const std::string stop = stop_while_powered([&](Configurator&) {
        // Nothing switches the camera off again, so if it is off at the end, the stop has done it.
        CPowerSupply::Instance()->TurnOnPower(IR_CAM_CH, POWER_RAIL_ALL);
        EXPECT_TRUE(is_supplied(IR_CAM_CH));
        PELLUM_CHECK(ASSERT, is_well);
    });
    EXPECT_EQ(stop, "is_well");
    EXPECT_FALSE(is_supplied(IR_CAM_CH));
}

TEST_F(Power, AProjectorThatNeitherChipHearsOfLosesItsSensorsPulses) {
    on_board(194, [&](CPowerSupply& supply) {
        supply.TurnOnPower(IR_CAM_CH, POWER_RAIL_ALL);
        // Without the chip on the bus none of its registers can be written. The cut has to report
        // that it failed, and the sensor must lose its supply by other means.
        board.bus(0).connect(board.power_chip_address, nullptr);
        EXPECT_FALSE(supply.ProjectorCut());
        // Connected again before the body ends, because the driver switches the chip's regulators
        // off at its own end.
        board.bus(0).connect(board.power_chip_address, &chip);
        EXPECT_FALSE(is_supplied(IR_CAM_CH));
    });
}

/// The projector has the regulator that is the wide camera's elsewhere.
TEST_F(Power, OnBoard196AFlashlightShinesOnWhenTheCameraStartsBesideTheProjector) {
    offer.words = std::vector<std::uint32_t>(14);
    offer.words[13] = 2;
    on_board(196, [&](CPowerSupply& supply) {
        constexpr std::uint16_t flash = 0x900;
        supply.TurnOnPower(IR_CAM_CH, POWER_RAIL_ALL);
        supply.TurnOnPower(0, POWER_RAIL_STROBE);
        bool stays = true;
        // Looks at the switch on each transfer, so that a short gap between two writes is caught;
        // a look at the end alone would miss it.
        board.bus(0).listen([&](const auto&) { stays = stays && chip.is_on(flash); });
        supply.TurnOnPower(0, POWER_RAIL_ALL);
        board.bus(0).listen(nullptr);
        EXPECT_TRUE(stays);
    });
}

TEST_F(Power, ScriptsAndRailListsSkipWhatTheyDontKnow) {
    using namespace power_script;
    on_board(194, [&](CPowerSupply& supply) {
        // The unknown command is passed over and the script goes on, but END stops it: 7 is
        // written and 8 is not.
        const sConfigScript script[] = {{0, 0, sConfigScript::Command{5}},
                                        put(0x1234, 7),
                                        {0, 0, sConfigScript::END},
                                        put(0x1234, 8)};
        supply.sendScript(0xFFFF, script);
        EXPECT_EQ(chip[0x1234], 7);
        const sPowerRailDescr rails[] = {
            {0xAA550011, 1}, {0xAA550002, 0x10002}, {0xAA550003, 3}, {sPowerRailDescr::end, 0}};
        sPowerRailInfo info;
        supply.PowerRailMapping(rails, &info);
        // Token 0xAA550002 fills entry 9, where just the 2 of 0x10002 arrives, and 0xAA550003
        // fills entry 0. The unknown token before them is skipped, and an entry that no token
        // names is set to absent.
        EXPECT_EQ(info.gpio[9], 2);
        EXPECT_EQ(info.gpio[0], 3);
        EXPECT_EQ(info.gpio[8], info.absent);
        EXPECT_THAT(said(), AllOf(HasSubstr("Pirol: unknown script cmd 5"),
                                  HasSubstr("Unsupported power rail token aa550011")));
    });
}

TEST_F(Power, VoltagesAreSetAndMeasured) {
    on_board(194, [&](CPowerSupply& supply) {
        EXPECT_EQ(supply.MiscOutputSet(POWER_OUTPUT_SENSOR, 0, 1, 1), 1);
        EXPECT_EQ(supply.MiscOutputSet(POWER_OUTPUT_BOOST, 0, 1, 0), 1);
        EXPECT_EQ(chip[0x2B00], 157);
        EXPECT_EQ(chip[0x1901], 176);
        supply.TurnOnPower(0, POWER_RAIL_ALL);
        sPowerSupplyMeasurements wish = {{~0u}};
        EXPECT_EQ(supply.MeasurementsReadGet(&wish), 1);
        EXPECT_THAT(said(), HasSubstr("LDO_10:  \t1.100 V,  \t149.800 mA\n"));
    });
}

TEST_F(Power, TheConverterScalesByChannelAndAFailureIsZero) {
    on_board(194, [&](CPowerSupply& supply) {
        CGPIODriver& pins = *CGPIODriverPirol::Instance();
        const std::tuple<int, int, float> readings[] = {
            {0, 2048, 3750.3f}, {19, 100, 17750}, {88, 3000, 68.8f}, {50, 1, 0}};
        for (const auto& [channel, raw, value] : readings) {
            chip.force(channel, raw);
            EXPECT_NEAR(pins.GetOutputs(channel, false), value, 0.01);
        }
        using enum chip::PowerChip::Converter;
        // Channel 0 still has the raw 2048 from above, so the 0 comes from the fault and not from
        // the reading.
        for (const auto fault : {never_ready, invalid, overflow}) {
            chip.converter = fault;
            EXPECT_EQ(pins.GetOutputs(0, false), 0);
        }
        // The converter has to work again before the reads that follow.
        chip.converter = sound;
        said();
        pins.SpecialFn(0xADC, 0xCA1B, 0, 0);
        EXPECT_EQ(std::ranges::count(said(), '\n'), 45);
        pins.SpecialFn(0xADC, 0x1000, 2, 0); // a list that isn't in the host's memory
        EXPECT_EQ(said(), "");

        pins.GpioSet(4, true);
        EXPECT_EQ(chip[0x908], 0x81);
        // A single answer that is a byte short doesn't reach the caller: channel 88 still gives
        // the raw 3000 forced above, and further down the pin still reads as set.
        board.bus(0).shorten_next_read(1);
        EXPECT_EQ(supply.ManualConversionRead(88, 0), 3000);
        board.bus(0).shorten_next_read(1);
        EXPECT_TRUE(pins.GpioRead(4));
    });
}

TEST_F(Power, TheCommandPipeNamesTheSupplyAsItsReader) {
    powered([](Configurator&) {
        // Match takes 0 as a hit, which is what strcmp returns for equal names. The object with
        // this name belongs to the pipe, hence the call of Owner.
        const auto is_pipe = [](CObject* it, const void*) {
            return std::strcmp(it->NameGet(), "PMUCmdPipe");
        };
        CObject* const pipe = CObjectTree::Base()->Match(is_pipe, nullptr)->Owner();
        EXPECT_THAT(info_of(*pipe),
                    HasSubstr(std::string("[") + CPowerSupply::Instance()->NameGet() + "]"));
    });
}

TEST_F(Power, TheIspsGatesAreActiveLowAndItsPinsActiveHigh) {
    const std::string stop = stop_of([&] {
        CGPIODriverISP pins("Pins", nullptr);
        // Pin 2 is a clock gate and pin 7 a general pin. Both have to read false and then true
        // although their levels in the hardware are opposite, so callers needn't know which kind
        // they have.
        for (const unsigned pin : {2, 7}) {
            EXPECT_FALSE(pins.GpioRead(pin));
            pins.GpioSet(pin, true);
            EXPECT_TRUE(pins.GpioRead(pin));
        }
        EXPECT_TRUE(wrapper.pins().clock_runs(0x240));
        EXPECT_EQ(wrapper.pins().word(0x400C), 0x41u);
        // Number 14 is past the end of the table of offsets, so the check stops the firmware here;
        // that is why the test runs in stop_of.
        pins.GpioSet(14, true);
    });
    EXPECT_EQ(stop, "(size_t)gpio < NUM_ELEMENTS(ispGpioOffsets)");
}

} // namespace
} // namespace camera::test
