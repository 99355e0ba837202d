#include "camera/drivers/SENSOR/IMX314/CImageSensorIMX314.h"

#include "pellum/port/port.h"

CImageSensor* CImageSensorIMX314::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    if (!imx::may_be(module, chip.id) || imx::chip_id(bus, chip.address) != chip.id) return nullptr;
    pellum::port::sleep(4);
    const auto secondId = SecondIdRead(bus);
    if (!secondId || secondId == 0x354) return nullptr;
    return imx::create<CImageSensorIMX314>(name, parent, bus, module, false);
}

CImageSensor* CImageSensorIMX314::IsFakeAttached(CSMBusController*, const char* name,
                                                 CObject* parent,
                                                 const sSensorModuleDeviceData* module,
                                                 std::uint8_t, unsigned long id) {
    if (id != chip.id || !imx::fake_is_wanted(module, chip.id)) return nullptr;
    return imx::create<CImageSensorIMX314>(name, parent, imx::bus_of_fakes(), module, true);
}

std::optional<std::uint32_t> CImageSensorIMX314::SecondIdRead(CSMBusController* bus) {
    imx::run_script(bus, chip.address, access_sequence);
    return imx::read_field(bus, chip.address, imx314::second_model_id);
}

CImageSensorIMX314::CImageSensorIMX314(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module, bool fake,
                                       const imx::Chip* ownChip)
    : CImageSensorFamily(*ownChip, name, parent, bus, module, fake) {
    currentConfig_ = 0;
    configTot_ = imx314::IMX314_Configs.size();
    mipiFreqConfigTot_ = std::size(imx314::IMX314_MIPI_Freq_10);
    chargePumpFreqConfigTot_ = std::size(imx314::IMX314_ChargePump_Freq);
    inputClock_ = 12'000'000;
    integrationMargin_ = 8;
}

int CImageSensorIMX314::StreamingStart() {
    ForgetGains();
    MultiDeviceSyncConfig();
    return CImageSensorFamily::StreamingStart();
}

void CImageSensorIMX314::MultiDeviceSyncConfig() {
    const bool leads = syncRole_ == 1, follows = syncRole_ == 2;
    Queue({{0x012C, leads ? 2 : follows ? 3 : 0}, {0x40D5, leads}});
    if (!follows) Queue({{0x40D6, leads ? 14 : 15}});
    IMX_MUST_SUCCEED(ASSERT, Burst({}));
}

unsigned int CImageSensorIMX314::QueueExposure(unsigned int totalV, unsigned int exposure) {
    const unsigned int lines =
        LinesOf(exposure, 1, static_cast<int>((totalV & 0xFFFF) - integrationMargin_));
    Queue({registers_.exposure(lines)});
    return lines;
}

unsigned short
CImageSensorIMX314::IsContextSwitchRequired(eContextSwitchConfiguration from,
                                            eContextSwitchConfiguration to,
                                            eContextSwitchConfiguration* next) const {
    const bool required = (from == 0 && to == 4) || (from == 4 && to == 0);
    *next = required ? to : from;
    return required ? currentConfig_ : noContextSwitch;
}

// --- loading a mode ------------------------------------------------------------------------------

void CImageSensorIMX314::ResetAndOpen() {
    Send({imx::software_reset(1), imx::pause(10)});
    Send(access_sequence);
}

int CImageSensorIMX314::InitSettingsSet(unsigned int set) {
    constexpr unsigned int binned_set = 4;
    const imx::ModeTable& table = Modes();
    ResetAndOpen();
    PrintConfigVersion(IsES1() ? "GS ES1 Sensor" : "GS ES2 Sensor", ConfigurationCode(),
                       IsES1() ? 0x00'02'03 : 0x02'01'00, set);
    Send(imx314::common_list(table, IsES1() ? 59 : 144));
    PELLUM_CHECK_TEXT(ASSERT, "0", set < table.modes.size());

    // First the timing of an unbinned mode, then what the mode changes of it or of the window.
    const bool binned = set == binned_set;
    Send(imx::RegisterList(IsES1() && !binned ? 26 : 11)
             .add(imx314::timing_of(table.modes[binned ? 0 : set])));
    if (binned)
        Send(imx::RegisterList(11).add(imx314::timing_of(table.modes[set])));
    else if (set != 0)
        Send(imx::RegisterList(16).add(imx314::window_of(table, set)));

    if (!IsES1()) {
        ChargePumpSend();
        if (map_ != nullptr && Nvm()[map_->moduleType] == 10) Send({{0x4D10, 8}, {0x4E8D, 8}});
    }
    return MipiPllSend();
}

// --- clocks --------------------------------------------------------------------------------------

namespace {

std::array<imx::Write, 2> mipi_pll(unsigned long index) {
    return {
        {{0x0305, imx314::mipi_predivider}, imx::word(0x030C, imx314::IMX314_MIPI_Freq_10[index])}};
}

std::array<imx::Write, 2> charge_pump(unsigned long index) {
    const std::uint8_t code = imx314::IMX314_ChargePump_Freq[index].code;
    return {{{0x4531, code}, {0x452D, code}}};
}

} // namespace

int CImageSensorIMX314::MipiPllSend() { return Send(mipi_pll(mipiFreqConfig_)); }
void CImageSensorIMX314::ChargePumpSend() { Send(charge_pump(chargePumpFreqConfig_)); }

int CImageSensorIMX314::MipiFreqConfigSet(unsigned long index) {
    if (index >= mipiFreqConfigTot_) return 1;
    if (isStreaming_ && index != mipiFreqConfig_) {
        Queue(mipi_pll(index));
        if (const int refusal = Burst({{0x0314, 1}})) return refusal;
    }
    mipiFreqConfig_ = static_cast<std::uint16_t>(index);
    return 0;
}

unsigned int CImageSensorIMX314::MipiFreqGet(unsigned long index) {
    if (index >= mipiFreqConfigTot_) return 0;
    return inputClock_ / imx314::mipi_predivider * imx314::IMX314_MIPI_Freq_10[index];
}

int CImageSensorIMX314::ChargePumpFreqConfigSet(unsigned long index) {
    if (index >= std::size(imx314::IMX314_ChargePump_Freq)) return 1;
    chargePumpFreqConfig_ = static_cast<std::uint16_t>(index);
    return isStreaming_ ? Burst(charge_pump(index)) : 0;
}

unsigned int CImageSensorIMX314::ChargePumpFreqGet(unsigned long index) {
    using imx314::IMX314_ChargePump_Freq;
    return index < std::size(IMX314_ChargePump_Freq) ? IMX314_ChargePump_Freq[index].hz : 0;
}

// --- test patterns, temperature and black level --------------------------------------------------

int CImageSensorIMX314::TestPatternSet(unsigned int index, bool on) {
    constexpr imx::Field pattern_control{0xD589};
    PELLUM_CHECK_TEXT(PRE, "index < numTestPatterns", index < numTestPatterns_);
    if (!on) {
        Send(access_sequence);
        return Send({pattern_control(0x1F), imx::test_pattern(0)});
    }
    Send({imx314::pattern_width(3856), imx314::pattern_height(Mode().height)});
    if (IsES1()) {
        Send(access_sequence);
        Send({pattern_control(0x19)});
    }
    if (index >= 1 && index <= 4) return SolidPatternSet(index);
    return Send({imx::test_pattern(index == 0 ? 2 : index == 5 ? 4 : 9)});
}

float CImageSensorIMX314::SensorTemperatureReadGet() {
    if (!isStreaming_) return sensorTemperature_;
    if (const auto reading = TryRead({0x0141}))
        temperature_ = sensorTemperature_ = static_cast<std::int16_t>(*reading * 105 / 254 - 9);
    Send({{0x0140, 1}});
    return sensorTemperature_;
}

void CImageSensorIMX314::ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                                        bool readSecond) {
    ReadLevels({{0x041A}, {0x0422, 4}}, levels, total, colors);
    ReadLevels({{0x0442, 3}, {0x044A, 4}}, second, readSecond, readSecond);
}
