#pragma once
// Sets the ISP's blocks up for every frame, from the host's settings and the algorithms' results,
// and passes the frame to a flow. This half knows the way of frames; a generation's subclass knows
// the blocks.

#include "camera/bases/post.h"
#include "camera/common/HeapArray.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/filters/AlgoControl/CAlgoControlCommands.h"
#include "camera/filters/Algorithm/3A/common/TaskTimer.h"
#include "camera/records/flow_info.h"
#include "camera/records/frame_info.h"

#include <memory>

class CDistDrv;
struct sAlgoControlChDescr;
struct sAlgoControlProcessedFrame;
struct sAWBMetaData;
struct sCIspFDProcMsgExtraInfo;
struct sMetaData;
namespace algo {
struct Frame;
struct Shared;
} // namespace algo

enum eCAlgoControlInput : std::uint32_t {
    CALGOCONTROL_INPUT_LTM,
    CALGOCONTROL_INPUT_AWB,
    CALGOCONTROL_INPUT_DPC,
    CALGOCONTROL_INPUT_TONE_CURVE,
    CALGOCONTROL_INPUT_FLOW,
    CALGOCONTROL_INPUT_FLOW_STILL,
    CALGOCONTROL_INPUT_FRAME,
    CALGOCONTROL_INPUT_FD,
    CALGOCONTROL_INPUT_FD_CONFIG,
    CALGOCONTROL_INPUT_HUE_MAP,
    CALGOCONTROL_INPUT_FOD = 11,
    CALGOCONTROL_INPUT_KEY,
    CALGOCONTROL_INPUT_RELEASE,
};
enum eCAlgoControlOutput : std::uint32_t {
    CALGOCONTROL_OUTPUT_LTM,
    CALGOCONTROL_OUTPUT_FLOW,
    CALGOCONTROL_OUTPUT_DPC_STAT,
    CALGOCONTROL_OUTPUT_FPCAFE,
    CALGOCONTROL_OUTPUT_RGBHIST,
    CALGOCONTROL_OUTPUT_FLOW_STILL,
    CALGOCONTROL_OUTPUT_AE,
    CALGOCONTROL_OUTPUT_AF_STAT0,
    CALGOCONTROL_OUTPUT_AWB = 9,
    CALGOCONTROL_OUTPUT_LSC,
    CALGOCONTROL_OUTPUT_TME,
    CALGOCONTROL_OUTPUT_PDE,
    CALGOCONTROL_OUTPUT_DPM,
    CALGOCONTROL_OUTPUT_FD_SINK,
    CALGOCONTROL_OUTPUT_FOD,
    CALGOCONTROL_OUTPUT_VISION_RESIZE,
    CALGOCONTROL_OUTPUT_KEY,
};
enum eCAlgoControlPool : std::uint32_t {
    CALGOCONTROL_POOL_RGBHIST,
    CALGOCONTROL_POOL_STATIC_DPC,
    CALGOCONTROL_POOL_SLAVE_FD,
    CALGOCONTROL_POOL_HPP,
};

class CAlgoControl : public CAlgoControlCommands {
  public:
    CAlgoControl(const char* name, CObject* parent, int priority, std::size_t queueDepth,
                 std::size_t channels);
    ~CAlgoControl() override;

    // On the caller's task.
    bool IsChannelStarted(std::size_t channel) const { return channelStarted_[channel]; }
    /// It or the flows still have some of the host's own.
    bool HasHostPictures(std::size_t channel) const;
    void DistortionDriverSet(CDistDrv* driver) { hDist_ = driver; }
    CDistDrv* DistortionDriverGet() const { return hDist_; }

    // On the filter's task.
    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** ref, std::size_t size,
                         void* extra) override;
    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* record) override;
    int SignalProcessor(SEMA semaphore) override;

    /// What the tables in commands/ run: `handler` gets the channel's descriptor.
    template <auto handler, typename... Values>
    void OnChannel(const camera::ChannelHead& head, Values&... values);

    using CObject::Info;
    int Info() const override;

    /// The sender of the current command waits for a frame, which has a second to come.
    void FrameAwait();
    /// These `PassData` won't be made: a capture takes what there is, now and in its later passes.
    void PassDataForgo(sAlgoControlChDescr& d, std::uint32_t data);

  protected:
    using Descr = sAlgoControlChDescr;
    using Frame = algo::Frame;

    // --- a generation's part ---
    /// On the register image of the channel's engine client.
    virtual void CreateHWDriver(Descr& d) = 0;
    virtual void DeleteHWDriver(Descr& d) = 0;
    virtual void ProcessingPipeInit(Descr& d) = 0;
    virtual void ChannelInit(Descr& d) = 0;
    /// Leaves pCurrHWRegConfig null when all requests are out.
    virtual void GetResource(Descr& d) = 0;
    virtual void ReturnIspClientReq(Descr& d, unsigned int reqId) = 0;
    virtual void ChannelProcess(Descr& d, const Frame& frame) = 0;
    virtual void SendReqToFlow(Descr& d, const Frame& frame) = 0;
    virtual void ChannelStatProcess(Descr& d, const sFlowBundle& bundle, sEntry& entry) = 0;
    virtual void ChannelStatStillProcess(Descr& d, const sFlowBundle& bundle, sEntry& entry) = 0;
    virtual void CompressedSizeProcess(Descr& d, sEntry& entry) = 0;

    Descr& DescrOf(const camera::ChannelHead& head) const;
    /// The subclass's constructor ends with this.
    void TaskSpawn();
    /// Gives up the frames that the video flow has, once it has stopped.
    void FlushSentQueue(Descr& d);
    /// Doesn't wait. False: the pipe is full.
    template <typename Extra = sFrameExtraInfo>
    bool Post(const Descr& d, eCAlgoControlOutput pin, std::initializer_list<CBuffer*> buffers,
              const Extra& extra = {}) {
        return camera::post_buffers(Output(d, pin), deliveredMessages_, buffers, extra);
    }
    CPipe* Output(const Descr& d, eCAlgoControlOutput pin) const;
    CBufferPool* Pool(const Descr& d, eCAlgoControlPool slot) const;

    HeapArray<Descr> chDescr;
    const std::unique_ptr<algo::Shared> shared_;
    const PooledSemaphore mFlowAckSema{"mFlowAckSema != (SEMA)0"};
    CDistDrv* hDist_ = nullptr;

  private:
    void FrameAwaitAbandon(Descr& d);
    struct Machine; // CAlgoControlFSM.cpp

    void CmdDownstreamInit(const camera::ChannelHead&, CFlowBase* pFlow, CFlowBase* pStillFlow,
                           CIspEngineClient* pIspEngClient);
    void CmdDownstreamExit(const camera::ChannelHead&);
    void CmdMSControlEnable(const camera::NowHead&, std::uint32_t channelMask);
    void CmdStripProcessingFrameCntGet(const camera::NowHead&, std::uint32_t& count);
    void CmdFDSuspend(const camera::NowHead&, bool suspend);

    static void* MachineCreate(Descr& d);
    void StreamStopParamReset(Descr& d);
    void TopicLevelsSet(const Descr& d);
    void ISPPowerControl() const;
    void BuffRefFree(sEntry* entry);

    // --- frames come in ---
    /// False: refused, and the references are still the caller's.
    bool ProcInputFrame(Descr& d, std::span<CBuffer*> ref, sFrameExtraInfo extra);
    bool MayStart(Descr& d, const sMetaData& meta, bool still);
    bool PairedStillMayStart(const Descr& d, const sMetaData& meta) const;
    /// A photograph waits for its partner's. If that is lost, no other frame may come, either.
    void PartnerAwait();
    void FlushStaleStill();
    bool StartOfFrameInit(Descr& d, bool still);
    void FrameFlagsSet(Descr& d, const Frame& frame);
    /// Starts what waits in the channel, if anything can be.
    bool StartWaiting(Descr& d);

    // --- results come in ---
    void ProcInputLTM(Descr& d, CBuffer* buffer, eFrameKind madeFor);
    void ProcInputFaces(Descr& d, CBuffer* found, const sCIspFDProcMsgExtraInfo& summary);
    void ProcInputAWB(Descr& d, const sAWBMetaData* pAwb);
    void ProcInputToneCurve(Descr& d, CBuffer* buffer, std::span<const std::byte> extra);
    void WhiteBalanceArrived(Descr& d, const sAWBMetaData& awb);
    void PassDataArrived(Descr& d, std::uint32_t data);
    bool ContinueCapture(Descr& d);

    // --- a frame is prepared, and goes out ---
    void ChannelProcessInit(Descr& d, const Frame& frame);
    void ChannelMultiPassProcessInit(Descr& d, const Frame& frame);
    void MasterUpdate(Descr& d, const sMetaData& meta);
    sEntry* OutputEntryMake(Descr& d, const Frame& frame);
    void OutputInOrder(Descr& d, sEntry* entry);
    void OutputBufferToFlow(sEntry* entry);
    bool SendFrameBufferToFlow(Descr& d, sEntry& entry);
    void ProcInputStat(Descr& d, bool stillFlow, const sFlowBundle& bundle,
                       const sFlowExtraInfo& info);
    void JobEnded(Descr& d, sEntry* entry, bool done);
    void DiscardAll(Descr& d);

    const std::size_t depth_;
    const std::unique_ptr<CPool> msgPool;
    // For previews, and for stills: tags in the order of arrival, and frames ahead of their turn.
    std::unique_ptr<CFifo> orderFifo_[2];
    std::unique_ptr<CMsgQueue> pOutgoingQ[2];
    SEMA signal_ = 0;
    TaskTimer frameTimer_, partnerTimer_;
    std::uint32_t stillCaptureInQueue = 0;
};
