// The drivers of chips that only focus, but know how high their lens is. They, too, are judged by
// where it really is.

#include "camera/drivers/FOCUS/test/unstabilised_lens.h"
#include "camera/drivers/FOCUS/transfers.h"
#include "camera/system/test/wire_log.h"
#include "chip/devices/actuator/actuator.h"

namespace camera::test {
namespace {

namespace chips = chip::actuators;

// Each case puts one chip, or none, on the wire and names the driver that must claim it; 0 means
// that nobody may. The bus's error counter must not move, even when the probes ask an address
// where nothing answers.
TEST_F(UnstabilisedLens, TheRightDriverComesAndNoErrorIsCounted) {
    // The same chip except for its identity, which shows that the probe reads the identity and
    // does not settle for an answer at the address.
    chip::PositionChip stranger = chips::rohm64305;
    stranger.identity = 7;
    const struct {
        const chip::PositionChip* chip;
        std::uint16_t focus_id;
        std::uint64_t driver;
    } cases[] = {{&chips::rohm64305, 0, 0x64305}, {&chips::rohm64305_early, 0x57, 0x64305},
                 {&chips::rohm64303, 0, 0x64303}, {&stranger, 0, 0},
                 {&chips::ad5843, 0, 0},          {nullptr, 0, 0}};
    with_lens([&] {
        const std::uint32_t errors = bus->CounterGet();
        for (const auto& it : cases) {
            if (it.chip != nullptr)
                fit(*it.chip, {});
            else
                model->disconnect(wire());
            EXPECT_EQ(search(it.focus_id), it.driver) << &it - cases;
            EXPECT_EQ(bus->CounterGet(), errors) << &it - cases;
        }
        // The last case above took the model off the wire, so the address is free for these
        // devices. The second one connected takes the place of the first.
        const auto alone = [&](auto& lens) {
            lens.set(true);
            wire().connect(0x0C, &lens);
        };
        chip::Actuator sx8750(board.clock(), chips::sx8750, 3.3);
        alone(sx8750);
        EXPECT_EQ(search(), 0x8750u);
        WordActuator words(board.clock());
        alone(words);
        // The same coil is claimed or left alone according to the module's focus id: 0x47 and 0x57
        // bring the driver, 0 brings none.
        for (const auto& [id, driver] : {std::pair(0x47, 0x64293u), {0x57, 0x64293u}, {0, 0u}})
            EXPECT_EQ(search(static_cast<std::uint16_t>(id)), driver) << id;
        EXPECT_EQ(bus->CounterGet(), errors);
        focus = nullptr;
        // Both devices end with this body, so the wire must not keep pointing to them.
        wire().connect(0x0C, nullptr);
    });
}

// Compares the exact writes of a start and of a parking, in order. Six hex digits are one write, a
// register of one byte and then its value of two bytes: 020301 puts 0x0301 into register 0x02.
// Writes are separated by one space, so a list that is continued ends in a space and a final one
// does not.
TEST_F(UnstabilisedLens, IsStartedAndParkedAsItsChipWants) {
    // Three of these values come from the record below. The bias 0x1234 is sent as D234, with its
    // two top bits set, and the offsets 0x56 and 0x78 go unchanged to registers 0x10 and 0x12.
    constexpr const char* sensor = "044000 174316 110000 130505 04D234 100056 120078 030400 ";
    constexpr const char* no_sensor = "";
    const struct {
        const chip::PositionChip& chip;
        // Decides whether the sensor is started: the early 64305 gets its sensor writes and
        // settings at 0xB1, but a single write at 0xB0.
        std::uint16_t revision;
        std::string start, settings;
        // What waking and parking write together. The 64303 writes nothing for either.
        const char* parking;
    } cases[] = {
        {chips::rohm64305_early, 0xB1, "020301 " + std::string(sensor),
         "140133 150155 160000 3E0000 3F0005 400003 410428 420001 060275 060284",
         "030400 020000 3E0000"},
        {chips::rohm64305, 0xB1, "3D0400 " + std::string(sensor),
         "140115 150155 160115 3F0005 400001 4100FF 420001 060275 060284", "3E0000"},
        {chips::rohm64305_early, 0xB0, "020301", no_sensor, "030400 020000 3E0000"},
        {chips::rohm64303, 0xB1, "020000 020101 020301 170216 350000 340000 06027D 030400 ",
         "140050 150050", ""},
    };
    with_lens([&] {
        WireLog written;
        written.watch(wire(), {0x0C});
        sApsCalData data = {};
        data.apsCurrentBiasReg = 0x1234;
        data.afeOffsetReg = 0x56;
        data.afeOffsetRegC = 0x78;
        data.apsCalibrationOption = 0xF8;
        data.AFResFrequency = 83;
        for (const auto& it : cases) {
            SCOPED_TRACE(&it - cases);
            // A copy, because the revision is changed for this case and the chip descriptions are
            // shared by the tests.
            chip::PositionChip kind = it.chip;
            kind.revision = it.revision;
            fit(kind, {});
            search();
            focus->APSCalibrationDataSet(&data);
            // Throws away what the search wrote, so that the next take holds the writes of Reset
            // alone.
            written.take(0x0C);
            focus->Reset();
            EXPECT_EQ(written.take(0x0C), it.start + it.settings);
            focus->Standby(false);
            focus->Standby(true);
            EXPECT_EQ(written.take(0x0C), it.parking);
        }
        // The log ends with this body, while the driver is released after it and may still write,
        // so the wire has to let go of the log here.
        wire().listen(nullptr);
    });
}

// Bit 0x0200 of register 0x02 tells the two states apart: switching the ringing control off turns
// 0x0301 into 0x0101, and a new session has to bring the bit back without being asked.
TEST_F(UnstabilisedLens, StepsAreSoftenedAgainInTheNextSession) {
    with_lens([&] {
        attach(chips::rohm64305, lens_of(false));
        const auto control = [&] { return ::focus::read(*bus, 0x0C, 0x02, 2); };
        focus->EnableAFRingingControlSet(0);
        EXPECT_EQ(control(), 0x0101);
        focus->SessionBegin();
        EXPECT_EQ(control(), 0x0301);
    });
}

// Holds the lens at random places, with a random temperature and coil code each time, and asks the
// driver for the height. Position, heat and current all disturb the reading at once, so the bound
// of 1 holds only if the driver corrects for them together.
TEST_F(UnstabilisedLens, IsMeasuredBesideAStabiliser) {
    with_lens([&] {
        for (const chip::PositionChip* kind : {&chips::rohm64305_early, &chips::rohm64305}) {
            attach(*kind, lens_of(false));
            double worst = 0;
            for (unsigned i = 0; i < 2000; ++i) {
                // As if the neighbour's magnets moved with this lens.
                const Vector3 place = {between(-80, 80), between(-80, 80), between(-40, 420)};
                model->hold(place);
                // The neighbour's offset is given as a fraction of the travel: 0 at lift[0] and 1
                // at macro. Places outside that span give values below 0 or above 1.
                focus->ApsOisInterOffsetSet(
                    static_cast<float>((place.z - model->module().lift[0]) /
                                       (LensModule::macro - model->module().lift[0])));
                warm(between(-10, 65));
                // The lens is held, so this code changes the current but not the height; an
                // influence of the current on the result would show up as an error.
                focus->ApsSetRawActuatorValue(static_cast<short>(between(0, 2047)));
                worst = std::max(worst, std::abs(measure(place.x, place.y) - place.z));
            }
            EXPECT_LT(worst, 1);
        }
    });
}

// Shifts the sensor after calibration, shows that the heights are now wrong, and then lets one
// reading at the lower stop put them right over the whole travel.
TEST_F(UnstabilisedLens, IsMeasuredAgainAfterARecalibrationAtTheStop) {
    with_lens([&] {
        LensModule lens = lens_of(false);
        attach(chips::rohm64305, lens);
        lens.focus_sensor.shift = 20;
        // Only the model learns of the shift. The driver keeps the record of the unshifted lens.
        model->set_module(lens);
        const auto error_at = [&](double height) {
            model->hold({0, 0, height});
            return measure() - height;
        };
        // Proves that the shift matters; without this the checks after the recalibration could
        // pass with nothing corrected.
        EXPECT_GT(std::abs(error_at(150)), 5);
        model->hold({0, 0, lens.height_stops.low});
        // The recalibration below is told the code 400 and the calibration temperature, so the
        // reading has to be taken under just these conditions. attach has already set the
        // temperature.
        focus->ApsSetRawActuatorValue(400);
        short west, east;
        int resistance;
        focus->ApsGetRawSensorMeasurement(&west, &east, &resistance, true);
        focus->SetRecalibratedApsRawOffsetValue(west, east, LensModule::calibrated_at, 400, 0, 0,
                                                true);
        for (const double height : {0, 150, 300})
            EXPECT_NEAR(error_at(height), 0, 0.5);
    });
}

// Asks for heights in three attitudes and checks three things: where the lens comes to rest, the
// target reported back, and the height computed from the code that was sent. The last is a round
// trip from height to code to height.
TEST_F(UnstabilisedLens, GoesToAHeightWithAndWithoutALoop) {
    with_lens([&] {
        attach(chips::rohm64305, lens_of(true));
        for (const double gravity : {1.0, 0.0, -1.0}) {
            turn(gravity);
            for (const double target : {0, 100, 250, 350}) {
                int applied = 0;
                focus->APSMoveToPositionOL(fixed(target), &applied);
                EXPECT_NEAR(height(), target, 1) << gravity;
                EXPECT_EQ(applied, fixed(target));
                int predicted = 0;
                short code = 0;
                focus->APSGetRawActuatorValue(&code);
                focus->GetOLTargetPosition(code, &predicted, static_cast<float>(gravity));
                EXPECT_NEAR(predicted / q8, target, 1) << gravity;
            }
        }
        int applied = 0;
        // Far out of reach, so the target is cut to what the coil can hold: 1023 / 7.31 is about
        // 139.9, and times 2.73 that makes about 382.
        focus->APSMoveToPosition(fixed(9999), &applied);
        EXPECT_NEAR(applied / q8, 1023 / 7.31 * 2.73, 1) << "the coil can't do more";
    });
}

// The real stop is moved to -30 after calibration, and the lens is sent to -60 again and again. It
// can't follow, and the driver has to conclude from the lasting gap between target and measurement
// that the stop is elsewhere.
TEST_F(UnstabilisedLens, LearnsAStopAtTheThirtyThirdCall) {
    with_lens([&] {
        LensModule lens = lens_of(true);
        attach(chips::rohm64305, lens);
        lens.height_stops.low = -30;
        model->set_module(lens);
        focus->setEndStopClampFlag(2);
        int calls = 0;
        // The limit is read once, before the first call, and the loop ends as soon as the driver
        // reports another. The count of 90 only keeps a driver that never learns from looping
        // forever.
        for (const int limit = focus->ApsBottomEndStopGet();
             limit == focus->ApsBottomEndStopGet() && calls < 90; ++calls) {
            int target = 0, applied = 0;
            focus->APSEndStopClampCompute(fixed(-60), fixed(measure()), &target);
            focus->APSMoveToPositionOL(target, &applied);
            // Called for its wait: the next measurement has to see the lens at rest.
            height();
        }
        EXPECT_EQ(calls, 33);
        // The learnt limit keeps about 10 above the real stop at -30.
        EXPECT_NEAR(focus->ApsBottomEndStopGet() / q8, -20, 2);
    });
}

/// Parked, the first variant is off. It moves again after the next wake, without a reset.
TEST_F(UnstabilisedLens, RestsWithoutACurrentAndWakesAgain) {
    with_lens([&] {
        for (const chip::PositionChip* kind :
             {&chips::rohm64305_early, &chips::rohm64305, &chips::rohm64303}) {
            SCOPED_TRACE(int{kind->identity});
            fit(*kind, lens_of(true));
            search();
            focus->Reset();
            // After a reset and before any wake no current flows, so this is the height that each
            // way of parking has to restore.
            const double rest = height();
            unsigned delay = 0;
            // Steps down until the driver reports its reset state, the same state in which Standby
            // leaves the lens.
            const auto ramp = [&] {
                focus->MoveToPosition(0);
                while (focus->ResetStatusGet() != 1)
                    focus->InfinityToStandby(&delay);
            };
            // Destroying the driver has to be the last way, since the others need it. That is why
            // search runs again after the loop.
            const std::function<void()> ways[] = {[&] { focus->Standby(true); }, ramp,
                                                  [&] { focus = nullptr; }};
            for (const auto& park : ways) {
                focus->Standby(false);
                // While waking, the lens is pulled at least 50 below its rest, so the ramp starts
                // from a reversed current. Calling height also gives the lens time to move between
                // steps.
                while (!focus->StandbyToInfinity(&delay))
                    EXPECT_LT(height(), rest - 50);
                focus->MoveToPosition(200);
                EXPECT_GT(height(), rest + 100);
                park();
                EXPECT_NEAR(height(), rest, 0.01);
            }
            search();
            focus->Reset();
            focus->Standby(false);
            focus->FocusEnable(false, 60'000); // a code has eleven bits
            // Keeping only the low eleven bits of 60000 would leave 608. A lens more than 300
            // above its rest shows that the code was limited to a high one instead.
            const double top = height();
            EXPECT_GT(top, rest + 300);
            // With focusing disabled, neither a move nor a standby may touch the coil.
            focus->MoveToPosition(0);
            focus->Standby(true);
            EXPECT_NEAR(height(), top, 0.01) << "the host's code stays";
        }
    });
}

// Position 255 must lead to the same code whether or not the DAC limit is enabled. A macro limit,
// in contrast, lowers it, but only until the next session begins.
TEST_F(UnstabilisedLens, HasTheSamePositionsWithAndWithoutItsCalibrationsMargins) {
    with_lens([&] {
        attach(chips::rohm64305, lens_of(true));
        aps->vcmEndStepValid = 1;
        aps->vcmEndStepDAC = 1660; // near the stop
        aps->macroLimitDistance = 100;
        focus->APSCalibrationDataSet(aps.get());
        const auto highest = [&] {
            focus->MoveToPosition(255);
            short code = 0;
            focus->APSGetRawActuatorValue(&code);
            return code;
        };
        const int limited = highest();
        // The recorded end step is 1660, and the highest position stays about 60 codes below it.
        EXPECT_NEAR(limited, 1600, 10);
        focus->FocusDACLimitingEnable(false);
        EXPECT_EQ(highest(), limited);

        focus->FocusDACLimitingEnable(true);
        aps->topEndStopZDAC = 1500;
        focus->APSCalibrationDataSet(aps.get());
        focus->FocusMacroLimitingMode(1);
        EXPECT_LT(highest(), 1500);
        focus->SessionBegin();
        // The record still holds the stop of 1500, so if the old height returns, it was the mode
        // that ended and not the data that changed.
        focus->APSCalibrationDataSet(aps.get());
        EXPECT_EQ(highest(), limited) << "another session's limit is gone";
    });
}

// This chip's driver turns its readings into heights with the tables of an older kind of record.
// The lens is driven to random heights by code instead of being held, as the tables were measured
// with the current that belongs to each height.
TEST_F(UnstabilisedLens, IsSeenByTwoSensorsThroughTables) {
    with_lens([&] {
        const LensModule lens = lens_of(true);
        fit(chips::rohm64303, lens);
        ASSERT_EQ(search(), 0x64303u);
        *aps = older_focus_record(lens, chips::rohm64303.codes_a_milliampere);
        focus->APSCalibrationDataSet(aps.get());
        double worst = 0;
        for (unsigned i = 0; i < 500; ++i) {
            // The factory's coil held the lens where it was measured.
            const double wanted = between(-30, 400);
            const double current = holding_current(lens, wanted);
            const int code =
                static_cast<int>(std::lround(current * chips::rohm64303.codes_a_milliampere));
            // Codes count from 1024, which is no current; a negative current gives less. With
            // focusing disabled the driver sends this code as it is.
            focus->FocusEnable(false, static_cast<unsigned short>(1024 + code));
            focus->Standby(false);
            unsigned delay = 0;
            focus->StandbyToInfinity(&delay);
            warm(between(-10, 65));
            // Compared with where the lens really came to rest, not with the wanted height,
            // because the code was rounded to a whole step.
            const double truth = height();
            int z = 0;
            focus->APSGetPosition(&z, 0, 0, 0, true);
            worst = std::max(worst, std::abs(z / q8 - truth));
        }
        EXPECT_LT(worst, 2);
        // An empty range must not stick: the full range set after it has to be what is read back.
        // The 9s below would give away a getter that writes nothing.
        focus->FocusLimitsSet(0, 0);
        focus->FocusLimitsSet(0, 1023);
        unsigned short low = 9, high = 9;
        focus->FocusLimitsGet(&low, &high);
        // Adding 0 turns the unsigned shorts into ints, so that both pairs have the same type.
        EXPECT_EQ(std::pair(low + 0, high + 0), std::pair(0, 1023));
    });
}

// The driver has no reading to go by here. It has to work out the height from the code and gravity
// alone, and the code from a height.
TEST_F(PredictedLens, IsWhereItsCodeSays) {
    with_coil([&] {
        ASSERT_EQ(search(0x57), 0x64293u);
        focus->APSCalibrationDataSet(aps.get());
        focus->Standby(false);
        for (const double gravity : {1.0, 0.0, -1.0}) {
            // Done by hand, because turn speaks to the model, and with_coil puts the coil on the
            // wire instead.
            words->set_gravity({0, 0, gravity});
            focus->UpdateZGravity(static_cast<float>(gravity), false);
            // Eleven steps of 93 make 1023, so both ends of the range are tried.
            for (int code = 0; code < 1024; code += 93) {
                focus->ApsSetRawActuatorValue(static_cast<short>(code));
                int told = 0;
                focus->APSDeltaGetPosition(&told, 0, 0, 0, false, false);
                EXPECT_NEAR(told / q8, height(), 1) << code << ' ' << gravity;
            }
            for (const double target : {10, 77, 150, 230}) {
                int told = 0;
                focus->APSMoveToPositionOL(fixed(target), &told);
                EXPECT_NEAR(height(), target, 1) << gravity;
                EXPECT_NEAR(told / q8, target, 1) << gravity;
            }
        }
        // A move by position takes the lens away, and the same height brings it back.
        int told = 0;
        focus->MoveToPosition(0);
        // The loop ended with the target 230 as well. A driver that skipped a repeated target
        // would leave the lens where the move to position 0 had put it.
        focus->APSMoveToPositionOL(fixed(230), &told);
        EXPECT_NEAR(height(), 230, 1);
    });
}

// Follows the words on the wire for the two modules that share this driver. The low ten bits of a
// word carry the code: D12C and D52C both hold 0x12C, which is 300, and the final 5180 and 5600
// hold the parking codes 384 and 512 with the top bit clear.
TEST_F(PredictedLens, RampsToItsReference) {
    const struct {
        std::uint16_t focus_id;
        const char* words; ///< to wake it and bring it to code 300
        // The first module goes from code 132 to 384 in steps of 2. That takes (384 - 132) / 2 =
        // 126 calls, and the last one reports the end, so there are 125 waits. The second is done
        // at the first call and never waits.
        int park, waits;
        unsigned ramp_us;
        const char* rest; ///< the last word, which lets the chip sleep
    } modules[] = {
        {0x47, "E03A D860 F821 D12C", 0x60 * 4, (0x60 * 4 - 132) / 2 - 1, 66'000, "5180"},
        {0x57, "E042 D880 F821 D52C", 0x80 * 4, 0, 33'333, "5600"}};
    unsigned delay = 0;
    // Takes either direction as a pointer to a member and counts the calls that did not finish.
    // The pointer is fetched with get because unique_ptr has no operator for members chosen this
    // way.
    const auto ramp = [&](bool (CAutoFocusDevice::*step)(unsigned*)) {
        int waits = 0;
        for (; !(focus.get()->*step)(&delay); ++waits)
            pellum::port::sleep(1);
        return waits;
    };
    const auto code_at = [&](unsigned short position) {
        focus->MoveToPosition(position);
        pellum::port::sleep(1);
        return words->code();
    };
    with_coil([&] {
        WireLog written;
        written.watch(wire(), {WordActuator::bus_address});
        for (const auto& it : modules) {
            SCOPED_TRACE(it.focus_id);
            ASSERT_EQ(search(it.focus_id), 0x64293u);
            // The driver's figure is a thousand times finer than the table's microseconds.
            EXPECT_EQ(focus->InfinityToStandbyDelayGet() / 1000, it.ramp_us);
            written.take(WordActuator::bus_address);
            focus->Standby(false);
            focus->ApsSetRawActuatorValue(300);
            EXPECT_EQ(written.take(WordActuator::bus_address), it.words);
            ramp(&CAutoFocusDevice::StandbyToInfinity);
            // No calibration record was handed over in this test, so these are the driver's own
            // codes for the two ends.
            EXPECT_EQ(code_at(255), 730);
            EXPECT_EQ(code_at(0), 132);
            EXPECT_EQ(ramp(&CAutoFocusDevice::InfinityToStandby), it.waits);
            pellum::port::sleep(1);
            EXPECT_EQ(words->code(), it.park);
            // Once parked, another step has to report the end at once and change nothing.
            EXPECT_TRUE(focus->InfinityToStandby(&delay));
            EXPECT_EQ(focus->ResetStatusGet(), 1);

            focus->Standby(false);
            focus->MoveToPosition(200);
            written.take(WordActuator::bus_address);
            focus = nullptr;
            pellum::port::sleep(1);
            EXPECT_EQ(words->code(), it.park);
            EXPECT_THAT(written.take(WordActuator::bus_address), testing::EndsWith(it.rest));
        }
        wire().listen(nullptr);
    });
}

/// What a host can ask for and a module's memory can say, all at random.
TEST_F(UnstabilisedLens, NobodyStopsTheFirmware) {
    const auto any = [this] { return static_cast<int>(dice()); };
    const auto word = [this] { return static_cast<short>(dice()); };
    with_lens([&] {
        // Outlives the loop below, but is on the wire only for the last entry, where a null chip
        // stands for this coil.
        WordActuator words(board.clock());
        words.set(true);
        for (const chip::PositionChip* kind :
             {&chips::rohm64305_early, &chips::rohm64305, &chips::rohm64303,
              static_cast<const chip::PositionChip*>(nullptr)}) {
            if (kind != nullptr) {
                fit(*kind, {});
            } else {
                model->disconnect(wire());
                wire().connect(WordActuator::bus_address, &words);
            }
            // The id matters for the coil, which no driver claims under id 0.
            ASSERT_NE(search(0x57), 0u);
            focus->Reset();
            for (int i = 0; i < 1500; ++i) {
                int z = 0;
                float a, b, c;
                // The list form of minmax returns copies, so the bindings stay valid after the
                // temporaries are gone. The limits are always passed in order, low before high.
                const auto [low, high] = std::minmax(
                    {static_cast<unsigned short>(dice()), static_cast<unsigned short>(dice())});
                // One of fourteen kinds of call, about a hundred of each in 1500 rounds. State is
                // carried from one to the next, so unusual orders are tried as well as unusual
                // values. No result is checked; the test passes if every call returns.
                switch (dice() % 14) {
                case 0: {
                    auto* const bytes = reinterpret_cast<std::uint8_t*>(aps.get());
                    // A third of the bytes are forced to zero. A four-byte field then comes out as
                    // zero about once in 80 times, instead of once in four thousand million, so
                    // paths for absent data are reached too.
                    for (std::size_t at = 0; at < sizeof(*aps); ++at)
                        bytes[at] = dice() % 3 == 0 ? 0 : static_cast<std::uint8_t>(dice());
                    focus->APSCalibrationDataSet(aps.get());
                    focus->Reset();
                    break;
                }
                case 1:
                    focus->Standby(dice() % 2 != 0);
                    break;
                case 2:
                    focus->FocusLimitsSet(low, high);
                    break;
                case 3:
                    focus->NativeFocusLimitsSet(low, high);
                    break;
                case 4:
                    focus->MoveToPosition(low, high);
                    break;
                case 5:
                    focus->MoveToPositionVelOL(low);
                    focus->APSMaintainDACVelOL();
                    break;
                case 6:
                    // Disabled only one time in four, because moves stop reaching the coil while
                    // focusing is off.
                    focus->FocusEnable(dice() % 4 != 0, low);
                    break;
                case 7:
                    // Random bits, not a random number, so that infinities and NaN turn up as
                    // well.
                    focus->UpdateZGravity(std::bit_cast<float>(any()), true);
                    break;
                case 8:
                    focus->APSDeltaGetPosition(&z, any(), any(), word(), true, false);
                    focus->APSGetPosition(&z, any(), any(), 0, true);
                    break;
                case 9:
                    focus->APSMoveToPositionOL(any(), &z);
                    focus->APSMoveToPositionVelOL(any(), &z);
                    break;
                case 10:
                    focus->APSMoveToPosition(any(), &z);
                    focus->ApsSetRawActuatorValue(word());
                    break;
                case 11:
                    focus->SetRecalibratedApsRawOffsetValue(word(), word(), word(), word(), any(),
                                                            any(), true);
                    focus->SetRecalibratedOffsetValue(any(), dice() % 2 != 0);
                    focus->ApsSetZOffsetEst(word());
                    focus->ApsGetZOffsetEst(&a, &b, &c);
                    break;
                case 12:
                    focus->APSGetObjectDistance(focus->APSGetOpticalFocusPosition(any()));
                    focus->APSGetPositionFromObjectDistance(any());
                    focus->UseNominalEFL();
                    break;
                case 13:
                    focus->FocusMacroLimitingMode(dice() % 3);
                    focus->FocusDACLimitingEnable(dice() % 2 != 0);
                    focus->EnableAFRingingControlSet(dice() % 2);
                    focus->FocusISRCEnableSet(dice() % 2 != 0);
                    focus->apsControl.apsGravityLimitEnable = dice() % 2 != 0;
                    break;
                }
            }
            // For the last entry the driver has to go before the coil leaves the wire, and the
            // coil ends with this body.
            focus = nullptr;
        }
        wire().connect(WordActuator::bus_address, nullptr);
    });
}

} // namespace
} // namespace camera::test
