#include "camera/drivers/SENSOR/IMX229/CImageSensorIMX229.h"

#include "arch/mmio.h"
#include "camera/devices/CBoardServices.h"
#include "camera/devices/CStrobeDriver.h"
#include "camera/system/traits/board_traits.h"

#include <algorithm>

namespace {

constexpr imx::Field imx229_multiplier{0x030C, 2};

} // namespace

CImageSensor* CImageSensorIMX229::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    if ((imx::chip_id(bus, chip.address) & 0x0FFF) != chip.id) return nullptr;
    return imx::create<CImageSensorIMX229>(name, parent, bus, module);
}

CImageSensorIMX229::CImageSensorIMX229(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorFamily(chip, name, parent, bus, module, false) {
    configTot_ = imx229::IMX229_Configs.size();
    mipiFreqConfigTot_ = std::size(imx229::IMX229_V63x_MIPI_Freq);
    if (camera::board_traits().imx229_has_companion) CompanionCheck();
}

/// Only for the log.
void CImageSensorIMX229::CompanionCheck() {
    constexpr std::uintptr_t enable_register = 0x2'2BAA'8014;
    constexpr unsigned short address = 0x42;
    CLogger::Print("Pellow Enabled\n");
    arch::write32(enable_register, 0x41);
    CBoardServices* const board = CBoardServices::Instance();
    CSMBusController* const bus = board != nullptr ? board->SMBInstanceGet(1) : nullptr;
    if (bus == nullptr) return;
    const unsigned char reg = 0;
    if (unsigned char revision = 0;
        bus->Read(address, &reg, 1, &revision, 1, CIOController::defaultTimeout) == SMB_OK)
        CLogger::Print("Pellow Revision: 0x%x\n", revision);
    else
        CLogger::Print("Pre-revision Pellow\n");
}

// --- modes ---------------------------------------------------------------------------------------

imx::Write CImageSensorIMX229::MipiTiming(bool binned) const {
    const imx229::MipiRate& rate = imx229::IMX229_V63x_MIPI_Freq[mipiFreqConfig_];
    return {0xD01F, binned ? rate.binnedTiming : rate.timing};
}

int CImageSensorIMX229::InitSettingsSet(unsigned int set) {
    using imx::access_sequence, imx::pause;
    Send({imx::mode_select(0)});
    Reset();
    Send({pause(2), access_sequence[0], pause(20), access_sequence[1], pause(2)});
    Send(imx229::common_list());
    PrintConfigVersion("GR Sensor", Nvm().be16(16), 0x01'01'00, set);
    PELLUM_CHECK_TEXT(ASSERT, "0", set < configTot_);
    mainClock_ = imx229::pixel_clock;
    Send(imx229::mode_list(set));

    constexpr imx::Write upside_down = {0x0172, 3};
    const imx229::MipiRate& rate = imx229::IMX229_V63x_MIPI_Freq[mipiFreqConfig_];
    Send({upside_down,
          {0x0305, rate.predivider},
          imx229_multiplier(rate.multiplier),
          MipiTiming(imx::is_binned(*ConfigGet(set))),
          {0x50C3, 7},
          {0x50C2, 7},
          {0x50C0, 1},
          {0x50C1, 1}});
    QueueAnalogSettings(false);
    hdrWB_ = 0;
    return Send({{0x0123, 0x5F}});
}

int CImageSensorIMX229::SendToBothContexts(imx::Script script) {
    constexpr unsigned second_context = 0x100;
    int failure = 0;
    for (const imx::Write& write : script)
        failure |= Send({write, {write.address + second_context, write.value, write.size}});
    return failure;
}

int CImageSensorIMX229::OutputSizeSet(unsigned short width, unsigned short height) {
    return SendToBothContexts({registers_.width(width), registers_.height(height)});
}

int CImageSensorIMX229::StartPositionSet(unsigned short x, unsigned short y) {
    return SendToBothContexts({registers_.xStart(x), registers_.yStart(y)});
}

/// Kind 0 is the unbinned partner of a binned mode, kind 2 the other way round.
const sSensorModeConfig*
CImageSensorIMX229::ContextSensorConfigGet(unsigned int config,
                                           eContextSwitchConfiguration kind) const {
    if (kind == 0 && (config == 2 || config == 6)) return ConfigGet(config - 2);
    return ConfigGet(kind == 2 && config == 0 ? 2 : config);
}

unsigned short
CImageSensorIMX229::IsContextSwitchRequired(eContextSwitchConfiguration from,
                                            eContextSwitchConfiguration to,
                                            eContextSwitchConfiguration* next) const {
    using Kinds = std::pair<int, int>;
    const Kinds asked = {from, to};
    const auto [first, second] = asked == Kinds{2, 1}   ? Kinds{3, 1}
                                 : asked == Kinds{1, 2} ? Kinds{1, 1}
                                 : asked == Kinds{0, 3} ? Kinds{0, CONTEXT_SWITCH_CONFIG_NONE}
                                                        : asked;
    const auto set_of = [this](int kind) {
        return ContextSensorConfigGet(currentConfig_, eContextSwitchConfiguration{kind})->index;
    };
    *next = eContextSwitchConfiguration{second};
    return set_of(first) == set_of(second) ? noContextSwitch : set_of(second);
}

// --- exposure and gain: a binned mode counts its frame in pairs of lines -------------------------

unsigned int CImageSensorIMX229::FrameLengthCode(unsigned int totalV) const {
    return totalV >> IsBinned() & 0xFFFE;
}

/// Later modules can expose for longer, but in a binned mode only for half of the frame.
unsigned int CImageSensorIMX229::IntegrationMarginGet(unsigned int totalV) const {
    if (!narrowMargin_) return 8;
    return IsBinned() ? totalV - std::min(totalV, (totalV & 0xFFFF) / 2 - 4) : 1;
}

unsigned int CImageSensorIMX229::QueueExposure(unsigned int totalV, unsigned int exposure) {
    const int most = static_cast<int>(totalV - IntegrationMarginGet(totalV));
    const unsigned int lines = LinesOf(exposure, 2, most);
    Queue({registers_.exposure(lines)});
    return lines;
}

int CImageSensorIMX229::ExposureWithTotalVUpdate(unsigned int totalV, unsigned int exposure) {
    return isStreaming_ ? CImageSensorFamily::ExposureWithTotalVUpdate(totalV, exposure) : 0;
}

unsigned int CImageSensorIMX229::MinEITGet(unsigned int configNum) {
    return (hdrRatioRequested_ >> 7) * ConfigGet(configNum)->lineLength;
}

unsigned int CImageSensorIMX229::SensorExtraVBGet() {
    constexpr unsigned microseconds = 760;
    return static_cast<unsigned int>(mainClock_ * microseconds / 1'000'000 / totalH_);
}

void CImageSensorIMX229::QueueAnalogSettings(bool highGain) {
    Queue({{0x49A8, highGain ? 0xFF : 0x00B10033, 4}, {0x49AC, highGain ? 0xFF : 0x00FF0000, 4}});
}

void CImageSensorIMX229::QueueAnalogGain(unsigned int code) {
    CImageSensorFamily::QueueAnalogGain(code);
    QueueAnalogSettings(code > 192);
}

int CImageSensorIMX229::AnalogGainUpdate(uBTColorEntry16 gain) {
    ForgetGains(); // every call writes
    return CImageSensorFamily::AnalogGainUpdate(gain);
}

// --- the link, test patterns, flash and temperature ----------------------------------------------

int CImageSensorIMX229::MipiFreqConfigSet(unsigned long index) {
    if (CImageSensor::MipiFreqConfigSet(index) != 0) return 1;
    if (!isStreaming_) return 0;
    if (camera::board_traits().imx229_changes_rate)
        Queue({imx229_multiplier(imx229::IMX229_V63x_MIPI_Freq[index].multiplier),
               MipiTiming(IsBinned())});
    return Burst({{0x0314, 1}});
}

unsigned int CImageSensorIMX229::MipiFreqGet(unsigned long index) {
    if (index >= mipiFreqConfigTot_) return 0;
    return 6'000'000 * imx229::IMX229_V63x_MIPI_Freq[index].multiplier;
}

int CImageSensorIMX229::TestPatternSet(unsigned int index, bool on) {
    constexpr std::uint8_t codes[] = {2, 4, 1, 3, 5, 6};
    PELLUM_CHECK_TEXT(PRE, "index < numTestPatterns", index < numTestPatterns_);
    Send({imx::word(0x0624, Mode().width)});
    if (on) Send({imx::word(0x0626, Mode().height)});
    return Send({imx::test_pattern(on ? codes[index] : 0)});
}

int CImageSensorIMX229::FlashOutRequest(bool on) {
    if (on) {
        const std::uint64_t line =
            mainClock_ != 0 ? std::uint64_t{totalH_} * inputClock_ / mainClock_ : 0;
        Queue({{0x0322, (line + 1) & 0xFF}});
        Send({imx::word(0x0334, CStrobeDriver::strobe_hi_period_frames * totalV_)});
        Queue({{0x032F, 1}, {0x0338, 1}, {0x0324, 1}});
    }
    return Burst({{0x0320, on}});
}

float CImageSensorIMX229::SensorTemperatureReadGet() {
    constexpr imx::Field thermometer{0x0140};
    if (!isStreaming_) return sensorTemperature_;
    if (const int reading = Read(thermometer) & 0x7F)
        temperature_ = sensorTemperature_ =
            static_cast<std::int16_t>(std::max(reading * 105 / 127 - 10, 0));
    Send({thermometer(0x80)});
    return sensorTemperature_;
}

// --- the module ----------------------------------------------------------------------------------

bool CImageSensorIMX229::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    using imx::access_sequence, imx::pause, imx::second_access_sequence;
    if (!NvmIsInSensor(offset, size)) return true;
    Send({access_sequence[0], pause(20), access_sequence[1], pause(2), access_sequence[2],
          access_sequence[3], second_access_sequence[0], pause(20), second_access_sequence[1],
          pause(2), imx::nvm_start(1)});
    return NvmRead(offset, size, Paging::plain);
}

void CImageSensorIMX229::ModuleInfoGet() {
    nvmWasRead_ |= NVMDataLoadFromSensor(0, 688);
    const imx::Nvm nvm = Nvm();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    info.BuildYear = nvm[18] & 0x0F;
    info.BuildWeek = nvm[19] & 0x3F;
    info.BuildDay = nvm[20] & 0x07;
    info.IntegratorId = nvm[2] >> 4;
    info.ActuatorId = nvm[3] >> 4;
    info.LensId = nvm[4] >> 4;
    info.FocusId = nvm[5] >> 4 == 1 ? 21 : 23;
    info.IRCFId = nvm[6];
    info.ActuatorIdValid = info.LensIdValid = info.IRCFIdValid = info.FocusIdValid = info.LEDId = 1;
    std::ranges::copy(std::array<int, 7>{nvm[2] & 0x0F, info.BuildYear, info.BuildWeek,
                                         info.BuildDay, nvm[21], nvm[22], nvm[23]},
                      info.SerialBytes);
    info.CameraProject = nvm[5];
    info.CameraBuild = nvm[16];
    info.ModuleInfoReserved = nvm[8];
    narrowMargin_ = nvm[17] != 0;

    // Each block has a second copy for a module that was calibrated again. The four ratios have
    // their high bytes first, then their low nibbles.
    const std::size_t colors = nvm.bit(48, 1) ? 53 : 36, focus = nvm.bit(48, 0) ? 49 : 32;
    const auto ratio = [&](int i) -> std::uint16_t {
        return (nvm[colors + i] << 4 | (nvm.be16(colors + 4) >> (12 - 4 * i) & 0x0F)) << 3;
    };
    info.ColorCal[1] = {ratio(0), ratio(1), ratio(2), ratio(3)};
    info.ColorCalMode = 1;
    info.VCMInfUp = nvm[focus];
    info.VCMMacroDown = nvm[focus + 1] != 0 ? nvm[focus + 1] : 255;
    info.VCMReserved = info.DriverId = 2;

    getSensorSerialNumString();
    static constexpr imx::DefectSection sections[] = {{512, 10, 513, 24}, {544, 40, 545, 24}};
    defects_.Reset(50);
    defects_.Load(nvm, sections, {.columnBits = 12, .column = 3307, .row = 2507, .rotated = true});
}

void CImageSensorIMX229::GetBasicModuleInfo(bool* a, bool* b, eSensorType* type, bool* c) {
    CImageSensorFamily::GetBasicModuleInfo(a, b, type, c);
    *b = camera::board_traits().imx229_is_flagged;
}

void CImageSensorIMX229::StaticDefectTableGet(unsigned int configNum,
                                              sCImageSensorStaticDefecTableInfo* table,
                                              unsigned int* count,
                                              sCIspStaticDPCData* defects) const {
    PELLUM_CHECK_TEXT(PRE, "configNum < configTot", configNum < configTot_);
    if (!imx::is_binned(*ConfigGet(configNum)))
        return CImageSensorFamily::StaticDefectTableGet(configNum, table, count, defects);
    if (table != nullptr) *table = {};
    if (count != nullptr) *count = 0;
}
