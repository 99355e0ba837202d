#pragma once
// The chips that also measure their lens's height, and hold it there. What only one chip does is in
// its own class.

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/CAutoFocusStabilised.h"
#include "camera/drivers/FOCUS/ad584x_registers.h"
#include "camera/drivers/FOCUS/height.h"
#include "camera/drivers/FOCUS/position/PositionModel.h"
#include "camera/drivers/FOCUS/position/end_stop_clamp.h"
#include "camera/drivers/FOCUS/position/optics.h"
#include "camera/drivers/FOCUS/position/velocity_filter.h"

class CAutoFocusAD584x : public CAutoFocusStabilised {
  public:
    struct Row {
        Chip chip;
        const focus::ad584x::Registers& registers;
        const focus::PositionChip& position;
        std::uint16_t afeGain;
    };

    using CObject::Info;
    int Info() const override;
    void SessionBegin() override;

    // The focus coil in open loop.
    using CAutoFocusStabilised::MoveToPosition;
    int MoveToPosition(unsigned short position, unsigned short fraction) override;
    void MoveToPositionVelOL(unsigned short position) override;
    unsigned short GetLogicalOLPosFromCurrentDAC() override;
    unsigned short DoZtoOLMapping(unsigned short position) override;
    void GetOLTargetPosition(short code, int* z, float gravityZ) override;
    void FocusMacroLimitingMode(unsigned int mode) override;
    int FocusARCControlSet(unsigned int value) override;
    int ARCOnOff(bool on) override;
    int ARCModeSet(unsigned int mode) override;
    int EnableAFRingingControlSet(unsigned char on) override;
    int EnableAFRingingControlGet(unsigned char* on) override;
    void SetPWM(signed char ois, signed char af) override;
    /// Only on; a reset may leave them off.
    void SetOISBias(bool) override { Supply(oisBiasOn_, true, row_.registers.ois_supply); }
    void SetAPSBias(bool) override { Supply(apsBiasOn_, true, row_.registers.aps_supply); }
    float GetAFCurrent(int) override;
    void ApsSetRawActuatorValue(short code) override;
    /// Only says that the coil has this code.
    void ApsSetRawActuatorValueManual(short code) override { lastCode_ = FromOutside(code); }
    void APSGetRawActuatorValue(short* code) override;
    short APSGetZeroCode() const override { return row_.position.zeroCode; }
    void APSGetLastDriveValue(int* z) override;

    // The lens's height.
    void APSTriggerPositionRead() override { OisTriggerPositionRead(); } ///< one for all sensors
    void APSCalibrationDataSet(const sApsCalData* data) override;
    void APSCalibrationDataGet(sApsCalData* data) override;
    void APSGldCalibrationDataGet(float* low, float* high) override;
    void APSDeltaGetPosition(int* z, int oisX, int oisY, float neighbour, bool readNow,
                             bool stored) override;
    unsigned int APSGetLastZFeedbackValue() override { return feedback_; }
    void APSDeltaGetTempCorrZ(int* counts) override;
    void APSInternalDataGet(CAutoFocusApsMetaDataSample* apsSample) const override;
    void SetAPSRaw(short west, short east, float temperature) override;
    void ApsGetRawSensorMeasurement(short* west, short* east, int* resistance, bool) override;
    void ApsGetCoilTemp(int* af_res, int* coil_temp) override;
    void ApsGetValueAtStops(short* a, short* b, short* c, short* d) override;
    void ApsGetGravitySag() override;
    void APSGainGet(float* gain) override;
    bool ApsGetBzNearEndStop(short* code, short* stopCode, bool wantGravity) override;
    float ApsBzCorrection(float drive) override;
    void ApsSetZOffsetEst(float micrometres) override;
    void ApsGetZOffsetEst(float* estimate, float* a, float* b) const override;
    void ApsGetZOffsetEstBesc(float* estimate, float* a, float* b) const override;
    void ApsSetZOffsetBottomStop(float micrometres) override;
    void SetRecalibratedOffsetValue(int offset, bool relative) override;
    void SetRecalibratedApsRawOffsetValue(short west, short east, float temperature, short drive,
                                          int oisX, int oisY, bool apply) override;

    // Moves to a height.
    int APSMoveToPosition(int step, int* applied) override;
    using CAutoFocusDevice::APSMoveToPosition;
    void APSPositionToDAC(int z, int from, short* code) override;
    void APSMoveToPositionOL(int z, int* applied) override;
    void APSMoveToPositionVelOL(int z, int* applied) override;
    void APSMaintainDACVelOL() override;
    void VelOLRestart() override { velocity_.Restart(); }
    void APSEndStopClampCompute(int z, int measured, int* clamped) override;
    void setEndStopClampFlag(int mode) override;
    int ApsBottomEndStopGet() override { return clamp_.Bottom(); }
    int ApsTopEndStopGet() override { return clamp_.Top(); }

    // Optics.
    int GetNominalEFL() override { return optics_.NominalFocalLength(); }
    int ApsGetEFL() override { return optics_.FocalLength(temperature_); }
    void GetHyperFocalObjectDistance(int efl, float* nc, int* distance) override;
    int ApsGetDDF() override;
    int APSGetOpticalFocusPosition(int z) override;
    int APSGetZEstimateFromDi(int image) override { return optics_.HeightOfImage(image); }
    int APSGetObjectDistance(int opticalPosition) override;
    int APSGetPositionFromObjectDistance(int reciprocal) override;
    void APSGetFocusOffset() override { optics_.Calibrate(model_.Data()); }
    void SetEFLTemperatureCoe(float micrometres) override;
    void UseNominalEFL() override;

    void OISGetAFInterOffset(float* x, float* y) override;

  protected:
    /// `address` is the first of three.
    CAutoFocusAD584x(const char* name, CObject* parent, CSMBusController* ioCtrl,
                     std::uint8_t address, const Row& row);

    /// What a probe finds: 0 if nobody answers, or another chip.
    static std::uint8_t Find(CSMBusController* ioCtrl, const Row& row, const char* refused,
                             const char* absent);

    // What each chip does in its own way.
    virtual int DriveCoil(int code, bool /*ringingChanged*/);
    virtual float CountsOf(Drives halves, const focus::PositionModel::Disturbance& disturbance,
                           bool stored) const;
    virtual void Compensate(const focus::PositionModel::Surroundings&) {}
    /// What the record brings for the chip goes there with the next reset.
    virtual void PositionCalibrated() {}

    int DriveFocus(int code) final;
    void LimitsChanged() override;
    void GravityChanged() override;
    focus::Pair LensField() const override;

    /// Resets the chip, and asks for its revision.
    bool Restart();
    /// What every reset ends with: the fixed code, and the supplies that nobody wants.
    int FinishReset();
    /// Supplies that are off take their bits from the control register.
    std::uint16_t WithoutSupplies(std::uint16_t control) const;
    void Supply(bool& on, bool wanted, std::uint16_t bits);
    /// The focus coil warms up slowly: it is measured with every thousandth reading, or at once.
    void WatchCoil(bool now);

    /// The drivers' interface may count codes from another zero.
    std::int16_t FromOutside(int code) const { return FocusCode(code - row_.position.zeroCode); }
    std::int16_t LastCode() const {
        return static_cast<std::int16_t>(lastCode_ + row_.position.zeroCode);
    }
    focus::PositionModel::Surroundings Around(int oisX, int oisY, float neighbour) const;
    float LastHeight() const {
        return static_cast<float>(static_cast<int>(apsLastPosition_)) / 256;
    }
    float LastLinear() const { return static_cast<float>(static_cast<int>(apsLastZ_)) / 256; }
    /// The end of every move to a height: `slope` is in mA/µm, the code what it asks for.
    void Move(float code, float slope, int requested, float widening, int* applied,
              bool repeats = true);
    /// mA for a µm.
    float ClosedLoopSlope(float height) const;
    float OpenLoopSlope(float height) const;
    float StraightSlope() const;
    float Neutral() const { return model_.Lens().Neutral(); }
    /// Within the calibrated stops.
    float HeldHeight(int z) const;

    const Row& row_;
    std::uint16_t afeGainReg_, apsCurrentBiasReg_ = 0x0C0C, afeOffsetReg_ = 0, oisBiasReg_ = 0x2121;
    bool oisBiasOn_ = false, apsBiasOn_ = false;
    std::uint16_t arcRegister_ = 0x019F;
    bool arcEnabled_ = true;

    focus::PositionModel model_;
    focus::Optics optics_;
    focus::EndStopClamp clamp_;
    int clampTarget_ = 0, lastDrive_ = 0;
    focus::VelocityFilter velocity_;
    CAutoFocusApsMetaDataSample sample_ = {};
    int coilResistance_ = 0, coilTemperature_ = 0; ///< ohms and °C, 16 fraction bits
    std::uint16_t coilAge_ = 0;                    ///< readings since it was measured

  private:
    void Publish();
    std::optional<std::uint16_t> Ringing(int code);
    float Counts(Drives halves) const;

    std::uint16_t arcMode_ = 1, arcBase_ = 0x9F;
    bool ringingControlEnabled_ = true, arcRequested_ = true, arcForceOff_ = false;
    std::int16_t velOLTargetCode_ = 0;

    float offsetEstimateBESC_ = 0, sysCfgOffset_ = 0; ///< counts
    std::uint32_t feedback_ = 0;
    float lastCounts_ = 0; ///< without disturbances, at the calibration's temperature
};
