// The chip, and what it does to the focus coil's codes.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"

#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

using focus::word;
namespace regs = focus::ad584x;

// row_ is a reference, so the row has to outlive the driver.
CAutoFocusAD584x::CAutoFocusAD584x(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                   std::uint8_t address, const Row& row)
    : CAutoFocusStabilised(name, parent, ioCtrl, address, row.chip), row_(row),
      afeGainReg_(row.afeGain), model_(row.position), optics_(row.position),
      clamp_(row.position.patience, row.position.longestTravel) {
    apsEnabled_ = apsModeFlag_ = 1;
    eflTemperatureCoe_ = optics_.perDegree;
    // Heights with 8 fraction bits: 20 and 220 µm.
    linearBottom_ = linearGCOLBottom_ = 20 << 8;
    linearTop_ = linearGCOLTop_ = 220 << 8;
}

/// Also a loop that damps its lens itself is gone, and a module's memory may have been silent once.
void CAutoFocusAD584x::SessionBegin() {
    // A lens whose positions end below its stop has this limit only if the host wants it.
    window_.macroLimiting = !row_.position.endsBelowStop;
    CAutoFocusStabilised::SessionBegin();
    apsEnabled_ = 1;
    // The members are set before the ringing control below sends its register, and the modes are
    // back to the usual ones whatever SetPWM left.
    oisPwmMode_ = afPwmMode_ = usualPwmMode;
    EnableAFRingingControlSet(true);
    ARCOnOff(true);
    FocusISRCEnableSet(true);
    endStopClampFlag_ = focus::EndStopClamp::off;
    // A new clamp, so that nothing gathered in the last session limits this one.
    clamp_ = focus::EndStopClamp(row_.position.patience, row_.position.longestTravel);
}

// Tries both addresses and returns the one where the low byte of the identification fits the row.
// Both texts are formats for three integers, and a null one keeps its case quiet.
std::uint8_t CAutoFocusAD584x::Find(CSMBusController* ioCtrl, const Row& row, const char* refused,
                                    const char* absent) {
    for (const std::uint8_t address : {regs::usual_address, regs::other_address}) {
        const auto answer = focus::read(*ioCtrl, address, regs::identification, 2);
        const bool other = address == regs::other_address;
        if (answer && (*answer & 0xFF) == row.registers.identity) return address;
        // Another chip ends the search, even at the first address, and is reported only there.
        if (answer) {
            if (!other && refused != nullptr)
                CLogger::Print(refused, __LINE__, *answer >> 8, *answer & 0xFF);
            return 0;
        }
        ioCtrl->CounterAdd(-1); // an absent chip is no error of the bus
        // Silence is worth a message only after the second address, when both have been tried.
        if (other && absent != nullptr) CLogger::Print(absent, __LINE__, 0, 0);
    }
    return 0;
}

// The reset's own result isn't looked at; what counts is whether the revision can be read
// afterwards.
bool CAutoFocusAD584x::Restart() {
    Send(word(regs::control, 0x0800));
    return ReadRevision();
}

std::uint16_t CAutoFocusAD584x::WithoutSupplies(std::uint16_t control) const {
    if (!apsBiasOn_) control &= ~row_.registers.aps_supply;
    if (!oisBiasOn_) control &= ~row_.registers.ois_supply;
    return control;
}

// Returns 0 only if everything went through. With both supplies wanted there is nothing to clear,
// and the control register isn't even read.
int CAutoFocusAD584x::FinishReset() {
    if (Dropped() != 0) return 1;
    if (apsBiasOn_ && oisBiasOn_) return 0;
    const auto control = Read(regs::control);
    return control ? Send(word(regs::control, WithoutSupplies(*control))) : 1;
}

void CAutoFocusAD584x::Supply(bool& on, bool wanted, std::uint16_t bits) {
    if (on == wanted) return;
    on = wanted; // a chip without power learns it from its next reset
    // Read, change, write: the register has other bits, which must stay as they are.
    const auto control = Read(regs::control);
    if (control) Send(word(regs::control, wanted ? *control | bits : *control & ~bits));
}

// --- codes ---------------------------------------------------------------------------------------

/// The longer the step, the more the chip softens it.
std::optional<std::uint16_t> CAutoFocusAD584x::Ringing(int code) {
    // No value means that the register can stay as it is, either because the mode fits already or
    // because nothing is to be softened.
    if (!arcEnabled_ || !row_.registers.softens_by_step) return std::nullopt;
    const int step = std::abs(code - lastCode_);
    // A move from 100 to 106 is a step of 6, so mode 2, and the register becomes 0x29F.
    // arcForceOff_ is good for one move: reading it here clears it, and that move gets mode 0.
    const int mode = std::exchange(arcForceOff_, false) ? 0 : step < 4 ? 1 : step < 8 ? 2 : 3;
    if ((arcRegister_ >> 8 & 3) == mode) return std::nullopt;
    return static_cast<std::uint16_t>(arcBase_ | mode << 8);
}

// lastCode_ must still be the previous code when this runs, because Ringing measures the step from
// it. The ringing word goes ahead of the code, so that this very step is softened by it.
int CAutoFocusAD584x::DriveFocus(int code) {
    const auto ringing = Ringing(code);
    if (ringing) Send(word(row_.registers.ringing, *ringing).queued());
    const int err = DriveCoil(code, ringing.has_value());
    // Remembered only if the code got through. After a failure Ringing still sees the old mode and
    // offers the new word again.
    if (ringing && err == 0) arcRegister_ = *ringing;
    if (err == 0) velOLTargetCode_ = static_cast<std::int16_t>(code);
    return err;
}

int CAutoFocusAD584x::DriveCoil(int code, bool) {
    return Send(word(regs::focus_drive, FocusWord(code)));
}

/// Which isn't a position's, so gravity changes nothing of it.
void CAutoFocusAD584x::ApsSetRawActuatorValue(short code) {
    // The code comes in the interface's counting, and FromOutside takes its zero off. currentDac_
    // follows only after a successful write.
    if (WriteCode(FromOutside(code)) == 0) currentDac_ = DacOf(lastCode_);
}

void CAutoFocusAD584x::APSGetRawActuatorValue(short* Bz) {
    PELLUM_CHECK_TEXT(PRE, "Bz != NULL", Bz != nullptr, return );
    *Bz = LastCode();
}

void CAutoFocusAD584x::APSGetLastDriveValue(int* last_z) {
    PELLUM_CHECK_TEXT(PRE, "last_z != NULL", last_z != nullptr, return );
    *last_z = lastDrive_;
}

float CAutoFocusAD584x::GetAFCurrent(int) {
    return static_cast<float>(lastCode_) / model_.Lens().CodesPerMilliampere();
}

// Takes the interface's zero off first, since the coupling is both looked up by the code and
// multiplied with it.
float CAutoFocusAD584x::ApsBzCorrection(float drive) {
    const float code = drive - row_.position.zeroCode;
    return model_.NominalCouplingAt(code) * code;
}

// --- logical positions ---------------------------------------------------------------------------

int CAutoFocusAD584x::MoveToPosition(unsigned short position, unsigned short fraction) {
    // Positions above 255 count as 255. The fraction is in 65536ths, so 100 with 32768 is 100.5.
    const unsigned short held = std::min<unsigned short>(position, 255);
    // Has to be set before the move, whose call of Ringing uses it up.
    arcForceOff_ = true;
    return MoveToCode(window_.CodeOf(held + static_cast<float>(fraction) / 65536), held);
}

// Sets the target without driving the coil. DriveFocus also updates velOLTargetCode_ with each
// code that gets through.
void CAutoFocusAD584x::MoveToPositionVelOL(unsigned short position) {
    const unsigned short held = std::min<unsigned short>(position, 255);
    requestedDac_ = window_.CodeOf(held);
    currentDac_ = HeldCode(requestedDac_);
    currentPosition_ = held;
    velOLTargetCode_ = FocusCode(CodeOf(currentDac_));
}

unsigned short CAutoFocusAD584x::GetLogicalOLPosFromCurrentDAC() {
    // From the code driven last and not from currentDac_, which MoveToPositionVelOL sets without
    // moving the lens.
    return window_.PositionOf(DacOf(lastCode_));
}

unsigned short CAutoFocusAD584x::DoZtoOLMapping(unsigned short position) {
    return window_.OpenLoopPosition(position, currentGravityZ_);
}

void CAutoFocusAD584x::FocusMacroLimitingMode(unsigned int mode) {
    window_.macroLimiting = mode != 0;
    LimitsChanged();
}

void CAutoFocusAD584x::LimitsChanged() {
    // infDown_ and macroUp_ are copies of the window's limits and have to be taken again after
    // each calibration of it.
    window_.Calibrate(row_.position, model_.ModuleRow(), model_.Data());
    infDown_ = window_.infinity;
    macroUp_ = window_.macro;
    // Elsewhere the range of the search is the calibration's, or what the host has made of it.
    if (row_.position.searchByLimits) Publish();
}

void CAutoFocusAD584x::GravityChanged() {
    model_.Follow(currentGravityZ_, apsControl.endStopGravityTracking);
}

// --- ringing -------------------------------------------------------------------------------------

int CAutoFocusAD584x::FocusARCControlSet(unsigned int value) {
    // Only kept: ten bits, of which the upper two are the mode that Ringing compares. ARCOnOff
    // sends them if the control is already on and stays on.
    arcRegister_ = value & 0x3FF;
    return 0;
}

int CAutoFocusAD584x::ARCOnOff(bool on) {
    // The wish is kept apart from the state, so that EnableAFRingingControlSet can bring it back
    // after a time in which the control wasn't allowed.
    arcRequested_ = on;
    const bool enabled = on && ringingControlEnabled_;
    if (!enabled)
        arcMode_ = arcRegister_ = 0;
    else if (!arcEnabled_)
        arcRegister_ = arcBase_ | (arcMode_ = 1) << 8;
    // Changed only now, because the test above needs the old state: going from off to on starts
    // with mode 1, or 0x19F, while a control that was on keeps its register.
    arcEnabled_ = enabled;
    Send(word(row_.registers.ringing, arcRegister_));
    return 0;
}

int CAutoFocusAD584x::ARCModeSet(unsigned int mode) {
    if (!ringingControlEnabled_ || !arcEnabled_) return 0;
    // Two modes can be chosen here: 0 and 1 give 0x19F, anything higher 0x39F. While the control
    // is off the call does nothing and returns 0.
    arcMode_ = mode < 2 ? 1 : 3;
    arcRegister_ = arcBase_ | arcMode_ << 8;
    return Send(word(row_.registers.ringing, arcRegister_));
}

int CAutoFocusAD584x::EnableAFRingingControlSet(unsigned char on) {
    ringingControlEnabled_ = on != 0;
    // Allowing the control doesn't turn it on by itself; it returns to what ARCOnOff was last
    // asked for.
    return ARCOnOff(arcRequested_);
}

int CAutoFocusAD584x::EnableAFRingingControlGet(unsigned char* on) {
    *on = ringingControlEnabled_;
    return 0;
}

void CAutoFocusAD584x::SetPWM(signed char ois, signed char af) {
    oisPwmMode_ = ois & 3;
    afPwmMode_ = af & 3;
    // The present codes are handed on once more, so that the new modes don't wait for the next
    // move. LastCode adds the zero that ApsSetRawActuatorValue takes off again.
    ApsSetRawActuatorValue(LastCode());
    Send(word(regs::ois_x, StabiliserWord(drives_.x)));
}
