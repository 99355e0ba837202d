// The sequences of the boards that use the chip in the plain way. There the tele and the infrared
// camera share two regulators, and the front and the infrared camera a clock.

#include "camera/drivers/POWER/Pirol/CPowerSupplyPirol.h"

#include "arch/mmio.h"
#include "camera/common/trace.h"
#include "camera/drivers/POWER/Pirol/pirol_registers.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/objects/CLogger.h"

using namespace pirol_registers;
using namespace power_script;

namespace {

// release_reset takes this here, where the Q57 and W59 sequences give it sensor_pin_high.
constexpr std::uint8_t plain_release = 1;

} // namespace

// A camera is left on when its bit is clear yet its register isn't zero; the caller then has to
// cycle it before starting it. A group other than wide and tele is reported as FCAM.
bool CPowerSupplyPirol::IsLeftOn(ePowerGroup group, unsigned short reg, std::uint32_t bits) {
    if (AnyOn(group) || ReadOneByte(reg) == 0) return false;
    Report(group == POWER_GROUP_WIDE
               ? "%s: TS: %f WIDE power sb off: enabling clock cycling, bitfield: 0x%x\n"
           : group == POWER_GROUP_TELE
               ? "%s: TS: %f TELE power sb off: enabling clock cycling, bitfield: 0x%x\n"
               : "%s: TS: %f FCAM power sb off: enabling clock cycling, bitfield: 0x%x\n",
           bits);
    return true;
}

// --- on ------------------------------------------------------------------------------------------

int CPowerSupplyPirol::CmdTurnOnDevicePower(std::uint32_t bits) {
    // Supplies that several cameras need come up first, then the cameras one by one. The new
    // camera bits are merged only at the end, so the helpers' AnyOn and IsLeftOn judge the state
    // before this call.
    TracePoint(KTRACE_EVENT_PIROL_POWERON_START);
    const std::uint8_t faults = ReadOneByte(power_faults);
    CLogger::Print(" %s Start: TS: %f bitfield: 0x%x, FL1: 0x%x\n", __func__, TimeCodeSeconds(),
                   bits, faults);
    if (bits & POWER_GROUPS_REAR) {
        Play({put(lens_supply, 1), put(ldo_19, 1)});
        if (board_.shares_load_switches) Play({put(ldo_19_voltage, 0xA5)});
        Play({put(ldo_21, 1), delay(2), put(flash_enable, 0x81)});
        cameraPowerBitEnable |= POWER_GROUP_SHARED;
    }
    if (bits & (POWER_GROUP_FCAM | POWER_GROUP_CORVI)) {
        Play({put(ldo_19, 0x81)});
        if (board_.shares_load_switches) Play({put(ldo_19_voltage, 0xA5), put(tele_switch, 0x81)});
    }
    if (bits & POWER_GROUP_WIDE) WideOn(bits);
    if (bits & POWER_GROUP_TELE) {
        TeleCycle(bits);
        TeleOn();
    }
    if (bits & POWER_GROUP_FCAM) FrontOn(bits);
    // Elsewhere the infrared camera comes up with the tele camera, whose sequence releases reset 3
    // as well.
    if ((bits & POWER_GROUP_CORVI) && board_.feeds_infrared_alone) CorviOn();
    if (bits & POWER_GROUP_AUXILIARY)
        Play({put(ldo_21, 1), delay(2), put(projector_enable, 0x81), start_clock(2)});
    if (bits & POWER_GROUP_SHARED) Play({put(flash_enable, 0x81)});
    if (bits & POWER_GROUP_FLASH) Play({put(ldo_19, 0x81)}); // which its end has switched off

    cameraPowerBitEnable |= bits & POWER_GROUPS_ALL;
    if (bits != POWER_GROUP_FLASH) Play({delay(2)});
    TimeCodesSet(bits, true);
    TracePoint(KTRACE_EVENT_PIROL_POWERON_DONE);
    return 1;
}

// A camera left on is cycled first. With shared switches and the tele camera on, wide_switch stays
// closed while the wide camera's own regulators go off.
void CPowerSupplyPirol::WideOn(std::uint32_t bits) {
    if (IsLeftOn(POWER_GROUP_WIDE, ldo_20, bits)) {
        SwitchOff(wide_switch, POWER_GROUP_TELE);
        Play({hold_reset(0), delay(2), stop_clock(0), put(ldo_9, 0), put(ldo_18, 0), put(ldo_20, 0),
              delay(2)});
    }
    Play({put(ldo_9, 1), put(ldo_18, 1), put(ldo_20, 1), delay(2), start_clock(0),
          put(wide_switch, 0x81), release_reset(0, plain_release)});
    Report(pirol_line::wide_on, ResetLine(0));
}

void CPowerSupplyPirol::TeleCycle(std::uint32_t bits) {
    // The infrared camera shares ldo_10 and ldo_17, so while it is on they can't be cut to cycle
    // the tele camera. Both resets are held below because both cameras lose those regulators.
    if (AnyOn(POWER_GROUP_CORVI) || !IsLeftOn(POWER_GROUP_TELE, ldo_17, bits)) return;
    SwitchOff(tele_switch, POWER_GROUP_FCAM);
    if (board_.shares_load_switches) SwitchOff(wide_switch, POWER_GROUP_WIDE);
    Play({put(infrared_switch, 0x80), hold_reset(1), hold_reset(3)});
    Report("%s:sboff TS: %f Disable CAM1_SHUTDOWN=%x\n", ResetLine(1));
    Report("%s:snoff TS: %f Disable CAM3_SHUTDOWN=%x\n", ResetLine(3));
    Play({delay(2), stop_clock(1), put(ldo_22, 0), put(ldo_10, 0), put(ldo_17, 0), delay(5)});
}

// ldo_10 comes up first, so that TeleSupplyCheck measures it before ldo_17 and ldo_22 are switched
// on. Resets 1 and 3 are released together, as the infrared camera shares these supplies.
// TeleBusCheck has to come last: the bus can't become free before the camera is out of reset.
void CPowerSupplyPirol::TeleOn() {
    Play({put(ldo_10_voltage, 100), put(switch_916, 0x41), put(ldo_10, 1)});
    if (board_.shares_load_switches) Play({put(wide_switch, 0x81)});
    Play({delay(2), start_clock(1)});
    TeleSupplyCheck();
    Play({put(ldo_17, 1), put(ldo_22, 1), delay(2), put(tele_switch, 0x81),
          release_reset(1, plain_release), release_reset(3, plain_release)});
    Report(pirol_line::tele_on, ResetLine(1));
    Report("%s: TS: %f Enable CAM3_SHUTDOWN=%x\n", ResetLine(3));
    TeleBusCheck();
}

/// A digital supply that is shorted is switched off again.
void CPowerSupplyPirol::TeleSupplyCheck() {
    // 0x16 is 22, the channel of ldo_10's voltage in the register table.
    constexpr unsigned short ldo10 = 0x16;
    constexpr int readings = 3;
    double volts = 0;
    // Each reading adds a third of its voltage, so the sum is the average. Full scale, 4095,
    // stands for 1.5 V, which puts the limit of 0.85 V between readings of 2320 (0.8498 V) and
    // 2321 (0.8502 V).
    for (int i = 0; i < readings; ++i)
        volts += ManualConversionRead(ldo10, 0) / 4095.0 * 1.5 / readings;
    if (volts >= 0.85) return;
    ScriptWrite(board_.shares_load_switches ? wide_switch : ldo_10, 0x40);
    CLogger::Print("TELE Camera DVDD shorted error: LDO10= %fV\n", volts);
}

/// The camera holds its bus's clock line low until it has started.
void CPowerSupplyPirol::TeleBusCheck() {
    constexpr std::uintptr_t bus_status = 0x22BAB1014;
    constexpr std::uint32_t scl_high = 1 << 4;
    constexpr int polls = 300;
    std::uint32_t status = 0;
    // Each of the at most 300 polls sleeps first, so even a free bus costs one sleep(2). A timeout
    // is only logged, and the tele camera stays on.
    for (int poll = 0; poll < polls; ++poll) {
        pellum::port::sleep(2);
        status = arch::read32(bus_status);
        if (status & scl_high) return;
    }
    PELLUM_ERROR(debugLevel_, "%s: SMB1 SCL BUS TIMEOUT! stat: 0x%x\n", NameGet(), status);
}

// During the cycle the clock keeps running if the infrared camera uses it; start_clock(2) is
// played either way.
void CPowerSupplyPirol::FrontOn(std::uint32_t bits) {
    if (IsLeftOn(POWER_GROUP_FCAM, ldo_4, bits)) {
        Play({put(front_switch, 0x80), hold_reset(2), delay(2)});
        SharedClockStop(POWER_GROUP_CORVI);
        Play({put(ldo_15, 0), put(ldo_4, 0), delay(2)});
    }
    Play({put(ldo_15, 1), put(ldo_4, 1), delay(2), start_clock(2), put(front_switch, 0x81),
          release_reset(2, plain_release)});
    Report(pirol_line::front_on, ResetLine(2));
}

// ldo_10 and ldo_17 may already be on for the tele camera, so a non-zero register there wouldn't
// show that this camera was left on.
void CPowerSupplyPirol::CorviOn() {
    if (!board_.shares_load_switches) Play({put(ldo_10_voltage, 0x6C)});
    Play({put(ldo_10, 1), put(ldo_17, 1), delay(2), put(infrared_switch, 0x81)});
    if (board_.shares_load_switches) Play({put(ldo_19_voltage, 0xA5), put(tele_switch, 0x81)});
    Play({start_clock(2), release_reset(3, plain_release)});
    Report(pirol_line::corvi_on, ResetLine(3));
}

// --- off -----------------------------------------------------------------------------------------

/// The flash's bit stays set.
int CPowerSupplyPirol::CmdTurnOffDevicePower(std::uint32_t bits) {
    CLogger::Print(" %s Start: TS: %f bitfield: 0x%x\n", __func__, TimeCodeSeconds(), bits);
    // Masking the bit here also keeps it in cameraPowerBitEnable, so a front camera that is on
    // still counts as on in the tests below.
    if (board_.shares_load_switches) bits &= ~POWER_GROUP_FCAM; // its front camera stays on
    if (bits & POWER_GROUP_FLASH) Play({put(ldo_19, 0)});
    if ((bits & POWER_GROUP_SHARED) && !AnyOn(POWER_GROUPS_REAR)) {
        Play({put(flash_enable, 0x80)});
        cameraPowerBitEnable &= ~POWER_GROUP_SHARED;
    }
    // Has to precede the tests below, which ask AnyOn about the bits that it clears.
    CamerasOff(bits);
    if ((bits & POWER_GROUPS_REAR) && !AnyOn(POWER_GROUPS_REAR)) {
        Play({put(flash_enable, 0x80), put(regulator_30e, 0), put(lens_supply, 0)});
        cameraPowerBitEnable &= ~POWER_GROUP_SHARED;
    }
    // All cameras hang on ldo_19, so the last one to go takes it along. A request for the flash
    // alone has dealt with it above.
    if (bits != POWER_GROUP_FLASH &&
        !AnyOn(POWER_GROUPS_REAR | POWER_GROUP_FCAM | POWER_GROUP_CORVI))
        Play({put(ldo_19, 0)});
    cameraPowerBitEnable &= ~(bits & POWER_GROUP_AUXILIARY);
    if (!AnyOn(POWER_GROUPS_REAR | POWER_GROUP_AUXILIARY)) Play({put(ldo_21, 0)});
    if (bits != POWER_GROUP_FLASH) Play({delay(2)});
    TimeCodesSet(bits, false);
    return 1;
}

/// Some boards feed other cameras through it, too: `sharers`.
void CPowerSupplyPirol::SwitchOff(unsigned short reg, std::uint32_t sharers) {
    // Where the board doesn't share switches, `sharers` has no effect and the switch goes off.
    if (!board_.shares_load_switches || !AnyOn(sharers)) Play({put(reg, 0x80)});
}

/// The front and the infrared camera have one clock.
void CPowerSupplyPirol::SharedClockStop(ePowerGroup other) {
    if (!AnyOn(other)) Play({stop_clock(2)});
}

// Each block clears its bit last, so a later block sees the earlier cameras as off. With shared
// switches, both rear cameras on and both requested, the wide block leaves wide_switch closed for
// the tele camera, and the tele block then opens it, as the wide bit is gone.
void CPowerSupplyPirol::CamerasOff(std::uint32_t bits) {
    if (bits & POWER_GROUP_WIDE) {
        Play({hold_reset(0)});
        Report(pirol_line::wide_off, ResetLine(0));
        ReportWindow();
        Play({stop_clock(0)});
        SwitchOff(wide_switch, POWER_GROUP_TELE);
        Play({put(ldo_9, 0), put(ldo_18, 0), put(ldo_20, 0)});
        cameraPowerBitEnable &= ~POWER_GROUP_WIDE;
    }
    if (bits & POWER_GROUP_TELE) {
        Play({hold_reset(1)});
        SwitchOff(tele_switch, POWER_GROUP_FCAM | POWER_GROUP_CORVI);
        if (board_.shares_load_switches) SwitchOff(wide_switch, POWER_GROUP_WIDE);
        Play({stop_clock(1)});
        Report("%s: TS: %f Disble CAM1_SHUTDOWN=%x\n", ResetLine(1));
        Play({put(ldo_22, 0)});
        // The infrared camera needs both regulators; when it goes off too, its block below cuts
        // them, as the tele bit is clear by then.
        if (!AnyOn(POWER_GROUP_CORVI)) Play({put(ldo_10, 0), put(ldo_17, 0)});
        cameraPowerBitEnable &= ~POWER_GROUP_TELE;
    }
    if (bits & POWER_GROUP_FCAM) {
        Play({hold_reset(2)});
        Report(pirol_line::front_off, ResetLine(2));
        SharedClockStop(POWER_GROUP_CORVI);
        Play({put(front_switch, 0x80), put(ldo_15, 0), put(ldo_4, 0)});
        cameraPowerBitEnable &= ~POWER_GROUP_FCAM;
    }
    if (bits & POWER_GROUP_CORVI) {
        Play({hold_reset(3)});
        Report(pirol_line::corvi_off, ResetLine(3));
        SharedClockStop(POWER_GROUP_FCAM);
        Play({put(infrared_switch, 0x80)});
        if (board_.shares_load_switches)
            SwitchOff(tele_switch, POWER_GROUP_TELE | POWER_GROUP_FCAM);
        if (!AnyOn(POWER_GROUP_TELE)) Play({put(ldo_10, 0), put(ldo_17, 0)});
        cameraPowerBitEnable &= ~POWER_GROUP_CORVI;
    }
}
