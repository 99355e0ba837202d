#pragma once
// What the focus filter keeps: for each camera, and for all of them together. It comes in groups
// that go back to their initialisers at the same moments. Only the filter's task uses it.

#include "camera/bases/HeldBuffer.h"
#include "camera/drivers/Algorithm/3A/focus/CAFAFEESKO.h"
#include "camera/drivers/VIS/CGVSCore.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/3A/focus/CAFFocusRoi.h"
#include "camera/filters/Algorithm/3A/focus/hint/FocusHint.h"
#include "camera/filters/Algorithm/3A/focus/hint/SearchPlan.h"
#include "camera/records/channels.h"

namespace af {

inline constexpr u32 no_request = 0xDEADBEEF;

// --- of one camera -------------------------------------------------------------------------------

/// What the host has asked for. It holds from one stream to the next.
struct Wishes {
    bool continuousRequested = false;
    bool continuous = false; ///< as requested, unless a search of another kind has ended it
    bool deferOneShot = false, keepContinuous = false;
    sAFFocusNow focusNow;

    bool video() const { return focusNow.intent != AF_INTENT_PHOTO; }
};

/// Starts again with each stream.
struct Stream {
    u16 counter = 0; ///< of the moves that were asked for; frames tell which one they have seen
    u64 seen = 0;    ///< when its last frame came
    std::optional<u16> lensTarget = {}; ///< where it was first, or has last been asked to go
    std::optional<u16> ledFrom = {};    ///< where it was when it led the slave, or took the lead
    bool firstFrame = true;
    bool hasBlur = false; ///< its results come
    u64 blurHeardAt = 0;
    bool wasMaster = true, wasPreviewMaster = true;

    // How the next search starts.
    bool trigger = false;
    bool oneShotAsked = false; ///< it waits until a search can start
    u8 continuousMode = AF_CONTINUOUS_AUTOMATIC, startMode = 0;
    bool settingsChanged = false; ///< a probe then starts upwards
    u32 direction = 0, speed = 3; ///< of peak tracking

    bool oneShotFromContinuous = false, manualRunning = false;
    bool suspended = false; ///< for a bracket
    u32 bracketsTaken = 0;  ///< as its last frame told
    bool bInFlash = false, flashFocusDone = false;

    bool panning = false;
    _sQuaternion attitude = {1, 0, 0, 0};
    _sPanningRingBuffer turns = {};

    eAFRoiType singleRoiType = AF_ROI_UNKNOWN;
    bool property727 = false;
};

/// How far the host's last focus-now has come.
struct Request {
    u32 completed = no_request, current = no_request;
    u64 time = 0;
    bool pending = false; ///< no search has answered it yet
    bool searched = false, slaveSearched = false;
    bool timing = false; ///< a search starts by itself if phase detection finds nothing
    u64 timingSince = 0;
};

struct Phase {
    static constexpr u16 none = 0xFFFF;

    bool requested = true, active = false;
    u64 heardAt = 0;      ///< when its last result came
    bool settled = false; ///< its focus has become stable
    bool noContinuousFocus = false;
    s16 confidence = 1, abortDistance = 0;
    u16 handedOver = none; ///< the lens position for which the slave has last searched
    sCIspRectNormalized region = {};
    /// The result before the one in use.
    struct {
        PDAF::Status status = PDAF::Status::NONE;
        bool muteFocusHint = false, marginal = false;
    } before;
};

struct Slave {
    enum Task { none, move, search };

    void AskForSearch(s32 where) { task = search, frames = 0, window = where; }
    void Forget() { task = none, astray = false; }

    sFocusSyncMeta sync = {}; ///< with its positions inside the limits
    s32 window = -1;
    Task task = none;       ///< its master's, until it begins, leads or has an order of its own
    u32 frames = 0;         ///< since a search was asked for
    bool searching = false; ///< near the master's focus, if the lens knows where it is
    PositionList saved;     ///< then the camera's own
    bool astray = false;    ///< no search has found the place where the lens is
};

/// What becomes of the hint's decisions.
struct Hinting {
    /// While phase detection puts a search off.
    struct Delay {
        bool seen = false;
        s16 requestSum = 0;
        u32 frames = 0;
    } delay;
    bool refocus = false;
    /// A search is due with the preview and continuous focus: one was without them, or none has led
    /// the lens since the stream began.
    bool missed = false;
    bool toPass = false, received = false; ///< a search of the partner's, one and two frames old
    bool flashStarted = false, flashSetUp = false;
    bool narrowToPhase = false;

    // For the host only.
    aaa::focus::MatrixSettings matrix;
    float qualityFloor = 0;
    u32 bestPosSelectMode = 0;
    u64 pauseTime = 0, startTime = 0;
    u32 pauseUs = 0, startUs = 0;
    bool mutedAtStart = false;
};

// --- of all --------------------------------------------------------------------------------------

struct Switches {
    bool firmwareHint = false; ///< the filter decides when to search, and where
    u8 filterBank = 0, adaptiveSearch = 0, adaptiveTracking = 0, probe = 0;
    u8 hintV2 = 0, tiles = 0, blur = 0;
    u8 plintor = 0;
    u32 rangeRestriction = 0;
    bool recordRegions = false;
};

struct MultiCamera {
    bool enabled = false, positional = true, contrast = true;
    eCAF_FOCUS_MULTICAM_BEHAVIOR behavior = CAF_FOCUS_MULTICAM_ALL;
    bool slaveFollows = false;
    u32 reportBusy = 1;

    bool flashOneShot = false;

    bool HelpsSlave() const { return enabled && (positional || contrast); }
    bool SlaveWaits() const { return behavior == CAF_FOCUS_MULTICAM_MASTER_ONLY || slaveFollows; }
};

struct Bracket {
    static constexpr u32 hard_limit_us = 243'750, resume_limit_us = 10'000'000;

    enum { none, waitingForLens, running } state = none;
    std::size_t camera = 0; ///< that takes it: its last frame ends the rest
    u64 since = 0;
    bool everyCamera = false;
    u32 focusWaitUs = 500'000;
};

/// No search starts from the request to the end of the next flash.
struct Hold {
    static constexpr u8 longest_wait = 10; ///< for the flash, whose exposure may have to settle

    bool requested = false;
    std::size_t camera = 0; ///< that is to flash
    u8 frames = 0;          ///< that it lasts, of that one or its leader
};

struct Cameras {
    Cameras(CObject& filter, std::size_t chTot, aaa::Services& world);
    ~Cameras();

    std::size_t totActiveCh() const;
    template <typename Visit>
    void EachStarted(Visit visit) const;
    void EndSuspension();

    aaa::Services& services;
    std::unique_ptr<sCAFCameraFocusState> state[ISP_CAMERA_CHANNEL_TOT];
    Switches switches;
    MultiCamera multi;
    Bracket bracket;
    Hold hold;
    bool masterExposureStable = false;

    bool updateSuspended = false;
    bool lowLightProfile = false, referenceScanEnable = false;
    /// The camera that has lit the torch last, until its stream has ended.
    const sCAFCameraFocusState* torchOf = nullptr;
    bool flashPairing = false; ///< a flash waits for both rear cameras
    bool flashAnswered = false;
};

} // namespace af

struct sCAFCameraFocusState {
    sCAFCameraFocusState(af::Cameras& cameras, std::size_t number, CObject& filter);

    /// What the cameras share stays while another's session relies on it.
    void ChannelResetState();
    void TorchSet(bool on);
    void StreamEnded();
    void ChannelStart();
    /// The one that looks the same way: the rear cameras are a pair, and so are those at the front.
    sCAFCameraFocusState& Paired() const { return *all.state[channel ^ 1]; }
    void ContinuousSet(bool on);
    bool Searches() const {
        return core.IsOneShotFocusInProcess() || core.IsPeakTrackingFocusInProcess();
    }
    /// A search would wait for its next frames, and run when nobody needs it any more.
    bool Rests() const;
    bool PhaseLeads() const { return phase.active && pdaf.status != PDAF::Status::NO_DATA; }
    /// It searches only where its master has found focus: continuous focus starts nothing here.
    bool Follows() const {
        return !stream.wasMaster && all.multi.HelpsSlave() && all.multi.SlaveWaits() &&
               !PhaseLeads();
    }
    /// By continuous focus, as soon as it can.
    void AskForSearch() { stream.oneShotAsked |= wishes.continuous; }
    /// Who searches when this camera is asked to.
    sCAFCameraFocusState& Lead() { return Follows() ? Paired() : *this; }
    /// Before a search that the host asks for. Phase detection may have named the last one's
    /// positions, the host may have set another range, and the hint may have seen other windows.
    void SearchWholeRange();
    /// Before any other search. Answers whether the camera has got positions of its own back.
    bool EndSlaveSearch();
    void ResetFocusHintParams();

    af::Cameras& all;
    const std::size_t channel;
    CAFAFEESKO core;
    bool started = false, preFlashHint = false;
    std::uint32_t historyCount = 0; ///< 0 between sessions, and for a lens that doesn't move

    af::Wishes wishes;
    af::Stream stream;
    af::Request request;
    af::Phase phase;
    af::Slave slave;
    af::Regions regions;
    af::FocusHint hint;
    af::Hinting hinting;
    af::SearchPlan plan;
    CPDAFResult pdaf = {};
    sBlurMOutput blur = {};

    /// What has arrived for the next frame.
    struct Received {
        HeldBuffer statistics, metadata, host;
        bool primary = false, secondary = false;
        HeldBuffer pdaf, blur;
    } m_stReceivedMsg;
};

template <typename Visit>
void af::Cameras::EachStarted(Visit visit) const {
    for (const auto& it : state)
        if (it && it->started) visit(*it);
}

/// The hint's rows of the two debug sections; either may be null.
void UpdateFocusHintHostMetaData(sCIspMetaDataSharedCBAFDebug* contrast,
                                 sCIspMetaDataSharedBlurAFDebug* blur,
                                 const sCAFCameraFocusState& state, bool blurFocus);
