#pragma once
// Drives the lens of one channel: its focus, and the stabiliser if the same chip has one. The lens
// controller owns it and calls it, with few exceptions on its own task.
//
// The closed loops are still to come. Until then the driver hands the module's calibration to the
// chip, starts it with each capture, and moves the lens where it is told.

#include "camera/records/lens_control.h"
#include "pellum/objects/CObject.h"
#include "pellum/port/port.h"

class CAutoFocusDevice;
class CImageSensor;
class COisDevice;
struct _sLensCtrlDrvEventHandler;
struct sMetaData;
struct sMotionDataMeta;

/// A place of the lens across its axis, in micrometres with 8 fraction bits.
struct sLCOISPosition {
    std::int32_t x, y;
};

class CLensCtrlDrv : public CObject {
  public:
    struct Semaphores {
        SEMA notify;        ///< the chip has brought what it was asked to measure
        SEMA oisModeSwitch; ///< a temporary mode of the stabiliser has run its course
    };

    /// `ois` is null or the same chip as `af`. With a `context`, that steers the focus.
    CLensCtrlDrv(const char* name, CObject* parent, CAutoFocusDevice* af, COisDevice* ois,
                 CImageSensor* sensor, void* context, Semaphores semas, std::uint32_t channel,
                 std::uint32_t timerPeriodInMs, _sLensCtrlDrvEventHandler* handler);

    CAutoFocusDevice* Focus() const { return pAF; }
    COisDevice* Stabiliser() const { return pOis; }
    CImageSensor* Sensor() const { return pSensor; }

    // --- with the capture ---
    void Start(bool keepState); ///< the chip may have lost its power
    void Stop() {}
    void Suspend() {}
    bool InSafeMode() const { return false; }
    void RecoverFromSafeMode() { Start(false); }

    // --- the loops' beat ---
    void TimerEvent(void*, std::uint32_t) {}
    int I2CEvent(void*, std::uint32_t) { return 0; }
    int ProcessRVSync() { return 0; }
    int ProcessFVSync() { return 0; }
    void TemperatureReadout();
    float TemperatureGet() const { return temperature; } ///< degrees Celsius
    /// What the stabiliser's coils draw: x in the low 16 bits, y in the next.
    std::uint64_t getCurret() const { return 0; }
    void MotionDataProcess(const sMotionDataMeta*, bool /*aps*/, bool /*ois*/) {}

    // --- each frame's metadata ---
    void UpdateInternalMetaData(sMetaData*) {}
    void UpdateHostMetaData(void*, std::uint64_t /*endOfFrame*/) {}
    void CopyHostMetaData(void* /*to*/, const void* /*from*/) {}
    int NewFrame(sMetaData*) { return 0; }
    void EnableApsMetaData(bool) {}
    void EnableApsReducedMetaData(bool) {}
    void EnableOisMetaData(bool) {}
    void EnableStatsMetaData(bool) {}

    // --- moves: 0, or what the chip says ---
    int MoveToPosition(std::uint16_t position, std::uint16_t fraction, bool fine);
    int ApsPositionSet(std::int32_t height);
    int ApsPositionGet(sLCApsPosition& position);
    int PWMModeset(std::int8_t ois, std::int8_t af);
    int EnableAFRingingControlSet(std::uint8_t on);
    int EnableAFRingingControlGet(std::uint8_t& on);
    /// Where the stabiliser holds the lens, measured now, with the chip at rest before and after.
    sLCOISPosition GetLensPosition();
    void AdjacentLensPositionSet(sLCOISPosition position) { apsFieldCalOisPos = position; }

    // --- the closed loops answer all of these with -1 until they are there ---
    int OisModeSet(eLCOpticalImageStabilizationMode) { return missing; }
    int OisModeGet(eLCOpticalImageStabilizationMode&) { return missing; }
    int OisPositionSet(std::int32_t, std::int32_t) { return missing; }
    int OisPositionGet(sLCOisPosition&) { return missing; }
    int OisActuatorSet(std::int16_t, std::int16_t) { return missing; }
    int OisActuatorGet(sLCOisActuator&) { return missing; }
    int OisBoostModeSet(eLCOpticalImageStabilizationBoostMode) { return missing; }
    int OisBoostModeGet(eLCOpticalImageStabilizationBoostMode&) { return missing; }
    int OisAfeBiasOn(bool) { return missing; }
    int OisTemperatureGet(std::uint16_t&) { return missing; }
    int OisEndstopGet(sLCOisEndstop&) { return missing; }
    int OisActivePreviewLimitSet(std::int32_t) { return missing; }
    void OisModeSwitchEnter(std::uint32_t /*mode*/) {}
    void OisModeSwitchExit() {}
    void OisModeSwitchDone() {}
    int ApsModeSet(eLCAbsolutePositionSystemMode) { return missing; }
    int ApsRequestedModeGet(eLCAbsolutePositionSystemMode&) { return missing; }
    int ApsModeGet(eLCAbsolutePositionSystemMode&) { return missing; }
    int ApsActuatorSet(std::int16_t) { return missing; }
    int ApsActuatorGet(std::int16_t&) { return missing; }
    int ApsAfeBiasOn(bool) { return missing; }
    int ApsDistanceSet(std::int32_t) { return missing; }
    int ApsDistanceGet(sLCApsDistance&) { return missing; }
    int ApsGetEFL(std::uint32_t&) { return missing; }
    int ApsFocusOffsetOverwrite(std::int32_t, bool) { return missing; }
    int ApsReCalSet(const void*, std::uint64_t) { return missing; }
    int ApsRawOffset(std::int16_t, std::int16_t, std::int16_t, std::int16_t, std::int16_t,
                     std::int32_t, std::int32_t) {
        return missing;
    }
    int AFSearchLimitsSet(std::uint32_t, std::uint32_t) { return missing; }
    int ApsFieldCalibration(sLCApsFieldCalibration&) { return missing; }
    int ApsFieldCalibrationSet(sLCApsFieldCalibration) { return missing; }
    int APSClampingModeSet(eLCAPSClampingMode) { return missing; }
    int APSClampingModeGet(eLCAPSClampingMode&) { return missing; }
    int ApsOffsetCalParamSet(sLCApsOffsetEstCal) { return missing; }
    int ApsOffsetCalParamGet(sLCApsOffsetEstCal&) { return missing; }
    int ApsStartupCalStatsGet(sLCApsStartupCalStats&) { return missing; }
    int ApsOffsetCorrModeSet(eLCAPSOffsetCorrScheme) { return missing; }
    int GldIdentCalibration(sLCGldIdentCalibration&) { return missing; }
    int GldIdentCalibrationSet(sLCGldIdentCalibration) { return missing; }
    int AfIdentCalibration(sLCAfIdentCalibration&) { return missing; }
    int AfIdentCalibrationSet(sLCAfIdentCalibration) { return missing; }
    int ApsGldIntrCalibration(sLCApsGldIntrCalibration&) { return missing; }
    int ApsGldIntrCalibrationSet(sLCApsGldIntrCalibration) { return missing; }
    int GldEndStopCalibration(sLCGldEndStopCalibration&) { return missing; }
    int GldEndStopCalibrationSet(sLCGldEndStopCalibration) { return missing; }
    int AFTestScriptSet(std::uint32_t /*size*/, std::uint32_t /*address*/, bool /*numbered*/) {
        return missing;
    }

    // --- what hosts set by property; without the loops nothing reads it ---
    void OisVerboseFlag(bool) {}
    void OisSetFFWOverride(bool) {}
    void OisInnerLoopSet(bool) {}
    void OisSelectController(std::uint32_t) {}
    void ApsVerboseFlag(bool) {}
    void ApsAutoModeUpdate(std::uint32_t) {}
    void ApsOffsetCalculationEnable(bool) {}
    void ApsInnerLoopSet(bool) {}
    void ApsSelectController(std::uint32_t) {}
    void EnableOffsetCorrection(bool) {}
    void MetaLogCollectSet(bool) {}
    std::uint32_t MetaLogCounterGet(unsigned /*which, of four*/) const { return 0; }
    void ApsControlArchSet(std::uint32_t) {}
    void ApsILGainSetManual(std::uint32_t) {}
    void ApsOpticalOffsetSetManual(std::uint32_t) {}
    void SetPowerRegOffset(std::uint32_t) {}
    void EnableCLToOLFocusPosMapping(bool) {}
    void AFSyncForFactoryEnableSet(bool) {}
    bool AFSyncForFactoryEnableGet() const { return false; }
    /// Some that have only a number.
    void SettingSet(std::uint32_t /*property*/, std::uint32_t /*value*/) {}
    std::uint32_t PropertyAccess(std::uint32_t /*property*/, std::uint32_t /*value*/,
                                 bool /*write*/) {
        return 0;
    }

  private:
    static constexpr int missing = -1;

    CAutoFocusDevice* const pAF;
    COisDevice* const pOis;
    CImageSensor* const pSensor;
    float temperature = 25.0f;
    sLCOISPosition apsFieldCalOisPos = {}; ///< of the neighbouring module's lens
};
