// Each driver against the actuator's model, which was written apart from it.

#include "camera/devices/CAutoFocusDevice.h"
#include "camera/devices/CImageSensor.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/system/probe_lists.h"
#include "camera/system/test/board.h"
#include "camera/system/test/wire_log.h"
#include "chip/devices/actuator/actuator.h"
#include "pellum/tasks/CTaskPool.h"

#include <random>

namespace camera::test {
namespace {

namespace chips = chip::actuators;

// Puts one modelled chip at a time on a powered board's bus and lets the firmware's own list find
// a driver for it. Tests then compare the code the model holds, and the bytes on the wire, with
// what they expect. bus is set only by stop_with_bus, so the other helpers work only inside a
// body.
struct Actuators : PoweredBoard {
    static constexpr unsigned bus_number = 2;

    Actuators() { offer.platform = 194; }

    void with_bus(const std::function<void()>& body) { EXPECT_EQ(stop_with_bus(body), "") << log; }
    std::string stop_with_bus(const std::function<void()>& body) {
        wire.watch(board.bus(bus_number), {0x0C, 0x0E, 0x70});
        return stop_while_powered([&](Configurator& system) {
            bus = system.SMBInstanceGet(bus_number);
            bus->SetSMBRegisters(bus_number, false);
            body();
            // The driver goes while bus and power are still there, since its destructor may write.
            // As a member it would otherwise live as long as the fixture.
            lens = nullptr;
        });
    }

    /// In place of the chip that is there. False: the list has no driver for it.
    bool attach(const chip::ActuatorChip& kind, std::uint16_t focus_id) {
        lens = nullptr;
        // Drops what the old driver wrote, while model still knows that chip's address.
        written();
        // emplace builds the new chip in the same storage, so an old address left connected would
        // lead to the new chip.
        if (model) board.bus(bus_number).connect(model->chip().bus_address, nullptr);
        model.emplace(board.clock(), kind, 3.3);
        model->set(true);
        board.bus(bus_number).connect(kind.bus_address, &*model);
        return search(focus_id);
    }
    // Keeps the first driver that comes back, and its index in place. When none does, place is
    // left at the end of the list.
    bool search(std::uint16_t focus_id) {
        sCImageSensorInfo info = {};
        info.moduleInfo.FocusId = focus_id;
        for (place = 0; focusArray[place] != nullptr; ++place)
            if (lens.reset(focusArray[place](bus, "Lens", nullptr, &info, 0)); lens) return true;
        return false;
    }

    // Taking empties the log, so each call gives only what was written since the last.
    std::string written() { return model ? wire.take(model->chip().bus_address) : ""; }
    // Clears the log too, so a test that wants a move's bytes calls written() first.
    int code() { return written(), model->code(); }
    // Near its ends a lens may creep, so one call can stop short. This makes at least one call,
    // even to where the lens already is, and at most nine.
    int go(unsigned short position) {
        for (int steps = 0; steps == 0 || (lens->CurrentPositionGet() != position && steps < 9);
             ++steps)
            lens->MoveToPosition(position, 0);
        return code();
    }
    /// How many waits a ramp asks for.
    int ramp(bool (CAutoFocusDevice::*step)(unsigned*)) {
        // 0 means that the first call finished the ramp, 2000 that it was given up.
        int waits = 0;
        while (!(lens.get()->*step)(&delay) && ++waits < 2000)
            pellum::port::sleep(1);
        return waits;
    }
    int wake() { return lens->Standby(false), ramp(&CAutoFocusDevice::StandbyToInfinity); }

    CSMBusController* bus = nullptr;
    std::optional<chip::Actuator> model;
    std::unique_ptr<CAutoFocusDevice> lens;
    std::size_t place = 0;
    unsigned delay = 0;
    WireLog wire;
};

constexpr const char* ad5816_start = "020D 0602 0743 0808 020E 030000";
constexpr const char* rohm64290_start = "CC3A D401 DC02 F401 E421";

const struct Fitting {
    const chip::ActuatorChip& chip;
    std::uint16_t focus_id;
    std::size_t place;
    std::uint32_t id;
    const char* start_up;     ///< found and woken
    // The middle one lies on the line between the ends: for the DW9718, 96 + 909 * 128 / 255 is
    // 552.3, hence 552.
    std::array<int, 3> codes; ///< of the positions 0, 128 and 255
    // Hex of the bytes sent. 296 is 0x128: the DW9712 sends it as 128B, above four more bits, the
    // ROHM64241 as C528, in the low ten bits.
    const char* middle;       ///< from 0 to 128
    // Calls that returned false. The DW9712 goes down from 96 in twos, so 94 to 2 makes 47, and
    // the next call parks it.
    int waits_up, waits_down;
    unsigned ramp_us, settling_us;
    // The code a parked lens is left at. The test with random limits also takes a value other than
    // 0 as the sign of a chip that keeps to 320 to 620.
    int rest = 0;
} fittings[] = {
    // clang-format off
    {chips::rohm64241, 2,   2,  0x64241, "CC3B D401 DC02 E421", {96, 296, 495}, "C528", 0, 47, 0, 25'000},
    {chips::rohm64742, 6,   3,  0x64742, "", {96, 296, 495}, "CC0408 C928", 32, 47, 48'000, 25'000},
    {chips::rohm64290, 23,  4,  0x64290, rohm64290_start, {96, 296, 496}, "C528", 1, 0, 33'333, 25'000},
    {chips::rohm64290, 39,  5,  0x64290, rohm64290_start, {96, 296, 496}, "C528", 1, 0, 33'333, 25'000},
    {chips::dw9712,    1,   7,  0x9712,  "", {96, 296, 495}, "128B", 32, 47, 32'000, 25'000},
    {chips::ad5823,    4,   8,  0x5823,  "0101 020274", {96, 296, 495}, "040528", 1, 31, 25'600, 30'000},
    {chips::ad5816,    0,   9,  0x5816,  ad5816_start, {96, 561, 1023}, "030231", 1, 0, 25'600, 30'000},
    {chips::ad5816,    21,  10, 0x5816,  ad5816_start, {96, 561, 1023}, "030231", 1, 0, 25'600, 30'000},
    {chips::ad5816,    37,  11, 0x5816,  ad5816_start, {96, 561, 1023}, "030231", 1, 0, 25'600, 30'000},
    {chips::ad5820,    3,   12, 0x5820,  "", {96, 296, 495}, "128F", 0, 0, 0, 25'000},
    {chips::dw9717a,   5,   13, 0x9717A, "41C0", {96, 296, 495}, "1284", 0, 0, 0, 25'000},
    {chips::dw9718,    132, 14, 0x9718,  "0001 0000 0131 020000 0430 0560", {96, 552, 1005}, "020228", 1, 31, 25'600, 30'000},
    {chips::sx8750,    0x5843, 16, 0x8750, "000001 010040 09002C 0A000D 0B0007 0C0000 020000", {320, 470, 619}, "0001D6", 0, 0, 33'333, 30'000, 320},
    // clang-format on
};

// The order matters: each expected string holds only what was written since the log was last
// cleared, and the ramp down starts from position 0.
TEST_F(Actuators, EachWakesTravelsAndParks) {
    with_bus([&] {
        for (const Fitting& it : fittings) {
            SCOPED_TRACE(it.place);
            ASSERT_TRUE(attach(it.chip, it.focus_id));
            EXPECT_EQ(std::pair(place, lens->IDGet()), std::pair(it.place, std::uint64_t{it.id}));
            EXPECT_EQ(lens->ResetStatusGet(), 1);
            EXPECT_EQ(lens->InfinityToStandbyDelayGet() / 1000, it.ramp_us);
            EXPECT_EQ(lens->SettlingTimeGet(), it.settling_us);
            lens->Standby(false);
            EXPECT_EQ(written(), it.start_up);
            EXPECT_EQ(ramp(&CAutoFocusDevice::StandbyToInfinity), it.waits_up);
            EXPECT_EQ(go(0), it.codes[0]);
            lens->MoveToPosition(128);
            EXPECT_EQ(written(), it.middle);
            EXPECT_EQ(code(), it.codes[1]);
            // Neighbouring positions must differ. 400 codes over 255 positions make about 1.6 a
            // step, so even 128 to 129 has to show.
            const int one = go(129), three = go(131);
            EXPECT_TRUE(it.codes[1] < one && one < three);
            EXPECT_EQ(go(255), it.codes[2]);
            EXPECT_EQ(go(0xFFFF), it.codes[2]);
            EXPECT_EQ(go(0), it.codes[0]);
            EXPECT_EQ(ramp(&CAutoFocusDevice::InfinityToStandby), it.waits_down);
            lens->Standby(true);
            EXPECT_EQ(std::pair(code(), lens->ResetStatusGet()),
                      std::pair(it.rest, std::uint16_t{1}));
            lens->Standby(true);
            EXPECT_EQ(written(), "");
        }
    });
}

TEST_F(Actuators, EachGetsItsSettingsBackAfterAPowerCut) {
    with_bus([&] {
        for (const Fitting& it : fittings) {
            attach(it.chip, it.focus_id);
            wake();
            lens->Standby(true);
            // The chip loses its settings while the driver object lives on, so Reset has to make
            // the driver send them again.
            model->set(false);
            model->set(true);
            written();
            lens->Reset();
            lens->Standby(false);
            EXPECT_THAT(written(), HasSubstr(it.start_up)) << it.place;
        }
    });
}

TEST_F(Actuators, WhatAFullBusRefusesIsntDone) {
    constexpr std::uint8_t elsewhere = 0x51;
    with_bus([&] {
        chip::Actuator neighbour(board.clock(), chips::dw9712, 3.3);
        neighbour.set(true);
        board.bus(bus_number).connect(elsewhere, &neighbour);
        // Lets the queue empty, then fills it with one long write to the neighbour, so that the
        // driver's next transfer finds no room.
        const auto jam = [&] {
            pellum::port::sleep(10);
            const unsigned char reg[2] = {}, data[117] = {};
            bus->EnqueueWrite(elsewhere, reg, sizeof(reg), data, sizeof(data), 0);
            EXPECT_EQ(bus->Trigger(false, I2C_UPDATE_UNTIMED, 0), SMB_OK);
        };
        for (const Fitting& it : fittings) {
            SCOPED_TRACE(it.place);
            attach(it.chip, it.focus_id);
            wake();
            go(128);
            jam();
            EXPECT_NE(lens->MoveToPosition(180), 0);
            // A refused move must not be recorded, as the same 180 is asked for again below and
            // has to reach the chip then.
            EXPECT_EQ(lens->CurrentPositionGet(), 128);
            jam();
            EXPECT_NE(lens->Standby(true), 0);
            // 2 is awake, 1 in standby. Had the refused call counted as parking, the later one
            // would have nothing to send.
            EXPECT_EQ(std::pair(code(), lens->ResetStatusGet()),
                      std::pair(it.codes[1], std::uint16_t{2}));
            pellum::port::sleep(10);
            EXPECT_EQ(lens->MoveToPosition(180), 0);
            EXPECT_GT(code(), it.codes[1]);
            EXPECT_EQ(lens->Standby(true), 0);
            EXPECT_EQ(code(), it.rest);
        }
        // The neighbour dies with this scope, so the bus has to let go of it first.
        board.bus(bus_number).connect(elsewhere, nullptr);
    });
}

TEST_F(Actuators, GatesAndIdentitiesDecideWhoGetsAChip) {
    with_bus([&] {
        const std::uint32_t errors = bus->CounterGet();
        EXPECT_FALSE(search(0xFFFF));
        EXPECT_EQ(bus->CounterGet(), errors);
        const std::size_t before = board.bus(bus_number).transfers();
        EXPECT_FALSE(search(0x5843));
        EXPECT_EQ(board.bus(bus_number).transfers() - before, 3 * 4u)
            << "only four have no gate, and each is asked three times";
        EXPECT_FALSE(attach(chips::ad5816, 0x5843));
        EXPECT_FALSE(attach(chips::ad5820, 0));
        // Here the id does fit, as place 10 takes an AD5816 under 21, but the chip's identity is
        // not one the driver accepts.
        EXPECT_FALSE(attach({.bus_address = 0x0E, .identity = 0x2506}, 21));
        EXPECT_TRUE(attach(chips::ad5816, 5) && place == 9);
        EXPECT_TRUE(attach(chips::dw9718, 0xFFFF) && place == 2) << "the first that is answered";
    });
}

TEST_F(Actuators, TheLengthOfAMoveChoosesItsDamping) {
    // Damping shows in the bits beside the code. The DW9712 sends 127 as 07F5 and 128 as 080B, so
    // its last digit changes between those lengths; undamped it is 0. The ROHM64742 changes
    // between 16 and 17, and again between 128 and 129.
    const struct {
        const chip::ActuatorChip& chip;
        std::uint16_t focus_id, codes;
        const char *damped, *undamped;
    } moves[] = {{chips::dw9712, 1, 127, "07F5", "07F0"},
                 {chips::dw9712, 1, 128, "080B", "0800"},
                 {chips::rohm64742, 6, 16, "C010", "C010"},
                 {chips::rohm64742, 6, 17, "CC1002 C811", "C011"},
                 {chips::rohm64742, 6, 128, "CC1002 C880", "C080"},
                 {chips::rohm64742, 6, 129, "CC0408 C881", "C081"},
                 {chips::ad5820, 3, 1, "001F", "0011"},
                 {chips::rohm64241, 2, 1, "C401", "C001"}};
    with_bus([&] {
        for (const auto& move : moves)
            for (const bool damped : {true, false}) {
                attach(move.chip, move.focus_id);
                lens->SlewRateControlSet(damped);
                // Equal limits pin the code whatever the position. The lens starts from 0, so that
                // code is also the length of the move.
                lens->FocusLimitsSet(move.codes, move.codes);
                lens->MoveToPosition(0);
                EXPECT_EQ(written(), damped ? move.damped : move.undamped);
            }
    });
}

TEST_F(Actuators, ARampEndsInThePark) {
    const std::string stop = stop_with_bus([&] {
        attach(chips::dw9712, 1);
        lens->Standby(false);
        // Puts position 0 at code 7. The ramp then goes down in twos, to 5, 3 and 1, and the
        // fourth call parks the chip, hence three waits.
        lens->FocusLimitsSet(7, 100);
        go(0);
        EXPECT_EQ(ramp(&CAutoFocusDevice::InfinityToStandby), 3);
        EXPECT_EQ(written(), "0055 0035 0015 8000");
        EXPECT_EQ(delay, 1'000'000u);
        // The ramp down has to begin at position 0. From anywhere else it stops the firmware,
        // which is what this test waits for.
        go(9);
        lens->InfinityToStandby(&delay);
    });
    EXPECT_THAT(stop, HasSubstr("currPosition == FOCUS_POS_INFINITY"));
}

TEST_F(Actuators, NearTheEndsTheLensCreepsAndGravityMovesThem) {
    with_bus([&] {
        attach(chips::ad5816, 21);
        lens->UpdateZGravity(1, true);
        EXPECT_EQ(code(), 0) << "parked";
        wake();
        // Notes the position after each single call. The lens jumps to 51 positions from the end,
        // then takes steps of 20, 20, 10 and 1.
        const auto steps = [&](int from, int to) {
            std::vector<int> positions;
            for (go(from); lens->CurrentPositionGet() != to && positions.size() < 9;)
                positions.push_back((lens->MoveToPosition(to), lens->CurrentPositionGet()));
            return positions;
        };
        EXPECT_THAT(steps(100, 0), testing::ElementsAre(51, 31, 11, 1, 0));
        EXPECT_THAT(steps(150, 255), testing::ElementsAre(204, 224, 244, 254, 255));
        const auto ends = [&](float z) {
            lens->UpdateZGravity(z, false);
            // Kept apart from the return, because the order in which arguments are evaluated isn't
            // fixed and the lens must go to 0 first.
            const int low = go(0);
            return std::pair(low, go(255));
        };
        // Gravity shifts both ends by up to 75 codes: 96 and 948 with z at -1, 171 and 1023 at 1.
        // Halfway, at 0, the shift is 37.5, which gives 133 and 985.
        EXPECT_EQ(ends(0), std::pair(133, 985));
        EXPECT_EQ(ends(1), std::pair(171, 1023));
        lens->FocusGravityZOverride(true, 256);
        EXPECT_EQ(ends(0), std::pair(171, 1023)) << "the host says where up is";
        lens->FocusGravityZOverride(false, 0);
        // With true the lens moves at once. It still stands at position 255 from the last ends(),
        // hence the upper code.
        lens->UpdateZGravity(-1, true);
        EXPECT_EQ(code(), 948);
        EXPECT_EQ(ends(-1), std::pair(96, 948));
        // These limits are narrower than the 75 codes of gravity's shift, so with z at 1 both ends
        // land on 30.
        lens->FocusLimitsSet(10, 30);
        EXPECT_EQ(ends(1), std::pair(30, 30));
        lens->NativeFocusLimitsSet(100, 900);
        EXPECT_EQ(ends(-1), std::pair(100, 900));
        lens->SessionBegin();
        EXPECT_EQ(ends(-1), std::pair(96, 948)) << "they were another session's";

        float nc = 0;
        int distance = 0;
        lens->GetHyperFocalObjectDistance(lens->GetNominalEFL(), &nc, &distance);
        EXPECT_EQ(std::pair(std::bit_cast<unsigned>(nc), distance), std::pair(0x3BB02929u, 51712));

        // A chip with this identity gets a longer start-up, whose last write is code 1, and
        // Standby leaves it at 1 instead of 0.
        chip::ActuatorChip early = chips::ad5816;
        early.identity = 0x2405;
        attach(early, 37);
        EXPECT_EQ(written(), "020D 0602 0743 0808 020E C0B6 D107 030002 030001");
        wake();
        EXPECT_EQ(ends(1), std::pair(96, 1023)) << "this module has no margin";
        lens->Standby(true);
        EXPECT_EQ(code(), 1);
    });
}

TEST_F(Actuators, ALensThatIsBeingParkedOnlySinksHoweverTheDeviceIsTurned) {
    with_bus([&] {
        attach(chips::ad5816, 21);
        wake();
        lens->UpdateZGravity(0, true);
        go(0);
        // This driver does its whole ramp in one call, so the call needs a task of its own for the
        // device to be turned meanwhile.
        const auto park = [] {
            unsigned delay = 0;
            static_cast<CAutoFocusDevice*>(CTaskPool::InqTaskArg())->InfinityToStandby(&delay);
            CTaskPool::Instance()->Terminate(0);
        };
        CTaskPool::Instance()->Spawn("PARKS", 60, 4096, park, lens.get(), true);
        for (float z = 0; lens->ResetStatusGet() != 1; z = 1 - z) {
            pellum::port::sleep(1);
            lens->UpdateZGravity(z, true);
        }
        // Down by 20 from 133, the code of position 0 with z at 0: 0x71 is 113, then 93, 73, 53,
        // 33, 13 and 0. Had the turning reached the lens, up to 38 codes would have been added on
        // the way.
        EXPECT_EQ(written(), "030071 03005D 030049 030035 030021 03000D 030000");
    });
}

TEST_F(Actuators, WithFocusingDisabledTheSX8750HoldsACode) {
    with_bus([&] {
        attach(chips::sx8750, 0);
        wake();
        lens->FocusEnable(false, 400);
        lens->FocusEnable(true, 0);
        EXPECT_EQ(code(), 320) << "nobody has sent it yet";
        go(128);
        lens->FocusEnable(false, 400);
        // Disabling only repeats the present code, 0x1D6 or 470. The 400 goes out with the next
        // wake or move.
        EXPECT_EQ(written(), "0001D6");
        EXPECT_EQ(wake(), 0);
        EXPECT_EQ(code(), 400);
        EXPECT_EQ(go(200), 400);
        lens->FocusEnable(true, 0);
        // Position 200 was kept while the lens was held: 320 + 299 * 200 / 255 is 554.5, which
        // gives 555.
        EXPECT_EQ(code(), 555) << "it goes where it was sent meanwhile";
        lens->FocusEnable(false, 400);
        EXPECT_EQ(go(100), 400);
        lens->Standby(true);
        EXPECT_EQ(code(), 400);
        lens->FocusEnable(true, 0);
        // Wider limits don't widen the travel: the chip still gets 320 at the least and 620 at the
        // most.
        lens->FocusLimitsSet(0, 1000);
        wake();
        EXPECT_EQ(go(0), 320);
        EXPECT_EQ(go(255), 620);
        lens = nullptr;
        EXPECT_EQ(code(), 320);
    });
}

TEST_F(Actuators, TheSTAMFIIsDrainedAndChargedForEachMove) {
    with_bus([&] {
        ASSERT_TRUE(attach(chips::stamfi, 0) && place == 15);
        const std::string start = written();
        EXPECT_THAT(start, testing::StartsWith("0780 0401 0502 0904"));
        EXPECT_THAT(start,
                    HasSubstr("2D00 0801 0801 0904 1131 1227 1300 0A00 11B1 1227 1300 0A00"));
        EXPECT_EQ(wake(), 1);
        lens->MoveToPosition(255);
        // Four registers are written twice. The first four writes are the same as in the start-up
        // above, the second four differ.
        EXPECT_EQ(written(), "1131 1227 1300 0A00 1197 121C 1300 0A00");
        // It counts pulses in tens.
        for (const auto& [position, wanted] : {std::pair{255, 619}, {128, 470}, {0, 320}}) {
            EXPECT_NEAR(go(position), wanted, 4);
            EXPECT_EQ(lens->FocusDACPositionGet(), wanted);
        }
        lens->FocusEnable(false, 0);
        written();
        lens->MoveToPosition(255);
        EXPECT_EQ(written(), "") << "the host holds it";
        lens->FocusEnable(true, 0);
        EXPECT_NEAR(code(), 619, 4) << "it goes where it was sent meanwhile";
        go(0);
        EXPECT_EQ(ramp(&CAutoFocusDevice::InfinityToStandby), 0);
    });
}

TEST_F(Actuators, NoLimitAndNoPositionSpillsOutOfTheCode) {
    const char* const wanted = std::getenv("ACTUATOR_TEST_ROUNDS");
    std::mt19937 random;
    // The shift leaves between 16 and 7 bits, so small values come up as often as large ones need
    // them to for both ends to be tried.
    const auto any = [&] { return static_cast<unsigned short>(random() >> (16 + random() % 10)); };
    with_bus([&] {
        for (const Fitting& it : fittings) {
            attach(it.chip, it.focus_id);
            for (int round = wanted != nullptr ? std::atoi(wanted) : 20; round > 0; --round) {
                // The braces matter: this form of minmax returns values, while the one with two
                // arguments would return references to temporaries.
                const auto [low, high] = std::minmax({any(), any()});
                lens->FocusLimitsSet(low, high);
                lens->Standby(false);
                // Any 32 bits will do, infinities and NaN among them, and the code must still keep
                // to its limits.
                lens->UpdateZGravity(std::bit_cast<float>(std::uint32_t(random())), true);
                lens->MoveToPosition(any(), any());
                const int code = lens->FocusDACPositionGet();
                ASSERT_EQ(this->code(), it.rest != 0 ? std::clamp(code, 320, 620) : code)
                    << it.place;
                // Limits are drawn from up to 16 bits but a code has ten, so a low limit above
                // 1023 can only be met as 1023.
                ASSERT_TRUE(code >= std::min<int>(low, 1023) && code <= high) << it.place;
            }
        }
    });
}

TEST_F(Actuators, TheLensFollowsTheCodeWithinItsStops) {
    with_bus([&] {
        attach(chips::sx8750, 0);
        // Asks the model about a later moment, at 24'000 ticks a millisecond, without sleeping
        // until then.
        const auto height = [&](unsigned ms) {
            return model->height(board.clock().now() + ms * 24'000);
        };
        wake();
        go(0);
        EXPECT_NEAR(height(30), 0, 0.1);
        go(128);
        EXPECT_LT(height(0), 60);
        // Position 128 is code 470, which is 150 above the 320 of height 0; at 0.43 a code that
        // makes 64.5.
        EXPECT_NEAR(height(30), 64.5, 0.1);
        // 1 / 3.3 mm - 1 / 3.3645 mm
        const std::uint64_t later = board.clock().now() + 30 * 24'000;
        EXPECT_NEAR(model->dioptres(later, later + 1000), 5.81, 0.01);
        model->set_gravity(1);
        EXPECT_NEAR(height(30), 44.5, 0.1);
        model->set(false);
        EXPECT_NEAR(height(60), -30, 0.1);
        // The driver is destroyed after the body and may still write to the chip, so the power
        // comes back first.
        model->set(true);
    });
}

} // namespace
} // namespace camera::test
