// The module's memory, and what it says.

#include "camera/drivers/SENSOR/IMX314/CImageSensorIMX314.h"

#include <algorithm>

namespace {

using enum imx::Cluster;

// The second layout of the defects has the same sections further on, and one more before them.
constexpr std::size_t second_defect_layout = 576;
// clang-format off
constexpr imx::DefectSection imx314_defects[] = {
//   count most entries bits flag
    { 960, 20,   961,   26,  2, pair_2_apart},
    {1026,  5,  1027,   24,  0, block_2x4},
    {1042, 40,  1043,   24},
    {1163, 59,  1164,   24},
    {1341, 16,  1342,   26,  2, pair_4_apart},
    {1394, 15,  1395,   25,  1, straight_6_apart},
    { 928, 10,   929,   24},
};
// clang-format on

/// The factory measures a plane's corners further in: they are moved out along their rows.
void fix_corners(std::span<std::uint8_t> plane, std::size_t columns, int left, int divisor) {
    constexpr int right = 336;
    const auto stored = [](int level) {
        return static_cast<std::uint8_t>(std::clamp(level, 0, 255));
    };
    for (const auto row : {plane.first(columns), plane.last(columns)}) {
        const int first = row[0], inner = row[columns - 2];
        row.front() = stored(first + (row[1] - first) * left / divisor);
        row.back() = stored(inner + (row.back() - inner) * right / divisor);
    }
}

} // namespace

bool CImageSensorIMX314::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    if (!NvmIsInSensor(offset, size) || nvmLoadedWhole_) return true;
    Send({imx::nvm_start(1), imx::pause(2)});
    const bool read = NvmRead(offset, size, Paging::plain);
    nvmLoadedWhole_ = read && size == nvmDataSize_;
    return read;
}

void CImageSensorIMX314::NVMSetMap(std::uint8_t layout) {
    static constexpr NvmMap first = {2, 0, 16, 3, 4, 64, 32, 48, 49, 288};
    static constexpr NvmMap later = {3, 2, 4, 10, 6, 19, 71, 80, 81, 96};
    map_ = layout == 3 ? &first : layout >= 240 ? &later : nullptr;
    if (map_ != nullptr) return;
    const imx::Nvm nvm = Nvm();
    CLogger::Print("IMX314 NVM: 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x\n", nvm[0], nvm[1], nvm[2],
                   nvm[3], nvm[4]);
}

void CImageSensorIMX314::ModuleInfoGet() {
    esRevision_ = TryRead(imx::es_revision).value_or(esRevision_) & 0x0F;
    const std::uint32_t silicon = Read({0x1007});
    if (silicon == 0x10) CLogger::Print("IMX314 Ulvar Identified. ES1 version\n");
    if (silicon == 0x16 && SecondIdRead(Bus()) == chip.id) {
        CLogger::Print("IMX314 Ulvar+ Identified. ES2 selected\n");
        esRevision_ = 3;
    }
    ModuleLoad(static_cast<std::uint8_t>(Read({0x0200})));
}

void CImageSensorIMX314::ModuleLoad(std::uint8_t variant) {
    moduleInfo_->SensorRevision = static_cast<std::uint16_t>(variant << 8 | esRevision_);
    nvmWasRead_ |= NVMDataLoadFromSensor(0, nvmDataSize_);
    NVMSetMap(Nvm()[0]);
    defects_.Reset(220);
    if (map_ == nullptr) return;
    ModuleDecode();
    LoadDefectTable();
}

void CImageSensorIMX314::ModuleDecode() {
    const imx::Nvm nvm = Nvm();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    info.IntegratorByte = nvm[map_->integrator];
    info.IntegratorId = info.IntegratorByte >> 3;
    info.LensId = nvm[map_->lens] >> 5;
    info.IRCFId = nvm[map_->irFilter];
    info.LensIdValid = info.IRCFIdValid = info.LEDIdValid = info.LEDId = 1;
    info.CameraBuild = ConfigurationCode();
    std::copy_n(nvmData_ + map_->serial, sizeof(info.SerialBytes), info.SerialBytes);

    const bool lowByteFirst =
        nvm[0] == 3 || (info.IntegratorByte == 'I' && nvm[map_->configuration] == 'P');
    const std::size_t colors =
        (nvm[map_->colorSelector] & 0x0F) != 0 ? map_->secondColors : map_->colors;
    const auto ratio = [&](int i) -> std::uint16_t {
        return ((lowByteFirst ? nvm.le16(colors + 2 * i) : nvm.be16(colors + 2 * i)) & 0xFFF) << 3;
    };
    info.ColorCal[1] = {ratio(0), ratio(1), ratio(2), ratio(3)};
    info.ColorCalMode = info.CameraBuild != 0;

    getSensorSerialNumString();
    BuildDateFromSerialNumber();
}

int CImageSensorIMX314::getSensorSerialNumString() {
    if (map_ == nullptr) return 1;
    const int result = SerialNumberRead(map_->serial);
    PELLUM_TRACE(debugLevel_, " %s\n", moduleInfo_->SerialNumberString);
    return result;
}

void CImageSensorIMX314::LoadDefectTable() {
    const bool isFirst = (Nvm()[2150] & 7) == 1;
    defects_.Load(Nvm(), std::span(imx314_defects).first(std::size(imx314_defects) - isFirst),
                  {12, 8, 56}, isFirst ? 0 : second_defect_layout);
}

bool CImageSensorIMX314::ShadingRead(std::span<std::uint8_t> grid) {
    if (map_ == nullptr) {
        std::ranges::fill(grid, 0);
        return false;
    }
    const imx::Nvm nvm = Nvm();
    const bool valid = ShadingBlockRead(map_->shading, nvm[0] >= 240, grid);
    // Two builds of one plant were measured wrongly.
    if (nvm[1] == 21 && nvm[map_->integrator] >> 3 == 9 && nvm[map_->moduleType] == 12 &&
        (ConfigurationCode() == 0x4060 || ConfigurationCode() == 0x4080))
        return false;

    const unsigned flags = nvm[map_->shading];
    const unsigned format = (flags & 3) == 3 ? flags >> 2 : 0;
    const std::size_t columns = chip_.shading.columns, cells = columns * chip_.shading.rows;
    for (std::size_t at = 0; at < grid.size(); at += cells) {
        if (format == 3) fix_corners(grid.subspan(at, cells), columns, -164, 172);
        if (format == 4) fix_corners(grid.subspan(at, cells), columns, -62, 274);
    }
    return valid;
}
