#pragma once
// The actuators that measure their lens along all three axes, and hold it there: one coil lifts it,
// two move it sideways. What only one chip does is in its own class.
//
// A code is signed, around no current; the limits count the same codes from 0, with 1024 in the
// middle. Nothing that the host, a module's memory or a silent chip can bring about stops the task:
// a code is limited, a failed transfer is logged, and the next one tries again.

#include "camera/devices/COisDevice.h"
#include "camera/drivers/FOCUS/ad584x_registers.h"
#include "camera/drivers/FOCUS/position/PositionModel.h"
#include "camera/drivers/FOCUS/position/StabiliserModel.h"
#include "camera/drivers/FOCUS/position/end_stop_clamp.h"
#include "camera/drivers/FOCUS/position/optics.h"
#include "camera/drivers/FOCUS/position/velocity_filter.h"
#include "camera/drivers/FOCUS/transfers.h"

#include <array>

class CAutoFocusAD584x : public COisDevice {
  public:
    struct Row {
        const char* driver;
        std::uint32_t id;
        const focus::ad584x::Registers& registers;
        const focus::PositionChip& position;
        std::uint16_t afeGain;
    };

    using CObject::Info;
    int Info() const override;
    std::uint64_t IDGet() const override { return row_.id; }
    int Standby(bool enter) override;

    // The focus coil in open loop.
    int MoveToPosition(unsigned short position) override;
    int MoveToPosition(unsigned short position, unsigned short fraction) override;
    void MoveToPositionVelOL(unsigned short position) override;
    unsigned short GetLogicalOLPosFromCurrentDAC() override;
    unsigned short DoZtoOLMapping(unsigned short position) override;
    void GetOLTargetPosition(short code, int* z, float gravityZ) override;
    /// In codes of ten bits.
    int FocusLimitsSet(unsigned short min, unsigned short max) override;
    void FocusLimitsGet(unsigned short* min, unsigned short* max) override;
    int NativeFocusLimitsSet(unsigned short min, unsigned short max) override;
    void NativeFocusLimitsGet(unsigned short* min, unsigned short* max,
                              unsigned short* units) override;
    unsigned short NativeDacUnitsGet() override { return nativeBits; }
    unsigned int SettlingTimeGet() override { return 30'000; }
    void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                          bool towardInfinity) override;
    bool InfinityToStandby(unsigned int* delay) override;
    unsigned int InfinityToStandbyDelayGet() override { return rampTime; }
    bool StandbyToInfinity(unsigned int* delay) override;
    unsigned int StandbyToInfinityDelayGet() override { return rampTime; }
    int UpdateZGravity(float z, bool apply) override;
    void FocusDACLimitingEnable(bool on) override;
    void FocusMacroLimitingMode(unsigned int mode) override;
    int FocusARCControlSet(unsigned int value) override;
    int ARCOnOff(bool on) override;
    int ARCModeSet(unsigned int mode) override;
    int EnableAFRingingControlSet(unsigned char on) override;
    int EnableAFRingingControlGet(unsigned char* on) override;
    int FocusEnable(bool on, unsigned short position) override;
    void SetPWM(signed char ois, signed char af) override;
    /// Only on; a reset may leave them off.
    void SetOISBias(bool) override { SupplyOn(oisBiasOn_, row_.registers.ois_supply); }
    void SetAPSBias(bool) override { SupplyOn(apsBiasOn_, row_.registers.aps_supply); }
    float GetAFCurrent(int) override;
    void ApsSetRawActuatorValue(short code) override;
    /// Only says that the coil has this code.
    void ApsSetRawActuatorValueManual(short code) override { lastCode_ = Limited(code); }
    void APSGetRawActuatorValue(short* code) override;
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
    float ApsBzCorrection(float drive) override { return model_.NominalCouplingAt(drive) * drive; }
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
    void APSEndStopClampCompute(int z, int measured, int* clamped) override;
    void setEndStopClampFlag(int mode) override;
    int ApsBottomEndStopGet() override { return clamp_.Bottom(); }
    int ApsTopEndStopGet() override { return clamp_.Top(); }

    // Optics.
    int GetNominalEFL() override { return optics_.NominalFocalLength(); }
    int ApsGetEFL() override { return optics_.FocalLength(temperature_); }
    void GetHyperFocalObjectDistance(int efl, float* nc, int* distance) override;
    int ApsGetDDF() override { return optics_.Distortion(static_cast<int>(apsLastPosition_)); }
    int APSGetOpticalFocusPosition(int z) override;
    int APSGetZEstimateFromDi(int image) override { return optics_.HeightOfImage(image); }
    int APSGetObjectDistance(int opticalPosition) override;
    int APSGetPositionFromObjectDistance(int reciprocal) override;
    void APSGetFocusOffset() override { optics_.Calibrate(model_.Data()); }
    void SetEFLTemperatureCoe(float micrometres) override;
    void UseNominalEFL() override;

    // The stabiliser.
    void OisMoveToPosition(int x, int y, int* appliedX, int* appliedY) override;
    void OisTriggerPositionRead() override;
    void OisGetPosition(int* x, int* y, bool readNow) override;
    void OisGetLastDriveValue(int* x, int* y) override;
    void OisGetLastPositionWoFudge(int* x, int* y) override;
    void OisGetPositionWoFudge(int x, int y, int* outX, int* outY) override;
    void OisGetRawActuatorValue(short* b1, short* b2) override;
    bool OisGetActuatorIsSaturated() override;
    int OisGetMeanGaldrinCurrent() override;
    void OisStandby() override;
    void OisSetRawActuatorValue(short x, short y) override;
    void OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short* west,
                                    short* east) override;
    int OisTemperatureGet(unsigned short* temperature) override;
    void OisCalibrationDataGet(sOisCalData* data) override;
    void OisCalibrationDataSet(const sOisCalData* data) override;
    void GaldrinBoostEnable(bool on) override { galdrinBoost_ = on; }
    void GetNeutralOisPosition(float* x, float* y) override;
    void OisHardStopLimitsGet(int* xMax, int* xMin, int* yMax, int* yMin, bool video) override;
    void OISGetAFInterOffset(float* x, float* y) override;

  protected:
    static constexpr int fullScale = 1023, zeroCode = 1024;
    static constexpr unsigned short nativeBits = 11;
    static constexpr unsigned rampTime = 33'333'000; ///< ns
    enum : std::uint16_t { parked = 1, active = 2 };

    struct Drives {
        std::int16_t x = 0, y = 0;
        bool operator==(const Drives&) const = default;
    };

    /// `address` is the first of three.
    CAutoFocusAD584x(const char* name, CObject* parent, CSMBusController* ioCtrl,
                     std::uint8_t address, const Row& row);

    /// What a probe finds: 0 if nobody answers, or another chip.
    static std::uint8_t Find(CSMBusController* ioCtrl, const Row& row, const char* refused,
                             const char* absent);

    // What each chip does in its own way. The first two answer as the bus does.
    virtual int DriveFocus(int code, bool ringingChanged) = 0;
    virtual int DriveStabiliser(Drives codes) = 0;
    virtual Drives HallOrder(Drives measured) const = 0;
    virtual focus::StabiliserModel::Bends Bends() const = 0;
    virtual float CountsOf(Drives halves, const focus::PositionModel::Disturbance& disturbance,
                           bool stored) const;
    virtual void Compensate(const focus::PositionModel::Surroundings&) {}
    virtual focus::Pair HallWithoutDrives(Drives hall) const;
    // After a record has come; what it brings for the chip goes there with the next reset.
    virtual void PositionCalibrated() {}
    virtual void StabiliserCalibrated() {}

    int Send(const focus::Write& write);
    /// The first failure, if there is one.
    int Send(focus::Script script);
    std::optional<std::uint16_t> Read(int reg) const;
    std::uint8_t MainAddress() const { return address_; }
    std::uint8_t StreamAddress() const { return address_ + 1; }
    /// A chip of revision 0 is a sample that can't be driven.
    bool ReadRevision();
    focus::Write HallTrims() const;
    /// What every reset ends with: the fixed code, and the supplies that nobody wants.
    int FinishReset();
    /// Supplies that are off take their bits from the control register.
    std::uint16_t WithoutSupplies(std::uint16_t control) const;

    std::uint16_t FocusWord(int code) const;
    std::uint16_t StabiliserWord(int code) const;
    int WriteCode(int code);
    /// Both of the stabiliser's codes, without a register.
    int StreamCodes(Drives codes);
    void Applied(int* x, int* y);
    void TrackDriveCurrents();
    /// Of the focus coil, in the Hall sensors' counts.
    focus::Pair LensField() const;
    static std::int16_t Limited(int code);
    /// With a sign.
    static constexpr std::int16_t TwelveBits(unsigned value) {
        return static_cast<std::int16_t>(static_cast<std::int16_t>(value << 4) >> 4);
    }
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
    float Neutral() const { return model_.Lens().Neutral(); }

    const Row& row_;
    std::uint16_t chipRevision_ = 0;
    std::uint16_t afeGainReg_, apsCurrentBiasReg_ = 0x0C0C, afeOffsetReg_ = 0, oisBiasReg_ = 0x2121;
    bool oisBiasOn_ = false, apsBiasOn_ = false;
    std::uint8_t oisPwmMode_ = 2, afPwmMode_ = 2;
    std::int16_t lastCode_ = 0;
    bool focusEnabled_ = true;
    std::uint16_t arcRegister_ = 0x019F;
    bool arcEnabled_ = true;
    float currentGravityZ_ = -1;
    bool gravityReceived_ = false;

    focus::PositionModel model_;
    focus::Optics optics_;
    focus::EndStopClamp clamp_;
    int clampTarget_ = 0, lastDrive_ = 0;

    sOisCalData oisData_ = {};
    focus::StabiliserModel stabiliser_;
    Drives drives_; ///< of the stabiliser, as they were asked for

    /// What the chip has measured last.
    std::array<unsigned char, 14> frame_ = {};

  private:
    void SupplyOn(bool& on, std::uint16_t bits);
    int MoveToCode(std::uint16_t requested, unsigned short position);
    std::uint16_t HeldCode(std::uint16_t requested) const;
    void DriveCode(std::uint16_t code);
    void LimitsChanged();
    void Publish();
    std::optional<std::uint16_t> Ringing(int code);
    float HeldHeight(int z) const;
    void ReadFrame();
    Drives Halves() const;
    float Counts(Drives halves) const;

    const std::uint8_t address_;
    focus::CodeWindow window_;
    std::uint16_t requestedDac_ = zeroCode, fixedDac_ = zeroCode;
    std::uint16_t arcMode_ = 1, arcBase_ = 0x9F;
    bool ringingControlEnabled_ = true, arcRequested_ = true, arcForceOff_ = false;
    std::int16_t velOLTargetCode_ = 0;
    focus::VelocityFilter velocity_;

    float offsetEstimateBESC_ = 0, sysCfgOffset_ = 0; ///< counts
    std::uint32_t feedback_ = 0;
    float lastCounts_ = 0; ///< without disturbances, at the calibration's temperature
    CAutoFocusApsMetaDataSample sample_ = {};

    bool galdrinBoost_ = false;
    Drives driveCurrents_; ///< slow followers of eight times the codes
    int lastOisDrive_[2] = {}, lastWoFudge_[2] = {};
    std::array<int, OIS_STOPS> stops_ = {25600, -25600, 25600, -25600}, videoStops_ = stops_;
    focus::Pair neutralOis_ = {};
};
