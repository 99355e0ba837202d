/*
 * Holds the limits, the step and the calibration of a focus actuator, and converts between DAC
 * codes, heights and logical positions from 0 to 255. The focus limits are the ends of the code
 * scale, and the linear ends those of the height scale; the mode decides which of them a
 * conversion uses, so they must be set before it is asked. Steps forward and backward work out the
 * new position and pass it to MoveToPosition().
 */
#include "camera/devices/CAutoFocusDevice.h"

#include "arch/saturate.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <initializer_list>

namespace {

// The scale is divided into 256 positions, but the last one is 255, so results are cut there.
constexpr float logical_positions = 256.0f;
constexpr float macro_position = 255.0f;
constexpr double calibration_temperature = 25.0;
constexpr short one_g = 256;

/// Heights may be negative, in unsigned words.
float span(std::uint32_t top, std::uint32_t bottom) {
    // The difference is taken unsigned, where it wraps, and then read as signed. A top of 256 over
    // a bottom of -256, stored as 0xFFFFFF00, gives 512.
    return static_cast<float>(static_cast<std::int32_t>(top - bottom));
}

/// In these modes logical positions are spread over DAC codes, in the others over heights.
bool steers_by_code(eLCAbsolutePositionSystemMode mode) {
    return mode == 0 || mode == 2 || mode == 4 || mode == 9;
}

} // namespace

CAutoFocusDevice::CAutoFocusDevice(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                   unsigned long id)
    : CDeviceDriverPeripheral(name, parent, id, ioCtrl), smbusCtrl_(ioCtrl) {
    PELLUM_CHECK(PRE, ioCtrl != 0);
}

int CAutoFocusDevice::Info() const {
    const PellumPrinter print = Outputter();
    CDeviceDriverPeripheral::Info();
    print("  Min position = %d, Max = %d, Step = %d\n", minPosition_, maxPosition_, stepSize_);
    print("  Slew Rate Control = %s\n", slewRateControl_ != 0 ? "YES" : "NO");
    print("  Reset position = %d\n", resetPosition_);
    print("  Current position = %d\n", currentPosition_);
    return print("  Current DAC = %d\n", currentDac_);
}

void CAutoFocusDevice::IOControllerSet(CIOController* ctrl) {
    // Both pointers must name the same controller. The cast checks nothing, so the caller has to
    // pass a CSMBusController.
    ioCtrl_ = smbusCtrl_ = static_cast<CSMBusController*>(ctrl);
}

// The qualified call stays with this class's version, even if a derived class has its own.
void CAutoFocusDevice::IOControllerRestore() { CAutoFocusDevice::IOControllerSet(ioCtrlDefault_); }

void CAutoFocusDevice::PowerRailUpdate(const sPowerRailInfo* powerRailMap) {
    PELLUM_CHECK(PRE, powerRailMap);
    powerRailMap_ = *powerRailMap;
}

// Any of the outputs may be null and is then skipped.
void CAutoFocusDevice::Clear(float* a, float* b, float* c) {
    for (float* const output : {a, b, c})
        if (output != nullptr) *output = 0.0f;
}

int CAutoFocusDevice::MoveToPosition(unsigned short position, unsigned short) {
    return MoveToPosition(position);
}

int CAutoFocusDevice::MoveForward() {
    // There is no place to step from until the position is known; this is not reported as an
    // error.
    if (currentPosition_ == positionUnknown) return 0;
    currentPosition_ += stepSize_;
    return MoveToPosition(currentPosition_);
}

int CAutoFocusDevice::MoveBackward() {
    if (currentPosition_ == 0) return 0;
    // The step is cut to what is left, for the unsigned position would wrap below zero: from 2
    // with a step of 5 it goes to 0.
    currentPosition_ -= std::min(currentPosition_, stepSize_);
    return MoveToPosition(currentPosition_);
}

int CAutoFocusDevice::FocusLimitsSet(unsigned short min, unsigned short max) {
    // Equal limits are allowed, and LogicalPosition() copes with them.
    PELLUM_CHECK(ASSERT, min <= max);
    minPosition_ = min;
    maxPosition_ = max;
    return 0;
}

void CAutoFocusDevice::FocusLimitsGet(unsigned short* min, unsigned short* max) {
    *min = minPosition_;
    *max = maxPosition_;
}

// Native limits share the fields of the ordinary ones here, so setting either pair changes both.
int CAutoFocusDevice::NativeFocusLimitsSet(unsigned short min, unsigned short max) {
    PELLUM_CHECK(ASSERT, min <= max);
    return FocusLimitsSet(min, max);
}

void CAutoFocusDevice::NativeFocusLimitsGet(unsigned short* min, unsigned short* max,
                                            unsigned short* units) {
    CAutoFocusDevice::FocusLimitsGet(min, max);
    *units = dacBits;
}

void CAutoFocusDevice::ClosedLoopFocusSearchLimitsSet(unsigned int macro, unsigned int infinity) {
    // The macro end is the top of the height scale, infinity the bottom.
    PELLUM_CHECK(ASSERT, infinity <= macro);
    linearTop_ = macro;
    linearBottom_ = infinity;
}

void CAutoFocusDevice::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardInfinity) {
    *config = {.vcmSoftLandingLimit = static_cast<std::uint16_t>(towardInfinity ? 255 : 0),
               .vcmStepSize = 3,
               .vcmStepDelay = 1000,
               .slrLandingLimit = static_cast<std::uint16_t>(towardInfinity ? 80 : 200),
               .slrStepSize = 1,
               .slrStepDelay = 1000,
               .stepControl = 0,
               .rate = 1,
               .maxStep = 3,
               .buffer = 0};
}

bool CAutoFocusDevice::InfinityToStandby(unsigned int* delay) {
    *delay = 0;
    // The result of Standby() is not passed on; the answer is true in any case.
    Standby(true);
    return true;
}

bool CAutoFocusDevice::StandbyToInfinity(unsigned int* delay) {
    *delay = 0;
    return true;
}

int CAutoFocusDevice::UpdateZGravity(float, bool) {
    // Both arguments are ignored; the call just ends an override that is active.
    gravityZOverrideActive_ = false;
    return 0;
}

int CAutoFocusDevice::FocusEnable(bool, unsigned short) {
    PELLUM_MESSAGE(debugLevel_, "FocusEnable Command not supported\n");
    return 1;
}

int CAutoFocusDevice::FocusGravityZOverride(bool enable, short value) {
    // The value is in 1/256 g, so 128 is stored as 0.5. Beyond one g either way it is refused, and
    // nothing changes.
    if (value < -one_g || value > one_g) return 1;
    gravityZOverride_ = enable;
    gravityZOverrideValue_ = static_cast<float>(value) / one_g;
    // Switching the override off leaves this flag set; UpdateZGravity() clears it.
    if (enable) gravityZOverrideActive_ = true;
    return 0;
}

void CAutoFocusDevice::AFDeviceInfoGet(CAutoFocusDeviceInfoGet* devInfo) {
    PELLUM_CHECK(PRE, devInfo);
    *devInfo = deviceInfo_;
}

int CAutoFocusDevice::EnableAFRingingControlGet(unsigned char* on) {
    *on = 0;
    return 1;
}

unsigned int CAutoFocusDevice::ApsGetNeutralPositionValue(bool) const {
    // Both bounds have 8 fraction bits and are themselves accepted: 5120 to 40960. A value outside
    // them, such as zero, gives way to the usual position.
    constexpr std::uint32_t lowest = 20 << 8, highest = 160 << 8;
    const bool plausible = neutralPosition_ >= lowest && neutralPosition_ <= highest;
    return plausible ? neutralPosition_ : usualNeutralPosition;
}

int CAutoFocusDevice::APSGetZLogicalFocusPosFromObjectDist(int distance,
                                                           eLCAbsolutePositionSystemMode mode,
                                                           int* position) {
    if (position == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Invalid NULL param", NameGet(), __func__);
        return 1;
    }
    // Drivers want the reciprocal, with 24 fraction bits; the distance has 8.
    const float reciprocal = 16777216.0f / (static_cast<float>(distance) * (1.0f / 256));
    // A short distance overflows an int, hence the saturation: a raw distance of 1 gives 2 to the
    // 32nd. The driver turns the reciprocal into a height.
    const std::uint32_t z = APSGetPositionFromObjectDistance(arch::saturate<int>(reciprocal));
    const auto within = [z](std::uint32_t top, std::uint32_t bottom) {
        // The bottom end becomes 0 and the top end 255. With ends of 1000 and 3000, a height of
        // 1400 gives 400 * 255 / 2000 = 51. Heights outside the ends give results outside 0 to
        // 255. Modes other than the two below answer 0.
        return arch::saturate<int>(span(z, bottom) * macro_position / span(top, bottom));
    };
    *position = mode == LC_APS_MODE_CLOSED_LOOP ? within(linearTop_, linearBottom_)
                : mode == LC_APS_MODE_GCOL      ? within(linearGCOLTop_, linearGCOLBottom_)
                                                : 0;
    return 0;
}

void CAutoFocusDevice::APSGetGCOLLinearEnds(int* top, int* bottom) const {
    if (top != nullptr) *top = static_cast<int>(linearGCOLTop_);
    if (bottom != nullptr) *bottom = static_cast<int>(linearGCOLBottom_);
}

void CAutoFocusDevice::APSGetLinearEnds(int* top, int* bottom) const {
    *top = static_cast<int>(linearTop_);
    *bottom = static_cast<int>(linearBottom_);
}

void CAutoFocusDevice::GetAFSensitivityUmPerFwDac(eLCAbsolutePositionSystemMode mode,
                                                  float* sensitivity) const {
    // Zero in either factor counts as not calibrated. The message names the device before the
    // check fails, and this holds for the height modes too, which don't use the factors.
    const bool calibrated =
        vcmSensitivity_um_per_mA_ != 0.0f && afDriverSensitivity_mA_per_hwdac_ != 0.0f;
    if (!calibrated)
        PELLUM_MESSAGE(debugLevel_,
                       "%s: Sensitivity parameter uninitialized, %s may not have NVM support\n",
                       __func__, NameGet());
    PELLUM_CHECK_TEXT(
        ASSERT, "vcmSensitivity_um_per_mA != 0.0f && afDriverSensitivity_mA_per_hwdac != 0.0f",
        calibrated);
    // Travel for one logical position: travel per mA, times mA per code, times codes per position.
    // With limits of 0 and 1024 there are 4 codes to a position, so 5 and 0.1 give 2.
    if (steers_by_code(mode)) {
        *sensitivity = vcmSensitivity_um_per_mA_ * afDriverSensitivity_mA_per_hwdac_ *
                       (span(maxPosition_, minPosition_) / logical_positions);
        return;
    }
    // Heights have 8 fraction bits, so the travel is divided by 256 for these and by 256 for the
    // positions: 131072 gives 2.
    const float travel = mode == LC_APS_MODE_GCOL ? span(linearGCOLTop_, linearGCOLBottom_)
                                                  : span(linearTop_, linearBottom_);
    *sensitivity = travel / (256 * logical_positions);
}

// With limits of 100 and 612, code 356 is halfway and gives 128. Codes below the lower limit give
// 0.
float CAutoFocusDevice::LogicalPosition(std::uint16_t code) const {
    const float position =
        logical_positions / span(maxPosition_, minPosition_) * span(code, minPosition_);
    // Equal limits can give not-a-number, which goes to the macro end.
    return position < macro_position ? std::max(position, 0.0f) : macro_position;
}

void CAutoFocusDevice::GetDefaultFocusPositionInfo(int efl, float a, float b, float* offset,
                                                   float* peakInf, float* inf) const {
    const float chart = sfr_inf_ChartDistance_mm_;
    // A missing infinity position is merely reported, while a chart distance of zero also fails
    // the check.
    if (chart == 0.0f || peakInfDown_ == 0 || infDown_ == 0)
        PELLUM_MESSAGE(debugLevel_, "%s: Parameters unitialized, %s may not have NVM support\n",
                       __func__, NameGet());
    PELLUM_CHECK_TEXT(ASSERT, "sfr_inf_ChartDistance_mm != 0.0f", chart != 0.0f);
    if (offset != nullptr) {
        // The focal length comes with 16 fraction bits. For 4 mm and a chart at 1000 mm the image
        // lies at 4000 / 996 = 4.016 mm; the offset is how far focal + a lies beyond that, times
        // 1000 and divided by b. A focal length of zero gives an offset of 0.
        const float focal = static_cast<float>(efl) / 65536;
        const float image = focal * chart / (chart - focal); // the thin lens's equation
        *offset = image == 0.0f ? 0.0f : ((focal + a) - image) * 1000 / b;
    }
    if (peakInf != nullptr) *peakInf = LogicalPosition(peakInfDown_);
    if (inf != nullptr) *inf = LogicalPosition(infDown_);
}

// Takes off the drift since 25 degrees: at 35 with a coefficient of 0.5, 100 becomes 95.
// CorrectForTempFrom25() is the inverse and makes 100 of it again.
float CAutoFocusDevice::CorrectForTempTo25(double value, double temperature) const {
    return static_cast<float>(value - (temperature - calibration_temperature) * eflTemperatureCoe_);
}

float CAutoFocusDevice::CorrectForTempFrom25(double value, double temperature) const {
    return static_cast<float>(value + (temperature - calibration_temperature) * eflTemperatureCoe_);
}
