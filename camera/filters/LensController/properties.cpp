// What a host sets and asks by number: each a switch of the channel's drivers.

#include "camera/filters/LensController/CLensControllerEsko.h"

#include "camera/wire/properties.h"

// Nested in the controller because Channel is private there. Rows work on a channel whose driver
// exists; the two commands below make sure of that before they search.
struct CLensControllerEsko::Properties {
    static const camera::Property<Channel> rows[];
};

namespace {

// Makes a number of a mode that the driver hands out through a reference. The getter is a template
// argument, so one function serves both the requested mode and the one in use.
template <auto get>
std::uint32_t aps_mode(CLensCtrlDrv& driver) {
    // Zeroed because the getter's result is ignored: if it writes nothing, the answer is 0.
    eLCAbsolutePositionSystemMode mode = {};
    (driver.*get)(mode);
    return mode;
}

} // namespace

using Esko = CLensControllerEsko;
namespace property = camera::property;

// clang-format off
#define SWITCH(id, set) {id, WRITE(it.driver->set(value))}
// A lambda without captures converts to a plain function pointer, which lets the table be
// initialised at compile time.
#define WRITE(...) [](Channel& it, std::uint32_t value) { __VA_ARGS__; }
#define READ(...) [](const Channel& it) -> std::uint32_t { return __VA_ARGS__; }
#define SETTING(id) {id, WRITE(it.driver->SettingSet(id, value))}
// The counter's number is added to the base, so LOG_COUNTER(2) answers at log_counters + 2. There
// is no write half.
#define LOG_COUNTER(which) {property::log_counters + which, nullptr, READ(it.driver->MetaLogCounterGet(which))}
// One driver call serves both directions: the last argument is true for a write, and a read passes
// 0 as the value.
#define ACCESS(id) {id, WRITE(it.driver->PropertyAccess(id, value, true)), READ(it.driver->PropertyAccess(id, 0, false))}
// The setting is a switch, so writing 5 is the same as writing 1. Without a focus driver a write
// is dropped and a read gives 0.
#define FOCUS_SETTING(id) {id, WRITE(if (it.afDriver) it.afDriver->SettingSet(id, value != 0)), READ(it.afDriver && it.afDriver->SettingGet(id))}
// 0x0554 reads the requested mode and 0x0555 the one in use. A write to 0x0555 counts only while
// the requested mode is LC_APS_MODE_AUTO, so it can't override a fixed one.
constinit const camera::Property<Esko::Channel> Esko::Properties::rows[] = {
    SWITCH(0x0520, OisVerboseFlag),
    ACCESS(property::still_mode), ACCESS(property::stabiliser_settling),
    SWITCH(0x0525, OisSetFFWOverride),
    SWITCH(0x052A, OisInnerLoopSet),
    SWITCH(property::stabiliser_controller, OisSelectController),
    ACCESS(0x0538),
    SWITCH(0x0550, ApsVerboseFlag),
    {0x0554, WRITE(it.driver->ApsModeSet(eLCAbsolutePositionSystemMode{value})), READ(aps_mode<&CLensCtrlDrv::ApsRequestedModeGet>(*it.driver))},
    {0x0555, WRITE(if (aps_mode<&CLensCtrlDrv::ApsRequestedModeGet>(*it.driver) == LC_APS_MODE_AUTO) it.driver->ApsAutoModeUpdate(value)),
           READ(aps_mode<&CLensCtrlDrv::ApsModeGet>(*it.driver))},
    SETTING(property::focus_monitor_texts),
    SWITCH(0x0557, ApsOffsetCalculationEnable),
    SWITCH(0x055A, ApsInnerLoopSet),
    SWITCH(property::focus_controller, ApsSelectController),
    SETTING(property::focus_calibration_texts), SETTING(property::focus_mode_switch),
    SWITCH(0x0561, EnableOffsetCorrection),
    SETTING(property::focus_mode_texts),
    SWITCH(0x0565, MetaLogCollectSet),
    LOG_COUNTER(0), LOG_COUNTER(1), LOG_COUNTER(2), LOG_COUNTER(3),
    SWITCH(0x056A, ApsControlArchSet),
    FOCUS_SETTING(0x056B),
    SWITCH(0x056D, ApsILGainSetManual),
    SWITCH(0x056E, ApsOpticalOffsetSetManual),
    SWITCH(0x056F, SetPowerRegOffset),
    FOCUS_SETTING(0x05C1), FOCUS_SETTING(0x05C2),
    SWITCH(0x05C3, EnableCLToOLFocusPosMapping),
    {0x05C4, WRITE(it.driver->AFSyncForFactoryEnableSet(value)), READ(it.driver->AFSyncForFactoryEnableGet())},
    ACCESS(property::lens_script),
};
#undef FOCUS_SETTING
#undef ACCESS
#undef LOG_COUNTER
#undef SETTING
#undef READ
#undef WRITE
#undef SWITCH
// clang-format on

void CLensControllerEsko::CmdPropertyWrite(const Head& head, std::uint32_t id,
                                           std::uint32_t value) {
    Channel& channel = ChannelOf(head);
    if (channel.driver == nullptr) return;
    // The control loop is running on the chosen controllers while the channel streams, so a change
    // is logged and dropped. Other properties may be written at any time.
    if (channel.streaming &&
        (id == property::stabiliser_controller || id == property::focus_controller))
        CLogger::Print("%s: controller set fail while streaming\n", "CmdPropertyWrite");
    else
        camera::write_property(Properties::rows, channel, id, value);
}

void CLensControllerEsko::CmdPropertyRead(const Head& head, std::uint32_t id,
                                          std::uint32_t& value) {
    const Channel& channel = ChannelOf(head);
    // Without a driver the caller's value stays as it was.
    if (channel.driver != nullptr) camera::read_property(Properties::rows, channel, id, value);
}
