/*
 * Switches the clocks and reset lines of cameras on boards where nothing else about their power is
 * controlled here. IsAttached creates the driver just for such boards. The base class's task calls
 * the command methods with a set of power groups; these go through the camera table, play the
 * clock and reset steps, and keep the group bits and time codes up to date.
 */
#include "camera/drivers/POWER/AltPower/CPowerSupplyAlt.h"

#include "camera/common/trace.h"
#include "camera/drivers/sensor_control.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/make.h"

namespace {

struct AltCamera {
    ePowerGroup group;
    std::uint16_t line;
    const char *enabled, *disabled;
};
constexpr AltCamera alt_cameras[] = {
    {POWER_GROUP_WIDE, 0, "%s: TS: %f Enable CAM0_SHUTDOWN(RCAM)=%x\n",
     "%s: TS: %f Disable CAM0_SHUTDOWN=%x\n"},
    {POWER_GROUP_FCAM, 2, "%s: TS: %f Enable CAM2_SHUTDOWN(FCAM)=%x\n",
     "%s: TS: %f Disable FCAM CAM2_SHUTDOWN=%x\n"},
    {POWER_GROUP_CORVI, 3, "%s: TS: %f Enable CAM3_SHUTDOWN(CORVI)=%x\n",
     "%s: TS: %f Disable CORVI_SHUTDOWN=%x\n"},
};

} // namespace

CPowerSupply* CPowerSupplyAlt::IsAttached(CSMBusController*, const char* name, CObject* parent) {
    if (camera::board_traits().supply != camera::BoardSupply::lines_only) return nullptr;
    CPowerSupply* const hDriver = pellum::create<CPowerSupplyAlt>("hDriver != 0", name, parent);
    return hDriver;
}

int CPowerSupplyAlt::Info() const {
    CPowerSupply::Info();
    return ClassInfo("  Class: CPowerSupplyAlt\n");
}

// A plain init changes nothing; a reset turns the front cameras back on.
void CPowerSupplyAlt::CmdInit(bool full) {
    if (full) CmdTurnOnDevicePower(POWER_GROUPS_FRONT);
}

int CPowerSupplyAlt::CmdTurnOnDevicePower(std::uint32_t bits) {
    using namespace power_script;
    // There is no flash line here, so a request for the flash alone counts as done.
    if (bits == POWER_GROUP_FLASH) return 1;
    for (const AltCamera& camera : alt_cameras) {
        if ((bits & camera.group) == 0) continue;
        // The clock starts before the reset is released; turning off goes the other way round.
        Play({start_clock(camera.line), release_reset(camera.line, sensor_pin_high)});
        Report(camera.enabled, ResetLine(camera.line));
    }
    cameraPowerBitEnable |= bits & POWER_GROUPS_ALL;
    // The cameras get time to come up before the time codes are taken; a request for just the
    // shared group skips that.
    if (bits != POWER_GROUP_SHARED) pellum::port::sleep(6);
    TracePoint(KTRACE_EVENT_Alt_POWERON);
    TimeCodesSet(bits, true);
    return 1;
}

int CPowerSupplyAlt::CmdTurnOffDevicePower(std::uint32_t bits) {
    using namespace power_script;
    if (bits == POWER_GROUP_FLASH) return 1;
    for (const AltCamera& camera : alt_cameras) {
        if ((bits & camera.group) == 0) continue;
        Play({hold_reset(camera.line), stop_clock(camera.line)});
        Report(camera.disabled, ResetLine(camera.line));
        if (camera.group == POWER_GROUP_WIDE) ReportWindow();
        // Execute compares these bits with those from before the command, so clearing one here is
        // what gets the camera's devices told of the loss.
        cameraPowerBitEnable &= ~camera.group;
    }
    pellum::port::sleep(1);
    TimeCodesSet(bits, false);
    return 1;
}
