// The module's memory, and what it says.

#include "arch/saturate.h"
#include "camera/drivers/SENSOR/IMX303/CImageSensorIMX303.h"

#include <algorithm>

namespace {

// clang-format off
constexpr imx::DefectSection imx303_defects[] = {
//   count most entries bits flag                             first bit, enabled by
    {2688,   8, 2689,   27,  2, imx::Cluster::pair_2_apart},
    {2716,   2, 2717,   25,  0, imx::Cluster::block_2x4},
    {2724,   8, 2725,   27,  2, imx::Cluster::pair_4_apart},
    {2752,   8, 2753,   26,  1},
    {2779,  45, 2780,   25},
    {2921, 150, 2922,   25},
    {3391,  45, 3392,   25},
    { 771,   6,  772,   25,  0, imx::Cluster::single,         5, 768},
    { 794,   6,  795,   25,  0, imx::Cluster::single,         5, 791},
};
// clang-format on

} // namespace

bool CImageSensorIMX303::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    if (!NvmIsInSensor(offset, size)) return true;
    eccOff_ = EccIsOff(0x303, 0x313);
    Send({imx::linked::nvm_ecc(eccOff_ ? imx::linked::ecc_off : imx::linked::ecc_on)});
    const bool read = NvmRead(offset, size, Paging::with_handshake);
    if (offset == 0 && NvmIsUnreliable())
        CLogger::Print("Bad ECC setting module C3040. Setting special mode.\n");
    return read;
}

void CImageSensorIMX303::ModuleInfoGet() {
    RevisionRead();
    nvmWasRead_ |= NVMDataLoadFromSensor(0, nvmDataSize_);
    configTot_ = Modes().modes.size();
    mipiFreqConfigTot_ = IsES1() ? 1 : static_cast<std::uint16_t>(link_.rates.size());
    ReadBackListFill();
    LegacyModuleInfoRead(0x5842);
    moduleInfo_->CameraBuild = Nvm()[4];
    ModuleInfoGetGE();
    FocusLimitsRead();
    defects_.Reset(308);
    defects_.Load(Nvm(), imx303_defects, {13, 8, 12});
    hsOutputLevel_ = DefaultHsOutputLevel();
}

/// The module has signed codes of 11 bits, the actuator takes 10.
void CImageSensorIMX303::FocusLimitsRead() {
    const imx::Nvm nvm = Nvm();
    const std::size_t at = LegacyFocusLimitsAt();
    int infinity = nvm.s16(at);
    // One plant's build has its infinity on the wrong side of the peak.
    const int peak = nvm.s16(at - 6);
    if (nvm[1] == 13 && nvm[2] == 12 && nvm[3] >> 3 == 2 && nvm[4] == 0x30 && infinity >= peak)
        infinity = peak - (infinity - peak) / 2;
    auto macro = static_cast<std::int16_t>(nvm.s16(at + 2) + 1024);
    if (nvm[4] >> 4 == 5) {
        const float sensitivity = Aps().microsToB / 100.0f + 2;
        macro = static_cast<std::int16_t>(
            std::min(macro + arch::saturate<int>(178 / sensitivity), 2047));
    }
    moduleInfo_->VCMInfUp = static_cast<std::int16_t>(infinity + 1024) / 2;
    moduleInfo_->VCMMacroDown = macro / 2 != 0 ? macro / 2 : 1023;
}

bool CImageSensorIMX303::ShadingRead(std::span<std::uint8_t> grid) {
    const unsigned build = Nvm()[4], plant = Nvm()[3] >> 3;
    const bool headerCounts = build == 0x50 || build > 0x5F || (build >> 4 == 4 && plant == 3);
    return ShadingBlockRead(shadingAt, headerCounts, grid);
}

void CImageSensorIMX303::FocusCalibrationDump() {
    const imx::Nvm nvm = Nvm();
    const int project = GetProjectID();
    const char* const label = project == 13 ? "GE" : project == 14 ? "GF" : "";
    const auto code = [&](std::size_t at) {
        return project == 13 ? nvm.s16(at) + 1024 : project == 14 ? nvm.be16(at) : 0;
    };
    const std::size_t limits = LegacyFocusLimitsAt();
    const PellumPrinter print = Outputter();
    print("\n");
    PrintFocusCodes(label, code(limits), code(limits + 2));
    PrintFocusPeaks(label, Aps().infdPeak, Aps().mcupPeak);
    print("\n");
    print("%s APS_sensor_infinity_temp[0x4CE,0x4CF]:                    %8.8f\n", label,
          nvm.s16(0x4CE) / 256.0);
    print("%s APS_sensor_macro_temp[0x4DA,0x4DB]:                       %8.8f\n", label,
          nvm.s16(0x4DA) / 256.0);
    print("%s APS_macro_ChartDistance[0x54A,0x54B]:                     %8.8f\n", label,
          nvm.s16(0x54A) / 4.0);
    print("%s APS_infinity_ChartDistance[0x54C,0x54D]:                  %8.8f\n", label,
          nvm.s16(0x54C) / 4.0);
    print("\n");
}
