/*
 * Drives a focus coil whose chip comes in two variants, and adapts the shared AD584x driver to it
 * through the row of constants and a set of overrides. IsAttached reads the variant and hands it
 * to the constructor; Reset, which must find a revision before it loads settings, and Standby then
 * branch on it. The state isrcOn_ and isOff_ is shared by Reset, Standby and the ringing control,
 * so that the control register is written with the right mode and a switched-off chip isn't woken
 * by accident. Moves by height go through the model's coil to a code, while sensor halves come out
 * of frame_.
 */
#include "camera/drivers/FOCUS/CAutoFocusROHM64305.h"

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/position/TwoSensorModel.h"
#include "camera/drivers/FOCUS/position/chips.h"
#include "camera/drivers/FOCUS/report.h"
#include "camera/drivers/FOCUS/rohm6430x_registers.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

namespace {

using focus::word;
namespace rohm = focus::rohm6430x;

// The values the identification register may give. The early one is switched off when parked and
// has its own settings.
constexpr unsigned early_variant = 5, late_variant = 9;

// Comes to about 0.459 ohms for each count, so a full reading of 4095 would be about 1881 ohms.
constexpr float ohms_a_count = 3 * 1200 / 4095.0f / 1.9138f;

constexpr CAutoFocusAD584x::Row rohm64305 = {.chip = {.driver = "CAutoFocusROHM64305",
                                                      .id = 0x64305,
                                                      .hallTrims = 0,
                                                      .lowestCode = -1024,
                                                      .oldestRevision = 0xB1,
                                                      .parkTime = 16'666'000,
                                                      .wakeTime = 1'000'000,
                                                      .fixedBits = 11,
                                                      .stabilises = false},
                                             .registers = {.identity = 0,
                                                           .afe_offset = rohm::afe_offset,
                                                           .ois_bias = 0,
                                                           .aps_current = rohm::bias,
                                                           .afe_gain = 0,
                                                           .ringing = 0,
                                                           .ois_supply = 0,
                                                           .aps_supply = 0,
                                                           .softens_by_step = false,
                                                           .coil_monitor = rohm::coil_monitor,
                                                           .ohms_a_count = ohms_a_count},
                                             .position = focus::rohm64305_position,
                                             .afeGain = 0};

// Unlike the late settings, these also clear the parking register.
constexpr focus::Write early_settings[] = {
    word(0x14, 0x0133).queued(),          word(0x15, 0x0155).queued(), word(0x16, 0x0000).queued(),
    word(rohm::parking, 0x0000).queued(), word(0x3F, 0x0005).queued(), word(0x40, 0x0003).queued(),
    word(0x41, 0x0428).queued()};
constexpr focus::Write late_settings[] = {word(0x14, 0x0115).queued(), word(0x15, 0x0155).queued(),
                                          word(0x16, 0x0115).queued(), word(0x3F, 0x0005).queued(),
                                          word(0x40, 0x0001).queued(), word(0x41, 0x00FF).queued()};

// The enable bit 0x0200 with code 117, which is what resonance_setting gives for 76.9 Hz, for
// example.
constexpr std::uint16_t usual_resonance = 0x0275;

/// A module that doesn't say how its lens rings keeps the usual setting.
std::uint16_t resonance_setting(float hertz) {
    // The code has nine bits, and the enable bit sits just above them, so the two can be joined by
    // OR.
    constexpr std::uint16_t enabled = 0x0200, most = 0x01FF;
    // Written as a negation so that NaN, too, gets the usual setting, along with zero and negative
    // values.
    if (!(hertz > 0)) return usual_resonance;
    // A step is 0.4 Hz, and 49.2 Hz is code 48. For 80.1 Hz this gives 30.9 / 0.4 + 48 = 125.25,
    // thus code 125 and the setting 0x027D. Code 0 is reached at 30 Hz and code 511 at about 234.4
    // Hz; frequencies beyond them are held at the ends.
    const int code = arch::saturate<int>((hertz - 49.2f) / 0.4f + 48);
    return static_cast<std::uint16_t>(focus::limit<int>(code, 0, most) | enabled);
}

} // namespace

CAutoFocusDevice* CAutoFocusROHM64305::IsAttached(CSMBusController* ioCtrl, const char* name,
                                                  CObject* parent,
                                                  const sCImageSensorInfo* sensorInfo,
                                                  unsigned long) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    if (!focus::read(*ioCtrl, rohm::sensor_address, 0, 2)) {
        ioCtrl->CounterAdd(-1); // an absent chip is no error of the bus
        return nullptr;
    }
    const auto variant = focus::read(*ioCtrl, rohm::address, rohm::identification, 2);
    // An empty optional differs from both variants, so a failed read leaves here, too. Past this
    // line *variant surely holds a value.
    if (variant != early_variant && variant != late_variant) return nullptr;
    CAutoFocusDevice* const hFocus =
        pellum::create<CAutoFocusROHM64305>("hFocus != 0", name, parent, ioCtrl, *variant);
    return hFocus;
}

CAutoFocusROHM64305::CAutoFocusROHM64305(const char* name, CObject* parent,
                                         CSMBusController* ioCtrl, unsigned variant)
    : CAutoFocusAD584x(name, parent, ioCtrl, rohm::address, rohm64305), variant_(variant) {
    apsCurrentBiasReg_ = 0;
    // Both records of the last drive start at no_current, the word that Reset writes to the drive
    // register.
    apsLastDrive_ = deviceInfo_.rawDrive = rohm::no_current;
    window_.macroLimiting = false;
    eflTemperatureCoe_ = optics_.perDegree = 2.55f;
    vcmSensitivity_um_per_mA_ = 2.3f;
    // The row has codes for a milliampere, and this field wants milliamperes for a code, hence the
    // reciprocal.
    afDriverSensitivity_mA_per_hwdac_ = 1 / rohm64305.position.codesPerMilliampere;
    sfr_inf_ChartDistance_mm_ = 7800;
    sfr_macro_ChartDistance_mm_ = 400;
    peakMacroUp_ = macroUp_ = HighestDac();
}

// The one place that turns isrcOn_ into a control word. Reset, Standby and FocusISRCEnableSet use
// it, so the chosen softening survives switching off and on.
std::uint16_t CAutoFocusROHM64305::Control() const {
    return isrcOn_ ? rohm::on_softened : rohm::on;
}

// Switches the chip on where needed, waits, and loads the settings only if ReadRevision succeeds.
// The result comes from Dropped() in either case.
int CAutoFocusROHM64305::Reset() {
    constexpr std::uint16_t bias_on = 0x4000, bias_high = 0x8000;
    const bool isEarly = variant_ == early_variant;
    if (isEarly || !isrcOn_) Send(word(rohm::control, Control()));
    isOff_ = false;
    pellum::port::sleep(10);
    if (ReadRevision()) {
        const sApsCalData& data = model_.Data();
        // Calibration option 0xF8 asks for the high bias, except in camera project 26. With
        // apsCurrentBiasReg_ at 0, the later bias word is 0xC000 with it and 0x4000 without.
        const bool high = data.apsCalibrationOption == 0xF8 && data.CameraProject != 26;
        if (!isEarly) Send(word(0x3D, 0x0400).queued());
        Send(word(rohm::bias, bias_on).queued());
        Send(word(0x17, 0x4316).queued());
        Send(word(0x11, 0x0000));
        Send(word(0x13, 0x0505).queued());
        // The second write of this register keeps bias_on in the word, otherwise adding the other
        // bits would clear it again.
        Send(word(rohm::bias, apsCurrentBiasReg_ | bias_on | (high ? bias_high : 0)).queued());
        Send(word(rohm::afe_offset, afeOffsetReg_).queued());
        Send(word(rohm::afe_offset_c, data.afeOffsetRegC));
        Send(word(rohm::drive, rohm::no_current).queued());
        // The tables have seven and six entries and so are different array types. Turning one into
        // a Script gives both branches a common type.
        Send(isEarly ? focus::Script(early_settings) : late_settings);
        Send(word(0x42, 0x0001).queued());
        Send(word(rohm::resonance, usual_resonance));
        // Replaces the usual value just written by the module's own. If the module gives no
        // frequency, the same word is written twice.
        Send(word(rohm::resonance, resonance_setting(data.AFResFrequency)).then_wait(1));
    }
    coilAge_ = 0;
    return Dropped();
}

void CAutoFocusROHM64305::SayUnsupported() const {
    CLogger::Print("CAutoFocusROHM64305 line %d ERROR: deprecated hardware.  This device is not "
                   "supported \n",
                   __LINE__);
}

int CAutoFocusROHM64305::Info() const {
    const focus::Report report(Outputter());
    const sApsCalData& it = model_.Data();
    CAutoFocusAD584x::Info();
    report("Variant, ISRC on, allowed", variant_, isrcOn_, ringingControlEnabled_);
    // Both are fixed-point numbers with sixteen fractional bits: a stored 98304 prints as 1.5.
    report("Coil resistance, temperature", coilResistance_ / 65536.0, coilTemperature_ / 65536.0);
    report.Title("\n\n\n ************ Delta Calibration ************ \n");
    report("apsCurrentBiasReg, afeOffsetReg, afeOffsetRegC, afeGainReg", it.apsCurrentBiasReg,
           it.afeOffsetReg, it.afeOffsetRegC, it.afeGainReg);
    report("APS calibration option, sign option", it.apsCalibrationOption, it.ApsSectionFlags);
    report("beta2_Delta", it.d2_Delta);
    report("UT_AF_emCOupling_Delta", it.AF_emCoupling_Delta);
    // The cast shows the top stop as a signed number, so the bits 0xFFF0 print as -16.
    report("end stops raw, bottom and top", it.endstop_MI_Delta,
           static_cast<std::int16_t>(it.topEndStopRaw));
    report("Infinity focus position",
           model_.FactoryHeight(static_cast<std::int16_t>(it.PFL_raw), it.PFL_Temp_Delta));
    report("Charts, measured pos", it.AFCalZPos);
    report("Charts, distance", it.AFCalDistance);
    report("Macro limit distance", it.macroLimitDistance);
    return 0;
}

// --- the focus coil ------------------------------------------------------------------------------

int CAutoFocusROHM64305::DriveCoil(int code, bool) {
    // With a revision of 0 nothing is sent, and the caller still gets 0. The message is left out
    // when initFailed_ is set.
    if (chipRevision_ != 0)
        return Send(word(rohm::drive, static_cast<unsigned>(code + rohm::no_current)));
    if (!initFailed_) SayUnsupported();
    return 0;
}

int CAutoFocusROHM64305::Standby(bool enter) {
    // Worked out before the base's Standby runs, since that may change the very state tested here.
    // A lens already parked at code 0 needs no second parking.
    const bool parks = enter && focusEnabled_ && (resetStatus_ != parked || lastCode_ != 0);
    // The chip has to be on before the base's Standby sends anything to wake the lens.
    if (!enter && isOff_) {
        Send(word(rohm::control, Control()).then_wait(10));
        isOff_ = false;
    }
    // An error from the base ends it here, so the chip isn't switched off after a failed parking.
    if (const int err = CAutoFocusAD584x::Standby(enter); err != 0 || !parks) return err;
    if (variant_ == early_variant) {
        // The current is taken away first, and only then is the chip switched off. isOff_ makes
        // the next waking switch it on again.
        Send(word(rohm::drive, rohm::no_current));
        Send(word(rohm::control, rohm::off));
        isOff_ = true;
    }
    Send(word(rohm::parking, 0x0000));
    return 0;
}

int CAutoFocusROHM64305::UpdateZGravity(float z, bool apply) {
    // The value is passed on in any case, but is applied at once only when IsSample() is false.
    return CAutoFocusAD584x::UpdateZGravity(z, apply && !IsSample());
}

void CAutoFocusROHM64305::FocusMacroLimitingMode(unsigned int mode) {
    // Only mode 1 counts as on; 0, 2 and higher modes all reach the base as 0.
    CAutoFocusAD584x::FocusMacroLimitingMode(mode == 1);
}

// Softening is on only if it is requested and ringing control allows it. The request is stored
// first, even when it can't be met: asked for while ringing control is off, it takes effect once
// EnableAFRingingControlSet allows it.
int CAutoFocusROHM64305::FocusISRCEnableSet(bool on) {
    PELLUM_MESSAGE(debugLevel_, "isrcEnabled = %d\n", on);
    isrcRequested_ = on;
    const bool wanted = on && ringingControlEnabled_;
    // The shortcut holds only while ringing control is allowed. When it isn't, the control word is
    // written again, even if unchanged.
    if (wanted == isrcOn_ && ringingControlEnabled_) return 0;
    PELLUM_MESSAGE(debugLevel_, wanted ? "turn ON ISRC \n " : "turn oFF ISRC \n ");
    // Stored even when the chip is off, because the control word sent on waking is built from it.
    isrcOn_ = wanted;
    if (!isOff_) Send(word(rohm::control, Control())); // this would switch it on
    return 0;
}

int CAutoFocusROHM64305::EnableAFRingingControlSet(unsigned char on) {
    ringingControlEnabled_ = on != 0;
    // Runs the last request again under the new permission, so switching ringing control off and
    // on brings back what was asked for.
    return FocusISRCEnableSet(isrcRequested_);
}

int CAutoFocusROHM64305::EnableAFRingingControlGet(unsigned char* on) {
    *on = ringingControlEnabled_;
    return 0;
}

// --- the lens's height ---------------------------------------------------------------------------

CAutoFocusStabilised::Drives CAutoFocusROHM64305::Halves() const {
    // Joins two bytes, high byte first, into a signed sixteen-bit number: 0xFF and 0x38 give -200.
    // West starts at byte 0 and East at byte 2.
    const auto half = [this](std::size_t at) {
        return static_cast<std::int16_t>(frame_[at] << 8 | frame_[at + 1]);
    };
    return {half(0), half(2)};
}

// The reverse of Halves: it splits the values into the same byte order, so -200 is stored as 0xFF
// and 0x38. Readings that don't ask for a new frame then see these values.
void CAutoFocusROHM64305::SetAPSRaw(short west, short east, float temperature) {
    const unsigned char bytes[] = {
        static_cast<unsigned char>(west >> 8), static_cast<unsigned char>(west),
        static_cast<unsigned char>(east >> 8), static_cast<unsigned char>(east)};
    std::ranges::copy(bytes, frame_.begin());
    TemperatureSet(temperature);
}

void CAutoFocusROHM64305::ApsGetRawSensorMeasurement(short* west, short* east, int* resistance,
                                                     bool readNow) {
    if (readNow) {
        WatchCoil(true);
        ReadFrame();
    }
    CAutoFocusAD584x::ApsGetRawSensorMeasurement(west, east, resistance, readNow);
}

float CAutoFocusROHM64305::APSGetOisInterOffset(sApsGaldrinCalData neutral,
                                                sApsGaldrinCalData macro, float x, float y, float,
                                                float) {
    const std::uint8_t option = model_.Data().apsCalibrationOption;
    // Just these two calibration options use apsOisInterOffset_; with others the offset is 0,
    // though the field is still computed from the position and drives.
    const bool both = option == 0xFD || option == 0xF8;
    // This chip drives no stabiliser itself. drives_ holds what APSSetB1B2 was last given, so that
    // has to be called before this for a current result.
    return focus::field_of(neutral, macro, both ? apsOisInterOffset_ : 0,
                           {.x = x, .y = y, .driveX = drives_.x, .driveY = drives_.y});
}

void CAutoFocusROHM64305::APSMoveToPositionOL(int height, int* applied) {
    CAutoFocusAD584x::APSMoveToPositionOL(height, applied);
    // Has to follow the base's move, so that it copies the code that move has left in currentDac_.
    requestedDac_ = currentDac_; // gravity doesn't take the lens back
}

/// It goes at once, and only what was left of the damping fades.
void CAutoFocusROHM64305::APSMoveToPositionVelOL(int height, int* applied) {
    const focus::CoilModel& coil = model_.Lens();
    // Begin comes before Smooth and Damp, which work on the state of velocity_.
    velocity_.Begin(HeldHeight(height), LastLinear());
    const float target = velocity_.Smooth(HeldHeight(height)) + velocity_.Damp(LastLinear(), 0);
    const float slope = StraightSlope();
    // The code is proportional to the distance from where the lens rests under the present
    // gravity. With a slope of 0.5, 4 codes for a milliampere, a target of 100 and a rest of 40,
    // it is 0.5 * 4 * 60 = 120. A target at the rest needs code 0.
    Move(slope * coil.CodesPerMilliampere() * (target - coil.Rest(currentGravityZ_)), slope,
         focus::z(target), 0, applied);
    requestedDac_ = currentDac_;
}

void CAutoFocusROHM64305::APSGetFocusOffset() {
    constexpr std::size_t charts = 4;
    const sApsCalData& data = model_.Data();
    // EFL is fixed-point and is divided by focus::q16. A value of 0 means the module gave none,
    // and the focal length of the module's row stands in when the offset is computed from the
    // charts.
    const double focal =
        data.EFL != 0 ? data.EFL / focus::q16 : double{model_.ModuleRow().focalLength};
    optics_.Calibrate(data, data.EFL, data.EFL_Temp_Delta,
                      focus::offset_by_charts(data, focal, charts));
}

void CAutoFocusROHM64305::UseNominalEFL() {
    // 0x69999 / 65536 is about 6.6. It overwrites the EFL in the model's data, so the optics must
    // be calibrated again afterwards, which the next call does.
    model_.Data().EFL = 0x69999; // 6.6 mm
    APSGetFocusOffset();
}
