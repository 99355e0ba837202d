#include "camera/drivers/SENSOR/IMX354/CImageSensorIMX354.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/port/port.h"

namespace {

constexpr auto IMX354_ES2_Configs = imx::with_id(imx314::IMX314_ES2_Configs, 0x354);
constexpr auto imx354_modes = IMX_MODE_TABLE(IMX354_ES2_Configs, imx314::es2_readout);

constexpr std::uint8_t first_late_silicon = 0xC0;
constexpr imx::Write late_silicon_trims[] = {{0x4D10, 0x8A}, {0x4D16, 0x30}, {0x4E8C, 0x30},
                                             {0x4E8D, 0x8A}, {0x4E94, 0x38}, {0x4E95, 0x09},
                                             {0x4E96, 0x38}, {0x4E97, 0x09}};

/// The line length is the common table's, and no window starts below row 255.
imx::RegisterList imx354_mode_list(unsigned int number) {
    using imx314::binning, imx314::crop_x, imx314::crop_y, imx314::exposure, imx314::frame_length;
    using imx314::height, imx314::pattern_height, imx314::width;
    using imx314::x_end, imx314::x_start, imx314::y_end, imx314::y_start;
    const sSensorModeConfig& mode = IMX354_ES2_Configs[number];
    const imx::Readout& readout = imx314::es2_readout[number];
    imx::RegisterList list(24);
    list.add({exposure(imx::initial_exposure),
              frame_length(mode.frameLength),
              x_start(readout.xStart),
              x_end(readout.xEnd),
              {y_start.address + 1, readout.yStart},
              y_end(readout.yEnd),
              width(mode.width),
              imx::word(0x5856, 0),
              height(mode.height),
              binning(mode.binH),
              crop_x(readout.digScopeXStart),
              crop_y(readout.digScopeYStart),
              pattern_height(mode.height)});
    return list;
}

/// The chip needs 4 ms after its supplies have come on. Only the first boards know when that was.
void wait_until_settled() {
    constexpr unsigned int rail = 3;
    std::uint32_t microseconds = 0;
    CPowerSupply* const supply = CPowerSupply::Instance();
    if (supply != nullptr && camera::board_traits().sensor_start_is_known)
        microseconds = ClockToMicroSecondConvert(
            static_cast<std::uint32_t>(IspTimeCodeGet() - supply->GetPowerOnTimeCode(rail)));
    if (microseconds < 4000) pellum::port::sleep(static_cast<int>(4999 - microseconds) / 1000);
}

} // namespace

CImageSensor* CImageSensorIMX354::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    if (!imx::may_be(module, chip.id)) return nullptr;
    imx::ProbePower power(channel);
    if (imx::chip_id(bus, chip.address) != CImageSensorIMX314::chip.id) return nullptr;
    wait_until_settled();
    if (SecondIdRead(bus) != chip.id) return nullptr;
    CImageSensor* const sensor = imx::create<CImageSensorIMX354>(name, parent, bus, module);
    CLogger::Print("IMX354 ES2 Sensor Found!\n");
    return power.HandOver(sensor);
}

CImageSensorIMX354::CImageSensorIMX354(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorIMX314(name, parent, bus, module, false, &chip) {
    esRevision_ = 2;
}

const imx::ModeTable& CImageSensorIMX354::Modes() const { return imx354_modes; }

void CImageSensorIMX354::ModuleInfoGet() {
    siliconByte_ = static_cast<std::uint8_t>(TryRead(imx::es_revision).value_or(siliconByte_));
    ModuleLoad(siliconByte_);
}

int CImageSensorIMX354::InitSettingsSet(unsigned int number) {
    CLogger::Print("%s::%s TS: %f\n", NameGet(), "InitSettingsSet", Seconds());
    ResetAndOpen();
    PrintConfigVersion("GH ES2 Sensor", ConfigurationCode(), 0x01'01'01, number);
    Send(imx314::common_list(imx354_modes, 138));
    PELLUM_CHECK_TEXT(ASSERT, "0", number < IMX354_ES2_Configs.size());
    Send(imx354_mode_list(number));
    ChargePumpSend();
    const int result = MipiPllSend();
    if (siliconByte_ >= first_late_silicon) Send(late_silicon_trims);
    return result;
}

int CImageSensorIMX354::ConfigSet(unsigned long number) {
    CImageSensorIMX314::ConfigSet(number);
    // The flash output's pulse.
    Send({{0x0326, 0xB0}, imx::word(0x0332, 0), imx::word(0x0333, 1), imx::word(0x033C, 0x0201)});
    return 0;
}

void CImageSensorIMX354::OpticalCenterGet(short* x, short* y) {
    const sSensorModeConfig& whole = IMX354_ES2_Configs[0];
    *x = static_cast<short>(Nvm()[97] + whole.width / 2 - Mode().xOffset);
    *y = static_cast<short>((Nvm()[98] + whole.height / 2 - Mode().yOffset) >> Mode().binH);
}

void CImageSensorIMX354::StrobeOutputSelect(eImageSensorStrobeOutputType type) {
    PELLUM_CHECK_TEXT(ASSERT, "0", type <= 1);
    Burst({imx::word(0x5E6E, type == 1 ? 0x0000 : 0x00E0)});
}
