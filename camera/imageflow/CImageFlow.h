#pragma once
// Owns the camera's filter graph: the filters, every channel's pipes and pools, and their bindings.
// This base has what all generations of the hardware share. The controller calls, in this order:
//
//   CreateProcessBackEnd, Setup, SetupAE, SetupAWB
//     SetupHardware, GetSensorInfo, Init, WaitHardware, BindICMotionCapture      for each channel
//       ChannelSetup, BindDynamicBufferPool, Bind, BindInput
//         Start; MakeFlowConnection, StreamingModeSet, ChannelStart ... ChannelStop; Stop
//       Unbind, ChannelTearDown
//     TeardownHardware, DeInit
//   TearDown, DeleteProcessBackEnd
//
// Not thread-safe, except that two tasks may set up different channels at once. What fails here
// stops the firmware, unless an operation says otherwise.

#include "camera/imageflow/Graph.h"
#include "camera/imageflow/pool_ids.h"
#include "camera/records/capture/messages.h"
#include "pellum/make.h"

namespace isp {
class Stock;
}

class CAEVemra;
class CAFVemra;
class CAICamProcKesto1;
class CAWBVemra;
class CAlgoControlBESProc;
class CAlgoControlBayerProc;
class CAlgoControlFEStat;
class CAlgoControlFiske;
class CAlgoControlNoiClrProc;
class CBufferPoolDynamicManager;
class CDPCVemraDorn;
class CDcnAttnFiske;
class CFDDcnProcFiske;
class CFEStatFiske;
class CICBase;
class CIspEngineAgentFiske;
class CKeypointFiske;
class CLSC2;
class CLTMFiske;
class CLensControllerFiske;
class CMotionCaptureZeph;
class CPDAF;
class CPDEProc;
class CSyncSink;
class CTimeMachineDorn;
class CToneCurve;
class CVideoFlowFiske;
class CVioProcFiske;
class FOD;

/// Pipes of the controller's.
enum eCImageFlowInput : std::uint32_t {
    CIMAGEFLOW_INPUT_REPROCESS = 0,
    CIMAGEFLOW_INPUT_OFFLINE_FD = 1,
    CIMAGEFLOW_INPUT_USER_AGENT = 2,
    CIMAGEFLOW_INPUT_GENERAL_PROCESS = 3,
    CIMAGEFLOW_INPUT_USER_AGENT_GP = 4,
    CIMAGEFLOW_INPUT_OFFLINE_FDDCN = 5,
};

enum eImageFlowConnectionType : std::uint32_t {
    IMAGEFLOW_CONNECTION_PLAIN = 0,
    IMAGEFLOW_CONNECTION_PARTNER_HDR = 1, ///< the partner's filter gathers the HDR statistics
    IMAGEFLOW_CONNECTION_PARTNER_AWB = 2, ///< white balance sees the partner's statistics, too
    IMAGEFLOW_CONNECTION_SINGLE = 3,
    IMAGEFLOW_CONNECTION_SINGLE_HITH = 4,
};

enum eImageFlowStreamingMode : std::uint32_t {
    IMAGEFLOW_STREAMING_OTF = 0,
    IMAGEFLOW_STREAMING_DMA = 1, ///< frames go through memory, statistics are taken on the fly
    IMAGEFLOW_STREAMING_M2M = 3, ///< statistics are taken from memory as well
};

enum eLocalRawPool : std::int32_t { RAW_POOL_OWN = -1, RAW_POOL_COMMON = 0 };

/// Bits of the option of FDEnable() and FDDisable().
enum eFDOption : std::uint32_t { FD_OPTION_HARDWARE = 1, FD_OPTION_DEPTH = 2 };

/// The filters that serve all channels. Null before CreateProcessBackEnd(), but for the sink.
struct sImageFlowBackEnd {
    CSyncSink* hSink;
    CTimeMachineDorn* hTimeMachine;
    CPDAF* hPDAF;
    CVideoFlowFiske *mpVideoFlow, *mpStillFlow;
    CAlgoControlFiske* mpAlgoControl;
    CAlgoControlBayerProc* hBayerProc;
    CAlgoControlNoiClrProc* hNoiClrProc;
    CAlgoControlBESProc* hBESProc;
    CIspEngineAgentFiske* hUserAgent;
    CKeypointFiske* hKeypoint;
    CFDDcnProcFiske* hFDDcnProc;
    CDcnAttnFiske* hADDcnProc;
    CAICamProcKesto1* hAICamProc;
    CVioProcFiske* hVioProc;
    CPDEProc* hPDEProc;
    FOD* hFOD;
};

struct sImageFlowChDescr {
    CICBase* hIC;
    CAEVemra* hAE;
    CAFVemra* hAF;
    CAWBVemra* hAWB; ///< the infrared camera has none
    CLSC2* hLSC;
    CLTMFiske* hLTM;
    CToneCurve* hGammaCurve;
    CDPCVemraDorn* hDpc;

    // From GetSensorInfo().
    bool sensorPresent, focusCapable, sensorInfoA, sensorInfoB;
    std::uint32_t sensorValue;

    std::size_t depth; ///< of most pipes and pools; 0 unless the channel is set up
    eImageFlowStreamingMode flowStreamingMode;
    bool bChannelInitialized;
    bool bStreaming;
    bool gpActive; ///< general processing
    bool bStatsM2M;
    bool QHFDEnabled, useQHFD; ///< the hardware's face detection is on; it may be
    bool aiCamBound;
    bool bCommonHRBuffer; ///< thumbnails and hue maps come from the pools of all channels
};

class CImageFlow : public CObject, protected imageflow::Nodes {
  public:
    static constexpr std::size_t rawAlignment = 64, rawCompAlignment = 128, fdAlignment = 8;
    static constexpr std::size_t qhfdSize = 4599936;
    static constexpr std::size_t rawBuffers = 12;

    CImageFlow(const char* name, CObject* parent, int priority,
               CBufferPoolDynamicManager* dynamicPoolManager, std::size_t chTot);
    ~CImageFlow() override;

    // --- filters ---
    virtual void CreateProcessBackEnd() = 0;
    virtual void DeleteProcessBackEnd() = 0;
    virtual int Setup() = 0;
    virtual int SetupAE() = 0;
    virtual int SetupAWB() = 0;
    virtual int TearDown() = 0;
    virtual int Init(std::size_t ch) = 0;
    virtual int DeInit(std::size_t ch) = 0;
    /// For what Setup() and so many Init() take. False: the host refuses it.
    virtual bool MemoryStock(isp::Stock& stock, bool setup, std::size_t channels) const = 0;
    /// Has the camera's devices looked for and started; doesn't wait for that.
    virtual int SetupHardware(std::size_t ch) = 0;
    virtual int WaitHardware(std::size_t ch) = 0;
    virtual int TeardownHardware(std::size_t ch) = 0;
    int GetSensorInfo(std::size_t ch);

    const sImageFlowBackEnd& BackEnd() const { return backEnd_; }
    const sImageFlowChDescr& ChannelGet(std::size_t ch) const { return Channel(ch); }
    CICBase* ICGet(std::size_t ch) const { return Channel(ch).hIC; }
    CAEVemra* AEGet(std::size_t ch) const { return Channel(ch).hAE; }
    CAFVemra* AFGet(std::size_t ch) const { return Channel(ch).hAF; }
    CAWBVemra* AWBGet(std::size_t ch) const { return Channel(ch).hAWB; }
    CLSC2* LSCGet(std::size_t ch) const { return Channel(ch).hLSC; }
    CVideoFlowFiske* VideoFlowGet() const { return backEnd_.mpVideoFlow; }
    CVideoFlowFiske* StillFlowGet() const { return backEnd_.mpStillFlow; }
    virtual CMotionCaptureZeph* MotionCaptureGet() const = 0;
    virtual CLensControllerFiske* LensControllerGet() const = 0;
    virtual CAlgoControlFEStat* AlgoCtrlFEStatGet(std::size_t ch) const = 0;
    virtual CFEStatFiske* FEStatGet(std::size_t ch) const = 0;
    virtual CObject* DPMGet() const { return nullptr; }
    /// Where a producer of motion samples gets its buffers and posts them.
    virtual void MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe) const = 0;

    // --- a channel's pipes and pools ---
    virtual int ChannelSetup(std::size_t ch, std::size_t depth) = 0;
    virtual int ChannelTearDown(std::size_t ch) = 0;
    /// The filter gets the pool with the next Bind(). Null empties its place.
    virtual int BindDynamicBufferPool(std::size_t ch, CImageFlowDynamicPooID poolId,
                                      CBufferPool* pool);

    // --- bindings ---
    virtual int Bind(std::size_t ch) = 0;
    /// Undoes every binding of the channel, and those of others to its pipes and pools.
    virtual int Unbind(std::size_t ch) = 0;
    virtual int BindInput(std::size_t ch, eCImageFlowInput input, CPipe* pipe);
    /// After Bind().
    int BindNotificationChannel(std::size_t ch, CPipe* pipe);
    virtual int BindICMotionCapture(std::size_t ch) = 0;
    virtual int Bind3AControlLoop(std::size_t ch);
    virtual int BindSink(std::size_t ch) = 0;
    virtual int UnbindSink(std::size_t ch) = 0;
    virtual int BindVio(std::size_t ch) = 0;
    virtual int UnbindVio(std::size_t ch) = 0;
    virtual int BindVFlowOutputVio(std::size_t ch) = 0;
    virtual int UnbindVFlowOutputVio(std::size_t ch) = 0;
    virtual int BindFEStatPrimary(std::size_t ch) = 0;
    /// With `dual`, the partner's statistics filter works on a second stream of this channel's.
    virtual int BindFEStatSecondary(std::size_t ch, bool dual, bool secondary) = 0;
    virtual int DualStatBindingReset(std::size_t ch) = 0;
    virtual int MakeFlowConnection(std::size_t ch, eImageFlowConnectionType type, bool sif2memory,
                                   bool m2m) = 0;
    virtual int RestoreDefautFlowConnection(std::size_t ch, eImageFlowConnectionType type) = 0;

    // --- detection ---
    virtual std::size_t FDBufferOutputSize(std::size_t ch) const = 0;
    virtual int FDEnable(std::size_t ch, std::uint32_t fdOption) = 0;
    virtual int FDDisable(std::size_t ch, std::uint32_t fdOption) = 0;
    virtual int FDStart(std::size_t ch, std::uint32_t fdOption) = 0;
    virtual int FDStop(std::size_t ch, std::uint32_t fdOption) = 0;
    /// 1: the neural detector finds the faces; 0: the hardware does.
    virtual int ConfigKesto(int enable, std::size_t ch) = 0;

    // --- starting and stopping ---
    virtual int Start() = 0;
    virtual int Stop() = 0;
    virtual void StreamingModeSet(std::size_t ch, eImageFlowStreamingMode mode, bool dualStatPipe,
                                  bool statsM2M) = 0;
    eImageFlowStreamingMode FlowStreamingModeGet(std::size_t ch) const {
        return Channel(ch).flowStreamingMode;
    }
    virtual int StatAlgoControlEnable(std::size_t ch, bool m2m) = 0;
    virtual int ChannelStart(std::size_t ch, eStreamingMode mode) = 0;
    /// Does nothing to a channel that isn't started.
    virtual int ChannelStop(std::size_t ch) = 0;
    virtual void ChannelPostStop(std::size_t /*ch*/) {}
    virtual int ChannelConfigHook(std::size_t /*ch*/, std::size_t /*w*/, std::size_t /*h*/) {
        return 0;
    }
    virtual int GeneralProcessStart(std::size_t ch) = 0;
    virtual int GeneralProcessStop(std::size_t ch) = 0;
    virtual int Reset(std::size_t ch);

    // --- memory for pools; whatever frees some waits until its buffers are back, and what asks for
    // some answers -1 or null when the host refuses it ---
    virtual int StatsBufferMalloc(std::size_t ch) = 0;
    virtual void LocalRawPoolSelect(std::size_t ch, eLocalRawPool pool) = 0;
    virtual int ImageCaptureLocalRawOutEnable(std::size_t ch, std::size_t stride, std::size_t width,
                                              std::size_t height, std::size_t count,
                                              bool compressed, bool still) = 0;
    /// So many at least, if it has any. The stream may run.
    virtual int ImageCaptureLocalRawOutExtend(std::size_t ch, std::size_t count) = 0;
    virtual int ImageCaptureLocalRawOutDisable(std::size_t ch) = 0;
    virtual int ImageCaptureNonImageEnable(std::size_t /*ch*/) { return 1; }
    virtual int ImageCaptureNonImageDisable(std::size_t /*ch*/) { return 1; }
    /// The temporal filter's two reference frames. Answers where the second lies.
    virtual void* CTFBufferMalloc(std::size_t ch, std::size_t size, std::size_t stride) = 0;
    virtual void* CTFBufferMallocShared(std::size_t /*ch*/, std::size_t /*size*/,
                                        std::size_t /*stride*/, bool) {
        return nullptr;
    }
    virtual int CTFBufferFree(std::size_t ch) = 0;
    /// Until the last channel that asked has stopped.
    virtual int RequestMBNRBuffers(std::size_t ch, std::size_t imgWidth, std::size_t imgHeight) = 0;
    /// Likewise, and for images of one size and format, as cameras share the buffers. Also -1 for a
    /// pyramid that the hardware can't make.
    virtual int RequestAuxsclPYRBuffers(std::size_t ch, std::size_t imgWidth, std::size_t imgHeight,
                                        bool uv, std::uint32_t numberOfLevels, int format,
                                        bool = false) = 0;
    /// All that a channel has been given for a start that doesn't come.
    virtual void ChannelBuffersReturn(std::size_t ch) = 0;
    virtual int AllocatePDEBuffers() = 0;
    virtual void PDEBuffersFree() {}
    void EnableCommonHRBuffer(std::size_t ch, bool enable) { Channel(ch).bCommonHRBuffer = enable; }
    virtual void ThumbnailBufCountSet(std::size_t ch, std::size_t count) = 0;
    /// Thumbnails and hue maps for highlight recovery.
    virtual int AllocateBufForSifr(std::size_t ch, std::size_t width, std::size_t height) = 0;
    virtual void ReleaseBufForSifr(std::size_t ch) = 0;
    std::size_t GetDepthMetaDataBufferSize(std::size_t /*ch*/) const { return 1480; }

    using CObject::Info;
    int Info() const override;

  protected:
    sImageFlowChDescr& Channel(std::size_t ch) const {
        PELLUM_CHECK(PRE, ch < chTot_);
        return chDescr_[ch];
    }
    imageflow::Node NodeGet(std::size_t ch, eImageFlowFilter filter) const override;
    /// Which rows of the tables count for a channel.
    virtual imageflow::Features FeaturesGet(std::size_t ch) const;
    void ChannelSetupCommon(std::size_t ch, std::size_t depth, bool bExtraToneCurveBuffer);
    void ChannelTearDownCommon(std::size_t ch);
    int InfoHandle(const char* format, const CObject* object) const;

    /// A child of the flow's. `check` is what the firmware stops with when there is no room.
    template <typename Object, typename... Arguments>
    void Create(Object*& handle, const char* check, const char* name, Arguments... arguments) {
        handle = pellum::create<Object>(check, name, this, arguments...);
    }
    /// Stops and deletes those that exist.
    template <typename... Filters>
    static void Dispose(Filters*&... handles) {
        ((handles != nullptr ? handles->Stop() : 0, delete std::exchange(handles, nullptr)), ...);
    }
    /// The flow's name with something behind it; lives until the end of the statement.
    struct Name {
        char text[nameSize];
        operator const char*() const { return text; }
    };
    Name Named(const char* suffix) const;
    Name Named(const char* suffix, std::size_t number) const;

    const std::size_t chTot_;
    const int priority_; ///< most filters' are relative to it
    sImageFlowBackEnd backEnd_ = {};
    imageflow::Graph graph_;

    // Shared by all image flows.
    static inline PELLUMMUTEX mutex = 0; ///< for what the set-up of two channels has in common
    static inline std::uint32_t channelSetupCnt = 0;

  private:
    const HeapArray<sImageFlowChDescr> chDescr_;
};
