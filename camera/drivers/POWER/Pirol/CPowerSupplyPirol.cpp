// Finding the chip, its set-up, its voltages and its measurements.

#include "camera/drivers/POWER/Pirol/CPowerSupplyPirol.h"

#include "camera/common/trace.h"
#include "camera/drivers/POWER/Pirol/CPowerSupplyPirolQ57.h"
#include "camera/drivers/POWER/Pirol/CPowerSupplyPirolW59.h"
#include "camera/drivers/POWER/Pirol/pirol_registers.h"
#include "camera/drivers/time_stamp.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

using namespace pirol_registers;

namespace {
namespace pirol {

constexpr unsigned long id = 0x2462;
constexpr std::uint8_t identity = 0x42;

/// Reading them clears what the chip has latched since it got power.
constexpr std::uint16_t events[] = {0x0200, 0x0201, 0x0202, 0x0204, 0x0205, 0x0206,     0x0207,
                                    0x0208, 0x0209, 0x020A, 0x0928, 0x0929, lens_supply};
constexpr std::uint16_t states[] = {
    0x0800, 0x4001, 0x7002, 0x7003, 0x7004, 0x5005, 0x4006, 0x5007, 0x5008, 0x4009, 0x500A,
    0x500B, 0x500C, 0x500D, 0x500E, 0x500F, 0x5010, 0x5011, 0x5012, 0x5013, 0x5014, 0x4015,
    0x4016, 0x4017, 0x5018, 0x4019, 0x401A, 0x401B, 0x401C, 0x401D, 0x401E, 0x501F, 0x4020,
    0x782A, 0x782B, 0x0140, 0x0141, 0x0143, 0x0144, 0x0146, 0x0147, 0x0148};

struct Regulator {
    int number;
    std::uint16_t voltageChannel; ///< the current's is the next
    float microampsPerCount;
    bool highRange;
};
constexpr Regulator regulators[] = {
    {4, 0x12, 178, true},  {9, 0x14, 248, true},   {10, 0x16, 749, false}, {15, 0x18, 209, false},
    {17, 0x1A, 178, true}, {18, 0x1C, 209, false}, {19, 0x1E, 178, true},  {20, 0x20, 178, true},
    {21, 0x22, 178, true}, {22, 0x24, 248, true},
};

} // namespace pirol
} // namespace

CPowerSupply* CPowerSupplyPirol::IsAttached(CSMBusController* bus, const char* name,
                                            CObject* parent) {
    unsigned char identity[2];
    if (!PirolBus(bus).Read(identification, identity) || identity[0] != pirol::identity) {
        bus->CounterAdd(-1u); // that was no error of the bus's
        return nullptr;
    }
    const pellum::Need need("hDriver != 0");
    CPowerSupply* const hDriver = [&]() -> CPowerSupply* {
        switch (camera::board_traits().supply) {
        case camera::BoardSupply::pirol_q57:
            return pellum::create<CPowerSupplyPirolQ57>(need, name, parent, bus);
        case camera::BoardSupply::pirol_w59:
            return pellum::create<CPowerSupplyPirolW59>(need, name, parent, bus);
        default:
            return pellum::create<CPowerSupplyPirol>(need, name, parent, bus);
        }
    }();
    hDriver->Init();
    return hDriver;
}

CPowerSupplyPirol::CPowerSupplyPirol(const char* name, CObject* parent, CSMBusController* bus)
    : CPowerSupply(name, parent, pirol::id), chip_(bus), gpioDrv_("GPIODrvPirol", this, bus),
      board_(camera::board_traits()) {
    Run();
}

int CPowerSupplyPirol::Info() const {
    CPowerSupply::Info();
    return ClassInfo("  Class: CPowerSupplyPirol\n");
}

// --- registers -----------------------------------------------------------------------------------

std::uint8_t CPowerSupplyPirol::ReadOneByte(unsigned short reg) {
    const std::uint8_t value = chip_.Read(reg);
    chip_.Flush();
    return value;
}

void CPowerSupplyPirol::readInit(std::span<const std::uint16_t> registers) {
    for (const std::uint16_t reg : registers)
        chip_.Read(reg);
}

void CPowerSupplyPirol::ScriptWrite(std::uint16_t reg, std::uint8_t value) {
    const int err = chip_.Write(reg, value);
    PELLUM_CHECK_TEXT(ASSERT, "err == PELLUM_SUCCESS", err == SMB_OK);
}

void CPowerSupplyPirol::ScriptUnknown(std::uint8_t command) {
    PELLUM_ERROR(debugLevel_, "Pirol: unknown script cmd %x\n", command);
}

// --- start and end -------------------------------------------------------------------------------

void CPowerSupplyPirol::CmdInit(bool full) {
    using namespace power_script;
    TracePoint(KTRACE_EVENT_PIROL_INIT_START);
    readInit(pirol::events);
    readInit(pirol::states);
    Play({put(setting_928, 0x1B), put(setting_929, 0xF2), put(regulator_30e, 0),
          put(lens_supply, 0)});
    Play({put(unlock, unlockCode[0]), put(unlock + 1, unlockCode[1]),
          put(unlock + 2, unlockCode[2]), put(unlock + 3, unlockCode[3]), put(setting_1932, 0x40),
          put(setting_190f, 0x52)});
    if (const std::uint8_t mode = ReadOneByte(test_mode); mode != 1)
        CLogger::Print("Pirol TESTMODE not enabled!: 0x%x\n", mode);
    Play({put(lens_supply, 0x0F), put(switch_916, 0x40)});
    for (const std::uint16_t loadSwitch :
         {flash_enable, wide_switch, tele_switch, front_switch, infrared_switch})
        Play({put(second_of(loadSwitch), 0x1A)});
    for (const std::uint16_t loadSwitch : {projector_enable, brell_status, tuskin_status})
        Play({put(loadSwitch, 0x81), put(second_of(loadSwitch), 0x1A)});
    Play({delay(2)});
    if (full && board_.starts_with_front_on) CmdTurnOnDevicePower(POWER_GROUPS_FRONT);
    DeviceStateSet(DeviceState::active);
    TracePoint(KTRACE_EVENT_PIROL_INIT_DONE);
}

void CPowerSupplyPirol::deinit() {
    using namespace power_script;
    Play({hold_reset(0), hold_reset(1), hold_reset(2), hold_reset(3)});
    ResetLinesPrint(__func__);
    for (std::uint16_t loadSwitch = flash_enable; loadSwitch <= projector_enable; loadSwitch += 2)
        ScriptWrite(loadSwitch, chip_.switch_off);
    for (std::uint16_t regulator = ldo_4; regulator <= ldo_22; ++regulator)
        ScriptWrite(regulator, 0);
    Play({put(regulator_30e, 0), put(lens_supply, 0)});
    DeviceStateSet(DeviceState::standby);
    pellum::port::sleep(10);
}

int CPowerSupplyPirol::setCameraEnable(std::uint32_t bits, bool) {
    return (bits & POWER_GROUPS_REAR) != 0;
}

// --- voltages and measurements -------------------------------------------------------------------

int CPowerSupplyPirol::MiscOutputSet(ePowerOutputSrc src, float, int level, unsigned long select) {
    switch (src) {
    case POWER_OUTPUT_ACTUATOR:
        ScriptWrite(lens_voltage, static_cast<std::uint8_t>(level));
        return 1;
    case POWER_OUTPUT_BOOST:
        ScriptWrite(lens_voltage, level != 0 ? 176 : 96);
        return 1;
    case POWER_OUTPUT_SENSOR:
        ScriptWrite(select != 0 ? ldo_22_voltage : ldo_9_voltage,
                    level != 0 ? 155 : lowSensorVoltage);
        return 0;
    }
    return 0;
}

bool CPowerSupplyPirol::ProjectorCut() {
    return chip_.Send(projector_enable, chip_.switch_off) || CPowerSupply::ProjectorCut();
}

std::uint16_t CPowerSupplyPirol::ManualConversionRead(unsigned short channel, unsigned short) {
    const CScopedLock turn(gpioDrv_.converter);
    unsigned char result[2];
    chip_.Write(adc_select, static_cast<std::uint8_t>(channel));
    chip_.Read(adc_result, result);
    chip_.Flush();
    return chip_.Reading(result);
}

int CPowerSupplyPirol::MeasurementsReadGet(sPowerSupplyMeasurements* measurements) {
    if (measurements->words[0] != ~0u) return 0;
    CLogger::Print("PIROL MEASUREMENTS: \n");
    for (const auto& [number, channel, microampsPerCount, highRange] : pirol::regulators) {
        const float microamps = microampsPerCount * ManualConversionRead(channel + 1, 0);
        const double share = ManualConversionRead(channel, 0) / 4095.0;
        const double volts = highRange ? share / 0.705 * 5.0 : share * 1.5;
        if (microamps >= 1000)
            CLogger::Print("LDO_%02d:  \t%.03f V,  \t%.3f mA\n", number, volts, microamps / 1000);
        else
            CLogger::Print("LDO_%02d:  \t%.03f V,  \t%.0f uA\n", number, volts, microamps);
    }
    ResetLinesPrint(__func__);
    return 1;
}

void CPowerSupplyPirol::ResetLinesPrint(const char* operation) const {
    CLogger::Print("%s: TS: %f CAM0_SD=%x,CAM1_SD=%x,CAM2_SD=%x,CAM3_SD=%x\n", operation,
                   TimeCodeSeconds(), ResetLine(0), ResetLine(1), ResetLine(2), ResetLine(3));
}

void CPowerSupplyPirol::ChannelsPrint(std::initializer_list<std::uint32_t> channels) {
    for (const std::uint32_t channel : channels)
        gpioDrv_.GetOutputs(channel, true);
}

std::uint64_t CPowerSupplyPirol::SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t,
                                           std::uint64_t) {
    if (code != gpioDrv_.adcDump) return 0;
    CLogger::Print("%s CORVI DVDD AVDD:\n", NameGet());
    ChannelsPrint({10, 22, 23, 26, 27});
    CLogger::Print("   CORVI_SHUTDOWN=%x CORVI_CLK=%x\n", ResetLine(3), ClockLine(2));
    return 0;
}
