// The loops that the chip closes by itself, and what they change for everybody else.

#include "camera/drivers/FOCUS/CAutoFocusAD5844.h"

#include "arch/saturate.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

namespace {

using focus::word;
namespace loops = focus::ad584x::loops;

// Fixed-point in two's complement: 1.0 with 14 fraction bits gives 0x4000, and -0.5 with 18
// fraction bits in a width of 20 gives 0xE0000. The saturation is at 32 bits, not at the width, so
// a value too large for the field loses its upper bits: a gain of 32 in 19 bits comes out as 0.
constexpr std::uint32_t filter_bits(float value, unsigned fraction, unsigned width) {
    return static_cast<std::uint32_t>(
               arch::saturate<std::int32_t>(value * static_cast<float>(1u << fraction))) &
           ((1u << width) - 1);
}

/// Words keep the low half of what doesn't fit.
std::int16_t low_word(float value) {
    // Saturation guards the conversion to 32 bits, and the cut to 16 then wraps: 40000 becomes
    // -25536. Callers have to scale so that their values fit.
    return static_cast<std::int16_t>(arch::saturate<std::int32_t>(value));
}

/// The part above the last bits, which share a register of their own.
constexpr std::uint32_t upper(std::uint32_t value, unsigned shift) {
    // The shift binds before the mask. A 19-bit value shifted by 3 and a 20-bit one shifted by 4
    // both leave exactly sixteen bits.
    return value >> shift & 0xFFFF;
}

} // namespace

// --- filters -------------------------------------------------------------------------------------

void CAutoFocusAD5844::Filters::Take(const sInnerLoopParams& params) {
    // Converts the host's floats to register form and keeps them; nothing is sent from here.
    // InitInnerLoop writes them to the chip later.
    gain = filter_bits(params.gain, 14, 19);
    // With 18 of the 19 bits for the fraction there is little room above: 2.0 already wraps to 0.
    highPass = filter_bits(params.highPass, 18, 19);
    for (std::size_t i = 0; i < std::size(notch); ++i) {
        // A notch that isn't enabled is skipped, and its entry keeps what it held before the call.
        if (params.notch[i].enable == 0) continue;
        notch[i].enable = true;
        std::ranges::transform(params.notch[i].coefficient, notch[i].coefficient,
                               [](float value) { return filter_bits(value, 18, 20); });
    }
}

// Each notch takes one register per coefficient for the upper sixteen bits, then one more in which
// the low nibbles are packed, the first coefficient's highest: nibbles 1, 2 and 3 give 0x123. The
// register number runs on from notch to notch, so the order of the array is the order on the chip.
void CAutoFocusAD5844::WriteNotches(std::uint8_t reg, const Filters& it) {
    for (const Filters::Notch& notch : it.notch) {
        std::uint32_t rest = 0;
        for (const std::uint32_t coefficient : notch.coefficient) {
            Send(word(reg++, upper(coefficient, 4)).awaited());
            rest = rest << 4 | (coefficient & 0xF);
        }
        Send(word(reg++, rest).awaited());
    }
}

// Three registers in a row: the upper sixteen bits of the gain, those of the high pass, and a
// shared one with the gain's last three bits at 15 to 13 and the high pass's at 7 to 5.
// WriteFocusGain builds the same layout byte by byte, so a change here has to be made there too.
void CAutoFocusAD5844::WriteGain(std::uint8_t reg, const Filters& it) {
    Send(word(reg, upper(it.gain, 3)).awaited());
    Send(word(reg + 1, upper(it.highPass, 3)).awaited());
    Send(word(reg + 2, (it.gain & 7) << 13 | (it.highPass & 7) << 5).awaited());
    Send(word(0x00, 0x0000).awaited());
}

// Brings to the chip what the calibrations and the parameter setters have so far only kept in
// memory. Both loops are left in the mode that Enable writes for a disabled loop, but the flags in
// focusLoop_ and oisLoop_ aren't touched here.
void CAutoFocusAD5844::InitInnerLoop() {
    Send(word(loops::prepare, 0x0204).awaited());
    Send(word(loops::prepare, 0x0000).awaited());
    Send(word(loops::focus_mode, 0x0006).awaited());
    // The index in the array is the offset of the register, so the order in which
    // StabiliserCalibrated lists its words is fixed by the chip. They go in groups of four, three
    // queued and the fourth sent plainly.
    for (std::size_t i = 0; i < OisInnerLoopWords_.size(); ++i) {
        const focus::Write write = word(static_cast<int>(loops::ois_words + i),
                                        static_cast<std::uint16_t>(OisInnerLoopWords_[i]));
        Send(i % 4 == 3 ? write : write.queued());
    }
    Send(word(loops::self_interaction, static_cast<std::uint16_t>(afSelfInterWord_)).queued());
    Send(word(loops::x_interaction, static_cast<std::uint16_t>(oisXInterWord_)).queued());
    Send(word(loops::y_interaction, static_cast<std::uint16_t>(oisYInterWord_)));
    WriteNotches(loops::x_notches, xFilters_);
    WriteNotches(loops::y_notches, yFilters_);
    WriteNotches(loops::focus_notches, focusFilters_);
    WriteGain(loops::x_gain, xFilters_);
    WriteGain(loops::y_gain, yFilters_);
    WriteGain(loops::focus_gain, focusFilters_);
    // Twenty bits in two's complement over two registers: the upper sixteen, then the last four at
    // the top of the second beside its fixed 0x0005. A scale of -1 becomes 0xFFFF and 0xF005.
    const auto scale = static_cast<std::uint32_t>(sensorScale_) & 0xFFFFF;
    Send(word(loops::sensor_scale, scale >> 4).queued());
    Send(word(loops::sensor_scale + 1, (scale & 0xF) << 12 | 0x0005).queued());
    Send(word(loops::ois_mode, static_cast<unsigned>(hallSpinMode_) << 14 | 0x0006));
}

// Keeps the parameters for the next InitInnerLoop; a null pointer changes nothing. innerLoopGain_
// stays a float because APSEndStopClampCompute scales it anew for each target.
void CAutoFocusAD5844::ApsInnerLoopParamSet(const sInnerLoopParams* params) {
    if (params == nullptr) return;
    innerLoopGain_ = params->gain;
    focusFilters_.Take(*params);
}

void CAutoFocusAD5844::OisInnerLoopParamSet(const sInnerLoopParams* x, const sInnerLoopParams* y) {
    // Both axes or neither: with one pointer missing, the other axis isn't taken either.
    if (x == nullptr || y == nullptr) return;
    xFilters_.Take(*x);
    yFilters_.Take(*y);
}

// Unlike ApsInnerLoopParamSet this reaches the chip right away, and the high pass goes along
// unchanged, since the two share a register.
void CAutoFocusAD5844::ApsInnerLoopGainSet(float gain) {
    innerLoopGain_ = gain;
    focusFilters_.gain = filter_bits(gain, 14, 19);
    WriteFocusGain();
}

/// At once, so that the loop never runs with half a gain.
void CAutoFocusAD5844::WriteFocusGain() {
    // Both values have to be within 19 bits, or the upper bytes would lose something. The bytes of
    // each register go high one first: a gain of 1.0 is 0x4000 and gives 0x08, 0x00, the word
    // 0x0800 that WriteGain would send.
    const std::uint32_t a = focusFilters_.gain, b = focusFilters_.highPass;
    const auto byte = [](std::uint32_t value) { return static_cast<unsigned char>(value); };
    const unsigned char reg = loops::focus_gain;
    const unsigned char data[] = {byte(a >> 11), byte(a >> 3),       byte(b >> 11),
                                  byte(b >> 3),  byte((a & 7) << 5), byte((b & 7) << 5)};
    // A failure is logged and not returned. focusFilters_ then already has the new gain while the
    // chip may still run with the old one.
    if (smbusCtrl_->Write(MainAddress(), &reg, 1, data, sizeof(data),
                          CIOController::defaultTimeout) != 0)
        PELLUM_ERROR(debugLevel_, "%s: the focus loop's gain wasn't written", NameGet());
}

// --- switching -----------------------------------------------------------------------------------

int CAutoFocusAD5844::Enable(Loop& loop, bool on, std::uint16_t enabledMode,
                             std::uint16_t disabledMode) {
    // Returns 0 if the loop is in the wanted state already or gets there. A closed loop can't be
    // disabled, it has to be opened first, and the attempt gives 1 without touching the chip.
    if (loop.enabled == on) return 0;
    if (loop.closed && !on) return 1;
    CLogger::Print("%s %s\n", loop.enableName, on ? "Enable" : "Disable");
    const int err = Send(word(loop.mode, on ? enabledMode : disabledMode));
    // The flag follows the chip: after a failed write it keeps the old state, and the same call
    // tries again.
    if (err == 0) loop.enabled = on;
    return err;
}

// A loop has to be enabled before it can be closed, otherwise the result is 1. Together with
// Enable this keeps the rule that a closed loop is an enabled one.
int CAutoFocusAD5844::Close(Loop& loop, bool close) {
    if (loop.closed == close) return 0;
    if (!loop.enabled && close) return 1;
    CLogger::Print("%s %s\n", loop.closeName, close ? "Close" : "Open");
    // Both registers are read before either is written, so a failed read leaves the loop as it
    // was. The switches register serves more than one loop, which is why its other bits must be
    // kept.
    const auto switches = Read(loops::switches), mode = Read(loop.mode);
    if (!switches || !mode) return 1;
    Send(word(loop.mode, *mode | 0x0008u).queued());
    // A set bit means open: closing clears the loop's bit and opening sets it.
    const int err = Send(
        word(loops::switches, close ? *switches & ~loop.openSwitch : *switches | loop.openSwitch));
    if (err == 0) loop.closed = close;
    // The coils and the loops have registers of their own.
    hasTarget_ = false;
    // What was sent last is forgotten even after a failed write and whichever loop it was.
    // Otherwise DriveCoil or SendDrives might take an equal code for sent already, though it went
    // to the other register.
    sentDrives_.reset();
    return err;
}

int CAutoFocusAD5844::ApsInnerLoopEnable(bool on) {
    // The two enabled modes differ in the bit 0x0002, which is set while the second notch is
    // unused. The filters must therefore be known before the loop is enabled.
    return Enable(focusLoop_, on, focusFilters_.notch[1].enable ? 0x0025 : 0x0027, 0x0006);
}

int CAutoFocusAD5844::ApsInnerLoopClose(bool close) {
    // Taken before the call, because Close changes the flag that it depends on.
    const bool opens = focusLoop_.closed && !close;
    const int err = Close(focusLoop_, close);
    if (opens && err == 0) lastCode_ = 0; // which the coil's own register has
    return err;
}

int CAutoFocusAD5844::OisInnerLoopEnable(bool on) {
    // The hall sensors' spin mode has the top two bits of the same register, so it has to be
    // repeated in the disabled mode as well.
    const auto spin = static_cast<std::uint16_t>(hallSpinMode_ << 14);
    // One register serves both axes, so a second notch on either of them is enough.
    const bool notched = xFilters_.notch[1].enable || yFilters_.notch[1].enable;
    return Enable(oisLoop_, on, spin | 0x1015 | (notched ? 0 : 0x0002), spin | 0x0006);
}

int CAutoFocusAD5844::OisInnerLoopClose(bool close) { return Close(oisLoop_, close); }

// --- the focus loop ------------------------------------------------------------------------------

void CAutoFocusAD5844::PositionCalibrated() {
    // Turns the calibration record into register words. They are kept in memory, and InitInnerLoop
    // sends them.
    const sApsCalData& data = model_.Data();
    const float precise = data.vcmSensitivityHighPrecision;
    // The scale has 14 fraction bits: with APS_Lin_C[1] = 3 and a sensitivity of 1 it is 1.5 *
    // 1023 / 150 = 10.23, stored as about 167608. Without a sensitivity it is 0, which makes
    // CountsOf fall back on the base class's conversion.
    sensorScale_ =
        precise != 0
            ? arch::saturate<std::int32_t>(data.APS_Lin_C[1] / 2 / precise * 1023 / 150 * (1 << 14))
            : 0;
    // Twenty bits with a sign are all that the chip has for it.
    sensorScale_ = std::clamp(sensorScale_, -(1 << 19), (1 << 19) - 1);
    // Both start from nothing; Compensate works them out once it is told where the lens is.
    oisXInterWord_ = oisYInterWord_ = 0;
    // The sum of the two directions' couplings is twice their mean, in line with the doubled
    // coupling that Compensate writes later.
    afSelfInterWord_ =
        data.hwSelfInterComp != 0
            ? low_word((data.Bz_emCoupling_p_Delta + data.Bz_emCoupling_n_Delta) * 2048)
            : std::int16_t{0};
    // A multiplier of 0 leaves the gain that was set before. In the gain's 14 fraction bits 61'830
    // is about 3.77, the gain for a multiplier of 1.
    if (data.focusGainMultiplier != 0)
        focusFilters_.gain =
            static_cast<std::uint32_t>(data.focusGainMultiplier * 61'830) & 0x7FFFF;
}

/// In a closed loop a code is the lens's target, and the coil's own register has to be empty.
int CAutoFocusAD5844::DriveCoil(int code, bool ringingChanged) {
    using focus::ad584x::focus_drive;
    // An open loop writes each code, even one equal to the last.
    if (!focusLoop_.closed) return Send(word(focus_drive, FocusWord(code)));
    // An unchanged target needs no write, unless DriveFocus has just queued a new ringing word,
    // which is then followed by the target once more.
    if (hasTarget_ && code == lastCode_ && !ringingChanged) return 0;
    // The first target since the loop was closed, or since a failed write: the coil's register is
    // emptied just before it.
    if (!hasTarget_) Send(word(focus_drive, FocusWord(0)).queued());
    // Eleven bits in two's complement, so a code of -5 is sent as 0x7FB.
    const int err = Send(word(loops::focus_target, code & 0x7FFu));
    hasTarget_ = err == 0;
    return err;
}

/// The closed loop's sensor comes scaled, and without what the chip itself compensates.
float CAutoFocusAD5844::CountsOf(Drives halves,
                                 const focus::PositionModel::Disturbance& disturbance,
                                 bool stored) const {
    // An open loop, a stored reading and a missing scale go the usual way. The last condition also
    // keeps the division below from a zero.
    if (!focusLoop_.closed || stored || sensorScale_ == 0)
        return CAutoFocusAD584x::CountsOf(halves, disturbance, stored);
    // Takes the chip's scale out again: with a sensorScale_ of 16384, which is 1.0, a reading of
    // 400 gives 200 counts.
    const float counts =
        halves.x * static_cast<float>(1 << 14) / static_cast<float>(sensorScale_) / 2;
    // The coil's own field is subtracted here only if the chip doesn't do it, or it would be taken
    // off twice.
    return counts - disturbance.drives -
           (model_.Data().hwSelfInterComp != 0 ? 0 : disturbance.coil);
}

// Sends a word with 11 fraction bits, 0.5 being 1024, and only if it differs from the image of
// what the chip has. After a failed write the image stays old, so the next call tries again. From
// 16 upwards the value wraps.
void CAutoFocusAD5844::UpdateWord(std::int16_t& image, std::uint8_t reg, float value) {
    const std::int16_t word = low_word(value * 2048);
    if (word == image) return;
    if (Send(focus::word(reg, static_cast<std::uint16_t>(word))) == 0) image = word;
}

/// The chip takes the stabiliser's influence off as it moves, by its slope where the lens is now.
void CAutoFocusAD5844::Compensate(const focus::PositionModel::Surroundings& around) {
    // Codes per micrometre; the record has them with 8 fraction bits.
    const auto codes = [this](unsigned axis) {
        return static_cast<float>(oisData_.micronsToB[axis]) / 256;
    };
    // Both axes are divided by below, so a record without one of them leaves both words alone.
    if (model_.SeesStabiliser() && codes(0) != 0 && codes(1) != 0) {
        const focus::Influence it = model_.InfluenceAt(around.height);
        // The cross term is split in halves, so that x times around.x plus y times around.y
        // contains it.xy * around.x * around.y exactly once.
        const float x = it.x + it.xx * around.x + it.xy * around.y / 2;
        const float y = it.y + it.yy * around.y + it.xy * around.x / 2;
        // The slopes are per micrometre and the chip reckons per code, hence the division.
        UpdateWord(oisXInterWord_, loops::x_interaction, 2 * x / codes(0));
        UpdateWord(oisYInterWord_, loops::y_interaction, 2 * y / codes(1));
    }
    if (model_.Data().hwSelfInterComp != 0)
        UpdateWord(afSelfInterWord_, loops::self_interaction,
                   2 * model_.CouplingAt(static_cast<float>(around.code)));
}

// Looks for the height that, put through the secant formula, gives the code that brings the lens
// where lastCode_ holds it under the present gravity. Each round adds what is still missing: if
// 100 is predicted and asking for 100 reaches 98, the next round asks for 102. The result has 8
// fraction bits, so 102 is returned as 26112.
int CAutoFocusAD5844::GetZGCOLTarget() {
    const focus::CoilModel& coil = model_.Lens();
    const float predicted = coil.HeightOf(lastCode_, currentGravityZ_).height;
    float wanted = predicted;
    // A fixed number of rounds without an early end, each with a line in the log.
    for (int i = 0; i < 10; ++i) {
        const int code = arch::saturate<int>(coil.Secant(wanted) * coil.CodesPerMilliampere() *
                                             (wanted - coil.Rest(currentGravityZ_)));
        const float reached = coil.HeightOf(Limited(code), currentGravityZ_).height;
        CLogger::Print("%s: %s Iter %d: zDesired: %f, zIter %f, zTmp %f, delta %f\n", NameGet(),
                       __func__, i, predicted, wanted, reached, predicted - reached);
        wanted += predicted - reached;
    }
    return arch::saturate<int>(wanted * 256);
}

// Heights are in 1/256 µm. The current is what the target needs by the lens's model, plus the
// controller's step times the slope, so the step has to correct only what the model gets wrong.
int CAutoFocusAD5844::APSMoveToPosition(int step, int* applied, int target) {
    const focus::CoilModel& coil = model_.Lens();
    const auto um = [](int height) { return static_cast<float>(height) / 256; };
    const float slope = ClosedLoopSlope(um(clampTarget_));
    const float ahead = coil.Secant(um(target)) * (um(target) - coil.Rest(currentGravityZ_));
    const float current = ahead + slope * um(step);
    Move(current * coil.CodesPerMilliampere(), slope, step, row_.position.closedLoopWidening,
         nullptr);
    // The model's share is converted to a height and taken off, so that the caller sees the part
    // belonging to its step: 2 mA at 0.1 mA/µm are 20 µm, or 5120. A slope of 0 can't be divided
    // by and reports 0.
    if (applied != nullptr)
        *applied = slope != 0
                       ? arch::saturate<int>(static_cast<float>(lastDrive_) - ahead / slope * 256)
                       : 0;
    return 0;
}

/// Far from the middle the lens answers more or less to the same gain.
void CAutoFocusAD5844::APSEndStopClampCompute(int z, int measured, int* clamped) {
    constexpr std::int64_t far = 10 << 8;
    const sApsCalData& data = model_.Data();
    const float linear = data.APS_Lin_C[1];
    // More than 10 µm away from the last target. The difference is taken in 64 bits, so it can't
    // overflow. Without the adaptive gain or a linear coefficient the gain stays as it is.
    if (data.adaptiveGain != 0 && linear != 0 && std::abs(std::int64_t{clampTarget_} - z) > far) {
        // With t = (z - APS_Lin_C[0]) / linear, share is the derivative by z of APS_Delta_C[1] * t
        // + APS_Delta_C[2] * t * t.
        const float bend = 2 * data.APS_Delta_C[2] / (linear * linear);
        const float share =
            data.APS_Delta_C[1] / linear + bend * (static_cast<float>(z) / 256 - data.APS_Lin_C[0]);
        // Limited twice: a share of 1.2 counts as 1.05 and makes a gain of 4 into 4.2, and the
        // product has to stay between 3.5 and 10. innerLoopGain_ itself isn't changed, so
        // corrections don't pile up.
        const float gain =
            focus::limit(innerLoopGain_ * focus::limit(share, 0.95f, 1.05f), 3.5f, 10.0f);
        focusFilters_.gain = filter_bits(gain, 14, 19);
        WriteFocusGain();
    }
    CAutoFocusAD584x::APSEndStopClampCompute(z, measured, clamped);
}

// Gives a code near the stop and the code of the stop itself; either pointer may be null. The
// result says whether a gravity was received. If not, the codes rest on an assumed sag, either the
// full one or none.
bool CAutoFocusAD5844::ApsGetBzNearEndStop(short* code, short* stopCode, bool wantGravity) {
    constexpr float nearby = 30;
    const sApsCalData& data = model_.Data();
    const bool top = data.topStopSide != 0;
    const float sag = gravityReceived_     ? model_.Lens().Sag(currentGravityZ_)
                      : wantGravity != top ? model_.Lens().FullSag()
                                           : 0;
    const float stop = sag + (top ? data.Top_endStop_DAC : data.Bottom_endStop_DAC);
    const float edge = sag + (top ? data.linear_Top_Delta_DAC : data.linear_Bottom_Delta_DAC);
    if (stopCode != nullptr) *stopCode = arch::saturate<short>(stop);
    // Takes whichever is closer to the stop, the edge of the linear range or the point 30 codes
    // before the stop. At the top, a stop at 400 and an edge at 350 give 370, while an edge at 380
    // gives 380.
    if (code != nullptr)
        *code = arch::saturate<short>(top ? std::max(edge, stop - nearby)
                                          : std::min(edge, stop + nearby));
    return gravityReceived_;
}

// --- the stabiliser's loop -----------------------------------------------------------------------

void CAutoFocusAD5844::StabiliserCalibrated() {
    hallSpinMode_ = oisData_.gld_Hall_Spin_Mode >> 2 & 3;
    // Cleared first, so that a record without both scales leaves zeros and not an earlier record's
    // words.
    OisInnerLoopWords_ = {};
    loopToCodes_ = codesToLoop_ = {};
    const float x = oisData_.micronsToB[0], y = oisData_.micronsToB[1];
    if (x == 0 || y == 0) return;

    const float ratio = y / x;
    const auto hallAxis = [this](unsigned axis) {
        // A sensor with its sign reversed is one turned by half a circle.
        return oisData_.radiansFromXtoH[axis] +
               (oisData_.signHx[axis] == -1 ? std::numbers::pi_v<float> : 0.0f);
    };
    const bool swap = SwapsHall();
    const float u = hallAxis(swap ? 1 : 0), v = hallAxis(swap ? 0 : 1);
    const float p = oisData_.radiansFromXtoB[0], q = oisData_.radiansFromXtoB[1];
    // The ratio evens out the different codes per micrometre of the two axes. Coils exactly along
    // them, with p at 0 and q at 90 degrees, give the identity.
    const focus::Matrix drives =
        focus::Matrix{std::cos(p), std::cos(q) / ratio, ratio * std::sin(p), std::sin(q)}.inverse();
    const float hall[] = {
        swap ? std::cos(u) / ratio : std::cos(u), swap ? std::sin(u) : ratio * std::sin(u),
        swap ? std::cos(v) : std::cos(v) / ratio, swap ? ratio * std::sin(v) : std::sin(v)};
    // The fraction bits differ by group: 11 for the hall scaling, 14 for the correction and the
    // hall directions, 12 for the drives. The matrix goes column by column, yx before xy. In the
    // groups with 14 bits a value of 2.0 would already wrap.
    OisInnerLoopWords_ = {low_word(oisData_.hToBScaling[0] * 2048),
                          low_word(oisData_.hToBScaling[1] * 2048),
                          low_word(oisData_.emCorrection[0] * 16384),
                          low_word(oisData_.emCorrection[1] * 16384),
                          low_word(hall[0] * 16384),
                          low_word(hall[1] * 16384),
                          low_word(hall[2] * 16384),
                          low_word(hall[3] * 16384),
                          low_word(drives.xx * 4096),
                          low_word(drives.yx * 4096),
                          low_word(drives.xy * 4096),
                          low_word(drives.yy * 4096)};
    // Scaling the columns by codes per micrometre lets the matrix take micrometres along the
    // loop's axes and return the coils' codes. Since x and y aren't zero here, the scaling doesn't
    // spoil the inverse below.
    loopToCodes_ = {drives.xx * x / 256, drives.xy * y / 256, drives.yx * x / 256,
                    drives.yy * y / 256};
    codesToLoop_ = loopToCodes_.inverse();
}

focus::StabiliserModel::Bends CAutoFocusAD5844::Bends() const {
    using enum focus::StabiliserModel::Bends;
    return (oisData_.flags & OIS_CAL_EXTENDED) != 0 ? everywhere : never;
}

CAutoFocusAD584x::Drives CAutoFocusAD5844::HallOrder(Drives measured) const {
    // The swap comes before the signs, so signHx is indexed by the axis after it.
    if (SwapsHall()) std::swap(measured.x, measured.y);
    const auto turned = [this](int value, unsigned axis) {
        return static_cast<std::int16_t>(oisData_.signHx[axis] < 0 ? -value : value);
    };
    return {turned(measured.x, 0), turned(measured.y, 1)};
}

// In a closed loop the readings are divided by the same factors that StabiliserCalibrated hands to
// the chip, and no drive is subtracted. With swapped sensors each reading takes the other axis's
// factor; a factor of 0 counts as 1.
focus::Pair CAutoFocusAD5844::HallWithoutDrives(Drives hall) const {
    if (!oisLoop_.closed) return CAutoFocusAD584x::HallWithoutDrives(hall);
    const auto counts = [this](int value, unsigned axis) {
        const float scale = oisData_.hToBScaling[SwapsHall() ? 1 - axis : axis];
        return static_cast<float>(value) / (scale != 0 ? scale : 1);
    };
    return {counts(hall.x, 0), counts(hall.y, 1)};
}

/// The closed loop takes a place, in codes along the axes; the open one takes the coils' codes.
int CAutoFocusAD5844::DriveStabiliser(Drives codes) {
    if (!oisLoop_.closed) return SendDrives(codes);
    const focus::Pair place =
        stabiliser_.PlaceOfCodes({static_cast<float>(codes.x), static_cast<float>(codes.y)});
    return SendDrives(TargetCodes(place));
}

// A place in 1/256 µm times codes per micrometre in 1/256 has 16 fraction bits to lose: 10 µm is
// 2560, and with 2 codes per µm, stored as 512, the target is 20.
CAutoFocusAD584x::Drives CAutoFocusAD5844::TargetCodes(focus::Pair place) const {
    const auto code = [this](float value, unsigned axis) {
        return Limited(arch::saturate<int>(value * oisData_.micronsToB[axis] / 65536));
    };
    return {code(place.x, 0), code(place.y, 1)};
}

int CAutoFocusAD5844::SendDrives(Drives codes) {
    // Close empties sentDrives_, so the first codes after a switch go out even if they are the
    // same.
    if (sentDrives_ == codes) return 0;
    int err;
    // Enabled but still open: both codes go in one write of four bytes, x in the upper half and y
    // in the lower.
    if (oisLoop_.enabled && !oisLoop_.closed)
        err = Send({focus::ad584x::ois_x,
                    static_cast<std::uint32_t>(StabiliserWord(codes.x)) << 16 | (codes.y & 0x7FFu),
                    4});
    else
        err = StreamCodes(codes);
    // After a failure nobody knows what the chip holds, so nothing is remembered and the next call
    // sends again.
    sentDrives_ = err == 0 ? std::optional(codes) : std::nullopt;
    return err;
}

void CAutoFocusAD5844::OisMoveToPosition(int x, int y, int* appliedX, int* appliedY) {
    if (!oisLoop_.closed) return CAutoFocusAD584x::OisMoveToPosition(x, y, appliedX, appliedY);
    const bool byMatrix = (oisData_.flags & OIS_CAL_EXTENDED_SECTION) != 0;
    focus::Pair place = {static_cast<float>(x), static_cast<float>(y)};
    // The host's place becomes coil codes and then a place along the loop's axes. codesToLoop_
    // yields micrometres, hence the factor of 256 for TargetCodes.
    if (byMatrix) {
        place = codesToLoop_ * (stabiliser_.ToCodes() * place);
        place = {place.x * 256, place.y * 256};
    }
    const Drives codes = TargetCodes(place);
    // A chip whose revision is 0 is sent nothing and is reported like a failed write. drives_
    // stays, so the caller gets the old place.
    if (chipRevision_ == 0 || SendDrives(codes) != 0) {
        CLogger::Print("%s: %s: Dac write failed!\n", NameGet(), __func__);
        return Applied(appliedX, appliedY);
    }
    TrackDriveCurrents();
    // The reverse of TargetCodes: 20 codes at a scale of 512 give 2560 again. Starting from the
    // codes and not from the request includes what rounding and the limits have changed.
    const auto back = [this](int code, unsigned axis) {
        const int perMicron = oisData_.micronsToB[axis];
        return perMicron != 0 ? static_cast<float>(code) * 65536 / static_cast<float>(perMicron)
                              : 0;
    };
    const focus::Pair reached = {back(codes.x, 0), back(codes.y, 1)};
    // Goes back the way the request came, by the same pair of matrices, so that drives_ holds coil
    // codes in a closed loop too. OisGetCurrentValue depends on that.
    const focus::Pair raw = byMatrix ? loopToCodes_ * focus::Pair{reached.x / 256, reached.y / 256}
                                     : stabiliser_.ToCodes() * reached;
    drives_ = {arch::saturate<std::int16_t>(raw.x), arch::saturate<std::int16_t>(raw.y)};
    Applied(appliedX, appliedY);
}

int CAutoFocusAD5844::OisGetCurrentValue(float* b1_ma, float* b2_ma) {
    // For one code, so 100 codes are about 14.65 mA.
    constexpr float milliamperes = 0.14648438f;
    PELLUM_CHECK_TEXT(PRE, "b1_ma != NULL && b2_ma != NULL", b1_ma != nullptr && b2_ma != nullptr,
                      return 1);
    *b1_ma = drives_.x * milliamperes;
    *b2_ma = drives_.y * milliamperes;
    return 1;
}

void CAutoFocusAD5844::OisInternalDataGet(COisMetaDataSample* oisSample) const {
    PELLUM_CHECK_TEXT(PRE, "oisSample != NULL", oisSample != nullptr, return );
    const focus::Matrix &hall = stabiliser_.HallToPlace(), &codes = stabiliser_.ToPlace();
    // The lens's field, then the two matrices, each column by column. The sample needs room for
    // all ten words, which get 8 fraction bits.
    const float values[] = {lensField_.x, lensField_.y, hall.xx,  hall.yx,  hall.xy,
                            hall.yy,      codes.xx,     codes.yx, codes.xy, codes.yy};
    std::ranges::transform(values, oisSample->words,
                           [](float value) { return arch::saturate<std::int32_t>(value * 256); });
}

int CAutoFocusAD5844::Info() const {
    const PellumPrinter print = Outputter();
    CAutoFocusAD584x::Info();
    print("%s::Ois Inner Loop Data: \n", chip_.driver);
    for (const std::int16_t word : OisInnerLoopWords_)
        print(" %d", word);
    print("\n  Focus loop: %s, %s, gain %f\n", focusLoop_.enabled ? "enabled" : "disabled",
          focusLoop_.closed ? "closed" : "open", static_cast<double>(innerLoopGain_));
    return print("  Stabiliser's loop: %s, %s\n", oisLoop_.enabled ? "enabled" : "disabled",
                 oisLoop_.closed ? "closed" : "open");
}
