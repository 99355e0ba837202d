#pragma once
// The focus of one channel in closed loop: measures where the lens is and sets its coil, a thousand
// times a second. Finds out at its start whether the sensors can be believed, and by how much they
// have shifted since the factory; if not, it goes on in open loop.
//
// Positions, targets, drives and offsets have 8 fraction bits of a µm where they are integers. The
// lens controller's task calls everything.

#include "camera/drivers/APS/CApsModelDrv.h"
#include "camera/drivers/LensCtrlDrv/SaturationCheck.h"
#include "camera/drivers/LensCtrlDrv/Window.h"
#include "camera/records/host/sections_lens.h"
#include "camera/records/lens/control.h"
#include "pellum/objects/CObject.h"

class CAutoFocusDevice;
class CImageSensor;
class CLensService;
class COisDevice;
struct sMotionDataMeta;

/// What a signal was like during a frame.
struct FrameTally {
    double sum = 0, squares = 0;
    float min = 0, max = 0;
    std::uint32_t count = 0;

    void Add(float value);
    float Mean() const;      ///< 0 without a value, as is the deviation
    float Deviation() const; ///< the standard one
};

class CLensCtrlApsDrv : public CObject {
  public:
    /// States of the loop that a chip closes by itself.
    enum InnerLoop : int {
        INNER_LOOP_STOPPED_OPEN = 0,
        INNER_LOOP_STOPPED_CLOSED = 1,
        INNER_LOOP_OPEN = 16,
        INNER_LOOP_CLOSED = 17,
        INNER_LOOP_SETTLING = 18
    };
    enum InnerLoopEvent : int {
        INNER_LOOP_POWEROFF,
        INNER_LOOP_POWERON,
        INNER_LOOP_ENABLE,
        INNER_LOOP_CLOSE,
        INNER_LOOP_DISABLE
    };
    enum StatusFlag : std::uint32_t {
        sensorAtItsEnd = 0x2,
        calibrationTimeout = 0x4,
        timeoutInMotion = 0x8,
        fineTimeout = 0x10,
        offsetTooLarge = 0x20,
        calibrationPending = 0x80,
        backupForced = 0x100,
        sensorsSaturated = 0x200,
        thermalShutdown = 0x400
    };

    /// `ois` is null or the same chip as `af`; `sensor` may be null.
    CLensCtrlApsDrv(const char* name, CObject* parent, CAutoFocusDevice* af, COisDevice* ois,
                    CImageSensor* sensor, std::uint32_t channel);
    ~CLensCtrlApsDrv() override;

    // --- with the lens and its capture ---
    void ApsInit();          ///< once, after the construction
    void ApsInitParameter(); ///< and before each capture
    void ApsStart(bool keepTarget);
    void ApsStop();

    // --- modes ---
    int ApsModeSet(eLCAbsolutePositionSystemMode mode); ///< -1: there is no such mode
    int ApsAutoModeUpdate(std::uint32_t mode);          ///< without taking it for the host's wish
    int ApsRequestedModeGet(eLCAbsolutePositionSystemMode& mode) const;
    int ApsModeGet(eLCAbsolutePositionSystemMode& mode) const;
    void APSDoModeSwitch(bool force); ///< to the open loop, when the closed one has failed

    // --- samples ---
    int I2CEventApsOnly();
    /// One sample. The stabiliser's place, its coils' codes and the neighbour's current are 0 where
    /// they are unknown. `publishTo` may be null.
    void RunAps(eLCAbsolutePositionSystemMode mode, int oisX, int oisY, float crossAfCurrent,
                std::int16_t west, std::int16_t east, std::uint64_t timeCode,
                CLensService* publishTo, std::int16_t oisDrive1, std::int16_t oisDrive2);
    void ApsInnerLoopCheckSettle(bool force); ///< at each tick
    void ApsMotionDataProcess(const sMotionDataMeta* motion);
    /// What the host's frame says of the samples counts from here on.
    void ApsFrameStart();

    // --- the host's commands: 0, or -1 where the lens has no such thing ---
    int ApsPositionSet(std::int32_t height);
    int ApsPositionGet(sLCApsPosition& position) const;
    int ApsDistanceSet(std::int32_t distance);
    int ApsDistanceGet(sLCApsDistance& distance) const;
    int ApsGetEFL(std::uint32_t& focalLength);
    int ApsFocusOffsetOverwrite(std::int32_t offset, bool persistent);
    int ApsReCalSet(const void* info, std::uint64_t size);
    int ApsRawOffset(std::int16_t west, std::int16_t east, std::int16_t temperature,
                     std::int16_t unused, std::int16_t drive, std::int32_t x, std::int32_t y);
    int ApsActuatorSet(std::int16_t code);
    int ApsActuatorGet(std::int16_t& code);
    int ApsAfeBiasOn(bool on);
    int AFSearchLimitsSet(std::uint32_t lower, std::uint32_t upper);
    int ApsOffsetCorrModeSet(eLCAPSOffsetCorrScheme mode);
    int ApsOffsetCalParamSet(const sLCApsOffsetEstCal& settings);
    int ApsOffsetCalParamGet(sLCApsOffsetEstCal& settings) const;
    int ApsStartupCalStatsGet(sLCApsStartupCalStats& stats) const;

    // --- the host's switches ---
    void ApsVerboseFlag(bool on);
    void ApsOutputDisturbanceSet(std::int32_t value) { apsOutputDisturbance = value; }
    void ApsInputDisturbanceSet(std::int32_t value) { apsInputDisturbance = value; }
    void ApsOffsetCalculationEnable(bool on);
    void EnableOffsetCorrection(bool on);
    void ApsOffsetForceBackupMode(bool on);
    int ApsInnerLoopSet(bool close);
    void ApsSelectController(std::uint32_t version);
    void ApsControlArchSet(std::uint32_t architecture);
    void ApsILGainSet(std::uint32_t gain);
    void ApsILGainSetManual(std::uint32_t gain);

    /// Some have only a number: what is printed, and a switch to the open loop that is allowed.
    void SettingSet(std::uint32_t property, std::uint32_t value);

    int InnerLoopState() const;
    std::uint32_t ApsStatusFlags() const { return apsStatusFlags; }

  protected:
    /// How far a measurement is that the chip has been asked for.
    enum class ReadState : std::uint8_t { none, outstanding, handled };

    bool HasAps() const;
    bool HasApsOrGcol() const { return HasAps() || hasGcol_; }
    eLCAbsolutePositionSystemMode RunMode() const;
    /// The odd modes: in them the chip's ringing control is off.
    static bool IsUndamped(eLCAbsolutePositionSystemMode mode) { return mode % 2 != 0; }
    /// In the others the focus needs no sample.
    static bool IsSampled(eLCAbsolutePositionSystemMode mode) {
        return mode != LC_APS_MODE_OFF && mode != LC_APS_MODE_IDLE && mode != LC_APS_MODE_AUTO &&
               mode < LC_APS_MODE_TOT;
    }
    static bool IsClosed(eLCAbsolutePositionSystemMode mode) {
        return mode == LC_APS_MODE_CLOSED_LOOP || mode == LC_APS_MODE_DISTANCE;
    }
    /// A loop takes the lens to its target, and gravity into account. Otherwise the host chooses
    /// the coil's code.
    static bool IsLooped(eLCAbsolutePositionSystemMode mode) {
        return IsClosed(mode) || mode == LC_APS_MODE_GCOL || mode == LC_APS_MODE_VELOCITY;
    }
    void Trace(const char* operation) const;
    void FollowTemperature();
    static int StateOf(void* machine); ///< 0x7FFFFFFF: the chip has no such loop

    /// A script that changes the loop's inputs sample by sample runs here.
    virtual void RunAFTestScript() {}
    /// Where the stabiliser has the lens, for the host.
    virtual void OisPlaceGet(std::int32_t& x, std::int32_t& y) const { x = y = 0; }

    CAutoFocusDevice* const pAF;
    COisDevice* const pOis;
    CImageSensor* const pSensor;
    const std::uint32_t channel;
    std::unique_ptr<CApsModelDrv> pApsModel; ///< null when the chip measures no position

    float temperature = 25, temperatureFiltered = -200; ///< °C; -200: none yet
    bool sensorTemperatureValid = false;                ///< the image sensor knows it better
    std::uint32_t apsStatusFlags = calibrationPending;
    std::uint32_t statusAtSwitch_ = 0;          ///< the latest to the open loop, if there was one
    std::uint32_t tsdCount = 0;                 ///< thermal shutdowns since the start
    eLCAbsolutePositionSystemMode apsMode = {}; ///< what the host has asked for
    static constexpr std::int32_t farthest = 1000 << 8;
    std::int32_t apsTarget = 0, apsTargetOL = 0, apsObjectDistanceTarget = 25600;
    std::int32_t apsTargetOLCorrection = 0; ///< by which the open loop had gone astray
    std::int32_t apsPosition = 0, apsOLPosition = 0, apsEndStopFeedback = 0;
    std::int32_t apsFocusPosition = 0, apsObjectDistance = 0;
    std::int32_t apsDriveError = 0, apsTrackingErrorFiltered = 0;
    std::int32_t apsOutputDisturbance = 0, apsInputDisturbance = 0;
    std::int16_t apsRawWest = 0, apsRawEast = 0, apsDriveCurrent = 0, apsRawActuatorValue = 0;
    std::uint64_t apsSampleCount = 0;
    bool isCodeDue_ = false; ///< apsRawActuatorValue is new, or its mode
    bool apsForceBackupMode = false, afTestScriptRunning = false;
    bool apsStartupCalDone = false;
    bool apsArcControlDisable = false; ///< gel damps the lens
    sLCApsStartupCalStats apsStartupCalStats = {};

    /// During a frame. Heights and distances are µm, as they are where they have fraction bits.
    struct FrameSums {
        FrameTally position, error, west, east, current, unfiltered, openLoop, temperature;
        FrameTally distance, focalLength, focusPosition, distortion, measured;
        FrameTally acceleration, rotation;
        float gravity[3] = {};
        bool isClosedLoop = false;
    } frame;

    ReadState apsReadState = ReadState::none;
    std::uint16_t apsReadMissCount = 0;

    /// What the host has said of the sensors' shift.
    struct RecalibrationRecord {
        std::uint8_t type = 0;
        std::int16_t west = 0, east = 0, drive = 0;
        float temperature = 0, oisX = 0, oisY = 0;
        std::int32_t focusOffset = 0;
    } apsRecalRecord;

    // Each sample goes here while the host wants them.
    sCIspMetaDataSharedAps* pApsMetaLog = nullptr;
    sCIspMetaDataSharedApsReduced* pApsReducedMetaLog = nullptr;
    bool apsMetaEnable = false, apsReducedMetaEnable = false;

  private:
    int InnerLoopPost(InnerLoopEvent event);
    void PowerInnerLoop();
    int ApsInnerLoopEnable();
    int ApsInnerLoopDisable();
    int ApsInnerLoopClose();
    void ApsSelectControllerRunTime();

    std::int32_t Neutral() const;
    void TellPosition() const;
    void AimAtDistance();
    void ResetInnerLoopState();
    void ApplyMode(eLCAbsolutePositionSystemMode mode);
    void RingingControl(bool on);

    // A sample.
    struct Sample {
        int feedback, unfiltered, validity;
        int drive = 0, out = 0, limitedTarget;
    };
    bool IsCalibrating() const { return saturation_.running || endStop_.running; }
    void Calibrate(eLCAbsolutePositionSystemMode mode);
    void Move(eLCAbsolutePositionSystemMode mode, Sample& it, bool wasCalibrating);
    void ClosedLoopStep(Sample& it, bool wasCalibrating);
    void TakeOver(eLCAbsolutePositionSystemMode mode, std::int32_t height);
    void BeginFrom(std::int32_t height);
    void PrintSample(eLCAbsolutePositionSystemMode mode, const Sample& it, std::uint64_t timeCode);
    void Tally(eLCAbsolutePositionSystemMode mode, int position, const Sample& it);
    void Log(eLCAbsolutePositionSystemMode mode, const Sample& it, std::uint64_t timeCode);

    // The start's calibrations.
    void ApsOffsetSelectCorrMode(std::uint32_t mode);
    void ResetCalibrations();
    void ApsSaturationCheck();
    void ApsEndStopCalibration();
    void EndStopFirstCommand();
    void EndStopPress();
    void EndStopFound();
    void EndStopFailed();
    void ApsUpdateStabilityMonitor(int target, int zG, int z, int valid);
    void APSEstimateOffset(int valid);
    void CheckConvergence();
    void CheckTimeout(int valid);
    void OffsetFailed();
    void ApsStartupCalStatsSet();

    bool hasGcol_ = false, isStarted_ = false;
    bool isTakenOver_ = false; ///< by another mode, controller or capture, as of the next sample
    bool isHeightOutdated_ = false; ///< the one under way, by another state of the chip's loop
    bool isDamped_ = true;          ///< by the chip, as far as the loops want it
    void* m_apsFSMInnerLoop = nullptr;
    bool apsModeSwitchPending = false, apsInnerLoopOpened = false;
    bool closesInnerLoop_ = false; ///< whenever the mode allows that
    bool apsOLModelEnable = false, apsFeedForwardEnable = false;
    bool apsVerbose = false, apsCalVerbose = false, apsMonitorVerbose = false;
    bool printsModeSwitches_ = false;
    std::uint16_t apsInnerLoopSettleCount = 0;
    float apsInnerLoopGain = 0, apsILGainOverrideValue = 0;
    bool apsILGainOverride = false;
    std::int32_t apsILReference = 0, apsDriveBase = 0, apsILTarget = 0;
    std::uint32_t apsILSettleCount = 0;

    struct Motion {
        float acceleration = 0, rotation = 0; ///< g, and the rate
        float accelerationMax = 0;            ///< of the frame
        float gravity = 0;
        unsigned hold = 0; ///< samples until it counts as still
    } motion_;

    std::uint32_t apsOffsetCorrMode = 0;
    bool hardSaturation_ = false;
    SaturationCheck saturation_;

    struct EndStop {
        bool requested = false, running = false;
        bool isFast = false, isUpward = false; ///< by the module
        unsigned duration = 150, firstPhase = 12, wait = 30;
        float coarseStep = 5, stillVariance = 4;

        unsigned sample = 0, begun = 0; ///< begun: when the first command was final
        Window<24> height, acceleration, rotation;
        float gravityMin = 2, gravityMax = -2;
        std::int16_t command = 0, predicted = 0;
        float drive = 0;
        bool isNear = false;
        float bestVariance = 1000, bestHeight = 0;

        int Direction() const { return isUpward ? 1 : -1; }
    } endStop_;

    struct Monitor {
        bool enabled = false, calculates = false, corrects = false;
        float gain = 0.05f, limit = 40;
        std::uint32_t timeout = 4000;
        unsigned phase = 0;

        std::int32_t target = 0, step = 0;
        unsigned samples = 0, validSamples = 0, corrections = 0;
        Window<8> z, zG;
        float peak = 0, min = 0, max = 0, overshoot = 0, normalisedOvershoot = 0;
        bool isOvershootOver = false, isSteady = false;
        float estimate = 0, applied = 0, reference = 0, drift = 0;
    } monitor_;
};
