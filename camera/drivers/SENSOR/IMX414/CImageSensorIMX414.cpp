// Probe, modes, exposure and streaming.

#include "camera/drivers/SENSOR/IMX414/CImageSensorIMX414.h"

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/RegisterBlock.h"
#include "camera/drivers/sensor_control.h"

#include <algorithm>

using namespace imx::linked;

namespace {

constexpr imx::PowerSequence::Step imx414_up[] = {{3}, {2}, {0}, {1}, {8}, {9, 2}};
constexpr imx::PowerSequence::Step imx414_down[] = {{9, 0, 2}, {8, 0, 2}, {1}, {0}, {2}, {3}};
constexpr imx::Field identity{0xFFC7, 2}, silicon{0xFFCE};

/// In step with a follower.
constexpr imx::Write leader[] = {{0x0108, 2}, {0x0660, 4}, {0x0658, 0}, {0x0659, 7}, {0x06C0, 1},
                                 {0x06C1, 0}, {0x06C2, 1}, {0x06C5, 0}, {0x06C6, 0}, {0x06C7, 0},
                                 {0x06C8, 0}, {0x06C9, 0}, {0x06CA, 0}, {0x06CB, 1}, {0x06CC, 0},
                                 {0x06CD, 0}, {0x06CE, 0}, {0x06CF, 5}, {0x0672, 1}};

constexpr unsigned first_patch = 424;

} // namespace

constinit const imx414::Kind CImageSensorIMX414::kind = {.name = "IMX414",
                                                         .chip =
                                                             imx414::chip_of(0x414, 3392, 2324, 1),
                                                         .modes = imx414::modes_414,
                                                         .link = imx414::link_414,
                                                         .powerOn = {imx414_up, true, 5},
                                                         .powerOff = {imx414_down, false, 2},
                                                         .margin = 16,
                                                         .fineIntegration = {1384, 1384},
                                                         .pixelClock = 820'800'000,
                                                         .pumps = imx414::IMX414_ChargePump_Freq,
                                                         .pump = 2,
                                                         .sleepsByDefault = false,
                                                         .registers = 395,
                                                         .training = {10, 2},
                                                         .listTime = 0,
                                                         .entryTime = 25'000,
                                                         .clockTime = 20,
                                                         .nvmCorrection = 0x29,
                                                         .nvmPolls = 20,
                                                         .nvmPause = 0,
                                                         .defectsAt = 3584};

CImageSensor* CImageSensorIMX414::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long channel) {
    imx::ProbePower power(channel, kind.powerOn, kind.powerOff);
    if (!Answers(bus, module, kind)) return nullptr;
    const auto generation = imx::read_field(bus, kind.chip.address, silicon);
    if (!generation) return nullptr;
    if (*generation != 1)
        return power.HandOver(imx::create<CImageSensorIMX414>(name, parent, bus, module));
    const auto known = Identify(bus, kind.chip.address, CImageSensorIMX414ES2::revisions);
    if (!known) return nullptr;
    return power.HandOver(imx::create<CImageSensorIMX414ES2>(name, parent, bus, module, *known));
}

bool CImageSensorIMX414::Answers(CSMBusController* bus, const sSensorModuleDeviceData* module,
                                 const imx414::Kind& kind) {
    const imx::Chip& chip = kind.chip;
    if (!imx::may_be(module, chip.id)) {
        CLogger::Print("%s: Invalid Sensor ID: 0x%x\n", kind.name, module->sensorId);
        return false;
    }
    if (imx::chip_id(bus, chip.address, identity) != chip.id) return false;
    constexpr imx::Write nvm_open[] = {
        {0x0510, 0}, {0x0500, 0}, {0x0101, 0}, {0xE002, 0}, {0xE000, 1}};
    if (imx::run_script(bus, chip.address, nvm_open) == SMB_OK) return true;
    CLogger::Error("ERR: ", __FILE__, __LINE__, "Sensor NVM Data not accessible\n");
    return false;
}

CImageSensorIMX414::CImageSensorIMX414(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module,
                                       const imx414::Kind& ownKind)
    : CImageSensorSifr(ownKind.chip, ownKind.link, name, parent, bus, module, false),
      kind_(ownKind), sets_(sSensorRegCfgPtrs::alike(ownKind.modes, 0, ownKind.modes.modes.size(),
                                                     ownKind.registers)) {
    configTot_ = kind_.modes.modes.size();
    integrationMargin_ = kind_.margin;
    mipiFreqConfigTot_ = static_cast<std::uint16_t>(link_.rates.size());
    chargePumpFreqConfigTot_ = static_cast<std::int16_t>(kind_.pumps.size());
    chargePumpFreqConfig_ = kind_.pump;
    downsampleX_ = downsampleY_ = 8;
    secondLengthMask_ = 0x3FFFF;
    alpm_ = kind_.sleepsByDefault;
    streamInfo_[DATA_IMAGE].available = true;
}

// --- reset and streaming -------------------------------------------------------------------------

/// Cameras from the fifth on have no reset line of their own.
void CImageSensorIMX414::HWReset() {
    constexpr std::uint64_t lines = 4;
    if (channel_ >= lines) return;
    const RegisterBlock control(sensor_control);
    const std::uint32_t line = CBoardServices::GetDeviceSensorResetMap(channel_);
    control.write(line, 0);
    Send({imx::pause(2)});
    control.write(line, sensor_pin_high);
    Send({imx::pause(60)});
}

void CImageSensorIMX414::PatchSend(std::size_t count) {
    constexpr unsigned window = 0x8000;
    Send(imx::RegisterList(window, count));
    Send({imx::pause(25)});
    hasBootBegun_ = true; // a sensor with keys refuses the patch, and must be reset before it boots
    isStreaming_ = false;
}

int CImageSensorIMX414::Reset() {
    PELLUM_MESSAGE(debugLevel_, "IMX414 ES1: %s\n", "Reset");
    HWReset();
    PatchSend(first_patch);
    return 0;
}

int CImageSensorIMX414::Standby(bool enable) {
    if (!isStreaming_) return 1;
    PELLUM_MESSAGE(debugLevel_, "%s: en: %x\n", "Standby", enable);
    Send({imx::mode_select(!enable)});
    return 0;
}

int CImageSensorIMX414::StreamingStart() {
    ForgetGains();
    isStreaming_ = true;
    if (syncRole_ == 1)
        Send(leader);
    else
        Queue({{0x0108, syncRole_ == 2 ? 3 : 0}});
    if (syncRole_ == 1 && LeadsByRegister()) Send({{0x0658, 2}});
    IMX_MUST_SUCCEED(ASSERT, Burst({}));
    Send({imx::mode_select(1)});
    if (pendingPattern_ != noPattern)
        TestPatternSet(std::exchange(pendingPattern_, noPattern), true);
    Send({imx::word(0x012C, 0x0101)});
    return 0;
}

int CImageSensorIMX414::StreamingStop() {
    Send({imx::mode_select(0)});
    isStreaming_ = false;
    return TryRead({0x1304, 4}) ? SMB_OK : SMB_FAILED;
}

// --- modes ---------------------------------------------------------------------------------------

bool CImageSensorIMX414::IsSifrOnGet(unsigned long config) const {
    const bool hasOneMore = Is514() || &Modes() == &imx414::modes_414;
    return config == 4 || config == 6 || (config == 5 && hasOneMore);
}

void CImageSensorIMX414::ConfigUpdate(unsigned long number) {
    CImageSensorSifr::ConfigUpdate(number);
    sifrSkipRatio_ = sifrOn_ = IsSifrOnGet(number);
}

int CImageSensorIMX414::ConfigSet(unsigned long number) {
    ConfigUpdate(number);
    InitSettingsSet(Mode().index);
    if (isLocked_) return 1;
    ReadOutSizeSet(false, 0, 0, 0, 0, false);
    OutputSizeSet(Mode().width, Mode().height);
    return 0;
}

int CImageSensorIMX414::InitSettingsSet(unsigned int set) {
    PELLUM_CHECK_TEXT(ASSERT, "0", sets_.has(set));
    ModeLoad(set);
    return isLocked_ ? 1 : LinkSettingsSend();
}

void CImageSensorIMX414::ModeLoad(unsigned int set) {
    Reset();
    PrintConfigVersion("IMX414 ES1 Sensor", moduleInfo_->CameraBuild, 0x00'01'04, set);
    ListSend(set);
}

void CImageSensorIMX414::ListSend(unsigned int set) {
    const sSensorModeConfig& mode = Modes().modes[set];
    Send(ModeList(sets_, set)
             .add({{0x0170, mode.binW}, {0x0171, mode.binH}, {0x018A, IsSifrOnGet(set) ? 4 : 0}})
             .add_pixel_clock(mode.pixClk));
}

void CImageSensorIMX414::SifrSkipRatioSet(unsigned int ratio) {
    if (ratio > 1) return;
    sifrSkipRatio_ = ratio;
    sifrOn_ = ratio != 0;
}

unsigned short
CImageSensorIMX414::IsContextSwitchRequired(eContextSwitchConfiguration from,
                                            eContextSwitchConfiguration to,
                                            eContextSwitchConfiguration* next) const {
    const bool isKnown = (from == 0 && to == 4) || (from == 4 && to == 0);
    *next = isKnown ? to : from;
    return isKnown ? static_cast<unsigned short>(currentConfig_) : noContextSwitch;
}

std::size_t CImageSensorIMX414::NonImageDataMaxSizeGet(unsigned int config) const {
    return IsSifrOnGet(config) ? 2 * ThumbnailPixels(*ConfigGet(config)) : 0;
}

// --- exposure and gains --------------------------------------------------------------------------

unsigned int CImageSensorIMX414::FineIntegrationGet(unsigned int config) const {
    const auto modes = Modes().modes;
    return config < modes.size() ? kind_.fineIntegration[imx::is_binned(modes[config])] : 0;
}

unsigned int CImageSensorIMX414::CoarseLines(unsigned int totalV, unsigned int exposure,
                                             unsigned int) const {
    const unsigned int room = totalV - std::min<unsigned int>(totalV, integrationMargin_);
    return std::clamp(std::min(room, exposure / totalH_), 2u, maxCoarse_) & ~1u;
}

unsigned int CImageSensorIMX414::QueueExposure(unsigned int totalV, unsigned int exposure) {
    const unsigned int lines = CoarseLines(totalV, exposure, 2);
    Queue({registers_.exposure(lines)});
    return lines;
}

/// A frame whose second exposure keeps its place sends none.
void CImageSensorIMX414::QueueSecond(unsigned int totalV, unsigned int secondTotalV,
                                     unsigned int second) {
    if (second == 0) return;
    Queue({second_exposure(CoarseLines(totalV, second, 2))});
    if (secondTotalV != 0) Queue({second_frame_length(secondTotalV & secondLengthMask_)});
}

imx::Write CImageSensorIMX414::SkipRatioWrite() const {
    return {0x018A, sifrSkipRatio_ == 1 ? 4 : 0};
}

namespace {

constexpr imx::Field second_digital{0x0192, 2};
constexpr int largest_digital_gain = 4095;

} // namespace

int CImageSensorIMX414::DigitalGainUpdate(uBTColorEntry16 gain) {
    return DigitalGainUpdate(gain, sifrOn_ ? gain : 0);
}

int CImageSensorIMX414::DigitalGainUpdate(uBTColorEntry16 gain, uBTColorEntry16 second) {
    Queue({registers_.digitalGain(std::min<int>(gain, largest_digital_gain))});
    if (second != 0) Queue({second_digital(std::min<int>(second, largest_digital_gain))});
    return Trigger(I2C_UPDATE_DIGITAL_GAIN);
}

// --- what it measures ----------------------------------------------------------------------------

float CImageSensorIMX414::SensorTemperatureReadGet() {
    if (const auto reading = TryRead({0x012E, 2}))
        temperature_ = static_cast<float>(*reading * 105.0 / 2047.0 - 10.0);
    return temperature_;
}

void CImageSensorIMX414::ReadBlackLevel(int* levels, int* second, bool total, bool colors,
                                        bool readSecond) {
    ReadLevels({{0x0400}, {0x0404}}, levels, total, colors);
    ReadLevels({{0x04B5, 3}, {0x04DD, 4, true}}, second, readSecond, readSecond);
}
