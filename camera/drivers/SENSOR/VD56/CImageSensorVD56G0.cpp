#include "camera/drivers/SENSOR/VD56/CImageSensorVD56G0.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/SENSOR/VD56/CImageSensorVD56G2.h"
#include "camera/system/traits/board_traits.h"

namespace {

// Entry 9 is the reset line.
constexpr imx::PowerSequence::Step up[] = {{8}, {3}, {2}, {0}, {9, 1}};
constexpr imx::PowerSequence::Step down[] = {{9}, {2}, {0}, {3}, {8}};
constexpr imx::PowerSequence::Step slow_down[] = {{9, 0, 2}, {2, 0, 2}, {0, 0, 2}, {3}, {8}};

constexpr imx::PowerSequence power_on = {up, true, 2};
constexpr imx::PowerSequence power_off = {down, false, 0}, slow_power_off = {slow_down, false, 0};

const imx::PowerSequence& power_off_of_board() {
    return camera::board_traits().infrared_ends_slowly ? slow_power_off : power_off;
}

} // namespace

CImageSensor* CImageSensorVD56G0::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    const imx::Chip& chip = vd56::g0.chip;
    if (!imx::may_be(module, chip.id)) return nullptr;
    imx::ProbePower power(channel, power_on, power_off_of_board());
    ISP_delay(0, 1);
    const auto identity = imx::read_field(bus, chip.address, vd56::identity);
    if (!identity) {
        bus->CounterAdd(-1);
        return nullptr;
    }
    const auto make = [&]<typename Driver>(Driver*) {
        const auto revision = static_cast<std::uint16_t>(*identity);
        return power.HandOver(imx::create<Driver>(name, parent, bus, module, revision));
    };
    const std::uint32_t device = *identity >> 16, major = *identity >> 8 & 0xFF,
                        minor = *identity & 0xFF, group = *identity & 0xFFF0;
    if (device < 0x5060 || device > 0x5062) {
        CLogger::Print("VD56G0: UNRECOGNIZED DID %04x\n", device);
    } else if (major == 0x0A) {
        return minor > 0x0F ? make(static_cast<CImageSensorVD56G0A4*>(nullptr))
                            : make(static_cast<CImageSensorVD56G0A0*>(nullptr));
    } else if (major != 0x0B) {
        CLogger::Print("VD56G0: UNRECOGNIZED SENSOR VERSION! %02x%02x\n", major, minor);
    } else if (device == 0x5060) {
        return minor > 0x0F ? make(static_cast<CImageSensorVD56G0B2*>(nullptr))
                            : make(static_cast<CImageSensorVD56G0B0*>(nullptr));
    } else if (device == 0x5061) {
        if (group == 0x0BA0) return make(static_cast<CImageSensorVD56G0BA*>(nullptr));
        CLogger::Print("VD56G0: UNRECOGNIZED WESKIT VERSION! %04x\n", *identity & 0xFFFF);
    } else {
        if (group == 0x0B00) return make(static_cast<CImageSensorVD56G2MI*>(nullptr));
        CLogger::Print("VD56G0: UNRECOGNIZED LURVIC VERSION! %04x", *identity & 0xFFFF);
    }
    return nullptr;
}

void CImageSensorVD56G0::PowerOn() { power_on.Run(&powerRailMap_); }

void CImageSensorVD56G0::PowerOff() { power_off_of_board().Run(&powerRailMap_); }

int CImageSensorVD56G0::Reset() {
    PELLUM_MESSAGE(debugLevel_, "%s: Reset\n", NameGet());
    isStreaming_ = isStarted_ = booted_ = false;
    currentConfig_ = noConfig;
    return 0;
}

int CImageSensorVD56G0::Boot() {
    booted_ = false;
    return BootSequence(partial | without_keys);
}

/// It stays in its stream, which goes on when the standby ends.
int CImageSensorVD56G0::Standby(bool enable) {
    if (!isStreaming_) return 1;
    int result;
    if (enable) {
        CLogger::Print("VD56G0 streaming off @%llu\n", Microseconds());
        result = Send({family_.registers.stream(vd56::stop)});
    } else {
        result = StreamResume();
    }
    PELLUM_MESSAGE(debugLevel_, "%s: en: %x\n", "Standby", enable);
    return result;
}

int CImageSensorVD56G0::TestPatternSet(unsigned int index, bool enable) {
    constexpr std::uint8_t codes[] = {0x02, 0x03, 0x10, 0x11, 0x12, 0x13, 0x14, 0x01};
    constexpr std::uint32_t later_silicon = 0xB2000000;
    PELLUM_CHECK_TEXT(PRE, "index < VD56G0_TEST_PATTERN_TOT", index < std::size(codes));
    const bool later = (chipStatus_ & later_silicon) == later_silicon;
    if (!PatternMatters(enable)) return Burst({});
    if (enable)
        Queue({imx::word(0x012E, 0x0100 | codes[index])});
    else
        Queue({{0x012E, 0}});
    if (later) Queue({{0x013A, enable}});
    return Burst({});
}

// --- the first silicon ---------------------------------------------------------------------------

CImageSensorVD56G0A0::CImageSensorVD56G0A0(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* module,
                                           std::uint16_t revision)
    : CImageSensorVD56G0(nullptr, name, parent, bus, module, revision) {
    chipStatus_ = 0xA000;
    Outputter()("VD56G0 chip status: %04x\n", chipStatus_);
}

/// PLACEHOLDER: lists of which only the lengths are known. The clock's is the first, and ends with
/// its command.
void CImageSensorVD56G0A0::ListsSend(std::initializer_list<std::uint16_t> counts) {
    SlowListSend(imx::RegisterList(7).end_with({family_.registers.command(1)}));
    for (const std::uint16_t count : counts)
        SlowListSend(imx::RegisterList(count));
}

void CImageSensorVD56G0A0::SlowListSend(const imx::RegisterList& list) {
    SensorConfigUpdate(list);
    Send({imx::pause(20)});
}

int CImageSensorVD56G0A0::InitSettingsSet(unsigned int selector) {
    const vd56::Registers& registers = family_.registers;
    ListsSend({4021, 2, 5249, 147});
    UpdateClockConfig();
    SensorConfigUpdate(imx::RegisterList(8).add(
        {registers.line_length(totalH_), registers.drive(3), registers.picture_rows(0)}));
    if (selector != vd56::secure_mode) Send({registers.picture_rows(10)});
    SensorConfigUpdate(imx::RegisterList(27).add(
        {registers_.exposure(std::max(exposureLines_, 1u)), registers_.frameLength(totalV_)}));
    return ApplyMiscSettings(selector);
}

int CImageSensorVD56G0A4::InitSettingsSet(unsigned int selector) {
    const vd56::Registers& registers = family_.registers;
    ListsSend({107, 5});
    SlowListSend(imx::RegisterList(37).add(
        {registers.line_length(totalH_), registers_.exposure(std::max(exposureLines_, 1u)),
         registers_.frameLength(totalV_),
         registers.picture_rows(selector != vd56::secure_mode ? 10 : 0)}));
    UpdateClockConfig();
    return ApplyMiscSettings(selector);
}

int CImageSensorVD56G0A0::TestPatternSet(unsigned int, bool enable) {
    if (PatternMatters(enable)) Queue({{0x012E, enable}});
    return Burst({});
}
