#include "camera/drivers/FOCUS/CAutoFocusROHM64293.h"

#include "arch/saturate.h"
#include "camera/devices/CImageSensor.h"
#include "camera/drivers/FOCUS/height.h"
#include "camera/drivers/FOCUS/position/chips.h"
#include "camera/drivers/FOCUS/report.h"
#include "camera/drivers/FOCUS/transfers.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <cmath>

namespace {

using focus::byte, focus::word, focus::z;

constexpr std::uint16_t plain_module = 0x47, telling_module = 0x57;

constexpr focus::Chip rohm64293 = {.driver = "CAutoFocusROHM64293",
                                   .id = 0x64293,
                                   .address = 0x0C,
                                   .min = 132,
                                   .max = 732,
                                   .rampStep = 2,
                                   .rampStepTime = 1'000'000,
                                   .calibration = {3.2f, 0.11730205f, 2700, 120}};

/// Command words. A code has ten bits, the reference position eight.
namespace command {
enum : std::uint16_t {
    standby = 0x5000,
    move = 0xD000,
    reference = 0xD800,
    resonance = 0xE002,
    wake_up = 0xF821
};
/// Single bytes: the chip answers who it is, until it is told to stop that.
enum : std::uint8_t { identify = 0xC0, identified = 0x00 };
} // namespace command
constexpr std::uint8_t rohm64293_identity = 0x0C;

constexpr int whole_travel = 1023;
constexpr std::uint32_t ramp_delay = 1'000'000, softened_ramp = 33'333'000; // ns

float told(float value, float usual) { return value != 0 ? value : usual; }

} // namespace

CAutoFocusDevice* CAutoFocusROHM64293::IsAttached(CSMBusController* ioCtrl, const char* name,
                                                  CObject* parent,
                                                  const sCImageSensorInfo* sensorInfo,
                                                  unsigned long) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    const sCImageSensorModuleInfo& module = sensorInfo->moduleInfo;
    if (module.FocusId != plain_module && module.FocusId != telling_module) return nullptr;
    const auto tell = [ioCtrl](std::uint8_t value) {
        return focus::send(*ioCtrl, rohm64293.address, byte(focus::no_register, value).awaited());
    };
    if (tell(command::identify) != 0) return nullptr;
    const auto answer = focus::read(*ioCtrl, rohm64293.address, focus::no_register, 2);
    CAutoFocusDevice* hFocus = nullptr;
    if (answer && (*answer & 0xFF) == rohm64293_identity) {
        hFocus = pellum::create<CAutoFocusROHM64293>("hFocus != 0", name, parent, ioCtrl, module);
    }
    tell(command::identified);
    return hFocus;
}

CAutoFocusROHM64293::CAutoFocusROHM64293(const char* name, CObject* parent,
                                         CSMBusController* ioCtrl,
                                         const sCImageSensorModuleInfo& module)
    : CAutoFocusOpenLoop(name, parent, ioCtrl, rohm64293), coil_(focus::rohm64293_position),
      optics_(focus::rohm64293_position) {
    constexpr std::uint16_t usual_reference = 0x80, highest_reference = 0xFF;
    apsModeFlag_ = 1;
    currentDac_ = 384;
    peakInfDown_ = infDown_ = minPosition_;
    peakMacroUp_ = maxPosition_;
    macroUp_ = 1023;
    const bool tells = module.FocusId == telling_module;
    if (tells) {
        // A blank memory counts as valid, too, but a lens can't rest at full current.
        const bool hasReference = module.ChartWordValid != 0 && module.ChartWord != 0;
        referencePos_ = static_cast<std::uint8_t>(
            hasReference ? std::min(module.ChartWord, highest_reference) : usual_reference);
        vcmResFreq_ = told(module.VCMResonantFreqValid != 0 ? module.VCMResonantFreqInHz : 0, 83);
        const focus::Calibration& usual = rohm64293.calibration;
        vcmSensitivity_um_per_mA_ = told(module.VCMSensitivity, usual.sensitivity);
        sfr_inf_ChartDistance_mm_ = told(module.SFRChartDistanceInf, usual.infinityChart);
        sfr_macro_ChartDistance_mm_ = told(module.SFRChartDistanceMacro, usual.macroChart);
        peakInfDown_ = module.VCMInfUpPeak;
        peakMacroUp_ = module.VCMMacroDownPeak;
    }
    CLogger::Print("refPos set to 0x%x\n", referencePos_);
    CLogger::Print("vcmResFreq set to %f\n", static_cast<double>(vcmResFreq_));
    enableISRC_ = isrcByModule_ = tells;
}

void CAutoFocusROHM64293::SessionBegin() {
    CAutoFocusOpenLoop::SessionBegin();
    enableISRC_ = isrcByModule_;
}

int CAutoFocusROHM64293::Info() const {
    const focus::Report report(Outputter());
    CAutoFocusDevice::Info();
    report("camera project", data_.CameraProject);
    report("enableISRC", enableISRC_);
    report("modeSelect", Mode() >> 8);
    report("referencePos", referencePos_);
    report("vcmResFreq(Hz)", vcmResFreq_);
    report("Gravity", gravity_.value_or(0));
    report.Title("CAutoFocusROHM64293::VCM Calibration Data: \n");
    report("aps_vcm_c_mAum", data_.aps_vcm_c_mAum);
    report("aps_vcm_c_ummA", data_.aps_vcm_c_ummA);
    report("aps_vcm_down_c_mAum", data_.aps_vcm_down_c_mAum);
    report("aps_vcm_down_c_ummA", data_.aps_vcm_down_c_ummA);
    report("linear_Top_Delta_DAC, linear_Bottom_Delta_DAC", data_.linear_Top_Delta_DAC,
           data_.linear_Bottom_Delta_DAC);
    report("linear_Top_Delta_down_DAC, linear_Bottom_Delta_down_DAC", data_.ApsDownWord1,
           data_.ApsDownWord0);
    report("End stops facing up, zPos", data_.aps_bottomEndStop_zPos, data_.aps_topEndStop_zPos);
    report("End stops facing down, zPos", data_.aps_down_bottomEndStop_zPos,
           data_.aps_down_topEndStop_zPos);
    report("Peaks, infinity down and macro up", peakInfDown_, peakMacroUp_);
    return 0;
}

// --- codes ---------------------------------------------------------------------------------------

unsigned CAutoFocusROHM64293::WordOf(std::uint16_t code) const {
    return command::move | Mode() | code;
}

int CAutoFocusROHM64293::Drive(std::uint16_t code) {
    const int err = Send(word(WordOf(code)));
    if (err != 0) return err;
    currentDac_ = code;
    isDriven_ = true;
    return 0;
}

void CAutoFocusROHM64293::DriveAnew(int code) {
    const std::uint16_t held = Code(static_cast<unsigned>(std::max(code, 0)));
    if (!isDriven_ || held != currentDac_) Drive(held);
}

int CAutoFocusROHM64293::MoveToPosition(unsigned short position) {
    if (const int err = Drive(CodeOf(position))) return err;
    currentPosition_ = Position(position);
    LogMove(WordOf(currentDac_));
    return 0;
}

int CAutoFocusROHM64293::NativeFocusLimitsSet(unsigned short min, unsigned short max) {
    CAutoFocusDevice::NativeFocusLimitsSet(min, max);
    infDown_ = minPosition_;
    macroUp_ = maxPosition_;
    return 0;
}

int CAutoFocusROHM64293::FocusISRCEnableSet(bool on) {
    enableISRC_ = on; // the next command says so
    return 0;
}

void CAutoFocusROHM64293::SoftwareSlewRateControlConfigGet(
    CAutoFocusSoftwareSlewRateConfigGet* config, bool towardInfinity) {
    CAutoFocusDevice::SoftwareSlewRateControlConfigGet(config, towardInfinity);
    if (enableISRC_) {
        config->vcmStepSize = 1;
        config->vcmStepDelay = 16'667;
        config->slrLandingLimit = towardInfinity ? FOCUS_POS_INFINITY : FOCUS_POS_MACRO;
        config->maxStep = 170;
    } else {
        config->vcmStepSize = config->rate = 4;
        config->vcmStepDelay = 1900;
        config->slrStepDelay = 700;
        config->stepControl = 1;
        config->maxStep = 6;
    }
}

// --- rest ----------------------------------------------------------------------------------------

int CAutoFocusROHM64293::Standby(bool enter) {
    const int err = enter && IsParked() ? Rest() : CAutoFocusOpenLoop::Standby(enter);
    if (err == 0) isDriven_ = false;
    return err;
}

int CAutoFocusROHM64293::Wake() {
    constexpr int most = 31;
    const int period = arch::saturate<int>(vcmResFreq_ * 20 / 100 - 9 + 0.5f);
    const focus::Write words[] = {
        word(static_cast<unsigned>(command::resonance | std::clamp(period, 0, most) << 3)),
        word(command::reference | referencePos_), word(command::wake_up)};
    return Send(words);
}

int CAutoFocusROHM64293::Park() {
    const int err = currentDac_ != ParkCode() ? Drive(ParkCode()) : 0;
    return err != 0 ? err : Rest();
}

int CAutoFocusROHM64293::Rest() { return Send(word(command::standby | Mode() | ParkCode())); }

bool CAutoFocusROHM64293::Approach(std::uint16_t code) {
    const int step = enableISRC_ ? whole_travel : standbyConfig_;
    Drive(
        static_cast<std::uint16_t>(std::clamp<int>(code, currentDac_ - step, currentDac_ + step)));
    return currentDac_ == code;
}

bool CAutoFocusROHM64293::InfinityToStandby(unsigned int* delay) {
    RequireInfinity();
    *delay = ramp_delay;
    if (currentDac_ != ParkCode()) return Approach(ParkCode());
    Standby(true);
    return true;
}

bool CAutoFocusROHM64293::StandbyToInfinity(unsigned int* delay) {
    *delay = ramp_delay;
    const std::uint16_t infinity = Code(minPosition_);
    if (currentDac_ == infinity) return true;
    Approach(infinity);
    return false;
}

unsigned int CAutoFocusROHM64293::InfinityToStandbyDelayGet() {
    return enableISRC_ ? softened_ramp : CAutoFocusOpenLoop::InfinityToStandbyDelayGet();
}

// --- heights -------------------------------------------------------------------------------------

void CAutoFocusROHM64293::APSCalibrationDataSet(const sApsCalData* data) {
    data_ = *data;
    coil_.Calibrate(data_);
    coil_.Turn(gravity_.value_or(0));
    const focus::Calibration& usual = rohm64293.calibration;
    sfr_inf_ChartDistance_mm_ = told(data_.AFCalDistanceInf, usual.infinityChart);
    sfr_macro_ChartDistance_mm_ = told(data_.AFCalDistanceMacro, usual.macroChart);
    peakInfDown_ = data_.infdPeak;
    peakMacroUp_ = data_.mcupPeak;
    neutralPosition_ = static_cast<std::uint32_t>(z(data_.aps_vcm_c_ummA[0]));
    gravitySag_ = static_cast<std::uint32_t>(
        z(std::fabs(data_.aps_vcm_c_ummA[0] - data_.aps_vcm_down_c_ummA[0]) / 2));
    const int zero = focus::rohm64293_position.zeroCode;
    const focus::Stops range = coil_.Search(minPosition_ - zero, maxPosition_ - zero);
    linearBottom_ = linearGCOLBottom_ = static_cast<std::uint32_t>(z(range.bottom));
    linearTop_ = linearGCOLTop_ = static_cast<std::uint32_t>(z(range.top));
    eflTemperatureCoe_ = optics_.perDegree = data_.EFL_Model_Temp_COE;
    APSGetFocusOffset();
}

int CAutoFocusROHM64293::UpdateZGravity(float gravity, bool) {
    if (gravityZOverride_) gravity = gravityZOverrideValue_;
    gravityZOverrideActive_ = false;
    gravity = std::clamp(gravity, -1.0f, 1.0f);
    if (std::isnan(gravity) || gravity == gravity_) return 0;
    gravity_ = gravity;
    coil_.Turn(gravity);
    return 0;
}

int CAutoFocusROHM64293::Height(int code) const { return z(coil_.HeightOf(code)); }

void CAutoFocusROHM64293::GetOLTargetPosition(short code, int* height, float) {
    *height = Height(code);
}

void CAutoFocusROHM64293::ApsGetRawSensorMeasurement(short* west, short* east, int* resistance,
                                                     bool) {
    *west = *east = 0;
    *resistance = 0;
}

void CAutoFocusROHM64293::APSGetRawActuatorValue(short* Bz) {
    PELLUM_CHECK_TEXT(PRE, "Bz != NULL", Bz != nullptr, return );
    *Bz = static_cast<short>(currentDac_);
}

short CAutoFocusROHM64293::APSGetZeroCode() const { return focus::rohm64293_position.zeroCode; }

void CAutoFocusROHM64293::APSDeltaGetPosition(int* out, int, int, float, bool, bool) {
    *out = Height(currentDac_ - focus::rohm64293_position.zeroCode);
    apsLastTarget_ = apsLastZ_ = static_cast<std::uint32_t>(*out);
    sample_.words[4] = sample_.words[5] = *out;
    sample_.words[6] = z(gravity_.value_or(0));
}

void CAutoFocusROHM64293::APSInternalDataGet(CAutoFocusApsMetaDataSample* apsSample) const {
    PELLUM_CHECK_TEXT(PRE, "apsSample != NULL", apsSample != nullptr, return );
    *apsSample = sample_;
}

void CAutoFocusROHM64293::APSMoveToPositionOL(int height, int* applied) {
    const int zero = focus::rohm64293_position.zeroCode;
    DriveAnew(std::clamp(coil_.CodeOf(static_cast<float>(height) / 256), -zero, zero) + zero);
    *applied = Height(currentDac_ - zero);
}

void CAutoFocusROHM64293::ApsSetRawActuatorValue(short code) { DriveAnew(code); }

// --- optics --------------------------------------------------------------------------------------

void CAutoFocusROHM64293::APSGetFocusOffset() {
    optics_.Calibrate(data_, data_.EFL, data_.EFL_Temp_Delta + data_.EFL_Temp_Delta_Offset,
                      arch::saturate<int>(data_.focusOffsetOverride * 1000 * focus::um));
}

int CAutoFocusROHM64293::GetNominalEFL() { return 3 << 16; }

void CAutoFocusROHM64293::GetHyperFocalObjectDistance(int efl, float* nc, int* distance) {
    if (nc != nullptr) *nc = optics_.Blur();
    if (distance != nullptr) *distance = optics_.Hyperfocal(efl);
}

int CAutoFocusROHM64293::APSGetOpticalFocusPosition(int height) {
    return sample_.words[3] = optics_.ImageDistance(height);
}

int CAutoFocusROHM64293::APSGetObjectDistance(int opticalPosition) {
    return sample_.words[2] = optics_.ObjectDistance(opticalPosition, temperature_);
}

int CAutoFocusROHM64293::APSGetPositionFromObjectDistance(int reciprocal) {
    return optics_.HeightForObject(reciprocal, temperature_);
}
