/*
 * Powers one rear camera, the front and the infrared camera, each with a clock number of its own,
 * and the projector. No second rear camera needs the lens and flash supplies, so they come and go
 * with the wide one. WideOff and FrontOff touch only the chip and serve both to cycle a camera
 * left on and to switch it off; the caller keeps cameraPowerBitEnable.
 */
#include "camera/drivers/POWER/Pirol/CPowerSupplyPirolW59.h"

#include "camera/common/trace.h"
#include "camera/drivers/POWER/Pirol/pirol_registers.h"
#include "camera/drivers/sensor_control.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/objects/CLogger.h"

using namespace pirol_registers;
using namespace power_script;

void CPowerSupplyPirolW59::CmdInit(bool full) {
    CPowerSupplyPirol::CmdInit(full);
    // The front camera's start sets no voltages, so the codes of ldo_4 and ldo_15 have to be in
    // place before it.
    Play({put(ldo_4_voltage, 0xA9), put(ldo_15_voltage, 0x6A), put(ldo_17, 0),
          put(ldo_18_voltage, 0x6C), put(ldo_19_voltage, 0xA5), put(ldo_20, 0), put(ldo_22, 0),
          put(regulator_30e, 0), delay(1)});
    if (full) CmdTurnOnDevicePower(POWER_GROUPS_FRONT);
}

int CPowerSupplyPirolW59::MiscOutputSet(ePowerOutputSrc src, float value, int level,
                                        unsigned long select) {
    // For the sensor output `select` and `value` have no effect: level 1 writes 137 whatever they
    // are.
    if (src != POWER_OUTPUT_SENSOR) return PirolVariant::MiscOutputSet(src, value, level, select);
    ScriptWrite(ldo_9_voltage, level != 0 ? 137 : lowSensorVoltage);
    return 1;
}

void CPowerSupplyPirolW59::WideOff() {
    Play({hold_reset(0), delay(1), stop_clock(0), put(ldo_9, 0), put(ldo_10, 0),
          put(mode_ == Mode3V3::regulator ? ldo_20 : wide_switch, 0), put(flash_enable, 0x80),
          put(lens_supply, 0)});
    // With the projector on ldo_20, this regulator feeds only the camera. In the other modes the
    // projector may still need it, so UnusedOff decides.
    if (mode_ == Mode3V3::separate) Play({put(ldo_21, 0)});
    Play({delay(1)});
}

void CPowerSupplyPirolW59::FrontOff() {
    Play({hold_reset(2), delay(1), stop_clock(1), put(ldo_15, 0), put(ldo_4, 0), delay(1)});
}

int CPowerSupplyPirolW59::CmdTurnOnDevicePower(std::uint32_t bits) {
    if (bits == POWER_GROUP_FLASH) return 1; // it has no switch here
    TracePoint(KTRACE_EVENT_PIROL_POWERON_START);
    if (bits & POWER_GROUP_WIDE) {
        Play({put(flash_enable, 0x81)});
        // Marked even when not asked for, as flash_enable is on from here; switching the camera
        // off clears it again.
        cameraPowerBitEnable |= POWER_GROUP_SHARED;
        // The projector may have that regulator, and be on.
        if (mode_ != Mode3V3::separate && IsLeftOn(POWER_GROUP_WIDE, ldo_20, bits)) WideOff();
        Play({put(lens_supply, 1), put(ldo_21, 1), put(ldo_9, 1), put(ldo_10, 1),
              mode_ == Mode3V3::regulator ? put(ldo_20, 1) : put(wide_switch, 0x81), delay(1),
              start_clock(0), delay(1), release_reset(0, sensor_pin_high)});
        Report(pirol_line::wide_on, ResetLine(0));
    }
    if (bits & POWER_GROUP_FCAM) {
        if (IsLeftOn(POWER_GROUP_FCAM, ldo_4, bits)) FrontOff();
        Play({put(ldo_15, 1), put(ldo_4, 1), delay(1), start_clock(1),
              release_reset(2, sensor_pin_high)});
        Report(pirol_line::front_on, ResetLine(2));
    }
    if (bits & POWER_GROUP_CORVI) {
        Play({put(ldo_19_voltage, 0xA5), start_clock(2), put(ldo_18, 0x81), put(ldo_19, 0x81),
              delay(1), release_reset(3, sensor_pin_high), delay(1)});
        Report(pirol_line::corvi_on, ResetLine(3));
    }
    if (bits & POWER_GROUP_AUXILIARY) AuxiliaryOn();
    if (bits & POWER_GROUP_SHARED) Play({put(flash_enable, 0x81)});

    // Merged last, so the left-on tests above see the camera bits as they were before the call.
    cameraPowerBitEnable |= bits & POWER_GROUPS_ALL;
    if (bits != POWER_GROUP_SHARED) Play({delay(5)});
    TimeCodesSet(bits & timedGroups, true);
    TracePoint(KTRACE_EVENT_PIROL_POWERON_DONE);
    return 1;
}

int CPowerSupplyPirolW59::CmdTurnOffDevicePower(std::uint32_t bits) {
    if (bits == POWER_GROUP_FLASH) return 1;
    CLogger::Print("W59 %s Start: TS: %f bitfield: 0x%x\n", __func__, TimeCodeSeconds(), bits);
    if (bits & POWER_GROUP_SHARED) Play({put(flash_enable, 0x80)});
    if (bits & POWER_GROUP_WIDE) {
        WideOff();
        Report(pirol_line::wide_off, ResetLine(0));
        ReportWindow();
        // This group may be missing from `bits`, and then the mask below wouldn't clear it.
        cameraPowerBitEnable &= ~POWER_GROUP_SHARED;
    }
    if (bits & POWER_GROUP_FCAM) {
        FrontOff();
        Report(pirol_line::front_off, ResetLine(2));
    }
    if (bits & POWER_GROUP_CORVI) {
        Report(pirol_line::corvi_off, ResetLine(3));
        Play({hold_reset(3), stop_clock(2), put(ldo_18, 0), put(ldo_19, 0)});
    }
    // Has to precede UnusedOff, which keeps ldo_20 and ldo_21 for groups whose bits are set.
    cameraPowerBitEnable &= ~(bits & ~POWER_GROUP_FLASH);
    UnusedOff();
    Play({delay(1)});
    TimeCodesSet(bits & timedGroups, false);
    return 1;
}
