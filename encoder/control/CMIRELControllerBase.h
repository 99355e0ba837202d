#pragma once

#include "encoder/control/CMIRELFilterBase.h"
#include "encoder/control/stage_records.h"

#include <cstdint>

struct StitchingArguments;

/// What the flow controller asks of a client's codec controller.
///
/// An operation with a negative channel runs at once, on the caller's task: the flow controller
/// calls them all so. Otherwise it is posted to the controller's task, with the channel as
/// time-out.
///
/// A frame passes each stage in one or more runs, and all stages agree on their number. When the
/// hardware has finished a run, the stage's Done operation collects its results and reports a
/// sCMirelGetStatsDoneInternal through the notification pipe.
class CMIRELControllerBase : public CMIRELFilterBase {
  public:
    /// What scheduling has to know of a session.
    struct Session {
        std::uint32_t rcFlag = 0;
        bool bUseCAVLCBits = false;
        bool bLrmeEnabled = false; ///< else the pipe starts the search beside itself
        bool bSliceNotify = false;
        bool bReorder = false; ///< B frames wait for the frame behind them
    };

    /// What a frame's type implies, when the firmware has decided it.
    struct FramePlace {
        std::uint16_t temporalId = 0;
        std::uint16_t virtualTemporalId = 0;
        std::uint32_t referenceWord = 0;
    };

    CMIRELControllerBase(const char* name, CObject* parent, int priority)
        : CMIRELFilterBase(name, parent, priority, 0, 1) {}

    void NotificationPipeInstall(CPipe* pipe) { BindOutput(0, pipe); }
    virtual void SetStitchingPtrAndSemas(StitchingArguments*) {}

    virtual std::int32_t Reset(std::int32_t channel) = 0;
    virtual MirelStatus Init(const sCMirelInitCmdInternalParams& params, std::int32_t channel) = 0;
    virtual void PostInit(std::uint8_t postInitArg0, std::uint8_t postInitArg1) = 0;
    virtual Session GetSession() const = 0;

    /// Writes type and group position into the picture's record. Frames come in display order.
    virtual FramePlace GetFrameType(MIREL_PICMGMT_PARAMS& picture) = 0;
    /// In place of that for a frame whose type the host names.
    virtual void TakeTime(const MIREL_PICMGMT_PARAMS& picture) = 0;

    /// With an error the hardware has not been started, and the frame gets no further run.
    virtual MirelStatus StartLRME(const sCmdInformation& frame, std::int32_t channel) = 0;
    virtual MirelStatus StartPipe(const sCmdInformation& frame, std::int32_t channel) = 0;
    virtual MirelStatus StartTranscode(const sCmdInformation& frame, std::int32_t channel) = 0;

    virtual std::int32_t LRMEDone(std::int32_t channel) = 0;
    virtual std::int32_t PipeDone(std::int32_t channel) = 0;
    virtual std::int32_t TranscodeDone(const sCMirelTranscodeDoneInternal& result,
                                       std::int32_t channel) = 0;
    virtual std::int32_t TranscodeError(std::int32_t channel) = 0;

    virtual std::int32_t RateControlAccumulateBits(std::int32_t channel) = 0;
    virtual bool GetFrameDropStatus() = 0;
    /// Whether others may refer to the frame whose run in that hardware context is over.
    virtual bool IsReference(std::uint32_t context) const = 0;
    /// A frame has been dropped: the next one mustn't refer to it.
    virtual void StartAnew() = 0;
    virtual bool GetDataRateLimitModeFlag() = 0;
};
