#pragma once
// The actuator that focuses a lens: a voice coil behind a converter (DAC), perhaps with sensors for
// its absolute position (APS). A driver overrides what its chip can do.
//
// A logical position runs from 0, infinity, to 255, macro. Heights (z) are micrometres with 8
// fraction bits. An int result is 0 for success unless it is said otherwise. One task uses a
// device; nothing is locked.

#include "camera/devices/CDeviceDriverPeripheral.h"
#include "camera/records/lens/actuator.h"

class CSMBusController;
struct CAutoFocusApsMetaDataSample;
struct sApsCalData;

class CAutoFocusDevice : public CDeviceDriverPeripheral {
  public:
    static constexpr unsigned short positionUnknown = 0xFFFF;
    static constexpr int noApsController = 23;

    /// `id` is the chip's address on the bus.
    CAutoFocusDevice(const char* name, CObject* parent, CSMBusController* ioCtrl, unsigned long id);

    using CObject::Info;
    int Info() const override;
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }
    /// Only another CSMBusController will do.
    void IOControllerSet(CIOController* ctrl) override;
    void IOControllerRestore() override;
    void PowerRailUpdate(const sPowerRailInfo* rails) override;

    /// A client's session begins: nothing lasts of what another has forced upon the chip.
    virtual void SessionBegin() {}

    // The chip.
    virtual void ApsGetZOffsetEstBesc(float* estimate, float* a, float* b) const {
        Clear(estimate, a, b);
    }
    virtual int Start() { return 0; }
    virtual int ControlRegSet() { return 0; }
    virtual bool GetThermalShutdownStatus() { return false; }
    virtual bool IsDeviceActive() { return false; }
    virtual void ThermalShutdownEnableSet(bool) {}
    virtual float GetLensTemperture() { return 0.0f; }
    /// Which of the lens control's controllers the module is calibrated for.
    virtual int ApsControllerGet() { return noApsController; }
    virtual int ApsInnerLoopControllerGet() { return noApsController; }
    virtual int ApsGcolControllerGet() { return noApsController; }

    // Moves in open loop.
    virtual unsigned short CurrentPositionGet() { return currentPosition_; }
    virtual void CurrentPositionSet(unsigned short position) { currentPosition_ = position; }
    virtual int MoveToPosition(unsigned short position) = 0;
    virtual unsigned short GetLogicalOLPosFromCurrentDAC() { return 0; }
    virtual unsigned short DoZtoOLMapping(unsigned short position) { return position; }
    /// A driver without finer steps drops the fraction.
    virtual int MoveToPosition(unsigned short position, unsigned short fraction);
    virtual void MoveToPositionVelOL(unsigned short /*position*/) {}
    virtual void GetOLTargetPosition(short /*code*/, int* /*z*/, float /*gravityZ*/) {}
    virtual int GetZGCOLTarget() { return 0; }
    virtual void StepSizeSet(unsigned short size) { stepSize_ = size; }
    virtual unsigned short StepSizeGet() const { return stepSize_; }
    virtual int FocusLimitsSet(unsigned short min, unsigned short max);
    virtual void FocusLimitsGet(unsigned short* min, unsigned short* max);
    virtual int NativeFocusLimitsSet(unsigned short min, unsigned short max);
    virtual void ClosedLoopFocusSearchLimitsSet(unsigned int macro, unsigned int infinity);
    virtual void NativeFocusLimitsGet(unsigned short* min, unsigned short* max,
                                      unsigned short* units);
    virtual unsigned short NativeDacUnitsGet() { return dacBits; }
    virtual int MoveForward();
    virtual int MoveBackward();
    virtual unsigned int SettlingTimeGet() { return 25'000; } ///< µs
    virtual void SlewRateControlSet(unsigned char on) { slewRateControl_ = on; }
    virtual void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                  bool towardInfinity);

    // Parking, a step at a time. True: it is done. Otherwise wait for `delay` ns and ask again.
    virtual bool InfinityToStandby(unsigned int* delay);
    virtual unsigned int InfinityToStandbyDelayGet() { return 0; }
    virtual bool StandbyToInfinity(unsigned int* delay);
    virtual unsigned int StandbyToInfinityDelayGet() { return 0; }
    virtual unsigned short ResetStatusGet() { return resetStatus_; }

    // The drive.
    virtual int UpdateZGravity(float z, bool apply);
    virtual void FocusDACLimitingEnable(bool on) { bEnableFocusDACLimiting_ = on; }
    virtual unsigned short FocusDACPositionGet() { return currentDac_; }
    virtual float ApsOisInterOffsetGet() { return apsOisInterOffset_; }
    virtual void ApsOisInterOffsetSet(float value) { apsOisInterOffset_ = value; }
    virtual int FocusARCControlSet(unsigned int) { return 1; }
    virtual int FocusISRCEnableSet(bool) { return 1; }
    virtual int ARCOnOff(bool) { return 1; }
    virtual int ARCModeSet(unsigned int) { return 1; }
    virtual int FocusEnable(bool on, unsigned short position);
    /// `value` is in 1/256 g, from -256 to 256.
    virtual int FocusGravityZOverride(bool enable, short value);
    virtual void SetPWM(signed char /*ois*/, signed char /*af*/) {}
    virtual void SetOISBias(bool) {}
    virtual void SetAPSBias(bool) {}

    // What the position sensors measure.
    virtual void ApsGetRawSensorMeasurement(short* /*west*/, short* /*east*/, int*,
                                            bool /*readNow*/) {}
    virtual void ApsGetCoilTemp(int* /*resistance*/, int* /*temperature*/) {}
    virtual void ApsGetValueAtStops(short*, short*, short*, short*) {}
    virtual void ApsGetGravitySag() {}
    virtual void ApsSetZOffsetEst(float) {}
    virtual void ApsGetZOffsetEst(float* estimate, float* a, float* b) const {
        Clear(estimate, a, b);
    }
    virtual float ApsCalibrationFactorGet() { return apsCalibrationFactor_; }
    virtual bool ApsGetBzNearEndStop(short* /*drive*/, short* /*predicted*/, bool /*last*/) {
        return false;
    }
    virtual void APSGetRawActuatorValue(short*) {}
    virtual short APSGetZeroCode() const { return 0; } ///< the raw value of no current
    virtual void APSGetLastDriveValue(int*) {}
    virtual unsigned int ApsLastPositionGet() { return apsLastPosition_; }
    virtual unsigned int ApsLastScaledGet() { return apsLastScaled_; }
    virtual unsigned int ApsLastTargetGet() { return apsLastTarget_; }
    virtual int ApsLastDirectionGet() { return apsLastDirection_; }
    virtual int ApsLastDriveGet() { return apsLastDrive_; }
    virtual unsigned int ApsLastZGet() { return apsLastZ_; }
    virtual unsigned int APSGetLastZFeedbackValue() { return apsLastZ_; }
    virtual void APSGetPosition(int* /*z*/, int /*oisX*/, int /*oisY*/, float, bool /*readNow*/) {}
    virtual void APSDeltaGetPosition(int* /*z*/, int /*oisX*/, int /*oisY*/, float,
                                     bool /*readNow*/, bool) {}
    virtual float APSGetOisInterOffset(sApsGaldrinCalData, sApsGaldrinCalData, float, float, float,
                                       float) {
        return 0.0f;
    }
    virtual void APSSetB1B2(short, short) {}
    virtual void APSTriggerPositionRead() {}

    // Moves to a height.
    virtual int APSMoveToPosition(int /*step*/, int* /*applied*/) { return 0; }
    virtual int APSMoveToPosition(int step, int* applied, int /*target*/) {
        return APSMoveToPosition(step, applied);
    }
    virtual void APSPositionToDAC(int /*z*/, int /*from*/, short* /*code*/) {}
    virtual void APSMoveToPositionOL(int /*z*/, int* /*applied*/) {}
    virtual void APSMoveToPositionVelOL(int /*z*/, int* /*applied*/) {}
    virtual void APSMaintainDACVelOL() {}
    virtual void VelOLRestart() {} ///< these two begin where something else has left the lens
    virtual void VelOLTuningSet(unsigned int /*which*/, float) {} ///< it has two
    virtual void ApsSetRawActuatorValue(short /*code*/) {}

    // Optics. Focal lengths (EFL) are millimetres with 16 fraction bits.
    virtual int APSGetOpticalFocusPosition(int /*z*/) { return 0; }
    virtual int APSGetZEstimateFromDi(int) { return 0; }
    virtual int APSGetObjectDistance(int /*opticalPosition*/) { return 0; }
    virtual int APSGetPositionFromObjectDistance(int) { return 0; }
    virtual void ApsSetZOffsetBottomStop(float) {}
    virtual void AFDeviceInfoGet(CAutoFocusDeviceInfoGet* devInfo);
    virtual int GetNominalEFL() { return 0; }
    virtual void GetHyperFocalObjectDistance(int /*efl*/, float* /*nc*/, int* /*distance*/) {}
    virtual int ApsGetEFL() { return 0; }
    virtual int ApsGetDDF() { return 0; }

    // Calibration.
    /// Signalled when a triggered read has come, by those that can say so.
    virtual void ControllerHandleSet(SEMA) {}
    virtual void APSCalibrationDataSet(const sApsCalData*) {}
    virtual void APSInternalDataGet(CAutoFocusApsMetaDataSample*) const {}
    virtual unsigned int ZOffsetGet() { return z_offset_; }
    virtual void ApsModeFlagSet(unsigned char flag) { apsModeFlag_ = flag; }
    virtual void APSGetFocusOffset() {}
    virtual void TemperatureSet(float temperature) { temperature_ = temperature; }
    virtual void SetRecalibratedBetaValues(short, short) {}
    virtual void SetAPSRaw(short /*west*/, short /*east*/, float /*temperature*/) {}
    virtual void ApsSetRawActuatorValueManual(short /*code*/) {}
    virtual void SetRecalibratedOffsetValue(int /*offset*/, bool) {}
    virtual void SetEFLTemperatureCoe(float) {}
    virtual void UseNominalEFL() {}
    virtual void SetRecalibratedApsRawOffsetValue(short /*west*/, short /*east*/,
                                                  float /*temperature*/, short /*drive*/, int, int,
                                                  bool /*apply*/) {}
    virtual void SetOisNeutralPosition(float /*x*/, float /*y*/) {}
    virtual float GetAFCurrent(int) { return 0.0f; } ///< mA
    virtual void FocusMacroLimitingMode(unsigned int) {}
    virtual void ApsEnabledSet(unsigned char flag) { apsEnabled_ = flag; }
    virtual void APSEndStopClampCompute(int /*z*/, int, int* /*clamped*/) {}
    virtual void setEndStopClampFlag(int) {}
    virtual unsigned int EndStopClampFlagGet() { return endStopClampFlag_; }
    virtual int ApsBottomEndStopGet() { return 0; }
    virtual int ApsTopEndStopGet() { return 0; }
    virtual float ApsBzCorrection(float /*drive*/) { return 0.0f; }
    virtual void OISGetAFInterOffset(float* /*x*/, float* /*y*/) {}
    virtual void APSDeltaGetTempCorrZ(int*) {}
    virtual void APSCalibrationDataGet(sApsCalData*) {}
    virtual void APSGldCalibrationDataGet(float* /*low*/, float* /*high*/) {}
    virtual void APSGainGet(float* gain) { *gain = 0.0f; }

    // A loop that the chip closes by itself.
    virtual void ApsInnerLoopParamSet(const sInnerLoopParams*) {}
    virtual void ApsInnerLoopGainSet(float) {}
    virtual int ApsInnerLoopEnable(bool) { return 1; }
    virtual bool ApsInnerLoopSettled(unsigned int /*ticks*/) { return true; }
    virtual int ApsInnerLoopClose(bool) { return 1; }
    virtual int EnableAFRingingControlSet(unsigned char) { return 1; }
    virtual int EnableAFRingingControlGet(unsigned char* on);

    virtual void AuxHandleSet(std::uint64_t handle) { auxHandle_ = handle; }
    virtual std::uint64_t AuxHandleGet() { return auxHandle_; }

    sApsControl apsControl;

    bool InitFailed() const { return initFailed_; }
    bool HasSensitivity() const { return vcmSensitivity_um_per_mA_ != 0.0f; }
    bool HasAps() const { return apsEnabled_ != 0; }
    /// It moves to heights in open loop.
    virtual bool HasGcol() const { return HasAps(); }

    /// Where the lens rests, or a usual height if the calibration's can't be true.
    unsigned int ApsGetNeutralPositionValue(bool) const;
    /// The logical position that is sharp at a distance; 0 in modes that know no heights.
    int APSGetZLogicalFocusPosFromObjectDist(int distance, eLCAbsolutePositionSystemMode mode,
                                             int* position);
    void APSGetGCOLLinearEnds(int* top, int* bottom) const;
    /// The same for the closed loop.
    void APSGetLinearEnds(int* top, int* bottom) const;
    /// How far the lens moves for one logical position.
    void GetAFSensitivityUmPerFwDac(eLCAbsolutePositionSystemMode mode, float* sensitivity) const;
    /// In logical positions: how far an image plane `a` mm behind the focal plane is from that of
    /// the infinity chart, at `b` µm for each; and the two that were calibrated for infinity. Each
    /// output may be null.
    void GetDefaultFocusPositionInfo(int efl, float a, float b, float* offset, float* peakInf,
                                     float* inf) const;
    float CorrectForTempTo25(double value, double temperature) const;
    float CorrectForTempFrom25(double value, double temperature) const;

  protected:
    static constexpr unsigned short dacBits = 10;
    static constexpr std::uint32_t usualNeutralPosition = 85 << 8;

    CSMBusController* smbusCtrl_; ///< ioCtrl_ as what it is
    std::uint8_t slewRateControl_ = 1;
    std::uint16_t resetStatus_ = 0; ///< 1: parked; 2: active
    bool initFailed_ = false;
    std::uint16_t currentPosition_ = positionUnknown;
    std::uint16_t resetPosition_ = 0;
    std::uint16_t stepSize_ = 10;
    std::uint16_t minPosition_ = 0, maxPosition_ = 0; ///< DAC codes
    std::uint16_t currentDac_ = 0;
    std::uint16_t standbyConfig_ = 3; ///< DAC codes for a step of parking
    bool bEnableFocusDACLimiting_ = false;
    float gravityZOverrideValue_ = 0.0f; ///< g
    bool gravityZOverride_ = false;
    bool gravityZOverrideActive_ = false; ///< UpdateZGravity has yet to see it
    std::uint8_t apsEnabled_ = 0;
    std::uint8_t apsModeFlag_ = 0; ///< it can turn a distance into a height
    float temperature_ = 25.0f;    ///< degrees Celsius; a usual one until a sample tells it
    std::uint32_t z_offset_ = 0;
    std::uint32_t neutralPosition_ = usualNeutralPosition;
    std::uint32_t apsLastPosition_ = 0, apsLastZ_ = 0, apsLastTarget_ = 0;
    std::int16_t apsLastDirection_ = 0;
    std::uint32_t apsLastScaled_ = 0;
    std::int16_t apsLastDrive_ = 0;
    std::uint32_t gravitySag_ = 50 << 8;
    std::uint32_t linearTop_ = 0, linearBottom_ = 0; ///< macro and infinity, in closed loop
    std::uint32_t linearGCOLTop_ = 0, linearGCOLBottom_ = 0;
    float moveGain_ = 1.0f, velGain_ = -1.5f; ///< of moves whose velocity is limited
    float vcmSensitivity_um_per_mA_ = 0.0f;
    float afDriverSensitivity_mA_per_hwdac_ = 0.0f;
    float sfr_inf_ChartDistance_mm_ = 0.0f, sfr_macro_ChartDistance_mm_ = 0.0f;
    // DAC codes, from the calibration: infinity with the lens facing down, macro facing up.
    std::uint16_t peakInfDown_ = 0, peakMacroUp_ = 0;
    std::uint16_t infDown_ = 0, macroUp_ = 0;
    float eflTemperatureCoe_ = 0.0f; ///< for each degree
    float apsOisInterOffset_ = 0.0f;
    std::uint32_t endStopClampFlag_ = 0;
    float apsCalibrationFactor_ = 0.0f;
    sPowerRailInfo powerRailMap_;
    CAutoFocusDeviceInfoGet deviceInfo_ = {};
    std::uint64_t auxHandle_ = 0xFFFFFFFF; ///< the camera's channel

  private:
    static void Clear(float* a, float* b, float* c);
    float LogicalPosition(std::uint16_t code) const;
};
