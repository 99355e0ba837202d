// The bus, and the focus coil in open loop.

#include "camera/drivers/FOCUS/CAutoFocusStabilised.h"

#include "camera/drivers/FOCUS/ad584x_registers.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <utility>

using focus::word;
namespace regs = focus::ad584x;

// `chip` is kept by reference and must outlive the object. The lens starts out parked, with its
// codes at the middle of the range, which stands for no current: 1024 of 0 to 2047 with eleven
// bits, 512 of 0 to 1023 with ten.
CAutoFocusStabilised::CAutoFocusStabilised(const char* name, CObject* parent,
                                           CSMBusController* ioCtrl, std::uint8_t address,
                                           const Chip& chip)
    : COisDevice(name, parent, ioCtrl, address), chip_(chip), address_(address) {
    oisConstantField_ = 1;
    resetStatus_ = parked;
    currentPosition_ = resetPosition_ = 0;
    stepSize_ = 143;
    window_.Limit(0, HighestDac());
    window_.macro = HighestDac();
    minPosition_ = window_.min;
    maxPosition_ = window_.max;
    currentDac_ = requestedDac_ = fixedDac_ = ZeroDac();
    bEnableFocusDACLimiting_ = true;
    // Stops are in 1/256 of the unit of `farthest`: a value of 80 would narrow the video stops
    // from 25600 to 20480. stops_ keeps its full range.
    const int farthest = static_cast<int>(chip.stabiliser.farthest * 256);
    for (int& stop : videoStops_)
        stop = std::clamp(stop, -farthest, farthest);
}

void CAutoFocusStabilised::SessionBegin() {
    galdrinBoost_ = false;
    // Limiting that was switched off in an earlier session comes back on with the next.
    if (!window_.calibrated) FocusDACLimitingEnable(true);
}

// --- the bus -------------------------------------------------------------------------------------

int CAutoFocusStabilised::Send(const focus::Write& write) {
    return focus::send(*smbusCtrl_, address_, write);
}

int CAutoFocusStabilised::Send(focus::Script script) {
    return focus::send(*smbusCtrl_, address_, script);
}

std::optional<std::uint16_t> CAutoFocusStabilised::Read(int reg) const {
    const auto value = focus::read(*smbusCtrl_, address_, reg, 2);
    if (!value) PELLUM_ERROR(debugLevel_, "%s: register %#04x doesn't answer", NameGet(), reg);
    return value;
}

// Gives the chip a second try. If it stays silent, the revision counts as 0, which is below the
// default oldestRevision of 1, so the result is false as for a sample; initFailed_ tells the two
// apart, and only a sample gets the message.
bool CAutoFocusStabilised::ReadRevision() {
    auto revision = Read(regs::revision);
    if (!revision) revision = Read(regs::revision);
    initFailed_ = !revision;
    chipRevision_ = revision.value_or(0);
    if (revision && IsSample()) SayUnsupported();
    return !IsSample();
}

void CAutoFocusStabilised::SayUnsupported() const {
    CLogger::Print("ERROR: deprecated hardware.  This device is not supported \n");
}

// Each trim is cut to its low byte, or the sign bits of a negative first one would run into the
// second: -2 and 3 make 0x03FE.
focus::Write CAutoFocusStabilised::HallTrims(std::uint8_t reg) const {
    return word(reg, (oisData_.hallOffsetTrim[0] & 0xFFu) | (oisData_.hallOffsetTrim[1] & 0xFFu)
                                                                << 8);
}

// The records must be cleared before the fixed code is driven, since DriveCode sets currentDac_
// and lastCode_ anew. An error of that drive doesn't show in the result, which tells only whether
// the revision could be read.
int CAutoFocusStabilised::Dropped() {
    lastCode_ = 0;
    drives_ = {};
    currentDac_ = requestedDac_ = ZeroDac();
    untouched_.reset();
    gravityReceived_ = false;
    if (!focusEnabled_) {
        PELLUM_MESSAGE(debugLevel_, "setting dac to %d in Reset()\n", fixedDac_);
        DriveCode(fixedDac_);
    }
    return initFailed_;
}

// --- codes ---------------------------------------------------------------------------------------

std::int16_t CAutoFocusStabilised::Limited(int code) {
    return static_cast<std::int16_t>(std::clamp(code, -fullScale, fullScale));
}

std::int16_t CAutoFocusStabilised::FocusCode(int code) const {
    return static_cast<std::int16_t>(std::clamp<int>(code, chip_.lowestCode, fullScale));
}

// Eleven bits in two's complement, with the PWM mode above them: -1 in mode 2 becomes 0x17FF.
std::uint16_t CAutoFocusStabilised::FocusWord(int code) const {
    return static_cast<std::uint16_t>((code & 0x7FF) | afPwmMode_ << 11);
}

std::uint16_t CAutoFocusStabilised::StabiliserWord(int code) const {
    return static_cast<std::uint16_t>((code & 0x7FF) | oisPwmMode_ << 11);
}

// lastCode_ gets the code as limited, and only once the coil has taken it. currentDac_ isn't
// touched here, so the two can part when something other than DriveCode writes.
int CAutoFocusStabilised::WriteCode(int code) {
    const std::int16_t held = FocusCode(code);
    const int err = DriveFocus(held);
    if (err == 0) lastCode_ = held;
    return err;
}

// Packs mode, the top three bits of x and of y, then their low bytes into 24 bits: x = -1 and y =
// 1 in mode 2 make 0xB8FF01.
int CAutoFocusStabilised::StreamCodes(Drives codes) {
    const unsigned x = codes.x & 0x7FF, y = codes.y & 0x7FF;
    const unsigned value = static_cast<unsigned>(oisPwmMode_) << 22 | (x >> 8) << 19 |
                           (y >> 8) << 16 | (x & 0xFF) << 8 | (y & 0xFF);
    return focus::send(*smbusCtrl_, StreamAddress(), {focus::no_register, value, 3});
}

// With ten limit bits a step is two codes, so 512 becomes 0 and 1023 becomes 1022. With eleven, 0
// becomes -1024, which WriteCode raises to -1023 or to the chip's lowest code.
int CAutoFocusStabilised::DriveCode(std::uint16_t dac) {
    const int err = WriteCode(CodeOf(dac));
    if (err == 0) currentDac_ = dac;
    return err;
}

int CAutoFocusStabilised::MoveCode(std::uint16_t dac) {
    // currentDac_ already has the new value while DriveFocus runs, unlike in a plain DriveCode; a
    // chip can tell a move by that. A failure puts the old value back.
    const std::uint16_t held = std::exchange(currentDac_, dac);
    const int err = DriveCode(dac);
    if (err != 0) currentDac_ = held;
    return err;
}

std::uint16_t CAutoFocusStabilised::HeldCode(std::uint16_t requested) const {
    if (focusEnabled_) return window_.Hold(requested);
    PELLUM_MESSAGE(debugLevel_, "%s::applyAFDACLimits() dac limited to %d\n", chip_.driver,
                   fixedDac_);
    return fixedDac_;
}

// --- logical positions ---------------------------------------------------------------------------

int CAutoFocusStabilised::MoveToCode(std::uint16_t requested, unsigned short position) {
    // Kept as it was asked for, before any limit, so that UpdateZGravity can hold the same request
    // against a changed window.
    requestedDac_ = requested;
    if (const int err = MoveCode(HeldCode(requested))) return err; // the step will come again
    currentPosition_ = position;
    PELLUM_MESSAGE(debugLevel_, "%s: moved to position %d, code2Write=0x%x", chip_.driver, position,
                   currentDac_);
    return 0;
}

int CAutoFocusStabilised::MoveToPosition(unsigned short position) {
    const unsigned short held = std::min<unsigned short>(position, 255);
    return MoveToCode(window_.CodeOf(held), held);
}

int CAutoFocusStabilised::FocusEnable(bool on, unsigned short position) {
    // A lens left at the fixed code counts as being where it was asked to be, so the next change
    // of gravity may take it back to the request.
    if (on && !focusEnabled_) untouched_ = currentDac_;
    focusEnabled_ = on;
    // With eleven limit bits and ten fixed bits, 600 becomes 1200, and 1100 becomes 2200 and is
    // held at 2047.
    fixedDac_ = static_cast<std::uint16_t>(
        std::min<int>(position << (chip_.limitBits - chip_.fixedBits), HighestDac()));
    PELLUM_MESSAGE(debugLevel_, "%s::FocusEnable()  enable = %d  dacSetting = %d\n", chip_.driver,
                   on, position);
    if (on) return 0;
    const std::uint16_t held = HeldCode(fixedDac_);
    // A parked lens isn't driven. The code is only recorded, and StandbyToInfinity or Dropped
    // sends it later.
    if (resetStatus_ != parked) return MoveCode(held);
    currentDac_ = held;
    return 0;
}

// --- rest ----------------------------------------------------------------------------------------

int CAutoFocusStabilised::Standby(bool enter) {
    // A loop may have driven the coil since.
    if (enter && focusEnabled_ && (resetStatus_ != parked || lastCode_ != 0)) {
        // Both are checked because WriteCode can leave a current in the coil while currentDac_
        // still says zero.
        const bool rests = currentDac_ == ZeroDac() && lastCode_ == 0;
        // On failure the state stays as it was, so the lens doesn't pass for parked with its coil
        // still driven.
        if (const int err = rests ? 0 : DriveCode(ZeroDac())) return err;
        requestedDac_ = ZeroDac(); // so that it finds its way back, even without a ramp
    }
    resetStatus_ = enter ? parked : active;
    return 0;
}

/// The lens is still under way when the first call says that it is done; the second parks it.
bool CAutoFocusStabilised::InfinityToStandby(unsigned int* delay) {
    *delay = chip_.parkTime;
    const bool rests = currentDac_ == ZeroDac() && lastCode_ == 0;
    if (!focusEnabled_)
        DriveCode(fixedDac_);
    else if (!rests)
        MoveCode(ZeroDac());
    if (focusEnabled_) requestedDac_ = ZeroDac();
    if (!focusEnabled_ || rests) Standby(true);
    return true;
}

bool CAutoFocusStabilised::StandbyToInfinity(unsigned int* delay) {
    *delay = chip_.wakeTime;
    if (!focusEnabled_) DriveCode(fixedDac_);
    if (!focusEnabled_ || requestedDac_ == window_.min) return true;
    // The next call finds this request and returns true, so the ramp takes one step.
    requestedDac_ = window_.min;
    MoveCode(window_.Hold(requestedDac_));
    return false;
}

void CAutoFocusStabilised::SoftwareSlewRateControlConfigGet(
    CAutoFocusSoftwareSlewRateConfigGet* config, bool towardInfinity) {
    *config = {.vcmSoftLandingLimit = static_cast<std::uint16_t>(towardInfinity ? 255 : 0),
               .vcmStepSize = 1,
               .vcmStepDelay = 16'667,
               .slrLandingLimit = static_cast<std::uint16_t>(towardInfinity ? 0 : 255),
               .slrStepSize = 1,
               .slrStepDelay = 1000,
               .stepControl = chip_.landingControl,
               .rate = 1,
               .maxStep = 255,
               .buffer = 0};
}

// --- limits --------------------------------------------------------------------------------------

int CAutoFocusStabilised::NativeFocusLimitsSet(unsigned short min, unsigned short max) {
    PELLUM_CHECK(ASSERT, min <= max);
    minPosition_ = std::min(min, HighestDac());
    maxPosition_ = std::min(max, HighestDac());
    // Has to be asked while the window is still the old one: afterwards Hold may give another
    // code, and a lens that nobody moved would seem to have been moved.
    if (IsAsRequested()) untouched_ = currentDac_;
    window_.Limit(minPosition_, maxPosition_);
    LimitsChanged();
    return 0;
}

int CAutoFocusStabilised::FocusLimitsSet(unsigned short min, unsigned short max) {
    // The cap comes before the narrowing to 16 bits. With a shift of one, 32800 becomes 65600,
    // which would otherwise wrap to 64 and pass for a low limit.
    const auto native = [this](unsigned limit) {
        return static_cast<unsigned short>(std::min(limit << (chip_.limitBits - dacBits), 0xFFFFu));
    };
    return NativeFocusLimitsSet(native(min), native(max));
}

void CAutoFocusStabilised::FocusLimitsGet(unsigned short* min, unsigned short* max) {
    *min = minPosition_ >> (chip_.limitBits - dacBits);
    *max = maxPosition_ >> (chip_.limitBits - dacBits);
}

void CAutoFocusStabilised::NativeFocusLimitsGet(unsigned short* min, unsigned short* max,
                                                unsigned short* units) {
    *min = minPosition_;
    *max = maxPosition_;
    *units = chip_.limitBits;
}

void CAutoFocusStabilised::FocusDACLimitingEnable(bool on) {
    bEnableFocusDACLimiting_ = window_.calibrated = on;
    LimitsChanged();
}

void CAutoFocusStabilised::LimitsChanged() {
    window_.infinity = window_.min;
    window_.macro = window_.max;
}

int CAutoFocusStabilised::UpdateZGravity(float z, bool apply) {
    // NaN would get through the clamp and differ from every stored value, itself included, so it
    // is dropped before anything changes.
    if (std::isnan(z)) return 0;
    gravityReceived_ = true;
    if (gravityZOverride_) z = gravityZOverrideValue_;
    z = std::clamp(z, -1.0f, 1.0f);
    if (!focusEnabled_ || (z == currentGravityZ_ && !gravityZOverrideActive_)) return 0;
    gravityZOverrideActive_ = false;
    // Asked before the window follows, for the same reason as in NativeFocusLimitsSet. A lens that
    // a ramp or a loop has taken elsewhere isn't pulled back.
    const bool isAsRequested = IsAsRequested();
    currentGravityZ_ = z;
    window_.Follow(z);
    GravityChanged();
    const std::uint16_t code = window_.Hold(requestedDac_);
    if (apply && isAsRequested && code != currentDac_ && resetStatus_ == active) DriveCode(code);
    // Taken after the drive, whether or not it happened or succeeded: a lens left at its old code
    // still counts as unmoved, and the next change of gravity can correct it.
    untouched_ = isAsRequested ? std::optional(currentDac_) : std::nullopt;
    return 0;
}
