// The lens's height: measuring it, moving to it, and what is sharp there.

#include "camera/drivers/FOCUS/CAutoFocusAD584x.h"

#include "arch/saturate.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdlib>

namespace {

using focus::z;

// Heights are whole 256ths of a micrometre, so 384 becomes 1.5.
float um(int height) { return static_cast<float>(height) / 256; }

// Lets callers pass null for an output they don't want.
template <typename T>
void give(T* output, T value) {
    if (output != nullptr) *output = value;
}

} // namespace

// --- calibration ---------------------------------------------------------------------------------

void CAutoFocusAD584x::APSCalibrationDataSet(const sApsCalData* data) {
    // Ringing at the coil's resonance is softened; without one the chip keeps its period.
    constexpr float period = 0.0000512f;
    // A zero in the calibration means no value was given, so the register image keeps what it had.
    const auto take = [](std::uint16_t& image, std::uint16_t value) {
        if (value != 0) image = value;
    };
    take(afeGainReg_, data->afeGainReg);
    take(apsCurrentBiasReg_, data->apsCurrentBiasReg);
    take(afeOffsetReg_, data->afeOffsetReg);
    take(oisBiasReg_, data->oisBiasReg);
    // The register holds the resonance's period in steps of 51.2 microseconds, less 128. At 100 Hz
    // that is 195.3 - 128, so 67. At 50 Hz it would be 262 and stops at 255, and above about 152
    // Hz it stops at 0. A frequency of zero never reaches the division.
    if (data->AFResFrequency > 0 && row_.registers.softens_by_step) {
        arcBase_ = std::min<std::uint16_t>(
            arch::saturate<std::uint8_t>(1 / (data->AFResFrequency * period) - 128), 0xFF);
        // The mode goes in the upper byte and the period in the lower, which is why the period may
        // not pass 0xFF.
        arcRegister_ = static_cast<std::uint16_t>(arcBase_ | arcMode_ << 8);
    }

    // The model takes the calibration first, because the stops, heights and module row read below
    // come out of it.
    model_.Calibrate(*data);
    model_.Follow(currentGravityZ_, apsControl.endStopGravityTracking);
    eflTemperatureCoe_ = optics_.perDegree = data->EFL_Model_Temp_COE;
    APSGetFocusOffset();
    // A shift found under the old calibration means nothing under the new one. The velocity
    // history goes too, and the last heights start from neutral until a reading replaces them.
    offsetEstimateBESC_ = 0;
    velocity_.Reset();
    apsLastPosition_ = apsLastZ_ = feedback_ = z(Neutral());

    const focus::Module& module = model_.ModuleRow();
    vcmSensitivity_um_per_mA_ = data->vcmSensitivity;
    // Milliamperes for one DAC step: the codes in a step over the codes in a milliampere.
    afDriverSensitivity_mA_per_hwdac_ =
        static_cast<float>(Step()) / row_.position.codesPerMilliampere;
    // A chart distance of zero counts as not measured, and the module's usual distance stands in
    // for it.
    const auto chart = [](float measured, float usual) { return measured != 0 ? measured : usual; };
    sfr_inf_ChartDistance_mm_ = chart(data->AFCalDistanceInf, module.infinityChart);
    sfr_macro_ChartDistance_mm_ = chart(data->AFCalDistanceMacro, module.macroChart);
    peakInfDown_ = static_cast<std::uint16_t>(data->infdPeak / Step());
    peakMacroUp_ = static_cast<std::uint16_t>(data->mcupPeak / Step());
    apsControl.apsSumPolarity = model_.SumsHalves();
    apsControl.bottomEndstop = z(model_.BottomStop());
    apsControl.dualHeightN = z(model_.LowerHeight());
    apsControl.dualHeightM = z(model_.UpperHeight());
    LimitsChanged();
    // Copies the model's results to the base's fields before PositionCalibrated runs.
    Publish();
    PositionCalibrated();
}

/// For the base's own answers.
void CAutoFocusAD584x::Publish() {
    // The window handed over here is the one Move later holds its codes to, so a change to the
    // model's limits needs another Publish.
    model_.Search(window_);
    neutralPosition_ = z(Neutral());
    gravitySag_ = z(model_.HalfSag());
    linearTop_ = z(model_.Linear().top);
    linearBottom_ = z(model_.Linear().bottom);
    linearGCOLTop_ = z(model_.OpenLoop().top);
    linearGCOLBottom_ = z(model_.OpenLoop().bottom);
    moveGain_ = model_.MoveGain();
}

// Gives the model's working copy, so after UseNominalEFL the nominal focal length is in it, not
// the one first handed in.
void CAutoFocusAD584x::APSCalibrationDataGet(sApsCalData* data) { *data = model_.Data(); }

void CAutoFocusAD584x::APSGldCalibrationDataGet(float* low, float* high) {
    const sApsCalData& data = model_.Data();
    // Any other camera has no such tables and leaves both outputs as they were. Otherwise each
    // output must have room for a whole table.
    const focus::Camera camera = model_.ModuleRow().camera;
    if (camera == focus::Camera::other) return;
    const bool tele = camera == focus::Camera::tele;
    std::ranges::copy(tele ? data.ois_inter_tele_c : data.ois_inter_c, low);
    std::ranges::copy(tele ? data.ois_inter_tele_c_M : data.ois_inter_c_M, high);
}

void CAutoFocusAD584x::ApsGetGravitySag() { gravitySag_ = z(model_.HalfSag()); }

void CAutoFocusAD584x::APSGainGet(float* gain) {
    *gain = model_.Data().vcmSensitivityHighPrecision / model_.Lens().CodesPerMilliampere();
}

/// The codes that bring the lens near its bottom stop, and onto it.
bool CAutoFocusAD584x::ApsGetBzNearEndStop(short* code, short* stopCode, bool wantGravity) {
    const sApsCalData& data = model_.Data();
    // Measured gravity is best. Before any has arrived, the caller chooses between the full sag
    // and none. The returned flag tells whether the measured value was used.
    const float sag = gravityReceived_ ? model_.Lens().Sag(currentGravityZ_)
                      : wantGravity    ? model_.Lens().FullSag()
                                       : 0;
    give(code, arch::saturate<short>(data.linear_Bottom_Delta_DAC + sag));
    give(stopCode, arch::saturate<short>(data.Bottom_endStop_DAC + sag));
    return gravityReceived_;
}

void CAutoFocusAD584x::ApsGetValueAtStops(short* a, short* b, short* c, short* d) {
    const sApsCalData& data = model_.Data();
    *a = *b = data.endstop_MI_Delta;
    *c = *d = static_cast<short>(data.topEndStopRaw);
}

// --- measurement ---------------------------------------------------------------------------------

float CAutoFocusAD584x::Counts(Drives halves) const {
    // Modules differ in whether the height lies in the sum of the two halves or in their
    // difference. With halves of 600 and 400 the result is 500 or 100. The division is done in
    // float, so an odd count keeps its half.
    return static_cast<float>(model_.SumsHalves() ? halves.x + halves.y : halves.x - halves.y) / 2;
}

// Takes off what the coils, the stabiliser and a neighbour add to the sensor. The unnamed flag
// plays no part in this version.
float CAutoFocusAD584x::CountsOf(Drives halves,
                                 const focus::PositionModel::Disturbance& disturbance, bool) const {
    return Counts(halves) - disturbance.Sum();
}

focus::PositionModel::Surroundings CAutoFocusAD584x::Around(int oisX, int oisY,
                                                            float neighbour) const {
    // The drives are those the stabiliser's coils last accepted, and the height is the one already
    // known, since the new one can't be worked out until the disturbance has been taken off.
    return {.code = lastCode_,
            .x = um(oisX),
            .y = um(oisY),
            .driveX = drives_.x,
            .driveY = drives_.y,
            .neighbour = neighbour,
            .height = LastHeight(),
            .neighboursShare = apsOisInterOffset_};
}

// Turns the halves into a height: the disturbance is worked out from the present codes, a new
// frame is read if asked for, and the model then corrects for temperature and offsets. Results
// stay in the apsLast fields and in sample_, where moves and metadata find them. Without readNow
// it works from the frame already held.
void CAutoFocusAD584x::APSDeltaGetPosition(int* out, int oisX, int oisY, float neighbour,
                                           bool readNow, bool stored) {
    WatchCoil(readNow);
    const focus::PositionModel::Surroundings around = Around(oisX, oisY, neighbour);
    const focus::PositionModel::Disturbance disturbance = model_.Disturb(around);
    Compensate(around);
    // Where the coil model alone would put the lens at this code and gravity. It is kept as
    // apsLastTarget_, apart from the measured height.
    const auto openLoop = model_.Lens().HeightOf(lastCode_, currentGravityZ_);
    if (readNow) ReadFrame();
    // Offsets are in sensor counts, so the extra estimate, held as a height, is converted before
    // it joins the one from the bottom-stop search.
    const focus::PositionModel::Offsets offsets = {
        .stop = apsControl.endstopOffset,
        .estimated = model_.ToCounts(apsControl.offsetEstimateExtra) + offsetEstimateBESC_,
        .unexplained = apsControl.offsetEstimate};
    const focus::PositionModel::Reading reading =
        model_.HeightOf(CountsOf(Halves(), disturbance, stored && !readNow), temperature_, offsets,
                        apsControl.useOffsetEstimate);

    const bool besideIt = row_.position.besideStabiliser; // then the neighbour decides
    // Done before apsLastPosition_ is replaced, and used by the next call, since this call's
    // surroundings are already made up.
    if (!besideIt) apsOisInterOffset_ = model_.Between(LastHeight());
    apsLastPosition_ = z(reading.height);
    apsLastZ_ = z(reading.linear);
    apsLastScaled_ = z(reading.heightWithoutOffset);
    feedback_ = z(reading.feedback);
    apsLastTarget_ = z(openLoop.height);
    apsLastDirection_ = static_cast<std::int16_t>(openLoop.status);
    apsLastDrive_ = deviceInfo_.rawDrive = LastCode();
    lastCounts_ = reading.countsAtCalibration;
    if (out != nullptr) *out = static_cast<int>(apsLastPosition_);

    const float linearGain = model_.Data().APS_Lin_C[1];
    // These two words belong to APSGetObjectDistance and APSGetOpticalFocusPosition. They are
    // saved here because the whole sample is about to be overwritten.
    const int distance = sample_.words[2], optical = sample_.words[3];
    const bool later = row_.position.laterFields;
    // Rows without the later fields have the drives' share included in the first word. The others
    // find it only in the second.
    sample_ = {{z(disturbance.stabiliser + (later ? 0 : disturbance.drives)), z(disturbance.drives),
                distance, optical, static_cast<int>(apsLastZ_), static_cast<int>(apsLastTarget_),
                z(currentGravityZ_), z(reading.counts), z(reading.countsInTheWarm),
                z(reading.countsAtCalibration), z(linearGain * apsControl.offsetEstimate),
                z(linearGain * offsetEstimateBESC_), z(disturbance.coil),
                besideIt ? z(disturbance.neighbour) : 0}};
    // On such rows gravity and two of the count values are reported as zero, so that readers of
    // the older layout see no data there.
    if (!later) sample_.words[6] = sample_.words[7] = sample_.words[9] = 0;
}

void CAutoFocusAD584x::APSDeltaGetTempCorrZ(int* counts) { *counts = z(lastCounts_); }

void CAutoFocusAD584x::APSInternalDataGet(CAutoFocusApsMetaDataSample* apsSample) const {
    PELLUM_CHECK_TEXT(PRE, "apsSample != NULL", apsSample != nullptr, return );
    *apsSample = sample_;
}

// Puts two twelve-bit halves into the frame as the bus would deliver them: 0x123 and 0x456 become
// the bytes 0x12, 0x34 and 0x56. Bits above the twelfth are dropped. Asking for a position with
// readNow afterwards would read a new frame over them.
void CAutoFocusAD584x::SetAPSRaw(short west, short east, float temperature) {
    frame_[3] = static_cast<unsigned char>(west >> 4);
    frame_[4] = static_cast<unsigned char>((west & 0xF) << 4 | (east >> 8 & 0xF));
    frame_[5] = static_cast<unsigned char>(east);
    TemperatureSet(temperature);
}

// Gives the halves of the frame already held and doesn't read a new one. The call still counts
// towards the next coil measurement.
void CAutoFocusAD584x::ApsGetRawSensorMeasurement(short* west, short* east, int* resistance, bool) {
    WatchCoil(false);
    const Drives halves = Halves();
    give(west, halves.x);
    give(east, halves.y);
    give(resistance, coilResistance_);
}

void CAutoFocusAD584x::WatchCoil(bool now) {
    constexpr std::uint16_t seldom = 1000;
    constexpr float copper = 0.004f; // of its resistance, for a degree
    if (row_.registers.coil_monitor == 0) return;
    // A thousand calls pass between unforced reads, counted over all callers, so the interval
    // follows the rate of calls and not a clock.
    if (!now && coilAge_ < seldom) {
        ++coilAge_;
        return;
    }
    // Reset before the read, so a failed read keeps the old values and isn't tried again until the
    // next interval or a forced call.
    coilAge_ = 0;
    const auto counts = Read(row_.registers.coil_monitor);
    if (!counts) return;
    // The sign of the count is dropped, as only the size of the resistance matters.
    const float ohms = std::abs(static_cast<std::int16_t>(*counts)) * row_.registers.ohms_a_count;
    const float cold = model_.Data().coil_res / 256.0f,
                celsius = model_.Data().coil_init_temp / 256.0f;
    // Kept as 16.16 fixed point, as is the temperature below.
    coilResistance_ = arch::saturate<int>(ohms * 65536);
    // Copper's resistance rises evenly with temperature. A coil of 20 ohms at 25 degrees that now
    // has 22 is 10 percent up, which is 25 degrees more, so 50. Without a positive reference
    // resistance and temperature the result is 0.
    coilTemperature_ = cold > 0 && celsius > 0
                           ? arch::saturate<int>(((ohms / cold - 1) / copper + celsius) * 65536)
                           : 0;
}

void CAutoFocusAD584x::ApsGetCoilTemp(int* af_res, int* coil_temp) {
    PELLUM_CHECK_TEXT(PRE, "af_res != NULL", af_res != nullptr, return );
    PELLUM_CHECK_TEXT(PRE, "coil_temp != NULL", coil_temp != nullptr, return );
    *af_res = coilResistance_;
    *coil_temp = coilTemperature_;
}

// --- what has shifted since the factory ----------------------------------------------------------

void CAutoFocusAD584x::ApsSetZOffsetEst(float micrometres) {
    // Held in counts, since it is used on the counts and not on the height. It takes effect only
    // while useOffsetEstimate is set.
    apsControl.offsetEstimate = model_.ToCounts(micrometres);
}

// The three results are the whole shift, the search's part alone, and the whole less what the
// system configuration supplied. With a search of 3, a stop offset of 5 and a configured 5 they
// are 8, 3 and 3. The linear gain turns counts back into height.
void CAutoFocusAD584x::ApsGetZOffsetEstBesc(float* estimate, float* a, float* b) const {
    const float perCount = model_.Data().APS_Lin_C[1];
    const float besc = offsetEstimateBESC_ * perCount, stop = apsControl.endstopOffset * perCount;
    give(estimate, besc + stop);
    give(a, besc);
    give(b, besc + stop - sysCfgOffset_ * perCount);
}

void CAutoFocusAD584x::ApsGetZOffsetEst(float* estimate, float* a, float* b) const {
    ApsGetZOffsetEstBesc(estimate, a, b);
    // The further estimate counts only if the height calculation uses it too. It is then added to
    // all three outputs that were asked for.
    if (!apsControl.useOffsetEstimate) return;
    for (float* const output : {estimate, a, b})
        if (output != nullptr) *output += apsControl.offsetEstimate * model_.Data().APS_Lin_C[1];
}

void CAutoFocusAD584x::ApsSetZOffsetBottomStop(float micrometres) {
    // The height expected at the stop depends on gravity. With none received, the model is told so
    // instead of being given a stale or zero value.
    const auto gravity = gravityReceived_ ? std::optional(currentGravityZ_) : std::nullopt;
    offsetEstimateBESC_ = model_.ToCounts(micrometres - model_.StopReference(gravity));
}

void CAutoFocusAD584x::SetRecalibratedOffsetValue(int offset, bool relative) {
    // A relative offset is kept as its distance from the present focus offset: 1000 against 400
    // gives 600. An absolute one clears that distance and goes to the optics. The subtraction is
    // in double so that it can't overflow before it is saturated.
    z_offset_ = relative ? arch::saturate<int>(static_cast<double>(offset) - optics_.offset()) : 0;
    if (!relative) optics_.Recalibrate(offset);
}

void CAutoFocusAD584x::SetRecalibratedApsRawOffsetValue(short west, short east, float temperature,
                                                        short drive, int oisX, int oisY,
                                                        bool apply) {
    // With the stabiliser at zero in both axes the coils' codes are taken as zero too, whatever
    // drives_ holds.
    const bool stabilised = oisX != 0 || oisY != 0;
    // The model wants the code counted from the coil's zero. A drive of 600 with a zero code of
    // 512 is passed as 88.
    const float shift = model_.ShiftAtStop(Counts({west, east}), temperature,
                                           {.code = drive - row_.position.zeroCode,
                                            .x = um(oisX),
                                            .y = um(oisY),
                                            .driveX = stabilised ? drives_.x : std::int16_t{0},
                                            .driveY = stabilised ? drives_.y : std::int16_t{0},
                                            .neighboursShare = apsOisInterOffset_});
    apsControl.endstopOffset = shift;
    offsetEstimateBESC_ = 0; // the shift has what a search had found
    // Remembered separately so that ApsGetZOffsetEstBesc can take the configured part out again.
    if (apply) sysCfgOffset_ = shift;
}

// --- moves ---------------------------------------------------------------------------------------

float CAutoFocusAD584x::HeldHeight(int height) const {
    // Without calibrated stops the height passes unchanged, apart from its unit.
    const auto stops = focus::stops_of(model_.Data());
    return stops ? stops->Hold(um(height)) : um(height);
}

// The common end of the closed-loop and open-loop moves: limits the code, writes it and reports
// the drive as a height. The slope is in milliamperes per micrometre and serves only for that
// report. The widening loosens the gravity window.
void CAutoFocusAD584x::Move(float code, float slope, int requested, float widening, int* applied,
                            bool repeats) {
    const int wanted = arch::saturate<int>(code);
    int held = FocusCode(wanted);
    if (!focusEnabled_) {
        // With focusing off the request is ignored and the coil gets the fixed DAC value.
        held = FocusCode(CodeOf(fixedDac_));
    } else if (apsControl.apsGravityLimitEnable && !row_.position.movesFreely) {
        // The window is in DAC values, so the code is converted for the test, and converted back
        // only if the window changed it.
        const int dac = DacOf(held), within = window_.Hold(dac, widening);
        if (within != dac) held = FocusCode(CodeOf(within));
    }
    currentDac_ = DacOf(held);
    // An unchanged code isn't sent again, which spares the bus, unless the caller needs it
    // repeated.
    if (repeats || held != lastCode_) WriteCode(held);
    // Codes for a micrometre. With 0.5 mA per micrometre and 10 codes per mA it is 5, so a code of
    // 50 is reported as 10 micrometres. A slope of zero reports 0 and avoids the division.
    const float perCode = slope * model_.Lens().CodesPerMilliampere();
    // By what the coil has, whether a limit or a full bus has kept it from the rest.
    lastDrive_ = lastCode_ == wanted && row_.position.reportsRequest ? requested
                 : perCode != 0                                      ? z(lastCode_ / perCode)
                                                                     : 0;
    give(applied, lastDrive_);
}

// The step is a drive counted from the coil's zero, not from the last code. At 0.5 mA per
// micrometre and 10 codes per mA, a step of 512, or 2 micrometres, gives code 10.
int CAutoFocusAD584x::APSMoveToPosition(int step, int* applied) {
    const focus::CoilModel& coil = model_.Lens();
    // clampTarget_ comes from APSEndStopClampCompute, so on these modules that call has to come
    // before the move. The others take the slope where the lens was last measured.
    const bool byTarget = row_.position.laterFields && model_.Data().useOffsetFeedback != 0;
    // Held to the linear range, so the slope isn't taken from the curve outside it.
    const float at =
        focus::limit(byTarget ? um(clampTarget_) : LastLinear(),
                     um(static_cast<int>(linearBottom_)), um(static_cast<int>(linearTop_)));
    const float slope = ClosedLoopSlope(at);
    Move(slope * coil.CodesPerMilliampere() * um(step), slope, step,
         row_.position.closedLoopWidening, applied, row_.position.repeatsCodes);
    return 0;
}

/// Within what the module allows beside its nominal slope.
float CAutoFocusAD584x::ClosedLoopSlope(float height) const {
    if (row_.position.straightMoves) return StraightSlope();
    const focus::CoilModel& coil = model_.Lens();
    const sApsCalData& data = model_.Data();
    const float slope = row_.position.tangentSlope ? coil.Tangent(height) : coil.Secant(height);
    // An upper bound of zero means the calibration has no bounds. The move gain is applied after
    // the bounds here, but before them in OpenLoopSlope.
    const bool bounded = data.gainClampHigh > 0;
    return moveGain_ *
           (bounded ? coil.Bounded(slope, data.gainClampLow, data.gainClampHigh) : slope);
}

float CAutoFocusAD584x::StraightSlope() const {
    const float sensitivity = model_.Data().vcmSensitivity;
    // The inverse of the travel per milliampere: 2 micrometres per mA gives 0.5 mA per micrometre.
    // Unknown sensitivity gives 0, and with it no drive.
    return sensitivity != 0 ? 1 / sensitivity : 0;
}

float CAutoFocusAD584x::OpenLoopSlope(float height) const {
    if (row_.position.straightMoves) return StraightSlope();
    const float slope = model_.Lens().Secant(height), band = row_.position.openLoopSlopeBand;
    // A band of 0.2 allows 0.8 to 1.2 of the nominal slope. With no band the bare secant is used,
    // without the move gain.
    return band == 0 ? slope : model_.Lens().Bounded(moveGain_ * slope, 1 - band, 1 + band);
}

// Predicts the height for a DAC code without moving. It does replace apsLastDirection_ with the
// status of the prediction.
void CAutoFocusAD584x::GetOLTargetPosition(short code, int* height, float gravityZ) {
    const auto predicted =
        model_.Lens().HeightOf(code - row_.position.zeroCode, focus::limit(gravityZ, -1.0f, 1.0f));
    apsLastDirection_ = static_cast<std::int16_t>(predicted.status);
    *height = z(predicted.height);
}

void CAutoFocusAD584x::APSPositionToDAC(int height, int from, short* code) {
    // The curve is taken at the height itself, not at its distance from the neutral position.
    const focus::CoilModel& coil = model_.Lens();
    *code = FocusCode(arch::saturate<int>(moveGain_ * coil.AroundNeutral().secant(um(height)) *
                                          coil.CodesPerMilliampere() * (um(height) - um(from))));
}

void CAutoFocusAD584x::APSMoveToPositionOL(int height, int* applied) {
    const focus::CoilModel& coil = model_.Lens();
    // The coil need only make up the distance from where gravity lets the lens rest. For a target
    // of 20 and a rest at -10 micrometres it drives 30.
    const float target = HeldHeight(height), slope = OpenLoopSlope(target);
    Move(slope * coil.CodesPerMilliampere() * (target - coil.Rest(currentGravityZ_)), slope,
         z(target), 0, applied, false);
}

void CAutoFocusAD584x::APSMoveToPositionVelOL(int height, int* applied) {
    const focus::CoilModel& coil = model_.Lens();
    // Begin must come before Smooth and Damp. It gives them the open-loop height and the measured
    // one to start from.
    velocity_.Begin(coil.HeightOf(lastCode_, currentGravityZ_).height, LastLinear());
    const float target = HeldHeight(height), smooth = velocity_.Smooth(target);
    const float drive = smooth + velocity_.Damp(LastLinear(), velGain_);
    const float slope = OpenLoopSlope(smooth);
    // While the velocity control isn't driving, the code is 0. The height passed on as requested
    // is the final target, not the smoothed one.
    Move(velocity_.Drives()
             ? slope * coil.CodesPerMilliampere() * (drive - coil.Rest(currentGravityZ_))
             : 0,
         slope, z(target), 0, applied);
}

void CAutoFocusAD584x::APSMaintainDACVelOL() {
    const focus::CoilModel& coil = model_.Lens();
    const std::int16_t held = velOLTargetCode_;
    // Here the smoothed quantity is a code, not a height, unlike in APSMoveToPositionVelOL.
    velocity_.Begin(lastCode_, LastLinear());
    const float smooth = velocity_.Smooth(velOLTargetCode_);
    const float damping = velocity_.Damp(LastLinear(), velGain_);
    const float slope = coil.Bounded(
        moveGain_ * coil.AroundNeutral().secant(um(static_cast<int>(apsLastTarget_))), 0.8f, 1.2f);
    // Only the damping is a height that needs the slope. The smoothed target is in codes already
    // and is added as it is.
    const int code =
        velocity_.Drives()
            ? FocusCode(arch::saturate<int>(slope * coil.CodesPerMilliampere() * damping + smooth))
            : 0;
    if (code != lastCode_) WriteCode(code);
    // Restoring the target keeps the damping of one call from building up in the next.
    velOLTargetCode_ = held; // which the damping doesn't change
}

void CAutoFocusAD584x::APSEndStopClampCompute(int height, int measured, int* clamped) {
    // Kept as requested, before any limit, for APSMoveToPosition to choose its slope by.
    clampTarget_ = height;
    *clamped =
        clamp_.Hold(row_.position.clampsToCalibration ? z(HeldHeight(height)) : height, measured);
}

// The mode is held twice, in the flag and in the clamp, so change it only through here.
void CAutoFocusAD584x::setEndStopClampFlag(int mode) {
    endStopClampFlag_ = mode;
    clamp_.ModeSet(mode);
    CLogger::Print("the new clamping mode is %d \n", mode);
}

// --- optics --------------------------------------------------------------------------------------

int CAutoFocusAD584x::ApsGetDDF() {
    // Uses the optical position left in the sample by APSGetOpticalFocusPosition, so call that
    // first for the same height.
    return optics_.Distortion(static_cast<int>(apsLastPosition_), sample_.words[3]);
}

int CAutoFocusAD584x::APSGetOpticalFocusPosition(int height) {
    // Stored as well as returned, so the metadata and ApsGetDDF see the latest value.
    return sample_.words[3] = optics_.ImageDistance(height);
}

int CAutoFocusAD584x::APSGetObjectDistance(int opticalPosition) {
    return sample_.words[2] = optics_.ObjectDistance(opticalPosition, temperature_);
}

int CAutoFocusAD584x::APSGetPositionFromObjectDistance(int reciprocal) {
    // The way back from an object to a lens height. Unlike the two above it leaves the sample
    // alone.
    return optics_.HeightForObject(reciprocal, temperature_);
}

void CAutoFocusAD584x::GetHyperFocalObjectDistance(int efl, float* nc, int* distance) {
    give(nc, optics_.Blur());
    give(distance, optics_.Hyperfocal(efl));
}

void CAutoFocusAD584x::SetEFLTemperatureCoe(float micrometres) {
    // The optics calculate with their own copy, and Info prints the other, so both are set.
    eflTemperatureCoe_ = optics_.perDegree = micrometres;
}

void CAutoFocusAD584x::UseNominalEFL() {
    // A focal length of 4 in 16.16 fixed point. The focus offset is then worked out again, as the
    // length has changed.
    model_.Data().EFL = 4 << 16;
    APSGetFocusOffset();
}

// --- what the stabiliser's sensors see of it -----------------------------------------------------

focus::Pair CAutoFocusAD584x::LensField() const {
    const auto field = [this](unsigned axis) {
        return lastCode_ * model_.Coupling().blend(oisData_.gld_BzH_emCoupling_n[axis],
                                                   oisData_.gld_BzH_emCoupling_p[axis], lastCode_);
    };
    return {field(0), field(1)};
}

void CAutoFocusAD584x::OISGetAFInterOffset(float* x, float* y) {
    const focus::Pair field = LensField();
    *x = field.x;
    *y = field.y;
}
