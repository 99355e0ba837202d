/*
 * Runs a focus and stabiliser chip whose modules carry two position sensors. A probe reads the
 * chip's identification and creates the driver, whose constructor fills in defaults and then
 * resets the chip with register lists chosen by its revision. Calibration data goes both to the
 * base class and to sensors_, and a measurement turns the two raw readings into one height through
 * that model. The focus offset comes from model_ and sensors_ together, so both need their
 * calibration before it is worked out.
 */
#include "camera/drivers/FOCUS/CAutoFocusAD5842.h"

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/position/chips.h"
#include "camera/drivers/FOCUS/position/older_focus.h"
#include "camera/drivers/FOCUS/report.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

namespace {

using focus::word;
namespace regs = focus::ad584x;

// The constructor hands this to the base class, and its position part to sensors_ as well, so both
// work from the same figures.
constexpr CAutoFocusAD584x::Row ad5842 = {
    .chip = {.driver = "CAutoFocusAD5842",
             .id = 0x5842,
             .hallTrims = 0x07,
             .limitBits = 10,
             .stabiliser = {.records = focus::StabiliserChip::Records::flagged, .farthest = 90}},
    .registers = regs::ad5842,
    .position = focus::ad5842_position,
    .afeGain = 0x0900};

/// Opens the registers that hold trims.
enum : std::uint16_t { trims = 0xA0, unlocked = 0x5C3B, locked = 0 };

using focus::z;

} // namespace

CAutoFocusDevice* CAutoFocusAD5842::IsAttached(CSMBusController* ioCtrl, const char* name,
                                               CObject* parent, const sCImageSensorInfo* sensorInfo,
                                               unsigned long) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    const auto answer = focus::read(*ioCtrl, regs::other_address, regs::identification, 2);
    if (!answer) ioCtrl->CounterAdd(-1); // an absent chip is no error of the bus
    // Only the low byte counts, and a failed read becomes 0, which the range below refuses. 0x1203
    // gives 3 and is accepted, while 0x1205 gives 5 and is not.
    const int identity = answer.value_or(0) & 0xFF;
    if (identity < 2 || identity > 4) return nullptr;
    CAutoFocusDevice* const hFocus =
        pellum::create<CAutoFocusAD5842>("hFocus != 0", name, parent, ioCtrl, regs::other_address);
    return hFocus;
}

CAutoFocusAD5842::CAutoFocusAD5842(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                   std::uint8_t address)
    : CAutoFocusAD584x(name, parent, ioCtrl, address, ad5842), sensors_(ad5842.position) {
    // A default until StabiliserCalibrated() chooses by actuator.
    arcRegister_ = 900;
    vcmSensitivity_um_per_mA_ = 2.73f;
    // Codes a step divided by codes a milliampere leaves milliamperes a step: 4 over 8 would give
    // 0.5.
    afDriverSensitivity_mA_per_hwdac_ =
        static_cast<float>(Step()) / ad5842.position.codesPerMilliampere;
    sfr_inf_ChartDistance_mm_ = 3600;
    sfr_macro_ChartDistance_mm_ = 100;
    peakMacroUp_ = macroUp_ = HighestDac();
    // The stabiliser works from these defaults until a module's own calibration arrives. They are
    // in place before the reset runs.
    oisData_ = focus::unmeasured_stabiliser();
    stabiliser_.Calibrate(oisData_, Bends(), chip_.stabiliser);
    // A failed reset is logged and nothing more; the object still comes into being, and the caller
    // gets no other sign of it.
    if (CAutoFocusAD5842::Reset() != 0) PELLUM_ERROR(debugLevel_, "%s: Init failed\n", NameGet());
}

// Rewrites the chip's settings from the values held in this object, so what was set before
// survives a reset. Settings come first, then the fixed lists, then the trims.
int CAutoFocusAD5842::Reset() {
    // The trim registers take a write only between the unlocking word and the locking one, so
    // these three stay together and in this order.
    static constexpr focus::Write secondRevision[] = {
        word(trims, unlocked).queued(), word(0xB0, 0x2000).queued(), word(trims, locked)};
    static constexpr focus::Write sensors[] = {
        word(regs::ad5842.ois_bias, 0x1B1B).queued(), word(0x0D, 0x0019).queued(),
        word(0x10, 0x1DDB).queued(), word(0x13, 0x1DE7).then_wait(2)};
    static constexpr focus::Write drives[] = {
        word(regs::control, 0x05BF).queued(),     word(0x16, 0x0111).queued(),
        word(regs::ois_x, 0x1000).queued(),       word(regs::ois_y, 0x0000).queued(),
        word(regs::focus_drive, 0x1000).queued(), word(0x0B, 0x0000)};
    // Without a restart no register is written here, and FinishReset() alone settles the result.
    if (!Restart()) return FinishReset();

    const regs::Registers& it = regs::ad5842;
    // Revisions below 2 have the registers for the amplifier offset and the Hall trims the other
    // way round. On revision 1 the offset goes to 0x07 and the trims to afe_offset; from revision
    // 2 on it is the reverse. Both writes below must follow the same choice.
    const bool first = chipRevision_ < 2;
    // Revision 2 alone gets this, not the later ones.
    if (chipRevision_ == 2) Send(secondRevision);
    // With softening off the register is left alone here.
    if (arcEnabled_) Send(word(it.ringing, arcRegister_));
    Send(word(it.afe_gain, afeGainReg_).queued());
    Send(word(it.aps_current, apsCurrentBiasReg_).queued());
    Send(word(first ? chip_.hallTrims : it.afe_offset, afeOffsetReg_));
    Send(sensors);
    Send(drives);
    if (!first) {
        constexpr int trim = 0xC5;
        Send(word(trims, unlocked).queued());
        Send(word(0xE0, 0x00E5));
        // Sets bit 7 and keeps the other bits, so 0x0012 becomes 0x0092. If the read fails nothing
        // is written, since the other bits would be unknown.
        if (const auto value = Read(trim)) Send(word(trim, *value | 0x0080u));
        // Sent whether or not the trim could be read, so that the registers don't stay open.
        Send(word(trims, locked));
    }
    coilAge_ = 0;
    Send(HallTrims(first ? it.afe_offset : chip_.hallTrims).queued());
    // Replaces the 0x1B1B that the sensors list put in this same register, so it has to come after
    // that list.
    Send(word(it.ois_bias, oisBiasReg_).then_wait(1));
    return FinishReset();
}

int CAutoFocusAD5842::Start() { return Send(word(regs::start, 0x0703)); }

// An unchanged state sends nothing. Switching off writes 0 to the chip but keeps arcRegister_, so
// that switching on again has the value at hand.
int CAutoFocusAD5842::ARCOnOff(bool on) {
    if (arcEnabled_ == on) return 0;
    arcEnabled_ = on;
    return Send(word(row_.registers.ringing, on ? arcRegister_ : 0));
}

// --- calibration ---------------------------------------------------------------------------------

void CAutoFocusAD5842::APSCalibrationDataSet(const sApsCalData* data) {
    // The coefficient in force is saved before the base class takes the data and set again at the
    // end, so the new data can't change it.
    const float perDegree = eflTemperatureCoe_; // these modules don't say
    // Done ahead of the base class's turn, so that any override of this class called from there
    // finds sensors_ already calibrated.
    sensors_.Calibrate(*data);
    CAutoFocusAD584x::APSCalibrationDataSet(data);
    velocity_.runs = focus::VelocityFilter::settling; // it drives the lens at once
    SetEFLTemperatureCoe(perDegree);
}

/// The actuator's maker decides how steps are softened.
void CAutoFocusAD5842::StabiliserCalibrated() {
    // The bits from the fifth up name the maker. An ID of 0x25 gives 1 and so 884, 0x45 gives 2
    // and so 900, and 0x65 gives 3, which is unknown and leaves 0.
    const int actuator = oisData_.focusActuatorID >> 5;
    arcRegister_ = actuator == 1 ? 884 : actuator == 2 ? 900 : 0;
    // 0 is also what ARCOnOff() writes to switch softening off, so with an unknown actuator the
    // chip is sent the same word either way.
    if (arcRegister_ == 0) PELLUM_ERROR(debugLevel_, "%s: Invalid Actuator\n", NameGet());
    LimitsChanged();
    // With bit 0 of the option set, sensors_ stays as its own calibration left it. The option
    // comes from the position data, so the outcome depends on that data being there first.
    if ((model_.Data().apsCalibrationOption & 1) == 0) sensors_.Correct(oisData_);
}

void CAutoFocusAD5842::SetRecalibratedBetaValues(short west, short east) {
    sensors_.SetDrifts(west, east);
}

void CAutoFocusAD5842::SetRecalibratedApsRawOffsetValue(short west, short east, float temperature,
                                                        short drive, int oisX, int oisY,
                                                        bool apply) {
    CAutoFocusAD584x::SetRecalibratedApsRawOffsetValue(west, east, temperature, drive, oisX, oisY,
                                                       apply);
    // Taken after the base class has dealt with the new offsets.
    const sApsCalData& data = model_.Data();
    focus::PositionModel::Surroundings around = Around(oisX, oisY, 0);
    // The comparison is made for height 0, whatever Around() filled in; only the rest of the
    // surroundings is used.
    around.height = 0;
    // The stored end stop offsets go in with the temperature they belong to, the new ones with
    // theirs, so that a drift with temperature can be told from a real shift. The stored
    // temperature has 8 fraction bits: 6400 is 25 degrees.
    sensors_.Recalibrate(
        {static_cast<float>(data.endstop_offset_W), static_cast<float>(data.endstop_offset_E)},
        data.endstop_sensor_temp / 256.0f, {static_cast<float>(west), static_cast<float>(east)},
        temperature, around, model_.Between(0));
}

// Works from model_ and sensors_ as they stand, so it has to run again after either changes.
void CAutoFocusAD5842::APSGetFocusOffset() {
    const focus::InfinityFocus it = focus::infinity_focus(model_.Data(), model_, sensors_);
    optics_.Calibrate(model_.Data(), it.focalLength, it.calibratedAt, it.offset);
}

int CAutoFocusAD5842::GetNominalEFL() {
    const int measured = model_.Data().EFL;
    // A measured length of 0 means there is none, and the module table's figure is used, turned
    // into 16 fraction bits: 4.25 becomes 278528.
    return measured != 0 ? measured : arch::saturate<int>(model_.ModuleRow().focalLength * 65536);
}

void CAutoFocusAD5842::UseNominalEFL() {
    // Puts 4.0, with 16 fraction bits, over the calibrated value in the model's own data, then
    // works the focus offset out again from it. The former value isn't kept.
    model_.Data().aps_EFL = 4 << 16;
    APSGetFocusOffset();
}

// --- measurement ---------------------------------------------------------------------------------

void CAutoFocusAD5842::OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short* west,
                                                  short* east) {
    WatchCoil(readNow);
    CAutoFocusAD584x::OisGetRawSensorMeasurement(x, y, readNow, west, east);
}

// The caller's temperature is ignored in favour of temperature_. Besides giving the height, a call
// records it as the last position and refills sample_.
void CAutoFocusAD5842::APSGetPosition(int* out, int oisX, int oisY, float, bool readNow) {
    short x, y, west, east;
    OisGetRawSensorMeasurement(&x, &y, readNow, &west, &east);
    // The weight between the calibrated heights comes from the last height known, as the new one
    // isn't known until this call returns.
    const focus::TwoSensorModel::Reading it =
        sensors_.HeightOf({static_cast<float>(west), static_cast<float>(east)}, temperature_,
                          Around(oisX, oisY, 0), model_.Between(LastHeight()));
    // Heights have 8 fraction bits: 12.5 becomes 3200, and an offset of 64 makes it 3264. A result
    // too large for an int stops at the limit instead of wrapping.
    const int height = arch::saturate<int>(it.height * 256.0 + static_cast<int>(z_offset_));
    // Both fields get the same bits. A negative height keeps its pattern when cast: -256 becomes
    // 0xFFFFFF00.
    apsLastPosition_ = apsLastZ_ = static_cast<std::uint32_t>(height);
    // A caller may pass null to refresh the records alone.
    if (out != nullptr) *out = height;
    // These two words don't come from this measurement. They are saved because the assignment
    // below replaces the whole sample.
    const int distance = sample_.words[2], optical = sample_.words[3];
    sample_ = {{z(it.stabiliser.west), z(it.stabiliser.east), distance, optical, z(it.heights.west),
                z(it.heights.east), 0, 0, z(it.counts.west), 0, z(it.counts.east), 0,
                z(it.coil.west), z(it.coil.east)}};
}

float CAutoFocusAD5842::APSGetOisInterOffset(sApsGaldrinCalData neutral, sApsGaldrinCalData macro,
                                             float x, float y, float, float) {
    // Modules calibrated at one height only have nothing to blend, so the weight is 0 for them.
    // The drives come from drives_, not from the two unnamed arguments.
    const bool both = (model_.Data().apsCalibrationOption & row_.position.twoHeights) != 0;
    return focus::field_of(neutral, macro, both ? model_.Between(LastHeight()) : 0,
                           {.x = x, .y = y, .driveX = drives_.x, .driveY = drives_.y});
}

// --- moves ---------------------------------------------------------------------------------------

/// It isn't softened, only damped.
void CAutoFocusAD5842::APSMoveToPositionVelOL(int height, int* applied) {
    // Worked out as a double, so that the damping can't overflow an int; the result is then held
    // within the int range.
    double target = height;
    if (velGain_ != 0) {
        velocity_.Begin(LastHeight(), LastHeight());
        // Damping is in whole height units and the target has 8 fraction bits, so a damping of
        // -1.5 lowers the target by 384. With a gain of 0 the height goes on unchanged.
        target += 256 * velocity_.Damp(LastHeight(), velGain_);
    }
    APSMoveToPositionOL(arch::saturate<int>(target), applied);
}

// Prints the base class's report first and then the two-sensor data. Fixed-point values are scaled
// on the way out, and the result is 0 in every case.
int CAutoFocusAD5842::Info() const {
    const focus::Report report(Outputter());
    const sApsCalData& it = model_.Data();
    CAutoFocusAD584x::Info();
    report.Sensors(it);
    report("b_adc", it.b_adc_W, it.b_adc_E);
    report("W_ois_inter_c", it.W_ois_inter_c);
    report("E_ois_inter_c", it.E_ois_inter_c);
    report("W_B_emCoupling", it.W_B1_emCoupling, it.W_B2_emCoupling);
    report("E_B_emCoupling", it.E_B1_emCoupling, it.E_B2_emCoupling);
    report("Bz_emCoupling, W and E, p and n", it.w_Bz_emCoupling_p, it.w_Bz_emCoupling_n,
           it.e_Bz_emCoupling_p, it.e_Bz_emCoupling_n);
    report("aps_vcm_c", it.aps_vcm_c);
    report("endstop_offset, W and E, temp", it.endstop_offset_W, it.endstop_offset_E,
           it.endstop_sensor_temp / 256.0);
    report("PFL, W and E", it.aps_W_ADC_PFL, it.aps_E_ADC_PFL);
    report("Q43 PFL zEstimate", it.PFL_zEstimate);
    // Both have 16 fraction bits: 1310720 prints as 20.
    report("Coil resistance, temperature", coilResistance_ / 65536.0, coilTemperature_ / 65536.0);
    return 0;
}
