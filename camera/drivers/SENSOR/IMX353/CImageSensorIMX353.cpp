#include "camera/drivers/SENSOR/IMX353/CImageSensorIMX353.h"

#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/drivers/SENSOR/IMX353/IMX353RegSetting.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/system/traits/board_traits.h"

using namespace imx::linked;

CImageSensor* CImageSensorIMX353::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    if (!imx::may_be(module, chip.id) || imx::chip_id(bus, chip.address) != chip.id ||
        !NVMDataAccessible(chip.address, bus))
        return nullptr;
    return imx::create<CImageSensorIMX353>(name, parent, bus, module);
}

CImageSensorIMX353::CImageSensorIMX353(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module,
                                       const imx::Chip* ownChip)
    : CImageSensorIMX343(*ownChip, PDAF::ModA_IMX353_2x1HHC, name, parent, bus, module, false) {
    downsampleX_ = downsampleY_ = 8;
    linkSetting_ = 0x01;
    namesItself_ = true;
}

// --- the module ----------------------------------------------------------------------------------

void CImageSensorIMX353::ModuleDecode() {
    ReadBackListFill();
    if (newLayout_)
        ModuleInfoGet_New();
    else
        ModuleInfoGet_Old(0);
    hsOutputLevel_ = DefaultHsOutputLevel();
    FocusPixelsDecode(pNVMParserDual_);
}

void CImageSensorIMX353::ProcessSet(unsigned int process) {
    moduleInfo_->Process = process;
    CLogger::Print("IMX%x:colorFilterType = %d process = %d\n", chip_.id, 0, process);
}

void CImageSensorIMX353::PrintTableChoice() const {
    for (unsigned int mode = 0; mode < configTot_; ++mode) {
        CLogger::Print("SENSOR_REV: sensorFabID: 0x%x, num: 0x%x\n", FabId(), mode);
        if (&TablesGet() == &imx353::GCN[0])
            CLogger::Print("%s: GCN_198: num: %x\n", "GetRegisterValues", mode);
    }
}

void CImageSensorIMX353::ModuleInfoGet() {
    ModuleLoad();
    ParsersCreate(true);
    if (!IsES1() && !IsProjectGD()) PrintTableChoice();
    ModuleDecode();
    const int project = GetProjectID();
    if (project == 24 || project == 26 || project == 36)
        LoadDefectTable(0, project == 36 ? 36 : 0, 8, 12);
    if (pNVMParserDual_) ProcessSet(3);
}

int CImageSensorIMX353::ExtBaseCalDataSet(sExtBaseCalData* data) {
    if (data != nullptr) pBaseCalData_[0] = *data;
    return DacFromPFL();
}

// --- modes ---------------------------------------------------------------------------------------

const imx::ModeTable& CImageSensorIMX353::ModesAt(unsigned long index) const {
    return IsES1() ? imx353::es1 : index == 1 ? imx353::es2 : imx353::es2_198;
}

/// Those of one board need trims of their own against ripple on the supply.
bool CImageSensorIMX353::IsPsrrModule() const {
    const imx::Nvm nvm = Nvm();
    return camera::board_traits().wide_supply_ripples && nvm[newLayout_ ? 35 : 2] == 15 &&
           nvm[0x3D] == 1 && nvm[0x20] >= 3;
}

const imx343::Tables& CImageSensorIMX353::TablesGet() const {
    using namespace imx353;
    if (IsES1()) return IsProjectGD() ? GD : GC;
    const bool fabY = FabId() == 3;
    const Tables* const tables = !IsProjectGD()   ? (fabY ? GCY : GCN)
                                 : !fabY          ? GDN
                                 : IsPsrrModule() ? GD_PSRR
                                                  : GDY;
    return tables[pixFreqConfig_ == 1];
}

bool CImageSensorIMX353::IsSifrOnGet(unsigned long config) const {
    return config == imx353::sifr_mode;
}

void CImageSensorIMX353::ConfigUpdate(unsigned long number) {
    CImageSensorIMX343::ConfigUpdate(number);
    sifrOn_ = IsSifrOnGet(number);
}

int CImageSensorIMX353::InitSettingsSet(unsigned int number) {
    using imx353::SENSORIMX353_MAX;
    Reset();
    PELLUM_CHECK(ASSERT, number < SENSORIMX353_MAX);
    const imx343::Tables& tables = TablesGet();
    if (!tables.sets.has(number)) return 1;
    const bool patched =
        tables.patchCount != 0 && (tables.version == 0 || ConfigurationCode() >> 8 <= 0x2F);
    Send(CommonList(tables.sets));
    PrintConfigVersion(tables.title, ConfigurationCode(),
                       patched ? tables.patchedVersion : tables.version, number);
    // Project GD has only the faster clock's mode tables; the clock itself is in the common one.
    Send(ModeList(IsProjectGD() && !IsES1() ? imx353::fast : tables.sets, number));
    LinkTimingSend(IsProjectGD() ? 0x10 : 0x02);
    SupplySet(number);
    if (patched) Send(imx343::late_patch(tables.patchCount));
    return InitSettingsFinish();
}

/// The binned modes need more of the analogue supply.
void CImageSensorIMX353::SupplySet(unsigned int number) {
    if (CPowerSupply* const supply = CPowerSupply::Instance())
        supply->MiscOutputSet(ePowerOutputSrc{3}, 0.0f, number == 3 || number == 8, 1);
}

int CImageSensorIMX353::InitSettingsFinish() {
    Send({LinkUpdate(), alpm_enable(alpm_)});
    if (alpm_) Send({link_rate(LinkRateCode(mipiFreqConfig_))});
    ModeReadBack();
    sent_ = scanned_;
    SetHSOutputReg(hsOutputLevel_);
    const int result = Send({{0x5204, 0}});
    CLogger::Print("%s:%s DONE: TS: %f\n", NameGet(), "InitSettingsSet", Seconds());
    return result;
}

std::size_t CImageSensorIMX353::NonImageDataMaxSizeGet(unsigned int config) const {
    return CImageSensorIMX343::NonImageDataMaxSizeGet(config) / 2;
}

void CImageSensorIMX353::ThumbnailGet(unsigned int config, unsigned int* downsampleX,
                                      unsigned int* downsampleY, unsigned long* width,
                                      unsigned long* height) {
    CImageSensorIMX343::ThumbnailGet(config, downsampleX, downsampleY, nullptr, nullptr);
    if (width == nullptr || height == nullptr) return;
    *width = ConfigGet(config)->width / downsampleX_;
    *height = ConfigGet(config)->height / downsampleY_;
}

// --- the link's rate -----------------------------------------------------------------------------

int CImageSensorIMX353::LinkRateSet(unsigned long value) {
    const auto wanted = static_cast<std::uint16_t>(value);
    if (wanted == mipiFreqConfig_) return 0;
    return wanted >= LinkRates().size() && wanted < firstRateCode ? 1 : LinkRateApply(wanted);
}

int CImageSensorIMX353::LinkRateApply(std::uint16_t wanted) {
    mipiFreqConfig_ = wanted;
    alpm_ = wanted != stay_awake;
    const auto rates = LinkRates();
    linkRateOverride_ = wanted < rates.size() ? rates[wanted] : alpm_ ? wanted : 0;
    if (alpm_)
        PrintOverride(linkRateOverride_);
    else
        CLogger::Print("%s: DEBUG Override: ALPM disable\n", "MipiFreqConfigSet");
    if (!isStreaming_) return 0;
    if (alpm_) Queue({link_rate(linkRateOverride_)});
    return Burst({LinkUpdate(), alpm_enable(alpm_)});
}

std::uint64_t CImageSensorIMX353::LinkRate(unsigned long index, const char* caller) const {
    const auto rates = LinkRates();
    const std::size_t count = rates.size();
    const bool overridden = IsRateOverridden();
    if (!overridden && index >= count)
        CLogger::Print("%s: Invalid out of bound index %zi\n", caller, index);
    return std::uint64_t{200'000} *
           (overridden || index >= count ? linkRateOverride_ : rates[index]);
}

unsigned int CImageSensorIMX353::MipiFreqGet(unsigned long index) {
    return static_cast<unsigned int>(LinkRate(index, "MipiFreqGet") / 2);
}

std::uint64_t CImageSensorIMX353::LpdpFreqGet(unsigned long index) {
    return LinkRate(index, "LpdpFreqGet");
}

// --- quiet times ---------------------------------------------------------------------------------

/// The reset has cleared them, whether the second exposure changes or not.
void CImageSensorIMX353::ModeLoaded() {
    SifrSkipRatioSet(sifrOn_);
    ComputeQuietTime(yScanSize_, sifrOn_);
}

unsigned int CImageSensorIMX353::ComputeQuietTime(unsigned int, bool) {
    const unsigned int rows = static_cast<std::uint16_t>(sent_.last - scanned_.first);
    quietTimes_[0] = currentConfig_ <= 2   ? (rows + 73) & ~1u
                     : currentConfig_ <= 4 ? (rows / 2 + 132) & ~3u
                     : currentConfig_ == 5 ? (rows + 140) & ~3u
                                           : (rows + 89) & ~1u;
    UpdateSifrQuietTime();
    return quietTimes_[0];
}

void CImageSensorIMX353::UpdateSifrQuietTime() {
    const unsigned int rows = static_cast<std::uint16_t>(sent_.last - scanned_.first);
    const bool second = IsSifrOnGet(currentConfig_) && sifrOn_;
    quietTimes_[2] = second ? (rows + secondFrameLength_ + 121) & ~1u : 4;
    quietTimes_[3] = second ? (secondFrameLength_ - 128) & ~1u : 4;
    quietTimesPending_ = true;
}

/// What a full bus refuses comes with the next frame.
void CImageSensorIMX353::UpdateQuietTime() {
    if (!quietTimesPending_) return;
    for (std::size_t i = 0; i < quietTimes_.size(); ++i)
        Queue({imx::triple(quiet_time.address + 4 * i, quietTimes_[i])});
    quietTimesPending_ = Burst({}) != SMB_OK;
}
