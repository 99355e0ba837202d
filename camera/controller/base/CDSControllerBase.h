#pragma once
// The camera's controller as far as it is the same in every generation of the chip: it keeps a
// descriptor for each channel, sets channels up, configures their sensors, pools and 3A filters,
// and runs their commands. CDSControllerCresk and CDSControllerFiske add the hardware's side.
//
// Not thread-safe: everything runs on the task of CDualStreamControllerBase, except that two
// workers may set up different channels at once. An int result is 0 for success; an operation that
// the host's input can fail answers -1 before it has changed anything.
//
// Members are public for the handlers in commands/.

#include "camera/controller/CameraGroups.h"
#include "camera/controller/CommandGate.h"
#include "camera/controller/base/zoom_limits.h"
#include "camera/controller/channel_info.h"
#include "camera/controller/helpers.h"
#include "camera/records/notification.h"

#include <span>

namespace camera {
struct PlaneLayout;
}
namespace isp {
class Stock;
}

class CAlgoControl;
class CBufferPoolDynamicDummy;
class CBufferPoolDynamicManager;
class CFlowBase;
class CImageFlow;
class CLensController;
class CMotionCaptureZeph;
class CPDAF;
class CSMBusController;
class CSensorTuningParam;
class CServices;
class CSystemConfigurator;
class CTimeMachine;
class HostBlock;
struct pellumInterProcMsgBuff;

/// How often a stage of the pipeline runs: on the pattern's positions, within the period.
struct sDSCProcessingDutyCycleConfig {
    std::uint16_t slot;
    std::uint32_t pattern, period;
};

class CDSControllerBase : public CObject {
  public:
    using Channel = sDSCChannelInfo;

    // What the host's buffers have to be like.
    static constexpr std::size_t minBufferCount = 2, maxBufferCount = 16;
    static constexpr std::size_t outputAlignment = 64, outputStrideDivider = 64;
    static constexpr std::size_t rawAlignment = 64, rawStrideDivider = 64;
    static constexpr std::size_t metaDataAlignment = 64, metaDataStrideDivider = 1;
    static constexpr std::size_t fdDataAlignment = 64, fdDataStrideDivider = 1;
    static constexpr std::uint32_t fifoDepth = 3; ///< of a channel's pipes
    static constexpr std::uint16_t invalidFrameRate = 0xFFFF;
    static constexpr std::uint16_t previewSlot = 17; ///< in the decimation's tables
    /// In the dark a frame may last as long as so many usual ones, until the host sets a rate.
    static constexpr std::uint16_t framesInLongest = 2;

    CDSControllerBase(const char* name, CObject* parent, bool sharedCached,
                      CBufferPoolDynamicManager* hPoolMan, std::size_t chTot, bool printEnable,
                      bool pipelineFrequencyFixed);
    ~CDSControllerBase() override;

    using CObject::Info;
    int Info() const override;
    /// Only while the host has enabled it.
    [[gnu::format(printf, 2, 3)]] int Print(const char* format, ...) const;
    /// Logs why something that the host has asked for can't be done, and answers -1.
    int Refuse(const Channel& chDescr, const char* reason) const;

    std::span<Channel> Channels() { return {channelInfo.get(), chTot}; }
    std::span<const Channel> Channels() const { return {channelInfo.get(), chTot}; }
    /// The tuning of the channel's sensor, or the default.
    CSensorTuningParam& Tuning(std::size_t ch) const;
    /// Null, with a line in the log, when the board hasn't got it.
    CSMBusController* BusGet(std::size_t bus) const;

    // --- the camera as a whole: CDSControllerBase.cpp ---
    virtual void Reset() = 0;
    virtual void Resume() = 0;
    /// Builds the graph's back end at the first start, and takes it apart at the last stop.
    int Setup(std::uint32_t channelMask);
    int TearDown(std::uint32_t channelMask);
    virtual int Start() = 0;
    virtual int Stop() = 0;
    virtual void DMAInfo() const = 0;
    void MotionSuspend();
    void MotionInfo() const;
    std::uint32_t MotionInterruptGet() const;

    // --- a channel's life: channel_setup.cpp, configuration.cpp ---
    int SensorInfoUpdate(std::size_t ch);
    bool SensorAvailable(std::size_t ch) const;
    /// For what Setup() and as many channels can't do without. False: the host refuses it.
    bool MemoryStock(isp::Stock& stock, bool setup, std::size_t channels) const;
    int HardwareSetup(std::size_t ch); ///< begins to start its devices
    virtual int ChannelSetup(std::size_t ch) = 0;
    virtual int ChannelTearDown(std::size_t ch) = 0;
    virtual int ChannelStart(std::size_t ch) = 0;
    virtual int ChannelStop(std::size_t ch, bool standby) = 0;
    /// Selects a configuration and puts crops and outputs back to the whole frame.
    virtual int ChannelReset(std::size_t ch, std::uint32_t configNum);
    virtual int ChannelConfigSelect(std::size_t ch, std::uint32_t configNum, bool isContextSwitch,
                                    eContextSwitchConfiguration contextSwitchConfiguration);

    /// From the next configuration on; camera::no_override leaves it to the sensor's tuning.
    int StreamingModeForce(Channel& chDescr, std::uint32_t mode);
    /// Asks for the clock that the streams need.
    virtual void PipelineFrequencyRequest(const Channel& chDescr) = 0;

    int NotificationPipeInstall(std::size_t ch, CPipe* pipe);
    int NotificationAckProcess(std::size_t ch, std::uint32_t notification);
    virtual int ContextSwitchNotificaiton(std::size_t ch, const sContextSwitchParams* params) = 0;

    // --- commands: dispatch.cpp, set_files.cpp ---
    /// The channels that have to run a command; none when it can't be routed.
    std::size_t MultiChannelCommandCheck(const sCIspControllerCmdHdrCh* pChHdr,
                                         std::span<std::size_t, MAX_CH_PER_SYNCGROUP> channels);
    /// The command has passed a CommandGate. Each generation runs its own and hands the others
    /// down.
    virtual int ChannelCommand(uCIspCmd* cmd, std::uint32_t insize, std::uint32_t* outsize,
                               std::uint32_t* status, bool fromSetFile);
    int SetFileLoad(Channel& chDescr, std::uint32_t address, std::uint32_t size);
    virtual int PropertyWrite(std::size_t ch, std::uint32_t property, std::uint32_t value) = 0;
    virtual int PropertyRead(std::size_t ch, std::uint32_t property, std::uint32_t* value) = 0;

    // --- the host's buffers: buffers.cpp ---
    static int BuffersToHost(void*, const pellumInterProcMsgBuff*) { return 0; }
    /// Whether the pool is there, and has none of the host's buffers.
    bool PoolIsIdle(const Channel& chDescr, std::size_t pool) const;
    static void PoolConfigure(CBufferPoolDynamic& pool, std::size_t size, std::size_t stride);
    static void PoolConfigure(CBufferPoolDynamic& pool, const camera::PlaneLayout& layout);
    int BufferOutputConfigure(Channel& chDescr, const sCIspCmdChOutputConfigSet& config,
                              eBackEndOutput output);
    int BufferPoolConfig(Channel& chDescr, const sCIspCmdChBufferPoolInfoSet& info);
    /// Answers how many it has written.
    std::uint32_t BufferPoolInfoGet(const Channel& chDescr,
                                    std::span<sCIspCmdChBufferPoolInfoGet::Pool> pools) const;
    void BufferRecycleStart(Channel& chDescr);
    void BufferRecycleStop(Channel& chDescr);
    /// -1 when the filters still hold some; the others have gone back.
    int BufferReturn(Channel& chDescr);
    void BufferPoolReturn(Channel& chDescr, std::size_t pool);
    std::size_t LocalStreamingBufferCountGet(const Channel& chDescr, bool synchronized) const;
    /// The raw buffers that a stream needs whose history keeps so many frames.
    std::size_t LocalStreamingBufferCountGet(const Channel& chDescr, bool synchronized,
                                             std::size_t kept) const;
    /// How many of them a fast stream has for comfort.
    static std::size_t SpareStreamingBuffers(const Channel& chDescr);
    /// Makes room for a longer history in a stream that may run.
    int HistoryExtend(const Channel& chDescr, std::size_t depth);
    std::uint32_t MetaDataBufferSize(const Channel& chDescr) const;

    // --- outputs: the generation programs them ---
    virtual int OutputConfigSet(Channel& chDescr) = 0;
    virtual int OutputCropSet(Channel& chDescr, eBackEndOutput output) = 0;
    /// Without memory for its buffers the pyramid stays as it is. They come with the stream's
    /// start, or now if that has been.
    int PyramidSet(Channel& chDescr, bool enable, std::uint8_t chroma, std::uint8_t levels);

    // --- raw frames from the host: reprocessing.cpp ---
    virtual int RawReprocessEnable(std::size_t ch, bool enable) = 0;
    /// Takes over what the frame's metadata say about it.
    virtual int RawReprocessConfigurationUpdate(Channel& chDescr, const HostBlock& meta,
                                                bool force) = 0;
    /// Replays the lens positions and the motion that were recorded with a frame.
    void RawReprocessMetadataProcess(const HostBlock& meta);

    // --- exposure.cpp ---
    std::uint32_t GetAEMaxGain(const Channel& chDescr, std::uint32_t configNum) const;
    int AEMinMaxFrameRateSet(Channel& chDescr, std::uint16_t fps, bool isMax);
    /// As the selected configuration needs it. What the host has set besides stays.
    void MainFlashLimit(const Channel& chDescr);
    /// A clock that was chosen while the sensor streamed counts from its next start on.
    int PixelClockFollow(Channel& chDescr);
    std::uint16_t AEMinMaxFrameRateGet(const Channel& chDescr, bool isMax) const;
    int AEEnable(std::size_t ch, bool on);

    // --- white_balance.cpp ---
    int AWBEnable(std::size_t ch, bool on);
    int AWBSuspend(std::size_t ch, bool suspend);
    /// False when the module has no absolute calibration.
    bool GetAbsColorCalBias(const Channel& chDescr, const sCICHwInfo& hw,
                            sCIspColorCalRatios& bias) const;

    // --- focus_and_tone.cpp ---
    int AFEnable(std::size_t, bool) { return 0; }
    /// Tells the focus filter whether the command that follows is for its whole group.
    int AFTriggerSet(const sCIspCmdDestination& dest);
    int AFOneShot(std::size_t ch);
    int AFPeakTrackingEnable(std::size_t ch, bool on);
    int AFPeakTrackingStart(std::size_t ch, std::uint32_t first, std::uint32_t second);
    int AFFocusModeSet(std::size_t ch, std::uint16_t mode);
    int AFFocusModeGet(std::size_t ch, std::uint16_t* mode);
    int AFOverrideFocusPos(std::size_t ch, std::uint16_t position);
    int ToneCurveEnable(std::size_t ch, bool on);
    int ToneCurveHold(Channel& chDescr, bool hold);
    int LTMRun(const Channel& chDescr, bool on);
    int LTMRGBToneCurveEnable(std::size_t ch, bool on);
    /// True when it is not valid.
    static bool WindowParamsValidate(const sCIspRectNormalized& window);

    // --- face_detection.cpp ---
    int FDEnable(Channel& chDescr);
    int FDStart(Channel& chDescr);
    int FDStop(Channel& chDescr);
    int FDDisable(Channel& chDescr);
    int FDEnd(Channel& chDescr); ///< stops and disables it
    int FDInputSizeConfig(Channel& chDescr);

    // --- several cameras at once: multi_camera.cpp ---
    virtual int EnableMultiCamSession(bool enable, const sCIspCmdMultiCamSessionCreate* create);
    virtual void SetMultiCamBit(std::size_t ch, std::uint32_t mask, bool enable);
    virtual int ProcessMulitCamZoomCommand(sCIspCmdMultiCamZoom* command, const bool* force1x) = 0;
    virtual int ProcessMultiCamSessionStatusCommand(sCIspCmdMultiCamSessionStatus*) { return 0; }
    void DataRatesLog(std::uint32_t mask) const;
    void SyncGroupJoin(std::uint8_t group, std::uint32_t mask);
    /// Tells exposure and white balance each channel's group; null: there are none.
    int GroupsAnnounce(const std::uint8_t* table);
    /// Which cameras the pipeline, and which the history, treat as master and slaves.
    int MasterSlaveControlSet(std::uint32_t inPipeline, std::uint32_t inHistory);
    int SetStatsMaster(std::size_t ch, std::uint32_t mode);
    /// The channel runs alone from now on.
    int StepLeave(const Channel& chDescr);
    int StepEnd();                              ///< nobody runs in step any more
    bool RunsInStep(std::size_t ch) const;      ///< with another camera
    bool OthersRunInStep(std::size_t ch) const; ///< without this one
    /// The group's channels; without a group, those of its pair.
    std::uint32_t SyncGroupMask(std::size_t ch) const;
    std::uint8_t GetNumberOfChannelsInSync(std::size_t ch) const;
    void SlaveCameraFrameSkippingControl(const Channel& chDescr);
    void SetPreviewFrameRate(std::uint16_t rate);
    int DeterminePreviewScaler(Channel& chDescr);
    sRectSize GetMaxFESOutputSize() const;
    sMaxZoomFactor ComputeMaxZoomFactor(std::size_t ch) const;
    bool UseWideAsStats3AMaster() const;

    const bool pipelineFrequencyFixed, sharedCached;
    CBufferPoolDynamicManager* const hPoolMan;
    const std::size_t chTot;
    bool printEnable;
    bool suspendFails = false; ///< a test of the host's
    HeapArray<Channel> channelInfo;
    std::size_t currentCh = 0; ///< of the operation under way

    // From power-on to power-off.
    CSystemConfigurator* pSysConfigurator = nullptr;
    CImageFlow* hFlow = nullptr;
    CMotionCaptureZeph* hMotionCapture = nullptr;
    CLensController* hLensController = nullptr;
    CBufferPoolDynamicDummy* dummyPool = nullptr; ///< for memory that a command names

    // From Setup() to TearDown().
    CAlgoControl* hAlgoControl = nullptr;
    CTimeMachine* hTimeMachine = nullptr;
    CPDAF* hPDAF = nullptr;
    std::array<CFlowBase*, 2> hVideoFlow = {};

    bool groupOneShotAF = false, propFlag7 = true, propFlag8 = false, directFocusPosition = false;
    std::uint16_t previewFrameRate = invalidFrameRate;

    camera::CameraGroups groups;
    bool msSyncActive = false; ///< cameras run in step, as master and slaves: the host's last word

  protected:
    /// Once the system configurator is there.
    void CommonInitialization();
    void ChannelCommonInit(std::size_t ch);
    void FESLimitReset(Channel& chDescr) const;
    virtual void ProcessBackEndInit() = 0;
    virtual void ProcessBackEndDeInit() = 0;
    int NotImplemented(const char* operation) const;

    void ChannelSetupBase(Channel& chDescr);
    void ChannelTearDownBase(Channel& chDescr);
    /// One without planes yet, or with one of `size` bytes.
    void PoolCreate(Channel& chDescr, std::size_t pool, const char* suffix, bool synced = false,
                    std::size_t size = 0);

    /// Whether the configuration can be selected now; logs why not.
    bool ConfigIsSelectable(const Channel& chDescr, std::uint32_t configNum) const;
    virtual int ChannelConfigurationApply(Channel& chDescr);
    virtual int RawReprocessConfigurationApply(Channel& chDescr);
    /// Gives the capture filter raw buffers of the firmware's own.
    int ImageCaptureInit(std::size_t ch);
    bool SharesLocalRaw(std::size_t ch) const;
    std::size_t LocalRawBufferCount(const Channel& chDescr, bool common, std::size_t depth) const;
    bool LocalRawPoolSuffices(const Channel& chDescr) const;
    /// Whether frames fit the buffers that the raw pool describes.
    bool RawPoolFits(const Channel& chDescr) const;
    int PyramidRequest(const Channel& chDescr);
    void MasterChannelReset(std::size_t ch);

    virtual int DetermineFlowType(Channel& chDescr) = 0;
    virtual void Set1xZoomFactor(std::size_t ch) = 0;
    virtual int CropRegionSet(Channel& chDescr) = 0;
    virtual int StaticDPCSetup(Channel& chDescr) = 0;

    void ControlLoopInit(std::size_t ch);
    void DefaultSetupAE(std::size_t ch);
    void ExposureStart(const Channel& chDescr);
    void DefaultSetupAF(std::size_t ch);
    void DefaultSetupAWB(std::size_t ch);
    void DefaultSetupLSC(std::size_t ch);
    void DefaultSetupToneCurve(std::size_t ch);
    void PipelineDutyCyclControlInit(std::span<const sDSCProcessingDutyCycleConfig> configs,
                                     int table);
    /// The preview runs once in so many positions of the decimation's table.
    void PreviewThinningSet(float standardFrameRate, int table = -1);

  private:
    void CameraFactsGet(Channel& chDescr);
    void PoolsCreate(Channel& chDescr);
    void PipesCreate(Channel& chDescr);
    void SensorConfigSelect(Channel& chDescr, std::uint32_t configNum, bool isContextSwitch,
                            const sCICHwInfo& hw);
    void RawRegionSet(Channel& chDescr, std::uint32_t configNum);
    void InitProcWindowService(const Channel& chDescr);
    void BufferInputConfigure(Channel& chDescr);
    void AEConfigure(Channel& chDescr, std::uint32_t configNum);
    void AEContextsConfigure(Channel& chDescr, std::uint32_t configNum, const sEITParams& usual);
    void MainFlashConfigure(const Channel& chDescr, const sCICHwInfo& hw);
    void ConfigABSColorCal(const Channel& chDescr, const Channel& member, const sCICHwInfo& hw);
    void ConfigDualColorReCalData(const Channel& member, const sCICHwInfo& hw);
    void GetIdealColorCalData(const Channel& member);
    int SetFileReplay(Channel& chDescr, std::span<const std::byte> records);

    CServices* pServices_ = nullptr;
    CSensorTuningParam* defaultTuning_ = nullptr;
    camera::CommandGate setFileGate_;
};
