#pragma once
// The capture filter's state, by subject, with its values after construction. Rates and gains have
// 8 fraction bits; times that are stamped are time codes.

#include "camera/bases/ic_commands.h"
#include "camera/filters/IC/CImageCaptureAEMultiQ.h"
#include "camera/filters/IC/SharedBlock.h"
#include "camera/filters/IC/algorithms/BlackLevelHistory.h"
#include "camera/filters/IC/algorithms/NoGelDetector.h"
#include "camera/filters/IC/algorithms/SensorExposure.h"
#include "camera/filters/IC/algorithms/gains.h"
#include "camera/records/frame/capture.h"
#include "camera/records/frame/white_balance.h"
#include "camera/records/host/sections.h"
#include "camera/records/lens/actuator.h"

class CISPTimer;
class CImageCaptureAbrin;

namespace ic {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

inline constexpr u32 none32 = 0xFFFFFFFF;
inline constexpr u16 none16 = 0xFFFF;

constexpr u64 microseconds(u64 timeCode) { return timeCode / 6; }
constexpr double seconds(u64 timeCode) { return static_cast<double>(timeCode) / 6e6; }

constexpr bool is_reprocessing(eStreamingMode mode) {
    return mode == STREAMING_MODE_REPROCESS || mode == STREAMING_MODE_REPROCESS_2;
}

/// What the filter's task waits for, the most urgent first.
// clang-format off
enum Signal : std::size_t {
    semaAckReady, semaAckDrop, axiErrorSema, sifErrorSema, mipiErrorSema, sensTriggeredSema, armSema,
    risingVSynch, sensorNonImageDoneSema, subband0Sema, frameDoneSema, dmaDoneSema, flashDelaySema,
    i2cSema, oisModeSwitchSema, frameDoneTimerSema, oisTimerSema, afTimerSema, streamingStartSema,
    i2cApsSema, apsTimerSema, subband0ErrSema, strobeErrorSema, projectorTimerSema, thumbDmaDoneSema,
    semaSensorBootDone, tofTimerSema, srcDoneSema, replaySema,
    signalCount
};
// clang-format on

/// What the sender of a command is kept waiting for.
enum class Awaited { nothing, streaming, stop, queuedCommand, flash, device, replay };
/// How far each of the two tasks is that help the filter.
enum class Progress : u32 { none, running, done };

/// Bits of the word that says what a sensor sends.
enum Stream : u32 {
    STREAM_SPLIT_PD = 0x4,
    STREAM_SPLIT_PD_ON = 0x4000,
    STREAM_IMAGE = 0x8000,
};

/// What the sensor sends, and what of it goes to memory.
struct Config {
    u32 index = 0, lastIndex = none32; ///< to use, and the last that the sensor was given
    u32 startIndex = 0;                ///< when streaming started
    u16 sensorWidth = 0, sensorHeight = 0;
    eFEPixelFormat sensorFormat = FE_PIXEL_FORMAT_RAW10;
    u16 rawWidth = 0, rawHeight = 0;
    sCaptureFormat format = {};
    sBTRect inputCrop = {}; ///< of the sensor interface
    sBTRect imageRegion = {};
    sSize16 rawImageSize = {};
    bool warmStartup = false;
};

/// What the host has asked for before the start, in this session.
struct HostStartValues {
    u32 hostExposureTime = none32, initExposureTime = none32; ///< µs
    u16 hostAnalogGain = none16, hostDigitalGain = none16, hostSensorDigitalGain = none16;
    u32 hostFrameRate = 0;
    u32 rateByHand = 0; ///< the last hostFrameRate, until nothing is set by hand any more
    u32 pulseRate = 0, pulseTime = 0; ///< a first pulse's, for one start
};

/// With the last stream's, if the host wants it to go on, in later sessions too.
struct StartValues : HostStartValues {
    bool keepExposureOnRestart = false, savedExposureValid = false;
    sAEMetaData savedAE = {};
    sAWBMetaData savedAWB = {};
};

/// The sensor's frames, as the interrupt handlers have seen them.
struct FrameClock {
    u32 frameCount = none32; ///< the first frame is 0
    u64 risingVSyncTime = 0, fallingVSyncTime = 0;
    u64 armTime = 0;
    u32 armedFrame = none32; ///< the first that the sensor interface can take
    bool inProgress = false;
};

struct Errors {
    u32 sifErrorCount = 0, motionPktErrorCount = 0, lpdpErrorCount = 0;
    u32 missedArmCount = 0, projErrorCount = 0, flagThrottle = 0;
    u32 sifStatus = 0, axiStatus = 0; ///< as the interrupts have found them
    u16 frameWord = 0;                ///< for the host, with the frame
};

/// The exposure control may put the sensor to sleep for a while.
struct StreamPause {
    enum State : u32 { running, requested, counting1, counting2, paused };
    State state = running;
    u64 start = 0;
    u16 minimum = 0;           ///< in 100 µs
    std::array<u16, 4> counts; ///< of pauses up to 100, 250 and 400 ms, and longer ones
};

struct Zoom {
    sBTRect sensorReadOutCropRect = {}, rawDMASrcCropRect = {};
    sProcWindows windows = {};
    bool sensorCropChanged = false; ///< the sensor and its interface have to be told
    bool sensorWindowed = false;    ///< it reads fewer rows than its configuration has
    bool keepCrop = false;
    std::array<u16, 2> scale = {};
    u32 zoomSequence = 0;
    std::optional<sZoomParam> deferred;

    sBTRect zoom1xFESCrop = {};
    sScaledWindow rawScaler = {};
    u8 previewScaler = 0;
    sBTRect controlROI = {};
    std::array<float, 2> fovScale = {1, 1}, inverseFovScale = {1, 1};

    u32 sifBinH = 0, sifBinV = 0; ///< shifts of the interface's binning
};

struct Exposure {
    static constexpr u32 maxDigitalGain = 0x10000;
    enum QuadraState : u32 { QUADRA_FULL_RES_IDLE, requested, waiting, over };
    /// What has been written to the sensor up to an edge.
    struct Written {
        std::optional<sUpdateRow::Exposure> exposure;
        std::optional<sUpdateRow::FrameLength> frameLength;
        std::optional<sUpdateRow::Gain> gain;
    };

    SensorExposure inSensor;
    CImageCaptureAEMultiQ aeUpdateQueue, irUpdateQueue;
    bool irBracketing = false;
    bool isValueByHand = false; ///< what is being queued
    bool lightIsHosts = false;  ///< the latest light that was queued is to last until another comes
    bool lightIsNew = false;    ///< some has been queued, and no frame has had it yet
    bool lightIsOver = false;   ///< only frames that ask for some themselves have any
    /// Lines of a repeated sequence's frames, for when no leader stretches them any more.
    std::optional<u32> irFrameAlone;
    u16 curHdrRatio = unity;
    u32 lastAEUpdateCounter = 0, lastAEUpdateRequest = 0;
    QuadraState quadraFullResCaptureState = QUADRA_FULL_RES_IDLE;
    u32 captureRequestCountdown = 0;
    std::array<Written, 4> written = {}; ///< by falling edges since
    bool slipped = false;                ///< a write has failed: rows are late
    /// Up to these, what has been lost has been written again. Nothing: a write has failed since.
    std::optional<u32> busErrors;
    std::optional<sUpdateRow> unsent; ///< of the frame that is being captured
    bool burstEnds = false;           ///< and nobody has told the stabiliser yet
    bool burstIsDropped = false;      ///< likewise, of another, which hasn't begun
    // Records are too large for the task's stack.
    sAEMetaDataExt update = {}, restore = {};
};

struct BlackLevel {
    bool dynamicBLC = false, sensorBLCRead = false, useMonoBLC = true;
    u32 blcPedestal = 0;         ///< of 16 bits
    u32 hostBlackLevel = none32; ///< in the sensor's bits
    BlackLevelHistory history;
    BlackLevelHistory::Levels levels = {}, detail = {}; ///< as last read
    bool readOverran = false;                           ///< that read lasted into the next frame
};

/// A move of the lens, and when the metadata is to tell of it.
struct sTimeSensitiveUpdate {
    u16 delayCount; ///< frames
    u16 position;
    u16 counter;
    bool finalMove;
};

struct MultiStepFocus {
    bool softLandingEnable = false, extraFrameMargin = true;
    u16 startUpPosition = 0;
    sCICFocusSoftLandingConfig landingStep = {};
};

struct Focus {
    static constexpr std::size_t maxUpdates = 8;

    MultiStepFocus afMultiStepCtrl;
    CISPTimer* afMultiStepTimer = nullptr; ///< without it a move is one step
    std::array<sTimeSensitiveUpdate, maxUpdates> UpdateQueueAF = {};
    std::size_t queued = 0;
    u16 afDelayFrames = 0;
    bool focusMoved = false;
    u32 controlMode = 0, appliedMode = 0;
    u16 target = 0;
    std::array<u32, 2> targetIndex = {};
    u32 searchParameter = 0;
    bool endStopClamping = false;
    /// A ring that a pair's focus estimator fills.
    struct {
        std::array<sMultiStepAFUpdate, CISP_MSAF_MAX_UPDATES> entries;
        u32 oldest, msafCount;
        bool valid;
    } history = {};
};

struct Stabiliser {
    static constexpr u32 overridden = 0, stopped = 4;

    CISPTimer* oisTimer = nullptr;
    u32 loopRate = 1000; ///< Hz
    u32 state = stopped;
    u32 mode = 0; ///< of the lens control, as a flash has asked for it
    bool switchPending = false;
    u64 samples = 0, droppedOis = 0, droppedAps = 0;
    NoGelDetector noGel;
    bool noGelDetected = false;
    u32 noGelFrames = 0, noGelFrameLimit = 0, noGelThreshold = 20;
    std::optional<u32> boostRequest;
    u32 boost = 0;
    bool extendedStroke = false;
    std::array<float, 3> alignment = {};
};

struct Flash {
    /// What the three phases in a frame's record can be.
    enum Phase : u32 { dark, done, preflash1, settle1, preflash2, settle2, mainFlash };

    bool inProgress = false;
    sCICFlashParam request = {};
    sAEFlashRecord aeRecord = {};
    sFlashMetaData record = {}; ///< for the next frame that is prepared
    u8 afDone = 0;
    bool focusWanted = false; ///< and no frame has told the focus filter yet
    bool awbReceived = false;
    bool contextSwitchNeeded = false; ///< the still is of another configuration of the sensor
    bool pulseIsSet = false;          ///< in the sensor, for the main flash
    bool supplyTold = false;          ///< that a flash has begun
    bool repeated = false;            ///< the first photograph was lost
    u32 framesLeft = 0;               ///< of the main flash
    u32 maxLoad = 0x10000;
    bool ntcReporting = false;
    std::array<u64, 2> strobeTimes = {}; ///< the pre-flash went on, and off
};

/// What the host reads and writes of a projector's control.
struct Projector {
    static constexpr u32 torchBit = 1u << 19;

    u32 errorWord = 0, controlWord = 0x400;
    u32 proximityWindow = 2020; ///< µs: the shortest that is worth opening
    u8 patternIndex = 0;        ///< idle frames before each of the sequence
    u32 projectorMinExposure = 0;
    u32 lastStatus = none32;
    u32 windowRequest = 0xFF; ///< the name under which it is to be announced
    sProjectorUsage usage = {};
};

struct Contexts {
    eContextSwitchConfiguration from = CONTEXT_SWITCH_CONFIG_NONE, to = CONTEXT_SWITCH_CONFIG_NONE;
    std::optional<u32> firstIndex; ///< the configuration before the stream's first switch
    bool requested = false, resumes = false;
    bool passedOver = false; ///< a result came during a switch, and its number hasn't been shown
    sAEMetaDataExt request = {}; ///< the result that has asked for the switch
    sAEMetaData resume = {};     ///< for the way back
};

/// How frames are treated that the host sends back.
struct Reprocess {
    u32 frameCount = 0;
    sCIspMetaDataSharedInput input = {}; ///< the current one's, as it was checked
};

/// What the host sets for its films and for the frames that it sends back, until its session ends.
struct ReplayOptions {
    static constexpr u32 noSource = 0xFF;

    bool singleRaw = false;     ///< one file of pixels serves all frames
    bool noCopy = false;        ///< only the interface writes the frame, in the channel's format
    u32 fixedFrameRate = 0;     ///< frames a second; 0: as it was recorded
    u32 inputSource = noSource; ///< of frames that are processed anew, if the host chooses it
};

struct Replay : ReplayOptions {
    u64 numFrames = 0;  ///< not 0: the channel is fed by a replay
    u64 frameIndex = 0; ///< of the next; numFrames: there is none
    bool loop = false;
    eReplayInputOption kind = {};
    char rawName[256] = {}, metaDataName[256] = {};
    SharedBlock pInputHostMetaData, pInputRawData; ///< what has been read of the files
    HeldBuffer pInputHostMetaBuffer, pInputRawBuffer;
    sCaptureFormat format = {}; ///< of the recording
    u64 frameTime = 0;
    bool ready = false;   ///< the input DMA points at a frame
    bool waits = false;   ///< that frame isn't due yet
    u32 skipped = 0;      ///< tries in a row that have found no buffer, while a sender waits
    u32 recoveryMask = 0; ///< the channel's, for afterwards

    HostBlock Block() const {
        return kind == REPLAY_INPUT_BUFFERS
                   ? HostBlock(pInputHostMetaBuffer.get())
                   : HostBlock(pInputHostMetaData.data(), pInputHostMetaData.size());
    }
    std::byte* Raw() const {
        return kind == REPLAY_INPUT_BUFFERS
                   ? static_cast<std::byte*>(pInputRawBuffer->DataPointer())
                   : pInputRawData.data();
    }
};

/// What the host sets for its session, for the metadata or for another part of the filter: the next
/// session begins with these values.
struct SessionOptions {
    u32 statInterval = 1;
    u32 testPattern = none32;
    u32 orientation = 0;
    u8 lscTableSource = 0;
    u32 quadraFullResCaptureEnable = 0;
    bool statsUseSlinForBLC = false, afStatConfig = false, sbsEnable = false, vhdrEnable = false;
    bool visionRawResize = false;
    bool highFpsAF = false, highFpsAFRestoreAE = false;
    u32 sifrMode = 0; ///< 1: the second exposure goes through the raw DMA
    u32 followerGainCap = 0, followerLongestExposure = 0; ///< 0: none
    u32 captureNow = 0;
    sUBCaptureFrames bracketFrames = {}, nextBracketFrames = {};
};

/// With what tools set until the camera is switched off.
struct Options : SessionOptions {
    u32 recoveryMask = 1; ///< bits 0-3: errors lead to a restart; 4-7: no frame is captured
    u32 reportErrors = 0;
    u32 debug = 0;
    bool debugHalt = false;
    u32 bankOpMode = 0;
    u32 nvmLoadSize = 0;
    bool nvmLoaded = false;
    u32 sensorBus = 0, testRequest = 0;
    /// Properties that are only stored and read back.
    std::array<u32, 7> stored = {};
};

/// A camera's place in its group; the wrapper keeps it.
struct Sync {
    u16 frameSkippingInterval = 1, defaultInterval = 0; ///< one frame in so many is captured
    u16 skipCounter = 0;
    sSyncTag tag = {};
    bool statisticsMaster = true, previewMaster = true;
    const CImageCaptureAbrin* flashSource = nullptr; ///< the partner whose flash lights both
    const CImageCaptureAbrin* leader = nullptr;      ///< the partner on whose pulses frames start
};

} // namespace ic
