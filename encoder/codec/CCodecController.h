#pragma once

#include "encoder/bits/session_headers.h"
#include "encoder/codec/CRateControlTask.h"
#include "encoder/control/CMIRELControllerBase.h"
#include "encoder/control/CMIRELPipeMcpuController.h"
#include "encoder/controller/common_controller.h"
#include "encoder/records/coded_data.h"
#include "encoder/records/common_params.h"

#include <cstdint>
#include <memory>
#include <span>

/// The base of both codecs' controllers. It takes the flow controller's requests, runs them at once
/// or posts them to its task, and keeps what every session has. A codec fills in the Process steps
/// of CMIRELCommonController, whose records are the three below.
class CCodecController : public CMIRELControllerBase, protected CMIRELCommonController {
  public:
    std::int32_t Reset(std::int32_t channel) final { return Common::Reset(channel); }
    MirelStatus Init(const sCMirelInitCmdInternalParams& params, std::int32_t channel) final;
    void PostInit(std::uint8_t postInitArg0, std::uint8_t postInitArg1) final;
    Session GetSession() const final;
    FramePlace GetFrameType(MIREL_PICMGMT_PARAMS& picture) final;
    void TakeTime(const MIREL_PICMGMT_PARAMS& picture) final;

    MirelStatus StartLRME(const sCmdInformation& frame, std::int32_t channel) final;
    MirelStatus StartPipe(const sCmdInformation& frame, std::int32_t channel) final;
    MirelStatus StartTranscode(const sCmdInformation& frame, std::int32_t channel) final;
    std::int32_t LRMEDone(std::int32_t channel) final { return Common::LRMEDone(channel); }
    std::int32_t PipeDone(std::int32_t channel) final;
    std::int32_t TranscodeDone(const sCMirelTranscodeDoneInternal& result,
                               std::int32_t channel) final;
    std::int32_t TranscodeError(std::int32_t channel) final {
        return Common::TranscodeError(channel);
    }

    std::int32_t RateControlAccumulateBits(std::int32_t channel) final {
        return Common::RateControlAccumulateBits(channel);
    }
    bool GetFrameDropStatus() final { return Common::GetFrameDropStatus(); }
    bool IsReference(std::uint32_t context) const final {
        return !EncCommParams.contexts[context].references.nonReference;
    }
    void StartAnew() final;
    bool GetDataRateLimitModeFlag() final { return hasSession && IsDataRateLimitMode(); }

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) final;

  protected:
    /// What ProcessInit hands to InitEncodingParameters.
    struct InitRecord : sCMirelInitCmdInternalParams {
        MirelStatus status;
    };
    /// The three Start steps are only called in a session. One that refuses the frame
    /// sets the status and leaves the hardware idle. Only a frame's first search and pipe run may.
    struct StageRecord : sCmdInformation {
        MirelStatus status;
    };
    /// What ProcessTranscodeDone takes.
    using CMIRELControllerTranscodeDoneCmd = sCMirelTranscodeDoneInternal;

    /// `logName` is the class that the lines of entering and leaving name.
    CCodecController(const char* name, CObject* parent, int priority, std::size_t stackSize,
                     const char* logName);

    // --- for InitEncodingParameters ---

    /// Copies what both codecs' INITs have; refuses a size or a mode that there is none of.
    MirelStatus TakeVideoParameters(const InitRecord& init, std::uint32_t codec);
    /// Another part of the host's INIT.
    template <typename Record>
    static void TakeRecord(Record& record, const InitRecord& init, std::size_t offset) {
        __builtin_memcpy(&record, static_cast<const std::byte*>(init.pCmd) + offset,
                         sizeof(record));
    }
    /// The fields that both codecs fill alike.
    sCRCInitParams RateControlParameters() const;
    /// Creates it with its task the first time.
    MirelStatus StartRateControl(const sCRCInitParams& params);
    /// The decision goes on through later INITs, unless `anew`.
    MirelStatus StartFrameTypes(const sCFrameTypeInitParams& params, bool anew);
    /// Into the host's buffer. Sets headerLength. Another sequence begins with an IDR frame.
    MirelStatus PublishHeaders(const SessionHeaders& headers);
    virtual void DumpParameters() const {}

    // --- for the stages ---

    /// Makes the frame's pass the current one, of references and of rate control.
    void SelectPass(const MIREL_PICMGMT_PARAMS& picture);
    /// What no codec can do with: a pass that the session lacks, an output that isn't one.
    bool IsSound(const MIREL_PICMGMT_PARAMS& picture) const;
    std::uint32_t OutputSize(const MIREL_PICMGMT_PARAMS& picture) const;
    /// Those that the frame names replace the session's.
    void TakeWorkingBuffers(const MIREL_PICMGMT_PARAMS& picture);
    /// At a frame's first transcode run: the same for that stage's buffer.
    void TakeOutput(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t context);
    /// Without the bit that starts the pipe.
    std::uint32_t PipeStartWord(std::uint32_t context, std::uint32_t searchContext) const;
    /// Where the registers of the one or two begin.
    std::span<const std::uint32_t> MotionUnits() const {
        return {encoder_reg::motion::units, video.bGlobalMotionEn ? 2u : 1u};
    }
    /// Null unless the session's runs start sub-processors.
    CMIRELPipeMcpuController* Mcpus() const { return pMcpuController; }
    int Report(EncoderStage stage, const sCMirelGetStatsDoneInternal& stats) {
        return SendNotification(0, stage, &stats, sizeof(stats));
    }
    /// Adds a run's counters, and says which frame they are of.
    void FillHeader(CODED_DATA_HDR& header, const CODED_DATA_COUNTERS& run,
                    std::uint32_t context) const;
    static void DebugStats(const CODED_DATA_HDR& header);

    const int priority;
    sCommonParams EncCommParams = {};
    MIREL_VIDEO_PARAMS video = {};
    bool bNoMcpuMode = false;
    bool bUseMcpuController = false;
    bool bLargeFrame = false;  ///< intra frames only, too large to reconstruct or to search
    bool bLrmeEnabled = false; ///< the search is a stage of its own
    std::uint8_t dmaAttributes = 0;
    std::uint8_t lowResolutionDmaAttributes = 0;
    std::uint32_t hwVersion = 0;
    std::uint32_t headerLength = 0; ///< bits of the parameter sets

  private:
    using Common = CMIRELCommonController;

    std::int32_t Post(std::uint32_t header, Command command) final;
    std::int32_t ProcessInit(void* record) final;
    std::int32_t Submit(Command command, void* record, std::size_t size, std::int32_t channel,
                        const char* banner);
    MirelStatus StartStage(Command command, const char* entry, const char* banner,
                           const sCmdInformation& frame, std::int32_t channel);

    const char* const logName;
    sCFrameTypeInitParams frameTypeParams = {};
    std::uint64_t sequenceFingerprint = 0;
    bool hasSession = false;
    CMIRELPipeMcpuController* pMcpuController = nullptr;
    std::unique_ptr<CRateControlTask> rateControlTask;
};
