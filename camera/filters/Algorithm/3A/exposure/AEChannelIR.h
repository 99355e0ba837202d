#pragma once
// The infrared camera's channel. Beside the machine that every channel has, a second one leads
// through a face identification (KVZ): it finds the exposure for a face under the projector's
// light, lets the projector cool down, and starts the captures when their turn has come.

#include "camera/drivers/Algorithm/3A/exposure/CAEAFEIR.h"
#include "camera/filters/Algorithm/3A/CAEVemraIR.h"
#include "camera/filters/Algorithm/3A/exposure/AEChannel.h"
#include "camera/records/exposure/capture_messages.h"

namespace kvz {

enum State : int {
    OFF,
    FDAE_AUTO,
    FDAE_PROJECTOR_ON,
    FDAE_PROJECTOR_OFF,
    GMC,
    BIOMETRIC_DOUBLETS,
    BIOMETRIC_GMC_DOUBLETS,
    BIOMETRIC_COOLING,
    BIOMETRIC_RETRY_PENDING,
    BIOMETRIC_DONE,
    SECRET,
    SECRET_PENDING,
    FDAE_ENROLLMENT = 13,
    FDAE_PROJECTOR_ON_ENROLLMENT,
    FDAE_PROJECTOR_OFF_ENROLLMENT,
    GMC_ENROLLMENT,
    BIOMETRIC_DOUBLETS_ENROLLMENT,
    BIOMETRIC_GMC_DOUBLETS_ENROLLMENT,
    BIOMETRIC_COOLING_ENROLLMENT,
    FDAE_ATTENTION,
    FDAE_PROJECTOR_ON_ATTENTION,
    FDAE_PROJECTOR_OFF_ATTENTION,
};

enum Event : int {
    START_AUTHENTICATION,
    START_ENROLLMENT,
    START_ATTENTION,
    STOP,
    PROJECTOR_ON,
    PRJ_ON_TIMEOUT,
    FACE_FOUND,
    COOLDOWN_DONE,
    GMC_CAPTURE_DONE = 9,
    GMC_DONE,
    BIO_CAPTURE_DONE,
    SECRET_CAPTURE_DONE,
    FDAE_COLLECTED_ALL,
    FDAE_COLLECTED_ALL_SKIP,
    CAPTURE_BIOMETRIC_DOUBLETS,
    CAPTURE_SECRET,
    PRJ_ON_LOCK_AE,
};

} // namespace kvz

class AEChannelIR final : public AEChannel {
  public:
    AEChannelIR(CAEVemra& filter, std::size_t channel, TaskTimer& coolDown);
    ~AEChannelIR() override;

    void Info(PellumPrinter print) const override;
    void Stopped();
    void Post(kvz::Event event) const;
    void ProcessFDInput(const HostBlock& host);
    void CoolDownDone();

    void ChannelCleanUp() override;
    void CmdReset() override;
    void CmdStreamEnded() override;
    bool CmdPropertyWrite(u32 property, u32 value) override;
    bool CmdBracketingParamsSet(const Legacy::Plan& plan, const Legacy::Exposures* exposures,
                                const Legacy::Focus*, const Legacy::Infrared* infrared) override;
    void CmdBracketingDrop() override;
    bool CmdKVZStart(u8 type, u32, u32, u32 argument);
    void CmdKVZStop();
    bool CmdProjectorSequenceSet(const sAEProjectorRepeatSequenceParams* params);
    void CaptureStartInit(u32 exposure);

  private:
    using AEChannel::Post;
    static const sCFSMElem kvzFSMDefinition[];
    static const char* FlowName(u32 type);

    bool RunProcess(Purpose purpose) override;
    /// Beside a sequence it runs for floods only. What else the host plays only the frames tell.
    bool Measures() const override {
        return Repeats() ? std::ranges::count(Sequence(), aaa::exposure::strobe_flood) != 0
                         : dotsRun < longestWay;
    }
    bool IsMeasurable() const {
        return aaa::exposure::is_metered(frame->meta.ae.strobePattern) || Infrared().WantsLight();
    }
    /// An identification still gets its light.
    bool Holds() const override {
        return lock && !(IsCurrent() && Infrared().WantsLight() &&
                         frame->meta.ae.strobePattern != aaa::exposure::strobe_flood);
    }
    bool LeadsBracket() const override;
    void ProcessFDInput(const sMetaData&) override {} ///< its faces come through their own pin
    void CounterReset() override {
        updatesSent = Coaching();
        // The capture filter has dropped captures with their stream.
        WaitingForget();
        if (!Repeats()) AEChannel::CoreModeSet(usualMode);
    }
    void CoreModeSet(u32 mode) override;
    void PostExposureControlProcess(bool skipped) override;
    void PreExposureControlProcess() override;
    void ProcessRepeatSequence() override;
    void LockedHeightsSet(u32 height, u32 maxHeight) override {
        hostLimits.reset();
        AEChannel::LockedHeightsSet(height, maxHeight);
    }

    CAEAFEIR& Infrared() const { return static_cast<CAEAFEIR&>(*pCAE); }
    kvz::State KVZState() const { return kvz::State(CFSM::Get(hFSMKVZ)); }
    bool Repeats() const { return played.repeatCount != 0; }
    std::span<const u32> Sequence() const { return {played.repeatStrobe, played.repeatCount}; }
    void SequenceEnd();
    void HostsLitModeEnd(eAEMode next);
    bool Coaching() const { return flowType == KVZ_FLOW_AUTHENTICATION_COACHING_3DOD; }
    bool BioMetricAllowed() const;
    bool ComesToParked(u32 mode) const;
    void HostsFrameSizeRestore();
    /// The first capture may get the calibration's frame ahead of its own.
    bool LeadsWithGMC() const {
        return !gmcCollected && (gmcSkipAllowed || flowType == KVZ_FLOW_ENROLLMENT);
    }
    bool CaptureIsInTheWay(const Legacy::Plan& plan) const;
    using Waiting = std::optional<sAEBracketingParams>;
    void BracketingCaptureStart(Waiting& plan);
    void WaitingForget();
    void NextBegin();
    void LogFrame(bool skipped) const;
    void FollowCapture();
    void EndOfCapture(u32 mode);
    void FollowProjector();

    // Messages to the capture filter.
    void UpdateTarsaSessionState(bool active);
    void ProjectorStreaming(bool on);
    void LightEnd();

    // --- the machine's actions (kvz_machine.cpp) ---
    void FaceStatusSet(u32 status);
    void PrepareGMC();
    void CaptureForGMC();
    int GMCStepDone(u32 step, u32 traceCode);
    int FSMEnterNonKVZ();
    int FSMEnterFDAE();
    int FSMEnterFDAEProjectorOn();
    int FSMFDAEProjectorOnTimeOut();
    int FSMFDAEProjectorOnLocked();
    int FSMSetFDFound();
    int FSMEnterGMC();
    int FSMEnterGMCEnrollment();
    int FSMGMCCaptureDone() { return GMCStepDone(2, 4); }
    int FSMGMCDone() { return GMCStepDone(1, 6); }
    int FSMSimpleIRTimeOut();
    int FSMSimpleIRTimeOutDone();
    int FSMEnterBioMetricDoublet();
    int FSMEnterBioMetricGMCDoublet();
    int FSMBioMetricCaptured();
    int FSMEnterBioMetricDone();
    int FSMEnterSecret();
    int FSMSecretCaptured();

    TaskTimer& coolDownTimer;
    void* hFSMKVZ = nullptr;
    /// The host's sequence of patterns, and the one that the capture filter has. A cancel has none.
    std::optional<sAEProjectorRepeatSequenceParams> ordered;
    sAEProjectorRepeatSequenceParams played = {};
    u32 usualMode = AE_MODE_NORMAL; ///< the core's, but for a sequence or a capture

    u32 flowType = KVZ_FLOW_NONE, flowArgument = 0;
    bool coachingFirstTimeout = false, gmcSkipAllowed = false, gmcCollected = false;
    u32 gmcProgress = 0;      ///< a bit for its capture, and one for the result
    bool kvzAEActive = false; ///< the exposure is one for the projector's light

    u64 faceTime = 0;     ///< when the last one was found
    u32 projectorRun = 0; ///< lit frames in a row
    u32 dotsRun = 0;      ///< frames in a row that tell nothing of the scene
    u32 timeoutCount = 0, timeoutLevel = 0;
    u32 projectorExposure = 0; ///< µs, of the last lit frame
    bool sessionActive = false;
    std::optional<sAEControlParam> hostLimits; ///< while frames are longer for the proximity sensor

    Waiting parkedPairs, parkedSecret; ///< plans that wait for their states
    Waiting* dueCapture = nullptr;     ///< whose state has come
    bool bioCapturePending = false, secretCapturePending = false;
    u64 requestTime = 0;
};
