#include "camera/drivers/FOCUS/CAutoFocusGravity.h"

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/objects/CLogger.h"

#include <cmath>

namespace {

constexpr float gravity_travel = 40; // µm between facing up and facing down
constexpr int parking_step = 20;     // codes in a millisecond

/// The next position on the way down to a target, and on the way up.
int creep_down(int position, int target) {
    constexpr int border = 51, inner_border = 26;
    if (target > border || position <= target) return target;
    if (position > border) return border;
    return std::max(target, position - (position < inner_border ? 10 : 20));
}

int creep_up(int position, int target) {
    constexpr int border = 204, inner_border = 228;
    if (target < border || position >= target) return target;
    if (position < border) return border;
    return std::min(target, position + (position > inner_border ? 10 : 20));
}

} // namespace

CAutoFocusGravity::CAutoFocusGravity(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                     const Row& row, const Family& family)
    : CAutoFocusOpenLoop(name, parent, ioCtrl, row.chip), family_(family) {
    CAutoFocusGravity::FocusLimitsSet(chip_.min, chip_.max);
}

/// Native limits leave no margin, so a host's would outlive its session.
void CAutoFocusGravity::SessionBegin() {
    CAutoFocusOpenLoop::SessionBegin();
    FocusLimitsSet(chip_.min, chip_.max);
    lastGravityZ_.reset(); // a device that lies still has limits for its gravity, too
}

int CAutoFocusGravity::Info() const {
    const PellumPrinter print = Outputter();
    CAutoFocusDevice::Info();
    ChipInfo();
    print("  sensitivity    = %f um/mA\n", vcmSensitivity_um_per_mA_);
    print("  sfr chart distance inf, macro: %f, %f\n", sfr_inf_ChartDistance_mm_,
          sfr_macro_ChartDistance_mm_);
    print("  inf down, macro up:            %u, %u\n", infDown_, macroUp_);
    return print("  peak inf down, macro up:       %u, %u\n", peakInfDown_, peakMacroUp_);
}

int CAutoFocusGravity::FocusLimitsSet(unsigned short min, unsigned short max) {
    CAutoFocusDevice::FocusLimitsSet(min, max);
    dacLimitMin_ = min;
    dacLimitMax_ = max;
    const bool limiting = bEnableFocusDACLimiting_ && vcmSensitivity_um_per_mA_ != 0;
    const float margin =
        limiting ? gravity_travel / afDriverSensitivity_mA_per_hwdac_ / vcmSensitivity_um_per_mA_
                 : 0;
    dacMargin_ = std::min(arch::saturate<int>(margin), max - min);
    return 0;
}

int CAutoFocusGravity::NativeFocusLimitsSet(unsigned short min, unsigned short max) {
    FocusLimitsSet(min, max);
    dacMargin_ = 0;
    return 0;
}

int CAutoFocusGravity::UpdateZGravity(float z, bool apply) {
    if (gravityZOverride_) z = gravityZOverrideValue_;
    if (z == lastGravityZ_ || IsParked() || std::isnan(z)) return 0;
    lastGravityZ_ = z;
    const float half = dacMargin_ * 0.5f, shift = half * std::clamp(z, -1.0f, 1.0f);
    dacLimitMin_ = static_cast<std::uint16_t>(minPosition_ + half + shift);
    dacLimitMax_ = static_cast<std::uint16_t>(maxPosition_ - half + shift);
    if (const auto code = applyAFDACLimits(currentDac_);
        apply && !isParking_ && code != currentDac_)
        MoveToDac(code);
    return 0;
}

unsigned short CAutoFocusGravity::applyAFDACLimits(unsigned short code) const {
    return Code(std::clamp(code, dacLimitMin_, dacLimitMax_));
}

int CAutoFocusGravity::MoveToDac(unsigned short code) {
    const std::uint16_t held = Code(code);
    const int err = Send(focus::word(family_.reg, held | family_.bits));
    if (err == 0) currentDac_ = held;
    return err;
}

void CAutoFocusGravity::SoftwareSlewRateControl(unsigned short position) {
    const int target = Position(position);
    currentPosition_ =
        (target < currentPosition_ ? creep_down : creep_up)(currentPosition_, target);
    currentDac_ = applyAFDACLimits(dacLimitMin_ + (dacLimitMax_ - dacLimitMin_) *
                                                      Position(currentPosition_) / FOCUS_POS_MACRO);
}

int CAutoFocusGravity::MoveToPosition(unsigned short position) {
    const unsigned short lastPosition = currentPosition_, lastDac = currentDac_;
    SoftwareSlewRateControl(position);
    if (const int err = MoveToDac(currentDac_)) {
        currentPosition_ = lastPosition;
        currentDac_ = lastDac;
        return err;
    }
    PELLUM_MESSAGE(debugLevel_, family_.moveText, currentPosition_, currentDac_);
    return 0;
}

bool CAutoFocusGravity::InfinityToStandby(unsigned int* delay) {
    RequireInfinity();
    isParking_ = true;
    for (int code = currentDac_; code > 0; ISP_delay(0, 1))
        MoveToDac(code = std::max(code - parking_step, 0));
    Standby(true);
    isParking_ = false;
    *delay = family_.downDelay;
    return true;
}

bool CAutoFocusGravity::StandbyToInfinity(unsigned int* delay) {
    *delay = family_.upDelay;
    // Never below the code that parks the lens.
    const unsigned short infinity = applyAFDACLimits(parkCode_);
    if (currentDac_ == infinity) return true;
    currentPosition_ = FOCUS_POS_INFINITY;
    MoveToDac(infinity);
    return false;
}

CAutoFocusAD5816Family::CAutoFocusAD5816Family(const char* name, CObject* parent,
                                               CSMBusController* ioCtrl, const Row& row)
    : CAutoFocusGravity(name, parent, ioCtrl, row, family) {
    const auto revision = Read(0x01);
    early_ = revision && *revision <= 5;
    parkCode_ = early_ ? 1 : 0;
    if (Reset() != 0) PELLUM_ERROR(debugLevel_, "%s: Init failed\n", NameGet());
}

int CAutoFocusAD5816Family::Reset() {
    using focus::byte, focus::word;
    static constexpr focus::Write startUp[] = {byte(0x02, 0x0D).then_wait(2), byte(0x06, 0x02),
                                               byte(0x07, 0x43), byte(0x08, 0x08),
                                               byte(0x02, 0x0E)};
    Send(startUp);
    if (early_) {
        Send(byte(0xC0, 0xB6));
        Send(byte(0xD1, 0x07).awaited());
        smbusCtrl_->WriteNoAck(chip_.address, 0xD2, 0x07, CIOController::defaultTimeout);
        Send(word(family.reg, 2).then_wait(2));
    }
    const int result = Send(word(family.reg, parkCode_).awaited());
    initFailed_ = result != 0;
    return result;
}

int CAutoFocusAD5816Family::Park() { return currentDac_ != 0 ? MoveToDac(parkCode_) : 0; }

CAutoFocusROHM64290::CAutoFocusROHM64290(const char* name, CObject* parent,
                                         CSMBusController* ioCtrl, const Row& row)
    : CAutoFocusGravity(name, parent, ioCtrl, row, family) {
    if (row.announced) CLogger::Print("%s::IsAttached: %d\n", chip_.driver, *chip_.gate.begin());
}

int CAutoFocusROHM64290::FocusISRCEnableSet(bool enable) {
    enableISRC_ = enable;
    return 0;
}

int CAutoFocusROHM64290::Wake() {
    for (const unsigned setting : {0xCC3A, 0xD401, 0xDC02, 0xF401, 0xE421})
        Send(focus::word(setting).awaited());
    return 0; // it moves without that, too
}

int CAutoFocusROHM64290::Park() {
    if (currentDac_ == 0) return 0;
    const int err = MoveToDac(0);
    if (err == 0) currentPosition_ = FOCUS_POS_INFINITY;
    return err;
}

void CAutoFocusROHM64290::ChipInfo() const {
    const PellumPrinter print = Outputter();
    print("  enableISRC     = 0x%02x\n", enableISRC_);
    print("  modeSelect     = 0x%02x\n", enableISRC_ ? 4 : 0);
}
