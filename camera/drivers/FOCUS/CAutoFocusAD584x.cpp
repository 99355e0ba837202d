// The bus, and the focus coil in open loop.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"

#include "arch/saturate.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

using focus::word;
namespace regs = focus::ad584x;

CAutoFocusAD584x::CAutoFocusAD584x(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                   std::uint8_t address, const Row& row)
    : COisDevice(name, parent, ioCtrl, address), row_(row), afeGainReg_(row.afeGain),
      model_(row.position), optics_(row.position), address_(address) {
    apsEnabled_ = apsModeFlag_ = 1;
    oisConstantField_ = 1;
    resetStatus_ = parked;
    currentPosition_ = resetPosition_ = 0;
    stepSize_ = 143;
    minPosition_ = window_.min;
    maxPosition_ = window_.max;
    currentDac_ = zeroCode;
    bEnableFocusDACLimiting_ = true;
    eflTemperatureCoe_ = optics_.perDegree;
    linearBottom_ = linearGCOLBottom_ = 20 << 8;
    linearTop_ = linearGCOLTop_ = 220 << 8;
}

// --- the bus -------------------------------------------------------------------------------------

std::uint8_t CAutoFocusAD584x::Find(CSMBusController* ioCtrl, const Row& row, const char* refused,
                                    const char* absent) {
    for (const std::uint8_t address : {regs::usual_address, regs::other_address}) {
        const auto answer = focus::read(*ioCtrl, address, regs::identification, 2);
        const bool other = address == regs::other_address;
        if (answer && (*answer & 0xFF) == row.registers.identity) return address;
        if (answer) {
            if (!other && refused != nullptr)
                CLogger::Print(refused, __LINE__, *answer >> 8, *answer & 0xFF);
            return 0;
        }
        ioCtrl->CounterAdd(-1); // an absent chip is no error of the bus
        if (other && absent != nullptr) CLogger::Print(absent, __LINE__, 0, 0);
    }
    return 0;
}

int CAutoFocusAD584x::Send(const focus::Write& write) {
    const int err = focus::send(*smbusCtrl_, address_, write);
    if (err != 0)
        PELLUM_ERROR(debugLevel_, "%s: register %#04x wasn't written: %d", NameGet(), write.reg,
                     err);
    return err;
}

int CAutoFocusAD584x::Send(focus::Script script) {
    int first = 0;
    for (const focus::Write& write : script) {
        const int err = Send(write);
        if (first == 0) first = err;
    }
    return first;
}

std::optional<std::uint16_t> CAutoFocusAD584x::Read(int reg) const {
    const auto value = focus::read(*smbusCtrl_, address_, reg, 2);
    if (!value) PELLUM_ERROR(debugLevel_, "%s: register %#04x doesn't answer", NameGet(), reg);
    return value;
}

bool CAutoFocusAD584x::ReadRevision() {
    Send(word(regs::control, 0x0800));
    const auto revision = Read(regs::revision);
    initFailed_ = !revision;
    chipRevision_ = revision.value_or(0);
    if (revision && chipRevision_ == 0)
        CLogger::Print("ERROR: deprecated hardware.  This device is not supported \n");
    return chipRevision_ != 0;
}

focus::Write CAutoFocusAD584x::HallTrims() const {
    return word(row_.registers.hall_trims,
                (oisData_.hallOffsetTrim[0] & 0xFFu) | (oisData_.hallOffsetTrim[1] & 0xFFu) << 8);
}

std::uint16_t CAutoFocusAD584x::WithoutSupplies(std::uint16_t control) const {
    if (!apsBiasOn_) control &= ~row_.registers.aps_supply;
    if (!oisBiasOn_) control &= ~row_.registers.ois_supply;
    return control;
}

int CAutoFocusAD584x::FinishReset() {
    // The chip has dropped its lens.
    lastCode_ = 0;
    currentDac_ = requestedDac_ = zeroCode;
    gravityReceived_ = false;
    if (!focusEnabled_) {
        PELLUM_MESSAGE(debugLevel_, "setting dac to %d in Reset()\n", fixedDac_);
        DriveCode(fixedDac_);
    }
    if (initFailed_) return 1;
    if (apsBiasOn_ && oisBiasOn_) return 0;
    const auto control = Read(regs::control);
    return control ? Send(word(regs::control, WithoutSupplies(*control))) : 1;
}

void CAutoFocusAD584x::SupplyOn(bool& on, std::uint16_t bits) {
    if (on) return;
    const auto control = Read(regs::control);
    on = control && Send(word(regs::control, *control | bits)) == 0;
}

// --- codes ---------------------------------------------------------------------------------------

std::int16_t CAutoFocusAD584x::Limited(int code) {
    return static_cast<std::int16_t>(std::clamp(code, -fullScale, fullScale));
}

std::uint16_t CAutoFocusAD584x::FocusWord(int code) const {
    return static_cast<std::uint16_t>((code & 0x7FF) | afPwmMode_ << 11);
}

std::uint16_t CAutoFocusAD584x::StabiliserWord(int code) const {
    return static_cast<std::uint16_t>((code & 0x7FF) | oisPwmMode_ << 11);
}

/// The longer the step, the more the chip softens it.
std::optional<std::uint16_t> CAutoFocusAD584x::Ringing(int code) {
    if (!arcEnabled_) return std::nullopt;
    const int step = std::abs(code - lastCode_);
    const int mode = std::exchange(arcForceOff_, false) ? 0 : step < 4 ? 1 : step < 8 ? 2 : 3;
    if ((arcRegister_ >> 8 & 3) == mode) return std::nullopt;
    return static_cast<std::uint16_t>(arcBase_ | mode << 8);
}

int CAutoFocusAD584x::WriteCode(int code) {
    const std::int16_t held = Limited(code);
    const auto ringing = Ringing(held);
    if (ringing) Send(word(row_.registers.ringing, *ringing).queued());
    const int err = DriveFocus(held, ringing.has_value());
    if (err != 0) return err;
    lastCode_ = held;
    if (ringing) arcRegister_ = *ringing;
    return 0;
}

int CAutoFocusAD584x::StreamCodes(Drives codes) {
    const unsigned x = codes.x & 0x7FF, y = codes.y & 0x7FF;
    const unsigned value = static_cast<unsigned>(oisPwmMode_) << 22 | (x >> 8) << 19 |
                           (y >> 8) << 16 | (x & 0xFF) << 8 | (y & 0xFF);
    return focus::send(*smbusCtrl_, StreamAddress(), {focus::no_register, value, 3});
}

void CAutoFocusAD584x::DriveCode(std::uint16_t code) {
    currentDac_ = code;
    WriteCode(code - zeroCode);
}

std::uint16_t CAutoFocusAD584x::HeldCode(std::uint16_t requested) const {
    if (focusEnabled_) return window_.Hold(requested);
    PELLUM_MESSAGE(debugLevel_, "%s::applyAFDACLimits() dac limited to %d\n", row_.driver,
                   fixedDac_);
    return fixedDac_;
}

void CAutoFocusAD584x::ApsSetRawActuatorValue(short code) {
    WriteCode(code);
    velOLTargetCode_ = Limited(code);
}

void CAutoFocusAD584x::APSGetRawActuatorValue(short* Bz) {
    PELLUM_CHECK_TEXT(PRE, "Bz != NULL", Bz != nullptr, return );
    *Bz = lastCode_;
}

void CAutoFocusAD584x::APSGetLastDriveValue(int* last_z) {
    PELLUM_CHECK_TEXT(PRE, "last_z != NULL", last_z != nullptr, return );
    *last_z = lastDrive_;
}

float CAutoFocusAD584x::GetAFCurrent(int) {
    return static_cast<float>(lastCode_) / row_.position.codesPerMilliampere;
}

// --- logical positions ---------------------------------------------------------------------------

int CAutoFocusAD584x::MoveToCode(std::uint16_t requested, unsigned short position) {
    requestedDac_ = requested;
    DriveCode(HeldCode(requested));
    currentPosition_ = position;
    PELLUM_MESSAGE(debugLevel_, "%s: moved to position %d, code2Write=0x%x", row_.driver, position,
                   currentDac_);
    return 0;
}

int CAutoFocusAD584x::MoveToPosition(unsigned short position) {
    const unsigned short held = std::min<unsigned short>(position, 255);
    return MoveToCode(window_.CodeOf(held), held);
}

int CAutoFocusAD584x::MoveToPosition(unsigned short position, unsigned short fraction) {
    const unsigned short held = std::min<unsigned short>(position, 255);
    arcForceOff_ = true;
    return MoveToCode(window_.CodeOf(held + static_cast<float>(fraction) / 65536), held);
}

void CAutoFocusAD584x::MoveToPositionVelOL(unsigned short position) {
    const unsigned short held = std::min<unsigned short>(position, 255);
    requestedDac_ = window_.CodeOf(held);
    currentDac_ = HeldCode(requestedDac_);
    currentPosition_ = held;
    velOLTargetCode_ = Limited(currentDac_ - zeroCode);
}

unsigned short CAutoFocusAD584x::GetLogicalOLPosFromCurrentDAC() {
    return window_.PositionOf(lastCode_ + zeroCode);
}

unsigned short CAutoFocusAD584x::DoZtoOLMapping(unsigned short position) {
    return window_.OpenLoopPosition(position, currentGravityZ_);
}

int CAutoFocusAD584x::FocusEnable(bool on, unsigned short position) {
    focusEnabled_ = on;
    fixedDac_ = static_cast<std::uint16_t>(std::min(position * 2, (1 << nativeBits) - 1));
    PELLUM_MESSAGE(debugLevel_, "%s::FocusEnable()  enable = %d  dacSetting = %d\n", row_.driver,
                   on, position);
    if (on) return 0;
    currentDac_ = HeldCode(fixedDac_);
    if (resetStatus_ != parked) DriveCode(fixedDac_);
    return 0;
}

// --- rest ----------------------------------------------------------------------------------------

int CAutoFocusAD584x::Standby(bool enter) {
    if (enter && resetStatus_ != parked && focusEnabled_ &&
        (currentDac_ != zeroCode || lastCode_ != 0))
        DriveCode(zeroCode);
    resetStatus_ = enter ? parked : active;
    return 0;
}

/// The lens is still under way when the first call says that it is done; the second parks it.
bool CAutoFocusAD584x::InfinityToStandby(unsigned int* delay) {
    *delay = rampTime;
    const bool rests = currentDac_ == zeroCode && lastCode_ == 0;
    if (!focusEnabled_)
        DriveCode(fixedDac_);
    else if (!rests)
        DriveCode(zeroCode);
    if (focusEnabled_) requestedDac_ = zeroCode;
    if (!focusEnabled_ || rests) Standby(true);
    return true;
}

bool CAutoFocusAD584x::StandbyToInfinity(unsigned int* delay) {
    *delay = rampTime;
    if (!focusEnabled_) DriveCode(fixedDac_);
    if (!focusEnabled_ || requestedDac_ == window_.min) return true;
    requestedDac_ = window_.min;
    DriveCode(window_.Hold(requestedDac_));
    return false;
}

void CAutoFocusAD584x::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardInfinity) {
    *config = {.vcmSoftLandingLimit = static_cast<std::uint16_t>(towardInfinity ? 255 : 0),
               .vcmStepSize = 1,
               .vcmStepDelay = 16'667,
               .slrLandingLimit = static_cast<std::uint16_t>(towardInfinity ? 0 : 255),
               .slrStepSize = 1,
               .slrStepDelay = 1000,
               .stepControl = 1,
               .rate = 1,
               .maxStep = 255,
               .buffer = 0};
}

// --- limits --------------------------------------------------------------------------------------

int CAutoFocusAD584x::NativeFocusLimitsSet(unsigned short min, unsigned short max) {
    constexpr unsigned short highest = (1 << nativeBits) - 1;
    PELLUM_CHECK(ASSERT, min <= max);
    minPosition_ = std::min(min, highest);
    maxPosition_ = std::min(max, highest);
    window_.Limit(minPosition_, maxPosition_);
    LimitsChanged();
    return 0;
}

int CAutoFocusAD584x::FocusLimitsSet(unsigned short min, unsigned short max) {
    const auto doubled = [](unsigned short limit) {
        return static_cast<unsigned short>(std::min(2 * limit, 0xFFFF));
    };
    return NativeFocusLimitsSet(doubled(min), doubled(max));
}

void CAutoFocusAD584x::FocusLimitsGet(unsigned short* min, unsigned short* max) {
    *min = minPosition_ / 2;
    *max = maxPosition_ / 2;
}

void CAutoFocusAD584x::NativeFocusLimitsGet(unsigned short* min, unsigned short* max,
                                            unsigned short* units) {
    *min = minPosition_;
    *max = maxPosition_;
    *units = nativeBits;
}

void CAutoFocusAD584x::FocusDACLimitingEnable(bool on) {
    bEnableFocusDACLimiting_ = window_.calibrated = on;
    LimitsChanged();
}

void CAutoFocusAD584x::FocusMacroLimitingMode(unsigned int mode) {
    window_.macroLimiting = mode != 0;
    LimitsChanged();
}

void CAutoFocusAD584x::LimitsChanged() {
    window_.Calibrate(row_.position, model_.ModuleRow(), model_.Data());
    model_.Search(window_);
    Publish();
}

int CAutoFocusAD584x::UpdateZGravity(float z, bool apply) {
    if (std::isnan(z)) return 0;
    gravityReceived_ = true;
    if (gravityZOverride_) z = gravityZOverrideValue_;
    z = std::clamp(z, -1.0f, 1.0f);
    if (!focusEnabled_ || (z == currentGravityZ_ && !gravityZOverrideActive_)) return 0;
    gravityZOverrideActive_ = false;
    currentGravityZ_ = z;
    window_.Follow(z);
    model_.Follow(z, apsControl.endStopGravityTracking);
    const std::uint16_t code = window_.Hold(requestedDac_);
    if (apply && code != currentDac_ && resetStatus_ == active) DriveCode(code);
    return 0;
}

// --- ringing -------------------------------------------------------------------------------------

int CAutoFocusAD584x::FocusARCControlSet(unsigned int value) {
    arcRegister_ = value & 0x3FF;
    return 0;
}

int CAutoFocusAD584x::ARCOnOff(bool on) {
    arcRequested_ = on;
    const bool enabled = on && ringingControlEnabled_;
    if (!enabled)
        arcMode_ = arcRegister_ = 0;
    else if (!arcEnabled_)
        arcRegister_ = arcBase_ | (arcMode_ = 1) << 8;
    arcEnabled_ = enabled;
    Send(word(row_.registers.ringing, arcRegister_));
    return 0;
}

int CAutoFocusAD584x::ARCModeSet(unsigned int mode) {
    if (!ringingControlEnabled_ || !arcEnabled_) return 0;
    arcMode_ = mode < 2 ? 1 : 3;
    arcRegister_ = arcBase_ | arcMode_ << 8;
    return Send(word(row_.registers.ringing, arcRegister_));
}

int CAutoFocusAD584x::EnableAFRingingControlSet(unsigned char on) {
    ringingControlEnabled_ = on != 0;
    return ARCOnOff(arcRequested_);
}

int CAutoFocusAD584x::EnableAFRingingControlGet(unsigned char* on) {
    *on = ringingControlEnabled_;
    return 0;
}

void CAutoFocusAD584x::SetPWM(signed char ois, signed char af) {
    oisPwmMode_ = ois & 3;
    afPwmMode_ = af & 3;
    ApsSetRawActuatorValue(lastCode_);
    Send(word(regs::ois_x, StabiliserWord(drives_.x)));
}
