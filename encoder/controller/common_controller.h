#pragma once

#include "encoder/controller/units.h"
#include "encoder/ratecontrol/frame_type.h"
#include "encoder/ratecontrol/rate_control.h"

#include <cstdint>

struct sCMirelCmdFlush;

/// What a codec's controller does that doesn't depend on the codec. Commands come from the flow
/// controller and lead to the codec's steps.
///
/// Commands with a mode run at once when it is negative. Otherwise they are posted to the
/// controller's task, which hands them to CmdProcessor.
class CMIRELCommonController {
  public:
    enum Command : std::uint32_t {
        resetChip = 1,
        init = 2,
        startLRME = 3,
        startPipe = 4,
        startTranscode = 5,
        stopTranscode = 6,
        doneLRME = 7,
        donePipe = 8,
        doneTranscode = 9,
        accumulateBits = 10,
        transcodeError = 11,
    };

    /// The record belongs to the command. Only `init` has a result.
    std::int32_t CmdProcessor(std::uint32_t command, void* record);

    std::int32_t Reset(std::int32_t mode);
    std::int32_t LRMEDone(std::int32_t mode);
    std::int32_t RateControlAccumulateBits(std::int32_t mode);
    std::int32_t TranscodeError(std::int32_t mode);
    void Stop(std::uint32_t unit);

    /// A controller holds no frames back: these have nothing to do.
    std::int32_t Start() { return 0; }
    std::int32_t Flush(const sCMirelCmdFlush*) { return 0; }

    bool GetFrameDropStatus() { return GetFrameDropStatusFlag(); }
    bool GetDataRateLimitModeFlag() { return IsDataRateLimitMode(); }

    struct FrameChoice {
        FrameTypeDecision decision;
        std::uint32_t groupPosition;
        std::uint32_t lowDelay;
    };
    /// For a frame whose type the host leaves to the firmware. Frames come in display order.
    FrameChoice GetFrameType(const _sMIRELFrameInfo& frame,
                             const MIREL_PICMGMT_RC_UPDATE_DATA& update);

    /// Chroma samples of a macroblock; 0 where chroma is not coded with luma.
    static std::uint32_t MBChromaStride(std::uint32_t chroma_format_idc,
                                        bool separate_colour_plane);

  protected:
    explicit CMIRELCommonController(std::uintptr_t registers) : units(registers) {}
    virtual ~CMIRELCommonController();

    /// To the controller's own task. The header is that of a framework message.
    virtual std::int32_t Post(std::uint32_t header, Command command) = 0;

    virtual std::int32_t ProcessInit(void* record) = 0;
    virtual void ProcessLRMEStart(void* record) = 0;
    virtual void ProcessPipeStart(void* record) = 0;
    virtual void ProcessTranscodeStart(void* record) = 0;
    virtual void ProcessLRMEDone() = 0;
    virtual void ProcessPipeDone() = 0;
    virtual void ProcessTranscodeDone(void* record) = 0;
    virtual void ProcessPipeReset() = 0;
    virtual void ProcessTranscodeReset() = 0;
    virtual MirelStatus InitEncodingParameters(void* record) = 0;
    virtual void ProcessRateControlAccumulateBits() = 0;
    virtual bool GetFrameDropStatusFlag() = 0;
    virtual bool IsDataRateLimitMode() = 0;

    /// Places for checks while hardware is brought up. The codecs call them after each stage.
    void PrintPipeCRCs(std::uint32_t /* context */) {}
    void PrintTranscodeCRCs(std::uint32_t /* context */) {}
    void CheckDMAIdle() {}

    /// Whether the hardware counts luma variance for each macroblock of the current frame.
    struct LumaVariance {
        std::uint32_t statisticsMode; ///< 0 and 3: off
        bool isEnabled;
        bool isEnabledByFrame;
        bool isVetoedByFrame;
    };
    bool IsPerMbStatsLumaVarEnForCurFrame(bool force) const;

    EncoderUnits units;
    CRateControl* rateControl = nullptr; ///< owned, like the next; none when the host gives the QPs
    CFrameType* frameType = nullptr;
    LumaVariance lumaVariance = {};

  private:
    std::int32_t Execute(std::uint32_t command, void* record);
    std::int32_t Run(Command command, std::int32_t mode, const char* banner);

    std::uint32_t messages = 0;
};
