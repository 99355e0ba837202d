/*
 * Drives the OV7739 and is the base of the OV7736's driver: recognition, mode lists, streaming,
 * exposure, gain and the module's data from the fuses. Most writes go out through Send, while
 * exposure and gain are queued, and AnalogGainUpdate releases its write with a Trigger. Reset,
 * Standby and OutputsStart keep isStreaming_ up to date. Modes and StreamingStart are virtual, so
 * a subclass can put its own in their place.
 */
#include "camera/drivers/SENSOR/OV7739/CImageSensorOV7739.h"

#include "camera/system/traits/board_traits.h"

#include <algorithm>

namespace ov {
namespace {

constexpr imx::ModeTable ov7739_modes = IMX_MODE_TABLE(OV7739_Configs, OV7739_Readout_Position);
constexpr imx::Field test_pattern{0x503D};
constexpr imx::Field fuses{0x3D00}, fuses_load{0x3D10};
constexpr std::size_t fuse_count = 16;

} // namespace
} // namespace ov

CImageSensor* CImageSensorOV7739::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    if (!imx::may_be(module, chip.id) || imx::chip_id(bus, chip.address, ov::model) != chip.id)
        return nullptr;
    return imx::create<CImageSensorOV7739>(name, parent, bus, module);
}

CImageSensorOV7739::CImageSensorOV7739(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module,
                                       const imx::Chip* ownChip)
    : CImageSensorFamily(*ownChip, name, parent, bus, module, false) {
    configTot_ = std::size(ov::OV7739_Configs);
    integrationMargin_ = 4;
    // This runs the version of this class even for a subclass, whose constructor must add its own
    // part afterwards.
    CImageSensorOV7739::ModuleInfoGet();
}

void CImageSensorOV7739::InfoGet(sCImageSensorInfo* pInfo) const {
    CImageSensorFamily::InfoGet(pInfo);
    pInfo->maxAnalogGain = 16 * unity;
    pInfo->maxFrameTime = 200'000;
}

// --- streaming -----------------------------------------------------------------------------------

int CImageSensorOV7739::Reset() {
    isStreaming_ = false;
    PELLUM_MESSAGE(debugLevel_, "%s: Reset", NameGet());
    Send({ov::control(ov::reset)});
    return 0;
}

int CImageSensorOV7739::Standby(bool on) {
    if (on) {
        // OutputsStart later gives the outputs, clocks, lane, virtual channel and control their
        // running values again.
        Send({ov::fuses_load(0), ov::fuses_load(1), ov::outputs_1(0x9F), ov::outputs_2(0xF0),
              ov::clocks(0x14), ov::lane(0x08), ov::virtual_channel(0xD0), ov::control(ov::sleep)});
        isStreaming_ = false;
    } else {
        StreamingStart();
    }
    PELLUM_MESSAGE(debugLevel_, "%s: Standby =%d", NameGet(), on);
    return 0;
}

int CImageSensorOV7739::StreamingStart() {
    // blocks is 0x23 just for the start; OutputsStart ends by setting it to 0x20.
    Send({ov::blocks(0x23), ov::control(ov::run)});
    return OutputsStart();
}

int CImageSensorOV7739::OutputsStart() {
    Send({ov::outputs_1(0), ov::outputs_2(0), ov::clocks(0x04), ov::lane(0),
          ov::virtual_channel(0x10), ov::control(ov::run), ov::blocks(0x20)});
    isStreaming_ = true;
    return 0;
}

bool CImageSensorOV7739::KeepsConfiguration() const {
    // The line length stands for the whole configuration: a sensor that has lost its registers is
    // expected to show a value other than totalH_.
    return imx::read_field(Bus(), i2cAddress_, ov::line_length) == totalH_;
}

// --- modes ---------------------------------------------------------------------------------------

const imx::ModeTable& CImageSensorOV7739::Modes() const { return ov::ov7739_modes; }

int CImageSensorOV7739::InitSettingsSet(unsigned int number) {
    // The longer lists also choose the virtual channel.
    static constexpr imx::Write begin[] = {ov::clocks(0x04), ov::lane(0x08), ov::control(ov::sleep),
                                           ov::blocks(0x20)};
    static constexpr imx::Write longer[] = {ov::clocks(0x04), ov::lane(0x08),
                                            ov::virtual_channel(0x50), ov::control(ov::sleep)};
    static constexpr imx::Write end[] = {{0x3A09, 0x96}, ov::blocks(0x23), ov::control(ov::run)};
    PELLUM_CHECK_TEXT(ASSERT, "0", number < 3);
    Send(restart);
    // The comparison is the index: number 0 takes entry 1, while 1 and 2 both take entry 0 and the
    // list of 92.
    const sSensorModeConfig& mode = ov::OV7739_Configs[number == 0];
    return Send(number == 0 ? ov::list_of(91, begin, mode, end)
                            : ov::list_of(92, longer, mode, end));
}

int CImageSensorOV7739::OutputSizeSet(unsigned short width, unsigned short height) {
    return Send({imx::word(0x3804, width), imx::word(0x3808, width), imx::word(0x3806, height),
                 imx::word(0x380A, height)});
}

int CImageSensorOV7739::TestPatternSet(unsigned int index, bool on) {
    PELLUM_CHECK_TEXT(PRE, "index < OV7739_TEST_PATTERN_TOT", index < numTestPatterns_);
    // The index is checked but chooses nothing; every valid one switches the same pattern.
    return Burst({ov::test_pattern(on ? 0x80 : 0)});
}

// --- exposure and gain ---------------------------------------------------------------------------

unsigned short CImageSensorOV7739::FrameRateSet(unsigned short fps) {
    const unsigned short rate = FrameLengthFind(fps);
    Send({ov::line_length(totalH_), ov::frame_length(totalV_), ov::longest_exposure(totalV_)});
    return rate;
}

/// In sixteenths of a line.
unsigned int CImageSensorOV7739::QueueExposure(unsigned int totalV, unsigned int exposure) {
    constexpr unsigned int parts = 16, longest = 0xFFFFF;
    // totalV must exceed the margin. For 531 lines the limit handed to LinesOf is 527, and 527
    // lines become 8432 sixteenths, which is also the unit of the result. The cap keeps the value
    // within 20 bits.
    const unsigned int value = std::min(
        LinesOf(exposure, 1, static_cast<int>(totalV - integrationMargin_)) * parts, longest);
    Queue({registers_.exposure(value)});
    return value;
}

unsigned int CImageSensorOV7739::SensorAnalogGainQuery(unsigned short& gain) {
    // Rounds down, and needs the gains in ascending order. Starting at the second entry means
    // above[-1] exists and a gain below the table gets the first entry. At or beyond the last
    // entry nothing is greater, and the end pointer makes above[-1] the last one.
    const auto* const above = std::ranges::find_if(ov::gains + 1, std::end(ov::gains),
                                                   [&](auto it) { return it > gain; });
    if (above == std::end(ov::gains))
        PELLUM_MESSAGE(debugLevel_, "%s: Analog gain falls back to max value %d", NameGet(),
                       ov::gains[std::size(ov::gains) - 1]);
    gain = above[-1];
    return ov::gain_code(above - 1 - ov::gains);
}

int CImageSensorOV7739::AnalogGainUpdate(uBTColorEntry16 gain) {
    const unsigned short requested = gain;
    const unsigned int code = SensorAnalogGainQuery(gain);
    Queue({registers_.analogGain(code)});
    // Releases the queued write; the OV7736 sets gainUpdate_ to an untimed update.
    const int result = Trigger(gainUpdate_);
    PELLUM_MESSAGE(debugLevel_, "%s: Analog gain updated to %d (%d)", NameGet(), code, requested);
    return result;
}

// --- the module ----------------------------------------------------------------------------------

bool CImageSensorOV7739::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    // True also when there is nothing to read from the sensor, so a false result means a failed
    // read.
    if (!NvmIsInSensor(offset, size)) return true;
    // Clearing the 16 registers first keeps old contents from passing for fuse data if the load
    // does nothing.
    for (unsigned i = 0; i < ov::fuse_count; ++i)
        Send({{ov::fuses.address + i, 0}});
    Send({ov::fuses_load(0), ov::fuses_load(1), imx::pause(25)});
    bool read = true;
    for (unsigned i = offset; i < offset + size; ++i)
        read &= imx::read_bytes(Bus(), i2cAddress_, ov::fuses.address + i, {nvmData_ + i, 1});
    return read;
}

void CImageSensorOV7739::ModuleInfoGet() {
    // Once true, the flag stays true, though the load is tried again with every call.
    nvmWasRead_ |= NVMDataLoadFromSensor(0, nvmDataSize_);
    const imx::Nvm nvm = Nvm();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    // Byte 5 holds the year in bits 1 to 4 and the week's top bit in bit 0; byte 6 has the week's
    // low five bits above the day. 0x07 and 0x4A give year 3, week 9 + 32 = 41 and day 2.
    info.BuildYear = nvm[5] >> 1 & 0x0F;
    info.BuildWeek = nvm[6] >> 3 | (nvm[5] & 1) << 5;
    info.BuildDay = nvm[6] & 7;
    info.IntegratorId = nvm[10] & 3;
    info.LensIdValid = info.IRCFIdValid = 1;
    info.LensId = nvm[10] >> 2 & 3;
    info.IRCFId = nvm[13] & 0x0F;
    // Bit 7 of byte 13 lies outside the four bits of IRCFId, and counts only on boards with the
    // trait.
    const bool moved = camera::board_traits().ov7739_colours_moved && nvm.bit(13, 7);
    ColoursSet(moved ? 14 : 11);
    info.IntegratorByte = 0;
    info.SerialBytes[0] = info.SerialBytes[1] = 0;
    std::copy_n(nvmData_, 5, info.SerialBytes + 2);
    info.CameraBuild = 0;
}

void CImageSensorOV7739::ColoursSet(std::size_t at) {
    // Shifting by 7 takes a byte of 0x80 to 0x4000; the largest, 0xFF, gives 0x7F80 and still
    // fits.
    const auto red = static_cast<std::uint16_t>(Nvm()[at] << 7);
    const auto blue = static_cast<std::uint16_t>(Nvm()[at + 1] << 7);
    moduleInfo_->ColorCal[0] = {red, blue, red, blue};
}
