#pragma once
// The history of recent frames, from which stills are taken. Previews pass through it on their way
// from the capture filter to algorithm control.

#include "camera/filters/Algorithm/3A/common/TaskTimer.h"
#include "camera/filters/TimeMachine/ChTimeMachineDescr.h"
#include "camera/filters/TimeMachine/commands.h"
#include "camera/records/capture/pins.h"
#include "camera/records/channels.h"
#include "pellum/filters/CMultiFilter.h"

struct sCFSMElem;

enum eCTimeMachineInput : std::uint32_t {
    CTIMEMACHINE_INPUT_FRAME,           ///< eCICFrameBuffer
    CTIMEMACHINE_INPUT_GENERAL_PROCESS, ///< eGeneralProcessBuffer
    CTIMEMACHINE_INPUT_LTM,
    CTIMEMACHINE_INPUT_TONECURVE,
    CTIMEMACHINE_INPUT_VISION,
    CTIMEMACHINE_INPUT_PDE,
    CTIMEMACHINE_INPUT_TOT
};
enum eCTimeMachineOutput : std::uint32_t {
    CTIMEMACHINE_OUTPUT_FRAME,
    CTIMEMACHINE_OUTPUT_SINK,
    CTIMEMACHINE_OUTPUT_LTM,
    CTIMEMACHINE_OUTPUT_TONECURVE,
    CTIMEMACHINE_OUTPUT_BES_STRIP_PROCESS,
    CTIMEMACHINE_OUTPUT_PDE,
    CTIMEMACHINE_OUTPUT_VISION_RESIZE,
    CTIMEMACHINE_OUTPUT_PCE,
    CTIMEMACHINE_OUTPUT_TOT
};
enum eCTimeMachinePool : std::uint32_t {
    CTIMEMACHINE_POOL_HOST_META,
    CTIMEMACHINE_POOL_META,
    CTIMEMACHINE_POOL_HUEMAP,
    CTIMEMACHINE_POOL_TOT
};

inline constexpr std::size_t REF_BUFFERS_COUNT = CIC_BUFFER_TOT;

class CTimeMachine : public CMultiFilter {
  public:
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;
    using u64 = std::uint64_t;
    static constexpr u16 noSession = 0xFFFF;

    /// `depthMax` bounds the frames of all channels together, and one that is being filed.
    CTimeMachine(const char* name, CObject* parent, int priority, std::size_t depthMax);
    ~CTimeMachine() override;

    // --- for other tasks; -1: refused ---
    int Reset(std::size_t channel);
    int PropertyWrite(std::size_t channel, u32 id, u32 value);
    int PropertyRead(std::size_t channel, u32 id, u32* value);
    int RegisterBankOpModeSet(std::size_t channel, eBankOpMode mode);
    int DepthSet(std::size_t channel, u16 depth, u16 frameSelectionType);
    /// What it has got.
    std::size_t DepthGet(std::size_t channel) const { return chDescr[channel].depth; }
    /// Pictures of the host's own wait here.
    bool HasHostRequests(std::size_t channel) const;
    /// 1: not served. The channel is in the word's low 16 bits.
    int SnapShot(std::size_t channelWord, const sTimeMachineSnapShot& request);
    int GeneralProcessSessionStart(eGeneralProcessingType type, u16* sessionId);
    int GeneralProcessSessionStop(u16 sessionId, u16* stillOpen);
    int FlushCapturedFrames(std::size_t channel);
    int CaptureConfig(std::size_t channel, eTimeMachineCaptureMode mode);
    /// Its stream ends or rests: no frame and no photograph of its group waits for it.
    int FlushMasterSlaveSyncFrames(std::size_t channel);
    /// Its camera has rested. What it saw before goes, unless the host has suspended the history.
    int Awake(std::size_t channel);
    int MSControlEnable(u32 channelMask);
    int SuspendQueue(std::size_t channel, u16 on);
    /// The time codes of the oldest and the newest frame; 0 where there is none.
    int PTSRangeGet(std::size_t channel, u64* oldest, u64* newest);
    int LockLTM(std::size_t channel, bool lock);
    int CmdReleaseInternalBuffers(std::size_t channel);
    int SlaveCameraProcessingConfig(std::size_t channel, eTimeMachineSlaveCamProcMode mode);
    int BracketingTuningSet(std::size_t channel, const sCIspBracketingTuningInfo* tuning);
    int PDEEnable(std::size_t channel, bool enable, bool second);
    int EnqueueFrameEnable(std::size_t channel, bool enable, bool all);

    // --- on the filter's task ---
    void Stopped() override;
    void ChannelStarted(std::size_t channel) override;
    void ChannelStopped(std::size_t channel) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;
    virtual void ParamReset(std::size_t channel);

    using CObject::Info;
    int Info() const override;

  protected:
    using Head = camera::ChannelHead;
    using Descr = ChTimeMachineDescr;

    /// The host's own pictures may keep the channel started.
    void StreamEnd(Descr& descr);

    /// A message that has come in; its buffers are released with it.
    struct Input {
        std::array<HeldBuffer, PELLUMMSG_REF_MAX> ref;
        std::size_t count = 0;
        sFrameExtraInfo info = {};

        Input() = default;
        Input(std::size_t count, CBuffer** buffers, std::size_t size, const void* extra);
        CBuffer* operator[](std::size_t index) const { return ref[index].get(); }
        sMetaData* metadata() const { return ref[CIC_BUFFER_METADATA].as<sMetaData>(); }
    };

    /// Null unless the command's channel exists, and the command is then refused.
    Descr* DescrOf(const Head& head);
    void CmdPropertyWrite(const Head& head, u32 id, u32 value);
    void CmdPropertyRead(const Head& head, u32 id, u32& value);

    /// The cameras of a capture with several, a bit for each. It is over when none owes a frame.
    struct MultiCamsSync {
        u32 all = 0, owing = all;

        void Delivered(std::size_t channel) {
            owing &= ~(1u << channel);
            if (owing == 0) all = 0;
        }
    };

    std::array<Descr, ISP_CAMERA_CHANNEL_TOT> chDescr;
    MultiCamsSync multiCamsSync;

    CPipe* PipeOf(const Descr& descr, eCTimeMachineOutput output) const;
    HeldBuffer BufferFrom(const Descr& descr, eCTimeMachinePool pool) const;
    /// Never waits. False: the pipe is full; an output that isn't bound swallows the message.
    bool Post(const Descr& descr, eCTimeMachineOutput output,
              std::initializer_list<CBuffer*> buffers, const sFrameExtraInfo& info);

    // previews.cpp
    void FrameProcess(Descr& descr, Input& in, bool hadPartners = false);
    void FramePrepare(Descr& descr, const Input& in);
    sFrameDescriptor RecordOf(Descr& descr, const Input& in);
    sFrameDescriptor PutFrameInTimeMachine(Descr& descr, const Input& in);
    void OutputPreviewFrame(Descr& descr, Input& in, const sFrameDescriptor& evicted);
    void SplitPDOutput(Descr& descr, Input& in);
    void DropsCount(Descr& descr, const sMetaData& meta, bool dropped);
    void ToneMapProcess(Descr& descr, const Input& in, bool local);
    void VisionProcess(Descr& descr, const Input& in);

    // stills.cpp
    struct SnapShotOrder {
        const sTimeMachineSnapShot& request;
        u32 cameras; ///< a bit for each: of several, the frames go together
    };
    void CmdSnapShot(const Head& head, u32& result, const sTimeMachineSnapShot& request);
    /// False: not served.
    bool SnapShotServe(std::size_t channel, const SnapShotOrder& order);
    bool SnapShotByTime(Descr& descr, const SnapShotOrder& order);
    bool SnapShotByEntry(Descr& descr, const SnapShotOrder& order);
    bool FramesProcess(Descr& descr, std::size_t index, std::size_t reference,
                       std::size_t numOfReqFrames, const SnapShotOrder& order, u32 frameType);
    /// One that a snapshot has picked.
    virtual void FrameCapture(Descr& descr, const sFrameDescriptor& frame,
                              const SnapShotOrder& order, u32 frameType);
    void CaptureProcess(Descr& descr, const sFrameDescriptor& frame, u32 frameType);
    int Output(Descr& descr, const sFrameDescriptor& frame, sMultiPassProcessing passes,
               u32 frameType);
    bool StillSend(Descr& descr, const sFrameDescriptor& frame, sMultiPassProcessing passes,
                   u32 frameType);
    HeldBuffer NewHostBlock(Descr& descr, const sFrameDescriptor& frame, const sMetaData& still,
                            bool waitForFocus);
    sFrameExtraInfo StillInfo(Descr& descr, const sFrameDescriptor& frame, const sMetaData& still);
    void CaptureEnd(Descr& descr, const sMetaData& still, bool moreFollow);
    void CaptureOver(Descr& descr);
    void CaptureFollow(Descr& descr, const sMetaData& live);

  private:
    // general_process.cpp
    /// For a picture of the host's own, which waits until there are copies of metadata to spare.
    struct HostRequest {
        Descr* descr = nullptr;
        Input in;
    };
    void HostRequestAdd(Descr& descr, Input& in);
    bool HasCopiesFor(const HostRequest& request) const;
    void HostRequestsServe();
    /// Those of a channel, or of a session, go back to the host undone.
    void HostRequestsDrop(const Descr* channel, std::optional<u16> session = {});
    void GeneralProcessing(Descr& descr, const Input& in);
    /// Of a raw picture with that output, or of a strip. Answers why the request can't be served;
    /// null when it can.
    const char* GenerateMetaData(const Descr& descr, const Input& in,
                                 const sCIspGeneralProcessPicture* output, sMetaData& meta) const;

    // passes.cpp
    static const sCFSMElem multiPassChFSMDefinition[];
    static void FSMChMultiPassInit(Descr& descr);
    static int FSMChMultiPassOutput(Descr& descr);

    // commands.cpp
    void CmdReset(const Head& head);
    void CmdRegisterBankOpModeSet(const Head& head, eBankOpMode mode);
    void CmdDepthSet(const Head& head, u16 depth, u16 frameSelectionType);
    void CmdSessionStart(const Head& head, eGeneralProcessingType type, u16& id, u32& status);
    void CmdSessionStop(const Head& head, u16 id, u16& stillOpen, u32& status);
    void CmdFlush(const Head& head);
    void CmdCaptureConfig(const Head& head, eTimeMachineCaptureMode mode);
    void CmdSuspendQueue(const Head& head, u16 on);
    void CmdPTSRangeGet(const Head& head, u64& oldest, u64& newest);
    void CmdLockLTM(const Head& head, bool lock);
    void CmdSlaveCameraProcessingConfig(const Head& head, eTimeMachineSlaveCamProcMode mode);
    void CmdBracketingTuningSet(const Head& head, const sCIspBracketingTuningInfo* tuning);
    void CmdPDEEnable(const Head& head, bool enable, bool);

    const std::size_t depthMax_;
    std::array<std::optional<eGeneralProcessingType>, MAX_GENERAL_PROCESS_SESSIONS> genProcSession;
    std::array<HostRequest, 8> hostRequests_; ///< as many as the controller takes; the oldest first
    std::size_t hostRequestsWaiting_ = 0;
    TaskTimer hostRequestsTimer_;
};
