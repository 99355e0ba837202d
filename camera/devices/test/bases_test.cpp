// Registers and buses of any driver, and what no driver survives.

#include "camera/devices/CSensorTuningParam.h"
#include "camera/devices/test/devices.h"
#include "camera/records/metadata.h"
#include "camera/test/rig.h"

namespace {

using namespace camera::test;

// The least that can be built of the base class; it also opens the bank flag to the tests.
struct Block : CDeviceDriver {
    using CDeviceDriver::CDeviceDriver;
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
    using CDeviceDriver::upperBankInUse_;
};

using Drivers = Rig;

// Offsets and the table's size are in bytes, so offset 8 is the third word of a bank. Offset 8
// comes twice in the table: bank 1 ends with 3 there only if the entries are written in order.
TEST_F(Drivers, TablesGoToTheBankInUseInTheirOrder) {
    run([] {
        using Bank = std::array<std::uint32_t, 3>;
        static Bank banks[2];
        Block block("Block", nullptr, &banks[0], &banks[1]);
        const sRegisterSetting table[] = {{8, 1}, {0, 2}, {8, 3}};
        block.RegisterSettingsLoad(table, 0);
        EXPECT_EQ(banks[0], Bank{});
        // One entry's size loads {8, 1} alone, into bank 0, which is in use from the start. The
        // later load must leave that 1 as it is.
        block.RegisterSettingsLoad(table, sizeof(table[0]));
        block.RegisterBankSelect(REGISTER_BANK_SELECTION_1);
        block.RegisterSettingsLoad(table, sizeof(table));
        EXPECT_EQ(banks[0], (Bank{0, 0, 1}));
        EXPECT_EQ(banks[1], (Bank{2, 0, 3}));
    });
}

TEST_F(Drivers, TheUpperBankIsTheOneWithTheHigherAddress) {
    run([] {
        char place[2];
        // Indices into place, whose addresses rise with the index. The flag is expected first with
        // bank 0 in use, then with bank 1: swapped banks give 1, then 0. Two banks at one address
        // count as upper both times.
        const struct {
            int bank0, bank1;
            unsigned upper[2];
        } cases[] = {{0, 1, {0, 1}}, {1, 0, {1, 0}}, {0, 0, {1, 1}}};
        for (const auto& [bank0, bank1, upper] : cases) {
            Block block("Block", nullptr, &place[bank0], &place[bank1]);
            EXPECT_EQ(block.upperBankInUse_, upper[0]);
            block.RegisterBankSelect(REGISTER_BANK_SELECTION_1);
            EXPECT_EQ(block.upperBankInUse_, upper[1]);
        }
    });
}

TEST_F(Drivers, ReportEitherTheirRegistersOrTheirIdentifier) {
    run([] {
        // Made-up addresses: they are only printed, so nothing may load registers through this
        // block.
        Block mapped("Mapped", nullptr, reinterpret_cast<void*>(0x1000),
                     reinterpret_cast<void*>(0x2000));
        mapped.RegisterBankSelect(REGISTER_BANK_SELECTION_1);
        EXPECT_EQ(report_of(mapped), "  Base addr: 0x2000 (bank0 0x1000, bank1 0x2000)\n"
                                     "  Register bank in use: 1\n");
        // Built from a number instead of banks, a driver reports six hex digits and no bank.
        Block numbered("Numbered", nullptr, 0x63ul);
        EXPECT_EQ(report_of(numbered), "  ID: 0x000063\n");
    });
}

struct Fault {
    const char* name;
    // Part of the message expected at the stop, here the text of the failed condition. Rewording a
    // check in a driver means changing it here too.
    const char* text;
    // A plain function pointer, so the lambdas in the table can't capture; what they share has to
    // be global.
    void (*commit)();
};
// The test's name is made from this, so each fault's name must be unique and have only letters,
// digits or underscores.
void PrintTo(const Fault& fault, std::ostream* stream) { *stream << fault.name; }

// What is built stays: the firmware stops with it.
Sensor& sensor() { return *new Sensor(new NoBus); }
Actuator& actuator() { return *new Actuator(new NoBus); }
// Far smaller than the 65 settings that TooManyOverrides claims, so that check has to come before
// the arrays are read.
unsigned short words[2];
unsigned char bytes[1];
float number;

const Fault faults[] = {
    {"NoTable", "addr != 0", [] { sensor().RegisterSettingsLoad(nullptr, 8); }},
    {"ThirdBank", "bank < REGISTER_BANK_SELECTION_TOTAL",
     [] { sensor().RegisterBankSelect(REGISTER_BANK_SELECTION_TOTAL); }},
    {"EmptyBurst", "p && cfgsize", [] { sensor().sendSensorConfigQueued(0, words); }},
    {"TooManyOverrides", "count <= CIMAGESENSOR_MAX_CUSTOM_REG_SETTING",
     [] { sensor().CustomSettingsSet(65, words, bytes); }},
    {"UnknownEvent", "event < EVT_MAX", [] { sensor().EventLog(Sensor::EVT_MAX, 0, 0); }},
    {"UnknownConfiguration", "configNum < configTot", [] { sensor().MaxIntegrationTimeGet(2); }},
    {"ActuatorWithoutBus", "ioCtrl != 0", [] { new Actuator(nullptr); }},
    {"ReversedLimits", "min <= max", [] { actuator().NativeFocusLimitsSet(2, 1); }},
    {"ReversedSearch", "infinity <= macro",
     [] { actuator().ClosedLoopFocusSearchLimitsSet(100, 101); }},
    {"NoSensitivity",
     "vcmSensitivity_um_per_mA != 0.0f && afDriverSensitivity_mA_per_hwdac != 0.0f",
     [] { actuator().GetAFSensitivityUmPerFwDac(LC_APS_MODE_GCOL, &number); }},
    {"NoChart", "sfr_inf_ChartDistance_mm != 0.0f",
     [] { actuator().GetDefaultFocusPositionInfo(1, 0, 1, &number, nullptr, nullptr); }},
    {"StrobeWithoutBus", "hIO != 0", [] { new Strobe(nullptr); }},
    {"EmptyCurve", "(numElements > 0) && indices && weights",
     [] {
         static const sMetaData frame = {};
         // All zero, so it has no elements, and that alone fails the condition.
         static const sBLCTuningCurvePoint curve = {};
         CSensorTuningParam::Create("Tuning", nullptr)->BLCOffsetAdjustmentGet(&frame, &curve);
     }},
};

struct DeviceFaults : Rig, testing::WithParamInterface<Fault> {};

TEST_P(DeviceFaults, StopTheFirmware) {
    // Looks for the particular condition, so a stop at some other check doesn't pass.
    EXPECT_NE(stop_of(GetParam().commit).find(GetParam().text), std::string::npos);
}
// With the prefix empty, a case is called DeviceFaults.StopTheFirmware/NoTable, for example.
INSTANTIATE_TEST_SUITE_P(, DeviceFaults, testing::ValuesIn(faults),
                         testing::PrintToStringParamName());

} // namespace
