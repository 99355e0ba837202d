#include "camera/devices/CImageSensor.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/SENSOR/Dummy/CImageSensorDummyCore.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

constexpr std::size_t black_levels = 5;

/// 1: there is no such setting, and the old one stays.
int select(std::uint16_t& setting, unsigned long index, std::uint16_t count) {
    if (index >= count) return 1;
    setting = static_cast<std::uint16_t>(index);
    return 0;
}

void spread(std::span<float> points, float first, float last) {
    const float steps = std::max(static_cast<float>(points.size()) - 1, 1.0f);
    for (std::size_t i = 0; i < points.size(); ++i)
        points[i] = first + static_cast<float>(i) * (last - first) / steps;
}

} // namespace

CImageSensor::CImageSensor(const char* name, CObject* parent, void* base, CSMBusController* bus,
                           unsigned short i2cAddress, const sSensorModuleDeviceData* moduleData,
                           bool fake)
    : CDeviceDriverPeripheral(name, parent, base), moduleDeviceData_(moduleData),
      i2cAddress_(i2cAddress), bFakeSensor_(fake) {
    ioCtrl_ = ioCtrlDefault_ = bus;
    streamInfo_[DATA_IMAGE].available = true;
    moduleInfo_ = pellum::create<sCImageSensorModuleInfo>("moduleInfo");
    if (fake) {
        pFakeSesnorCore_ = pellum::create<CImageSensorDummyCore>("NULL != pFakeSesnorCore",
                                                                 "fakeSensorCore", this);
    }
}

CImageSensor::~CImageSensor() {
    delete pFakeSesnorCore_;
    delete[] nvmData_;
    delete moduleInfo_;
}

int CImageSensor::Info() const {
    const PellumPrinter print = Outputter();
    const float frameTime = OneFrameTimeGet(), readOutTime = ReadOutTimeGet();
    const float clocks = static_cast<float>(totalV_) * totalH_;
    const float frameRate = clocks != 0.0f ? static_cast<float>(mainClock_) / clocks : 0.0f;
    CDeviceDriverPeripheral::Info();
    print("  I2C: %p\n", static_cast<void*>(ioCtrl_));
    print("  Main Clock: %d\n", static_cast<int>(mainClock_));
    print("  TotalH: %d, microsecondPerHLine (us) %f\n", totalH_, MicrosecondPerHLineGet());
    print("  TotalV: %d, OneFrameTime (us) %f\n", totalV_, frameTime);
    print("  ReadOutTime (us): %f, VBlank (us) %f \n", readOutTime, frameTime - readOutTime);
    print("  Frame rate %f, Sensor Temperature %d\n", frameRate, sensorTemperature_);
    print("  NVM data size: %d\n", nvmDataSize_);
    int result = print("  numTestPatterns %d\n", NumTestPatternsGet());
    const sCImageSensorModuleInfo& info = *moduleInfo_;
    if (info.ActuatorIdValid != 0) result = print("  Actuator Id: %d\n", info.ActuatorId);
    if (info.LensIdValid != 0) result = print("  Lens Id: %d\n", info.LensId);
    if (info.IRCFIdValid != 0) result = print("  IRFilter Id: %d\n", info.IRCFId);
    if (info.LEDIdValid != 0) result = print("  LED Id: %d\n", info.LEDId);
    if (info.FocusIdValid != 0) result = print("  Focus Id: %d\n", info.FocusId);
    return result;
}

void CImageSensor::PowerRailUpdate(const sPowerRailInfo* powerRailMap) {
    PELLUM_CHECK(PRE, powerRailMap);
    powerRailMap_ = *powerRailMap;
}

// --- configurations ------------------------------------------------------------------------------

const sSensorModeConfig& CImageSensor::Current() const {
    static constexpr sSensorModeConfig none = {};
    return currentConfig_ == noConfig ? none : *ConfigGet(currentConfig_);
}

void CImageSensor::ImageDataRegionGet(unsigned long config, sBTRect* rawCropRect) {
    PELLUM_CHECK(PRE, rawCropRect != 0);
    const sSensorModeConfig& mode = *ConfigGet(config);
    *rawCropRect = {0, 0, mode.width, mode.height};
}

void CImageSensor::ReadOutOffsetGet(unsigned short* x, unsigned short* y, unsigned long config) {
    const sSensorModeConfig& mode = config == theCurrentConfig ? Current() : *ConfigGet(config);
    *x = mode.xOffset;
    *y = mode.yOffset;
}

bool CImageSensor::ConfigBinningModeGet(unsigned int config) {
    const sSensorModeConfig& mode = *ConfigGet(config);
    return mode.binW != 0 || mode.binH != 0;
}

unsigned int CImageSensor::PixelMaxValueGet(unsigned int config) {
    return (1u << RawPixelCountGet(ConfigGet(config)->rawFormat)) - 1;
}

unsigned int CImageSensor::CreateNewConfig(unsigned char, unsigned short, unsigned short,
                                           unsigned short, unsigned short) {
    PELLUM_ERROR(debugLevel_, "%s: Custom sensor configuration not supported!\n", NameGet());
    return 0xFFFFFFFF;
}

unsigned short CImageSensor::IsContextSwitchRequired(eContextSwitchConfiguration,
                                                     eContextSwitchConfiguration to,
                                                     eContextSwitchConfiguration* next) const {
    *next = to;
    PELLUM_ERROR(debugLevel_, "%s: context switch not implemented|", NameGet());
    return noContextSwitch;
}

int CImageSensor::ContextSwitchStreamingSuspend() { PELLUM_CHECK(ASSERT, 0); }
int CImageSensor::ContextSwitchStreamingResume() { PELLUM_CHECK(ASSERT, 0); }
int CImageSensor::InverseBinningGainFactorSet(unsigned short) { PELLUM_CHECK(ASSERT, 0); }

// --- frequencies ---------------------------------------------------------------------------------

int CImageSensor::ChargePumpFreqConfigSet(unsigned long index) {
    chargePumpFreqConfig_ = static_cast<std::uint16_t>(index);
    return 0;
}

int CImageSensor::MipiFreqConfigSet(unsigned long index) {
    return select(mipiFreqConfig_, index, mipiFreqConfigTot_);
}

int CImageSensor::PixFreqConfigSet(unsigned long index) {
    return select(pixFreqConfig_, index, pixFreqConfigTot_);
}

int CImageSensor::CurrAgileFreqArraySet(unsigned long index) {
    const std::uint16_t before = agileFreqArray_;
    const int result = select(agileFreqArray_, index, agileFreqArrayTot_);
    if (agileFreqArray_ != before) prevAgileFreqArray_ = before;
    return result;
}

// --- exposure ------------------------------------------------------------------------------------

int CImageSensor::AESettingsUpdate(uBTColorEntry16 analogGain, unsigned int exposure,
                                   uBTColorEntry16 digitalGain) {
    PELLUM_MESSAGE(debugLevel_, "%s: AESettingsUpdate %d (%d)", NameGet(), analogGain, exposure);
    if (const int failure = AnalogGainUpdate(analogGain)) return failure;
    if (const int failure = ExposureUpdate(exposure)) return failure;
    return DigitalGainUpdate(digitalGain);
}

int CImageSensor::ExposureTimeUpdate(unsigned int microseconds) {
    return ExposureUpdate(static_cast<unsigned int>(mainClock_ * microseconds / 1'000'000));
}

unsigned int CImageSensor::SensorShutterValueQuery(unsigned int exposure) {
    if (totalH_ == 0) return 0;
    return std::max(exposure / totalH_, 1u) * totalH_;
}

unsigned int CImageSensor::MinEITGet(unsigned int configNum) {
    PELLUM_CHECK_TEXT(PRE, "configNum < configTot", configNum < configTot_);
    return ConfigGet(configNum)->lineLength;
}

unsigned int CImageSensor::MaxIntegrationTimeGet(unsigned int configNum) {
    PELLUM_CHECK_TEXT(PRE, "configNum < configTot", configNum < configTot_);
    const unsigned int fps = ConfigGet(configNum)->maxFps;
    return fps != 0 ? 1'000'000 * unity / fps : 0;
}

int CImageSensor::UpdateHdrRatio(unsigned short ratio) {
    if (!IsHDR()) return 0;
    // An exposure has 10 bits. What a pixel has beyond them is room for the ratio.
    constexpr unsigned exposure_bits = 10;
    const unsigned limit = unity << RawPixelCountGet(Current().rawFormat) >> exposure_bits;
    hdrRatioRequested_ = static_cast<std::uint16_t>(std::min<unsigned>(ratio, limit));
    return 0;
}

unsigned int CImageSensor::HDRConfigGet(unsigned int config, unsigned int, sSensorHDRInfo* info) {
    const sSensorModeConfig& mode = *ConfigGet(config);
    const unsigned int bits = RawPixelCountGet(mode.rawFormat);
    const std::uint32_t white = (1u << bits) - 1;
    *info = {.exposureCount = 0,
             .ratio = unity,
             .pedestal = mode.blackLevel,
             .knee = white,
             .maximum = white};
    return bits;
}

// --- a fake sensor's frames ----------------------------------------------------------------------

void CImageSensor::StreamingStartSimulate() {
    if (pFakeSesnorCore_ == nullptr) return;
    pFakeSesnorCore_->FrameRateSet(Current().maxFps); // slower frames would count as missing
    pFakeSesnorCore_->StreamingStart();
}

void CImageSensor::StreamingStopSimulate() {
    if (pFakeSesnorCore_ != nullptr) pFakeSesnorCore_->StreamingStop();
}

void CImageSensor::AttachSema(SEMA frameStart, SEMA frameEnd, SEMA dmaDone) {
    if (pFakeSesnorCore_ != nullptr) pFakeSesnorCore_->AttachSema(frameStart, frameEnd, dmaDone);
}

// --- the calibration of a module that has none ---------------------------------------------------

void CImageSensor::StaticDefectTableGet(unsigned int, sCImageSensorStaticDefecTableInfo* table,
                                        unsigned int* count, sCIspStaticDPCData*) const {
    PELLUM_CHECK(PRE, table != 0);
    *table = {};
    if (count != nullptr) *count = 0;
}

void CImageSensor::PerModuleLSCInfoGet(unsigned char* numXGrid, unsigned char* numYGrid,
                                       unsigned short* numBytes) {
    PELLUM_CHECK(PRE, numXGrid != 0);
    PELLUM_CHECK(PRE, numYGrid != 0);
    PELLUM_CHECK(PRE, numBytes != 0);
    *numBytes = *numXGrid = *numYGrid = 0;
}

void CImageSensor::PerModuleLSCGet(unsigned char* valid, unsigned char* lsc, float*, float*) {
    PELLUM_CHECK(PRE, lsc != 0);
    PELLUM_CHECK(PRE, valid != 0);
    *valid = 0;
}

void CImageSensor::PerModuleComputeUniformLSCGridPos(unsigned char nx, unsigned char ny, float x0,
                                                     float x1, float y0, float y1, float* xs,
                                                     float* ys) {
    if (xs == nullptr || ys == nullptr) return;
    spread({xs, nx}, x0, x1);
    spread({ys, ny}, y0, y1);
}

void CImageSensor::PDAFInfoGet(unsigned int, PDAF::Sensor* pPDAFSensor) const {
    PELLUM_CHECK(PRE, pPDAFSensor != 0);
    *pPDAFSensor = {};
}

int CImageSensor::FPDCGet(sCIspCmdChSensorFPDCGet* command) {
    if (command == nullptr) return 1;
    *command = {};
    return 0;
}

void CImageSensor::ReadBlackLevel(int* levels, int* second, bool, bool, bool) {
    std::fill_n(levels, black_levels, 0);
    std::fill_n(second, black_levels, 0);
}

void CImageSensor::ReadEVMBlackLevel(int* levels, bool, bool) {
    std::fill_n(levels, black_levels, 0);
}

void CImageSensor::PFLToDacGet(float* slope, float* residual, float* offset) {
    *slope = pflToDac_.slope;
    *residual = pflToDac_.residual;
    *offset = pflToDac_.offset;
}

void CImageSensor::GetBasicModuleInfo(bool* a, bool* b, eSensorType* type, bool* c) {
    *a = *b = *c = false;
    *type = {};
}
