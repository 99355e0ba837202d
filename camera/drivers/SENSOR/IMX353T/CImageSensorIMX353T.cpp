#include "camera/drivers/SENSOR/IMX353T/CImageSensorIMX353T.h"

#include "camera/drivers/SENSOR/IMX353/IMX353RegSetting.h"
#include "camera/system/traits/board_traits.h"

namespace {

constexpr auto IMX353T_ES2_198_Configs = [] {
    // clang-format off
    auto modes = imx::make_modes(imx343::shared(0x353, imx343::slow_clock), imx343::shapes, {
    //   fps            line   frame
        {0x0EFD, 0x100, 16512, 3198},
        {0x0EFD, 0x100, 16512, 3198},
        {0x0EFD, 0x100, 16512, 3198},
        {0x3C30, 0x200,  8864, 1488},
        {0x1E00, 0x200, 10368, 2544},
        {0x1E00, 0x200,  9984, 2644},
        {0x077F, 0x100, 16512, 6396},
        {0x0F00, 0x200,  9984, 5288},
        {0x0F00, 0x200,  8864, 5956},
    });
    // clang-format on
    for (sSensorModeConfig& mode : modes)
        mode.lanes = 0; // less one
    return modes;
}();
constexpr auto imx353t_modes =
    IMX_MODE_TABLE(IMX353T_ES2_198_Configs, imx343::IMX343_Readout_Position);

} // namespace

CImageSensor* CImageSensorIMX353T::IsAttached(CSMBusController* bus, const char* name,
                                              CObject* parent,
                                              const sSensorModuleDeviceData* module, std::uint8_t,
                                              unsigned long) {
    if (!imx::may_be(module, chip.id) || imx::chip_id(bus, chip.address) != chip.id ||
        !camera::board_traits().tele_has_one_lane)
        return nullptr;
    return imx::create<CImageSensorIMX353T>(name, parent, bus, module);
}

CImageSensorIMX353T::CImageSensorIMX353T(const char* name, CObject* parent, CSMBusController* bus,
                                         const sSensorModuleDeviceData* module)
    : CImageSensorIMX353(name, parent, bus, module) {
    downsampleX_ = 16;
    downsampleY_ = 12;
}

const imx::ModeTable& CImageSensorIMX353T::Modes() const { return imx353t_modes; }

int CImageSensorIMX353T::InitSettingsSet(unsigned int number) {
    const int result = CImageSensorIMX353::InitSettingsSet(number);
    if (!camera::board_traits().tele_has_one_lane) return result;
    PELLUM_CHECK_TEXT(ASSERT, "0", number < IMX353T_ES2_198_Configs.size());
    return Send({imx::linked::line_length(2 * IMX353T_ES2_198_Configs[number].lineLength),
                 imx::linked::lane_setting(0x81)});
}
