#pragma once
// What the time machine knows of one channel.

#include "camera/filters/TimeMachine/FrameHistory.h"
#include "camera/records/capture/messages.h"

class CTimeMachine;

enum eTMMultiPassState : int { TM_MULTIPASS_IDLE, TM_MULTIPASS_IN_PROGRESS, TM_MULTIPASS_OUTPUT };
enum eTMMultiPassEvent : int {
    TM_MULTIPASS_REQ,
    TM_MULTIPASS_RUN,
    TM_MULTIPASS_NEXT,
    TM_MULTIPASS_DONE,
};

/// What the pictures of one order have in common: those from the history, and a burst's that are
/// still to come.
struct CaptureParams {
    bool bStillCap = false; ///< it leaves its frames in the history
    bool begun = false;     ///< a burst, from its first frame on
    std::uint32_t captureFlags = 0;
    HeldBuffer refLtm, refMeta; ///< of the frame whose settings a bracket shares
    std::uint8_t bracketIndex = 0;
};

/// The part that a reset brings back to these values. What an order shares is in the base while it
/// is served, and else what the burst does whose frames are coming, or come next.
struct ChTimeMachineState : CaptureParams {
    static constexpr std::uint8_t noRequest = 0xFF;

    // The history.
    std::size_t depth = 0;    ///< 0: there is none
    bool bEnqueueAll = false; ///< also the frames that the capture filter hasn't marked for it
    bool bSuspendQueue = false;
    bool bSuspendHold = false; ///< a trigger doesn't lift the suspension

    // Previews.
    std::uint32_t bankIndex = 1; ///< of the last output
    eBankOpMode bankOpMode = BANK_OP_MODE_SINGLE;
    bool bAttachOldFrame = false;
    HeldBuffer hueMap; ///< for the current frame
    std::uint32_t framesDroppedWindow = 0, framesDroppedTotal = 0, stillsSent = 0;
    std::uint32_t dropWindowStart = 0; ///< drops up to this frame are part of starting

    HeldBuffer cachedLtm; ///< the newest local tone map
    bool bLockLTM = false;

    // The capture that is under way.
    bool bLiveCapture = false;       ///< a bracket or a flash has begun, and not ended
    std::uint32_t bracketsTaken = 0; ///< as its last frame told
    CaptureParams nextBurst;         ///< it was ordered while the frames of another one were coming
    std::uint8_t lastRequestIndex = noRequest;
    std::uint32_t framesInGroup = 1;
    sCIspBracketingTuningInfo bracketingTuningInfo = {};

    // Stills of several passes.
    eTimeMachineCaptureMode currCaptureMode = {}, reqCaptureMode = {};
    bool bFlashMultiPass = true;
    std::uint8_t bPassPacing = 0; ///< each pass waits to be asked for
    std::uint8_t passCount = 1, passId = 0;
    bool bFlushPasses = false;
    sFrameDescriptor multiPassFrame;

    // Kept for others.
    bool bStoredFlag = false;
    bool bMasterSlave = false;
    bool bPDEEnable = false;
    eTimeMachineSlaveCamProcMode slaveCamProcMode = {};
};

struct ChTimeMachineDescr : ChTimeMachineState {
    CTimeMachine* owner = nullptr;
    std::size_t ch = 0;
    FrameHistory msgQueue;
    void* hMultiPassFSM = nullptr;

    /// The bank of the ISP's registers for the next output.
    std::uint32_t NextBank() {
        return bankIndex = bankOpMode == BANK_OP_MODE_DUAL && bankIndex == 0 ? 1 : 0;
    }
    CaptureParams& Shared() { return *this; }
    CaptureParams& NewestBurst() { return begun ? nextBurst : *this; }
    /// Of all that the host has ordered.
    void CapturesEnd() {
        Shared() = nextBurst = {};
        bLiveCapture = false;
    }
    void ReleaseInternalBuffers() {
        refMeta.Release();
        refLtm.Release();
        hueMap.Release();
        cachedLtm.Release();
    }
    /// Algorithm control forgets these with its stream, too.
    void StreamEnd() {
        CapturesEnd();
        bLockLTM = bPDEEnable = false;
        slaveCamProcMode = {};
        bracketingTuningInfo = {};
    }
    void UpdateCaptureMode() {
        currCaptureMode = reqCaptureMode;
        passCount = currCaptureMode == TIMEMACHINE_CAPTURE_MULTI_PASS ? 2 : 1;
    }
};

inline bool IsBracketFrame(const sMetaData& meta) {
    return meta.ae.bracketingCapture != 0 || meta.ae.preBracket != 0;
}
/// Such a frame becomes a still by itself, without a snapshot.
inline bool HasCaptureTrigger(const sMetaData& meta) {
    return meta.tm.bFlashCapture != 0 || meta.tm.bCaptureNow != 0 || IsBracketFrame(meta);
}
/// A burst's or a flash's, if the host wants it from this camera, whoever leads. Not all bursts
/// tell.
inline bool IsOrdered(const sMetaData& meta) {
    return meta.tm.bFlashCapture ? meta.flash.kind != 0
                                 : IsBracketFrame(meta) && meta.ae.bracketFlag;
}
