#include "camera/drivers/SENSOR/IMX313/CImageSensorIMX313.h"

#include "arch/saturate.h"

#include <algorithm>

namespace imx313 {
namespace {

constexpr auto IMX313_Configs = [] {
    auto modes = imx::with_id(imx303::IMX303_Configs, 0x313);
    modes[5].pixClk = 799'977'600;
    return modes;
}();
constexpr auto IMX313_ES2_Configs = [] {
    auto modes = imx::with_id(imx303::IMX303_ES2_Configs, 0x313);
    modes[5].pixClk = modes[0].pixClk;
    modes[6].maxFps = IMX313_Configs[6].maxFps;
    return modes;
}();

constexpr auto es2_readout = [] {
    auto rows = std::to_array(imx303::es2_readout);
    rows[1] = imx303::photo_to_edge;
    return rows;
}();

constexpr auto es1 = IMX_MODE_TABLE(IMX313_Configs, imx303::es1_readout);
constexpr auto es2 = IMX_MODE_TABLE(IMX313_ES2_Configs, es2_readout);
constexpr sSensorRegCfgPtrs es1_sets = {&es1, 285, {87, 87, 87, 87, 76, 87, 87}};
constexpr sSensorRegCfgPtrs es2_sets = {&es2, 299, {80, 80, 80, 82, 80, 82, 80, 80}};

} // namespace
} // namespace imx313

CImageSensor* CImageSensorIMX313::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    if (!imx::may_be(module, chip.id) || imx::chip_id(bus, chip.address) != chip.id) return nullptr;
    return imx::create<CImageSensorIMX313>(name, parent, bus, module);
}

CImageSensorIMX313::CImageSensorIMX313(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorIMX303(name, parent, bus, module, false, &chip) {
    pBaseCalData_ = {1, "pBaseCalData"};
}

const sSensorRegCfgPtrs& CImageSensorIMX313::RegisterSets() const {
    return IsES1() ? imx313::es1_sets : imx313::es2_sets;
}

/// The rate may have any size.
bool CImageSensorIMX313::RateOverride(unsigned long code) {
    linkRateOverride_ = static_cast<std::uint16_t>(code);
    Queue({imx::linked::link_rate(code), imx::linked::link_update(1)});
    return true;
}

int CImageSensorIMX313::GetLPDPChannelAssignment(int link) {
    const imx::Nvm nvm = Nvm();
    if (nvm[1] == 14 && nvm[4] == 'P' && nvm[5] == 'W') return -1;
    if (nvm[1] == 0 && nvm[4] == 0 && esRevision_ < 2) return -1;
    return link == 1 ? 0 : 2;
}

void CImageSensorIMX313::FocusLimitsRead() {
    constexpr int largest_code = 2047;
    const imx::Nvm nvm = Nvm();
    const unsigned plant = nvm[3] >> 3, build = nvm[4], config = nvm[5];
    // One plant went over to signed codes.
    const bool isSigned =
        plant == 1 &&
        (build > 0x5F || (build == 0x50 && (config == 4 || config == 8 || config == 16)));
    const auto code = [&](std::size_t offset) -> std::uint16_t {
        return nvm.be16(LegacyFocusLimitsAt() + offset) + (isSigned ? 1024 : 0);
    };
    int macro = code(2);
    if (build >> 4 == 5) {
        const float sensitivity = 2 * Aps().microsToB / 256.0f + 2;
        macro = std::min(macro + arch::saturate<int>(292.42856f / sensitivity), largest_code);
    }
    moduleInfo_->FocusId = 0x4305;
    moduleInfo_->VCMInfUp = code(0);
    moduleInfo_->VCMMacroDown = static_cast<std::uint16_t>(macro != 0 ? macro : largest_code);
}
