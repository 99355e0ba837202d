// What a host sets and asks by number: each a switch of the channel's driver.

#include "camera/filters/LensController/CLensControllerEsko.h"

#include "pellum/objects/CLogger.h"

struct CLensControllerEsko::Property {
    std::uint32_t id;
    void (*write)(Channel&, std::uint32_t value); ///< null: it can't be written
    std::uint32_t (*read)(const Channel&);        ///< null: it has no value

    static const Property rows[];
    static const Property* find(std::uint32_t id);
};

namespace {

template <auto get>
std::uint32_t aps_mode(CLensCtrlDrv& driver) {
    eLCAbsolutePositionSystemMode mode = {};
    (driver.*get)(mode);
    return mode;
}

} // namespace

using Esko = CLensControllerEsko;

// clang-format off
#define SWITCH(id, set) {id, WRITE(it.driver->set(value)), nullptr}
#define WRITE(...) [](Channel& it, std::uint32_t value) { __VA_ARGS__; }
#define READ(...) [](const Channel& it) -> std::uint32_t { return __VA_ARGS__; }
#define SETTING(id) {id, WRITE(it.driver->SettingSet(id, value)), nullptr}
#define LOG_COUNTER(id) {id, nullptr, READ(it.driver->MetaLogCounterGet(id - 1382))}
#define ACCESS(id) {id, WRITE(it.driver->PropertyAccess(id, value, true)), READ(it.driver->PropertyAccess(id, 0, false))}
constinit const Esko::Property Esko::Property::rows[] = {
    SWITCH(1312, OisVerboseFlag),
    ACCESS(1314), ACCESS(1315),
    SWITCH(1317, OisSetFFWOverride),
    SWITCH(1322, OisInnerLoopSet),
    SWITCH(1323, OisSelectController),
    ACCESS(1336),
    SWITCH(1360, ApsVerboseFlag),
    {1364, WRITE(it.driver->ApsModeSet(eLCAbsolutePositionSystemMode{value})), READ(aps_mode<&CLensCtrlDrv::ApsRequestedModeGet>(*it.driver))},
    {1365, WRITE(if (aps_mode<&CLensCtrlDrv::ApsRequestedModeGet>(*it.driver) == LC_APS_MODE_AUTO) it.driver->ApsAutoModeUpdate(value)),
           READ(aps_mode<&CLensCtrlDrv::ApsModeGet>(*it.driver))},
    SETTING(1366),
    SWITCH(1367, ApsOffsetCalculationEnable),
    SWITCH(1370, ApsInnerLoopSet),
    SWITCH(1371, ApsSelectController),
    SETTING(1375), SETTING(1376),
    SWITCH(1377, EnableOffsetCorrection),
    SETTING(1378),
    SWITCH(1381, MetaLogCollectSet),
    LOG_COUNTER(1382), LOG_COUNTER(1383), LOG_COUNTER(1384), LOG_COUNTER(1385),
    SWITCH(1386, ApsControlArchSet),
    SWITCH(1389, ApsILGainSetManual),
    SWITCH(1390, ApsOpticalOffsetSetManual),
    SWITCH(1391, SetPowerRegOffset),
    SWITCH(1475, EnableCLToOLFocusPosMapping),
    {1476, WRITE(it.driver->AFSyncForFactoryEnableSet(value)), READ(it.driver->AFSyncForFactoryEnableGet())},
    ACCESS(1840),
};
#undef ACCESS
#undef LOG_COUNTER
#undef SETTING
#undef READ
#undef WRITE
#undef SWITCH
// clang-format on

const Esko::Property* Esko::Property::find(std::uint32_t id) {
    const auto row = std::ranges::find(rows, id, &Property::id);
    return row != std::end(rows) ? row : nullptr;
}

void CLensControllerEsko::CmdPropertyWrite(const Head& head, std::uint32_t id,
                                           std::uint32_t value) {
    constexpr std::uint32_t ois_controller = 1323, aps_controller = 1371;
    Channel& channel = ChannelOf(head);
    if (channel.driver == nullptr) return;
    if (channel.streaming && (id == ois_controller || id == aps_controller))
        CLogger::Print("%s: controller set fail while streaming\n", "CmdPropertyWrite");
    else if (const Property* const row = Property::find(id);
             row != nullptr && row->write != nullptr)
        row->write(channel, value);
}

void CLensControllerEsko::CmdPropertyRead(const Head& head, std::uint32_t id,
                                          std::uint32_t& value) {
    const Channel& channel = ChannelOf(head);
    const Property* const row = Property::find(id);
    if (channel.driver != nullptr && row != nullptr && row->read != nullptr)
        value = row->read(channel);
}
