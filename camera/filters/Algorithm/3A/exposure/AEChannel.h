#pragma once
// One camera's part of the exposure filter: its core, its flicker detector, and the state machine
// that decides what a frame is for (machine.cpp).
//
// Each result that changes something gets the next number, and frames come back with the number of
// the last result that they show. So a frame is "current" when nothing is on its way any more.
//
// Not thread-safe: all of it runs on the filter's task.

#include "camera/bases/HeldBuffer.h"
#include "camera/drivers/Algorithm/3A/exposure/CAEAFE.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/common/FrameFaces.h"
#include "camera/filters/Algorithm/3A/exposure/MainsFrequency.h"
#include "pellum/objects/CFSM.h"

enum eAEState : int {
    STATE_AE_IDLE,
    STATE_AE_NORMAL,
    STATE_AE_PREFLASH1,
    STATE_AE_SUSPEND1,
    STATE_AE_PREFLASH2,
    STATE_AE_SUSPEND2,
    STATE_AE_MAINFLASH,
    STATE_AE_BRACKETING,
    STATE_AE_BRACKETING_RESTORE,
    STATE_AE_BRACKETING_OFF,
    STATE_AE_GOTO_STABLE,
    STATE_AE_REPEAT_SEQUENCE,
};

enum eAEEvent : int {
    EV_AE_START,
    EV_AE_STOP,
    EV_AE_SUSPEND1,
    EV_AE_PREFLASH1,
    EV_AE_SUSPEND2,
    EV_AE_PREFLASH2,
    EV_AE_MAINFLASH,
    EV_AE_FLASHOFF, ///< any frame that no flash lights
    EV_AE_BRACKETING_START,
    EV_AE_BRACKETING_STOP,
    EV_FORCE_TO_STABLE,
    EV_FORCE_TO_STABLE_DONE,
    EV_AE_REPEAT_SEQUENCE_START,
    EV_AE_REPEAT_SEQUENCE_STOP,
};

/// The frame in hand, and the result that is made of it.
struct sCAEDesc {
    const sMetaData& meta;
    aaa::StatsView stats;
    HostBlock host;
    sCIspMetaDataSharedAE* hostAE; ///< may be null
    CBuffer* aeOutputMetaBuffer;
    sAEMetaDataExt& result;
};

namespace ae {

/// What the host has set for one stream. It ends with that.
struct StreamWishes {
    eAEMode operationMode = AE_MODE_NORMAL; ///< a projector's sequence sets it, too, and its end
};

/// What a reset ends, and so each session.
struct Session : StreamWishes {
    static constexpr aaa::u8 no_group = 255;

    /// A frame's number, time and gains.
    using Shown = std::array<aaa::u32, 5>;

    /// An exposure that the host holds, or a master that waits for its slave.
    struct Lock {
        sFlashAEParams held = {}; ///< comes back behind a flash
        aaa::u64 eit = 0;         ///< later biases count from it
        aaa::u16 bias = 256;      ///< with which `eit` was found
        /// The host's own exposure stands in for the held one, until the next bias.
        std::optional<CAEManualExposureGainSet> byHand;
        /// `held` is what a frame had. Until another bias, or a new stream, just that comes back.
        bool asShown = false;
        Shown lastShown = {~0u};
    };
    std::optional<Lock> lock;
    aaa::u16 foundWith = 256;  ///< the bias of the preview's exposure
    bool biasPending = false;  ///< a locked exposure has to follow its bias, or to come back
    bool resumeReport = false; ///< the sensor hasn't got the exposure behind a lock yet
    bool setByHand = false;    ///< before the stream starts: the sensor has that exposure already

    /// How many more runs a convergence takes at least, and at most.
    struct Runs {
        aaa::u8 least, most;
    };
    std::array<Runs, 2> preflashRuns = {{{2, 6}, {2, 6}}};
    bool manualFlash = false;

    bool intermediateGain = false, assumeFace = false;
    aaa::u8 syncGroup = no_group;
    bool configured = false; ///< its group's other cameras can count with its frames' length
    std::optional<aaa::u16> lastLux;
};

} // namespace ae

class AEChannel : protected aaa::exposure::Part, protected ae::Session {
  public:
    using u8 = aaa::u8;
    using u16 = aaa::u16;
    using u32 = aaa::u32;
    using u64 = aaa::u64;

    /// Takes the core over.
    AEChannel(CAEVemra& filter, std::size_t channel, CAEAFE* core);
    virtual ~AEChannel();

    CAEAFE& Core() const { return *pCAE; }
    virtual void Info(PellumPrinter print) const;
    void Start();
    virtual void ChannelCleanUp();

    /// Any of the three but the metadata may be null.
    void TakeFrame(CBuffer* stats, CBuffer* metadata, CBuffer* host);
    /// The frame that a command waits for hasn't come in time.
    void GiveUp();
    /// After a lock. With `keepExposure` it goes on from where it is now.
    void Resume(bool keepExposure);

    // --- commands (commands.cpp, brackets.cpp, flash.cpp). False: refused. ---
    virtual void CmdReset();
    virtual void CmdStreamEnded();
    bool CmdUpdateSuspend();
    void CmdUpdateResume() { Resume(false); }
    bool CmdSuspendAutoResume(std::size_t locked, std::size_t awaited);
    void CmdautoSuspendMaskGet(u8& mask) const { mask = owner.autoResumeMask_; }
    virtual bool CmdPropertyWrite(u32 property, u32 value);
    bool CmdPropertyRead(u32 property, u32& value) const;
    void CmdProcessFreqSet(u16 frames) { owner.processFreq_ = frames; }
    void CmdExposureBiasSet(u16 bias, u32 transition);
    bool CmdExposureGainSet(u32 time, u16 analogGain, u16 sensorGain, u16 ispGain, u32 frameRate,
                            u32 tag);
    void CmdIntegrationTimeSet(u32 time) {
        pCAE->SetIntegrationTime(time, stopped);
        setByHand = stopped;
        // It would replace what the host has set since. But ahead of a stream's first frame the
        // sensor hasn't got the held gain yet.
        if (lock && lastFrame) biasPending = false;
        if (stopped && lock) lock->byHand.reset();
    }
    void CmdOperationModeSet(eAEMode mode) { CoreModeSet(operationMode = mode); }
    void CmdOperationModeGet(eAEMode& mode) const;
    bool CmdVirtualFrameSizeSet(u32 width, u32 height, u32 maxHeight, u32 clock);
    bool CmdEITBoundariesSet(eContextSwitchConfiguration context, const sEITParams& params);
    bool CmdEITBoundariesUpdate(eContextSwitchConfiguration context);
    bool CmdExpGainTableSet(eCAETableType type, u16 count, u8 mode, const sCAEExpGainEntry* table);
    void CmdControlParamGet(sAEControlParam* param) const;
    void CmdMultiCamSessionSet(const MultiCamSession& groups);
    bool CmdFlickerFreqSet(const sAEPhotometerData& data, bool apply);
    bool CmdFlickerDetecionTuningParamsSet(const sFlickerDetectionTuningParams& params) {
        return mains.pAntiFlickering.TuningParamsSet(params);
    }

    bool CmdMainFlashParamsSet(const sAEMainFlashParams& params);
    void CmdMainFlashParamsGet(sAEMainFlashParams& params) const;
    bool CmdManualFlashExposureSet(const sAEFlashManualExposure& manual);
    void CmdFlashDrop() { flashDue = 0; }
    void CmdConvergeSaveAEParam(bool immediate);

    using Legacy = sAEBracketingParams;
    virtual bool CmdBracketingParamsSet(const Legacy::Plan& plan,
                                        const Legacy::Exposures* exposures,
                                        const Legacy::Focus* focus,
                                        const Legacy::Infrared* infrared);
    bool CmdUnifiedBracketingParamsSet(const sAEUnifiedBracketingParams* params);
    bool CmdMultiChUnifiedBracketingParamsSet(const sAEMultiChUnifiedBracketingParams* params);
    virtual void CmdBracketingDrop();

  protected:
    /// What a state wants of a frame.
    enum class Purpose { regular, preflash, settle, skip };
    static constexpr u32 longestWay = 8; ///< of a result to a frame that shows it, in frames

    // --- what the infrared camera does otherwise ---
    /// Whether the core runs for the frame.
    virtual bool RunProcess(Purpose purpose);
    virtual void CoreModeSet(u32 mode) { pCAE->PropertyWrite(AE_PROPERTY_MODE, mode); }
    /// Whether the core will run for a later frame.
    virtual bool Measures() const { return true; }
    /// Whether the frame's exposure is to stay.
    virtual bool Holds() const { return lock.has_value(); }
    /// Whether a bracket may count from the frame.
    virtual bool LeadsBracket() const { return true; }
    virtual void ProcessFDInput(const sMetaData& meta);
    virtual void CounterReset() { updatesSent = 0; }
    /// Once for each frame, before the core runs.
    virtual void PostExposureControlProcess(bool /*skipped*/) {}
    /// When it has run.
    virtual void PreExposureControlProcess() {}
    virtual void ProcessRepeatSequence() {}
    /// The host has set other frame rates.
    virtual void LockedHeightsSet(u32 height, u32 maxHeight);
    void PixelClockSet(u32 clock);

    eAEState State() const { return eAEState(CFSM::Get(hFSM)); }
    /// Its last photograph was lost. A slave's frames tell of its master's flash, too.
    bool FlashBeginsAnew() const { return masterCam && frame->meta.flash.active; }
    bool Flashes() const { return State() >= STATE_AE_PREFLASH1 && State() <= STATE_AE_MAINFLASH; }
    void Post(eAEEvent event) const;
    bool IsCurrent() const { return frame->meta.ae.counter == updatesSent; }
    /// It is current, and the sensor has taken all of that result.
    bool IsApplied() const {
        return IsCurrent() && (frame->meta.ae.updateFlags & frame->meta.ae.status) == 0;
    }
    /// What begins next waits for that, and for the end of a burst that is under way.
    void NumberExpect() {
        bracketingCountdown = longestWay + (bracketingActive ? bracketingCountdown : 0);
    }
    bool NumberHasCome();
    static bool IsPlayable(const Legacy::Plan& plan, const Legacy::Exposures& exposures);
    void HeldRestore();
    /// The frame's measurements, and no request.
    void ReportOnly();
    void PostResult();
    /// A data message to the capture filter.
    void PostWords(const std::array<u32, 4>& words);
    /// To the host, for a profile of face identification.
    static void Trace(u32 code);

    CAEVemra& owner;
    const std::size_t ch;
    const std::unique_ptr<CAEAFE> pCAE;
    sCAEDesc* frame = nullptr; ///< only while its event runs

    u16 updatesSent = 0;
    u32 framesReceived = 0;
    bool stopped = true, bFirstFrame = true;

    u32 bracketingMode = AE_BRACKET_MODE_NONE; ///< tells which of the three plans counts
    sAEBracketingParams bracketingParams = {};
    bool bracketingActive = false; ///< one is to begin, or hasn't ended yet

  private:
    static const sCFSMElem m_staAEFSMDefinition[];

    /// What commands and other channels need to know of a frame whose buffers have gone back.
    struct LastFrame {
        bool fastAF, endsStream, inBracket;
        u16 counter, status, request;
        Shown shown;
    };

    // --- a frame (frame.cpp) ---
    std::optional<eAEEvent> EventOf(const sMetaData& meta) const;
    void SetStats();
    void EstimateSceneBrightness();
    /// Fills the result. False: the frame was skipped.
    bool Process(Purpose purpose);
    void Run(Purpose purpose);
    void Skip();
    void NumberResult();
    void FollowBracket();
    void LockNow();
    void HoldWith(u16 bias);
    void HoldShown();
    static Shown ShownBy(const sAEMetaData& ae) {
        return {ae.counter, ae.exposure, ae.gainAnalog, ae.gainSensor, ae.gainDigi};
    }
    bool IsSetByHost();
    /// Whether the host has asked for another exposure under a lock.
    bool IsDue() const {
        return lock && owner.autoResumeMask_ == 0 && (biasPending || manualRequest);
    }
    void SendDue();
    bool LockFollow();
    bool ShowsHeld() const;
    void BiasRestore();
    void CompleteLock();
    void HostLockedSet(bool locked);

    // --- cameras that work together (frame.cpp) ---
    bool Matches(const AEChannel& other) const;
    const AEChannel& FindDefaultSlaveChannel() const;
    void ProcessMatchingSlave();
    void FollowLens();

    // --- the machine's actions ---
    int FSMProcess();
    int FSMSkipFrame();
    int FSMRepeatSequenceProcess();
    // flash.cpp
    bool HasConverged();
    void InitForPreflash(bool first);
    int FSMInitForPreflash1() { return InitForPreflash(true), FSMProcessPreflash(); }
    int FSMInitForPreflash2() { return InitForPreflash(false), FSMProcessPreflash(); }
    int FSMProcessPreflash();
    int FSMCheckAEDone();
    int FSMCalcParamsMainFlash();
    int FSMSkipFrameUnderMainFlash();
    int FSMFlashRestore();
    int FSMForceToStable();
    void SettlingEnd();
    // brackets.cpp
    bool MayBracket() const { return State() == STATE_AE_NORMAL && flashDue == 0; }
    u32 BracketCount() const;
    void DropTell();
    /// Then the exposure in force isn't the preview's.
    bool ShowsBracket() const {
        return lastFrame && lastFrame->inBracket && beforeBracket.set.currentEIT != 0;
    }
    int FSMBracketingInit();
    int FSMBracketingProcess();
    bool ProcessBracketing();
    bool ProcessMultiChBracketing(const CAEAFE::Batch& batch);
    void ProcessMatchingSlaveBracketing();

    void* hFSM = nullptr;
    MainsFrequency mains;
    FrameFaces faces;
    SensorConfigParams chConfig;
    float restingSensitivity = 1; ///< chConfig's, while the lens is focused far away

    bool masterCam = true;
    std::optional<LastFrame> lastFrame;
    bool lastStable = false;
    u32 framesSkipped = 0; ///< in a row
    u16 lastRequest = 0;

    // What the next frames have to do for the host.
    bool lockPending = false; ///< its sender waits for the last result to show
    std::optional<CAEManualExposureGainSet> manualRequest; ///< comes into force under a lock
    u32 biasTransition = 0xDEADBEEF;

    // Flash.
    Runs runsLeft = {};
    bool firstPreflash = true;
    u32 flashDue = 0; ///< frames within which an announced one has to begin
    u32 flashRatioA = 256;
    u16 flashRatioB = 256;
    bool restoreQueued = false;  ///< the way back has gone out with the main flash's exposure
    bool restorePending = false; ///< frames don't show it yet

    // Brackets.
    sAEUnifiedBracketingParams unifiedParams = {};
    sAEMultiChUnifiedBracketingParams multiChParams = {};
    sFlashAEParams beforeBracket = {}; ///< from which its exposures count
    u32 bracketingCountdown = 0;       ///< frames that it may take to begin, and then to end
};
