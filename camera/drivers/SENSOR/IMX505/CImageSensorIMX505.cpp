#include "camera/drivers/SENSOR/IMX505/CImageSensorIMX505.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/NVMParser/sectioned/CNVMParserDualCamera.h"

#include <algorithm>

namespace {

constexpr imx::PowerSequence::Step super_wide_up[] = {{3}, {2}, {0}, {1}, {8, 2}, {9, 2}};
constexpr imx::PowerSequence::Step super_wide_down[] = {{9, 0, 2}, {8, 0, 2}, {1}, {0}, {2}, {3}};

constexpr float shading_xs_19[] = {0.01f, 0.03f, 0.05f, 0.08f, 0.12f, 0.18f, 0.26f,
                                   0.34f, 0.42f, 0.5f,  0.58f, 0.66f, 0.74f, 0.82f,
                                   0.88f, 0.92f, 0.95f, 0.97f, 0.99f};
constexpr float shading_ys_15[] = {0.01f, 0.03f, 0.06f, 0.1f, 0.14f, 0.26f, 0.38f, 0.5f,
                                   0.62f, 0.74f, 0.86f, 0.9f, 0.94f, 0.97f, 0.99f};

} // namespace

constinit const CImageSensorIMX405::Kind CImageSensorIMX505::kind = {
    .chip =
        [] {
            imx::Chip it = CImageSensorIMX405::chip;
            it.id = 0x505;
            it.address = 0x20;
            it.shading = {19, 15, shading_xs_19, shading_ys_15};
            return it;
        }(),
    .modes = imx405::modes_505,
    .fineIntegration = imx405::fine_505,
    .photoModes = 0b01010011,
    .cutsRows = false,
    .powerOn = {super_wide_up, true, 2},
    .powerOff = {super_wide_down, false, 2}};

CImageSensor* CImageSensorIMX505::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    return Probe<CImageSensorIMX505>(bus, name, parent, module, channel);
}

CImageSensorIMX505::CImageSensorIMX505(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorIMX405(name, parent, bus, module, kind) {}

int CImageSensorIMX505::Start() {
    CLogger::Print("[%u us] %s %d\n",
                   static_cast<unsigned>(IspTimeCodeGet() * 1000 / ISP_TIME_CODES_PER_MS),
                   "StreamingStart", __LINE__);
    return CImageSensorIMX405::Start();
}

// --- the module ----------------------------------------------------------------------------------

void CImageSensorIMX505::ModuleInfoGet() {
    Send({imx::pause(40)});
    RevisionRead();
    if (!nvmWasRead_) delete std::exchange(pNVMParser_, nullptr); // of a memory that was silent
    nvmWasRead_ |= NVMDataLoadFromSensor(0, nvmDataSize_);
    mipiFreqConfigTot_ = static_cast<std::uint16_t>(link_.rates.size());
    agileFreqArrayTot_ = 2;
    if (pNVMParser_ == nullptr) {
        char name[nameSize];
        auto* const parser = CNVMParserDualCamera::IsSupported(NameAppend(name, "NVMV2"), this,
                                                               {nvmData_, nvmDataSize_}, chip_.id);
        pNVMParser_ = parser;
        if (parser != nullptr) hostArea_.Read(*this, 18);
        if (hostArea_.Bytes()) {
            CLogger::Print("Parse syscfg data\n");
            parser->ParseSyscfgData(hostArea_.Bytes().span());
        }
        ModuleInfoGet_New();
    }
    hsOutputLevel_ = DefaultHsOutputLevel();
    std::uint8_t revision = 0;
    if (pNVMParser_ != nullptr && pNVMParser_->GetLSCRevision(&revision) == 0)
        lscVersion_ = revision & 0x1F;
    moduleInfo_->lscVersion = lscVersion_;
}

void CImageSensorIMX505::ModuleInfoGet_New() {
    const imx::Nvm nvm = Nvm();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    if (pNVMParser_ != nullptr) pNVMParser_->UpdateModuleBuildInfo(&info);
    info.ActuatorIdValid = info.FocusIdValid = info.ModuleInfoReserved = 0;
    info.LensIdValid = info.IRCFIdValid = info.LEDIdValid = info.LEDId = info.ColorCalMode = 1;
    info.IntegratorByte = nvm[4044];
    info.SerialBytes[0] = nvm[4045];
    std::copy_n(nvmData_ + 4047, 6, info.SerialBytes + 1);
    sSensorColorCal& ratios = info.ColorCal[1] = {};
    getSensorSerialNumString();
    if (pNVMParser_ != nullptr) {
        pNVMParser_->GetABSColorCal(&ratios.ABG, &ratios.D50BG, &ratios.ARG, &ratios.D50RG);
        pNVMParser_->GetDualColorReCalData(&info.DualColorReCal);
        info.CameraBuild = static_cast<std::uint16_t>(pNVMParser_->GetBuildInfoCameraBuild() << 8 |
                                                      pNVMParser_->GetBuildInfoConfigNumber());
    }
    BuildDateFromSerialNumber();
}

/// Without a parser the module has none.
int CImageSensorIMX505::getSensorSerialNumString() {
    if (pNVMParser_ != nullptr) return SerialNumberOf(*pNVMParser_);
    moduleInfo_->SerialNumberString[0] = 0;
    return 1;
}

int CImageSensorIMX505::GetProjectID() {
    return pNVMParser_ != nullptr
               ? static_cast<std::int8_t>(pNVMParser_->GetBuildInfoCameraProject())
               : 0;
}

int CImageSensorIMX505::GetProjectVer() {
    return pNVMParser_ != nullptr
               ? static_cast<std::int8_t>(pNVMParser_->GetBuildInfoProjectVersion())
               : 0;
}

bool CImageSensorIMX505::ShadingRead(std::span<std::uint8_t> grid) {
    return pNVMParser_ != nullptr && pNVMParser_->GetLSC(grid) != 0;
}

int CImageSensorIMX505::DistCalDataGet(sDistortionCalData* data) {
    return data != nullptr && pNVMParser_ != nullptr
               ? static_cast<int>(pNVMParser_->GetDistortionCalData(data))
               : 1;
}

int CImageSensorIMX505::ExtBaseCalDataGet(sExtBaseCalData* data) {
    return data != nullptr && pNVMParser_ != nullptr && pNVMParser_->GetExtBaseCalData(data) != 0
               ? 0
               : 1;
}

void CImageSensorIMX505::FocusCalibrationDump() {
    std::uint16_t infinity = 0, macro = 0;
    if (pNVMParser_ != nullptr) pNVMParser_->GetAFLimits(&infinity, &macro);
    Outputter()("\n");
    PrintFocusCodes(ProjectLabel(GetProjectID()), infinity, macro);
    Outputter()("\n");
}
