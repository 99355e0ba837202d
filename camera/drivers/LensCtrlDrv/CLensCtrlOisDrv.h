#pragma once
// The stabiliser of one channel: holds the lens against the shake of the hand, a thousand times a
// second, with the same measurement as the focus. Attitudes of the device become places of the
// lens.
//
// Places, targets, drives and stops have 8 fraction bits of a µm, x before y. The lens controller's
// task calls everything.

#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"
#include "camera/drivers/LensCtrlDrv/GravityOffset.h"
#include "camera/drivers/LensCtrlDrv/SettlingMeasurement.h"
#include "camera/drivers/OIS/COisModelDrv.h"
#include "camera/drivers/OIS/DegradedOISMode.h"
#include "camera/drivers/VIS/adaptive_bandwidth.h"
#include "pellum/port/port.h"

#include <optional>

/// How far the lens may go.
struct OisStops {
    int xMax, xMin, yMax, yMin;

    OisStops Within(int farthest) const;
    OisStops Inside(int margin) const;
    sLCOISPosition Limited(sLCOISPosition place) const;
};

class CLensCtrlOisDrv : public CLensCtrlApsDrv {
  public:
    /// `modeSwitch` is signalled when a temporary mode has run its course.
    CLensCtrlOisDrv(const char* name, CObject* parent, CAutoFocusDevice* af, COisDevice* ois,
                    CImageSensor* sensor, std::uint32_t channel, SEMA modeSwitch);
    ~CLensCtrlOisDrv() override;

    // --- with the lens and its capture ---
    void OisInit();          ///< once, after the construction
    void OisInitParameter(); ///< and before each capture
    void OisStart();
    void OisStop();

    // --- samples ---
    /// Runs both loops, from one measurement.
    int I2CEventApsOis();
    void OisInnerLoopCheckSettle(); ///< at each tick
    void OisMotionDataProcess(const sMotionDataMeta* motion);

    // --- modes ---
    int OisModeSet(eLCOpticalImageStabilizationMode mode); ///< -1: there is no such mode
    int OisModeGet(eLCOpticalImageStabilizationMode& mode) const;
    /// For a still: mode 1 or 8, until the end of the frames that need it.
    void OisModeSwitchEnter(std::uint32_t mode);
    void OisModeSwitchExit();
    void OisModeSwitchDone() { oisModeSwitchBusy = false; }

    // --- the host's commands: 0, or -1 where the lens has no such thing ---
    int OisPositionSet(std::int32_t x, std::int32_t y);
    int OisPositionGet(sLCOisPosition& position);
    int OisActuatorSet(std::int16_t x, std::int16_t y);
    int OisActuatorGet(sLCOisActuator& codes);
    int OisBoostModeSet(eLCOpticalImageStabilizationBoostMode mode);
    int OisBoostModeGet(eLCOpticalImageStabilizationBoostMode& mode) const;
    int OisAfeBiasOn(bool on);
    int OisTemperatureGet(std::uint16_t& celsius);
    int OisEndstopGet(sLCOisEndstop& stops);
    /// How far the lens goes in mode 9.
    int OisActivePreviewLimitSet(std::int32_t limit);

    // --- the host's switches ---
    void OisOutputDisturbanceSet(std::int32_t x, std::int32_t y);
    void OisInputDisturbanceSet(std::int32_t x, std::int32_t y);
    /// The next move by the motion's data will be measured.
    void OisSettlingRequestSet(bool on) { oisSettlingRequest = on; }
    void OisVerboseFlag(bool on);
    void OisSetFFWOverride(bool on);
    void OisInnerLoopSet(bool close);
    void OisSelectController(std::uint32_t version);
    /// One that holds any lens, also without gel.
    int OisSafeControllerSelect();
    void SetPowerRegOffset(std::uint32_t offset) { powerRegOffset = offset; }

    /// Where the stabiliser holds the lens, measured now, with the chip at rest before and after.
    sLCOISPosition GetLensPosition();

  protected:
    static constexpr int missing = -1;

    // --- what a frame's metadata asks ---
    void OisStatsFill(sCIspMetaDataSharedOisStats& stats);
    void OisWordsFill(sCIspMetaDataSharedInput& words) const;
    void OisFrameStart(); ///< what the host's frame says of the samples counts from here on
    /// Says that a change of modes isn't over.
    void OisUpdateGaldrinStatus(std::uint32_t& status) const {
        if (oisModeSwitchBusy) status |= 0x10;
    }
    void OisBandwidthsFill(std::int32_t (&bandwidths)[3]) const; ///< 8 fraction bits
    /// Feed-forward and rate, as the motion's records choose them.
    void OisMotionSettingsFollow(const sMotionDataMeta& motion);

    void OisPlaceGet(std::int32_t& x, std::int32_t& y) const override {
        x = oisPosition.x;
        y = oisPosition.y;
    }
    /// The chip's own loop is, or will be as soon as it can.
    bool OisInnerLoopIsClosed() const;

    std::unique_ptr<COisModelDrv> pOisModel; ///< null without a stabiliser

    ReadState oisReadState = ReadState::none;
    std::uint16_t oisReadMissCount = 0;
    eLCOpticalImageStabilizationMode oisMode = LC_OIS_MODE_OFF;
    std::int16_t oisDrive1 = 0, oisDrive2 = 0; ///< codes
    std::int16_t oisHall1 = 0, oisHall2 = 0;
    sLCOISPosition oisTarget = {}, oisPosition = {};

    std::uint64_t lastMotionDataTime = 0; ///< 0: none yet
    bool isMotionLost_ = false;           ///< since then
    std::uint32_t noMotionDataCount = 0;
    std::uint32_t powerRegOffset = 0xFFFFFFFF;
    bool tsdForce = false, tsdReport = false; ///< a thermal shutdown: pretend one; tell the host
    bool oisSafeMode = false, apsBackupMode = false;
    bool esdRecoveryMode = false, dynamicElectrostaticBuffer = false;
    bool oisModeSwitchArmed = false, oisModeSwitchRequested = false, oisModeSwitchBusy = false;
    bool anotherStillFollows_ = false; ///< ordered before the end of the one under way

    /// Each sample of the stabiliser goes here while the host wants them.
    sCIspMetaDataSharedOis* pOisMetaLog = nullptr;
    bool oisMetaEnable = false;
    /// The words of the frame that is under way: the motion's and the stabiliser's status.
    sCIspMetaDataSharedInput internalMeta = {};

  private:
    /// Bits of the stabiliser's status in the frame's words.
    enum OisStatus : std::uint32_t {
        oisIsRead = 0x1,
        oisTargetAtStop = 0x2,
        oisIsSaturated = 0x4,
        oisWasCommanded = 0x8
    };

    // With modes.
    void EngageMode();
    void BeginModeSwitchTimer();
    void EndTemporaryMode();
    void ForgetStills() {
        oisModeSwitchArmed = oisModeSwitchRequested = anotherStillFollows_ = false;
    }
    int OisInnerLoopState() const { return StateOf(m_oisFSMInnerLoop); }
    void OisInnerLoopPost(InnerLoopEvent event);
    int OisInnerLoopEnable();
    int OisInnerLoopDisable();
    int OisInnerLoopClose();

    // Stops.
    static constexpr int stopMargin = 73 << 8; ///< between them and the middle of the movement
    OisStops HardStops(bool video) const;
    OisStops OisHardStopPosGet(bool limited) const;
    /// In these modes the lens keeps to the inner 100 µm.
    bool KeepsToTheMiddle() const;
    bool IsSteeredByMotion() const;

    // A sample.
    struct OisSample {
        std::uint64_t timeCode;
        sLCOISPosition position = {}, withoutFudge = {};
        std::int16_t west = 0, east = 0;
        bool isKnown = true; ///< across the axis
    };
    void WatchMotion(std::uint64_t now);
    OisSample Measure(std::uint64_t now);
    bool DetectTSDEvent();
    void EnterBackupModes(OisSample& it);
    void OisStep(OisSample& it);
    void OisControl(OisSample& it);
    void OisUpdateExternalDisturbanceEst(sLCOISPosition position, sLCOISPosition applied);
    void Report(const OisSample& it);
    void LogSample(const OisSample& it);
    void TallySample(const OisSample& it);

    // Motion.
    sLCOISPosition OisMotionDataToTarget(const _sQuaternion& turned) const;
    void StillTarget(const _sQuaternion& attitude);
    void VideoTarget(const _sQuaternion& attitude, double seconds);
    void DegradedTarget(const _sQuaternion& attitude, std::uint64_t microseconds);

    void* m_oisFSMInnerLoop = nullptr;
    std::uint32_t oisInnerLoopSettleCount = 0;
    bool isOisStarted_ = false;
    bool isOutdated_ = false; ///< the measurement that is under way, by another state of the loop

    const SEMA oisModeSwitchSema;
    pellum::port::Timer* pOisModeSwitchTimer = nullptr;
    /// What the host has chosen, while a still has a mode of its own.
    struct {
        eLCOpticalImageStabilizationMode mode = {};
        sLCOISPosition target = {};
        bool isManual = false;
    } beforeSwitch_;

    eLCOpticalImageStabilizationBoostMode oisBoostMode = {};
    bool oisVerbose = false, oisManualTarget = false, esDetectionEnable = false;
    bool tsdArmed = false;
    sLCDynamicEsBuffer oisDynamicEsBuffer = {};
    std::optional<sLCOISPosition> hostPlace_; ///< outlives the modes that follow the motion
    sLCOISPosition oisHostTarget = {}, oisOutputDisturbance = {}, oisInputDisturbance = {};
    GravityOffset restX_, restY_;
    sLCOISPosition oisGravityOffset = {};
    sLCOISPosition oisWindupCorrection = {}; ///< of what the coils couldn't do

    /// The last that could be believed.
    sLCOISPosition tsdSnapshot = {};

    bool oisSettlingRequest = false;
    SettlingMeasurement oisSettling;

    // Motion. An attitude is held still, or followed gently.
    std::unique_ptr<DegradedOISMode> pDegradedOisMode;
    ABWC_WorkerStruct abwcWorkers;
    _sQuaternion oisReferenceQuat = {1, 0, 0, 0}, oisAbwcReferenceQuat = {1, 0, 0, 0};
    _sQuaternion oisDegradedReferenceQuat = {1, 0, 0, 0}, oisRateReferenceQuat = {1, 0, 0, 0};
    std::uint64_t lastMotionSampleTime = 0; ///< µs; 0: none yet
    sLCOISPosition oisMotionCentre = {}, oisExtendedTarget = {};
    std::int32_t oisStrokeLimit = 0;
    std::uint8_t feedForwardSelector_ = 0;
    bool isMotionFast_ = false;

    /// During a frame, in µm from the middle.
    struct OisFrame {
        FrameTally x, y, radius, error, stopDistance, current, tracking[2];
        std::uint32_t radiusCounts[6] = {};
    } oisFrame;
};
