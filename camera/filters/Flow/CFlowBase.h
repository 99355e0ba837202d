#pragma once
// A flow makes a job for the ISP engine of each frame, and sends on what the job has made. This
// half knows nothing of the pipeline's blocks: it has the commands, admits frames and decides when
// to drop them. All of a flow's state belongs to its task.

#include "camera/common/HeapArray.h"
#include "camera/common/PooledMutex.h"
#include "camera/filters/Algorithm/3A/common/TaskTimer.h"
#include "camera/filters/Flow/SyncQueue.h"
#include "camera/filters/Flow/flow_commands.h"
#include "camera/filters/Flow/flow_pins.h"
#include "camera/filters/Flow/job.h"
#include "camera/records/flow_info.h"
#include "camera/records/frame_info.h"
#include "pellum/filters/CMultiFilter.h"
#include "pellum/objects/CFSM.h"

class CFlowBase : public CMultiFilter {
  public:
    ~CFlowBase() override;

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
    /// The channel gives its two reference pictures up. Jobs that the engine has keep them to their
    /// end.
    int StopCTF(std::size_t chId, bool flag);
    /// For all channels. While one of them runs, false only discards what this one has waiting.
    int EnableSyncOutput(bool enable, std::size_t chId);
    /// Previews don't wait for buffers while their camera rests.
    int Rest(bool rests, std::size_t chId);
    int PropertyWrite(std::size_t chId, std::uint32_t property, std::uint32_t value);
    int Cmd(sCIOObjectCmd* cmd, int timeout) override;

    int DbgLevelSet(int level) override;

    // --- on the flow's task ---
    void Started() override;
    void Stopped() override;
    void ChannelStarted(std::size_t chId) override;
    void ChannelStopped(std::size_t chId) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int SignalProcessor(SEMA signal) override;

    /// On the engine's task. 1: the job is another flow's.
    static int IspEngineCallback(void* flow, unsigned int status, eQispInterruptSource source,
                                 unsigned int reqId, unsigned int ispJobId);

  protected:
    using Head = flow_command::Head;
    using Channel = flow::Channel;
    using Job = flow::Job;
    enum class Prepared { all = 0, dropped = 2, waiting = 3 };
    enum eEvent {
        EVENT_STARTED,
        EVENT_STOPPED,
        EVENT_SETUP_FLOW,
        EVENT_START_FLOW,
        EVENT_STOPPING_FLOW,
        EVENT_STOPPED_FLOW,
        EVENT_EXIT_FLOW,
        EVENT_ISP_JOBDONE,
        EVENT_ISP_ERR,
    };
    enum eState { STATE_OFF, STATE_IDLE, STATE_READY, STATE_RUN, STATE_STOPPING };

    /// The generation spawns the task, with `jobSignal_` and the timer's signal.
    CFlowBase(const char* name, CObject* parent, int priority, std::size_t inChannels,
              std::size_t outChannels, std::size_t inputPins, std::size_t outputPins,
              std::size_t poolPins);

    /// Completes a new job, which has the channel's settings and its frame.
    virtual void GetPplInfo(Channel& channel, Job& job) = 0;
    /// Turns waiting frames into work for the engine, as far as it can.
    virtual Prepared PrepareIspEngJob(Channel& channel) = 0;
    virtual void ProcessIspEngJobDone(Channel& channel, std::uint32_t ispJobId) = 0;
    /// The oldest of those that wait. Answers its number.
    virtual std::uint32_t DropFrame(Channel& channel) = 0;
    virtual void DumpHWRegisters(Channel& channel, std::uint32_t startOffset, std::uint32_t regCnt,
                                 bool direct) = 0;
    virtual void SetupChannel(Channel& channel, const sFlowBaseSetupInfo& info) = 0;
    /// Leaves the channel without jobs.
    virtual void FinishJobs(Channel& channel) = 0;
    virtual void ExitChannel(Channel& channel) = 0;

    std::span<Channel> Channels() const { return {channels_.get(), in_.channels}; }
    static int StateOf(const Channel& channel) { return CFSM::Get(channel.hFSM); }
    static void Post(Channel& channel, eEvent event) {
        CFSM::PostCallback(channel.hFSM, event, nullptr);
    }
    CPipe* OutputOf(std::size_t chId, std::size_t pin) const {
        return outputPipe_[out_.index(chId, 0, pin)];
    }
    std::span<CBufferPool* const> PoolsOf(const Channel& channel) const {
        return buffPool_.subspan(pools_.index(channel.chId, 0, 0), pools_.pins);
    }
    /// Jobs of all channels that have been prepared, and haven't left.
    std::size_t InFlight() const;
    bool IsReadyToPrepare(Channel& channel);
    bool ShouldOutputPreivewStrm(std::size_t channel, std::uint32_t frame, float rate) const;
    void SendIspEngJobDoneAck(std::uint32_t ispJobId);
    /// Releases all that the job holds.
    void FreePplResource(Channel& channel, Job& job);
    void CheckSyncBufferQ();

    const std::uint32_t flowId_;
    SEMA jobSignal_; ///< a job has ended or a buffer has come, so that frames may go on
    std::size_t mLastDoneChId = 0;
    flow::SyncQueue sync_;
    TaskTimer partnerTimer_; ///< of stills: while cameras rest, no frame ends their wait
    struct {
        int buffers, commands, dma, drops;
    } level_;

  private:
    Head HeadFor(std::size_t chId) const;
    Channel& ChannelOf(const Head& head) const;
    void Admit(Channel& channel, std::span<HeldBuffer> buffers, const sFrameExtraInfo& frame);
    void ReportDrops(Channel& channel, const sMetaData* meta, std::uint32_t frame);
    void StopChannel(Channel& channel);
    void StopOutputSync(std::size_t chId);

    void CmdSetupFlow(const Head&, const sFlowBaseSetupInfo& info);
    void CmdStartFlow(const Head&, const sFlowBaseStartInfo* info);
    void CmdStopFlow(const Head&);
    void CmdExitFlow(const Head&);
    void CmdUpdateAlgData(const Head&, const sFlowBaseAlgDataInfo* info, std::uint32_t& result);
    void CmdUpdateIspConfigId(const Head&, std::uint16_t id, std::uint32_t passId,
                              std::uint32_t& result);
    void CmdUpdateInputConfig(const Head&, const sFlowBaseInputConfig& config);
    void CmdIspEngJobDone(const Head&, std::uint32_t ispJobId);
    void CmdEnableDma(const Head&, std::uint32_t group, std::uint32_t dmaId, bool enable);
    void CmdStatsBufferConfig(const Head&, std::uint32_t statsId,
                              const sFlowBaseStatsBufferInfo& info);
    void CmdConfigOutStreamSelect(const Head&, eFlowBaseOutStrmSelect select, std::uint32_t passId,
                                  bool enable, bool b2Sink);
    void CmdConfigOutStrm(const Head&, eFlowBaseOutStrmSelect select,
                          const flow_command::Streams& streams);
    void CmdEnableSyncOutput(const Head&, bool enable);
    void CmdRest(const Head&, bool rests);
    void CmdPropertyWrite(const Head&, std::uint32_t property, std::uint32_t value);
    void CmdStartCTF(const Head&, const sFlowCTFConfig& config);
    void CmdStopCTF(const Head&, bool);
    void CmdEnableOptionalPipeDst(const Head&, std::uint32_t mask);
    void CmdEnableBEIF(const Head&, bool enable);
    void CmdConfigureMultiPassMultiStep(const Head&, eMultiPassMode mpMode, std::uint32_t passes,
                                        eMultiStepMode msMode, std::uint32_t steps);
    void CmdSetPyramidConfig(const Head&, const sFlowBasePyramidConfig& config);
    void CmdSetVIODownScaleFactor(const Head&, std::uint16_t factor);
    /// For a record that is only stored.
    template <auto member, typename Record>
    void CmdStore(const Head& head, const Record& record) {
        ChannelOf(head).settings.*member = record;
    }

    static inline std::uint32_t msFlowCnt = 0;
    static const sCFSMElem mFSMDefinition[];
    const HeapArray<Channel> channels_;
    CPool mpPipelineInfoPool;
    PooledMutex mCmdMutex{"mCmdMutex != (PELLUMMUTEX)0"};
    std::uint32_t running_ = 0; ///< a bit for each channel
};
