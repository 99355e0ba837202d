// The drivers of chips with position sensors, on a bus that answers as the test says.

#include "camera/devices/CImageSensor.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5843.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5844.h"
#include "camera/drivers/I2C/CSMBusControllerDummy.h"
#include "camera/system/probe_lists.h"
#include "camera/test/rig.h"

#include <cstring>
#include <gmock/gmock.h>
#include <random>

namespace camera::test {
namespace {

namespace regs = focus::ad584x;

/// Chips with sixteen bits behind every number, and frames of the stream.
struct ChipBus : CSMBusControllerDummy {
    ChipBus() : CSMBusControllerDummy("ChipBus", nullptr, nullptr, 0, 0) {}

    // Replaces all registers, so nothing of an earlier chip stays. The identity goes into the low
    // byte, where focus_code() looks for the AD5840's 1.
    void fit(std::uint8_t address, unsigned identity) {
        present = address;
        registers = {{regs::identification, 0x1200 | identity},
                     {regs::revision, identity == 1 ? 2 : 1}};
    }
    int Read(unsigned short dev, const unsigned char* reg, unsigned long regLen,
             unsigned char* data, unsigned long dataLen, unsigned int) override {
        // A failed read is counted, which lets the test of the probes see whether a search leaves
        // errors behind.
        if (!answers(dev)) return CounterAdd(1), SMB_FAILED;
        // A length of 0 means the stream, which sends its frame without a register's number. No
        // more than the frame's 14 bytes may be asked for.
        if (regLen == 0) {
            std::memcpy(data, frame.data(), dataLen);
        } else {
            // Gives one register, high byte first, whatever dataLen says. One that nobody has
            // written reads as 0.
            data[0] = static_cast<unsigned char>(registers[*reg] >> 8);
            data[1] = static_cast<unsigned char>(registers[*reg]);
        }
        return SMB_OK;
    }
    using CSMBusControllerDummy::Write;
    int Write(unsigned short dev, const unsigned char* reg, unsigned long,
              const unsigned char* data, unsigned long dataLen, unsigned int) override {
        if (!answers(dev)) return SMB_FAILED;
        // Registers follow each other, two bytes each: 01 02 03 04 written to 0x10 puts 0x0102
        // there and 0x0304 into 0x11. An odd last byte is ignored.
        for (unsigned i = 0; i + 1 < dataLen; i += 2)
            registers[*reg + i / 2] = data[i] << 8 | data[i + 1];
        return SMB_OK;
    }
    /// The bus's driver takes what nobody will acknowledge, but drops what doesn't fit.
    int EnqueueQuickWrite(unsigned short dev, unsigned short reg, unsigned long regLen,
                          unsigned int value, unsigned long dataLen, unsigned int) override {
        // Counted before the jam is looked at, so this is the number of attempts.
        ++writes;
        // The caller hears SMB_OK although the value is lost. The loss shows in Trigger, which
        // returns SMB_FIFO_FULL on a jammed bus, so a driver has to heed that result before it
        // notes anything as done.
        if (jammed) return SMB_OK;
        // The stream has the next address and carries both stabiliser codes in 24 bits, which
        // ois_codes() takes apart.
        if (regLen == 0) {
            EXPECT_EQ(dev, present + 1);
            EXPECT_EQ(value >> 24, 0u);
            stream = value;
        } else if (dataLen == 4) {
            // Four bytes fill two registers in a row, the upper half first.
            registers[reg] = value >> 16;
            registers[reg + 1] = value & 0xFFFF;
        } else {
            // A negative code that isn't cut to the register's width has bits in the upper half
            // and fails here, in whichever test it happens.
            EXPECT_EQ(value >> 16, 0u) << reg;
            registers[reg] = value;
        }
        return SMB_OK;
    }
    int ReadAsync(unsigned short, const unsigned char*, unsigned long, unsigned char* data,
                  unsigned long dataLen, SEMA, unsigned int) override {
        // Counted by length even if the bus is jammed. The frame is delivered at once, so a driver
        // finds it in place when it looks.
        ++readings[dataLen];
        if (jammed) return SMB_FIFO_FULL;
        std::memcpy(data, frame.data(), dataLen);
        return SMB_OK;
    }
    int Trigger(bool, eDeviceI2CUpdateType, SEMA) override { return jammed ? SMB_FIFO_FULL : 0; }
    bool IsDummy() override { return false; }

    // A chip has three addresses in a row: one at 0x3C also answers at 0x3D and 0x3E.
    bool answers(unsigned dev) const { return !silent && dev >= present && dev <= present + 2u; }
    // Eleven bits in two's complement: 0x3FF is 1023, 0x400 is -1024 and 0x7FF is -1.
    static int signed_code(unsigned bits) {
        return static_cast<int>(bits & 0x7FF) - ((bits & 0x400) != 0 ? 0x800 : 0);
    }
    /// The AD5840 has it elsewhere.
    int focus_code() {
        const bool first = (registers[regs::identification] & 0xFF) == 1;
        return signed_code(registers[first ? 0x0D : regs::focus_drive]);
    }
    // The stream has both low bytes at the bottom and the upper three bits of each code above
    // them. 0x0F02FF has 1 and 7 there, so the codes are 0x102 = 258 and 0x7FF = -1.
    std::pair<int, int> ois_codes() const {
        return {signed_code((stream >> 19 & 7) << 8 | (stream >> 8 & 0xFF)),
                signed_code((stream >> 16 & 7) << 8 | (stream & 0xFF))};
    }

    std::uint8_t present = 0;
    bool silent = false, jammed = false;
    std::map<unsigned, unsigned> registers;
    std::array<unsigned char, 14> frame = {};
    unsigned stream = 0;
    int writes = 0;
    std::map<unsigned long, int> readings; ///< by their length
};

struct PositionSensing : Rig {
    struct Chip {
        std::uint8_t address;
        unsigned identity;
    };
    static constexpr Chip ad5840 = {0x0E, 1}, ad5841 = {0x0E, 2}, ad5842 = {0x1C, 3},
                          ad5843 = {0x3C, 4}, ad5844 = {0x3C, 5};

    void with_lens(Chip kind, const std::function<void()>& body) {
        run([&] {
            ChipBus chip;
            bus = &chip;
            chip.fit(kind.address, kind.identity);
            lens = search();
            ASSERT_TRUE(lens);
            body();
            // The lens must go before the bus it uses, which is a local of this body: a driver may
            // still write while it is destroyed, as TheLensMovesWithinItsCodesAndRests shows.
            lens.reset();
        });
    }
    // Asks the probes in the list's order, and the first that makes a driver wins; a null ends the
    // list. The caller owns the result, and null means that no probe knows the chip.
    std::unique_ptr<COisDevice> search() {
        const sCImageSensorInfo info = {};
        for (const FocusProbe* probe = oisArray; *probe != nullptr; ++probe)
            if (auto* const found = (*probe)(bus, "Lens", nullptr, &info, 0))
                return std::unique_ptr<COisDevice>(static_cast<COisDevice*>(found));
        return nullptr;
    }

    ChipBus* bus = nullptr;
    std::unique_ptr<COisDevice> lens;
};

TEST_F(PositionSensing, TheRightDriverComesAndNoErrorIsCounted) {
    // Address and identity decide together: identity 2 belongs to driver 0x5841 at 0x0E but to
    // 0x5842 at 0x1C, and 3 is known at 0x1C alone. A driver of 0 stands for none.
    const struct {
        std::uint8_t address;
        unsigned identity;
        std::uint64_t driver;
    } cases[] = {{0x3C, 4, 0x5843}, {0x3C, 5, 0x5844}, {0x1C, 4, 0x5843}, {0x1C, 5, 0x5844},
                 {0x1C, 3, 0x5842}, {0x1C, 2, 0x5842}, {0x0E, 2, 0x5841}, {0x0E, 1, 0x5840},
                 {0x3C, 3, 0},      {0x1C, 9, 0},      {0x0E, 3, 0},      {0x50, 4, 0}};
    run([&] {
        for (const auto& [address, identity, driver] : cases) {
            ChipBus chip;
            bus = &chip;
            chip.fit(address, identity);
            const auto found = search();
            EXPECT_EQ(found ? found->IDGet() : 0, driver) << int{address} << ' ' << identity;
            EXPECT_EQ(chip.CounterGet(), 0u);
        }
    });
}

struct EachChip : PositionSensing, testing::WithParamInterface<PositionSensing::Chip> {
    void with_lens(const std::function<void()>& body) {
        PositionSensing::with_lens(GetParam(), body);
    }
};
INSTANTIATE_TEST_SUITE_P(All, EachChip,
                         testing::Values(PositionSensing::ad5840, PositionSensing::ad5841,
                                         PositionSensing::ad5842, PositionSensing::ad5843,
                                         PositionSensing::ad5844));

TEST_P(EachChip, TheLensMovesWithinItsCodesAndRests) {
    with_lens([&] {
        unsigned delay = 0;
        const int highest = GetParam().identity < 4 ? 1022 : 1023; // two codes a step
        lens->NativeFocusLimitsSet(0, 0xFFFF);
        lens->Standby(false);
        lens->MoveToPosition(255);
        // Eight codes a position, with the middle at 1024: 255 gives 2040 - 1024 = 1016. The
        // larger position below ends at the same code.
        EXPECT_EQ(bus->focus_code(), 2040 - 1024);
        lens->MoveToPosition(60'000);
        EXPECT_EQ(bus->focus_code(), 2040 - 1024);
        lens->FocusLimitsSet(0x7FFF, 0x8000); // more than the chip has
        lens->MoveToPosition(128);
        EXPECT_EQ(bus->focus_code(), highest);
        lens->NativeFocusLimitsSet(0, 2047);

        // It says that it is done while the lens is still under way.
        EXPECT_TRUE(lens->InfinityToStandby(&delay));
        // After the first call the coil has no current but the status is still 2; the second call
        // brings it to 1.
        EXPECT_EQ(std::pair(bus->focus_code(), lens->ResetStatusGet()),
                  std::pair(0, std::uint16_t{2}));
        EXPECT_EQ(delay, 33'333'000u);
        EXPECT_TRUE(lens->InfinityToStandby(&delay));
        EXPECT_EQ(lens->ResetStatusGet(), 1);
        // Resting once more may not touch the bus, and even refused writes would be counted.
        const int writes = bus->writes;
        lens->Standby(true);
        EXPECT_EQ(bus->writes, writes);

        lens->Standby(false);
        // The way up takes two calls. The first already sets the lowest code but returns false,
        // and the second says that it is done.
        EXPECT_FALSE(lens->StandbyToInfinity(&delay));
        EXPECT_TRUE(lens->StandbyToInfinity(&delay));
        const int lowest = GetParam().identity == 1 ? -1024 : -1023;
        EXPECT_EQ(bus->focus_code(), lowest);
        lens->Reset(); // drops the lens, so the way up begins anew
        EXPECT_EQ(bus->focus_code(), 0);
        EXPECT_FALSE(lens->StandbyToInfinity(&delay));
        EXPECT_EQ(bus->focus_code(), lowest);
        lens->ApsSetRawActuatorValue(300);
        lens->Standby(true);
        EXPECT_EQ(bus->focus_code(), 0) << "whoever has driven it";

        lens->Standby(false);
        lens->MoveToPosition(0);
        // Resting straight from a position also has to forget the way up, or the next
        // StandbyToInfinity would claim at once to be done.
        lens->Standby(true); // without a ramp
        lens->Standby(false);
        EXPECT_FALSE(lens->StandbyToInfinity(&delay));
        EXPECT_EQ(bus->focus_code(), lowest);
        lens->Standby(true);

        if (GetParam().identity != 5) { // the AD5844 is switched off instead
            lens->Standby(false);
            lens->MoveToPosition(200);
            // Destroying the driver must let the coil go. A new one is searched for, since the
            // lines below still use the lens.
            lens = nullptr;
            EXPECT_EQ(bus->focus_code(), 0);
            lens = search();
        }
        // Drivers that refuse a fixed focus end here. For the others 600 stands whatever position
        // is asked for. It counts double, so the code is 1200 - 1024 = 176.
        if (lens->FocusEnable(false, 600) != 0) return;
        lens->Standby(false);
        for (const unsigned short position : {0, 200}) {
            lens->MoveToPosition(position);
            EXPECT_EQ(bus->focus_code(), 1200 - 1024);
        }
    });
}

TEST_P(EachChip, WhatAFullBusRefusesIsntDone) {
    with_lens([&] {
        unsigned delay = 0;
        int applied = 0;
        lens->NativeFocusLimitsSet(0, 2047);
        lens->Standby(false);
        lens->MoveToPosition(200);
        const int code = bus->focus_code();
        // From here on the driver must keep telling the old state: position 200, the same code, a
        // coil with a current. It may take over a new one only once the bus accepts it.
        bus->jammed = true;
        EXPECT_NE(lens->MoveToPosition(50), 0);
        EXPECT_EQ(lens->CurrentPositionGet(), 200);
        lens->APSMoveToPosition(99 << 8, &applied);
        EXPECT_NE(applied, 99 << 8);
        // Called three times, since a driver that moved its state along without a successful write
        // would by then claim to rest.
        for (int i = 0; i < 3; ++i)
            lens->InfinityToStandby(&delay);
        EXPECT_NE(lens->Standby(true), 0);
        EXPECT_EQ(lens->ResetStatusGet(), 2) << "its coil has a current";
        EXPECT_EQ(bus->focus_code(), code);
        bus->jammed = false;
        EXPECT_EQ(lens->MoveToPosition(50), 0);
        EXPECT_EQ(lens->CurrentPositionGet(), 50);
        EXPECT_LT(bus->focus_code(), code);
        EXPECT_EQ(lens->Standby(true), 0);
        EXPECT_EQ(std::pair(bus->focus_code(), lens->ResetStatusGet()),
                  std::pair(0, std::uint16_t{1}));
    });
}

TEST_P(EachChip, SaysOfItsDampingWhatTheHostHasChosenOrThatNobodyChooses) {
    with_lens([&] {
        for (const unsigned char chosen : {1, 0}) {
            const int refused = lens->EnableAFRingingControlSet(chosen);
            // Begins as neither answer, so the driver must fill it in even where it refuses the
            // choice; the answer is then 0.
            unsigned char told = 2;
            EXPECT_EQ(lens->EnableAFRingingControlGet(&told), refused);
            EXPECT_EQ(told, refused != 0 ? 0 : chosen);
        }
    });
}

/// The others soften all steps alike.
struct ChipsThatSoftenLongSteps : EachChip {};
INSTANTIATE_TEST_SUITE_P(All, ChipsThatSoftenLongSteps,
                         testing::Values(PositionSensing::ad5843, PositionSensing::ad5844));

TEST_P(ChipsThatSoftenLongSteps, LongerStepsAreSoftenedMore) {
    with_lens([&] {
        const int reg = GetParam().identity == 4 ? 0x0F : 0x12;
        int code = 0;
        // The codes go 3, 7, 14, 22, 20, and the size of a step chooses the mode, not its sign.
        // The mode sits above the low byte: 0x9F | 2 << 8 is 0x29F.
        for (const auto& [step, mode] : {std::pair(3, 1), {4, 2}, {7, 2}, {8, 3}, {-2, 1}}) {
            lens->ApsSetRawActuatorValue(static_cast<short>(code += step));
            EXPECT_EQ(bus->registers[reg], 0x9Fu | mode << 8) << step;
        }
        lens->MoveToPosition(128, 0x8000);
        EXPECT_EQ(bus->registers[reg], 0x9Fu) << "a fraction is soft enough";
    });
}

TEST_F(PositionSensing, TheAD5840SharesItsCurrentAndSeldomMeasuresWarmth) {
    with_lens(ad5840, [&] {
        lens->ControllerHandleSet(1);
        lens->Standby(false);
        for (const auto& [position, code] : {std::pair(0, -490), {255, 556}}) {
            lens->MoveToPosition(static_cast<unsigned short>(position));
            EXPECT_EQ(bus->focus_code(), code);
            EXPECT_EQ(bus->registers[0x0A], 0x268u);
        }
        lens->Standby(true);
        EXPECT_EQ(bus->registers[0x0A], 0x368u) << "a long way home";

        // Asks for more than the coils can do and returns what both got together. With the focus
        // at rest that is 2046, twice 1023; once the focus coil is driven it is about 1863.
        const auto both = [&] {
            int x = 0, y = -400 << 8;
            lens->OisMoveToPosition(x, y, &x, &y);
            const auto [a, b] = bus->ois_codes();
            EXPECT_TRUE(lens->OisGetActuatorIsSaturated());
            return std::abs(a) + std::abs(b);
        };
        EXPECT_EQ(both(), 2046);
        lens->Standby(false);
        lens->FocusLimitsSet(0, 0);
        lens->MoveToPosition(0);
        EXPECT_NEAR(both(), 1863, 1);

        // The temperature is taken from the frame that has it.
        lens->Reset();
        // 1001 turns make 1000 short readings and a long one. i / 8 reaches 125 in the last turn
        // alone, as 999 / 8 is 124, so the expected temperature belongs to that turn's frame.
        for (int i = 0; i < 1001; ++i) {
            short x, y;
            bus->frame[4] = static_cast<unsigned char>(i / 8);
            bus->frame[3] = 0x08;
            lens->OisTriggerPositionRead();
            lens->OisGetRawSensorMeasurement(&x, &y, false, nullptr, nullptr);
        }
        EXPECT_EQ(bus->readings, (std::map<unsigned long, int>{{3, 1000}, {5, 1}}));
        EXPECT_EQ(lens->OisLastTemperatureGet(), 30); // 2048 + 125 counts
    });
}

TEST_F(PositionSensing, TheAD5842SeldomMeasuresItsCoil) {
    with_lens(ad5842, [&] {
        sApsCalData data = {};
        data.coil_res = 20 << 8; // ohms
        data.coil_init_temp = 25 << 8;
        lens->APSCalibrationDataSet(&data);
        bus->registers[0x1D] = 648; // 22 ohms
        short x, y;
        int resistance = 0, temperature = 0;
        // A thousand readings leave the temperature at 0, and the next one measures it. 22 ohms
        // are a tenth more than the record's 20 at 25 degrees, which at 0.4 percent a degree makes
        // 25 degrees more.
        for (const auto& [readings, celsius] : {std::pair(1000, 0), {1, 50}}) {
            for (int i = 0; i < readings; ++i)
                lens->OisGetRawSensorMeasurement(&x, &y, false, nullptr, nullptr);
            lens->ApsGetCoilTemp(&resistance, &temperature);
            EXPECT_NEAR(temperature / 65536.0, celsius, 0.2);
        }
        EXPECT_NEAR(resistance / 65536.0, 22, 0.01);
    });
}

TEST_F(PositionSensing, TheAD5841GoesFartherWithABoost) {
    with_lens(ad5841, [&] {
        // Without the boost the code ends at two thirds of 1023, which is 682.
        for (const auto& [boost, code] : {std::pair(false, 682), {true, 1023}}) {
            int x = 0, y = -400 << 8;
            lens->GaldrinBoostEnable(boost);
            lens->OisMoveToPosition(x, y, &x, &y);
            EXPECT_EQ(std::abs(bus->ois_codes().first), code);
            EXPECT_TRUE(lens->OisGetActuatorIsSaturated());
        }
    });
}

/// What a host can ask for, a module's memory can say and a bus can do, all at random.
TEST_P(EachChip, NobodyStopsTheFirmwareOrWidensACode) {
    with_lens([&] {
        // Seeded by the chip's identity, so a run can be repeated. No result is checked in the
        // loop: a call may fail but has to come back, and the expectations in EnqueueQuickWrite
        // catch a number that is too wide.
        std::mt19937 random(GetParam().identity);
        const auto word = [&] { return static_cast<short>(random()); };
        const auto anything = [&](auto& record) {
            auto* const bytes = reinterpret_cast<std::uint8_t*>(&record);
            // A third of the bytes are zero, so that whole fields of zero turn up, too: one of 16
            // bits is 0 in about one record of nine.
            for (std::size_t i = 0; i < sizeof(record); ++i)
                bytes[i] = random() % 3 == 0 ? 0 : static_cast<std::uint8_t>(random());
        };
        lens->ControllerHandleSet(1);
        for (int i = 0; i < 4000; ++i) {
            int x = 0, y = 0;
            float a, b, c;
            // Silence and jam are drawn apart, each in one turn of sixteen, so both come together
            // about once in 256.
            bus->silent = random() % 16 == 0;
            bus->jammed = random() % 16 == 0;
            for (unsigned char& byte : bus->frame)
                byte = static_cast<unsigned char>(random());
            switch (random() % 24) {
            case 0: {
                sApsCalData data;
                anything(data);
                lens->APSCalibrationDataSet(&data);
                break;
            }
            case 1: {
                sOisCalData data;
                anything(data);
                lens->OisCalibrationDataSet(&data);
                break;
            }
            case 2:
                lens->OisSetRawActuatorValue(word(), word());
                break;
            case 3:
                lens->OisMoveToPosition(random(), random(), &x, &y);
                break;
            case 4:
                lens->OisGetPosition(&x, &y, true);
                break;
            case 5:
                lens->APSDeltaGetPosition(&x, random(), random(), 0, true, false);
                lens->APSGetPosition(&x, random(), random(), 0, true);
                lens->OisPositionConstrained(x, y);
                break;
            case 6:
                lens->APSMoveToPositionOL(random(), &x);
                break;
            case 7:
                lens->APSMoveToPosition(random(), &x);
                break;
            case 8:
                lens->APSMoveToPosition(random(), &x, random());
                break;
            case 9:
                lens->APSMoveToPositionVelOL(random(), &x);
                break;
            case 10:
                lens->APSMaintainDACVelOL();
                break;
            case 11:
                lens->APSEndStopClampCompute(random(), random(), &x);
                break;
            case 12:
                lens->setEndStopClampFlag(random() % 3);
                break;
            case 13:
                lens->UpdateZGravity(word() / 256.0f, true);
                break;
            case 14: {
                const auto low = static_cast<unsigned short>(random());
                // The upper limit is raised to the lower one if its draw is below it, so the
                // driver gets low <= high.
                lens->NativeFocusLimitsSet(low, std::max<unsigned short>(low, random()));
                break;
            }
            case 15:
                lens->MoveToPosition(random());
                break;
            case 16:
                lens->FocusEnable(random() % 2, random());
                break;
            case 17:
                lens->SetPWM(word(), word());
                break;
            case 18:
                lens->FocusARCControlSet(random());
                break;
            case 19:
                lens->SetRecalibratedApsRawOffsetValue(word(), word(), word(), word(), random(),
                                                       random(), true);
                lens->SetRecalibratedOffsetValue(random(), random() % 2);
                lens->SetRecalibratedBetaValues(word(), word());
                break;
            case 20:
                lens->ApsSetZOffsetEst(word());
                lens->ApsSetZOffsetBottomStop(word());
                lens->ApsGetZOffsetEst(&a, &b, &c);
                break;
            case 21:
                lens->APSGetObjectDistance(lens->APSGetOpticalFocusPosition(random()));
                lens->APSGetPositionFromObjectDistance(random());
                break;
            case 22:
                lens->ApsInnerLoopEnable(random() % 2);
                lens->ApsInnerLoopClose(random() % 2);
                lens->OisInnerLoopEnable(random() % 2);
                lens->OisInnerLoopClose(random() % 2);
                break;
            case 23:
                lens->apsControl.apsGravityLimitEnable = random() % 2;
                lens->apsControl.useOffsetEstimate = random() % 2;
                lens->Start();
                break;
            }
        }
        // After all of that the chip must still obey. With the bus working again, wishes far
        // beyond the range have to end at 1023 and -1023.
        bus->silent = bus->jammed = false;
        lens->Reset();
        lens->ApsSetRawActuatorValue(-5000);
        if (lens->HasAps()) {
            EXPECT_EQ(bus->focus_code(), -1023);
        }
        lens->OisSetRawActuatorValue(5000, -5000);
        EXPECT_EQ(bus->ois_codes(), std::pair(1023, -1023));
    });
}

TEST_P(EachChip, AModuleWithoutAStabiliserRecordRests) {
    with_lens([&] {
        const sOisCalData nothing = {};
        lens->OisCalibrationDataSet(&nothing);
        // Ones, so the zeros expected below must have been written by the driver.
        int x = 1, y = 1;
        lens->OisMoveToPosition(50 << 8, 50 << 8, &x, &y);
        EXPECT_EQ(std::tuple(bus->ois_codes(), x, y), std::tuple(std::pair(0, 0), 0, 0));
        bus->frame.fill(0x37);
        lens->OisGetPosition(&x, &y, true);
        EXPECT_EQ(std::pair(x, y), std::pair(0, 0));
    });
}

TEST_F(PositionSensing, AClosedLoopTakesTargetsAndLeavesTheCoilToTheChip) {
    with_lens(ad5844, [&] {
        using namespace regs::loops;
        EXPECT_EQ(lens->ApsInnerLoopClose(true), 1) << "it isn't enabled";
        lens->ApsSetRawActuatorValue(200);
        EXPECT_EQ(lens->ApsInnerLoopEnable(true), 0);
        EXPECT_EQ(bus->registers[focus_mode], 0x27u);
        EXPECT_EQ(lens->ApsInnerLoopClose(true), 0);
        // Closing the loop clears bit 1 of the switches: 0xD7FF becomes 0xD7FD.
        EXPECT_EQ(bus->registers[switches], 0xD7FFu & ~2u);
        EXPECT_EQ(lens->ApsInnerLoopEnable(false), 1) << "it is closed";
        lens->ApsSetRawActuatorValue(200); // the same number, but a target now
        EXPECT_EQ(bus->focus_code(), 0);
        EXPECT_EQ(bus->registers[focus_target], 200u);
        lens->SetPWM(2, 1);
        // Bit 11 lies just above the eleven bits of a code, so focus_code() doesn't see it.
        EXPECT_EQ(bus->registers[regs::focus_drive], 1u << 11)
            << "its coil's mode counts there, too";
        // With the loop open, 200 is a code again and has to be written, although it was also the
        // last number sent as a target.
        EXPECT_EQ(lens->ApsInnerLoopClose(false), 0);
        lens->ApsSetRawActuatorValue(200);
        EXPECT_EQ(bus->focus_code(), 200);
    });
}

} // namespace
} // namespace camera::test
