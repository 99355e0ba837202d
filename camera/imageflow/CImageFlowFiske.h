/*
 * Joins the filters of the camera channels into pipelines, gives their pools memory, and starts
 * and stops them. Bindings go through graph_, mostly by carrying out tables, while pools are
 * created empty and get PoolMemory when a stream or a request needs it. What belongs to one
 * channel sits in a sImageFlowChDescrFiske behind Fiske(); what channels share sits in Common,
 * which has to exist before CommonGet() is used, or in the SharedPool members. Shared memory is
 * freed once a mask, a counter or the streaming flags show that nobody else uses it, so each
 * request needs its matching release. A refusal of memory is logged and returned as -1, and the
 * other channels go on.
 */
#pragma once
// The image flow of this generation: channels 0 and 1 are the rear cameras, 2 is the front colour
// camera and 3 the infrared one. What the operations mean is said in CImageFlow.h; what they create
// and bind stands in pipes.h, pools.h and wires.h.

#include "camera/imageflow/CImageFlow.h"
#include "camera/imageflow/PoolMemory.h"
#include "camera/records/channels.h"

class CBlurM;
class CImageCaptureFiskeDualFront;
class CImageCaptureFiskeDualPrime;
class CImageCaptureWrapper;
class CIspEngineClientFiske;
class CVisionResizeFiske;

/// The pools that all channels share.
enum eImageFlowBuffPool : std::uint8_t {
    BUFFPOOL_TM_META = 0,
    BUFFPOOL_DPC_STAT = 1,
    BUFFPOOL_RGBHIST = 2,
    BUFFPOOL_STATIC_DPC = 3,
    BUFFPOOL_THUMBNAIL = 5,
    BUFFPOOL_HUEMAP = 6,
    FISKEBUFFPOOL_PDE = 7,
    FISKEBUFFPOOL_DOWNSCALE_RAW = 8,
    FISKEBUFFPOOL_HPP = 9,
    FISKEBUFFPOOL_ALGO_BUF = 10,
    FISKEBUFFPOOL_IR_PDE = 11,
    FISKEBUFFPOOL_VISSDET_KEY = 12,
    FISKEBUFFPOOL_SBS_LOW = 13,
    FISKEBUFFPOOL_SBS_HIGH = 14,
    FISKEBUFFPOOL_AUXSCL_PYR_Y = 16,
    FISKEBUFFPOOL_AUXSCL_PYR_UV = 17,
    FISKEBUFFPOOL_PDE_INTERNAL = 18,
    // One past the highest index, so 19. The values 4 and 15 have no name, so arrays of this
    // length have slots there that a loop must allow for.
    FISKEBUFFPOOL_TOT
};

// The values count from 0 without gaps because PreviewOutputStrideGet() uses them as an index into
// its list of pool slots. A new scaler needs an entry there, too.
enum ePreviewScaler : std::uint32_t { PREVIEW_SCALER_0, PREVIEW_SCALER_1, PREVIEW_SCALER_YCC };

// Multiplied with CImageFlow::rawBuffers, this is the largest number of frames that a shared raw
// pool accepts.
inline constexpr std::size_t MAX_CH_PER_COMMON_RAW_POOL = 3;

// What this generation adds to the general descriptor behind Channel(): the channel's filters, the
// routing of its statistics, and the memory of pools that serve this channel alone.
struct sImageFlowChDescrFiske {
    CFEStatFiske* hFEStat;
    CVisionResizeFiske* hVisionRes;
    CAlgoControlFEStat* hAlgoCtrlFEStat;
    CIspEngineClientFiske* pIspEngClient;
    CBlurM* hBlurM; ///< only on request at the boot

    // BindFEStatSecondary() sets both together. While bUseDualStatPipe is set, the partner's
    // statistics filter works for this channel, so the stream buffers of a start and a stop
    // include the partner's statistics memory.
    bool bUseDualStatPipe, bSecondaryStatPipe;
    // The type that MakeFlowConnection() carried out last. RestoreDefautFlowConnection() doesn't
    // write it, so it doesn't tell whether that connection still stands.
    eImageFlowConnectionType connectionType;
    // Read when raw frames are enabled or extended, and put back to RAW_POOL_OWN when they are
    // disabled, so that a choice lasts for one stream.
    eLocalRawPool localRawPool = RAW_POOL_OWN;

    // StreamBuffersFree() frees the first three and CTFBufferFree() the last.
    imageflow::PoolMemory statsOutputBuffer, hithOutputBuffer, hithOutputBufferStill, ctfRefBuffer;
    // Filled only when the channel doesn't use the shared raw pool, or can't use the shared
    // thumbnails and hue maps. ImageCaptureLocalRawOutDisable() frees the raw frames and
    // ReleaseBufForSifr() the other two.
    imageflow::PoolMemory icRawBufferOut, icStillRawBufferOut, thumbnailBuffer, hueMapBuffer;
};

class CImageFlowFiske : public CImageFlow {
  public:
    CImageFlowFiske(const char* name, CObject* parent, int priority,
                    CBufferPoolDynamicManager* dynamicPoolManager, std::size_t chTot);
    ~CImageFlowFiske() override;

    // --- filters: CImageFlowFiske.cpp ---
    void CreateProcessBackEnd() override;
    void DeleteProcessBackEnd() override;
    int Setup() override;
    int SetupAE() override;
    int SetupAWB() override;
    int TearDown() override;
    int Init(std::size_t ch) override;
    int DeInit(std::size_t ch) override;
    bool MemoryStock(isp::Stock& stock, bool setup, std::size_t channels) const override;
    int SetupHardware(std::size_t ch) override;
    int WaitHardware(std::size_t ch) override;
    int TeardownHardware(std::size_t ch) override;
    // Null at first, as is the lens controller below, so whoever asks early has to allow for that.
    CMotionCaptureZeph* MotionCaptureGet() const override { return hMotionCapture_; }
    CLensControllerFiske* LensControllerGet() const override { return hLensController_; }
    CAlgoControlFEStat* AlgoCtrlFEStatGet(std::size_t ch) const override {
        return Fiske(ch).hAlgoCtrlFEStat;
    }
    CFEStatFiske* FEStatGet(std::size_t ch) const override { return Fiske(ch).hFEStat; }
    // A read-only view of the descriptor that the private Fiske() lets this class change.
    const sImageFlowChDescrFiske& FiskeChannelGet(std::size_t ch) const { return Fiske(ch); }
    void MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe) const override;

    // --- a channel's pipes and pools: CImageFlowFiskeChannel.cpp ---
    int ChannelSetup(std::size_t ch, std::size_t depth) override;
    int ChannelTearDown(std::size_t ch) override;
    int BindDynamicBufferPool(std::size_t ch, CImageFlowDynamicPooID poolId,
                              CBufferPool* pool) override;

    // --- bindings: CImageFlowFiskeBind.cpp ---
    int Bind(std::size_t ch) override;
    int Unbind(std::size_t ch) override;
    int BindInput(std::size_t ch, eCImageFlowInput input, CPipe* pipe) override;
    int BindICMotionCapture(std::size_t ch) override;
    int Bind3AControlLoop(std::size_t ch) override;
    int BindSink(std::size_t ch) override;
    int UnbindSink(std::size_t ch) override;
    int BindVio(std::size_t ch) override;
    int UnbindVio(std::size_t ch) override;
    int BindVFlowOutputVio(std::size_t ch) override;
    int UnbindVFlowOutputVio(std::size_t ch) override;
    int BindFEStatPrimary(std::size_t ch) override;
    int BindFEStatSecondary(std::size_t ch, bool dual, bool secondary) override;
    int DualStatBindingReset(std::size_t ch) override;
    int MakeFlowConnection(std::size_t ch, eImageFlowConnectionType type, bool sif2memory,
                           bool m2m) override;
    int RestoreDefautFlowConnection(std::size_t ch, eImageFlowConnectionType type) override;
    int BindFE(std::size_t ch);
    int BindToneCurve(std::size_t ch);
    int UnbindToneCurve(std::size_t ch);
    int BindLTM(std::size_t ch);
    int UnbindLTM(std::size_t ch);
    int BindDpc(std::size_t ch);
    int UnbindDpc(std::size_t ch);
    int BindVision(std::size_t ch);
    int BindBlurM(std::size_t ch);
    int BindAiCam(std::size_t ch);
    int UnbindAiCam(std::size_t ch);

    // --- detection: CImageFlowFiskeBind.cpp ---
    std::size_t FDBufferOutputSize(std::size_t ch) const override;
    int FDEnable(std::size_t ch, std::uint32_t fdOption) override;
    int FDDisable(std::size_t ch, std::uint32_t fdOption) override;
    int FDStart(std::size_t ch, std::uint32_t fdOption) override;
    int FDStop(std::size_t ch, std::uint32_t fdOption) override;
    int ConfigKesto(int enable, std::size_t ch) override;

    // --- starting and stopping: CImageFlowFiskeStreaming.cpp ---
    int Start() override;
    int Stop() override;
    void StreamingModeSet(std::size_t ch, eImageFlowStreamingMode mode, bool dualStatPipe,
                          bool statsM2M) override;
    int StatAlgoControlEnable(std::size_t ch, bool m2m) override;
    int ChannelStart(std::size_t ch, eStreamingMode mode) override;
    int ChannelStop(std::size_t ch) override;
    int GeneralProcessStart(std::size_t ch) override;
    int GeneralProcessStop(std::size_t ch) override;
    int Reset(std::size_t ch) override;

    // --- memory for pools: CImageFlowFiskeBuffers.cpp ---
    int StatsBufferMalloc(std::size_t ch) override;
    // Has to come before ImageCaptureLocalRawOutEnable(), which acts on the choice. No memory
    // moves here.
    void LocalRawPoolSelect(std::size_t ch, eLocalRawPool pool) override;
    int ImageCaptureLocalRawOutEnable(std::size_t ch, std::size_t stride, std::size_t width,
                                      std::size_t height, std::size_t count, bool compressed,
                                      bool still) override;
    // Only ever adds frames. A count that is already covered, or a channel without raw frames,
    // changes nothing and gives 0.
    int ImageCaptureLocalRawOutExtend(std::size_t ch, std::size_t count) override;
    int ImageCaptureLocalRawOutDisable(std::size_t ch) override;
    // Answers with the last block of the new memory, or with null when the host refused it, and
    // not with an error code.
    void* CTFBufferMalloc(std::size_t ch, std::size_t size, std::size_t stride) override;
    int CTFBufferFree(std::size_t ch) override;
    int RequestMBNRBuffers(std::size_t ch, std::size_t imgWidth, std::size_t imgHeight) override;
    // With uv false only the luma pyramid gets memory. The trailing bool has no effect here.
    int RequestAuxsclPYRBuffers(std::size_t ch, std::size_t imgWidth, std::size_t imgHeight,
                                bool uv, std::uint32_t numberOfLevels, int format,
                                bool = false) override;
    void ChannelBuffersReturn(std::size_t ch) override;
    int AllocatePDEBuffers() override;
    // The count is kept in Common and so holds for all channels; ch is ignored.
    // AllocateBufForSifr() reads it and has to be called afterwards.
    void ThumbnailBufCountSet(std::size_t ch, std::size_t count) override;
    int AllocateBufForSifr(std::size_t ch, std::size_t width, std::size_t height) override;
    void ReleaseBufForSifr(std::size_t ch) override;
    std::size_t PreviewOutputStrideGet(std::size_t ch, ePreviewScaler scaler) const;

    /// How many milliseconds the capture filter gets to stop, for a frame time in microseconds.
    static int CaptureStopLimit(float frameTime);

    using CObject::Info;
    int Info() const override;

  private:
    using Filters = std::initializer_list<eImageFlowFilter>;
    static constexpr int stopLimit = 1500; ///< milliseconds for a filter to stop a channel

    /// What lives from Setup() to TearDown().
    struct Common {
        CBufferPool *motionCapturePool, *motionCaptureInPool;
        CPipe* motionCaptureInPipe;
        // Holds two outputs for each camera channel. The entry at CMOTIONCAPTURE_OUTPUT_0 plus the
        // channel goes to the capture filter, the one at CMOTIONCAPTURE_OUTPUT_LC0 plus the
        // channel to the lens controller.
        CPipe* motionCaptureOutuPipe[2 * ISP_CAMERA_CHANNEL_TOT];
        // This array and the next share eImageFlowBuffPool as their index: memory[i] is what
        // buffPools[i] hands out, and the two must stay in step.
        CBufferPool* buffPools[FISKEBUFFPOOL_TOT];
        imageflow::PoolMemory memory[FISKEBUFFPOOL_TOT];
        std::size_t thumbnailBufCount;
    };
    /// A pool outside the tables, with its memory.
    struct SharedPool {
        // Freeing the memory leaves this pointer as it is, so the same pool can be filled again
        // for a later stream.
        CBufferPool* pool;
        imageflow::PoolMemory memory;
    };

    /// The channel whose statistics filter this one may borrow.
    static std::size_t Partner(std::size_t ch) {
        // Not symmetric: the wide camera has the tele camera as its partner, and every other
        // channel has the wide one. For channel 2 that gives the wide camera, whose own partner is
        // still the tele camera.
        return ch == WIDE_CAM_CH ? TELE_CAM_CH : WIDE_CAM_CH;
    }
    static bool HasInfraredCamera();
    static bool HasPool(eImageFlowBuffPool index);
    // The array is const but its elements aren't, so even const methods can change a descriptor
    // through this reference.
    sImageFlowChDescrFiske& Fiske(std::size_t ch) const {
        PELLUM_CHECK(PRE, ch < chTot_);
        return chDescrFiske_[ch];
    }
    // The check fails while descrCommon_ is null, so whatever goes through here, the motion pipes
    // in Bind() included, is limited to the time between Setup() and TearDown().
    Common& CommonGet() const {
        PELLUM_CHECK(PRE, descrCommon_);
        return *descrCommon_;
    }
    imageflow::Node NodeGet(std::size_t ch, eImageFlowFilter filter) const override;
    imageflow::Features FeaturesGet(std::size_t ch) const override;

    CImageCaptureWrapper& Wrapper(std::size_t ch) const;
    void AdoptCameras(CImageCaptureWrapper& wrapper, std::size_t firstChannel);
    void SetupMotion();
    void TearDownMotion();
    void SetupPools();
    void NoteInMemoryDump(std::size_t ch) const;

    void CreateBlurFilter(std::size_t ch);
    void JoinSharedPools(std::size_t ch);
    void LeaveSharedPools();
    // The tele and the front colour camera use pipe 1, the others pipe 0. The wide camera and its
    // partner therefore never get the same one.
    static std::uint8_t StatsPipeOf(std::size_t ch) {
        return ch == TELE_CAM_CH || ch == RGB_CAM_CH ? 1 : 0;
    }
    void ShareStatistics(std::size_t ch);

    void StartAll(std::size_t ch, Filters filters) const;
    void StopAll(std::size_t ch, Filters filters) const;
    void StartAlgoControl(std::size_t ch) const;
    void StreamEnd(std::size_t ch, bool begun);
    void StopFilters(std::size_t ch, bool begun);
    void HostPicturesAwait(std::size_t ch) const;

    // Fills one of the pools in Common and tells whether the host granted the memory. It treats
    // the pool as a CBufferPoolStatic; for discrete pools there is ProvideOrLog().
    bool Provide(eImageFlowBuffPool index, const imageflow::MemorySource& source, std::size_t count,
                 const imageflow::Planes& planes);
    int ProvideOrLog(eImageFlowBuffPool index, const imageflow::MemorySource& source,
                     std::size_t count, const imageflow::Planes& planes, const char* name);
    int Granted(std::size_t ch, bool ok, const char* buffers) const;
    int StreamBuffersMalloc(std::size_t ch);
    void StreamBuffersFree(std::size_t ch);
    int HITHBufferMalloc(std::size_t ch);
    // The member pointer picks the field of the capture configuration that holds the wanted size,
    // so that one method serves both focus pixels and focus statistics.
    int FocusPixelBufferMalloc(std::size_t ch, SharedPool& shared,
                               std::uint64_t sCICConfigurationGet::*size,
                               const imageflow::MemorySource& source, const char* name);
    /// Takes back the requests of the channels in the mask, and frees what nobody else has asked
    /// for.
    void ReleaseNoiseBuffers(std::uint64_t channels);
    void ReleasePyramidBuffers(std::uint64_t channels);
    // Takes a mask and not a channel number, so that one call can speak for several channels:
    // channels 0 and 2 together are 1 | 4 = 5.
    void ReleaseRequestedBuffers(std::uint64_t channels) {
        ReleaseNoiseBuffers(channels);
        ReleasePyramidBuffers(channels);
    }
    int AllocateFDMapPool();
    void FreeFDMapPool();

    const HeapArray<sImageFlowChDescrFiske> chDescrFiske_;
    Common* descrCommon_ = nullptr;

    CMotionCaptureZeph* hMotionCapture_ = nullptr;
    CLensControllerFiske* hLensController_ = nullptr;
    CImageCaptureFiskeDualPrime* hICDualPrime_ = nullptr;
    CImageCaptureFiskeDualFront* hICDualFront_ = nullptr;
    CAFVemra* hAFDualPrime_ = nullptr;
    CAEVemra *hAEBCAM_ = nullptr, *hAEFCAMRGB_ = nullptr, *hAEFCAMIR_ = nullptr;
    CAWBVemra *hAWBBCAM_ = nullptr, *hAWBFCAMRGB_ = nullptr;

    // StreamBuffersFree() keeps the focus buffers while this is above 0, so the count has to be
    // lowered before the last channel's buffers are freed.
    std::size_t chStartedCount_ = 0;
    /// A bit for each channel that has asked for these buffers.
    std::uint64_t mbnrBufReqdBitMask_ = 0, pyramidBufReqdBitMask_ = 0;
    // Indexed with the bool that says whether frames are for stills, so false gives the first and
    // true the second.
    SharedPool commonRaw_[2] = {}; ///< for previews, for stills

    // These exist while a channel is set up.
    SharedPool icFPCBuffers_ = {}, icAFEBuffers_ = {};
    // Static like the count below: all objects of this class fill and free the same face maps.
    static SharedPool fdMap;
    // Counts the channels whose QHFDEnabled is set. The step from 0 to 1 allocates the maps and
    // the step back to 0 frees them.
    static inline std::uint32_t fdActiveCnt = 0;
};
