// The module's memory, which can be read once the sensor has booted, and what it says.

#include "camera/drivers/SENSOR/IMX414/CImageSensorIMX414.h"

#include "pellum/link/CEnvironment.h"

#include <algorithm>

namespace {

constexpr std::uint8_t with_actuator = 18; ///< in the modules' flags
constexpr std::size_t colour_filter = 5065;
constexpr std::uint8_t first_with_border = 24; ///< of the shading's headers

} // namespace

bool CImageSensorIMX414::NVMDataLoadFromSensor(unsigned int offset, unsigned int size) {
    if (!NvmIsInSensor(offset, size) || nvmLoadedWhole_) return true;
    if (isStreaming_) return false;
    std::uint32_t camFWArg2 = 0;
    CEnvironment::instance->BootArg(0, &camFWArg2);
    if (Is514()) HWReset();
    if (BootSequence(0) == 0) return false; // locked, it shows nothing that could be relied on
    Send({{0x0510, 0}, {0x0500, 0}, {0x0101, 0}, imx::pause(Is514() ? 200 : 0)});

    constexpr unsigned start = 0xE000, window = 0xE004;
    constexpr imx::Field status{0xE001};
    Send({{0xE100, kind_.nvmCorrection}, {0xE002, 0}, {start, 1}});
    for (int i = 0; i < kind_.nvmPolls; ++i) {
        const std::uint32_t StatByte = Read(status);
        if ((StatByte & 1) != 0) break;
        CLogger::Print("%s Error NVM Read: StatByte: 0x%x, i=%d\n", kind_.name, StatByte, i);
        Send({imx::pause(kind_.nvmPause)});
    }
    std::uint8_t header[4];
    Read(window, header);
    if (!Is514())
        CLogger::Print("NVM Header %02x %02x %02x %02x eccReg = 0x%02x\n", header[0], header[1],
                       header[2], header[3], 0x21);
    if ((camFWArg2 & 4) != 0) CLogger::Print("ECC_OFF camFWArg2 (%x): 0x%x\n", chip_.id, camFWArg2);
    Send({{start, 1}, imx::pause(2)});
    return offset >= imx414::nvm_size ||
           NvmRead(offset, std::min(size, imx414::nvm_size - offset), Paging::plain);
}

std::optional<imx414::Places> CImageSensorIMX414::PlacesFind() const {
    const imx::Nvm nvm = Nvm();
    if (nvm[512] == 0xF2 || nvm[512] == 0xF3) return imx414::places_414;
    CLogger::Print("IMX414 NVM: 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x\n", nvm[512], nvm[513],
                   nvm[514], nvm[515], nvm[516]);
    return std::nullopt;
}

/// A module with an unknown layout gives nothing but what the board says.
void CImageSensorIMX414::ModuleInfoGet() {
    nvmWasRead_ |= NVMDataLoadFromSensor(0, nvmDataSize_);
    hsOutputLevel_ = DefaultHsOutputLevel();
    defects_.Reset(500);
    places_ = PlacesFind();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    info.LEDIdValid = info.LEDId = 1; // its light is looked for before it can boot
    if (!places_) return;

    const imx::Nvm nvm = Nvm();
    const bool hasActuator = places_->flags != 0 && nvm[places_->flags] == with_actuator;
    info.IntegratorByte = nvm[places_->build];
    info.IntegratorId = info.IntegratorByte >> 3;
    info.ActuatorIdValid = info.FocusIdValid = hasActuator;
    info.ActuatorId = hasActuator ? nvm[places_->actuator] >> 5 : 0;
    info.FocusId = hasActuator ? 0x57AF : 0;
    info.LensIdValid = info.IRCFIdValid = 1;
    info.LensId = nvm[places_->lens] >> 5;
    info.IRCFId = nvm[places_->filter] >> 5;
    const std::size_t colours = places_->colours[(nvm[places_->colourChoice] & 0x0F) != 0];
    const auto ratio = [&](int i) -> std::uint16_t {
        return (nvm.be16(colours + 2 * i) & 0xFFF) << 3;
    };
    info.ColorCal[1] = {ratio(0), ratio(1), ratio(2), ratio(3)};
    info.CameraBuild = nvm.be16(places_->code);
    info.ColorCalMode = info.CameraBuild != 0;
    std::copy_n(nvmData_ + places_->serial, sizeof(info.SerialBytes), info.SerialBytes);
    getSensorSerialNumString();
    BuildDateFromSerialNumber();

    const imx::DefectOrigin origin = {
        .columnBits = 12,
        .column = 8,
        .row = 16,
        .windowColumn = Is514() ? 0 : imx414::IMX414_ConfigsV6[0].xOffset,
        .windowRow = Is514() ? 0 : imx414::IMX414_ConfigsV6[0].yOffset};
    defects_.Load(nvm, imx414::defects, origin, kind_.defectsAt);
    if (!Is514()) defects_.Load(nvm, imx414::late_defects, origin);

    const std::uint8_t shading = nvm[places_->shading];
    const int colorFilterType = nvm[colour_filter] >> 3 & 7;
    info.Process = colorFilterType < 3 ? 4 : 5;
    info.lscVersion = lscVersion_ = shading >> 2;
    if (!Is514())
        sets_.table = shading < first_with_border ? &imx414::early_modes_414 : &imx414::modes_414;
    CLogger::Print("%s:colorFilterType = %d process = %d lsc %x\n", kind_.name, colorFilterType,
                   info.Process, lscVersion_);
}

int CImageSensorIMX414::getSensorSerialNumString() {
    if (!places_) return 1;
    const int result = SerialNumberRead(places_->serial);
    PELLUM_MESSAGE(debugLevel_, " %s\n", moduleInfo_->SerialNumberString);
    return result;
}

/// The factory couldn't measure the outermost points of the first modules with an actuator: they
/// continue what is beside them.
bool CImageSensorIMX414::ShadingRead(std::span<std::uint8_t> grid) {
    struct Point {
        std::uint8_t row, column;
    };
    static constexpr struct {
        Point outer, inner;
    } continued[] = {{{0, 0}, {1, 1}},   {{0, 1}, {1, 1}},    {{0, 13}, {1, 13}},
                     {{0, 14}, {1, 13}}, {{1, 0}, {1, 1}},    {{1, 14}, {1, 13}},
                     {{9, 0}, {9, 1}},   {{9, 14}, {9, 13}},  {{10, 0}, {9, 1}},
                     {{10, 1}, {9, 1}},  {{10, 13}, {9, 13}}, {{10, 14}, {9, 13}}};
    if (!places_) return false;
    const bool valid = ShadingBlockRead(places_->shading, true, grid);
    const imx::Nvm nvm = Nvm();
    if (nvm[places_->shading] >> 2 != 1 || nvm[places_->flags] != with_actuator) return valid;
    const std::size_t columns = Shading().columns, plane = grid.size() / 4;
    for (std::size_t start = 0; start < grid.size(); start += plane)
        for (const auto& [outer, inner] : continued) {
            std::uint8_t& cell = grid[start + outer.row * columns + outer.column];
            cell = static_cast<std::uint8_t>(
                std::clamp(2 * cell - grid[start + inner.row * columns + inner.column], 0, 255));
        }
    return valid;
}
