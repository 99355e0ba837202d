/*
 * Powers the cameras, their shared rear supplies and the projector by playing scripts of register
 * writes, delays, clock and reset steps. cameraPowerBitEnable holds what should be on, and the
 * registers show what is; switching on compares the two to leave a camera alone, start it or cycle
 * it. Supplies that cameras share are dropped only when no bit of their users is left, so the bits
 * must be kept exact.
 */
#include "camera/drivers/POWER/Pirol/CPowerSupplyPirolQ57.h"

#include "camera/common/trace.h"
#include "camera/drivers/POWER/Pirol/pirol_registers.h"
#include "camera/drivers/sensor_control.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/objects/CLogger.h"

using namespace pirol_registers;
using namespace power_script;

void CPowerSupplyPirolQ57::CmdInit(bool full) {
    CPowerSupplyPirol::CmdInit(full);
    Play({put(ldo_15_voltage, 0x6A), put(ldo_20, 0), delay(1)});
    if (full) CmdTurnOnDevicePower(POWER_GROUPS_FRONT);
}

// `value` plays no part for the sensor output: a non-zero `level` picks a fixed code. Level 1 with
// `select` 0 writes 137 for ldo_9, and with `select` 1 it writes 157 for ldo_22.
int CPowerSupplyPirolQ57::MiscOutputSet(ePowerOutputSrc src, float value, int level,
                                        unsigned long select) {
    if (src != POWER_OUTPUT_SENSOR) return PirolVariant::MiscOutputSet(src, value, level, select);
    if (select != 0)
        ScriptWrite(ldo_22_voltage, level != 0 ? 157 : lowSensorVoltage);
    else
        ScriptWrite(ldo_9_voltage, level != 0 ? 137 : lowSensorVoltage);
    return 1;
}

// Reset is held before the supplies go. The last branch takes whatever isn't one of the first
// three groups, so pass one camera group at a time. The wide switch gets 0, since NeedsStart takes
// any other byte, 0x80 included, for power that is on.
void CPowerSupplyPirolQ57::CameraOff(ePowerGroup group) {
    if (group == POWER_GROUP_WIDE) {
        Play({hold_reset(0), delay(1), stop_clock(0), put(ldo_9, 0), put(ldo_10, 0),
              put(mode_ == Mode3V3::regulator ? ldo_20 : wide_switch, 0), delay(1)});
    } else if (group == POWER_GROUP_TELE) {
        Play({hold_reset(1), delay(1), stop_clock(1), put(ldo_22, 0), put(ldo_18, 0),
              put(ldo_17, 0), delay(1)});
    } else if (group == POWER_GROUP_FCAM) {
        Play({hold_reset(2), delay(1), put(ldo_15, 0), put(ldo_4, 0), delay(1)});
    } else {
        Play({hold_reset(3), put(tele_switch, 0), put(ldo_19, 0)});
        // The front camera runs on this clock too. When both go off in one call, the front one has
        // already lost its bit here, and the clock stops.
        if (!AnyOn(POWER_GROUP_FCAM)) Play({stop_clock(2)});
    }
    cameraPowerBitEnable &= ~group;
}

// A set bit with a non-zero register gives false; a set bit with 0 gives true, as the supply was
// lost. With the bit clear the answer is true either way, but a non-zero register means a
// CameraOff first.
bool CPowerSupplyPirolQ57::NeedsStart(ePowerGroup group, unsigned short reg, std::uint32_t bits) {
    if (AnyOn(group)) return ReadOneByte(reg) == 0;
    if (IsLeftOn(group, reg, bits)) CameraOff(group);
    return true;
}

int CPowerSupplyPirolQ57::CmdTurnOnDevicePower(std::uint32_t bits) {
    if (bits == POWER_GROUP_FLASH) return 1; // it has no switch here
    TracePoint(KTRACE_EVENT_PIROL_POWERON_START);
    const std::uint32_t before = cameraPowerBitEnable;
    if (bits & POWER_GROUPS_REAR) {
        Play({put(lens_supply, 1), put(ldo_21, 1), delay(1), put(flash_enable, 0x81)});
        cameraPowerBitEnable |= POWER_GROUP_SHARED;
    }
    if (bits & POWER_GROUP_WIDE) {
        // NeedsStart must probe the very register that this step writes, hence its `argument`
        // below.
        const sConfigScript supply3V3 =
            mode_ == Mode3V3::regulator ? put(ldo_20, 1) : put(wide_switch, 0x81);
        if (NeedsStart(POWER_GROUP_WIDE, supply3V3.argument, bits))
            Play({put(ldo_9, 1), put(ldo_10, 1), supply3V3, delay(1), start_clock(0), delay(1),
                  release_reset(0, sensor_pin_high)});
        Report(pirol_line::wide_on, ResetLine(0));
    }
    if (bits & POWER_GROUP_TELE) {
        if (NeedsStart(POWER_GROUP_TELE, ldo_17, bits))
            Play({put(ldo_22, 1), put(ldo_18, 1), put(ldo_17, 1), delay(1), start_clock(1),
                  delay(1), release_reset(1, sensor_pin_high)});
        Report(pirol_line::tele_on, ResetLine(1));
    }
    if (bits & POWER_GROUP_FCAM) {
        if (NeedsStart(POWER_GROUP_FCAM, ldo_4, bits))
            Play({put(ldo_15, 1), put(ldo_4, 1), start_clock(2), delay(1),
                  release_reset(2, sensor_pin_high)});
        Report(pirol_line::front_on, ResetLine(2));
    }
    if ((bits & POWER_GROUP_CORVI) && (ReadOneByte(ldo_19) == 0 || !AnyOn(POWER_GROUP_CORVI))) {
        Play({start_clock(2), put(tele_switch, 0x81), put(ldo_19, 0x81), delay(1),
              release_reset(3, sensor_pin_high), delay(1)});
        Report(pirol_line::corvi_on, ResetLine(3));
    }
    // Bit 0 tells the switch's states apart: 0x81 & 1 is 1, and 0x80 & 1 is 0.
    const bool hasProjector = AnyOn(POWER_GROUP_AUXILIARY) && (ReadOneByte(projector_enable) & 1);
    if ((bits & POWER_GROUP_AUXILIARY) && !hasProjector) AuxiliaryOn();
    if ((bits & POWER_GROUP_SHARED) && !AnyOn(POWER_GROUP_SHARED)) Play({put(flash_enable, 0x81)});

    cameraPowerBitEnable |= bits & POWER_GROUPS_ALL;
    if (bits != POWER_GROUP_SHARED && cameraPowerBitEnable != before) Play({delay(5)});
    TimeCodesSet(bits & timedGroups, true);
    TracePoint(KTRACE_EVENT_PIROL_POWERON_DONE);
    return 1;
}

int CPowerSupplyPirolQ57::CmdTurnOffDevicePower(std::uint32_t bits) {
    if (bits == POWER_GROUP_FLASH) return 1;
    CLogger::Print("Q57 %s Start: TS: %f bitfield: 0x%x\n", __func__, TimeCodeSeconds(), bits);
    if ((bits & POWER_GROUP_SHARED) && !AnyOn(POWER_GROUPS_REAR)) {
        Play({put(flash_enable, 0x80)});
        cameraPowerBitEnable &= ~POWER_GROUP_SHARED;
    }
    constexpr const char* lines[] = {pirol_line::wide_off, "%s: TS: %f Disable CAM1_SHUTDOWN=%x\n",
                                     pirol_line::front_off, pirol_line::corvi_off};
    for (unsigned camera = 0; camera < std::size(lines); ++camera) {
        // One number serves as index, reset line and bit position: camera 2 has the group 1 << 2,
        // which is 4.
        const auto group = static_cast<ePowerGroup>(1 << camera);
        if ((bits & group) == 0) continue;
        CameraOff(group);
        Report(lines[camera], ResetLine(camera));
        if (group & POWER_GROUPS_REAR) ReportWindow();
    }
    // Tested after the loop: with both rear cameras on, a request for the wide one alone leaves
    // the lens supply to the other. ldo_21 is left to UnusedOff, as the projector may need it.
    if ((bits & POWER_GROUPS_REAR) && !AnyOn(POWER_GROUPS_REAR)) {
        Play({put(flash_enable, 0x80), put(lens_supply, 0)});
        cameraPowerBitEnable &= ~POWER_GROUP_SHARED;
    }
    // UnusedOff looks at this bit, so it has to go first.
    cameraPowerBitEnable &= ~(bits & POWER_GROUP_AUXILIARY);
    UnusedOff();
    Play({delay(1)});
    TimeCodesSet(bits & timedGroups, false);
    return 1;
}
