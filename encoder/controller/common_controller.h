#pragma once

#include <cstdint>

#include "encoder/controller/units.h"
#include "encoder/ratecontrol/frame_type.h"
#include "encoder/ratecontrol/rate_control.h"

struct sCMirelCmdFlush;

// What a codec's controller does that doesn't depend on the codec. Commands come from the flow
// controller and lead to the codec's steps.
//
// Commands with a mode run at once when it is negative. Otherwise they are posted to the
// controller's task, which hands them to CmdProcessor.
class CMIRELCommonController {
  public:
    enum Command : uint32_t {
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

    // The record belongs to the command. Only `init` has a result.
    int32_t CmdProcessor(uint32_t command, void* record);

    int32_t Reset(int32_t mode);
    int32_t LRMEDone(int32_t mode);
    int32_t RateControlAccumulateBits(int32_t mode);
    int32_t TranscodeError(int32_t mode);
    void Stop(uint32_t unit);

    // A controller holds no frames back: these have nothing to do.
    int32_t Start() { return 0; }
    int32_t Flush(const sCMirelCmdFlush*) { return 0; }

    bool GetFrameDropStatus() { return GetFrameDropStatusFlag(); }
    bool GetDataRateLimitModeFlag() { return IsDataRateLimitMode(); }

    struct FrameChoice {
        FrameTypeDecision decision;
        uint32_t groupPosition;
        uint32_t lowDelay;
    };
    // For a frame whose type the host leaves to the firmware. Frames come in display order.
    FrameChoice GetFrameType(const _sMIRELFrameInfo& frame,
                             const MIREL_PICMGMT_RC_UPDATE_DATA& update);

    // Chroma samples of a macroblock; 0 where chroma is not coded with luma.
    static uint32_t MBChromaStride(uint32_t chroma_format_idc, bool separate_colour_plane);

  protected:
    explicit CMIRELCommonController(uintptr_t registers) : units(registers) {}
    virtual ~CMIRELCommonController();

    // To the controller's own task. The header is that of a framework message.
    virtual int32_t Post(uint32_t header, Command command) = 0;

    virtual int32_t ProcessInit(void* record) = 0;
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

    // Places for checks while hardware is brought up. The codecs call them after each stage.
    void PrintPipeCRCs(uint32_t /* context */) {}
    void PrintTranscodeCRCs(uint32_t /* context */) {}
    void CheckDMAIdle() {}

    // Whether the hardware counts luma variance for each macroblock of the current frame.
    struct LumaVariance {
        uint32_t statisticsMode; // 0 and 3: off
        bool isEnabled;
        bool isEnabledByFrame;
        bool isVetoedByFrame;
    };
    bool IsPerMbStatsLumaVarEnForCurFrame(bool force) const;

    EncoderUnits units;
    CRateControl* rateControl = nullptr; // owned, like the next; none when the host gives the QPs
    CFrameType* frameType = nullptr;
    LumaVariance lumaVariance = {};

  private:
    int32_t Execute(uint32_t command, void* record);
    int32_t Run(Command command, int32_t mode, const char* banner);

    uint32_t messages = 0;
};
