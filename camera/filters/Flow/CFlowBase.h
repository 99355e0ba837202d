#pragma once
// A flow makes a job for the ISP engine of each frame, and sends on what the job has made.

#include "camera/filters/Flow/flow_commands.h"
#include "camera/records/flow_info.h"
#include "camera/records/frame_info.h"
#include "pellum/filters/CMultiFilter.h"

enum eFlowBaseInput : std::uint32_t {
    FLOWBASE_INPUT_FRAME,
    FLOWBASE_INPUT_JOB_DONE,
    FLOWBASE_INPUT_SYNC_BUF,
};
enum eFlowBaseOutput : std::uint32_t {
    FLOWBASE_OUTPUT_FRAME,
    FLOWBASE_OUTPUT_ALG_DATA,
    FLOWBASE_OUTPUT_SYNC_BUF,
    FLOWBASE_OUTPUT_RSCL_PRESCALE,
};
enum eFlowBaseBufferPool : std::uint32_t {
    FLOWBASE_BUFFER_POOL_OUTPUT_ALGO_BUF = 6,
};

class CFlowBase : public CMultiFilter {
  public:
    using CMultiFilter::CMultiFilter;

    // --- for other tasks: each waits until the flow's task has done it ---
    // A channel is set up, started, stopped and left, in this order. It takes frames while it runs.
    int SetupFlow(const sFlowBaseSetupInfo* pSetupInfo, std::size_t chId);
    int StartFlow(const sFlowBaseStartInfo* info, std::size_t chId);
    /// Waits for the jobs that the engine has. Those that end meanwhile send no algorithm output.
    int StopFlow(std::size_t chId);
    int ExitFlow(std::size_t chId);

    /// For the frames that are admitted from now on. `result` gets the channel's seqNum.
    int UpdateAlgData(const sFlowBaseAlgDataInfo* info, std::uint32_t ignored,
                      std::uint32_t* result, std::size_t chId);
    int UpdateInputConfig(const sFlowBaseInputConfig* config, std::size_t chId);
    int EnableDma(std::uint32_t dmaGroupId, std::uint32_t dmaId, bool enable, std::size_t chId);
    int EnableOptionalPipeDst(std::uint32_t mask, std::size_t chId);
    int EnableBEIF(bool enable, std::size_t chId);
    int ConfigOutStream(eFlowBaseOutStrmSelect outStrmSel, const sFlowBaseOutStrmConfig* configs,
                        std::size_t numOfStrms, std::size_t chId);
    int ConfigOutStreamSelect(eFlowBaseOutStrmSelect outStrmSel, std::uint32_t passId,
                              std::size_t chId, bool enable, bool b2Sink);
    int ConfigureMultiPassMultiStep(eMultiPassMode mpMode, std::uint32_t passes,
                                    eMultiStepMode msMode, std::uint32_t steps, std::size_t chId);
    int StatsBufferConfig(const sFlowBaseStatsBufferInfo* info, std::size_t statsId,
                          std::size_t chId);
    int FDProcBufferConfig(const sFlowBaseFDProcBufferInfo* info, std::size_t chId);
    int SetVisProcDmaDstConfig(const sFlowBaseVisProcDmaDstConfigInfo* info, std::size_t chId);
    int SetHueMapDmaDstConfig(const sFlowBaseHueMapDmaDstConfigInfo* info, std::size_t chId);
    int SetMsMBNRM$Config(const sMsMbnrM$ConfigInfo* config, std::size_t chId);
    int SetPyramidConfig(const sFlowBasePyramidConfig* config, std::size_t chId);
    /// With 10 fraction bits.
    int SetVIODownScaleFactor(std::uint16_t factor, std::size_t chId);
    int StartCTF(eDMAPixelFormat pixelFormat, eFEPixelPackType packType, bool enableLuTF,
                 bool enableChTF, std::uint16_t imgW, std::uint16_t imgH, std::size_t chId);
    /// The channel gives its two reference pictures up; jobs that use them keep them to their end.
    int StopCTF(std::size_t chId, bool flag);
    /// For all channels. While one of them runs, false only discards what this one has waiting.
    int EnableSyncOutput(bool enable, std::size_t chId);
    int PropertyWrite(std::size_t chId, std::uint32_t property, std::uint32_t value);

  private:
    flow_command::Head HeadFor(std::size_t chId) const;
};
