#pragma once
// Drives the lens of one channel: its focus, and the stabiliser if the same chip has one. The lens
// controller owns it, gives it a tick a thousand times a second and each measurement that a tick
// has asked for, and calls it on its own task, with few exceptions.

#include "camera/drivers/LensCtrlDrv/AFTestScript.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlOisDrv.h"

class LensBench;
struct _sLensCtrlDrvEventHandler;
struct sMetaData;

class CLensCtrlDrv : public CLensCtrlOisDrv {
  public:
    struct Semaphores {
        SEMA notify;        ///< the chip has brought what it was asked to measure
        SEMA oisModeSwitch; ///< a temporary mode of the stabiliser has run its course
    };

    /// `ois` is null or the same chip as `af`. With a `context`, that steers the focus.
    CLensCtrlDrv(const char* name, CObject* parent, CAutoFocusDevice* af, COisDevice* ois,
                 CImageSensor* sensor, void* context, Semaphores semas, std::uint32_t channel,
                 std::uint32_t timerPeriodInMs, _sLensCtrlDrvEventHandler* handler);
    ~CLensCtrlDrv() override;

    CAutoFocusDevice* Focus() const { return pAF; }
    COisDevice* Stabiliser() const { return pOis; }
    CImageSensor* Sensor() const { return pSensor; }

    // --- with the capture ---
    void Start(bool keepState); ///< the chip may have lost its power
    void Stop();
    void Suspend(); ///< both loops are as they were before the first capture
    bool InSafeMode() const { return oisSafeMode || apsBackupMode; }
    void RecoverFromSafeMode();

    // --- the loops' beat ---
    void TimerEvent();
    int I2CEvent();
    int ProcessRVSync();
    int ProcessFVSync(); ///< works out what the frame was like; once a frame
    void TemperatureReadout();
    float TemperatureGet() const { return temperature; } ///< degrees Celsius
    /// The codes of the stabiliser's coils, x in the low 16 bits and y in the next, then the
    /// focus's.
    std::uint64_t getCurret() const;
    void MotionDataProcess(const sMotionDataMeta* motion, bool aps, bool ois);

    // --- each frame's metadata ---
    int UpdateInternalMetaData(sMetaData* meta);
    /// The frame gets the samples that are no later than its end.
    int UpdateHostMetaData(const HostBlock& host, std::uint64_t endOfFrame);
    int CopyHostMetaData(const HostBlock& to, const HostBlock& from);
    int NewFrame(const sMetaData* meta);
    void EnableApsMetaData(bool on) { apsMetaEnable = on; }
    void EnableApsReducedMetaData(bool on) { apsReducedMetaEnable = on; }
    void EnableOisMetaData(bool on) { oisMetaEnable = on; }
    void EnableStatsMetaData(bool on) { statsMetaEnable = on; }
    void MetaLogCollectSet(bool on);
    std::uint32_t MetaLogCounterGet(unsigned which) const; ///< of four

    // --- the host's commands: 0, -1 where the lens has no such thing, or what the chip says ---
    int MoveToPosition(std::uint16_t position, std::uint16_t fraction, bool fine);
    int PWMModeset(std::int8_t ois, std::int8_t af);
    int EnableAFRingingControlSet(std::uint8_t on);
    int EnableAFRingingControlGet(std::uint8_t& on);
    void AdjacentLensPositionSet(sLCOISPosition position) { apsFieldCalOisPos = position; }
    int AFTestScriptSet(const void* text, std::uint64_t size, bool append);

    int APSClampingModeSet(eLCAPSClampingMode mode);
    int APSClampingModeGet(eLCAPSClampingMode& mode);

    // --- measurements on the finished device: each takes a second or two, and leaves the focus in
    // open loop, at rest ---
    int ApsFieldCalibration(sLCApsFieldCalibration& result);
    int GldIdentCalibration(sLCGldIdentCalibration& result);
    int AfIdentCalibration(sLCAfIdentCalibration& result);
    int ApsGldIntrCalibration(sLCApsGldIntrCalibration& result);
    int GldEndStopCalibration(sLCGldEndStopCalibration& result);
    /// For the module that it was measured on, the stop counts from here on.
    int ApsFieldCalibrationSet(sLCApsFieldCalibration record);
    // The host keeps these; no loop uses them.
    int GldIdentCalibrationSet(sLCGldIdentCalibration);
    int AfIdentCalibrationSet(sLCAfIdentCalibration);
    int ApsGldIntrCalibrationSet(sLCApsGldIntrCalibration);
    int GldEndStopCalibrationSet(sLCGldEndStopCalibration);

    // --- what hosts set by property ---
    void ApsOpticalOffsetSetManual(std::uint32_t offset) { apsOpticalOffset = offset; }
    void EnableCLToOLFocusPosMapping(bool on) { clToOlMappingEnable = on; }
    /// Factories have sensors that move the lens with their frames; this chip's cameras have none.
    void AFSyncForFactoryEnableSet(bool on) { afSyncForFactoryEnable = on; }
    bool AFSyncForFactoryEnableGet() const { return afSyncForFactoryEnable; }
    /// Some that have only a number.
    std::uint32_t PropertyAccess(std::uint32_t property, std::uint32_t value, bool write);
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t d) override;

  private:
    /// What a tick asks the chip for, by what module it is.
    enum HwConfig : std::uint8_t { nothing, ois_only, aps_only, both, every_tick };
    HwConfig HwConfigGet() const;
    static bool AsksAgain(ReadState& state, std::uint16_t& misses);
    void ForgetSamples();
    bool ResetLens();
    void RunAFTestScript() override;

    // Each answers the flag for what has spoilt it, or 0.
    static constexpr std::uint32_t foundNothing = LC_CAL_SHIFT_B;
    std::uint32_t FieldEndstopCalibration(LensBench& bench, sLCApsFieldCalibration& it);
    std::uint32_t AFPlantCal(LensBench& bench, sLCAfIdentCalibration& it);
    std::uint32_t GaldrinPlantCal(LensBench& bench, sLCGldIdentCalibration& it);
    std::uint32_t APSGAldrinCal(LensBench& bench, sLCApsGldIntrCalibration& it);
    std::uint32_t GaldrinEndStopCal(LensBench& bench, sLCGldEndStopCalibration& it);
    template <typename Record>
    int Measure(const char* operation, Record& result,
                std::uint32_t (CLensCtrlDrv::*procedure)(LensBench&, Record&));
    void FitGravity(float height, sLCApsFieldCalibration& it) const;
    int KeepRecord(const char* operation) const;

    void StatsFill();
    void WordsFill();

    const SEMA notify_;
    const HwConfig hwConfig;
    bool clToOlMappingEnable = false, afSyncForFactoryEnable = false;
    std::uint32_t apsOpticalOffset = 0;
    sLCOISPosition apsFieldCalOisPos = {};         ///< of the neighbouring module's lens
    sLCApsFieldCalibration apsFieldCalRecord = {}; ///< the last that was set; its fit goes on
    AFTestScript script_;

    bool frameSyncSeen = false;
    bool statsMetaEnable = false, metaLogCollect = false;
    /// A log's state: four bytes that count frames with it, switched off, without memory, and
    /// without a block; then the samples.
    struct MetaLogCounters {
        std::uint8_t written, disabled, noMemory, noBlock;
        std::uint32_t samples;
    } apsCounters_ = {}, oisCounters_ = {};
    std::uint16_t missedOis_ = 0, missedAps_ = 0; ///< measurements of the last frame
    sCIspMetaDataSharedOisStats oisStats_ = {};
    sCIspMetaDataSharedApsStats apsStats_ = {};
    sCIspMetaDataSharedMotionStats motionStats_ = {};
};
