#pragma once
// A depth camera's projector while frames come: one pulse inside each exposure, watched, and none
// where it could hurt. It is a part of its capture filter, and runs on that task; Start() runs on
// the one that programs the sensor. Times are µs of the time code, unless it is said otherwise.

#include "camera/common/PooledMutex.h"
#include "camera/filters/IC/algorithms/ProjectorTable.h"
#include "camera/filters/IC/state.h"

class CImageCaptureAbrin;
class CStrobeDriver;

class CProjectorControl final : ic::ProjectorTable::Widths {
  public:
    using u8 = ic::u8;
    using u16 = ic::u16;
    using u32 = ic::u32;
    using u64 = ic::u64;

    /// Bits of ic::Projector::controlWord.
    enum Option : u32 {
        tracesFrames = 1 << 0,
        tracesModes = 1 << 1,
        tracesSignals = 1 << 2,
        silent = 1 << 3, ///< towards the proximity service
        tracesMetadata = 1 << 4,
        tracesTemperature = 1 << 5,
        tracesSafety = 1 << 6,
        tracesQueries = 1 << 7,
        recoversErrors = 1 << 8,
        setsRecovery = 1 << 9,
        checksFlood = 1 << 10,
        ignoresDepth = 1 << 16,
        ignoresProximity = 1 << 17,
        noWindows = 1 << 18,
        testMode = 1 << 19,
        measuresCapacitance = 1 << 28,
    };
    /// Bits of the word of errors that goes to the host with a frame.
    enum FrameFlag : u16 {
        faultReported = 0x20,
        tuskinFault = 0x40,
        brellFault = 0x80,
        throttled = 0x100,
        hot = 0xE00, ///< three ways
        pulseCounted = 0x1000,
        keptOff = 0x2000,
        momentary = hot | pulseCounted | keptOff,
        floodTooClose = 0x4000,
        floodTooLong = 0x8000,
    };
    /// To the proximity service.
    enum Signal : u32 { off, on, windowClosed, windowOpen };

    explicit CProjectorControl(CImageCaptureAbrin& filter);
    ~CProjectorControl() override;

    // --- programme.cpp ---
    void ModeSet(const ProjectorMode& mode, u32 count);
    // False: it doesn't fit.
    bool SequenceSet(const u16* order, const u16* repeats);
    bool IdleCountSet(u8 count);
    bool ScriptSet(std::string_view text);
    void ScriptEnable();
    /// The number of the host's latest programme, from 1.
    u32 Programme() const { return programme_; }
    void PowerOn();
    void PowerOff(); ///< at the next frame
    /// What its host wanted to shine goes, also if no stream has.
    void SessionEnd();

    // --- frames.cpp ---
    /// The next stream's frames get it, if there is nothing to play, until the exposure control has
    /// seen one. What is 0 stays as the host has it.
    struct FirstPulse {
        eStrobeType type = STROBE_TYPE_OFF;
        u32 width = 0, frameRate = 0;
        u16 analogGain = 0;
    };
    void FirstPulseSet(const FirstPulse& pulse);
    void Start();
    void StreamStarted();
    void StopRequest(); ///< for the next frame
    void Stop();
    void Interrupt(); ///< it goes on with the sensor's next frame
    void PowerUp();
    void PowerDown();
    /// The exposure control has chosen the next pulse, or the host with an exposure of his. If that
    /// is lit, the host's programme is over, and the sensor gets `clocks`, its latest exposure that
    /// isn't the programme's. `programme` is the latest one when it was ordered; 0: it ends any.
    void ArmForExposure(u32 clocks, bool lit, bool isHosts, u32 programme, bool inBurst);
    /// Another pattern is to come, so the exposure control's floods are no longer in a row. One too
    /// many may have put the projector to sleep.
    void FloodsEnd();
    void Forget();
    void FrameDarken(); ///< the next one, whatever pattern is in force
    /// What the exposure control has wanted: it has to say it again.
    bool HasForgotten() const { return wish_ == Wish::forgotten; }
    /// Until somebody wants light anew.
    bool IsPutOut() const { return wish_ == Wish::revoked || putOut_; }
    /// Whether the exposure control's light may go on. It may have been put out, or the host's have
    /// come in its place.
    bool KeepsLight() const { return !IsPutOut() && !HostPlays(); }
    /// The pulses are those of the host's programme.
    bool Plays() const { return enabled_ && HostPlays(); }
    u32 LongestPulse() const { return made_.pulseWidth[2]; } ///< that the lasers may give, in µs
    /// How bright the flood is to be, of 255.
    u32 FloodLevel() const { return floodLevel_; }
    void FrameStart();
    void FrameEnd();
    /// Into the next frame's record, once that is in hand: what the programme exposes it for.
    void ExposureDescribe();
    /// The next frame isn't to be delivered: it is one of those between the programme's, or its
    /// light has still been out with the camera's rest.
    bool SkipsNext() const { return rests_ || (Plays() && status_.flags & Row::idle); }
    void TimerExpired();
    /// When a frame is prepared: into its record, and the host's block if there is one.
    void Describe();

    // --- supervision.cpp ---
    void PulsesDump();

    // --- safety.cpp ---
    void FaultInterrupt();
    /// From the depth engine. `time` is a time code.
    void PDESafetyUpdate(u32 status, u64 time);
    static constexpr std::size_t safetyWords = 9;
    void SafetyQuery(u32& state, u32& switchOffs, std::span<u32, safetyWords> misc) const;

    // --- proximity.cpp ---
    /// False: there are no windows while the projector is off.
    bool QuentiSignal(u32 id, Signal signal, u32 value = 0);
    /// For the host's tools, which then measure capacitance for `value` µs of each frame, or have
    /// the sensor told that the projector is on with that period.
    void WindowsTake(bool capacitance, u32 value);
    void WindowsReturn();

  private:
    using Row = ic::IRProjectorControl;
    enum class Run { stopped, running, stopRequested, offRequested };
    /// `forgotten`: the same pattern has to come once more. `revoked`: only another one counts.
    enum class Wish { inForce, forgotten, revoked };
    enum TorchCode : u32 { powerUp, latch = 3 };
    static constexpr u32 noId = 0xFF;
    static constexpr u64 never = ~u64{0};

    /// The host's programme is in force, also while it is off.
    bool HostPlays() const { return table_.Exists() && !drivenByExposure_; }
    u32 Of(ProjectorMode& mode) override;
    bool Has(Option option) const;
    void Build();
    void Begin();
    void RowsTrace(std::span<const Row> rows) const;
    u32 Exposed() const; ///< by the frame that a new table follows
    bool FrameTestLoad(std::string_view text);
    void FrameTestStep();

    void ManualStart();
    void DotsDescribe();
    void Idle();
    void Standby(bool keepPower);
    void OffFollow(); ///< the host's, before the next pulse is chosen
    void Control();
    void Play(bool mayFire);
    sProjectorTemperature Temperatures(bool brell, bool cached);
    const ProjectorMode& Configured() const;
    void TimerStart(u32 microseconds);
    void TimerStop();

    void PulseRecord();
    void UsageCount(const ProjectorMode& mode);
    void Decide(u64 start);
    void Latch();
    void FloodReport(eFloodFault fault);
    void HistoryDump();

    void ErrorFilter(u32 code);
    void ErrorPoll();
    void FaultReport();
    void OverCurrentTrack(u32 code);
    bool SafetyCheck(); ///< false: this pulse is one too many
    u32 SpentBefore() const;
    void QuentiSafetyUpdate();
    void Notify(u32 code, u32 detail) const;

    void WindowsPrint(const char* change) const;
    void ProximityStart();
    void ProximityStop();
    void SignalOff();
    void WindowUpdate();
    void WindowEnd();
    void Announce();
    bool MeasuresCapacitance() const;

    CImageCaptureAbrin& filter_;
    CStrobeDriver& driver_;
    PooledMutex mutex_{"mutexProjector != (PELLUMMUTEX)0"};
    ProjectorSpec made_ = {};
    ic::ProjectorTable table_{*this};
    Row status_ = {}; ///< the last that was played
    Run run_ = Run::stopped;
    Wish wish_ = Wish::inForce;  ///< the exposure control's
    bool putOut_ = false;        ///< by the host, and nobody has wanted light since
    bool floodKeptBack_ = false; ///< the projector sleeps since, and for no other reason
    bool enabled_ = false;       ///< the host wants the projector on
    bool drivenByExposure_ = false, firstFramePending_ = false;
    bool interrupted_ = false;   ///< a burst's light has taken the place of the host's programme
    bool exposedByHost_ = false; ///< the latest pulse that came with an exposure was the host's
    bool watchesTuskin_ = false;
    bool rests_ = false; ///< so the next frame gets no pulse
    CISPTimer* timer_ = nullptr;
    u64 frameStart_ = 0, toldTime_ = 0;
    u32 period_ = 0;
    u32 programme_ = 1;
    u32 floodLevel_ = 0;
    FirstPulse first_;
    u32 exposure_ = 0;           ///< µs that the sensor has been given for the next pulse's frame
    u32 described_ = 0;          ///< µs, as this class leaves the frame's record
    bool isUndescribed_ = false; ///< that is still to come
    u32 reportedWidth_ = 0;      ///< to the host

    /// A script of frame rates and gains, one a frame.
    struct FrameTest {
        struct Entry {
            u16 rate, gain;
        };
        HeapArray<Entry> entries;
        std::size_t count = 0, next = 0;
    } frameTest_;

    struct Supervision {
        struct Pulse {
            u64 start;
            u32 width, period, exposure, frame;
            std::array<u32, 3> currents;
            u16 pattern;
        };
        std::array<Pulse, 16> history;
        std::size_t count;

        const Pulse& Back(std::size_t age = 0) const {
            return history[(count - 1 - age) % history.size()];
        }
    } pulses_ = {};

    struct Faults {
        std::array<u32, 2> words;
        u32 throttle;
        u32 trackedFrames, overCurrents;
    } faults_ = {};

    /// Its times are those of the processor's counter.
    struct Safety {
        enum State : u32 { clear, counting, off = 3 } state = clear;
        bool inPocket = false, tooClose = false, closeUnderFlood = false;
        u32 pulses = 0;
        u64 earliest = never, episodeStart = 0, lastDetection = 0, lastSwitchOff = 0;
        u32 closeChecks = 0, pocketChecks = 0, switchOffs = 0;
    } safety_;
    /// What an eye had got when the last stream ended. The next one goes on counting.
    struct {
        u32 pulses;
        u64 time;
    } spent_ = {};

    struct Proximity {
        u32 id = noId; ///< in force
        Signal last = off;
        u32 sentPeriod = 0;
        std::int64_t window = 0;
        bool subscribed = false, justOn = false;
    } proximity_;
};
