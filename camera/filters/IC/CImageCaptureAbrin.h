#pragma once
// The capture filter of one camera, as far as it is the same in every generation of the chip. It
// owns the sensor and what is built in with it, turns their interrupts into events of the machine
// "IC", and posts each frame with its metadata.
//
// Everything runs on one task, the filter's or its wrapper's, unless it is said otherwise. The
// headings below name the files in core/ that have the bodies.

#include "camera/bases/CICBase.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/common/SysUtil.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/CIndicatorLED.h"
#include "camera/drivers/FE/routing.h"
#include "camera/drivers/LensCtrlDrv/FocusMoves.h"
#include "camera/filters/IC/commands/table.h"
#include "camera/filters/IC/machines.h"
#include "camera/filters/IC/state.h"
#include "camera/records/channels.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/records/notification.h"
#include "pellum/port/port.h"

class CAutoFocusDevice;
class CDMADrv;
class CLPDPFISKE;
class CLensController;
class CMipiCsi2;
class CNVStorage;
class CNVStorageSection;
class COisDevice;
class CProjectorControl;
class CSensorInterface;
class CSensorTuningParam;
class CStrobeDriver;
struct sSensorProbe;
enum eDeviceI2CUpdateType : std::uint32_t;
enum eImageSensorSideBandDataType : std::int32_t;
namespace ic {
struct UpdateDelays;
struct UpdatePlan;
} // namespace ic

enum eDeviceType : std::uint32_t {
    DEVICE_I2C,
    DEVICE_MIPI,
    DEVICE_SIF,
    DEVICE_DMA_IN,
    DEVICE_DMA_OUT,
    DEVICE_SENSOR,
    DEVICE_FOCUS,
    DEVICE_STROBE,
    DEVICE_LPDP,
    DEVICE_THUMB_DMA_OUT,
    DEVICE_OIS = 16, ///< it is the focus device, too
};

class CImageCaptureAbrin : public CICBase, private FocusMoves::Owner {
  public:
    using u8 = ic::u8;
    using u16 = ic::u16;
    using u32 = ic::u32;
    using u64 = ic::u64;

    CImageCaptureAbrin(const char* name, CObject* parent, int priority, std::size_t channel);
    ~CImageCaptureAbrin() override;

    // --- lifecycle.cpp ---
    void Run() override; ///< gives the filter a task of its own
    /// For the task that will wait for them; they are its object's from then on.
    std::span<const SEMA> SignalsHandOver();
    void SetupExecute() override;
    void TearDownExecute() override;
    void Stopped() override;
    int BufferPool(std::size_t pin, CBufferPool* pool) override;
    void ChannelReset() override; ///< from another task
    void LensControllerSet(CLensController* controller) override { hLensController = controller; }
    /// It steers the focus itself.
    sCICDevices DevicesGet() const override {
        return {hAutoFocus, hOis, hSensor, const_cast<CImageCaptureAbrin*>(this)};
    }

    // --- signals.cpp, inputs.cpp, commands/table.cpp, debug.cpp ---
    int SignalProcessor(SEMA semaphore) override; ///< -1: it isn't this filter's
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    using CObject::Info;
    int Info() const override;
    void DMAInfo(std::size_t level) const override;
    std::uint64_t SpecialFn(u64 a, u64 b, u64 c, u64 d) override;
    /// From the wrapper, when the other camera has focused for a flash.
    void SignalFlashAFDone(bool afDone);

    // --- discovery.cpp ---
    void AttachDevice(eDeviceType type, CDeviceDriver* driver);
    std::size_t SensorDiscover(); ///< answers its place in the probe list
    /// For a set-up that is to follow, on its caller's task: the filter's may serve another
    /// camera's frames, which a search would hold up.
    void DevicesSearchAhead();

    static inline std::array<std::size_t, ISP_CAMERA_CHANNEL_TOT> sensorDiscoverIndex,
        fakeSensorDiscoverIndex, autoFocusDiscoverIndex, strobeDiscoverIndex,
        nvStorageDiscoverIndex, ledDiscoverIndex;
    static inline std::array<u32, ISP_CAMERA_CHANNEL_TOT> setfileMainVersion, setfileSubVersion;

  protected:
    friend class CImageCaptureWrapper;
    friend class CProjectorControl;
    using Self = CImageCaptureAbrin;
    using Event = ic::Event;
    using State = ic::State;

    // --- what a generation of the chip adds ---
    virtual void InstallDevices() = 0;
    virtual void InterruptsRegister() = 0;
    /// `which` is a sensor interface, or commonInterrupts.
    virtual void InterruptsControl(bool disable, int which) = 0;
    static constexpr int commonInterrupts = -1;
    virtual void InterruptsUnregister() = 0;
    /// Takes a buffer and points the DMA at it. False: there is none.
    virtual bool RawBufferRequest(bool fallback) = 0;
    virtual bool SensorInterfaceGo() = 0; ///< false: too late for the next frame
    virtual void SensorInterfaceUnArm() = 0;
    virtual bool CheckBusySource() = 0;
    /// Waits so many ticks at most. True: they are still busy.
    virtual bool CheckDestinations(u32 tries) = 0;
    virtual void VisionResizeSetup() = 0;
    virtual void SifCompressedSizeProcess(CBuffer* hostMetaData) = 0;
    virtual void InitSifrBuffer() = 0;
    virtual u32 RawHeightGet(u32 height) = 0;
    virtual void GetThumbOutputDMA() = 0;

    // --- lifecycle.cpp ---
    void CommonInitialization();
    void Initialization();
    void DeInitialization();
    void ProjectorInit();
    void ProjectorRelease();
    void FSMPowerUp();
    void FSMReset();
    void FSMTearDown();
    void PendingControlFlush();
    void SensorPowerOn();
    void SensorPowerOff();
    void SensorBootStart();
    static void SensorBootTask();
    /// For the destructor of a filter that has a task of its own.
    void Retire();

    // --- discovery.cpp ---
    void DevicesSearch();
    void DevicesDiscover();
    void SensorAdopt(const sSensorProbe& probe);
    void TuningInstall(CSensorTuningParam* (*create)(const char*, CObject*));
    u8 ModuleConfigGet() const;
    void ModuleDataCopy();
    void InstallFakeSensor(u32 mode);
    void AutoFocusDiscover();
    void StrobeDiscover();
    void NVStorageDiscover();
    void ProcessNVStorage();
    void ModuleAnnounce();
    void SupplyRegister();

    // --- start.cpp ---
    void CaptureStartProcess();
    void StreamingStartProcess();
    void FSMStart();
    void CaptureDataStart(u32 settleAdjust, bool restart);
    static void CapturePrepTask();
    /// On the task "Capture_start", unless it is a restart.
    virtual void CaptureDataStartExecute(u32 settleAdjust, bool restart);
    virtual bool SensorProgram();
    bool ReceiverExists() const;
    void ReceiverPrepare();
    void ReceiverStart(u32 settleAdjust);
    void StartFrameRateSet();
    void StartExposureSet();
    void StartExposureRestore();
    bool BurstIsUnderWay();
    std::size_t BurstFramesLeft();
    bool BurstsGoOn() const;
    virtual bool BurstWaits(); ///< for its frames
    void StartSifrSet();
    void BlackLevelStart();
    void TestPatternSend();
    void StreamingPrepare();
    virtual void StartStreaming();
    void StartStreamingSlave(u32 frameLength, u32 exposure, u32 analogGain);
    void StartStreamingSlaveVUpdate(u32 rate);
    int StartDeviceStreaming(u32 frameLength, u32 time, u16 analogGain);
    void StreamingAnnounce(int result);
    void SidebandConfigure(bool on);
    void SidebandSwitch(const sSensorStreamInfo& stream, eImageSensorSideBandDataType type,
                        bool on);
    u32 SlowestRate() const;
    void WatchdogStart(u32 frames);

    // --- stop.cpp ---
    void CaptureStopProcess();
    void FSMEventStopInIdle();
    void FSMStopping();
    void FSMStoppedOTF();
    void FSMStopStreaming();
    void FSMEventStoppingFocusSettled();
    void FSMEventStoppingAckReady();
    void FSMStopped();
    void FSMAbort();
    void LensPark();
    void StopAtOnce();
    virtual void CaptureDataStop(bool restarts);
    void RawDMADisable();
    bool IsStopping() const;
    bool IsStopped() const { return hFSM.In(State::OFF, State::DEFAULT, State::STOPPED); }
    // Recovery.
    void MipiErrorRecovery();
    void OutOfSyncErrorRecoverStart();
    virtual void Restart();
    void FSMEventMipiRecovery();
    void FSMEventFrameDoneTimeout();
    bool RecoveryEnabled() const { return (options.recoveryMask & 0xF) != 0; }

    // --- signals.cpp, pause.cpp ---
    void Signal(ic::Signal signal) const { pellum::port::signal(semaArray[signal]); }
    virtual void SignalProcess(ic::Signal signal);
    /// These two are for interrupts, too.
    void FrameStartStamp(u64 timeCode);
    void FrameEndStamp();
    void FrameStarted();
    void FrameEnded();
    void SifErrorProcess();
    void AxiErrorProcess();
    void WatchdogExpired();
    void Notify(eNotificationId id);
    void PauseRequest(bool pause);
    void PauseStep();
    void PauseWaitOut();
    void PauseBreak();
    void UpdateCoolDownState();

    // --- inputs.cpp ---
    void AwbControl(const sAWBMetaData& result);

    // --- debug.cpp ---
    void ResultTrace(const sAEMetaData& ae) const;
    void RowTrace(const sUpdateRow& row) const;
    void DebugHalt();
    void GenerateFakeMipiError(u32 count);

    // --- frame.cpp ---
    void FSMProcessOneFrame() { NewFrameProcessing(StreamingMode()); }
    virtual void NewFrameProcessing(eStreamingMode mode);
    void FrameDescribe();
    u64 NextFrameTime() const; ///< at which it is expected
    void StillRequestTake(sMetaData& meta);
    void StillRequestReturn(const sMetaData& meta);
    void DMAModeGo();
    void SifDMAModeGo();
    void FrameSendAhead();
    void OTFModeGo();
    void DMAOTFModeGo();
    void StandbyModeGo();
    void SkipOneFrameGo();
    void ReadyToArm(bool dma);
    void FSMEventAckReady() { ReadyToArm(false); }
    void FSMEventAckReadyDMA() { ReadyToArm(true); }
    void FSMEventAckReadyMIPIError() { SensorInterfaceGo(); }
    void FSMRisingVsync();
    void ProcessAtSOF();
    void HostBlockComplete();
    void OneFrameDone();
    void FrameDeliver(const HeldBuffer& metaData);
    void SplitPDDescribe(sMetaData& meta);
    void BuffersRelease();

    // --- delivery.cpp ---
    /// False: the pipe is full. An output that isn't bound takes everything.
    bool Post(eCICOutput pin, std::span<CBuffer* const> buffers, bool withFrameInfo = true);
    bool Post(eCICOutput pin, std::initializer_list<CBuffer*> buffers, bool withFrameInfo = true);
    bool PostData(CPipe* pipe, const void* data, std::size_t size);
    /// Posts, and waits until the receiver has set itself up for the frame. False: not in time.
    bool HandShake(eCICOutput pin, std::initializer_list<CBuffer*> buffers, int ticks,
                   const char* who);
    void CaptureDataSend(CBuffer* metaDataBuf);
    void ShadingSend(CBuffer* metaDataBuf);
    void CaptureDataSend2Stat();
    void CaptureDataSend2AFEProc();

    // --- metadata.cpp, host_metadata.cpp ---
    void MetaBufferGet();
    void MetaDefaultsSet(sMetaData& meta);
    void MetaRefresh(sMetaData& meta);
    void MetaBufferRelease();
    /// The record of the frame that the sensor sends now, or next.
    sMetaData* FrameSetting() const;
    HostLayout DefaultLayout() const;
    void HostMetadataSectionInit();
    bool HostLayoutSet(const HostLayout& layout);
    void MiscBufferRequest();
    void UpdateHostMetaData(CBuffer* hostBuffer);
    void CharacterizationFill(sCIspMetaDataSharedInput& input, u32 mode) const;
    void HostInputFill(sCIspMetaDataSharedInput& input, const sMetaData& meta);
    void HostGeometryFill(sCIspMetaDataSharedInput& input, const sMetaData& meta);
    void HostStrobeFill(sCIspMetaDataSharedInput& input, const sMetaData& meta);
    void Host3AFill(const HostBlock& block, const sMetaData& meta);
    void HostSifrFill(const HostBlock& block, const sMetaData& meta);
    void HostExtrasFill(const HostBlock& block);
    u32 SensorConfigMode(u32 index) const;

    // --- geometry.cpp ---
    void CaptureDataReset();
    void InitProcWindow(u16 width, u16 height);
    void CaptureDataConfig();
    void SifBinParamGet(u32* sifBinH, u32* sifBinV);
    bool ZoomIsValid(const sZoomParam& request) const;
    void ProcessZoomUpdate(const sZoomParam& request);
    void ZoomApply(const sZoomParam& request);
    void UpdateZoomParam();
    void SensorCropApply();
    void SensorWindowSet(const sBTRect& crop, bool overwrite);
    void UpdateProcWindow();
    void ComputeCameraCalData();

    // --- black_level.cpp ---
    void ComputeBLC();
    std::int32_t BlackLevelMeasure(sMetaData& meta);
    int BlackLevelAdjustment() const;
    void HDRSlinCurveUpdate(const sSensorHDRInfo& info);

    // --- exposure.cpp: what the sensor can do of a result ---
    void AeControl(const sAEMetaDataExt& result);
    bool AeResultIsValid(const sAEMetaDataExt& result) const;
    void AeControlRegular(const sAEMetaDataExt& result);
    void AeEnque(const sAEMetaDataExt& result);
    void AePassOver(const sAEMetaDataExt& result);
    void AeNumberShow(u16 request = AE_REQUEST_METADATA_ONLY);
    void AeControlSequence(const sAEMetaDataExt& result);
    bool AeChangesLowLight(const sAEMetaDataExt& result) const;
    bool AeContextSwitch(const sAEMetaDataExt& result);
    void AeAdjust(sAEMetaDataExt& ae);
    void AeHostReport(const sAEMetaData& ae);
    const EITUpdateParams* BracketFrames(const sAEMetaDataExt& result) const;
    void GetEitParams(sAEMetaDataExt& ae, const sAEMetaDataExt& result, std::size_t frame);
    void SaveEitParams(sAEMetaDataExt& saved, const sAEMetaData& from, u16 flags);
    /// The exposure that will be in force when all that is asked for has been applied.
    void SaveEitParams(sAEMetaDataExt& saved, u16 flags);
    void AdjustExposure(sAEMetaData& ae, bool keepEIT);
    u32 AdjustExposure(u32 exposure, u32 frameLength, bool splitPD = false);
    void AdjustExposureHelper(u32& exposure, u16& gA, u32 frameLength, bool keepEIT, bool splitPD);
    void AdjustAEGains(sAEMetaData& ae);
    void AdjustAEGainsHelper(u16& gA, u16& gD, u16& gDS, u16 minGD, float gainLimit);
    u32 GetMinExposure(u32 configIndex);
    u32 LongestFrame() const;
    u32 FrameLengthFor(u32 exposure) const;
    /// Each exposure goes to the sensor through here: lasers shine for as long.
    template <typename Send>
    int ExposureSend(u32 clocks, const Send& send) {
        const u64 begun = IspTimeCodeGet();
        const int rc = send();
        exposure.inSensor.Write(begun, IspTimeCodeGet(), clocks, rc == 0);
        return rc;
    }
    u32 ExposureOf(u32 microseconds) const;
    u32 MicrosecondsOf(u32 exposure) const;
    u32 FrameRateOf(u32 frameLength) const;
    void CaptureRequestProcess();

    // --- updates.cpp: when it is written ---
    virtual void AEUpdateSplitAndEnque(sAEMetaDataExt& ae, bool force);
    void FocusMoveEnque(sAEMetaDataExt& ae);
    void RedundantRequestsDrop(sAEMetaDataExt& ae) const;
    int SharedRows(bool lit);
    ic::UpdateDelays UpdateDelaysOf(const sAEMetaDataExt& ae, u16 writes) const;
    void RowsFill(const sAEMetaDataExt& ae, u16 writes, const ic::UpdatePlan& plan);
    void IntermediateGainPlace(sUpdateRow& row, const sAEMetaData& ae);
    void AEUpdateTrigger(bool risingEdge);
    bool RowWrite(const sUpdateRow& row);
    void LostWritesRepeat();
    void ExposureRepeat();
    int ExposureWrite(const sUpdateRow& row);
    int GainWrite(const sUpdateRow::Gain& gain);
    void ProjectorWrite(const sUpdateRow& row);
    void RowRecord(const sUpdateRow& row);
    void MetaRecord(const sUpdateRow::Meta& unit);
    void ExposureRecord(sMetaData& meta, const sUpdateRow::Exposure& unit);
    void SlipRecord(sMetaData& meta, u32 lostFrames = 0);
    u32 LostFrames() const;
    void LostFramesRecord();
    /// Any task that writes to the sensor asks through the bus.
    static u32 GetVBlankMargin(void* filter, eDeviceI2CUpdateType type);

    // --- infrared.cpp: a sequence of exposures and patterns that repeats ---
    void AeControlRepeatIREnque(const sAEMetaDataIR& result);
    void AEUpdateSplitAndEnqueRepeatingIR(const sAEMetaDataIR& ir);
    void AEUpdateRepeatingIRexp(const sAEMetaDataIR& ir);
    void AEUpdateRepeatingIRVsize(sAEMetaDataIR& ir);
    bool IsRepeatingIR();
    u32 RepeatingIRFrameSet(u32 lines);
    bool RepeatingIRIsExposed();
    void RepeatingIRInterrupt(bool risingEdge);
    void RepeatingIRResume();
    void FirstFloodEnque(u32 time);
    void ProjectorDarken();
    void RepeatingIRRestart();
    /// No leader stretches its frames any more.
    void RepeatingIRLeave();
    void AERepeatingIRLeadingEntries(const sAEMetaDataIR& ir, bool cancel);

    // --- focus.cpp, focus_moves.cpp ---
    void AfControl(const sAFMetaData& result);
    void FocusPositionUpdate(u16 position);
    void FocusStart();
    void ProcessAFSensitiveUpdate(ic::sTimeSensitiveUpdate update);
    u32 FocusDelayCount(const ic::sTimeSensitiveUpdate& update, u32 settlingTime);
    void UpdateMetaData(const ic::sTimeSensitiveUpdate& update);
    void UpdateAFDelayedList();
    void FocusDescribe(sMetaData& meta);
    void FocusInit();
    void FocusDeinit();
    void FocusDriverInitCheck();
    bool FocusIsParked() const;
    u32 StartMoveToPosition(u16 target, bool finalMove);
    bool FocusStep(u16 position, u16 fraction, bool fine) override;
    void FocusDelay(u32 nanoseconds) override;
    void FocusArrived() override;

    // --- flash.cpp ---
    /// Itself, unless its partner's lights both.
    const CImageCaptureAbrin& FlashCamera() const {
        return sync.flashSource != nullptr && !flash.inProgress ? *sync.flashSource : *this;
    }
    void FlashDescribe(sMetaData& meta);
    void FlashAge();
    void FlashGiveUp();
    void FlashDelayStart(u32 milliseconds);
    void StrobeColorMatch();
    void FlashWhitePointRecord(u32 currents);
    u32 MainFlashLevel(u32 most) const;
    void FlashPulseConfigure();
    void FlashEnd();
    void FSMFlashPreflashAEUpdate(u32 phase, u32 measurement);
    void FSMFlashReset();
    void FSMFlashWithdraw();
    void FSMFlashOffFrameDone();
    void FSMFlashPreflash1Start();
    void FSMFlashPreflashCommon();
    void FSMFlashPreflash1AEUpdate();
    void FSMFlashPreflash2AEUpdate();
    void FSMFlashPreflash1AWBUpdate();
    void FSMFlashPreflash2Start();
    void FSMFlashPreflashAFUpdate();
    void FSMFlashPreflash2AWBUpdate();
    void FSMPreflashDone();
    void FSMPMainflashDelayDone();
    void FSMPMainflashAEDone();
    void FSMFlashMainFlashSettingApplied();
    void FSMFlashMainFlash1FrameDone();
    void FSMFlashMainFlash1Done();
    void FSMFlashMainFlash2FrameDone();
    void FSMFlashMainFlash2Done();
    void FSMFlashFrameLost();
    void FSMFlashRepeat();

    // --- stabiliser.cpp ---
    void OisStart(u32 rate);
    void OisStop();
    int OisLoopRateAdjust(u32 rate);
    void FSMSOisEventProcessNext();
    void FSMSOisEventNextDropped() { ++ois.droppedOis; }
    void FSMSOisEventHallReady();
    void FSMSApsEventProcessNext();
    void FSMSApsEventNextDropped() { ++ois.droppedAps; }
    void TriggerOisModeSwitchEnter(u32 mode) { OisModeSwitchSend(mode, true); }
    void TriggerOisModeSwitchExit() { OisModeSwitchSend(ois.mode, false); }
    void OisModeSwitchSend(u32 mode, bool enter);
    void NoGelDetection();
    void GaldrinBoostModeProcess();
    void CameraAlignmentCalibrationDataSet(const void* data, std::size_t size);

    // --- commands/ ---
    static std::span<const ic::CommandRow> StreamCommands(), ExposureCommands(), SensorCommands(),
        InfoCommands(), LensCommands(), LightCommands();
    static void CommandRowsIndex();
    void CmdProcessorCommon(const ic::CommandRow& row, void* arguments);
    static void CmdRejected(void* filter, int result);
    int FSMEventQueueCmd();
    int FSMEventQueueAndExeCmd();
    void FSMCmdMore();
    void FSMCmdProcessor();
    bool CmdRunOne();
    void AwaitedCmdAge();
    /// Keeps the current command's sender waiting, if he does, until Answer() with the same reason.
    void Hold(ic::Awaited reason);
    void Answer(ic::Awaited reason, bool success = true);
    u32 PropertyAccess(u32 id, u32 value, bool write);
    void HostSectionToggle(u32 section);
    void SensorBusSelect(u32 bus);
    void ProjectorErrorWordSet(u32 word);
    void FrameSkippingSet(u32 interval);
    void IdleFramesSet(u32 count);
    void OisFudgeFactorSet(float factor);
    void ProjectorControlWordSet(u32 word);
    /// False: the command is refused.
    bool ConfigurationRequire(u32 index);
    void DeviceResetByType(u32 type);
    void CmdConfigurationSet(u32 index);
    void ConfigurationAdopt(u32 index);
    void CmdCaptureConfig(u16 width, u16 height, sBTRect crop, u16 secondWidth, u16 secondHeight);
    void CmdStreamingModeSet(eStreamingMode mode);
    void CmdSifConfig(eFEPixelFormat format, eFEPixelPackType pack, u32 compand, bool compressed);
    void CmdProcWindowSizeSet(eProcWindow window, const sBTRect* region, const sRectSize* size);
    void CmdCapturePrepare(eCICStillCapturePrepareType type);
    void CmdExposureTimeSet(u32 time);
    void CmdGainSet(const char* name, eAERequest which, u16 gain);
    void CmdFrameRateSet(u16 rate, eCICManualFrameRateMode mode);
    void CmdExposureGainSet(u32 time, u16 gA, u16 gDS, u16 gD, u32 rate, u32 tag);
    void ManualExposureEnque(u32 time, u16 gA, u16 gDS, u16 gD, u32 rate, u32 tag,
                             const ProjectorMode* mode, u32 programme = 0);
    void WaitingExposureFit();
    void HdrRatioSet(u16 ratio);
    bool ManualUpdateAllowed(const char* name);
    sAEMetaDataExt& ManualUpdateBegin();
    /// What has been asked for, and no frame has yet.
    virtual void PendingExposureTake(sAEMetaData& ae);
    virtual void PendingLightEnd();
    void SecondExposureChoose(sAEMetaData& ae, u32 rate) const;
    void ManualUpdateEnd(u16 request);
    /// One of several that the host sets, perhaps more often than frames come.
    void ValueByHandEnd(u16 request);
    void ConfigurationDescribe(u32 index, eContextSwitchConfiguration context,
                               sCICConfigurationGet& answer);
    void HwInfoFill(sCICHwInfo& info, bool strobeSerialNumber);
    std::uint64_t NVMRead(eCICDevice device, u8* data, u64 offset, u64 length, bool reload);
    std::array<CNVStorageSection*, 5> NVSections() const;
    void BusTransfer(sCICBusTransfer& transfer, bool write);
    void ProjectorTemperatureRead(sCICProjectorTemp& answer);
    void SoftLandingSet(const sCICFocusSoftLandingConfig& config);
    void ProjectorRequestProcess(u32 request, u32 parameter, u32* r1, u32* r2, u32* r3, u64 word);
    void CmdProjectorScriptSet(u32 size, u32 address);
    void TorchOn(u32 level);
    void TorchOff();
    void TorchAnswer(u32 level, int answer);

    // --- reprocess.cpp ---
    /// `extra` is where the picture is to go, or null.
    void RawImageProcess(CBuffer* raw, CBuffer* hostMetaData, CBuffer* extra);
    const char* RecordedBlockUpgrade(CBuffer& buffer);
    const char* RecordedFrameCheck(const CBuffer& raw, bool currentVersion) const;
    const char* RecordedFormatCheck(u32 format) const;
    void RecordedSettingsRestore(const HostBlock& block, sMetaData& meta);
    void HostMetaDataConvert(const HostBlock& block, sMetaData& meta, bool currentVersion);
    void RawImageProcessSizeSetup(const HostBlock& block, sMetaData& meta);
    void BusesDetach(); ///< until the stop

    // --- replay.cpp ---
    void CmdReplay(const char* input, std::size_t frames, bool loop, eReplayInputOption option,
                   const char* metadata, CBuffer* raw, CBuffer* hostMetaData);
    void ReplayStart();
    void ReplayStop();
    void ReplayEnd();
    void ReplayRelease();
    void ReplayFail(const char* why);
    bool ReplayFileRead(ic::SharedBlock& block, bool raw, std::size_t size);
    bool ReplayReadMetaDataFile();
    bool ReplayReadInputRawFormat();
    const char* ReplayFrameLoad();
    bool ReplayFrameMetaInputSetup();
    void ReplayHostMetaDataConvert(const HostBlock& block, sMetaData& meta);
    bool ReplayRowsCopy();
    void ReplayFrameRawInputSetup();
    bool ReplayFrameTrigger();
    void ReplayFrameFeed();
    void ReplayInputEnable(bool on);
    void ReplayFrameSkip();
    bool ReplayFrameDone();
    eDataSource ReplaySource() const {
        return eDataSource{DATA_SOURCE_VELMO_SENS0_DMA + ReplayGetDMAInputIndex()};
    }
    eDataDestination InterfaceDestination() const {
        return eDataDestination{DATA_DST_VELMO_START + static_cast<u32>(sifIndex)};
    }
    eRegisterBank Bank() const {
        return channel == TELE_CAM_CH || channel == RGB_CAM_CH ? REGISTER_BANK_1 : REGISTER_BANK_0;
    }

    // --- contexts.cpp ---
    void ContextSwitchParamsSet(const sAEMetaDataExt& ae);
    bool HasOtherConfiguration() const; ///< for another context
    bool ContextRequest(eContextSwitchConfiguration from, eContextSwitchConfiguration to);
    void ContextChange(eContextSwitchConfiguration from, eContextSwitchConfiguration to);
    void ContextResultEnque();
    void ContextsReset();
    void FSMEventNormal2LowLight();
    void FSMEventNormal2QudraFullRes();
    void FSMEventNormal2HighFPS();
    void FSMEventQudraFullRes2Normal();
    void FSMEventLowLigth2Normal();
    void FSMEventLowLigth2HighFPS();
    void FSMEventLowLightHighFPS2LowLight();
    void FSMEventHighFPS2Normal();
    void FSMEventAEHighFPS2Normal();
    void ContextSwitchInit();
    void SensorConfigurationSwitch();
    void ContextSwitchAEUpdate(const sSensorModeConfig& old, const sSensorModeConfig& mode);
    void ExposureCarry(sAEMetaData& ae, const sSensorModeConfig& old,
                       const sSensorModeConfig& mode);
    void BracketCarry(const sSensorModeConfig& old, const sSensorModeConfig& mode);
    void FSMEventContextSwitchFsync();
    void FSMEventContextSwitchCompleted();

    eStreamingMode StreamingMode() const { return static_cast<eStreamingMode>(config.format.path); }
    bool IsReprocessing() const { return ic::is_reprocessing(StreamingMode()); }
    /// The host lets it. One frame at rest may only be a change of mode.
    bool Rests() const { return framesAtRest > 1; }
    /// From the start command until the sensor has stopped.
    bool IsCapturing() const { return captureStartState != ic::Progress::none; }
    /// "Capture_start" has the sensor and its queue of exposures.
    bool IsBeingProgrammed() const { return captureStartState == ic::Progress::running; }
    /// The sensor has been programmed for this stream. It may still wait for its master, or get
    /// another role.
    bool TakesExposures() const {
        return IsCapturing() && (!IsBeingProgrammed() || startArguments.restart);
    }
    bool IsReplaying() const { return replay.numFrames != 0; }
    bool HasProjector() const; ///< of structured light
    bool HasTofProjector() const;
    bool HasFlash() const { return hStrobe != nullptr && !HasProjector(); }
    bool IsInfrared() const { return HasProjector(); }
    /// Rows of exposure are written at both edges of a frame.
    bool TriggersAtFrameStart() const { return HasProjector() || channel == RGB_CAM_CH; }
    bool IsSifrOn() const { return hSensor->IsSifrOnGet(config.index); }
    bool HalvesLines() const; ///< before the front-end scaler, whose crop counts what is left
    const sSensorModeConfig& SensorConfig() const { return *hSensor->ConfigGet(config.index); }
    u32 ReplayGetDMAInputIndex() const { return std::array{2u, 3u, 1u, 2u}[channel]; }

    static const sCFSMElem icFSMDefinition[], icFSMDefinitionOIS[], icFSMDefinitionAPS[],
        icFSMDefinitionFlash[], icFSMDefinitionCS[], icFSMDefinitionContexts[];

    const std::size_t channel;
    std::size_t sifIndex = channel;

    // Devices; each may be null. Those of the module are the filter's children.
    CSMBusController* hI2C = nullptr;
    bool sharesBus = false; ///< with another camera's sensor
    CMipiCsi2* hMipiDrv = nullptr;
    CLPDPFISKE* hLPDP = nullptr;
    CSensorInterface* hSif = nullptr;
    CDMADrv *hDMAIn = nullptr, *hDMAOut = nullptr, *hThumbDMAOut = nullptr;
    CImageSensor *hSensor = nullptr, *hDetectedSensor = nullptr, *hDummySensor = nullptr;
    const sSensorProbe* detectedProbe = nullptr;
    bool dummyWasIn = false;           ///< and has left its tuning and its interface
    CImageSensor* fakeSensors[2] = {}; ///< that the host has asked for, each by its probe
    CSensorTuningParam* hSensorTuning = nullptr;
    CAutoFocusDevice *hAutoFocus = nullptr, *hDetectedFocus = nullptr;
    COisDevice *hOis = nullptr, *hDetectedOis = nullptr;
    CStrobeDriver* hStrobe = nullptr;
    CIndicatorLED* hLED = nullptr;
    CNVStorage* hNVStorage = nullptr;
    CNVStorageSerialNumber* hNVStorageSerialNumber = nullptr;
    CNVStorageColorCal* hNVStorageColorCal = nullptr;
    CNVStorageLscCal* hNVStorageLscCal = nullptr;
    CNVStorageDpc* hNVStorageDpc = nullptr;
    CNVStorageSection* hNVStorageDisplayAlsCal = nullptr;
    CLensController* hLensController = nullptr;
    sCImageSensorInfo sensorInfo = {};
    struct {
        bool flags[3];
        eSensorType type;
    } basicInfo = {};
    /// A host's copy of the module's memory, for as long as the sensor lives.
    HeapArray<std::byte> moduleData;
    bool discovered = false, initialised = false;
    bool searched = false;      ///< for the set-up that is to follow
    bool busesDetached = false; ///< the module's devices talk to nobody

    std::array<SEMA, ic::signalCount> semaArray = {};
    bool signalsHandedOver = false;
    pellum::port::Timer *pTimer = nullptr, *pFrameDoneTimer = nullptr, *pReplayTimer = nullptr;
    bool watchdogRuns = false;
    bool isSilent = false; ///< no frame has ended when one should have
    static constexpr u32 usualTimeoutFrames = 4;
    u32 frameDoneTimeoutFrames = usualTimeoutFrames;

    ic::Machine<State, Event> hFSM;
    FocusMoves hFSMFocus{*this, *this};
    ic::Machine<ic::OisState, ic::OisEvent> hFSMOis;
    ic::Machine<ic::ApsState, ic::ApsEvent> hFSMAps;
    ic::Machine<ic::FlashState, ic::FlashEvent> hFSMFlash;
    ic::Machine<ic::SwitchState, ic::SwitchEvent> hFSMContextSwitch;
    ic::Machine<ic::ContextState, ic::ContextEvent> hFSMContexts;

    // Commands that wait for a frame's end, and those that wait for the trigger first.
    CPool msgPool{12, sizeof(sEntry), alignof(sEntry)};
    CMsgQueue cmdQueue{&msgPool, this, 8}, heldQueue{&msgPool, this, 8};
    sEntry* pendingCmd = nullptr; ///< on its way into one of them
    sEntry* awaitedCmd = nullptr; ///< whose sender waits until it has run
    u32 awaitedFrames = 0;        ///< that have begun meanwhile
    bool senderWaits = false;     ///< for the current command
    ic::Awaited awaited = ic::Awaited::nothing;

    ic::Progress captureStartState = ic::Progress::none, sensorBootState = ic::Progress::none;
    struct {
        u32 settleAdjust;
        bool restart;
    } startArguments = {};
    bool streamingStartPending = false;
    bool sensorConfigured = false; ///< by the latest start
    bool testPatternIsDue = false; ///< it has changed while the sensor was being programmed
    bool streaming = false;
    u64 streamingStartTime = 0;
    u32 streams = ic::STREAM_IMAGE;          ///< ic::Stream, and in bits 0-2 the side bands
    u32 frameRate = 0, currentFrameRate = 1; ///< as asked for, and as the sensor runs
    u32 errorRecoveryCount = 0, recoveryFrameCountdown = 0;

    // The frame in flight.
    HeldBuffer pCapturedFrame, pSifrCapturedFrame, pSensorNonImageData;
    HeldBuffer pHostMetaDataBuf, statOutBuffer0, statOutBuffer1;
    u32 rawStride = 0;
    eStreamingMode armedMode = STREAMING_MODE_STANDBY; ///< an overdue command changes only the next
    struct FrameStamp {
        u32 frameCount;
        u64 timestamp;
    };
    FrameStamp capturedFrame = {}; ///< the last that has ended
    /// From when it is in memory on: others may come and go before the task is done with it.
    std::optional<FrameStamp> frameInMemory;
    sFrameExtraInfo frameInfo = {};
    bool frameSent = false, forceStandby = false;
    u32 lastStartedFrame = ic::none32; ///< that the task has seen
    bool startedIsRequested = false;   ///< its record may have gone when it ends
    u32 newFrameCounter = 0, framesToSkip = 0;
    u32 framesAtRest = 0;                       ///< in a row
    u32 droppedFrames = 0, droppedMessages = 0; ///< the second: to statistics and tone
    u64 framePeriodTicks = 0;
    bool splitPDEnable = false, sidebandOn = false;
    float sensorTemperature = 0;

    /// The record of the next frame; null unless capture runs. It lies in pMetaDataBuf, or in
    /// spareSetting while the pool is empty.
    sMetaData* currSetting = nullptr;
    HeldBuffer pMetaDataBuf, pMetaDataBufPrev; ///< the second is the armed frame's
    sMetaData spareSetting = {};
    HostLayout metaDataParam;
    HeldBuffer pReprocessHostMeta; ///< waits for the exposure that a frame is processed anew with

    // The latest that other filters have sent.
    HeldBuffer lscBuffer, lscBufferSent, ltmBuffer, currSettingHRLTM, awbBuffer;
    bool lscPending = false, lscForwarded = false;
    u32 lscCounter = 0, ltmCounter = 0;

    ic::Config config;
    ic::StartValues start;
    ic::FrameClock clock;
    ic::Errors errors;
    ic::StreamPause pause = {};
    ic::Zoom zoom;
    ic::Exposure exposure;
    ic::BlackLevel blc;
    ic::Focus focus;
    ic::Stabiliser ois;
    ic::Flash flash;
    ic::Projector projector;
    bool projectorIsLockedDown = false; ///< for good, whichever driver it gets
    CProjectorControl* hProjector =
        nullptr; ///< owned; from the set-up on, if the strobe is a projector
    ic::Contexts contexts;
    ic::Replay replay;
    ic::Reprocess reprocess;
    ic::Options options;
    ic::Sync sync;

    static constexpr std::size_t CISP_CAMERA_CONFIG_MODE_TOTAL = 13;
    /// By the sensor's mode: four words of its noise, and two of its ISO.
    std::array<std::array<u32, 6>, CISP_CAMERA_CONFIG_MODE_TOTAL> sensorCharacterizationParams = {};
    std::optional<sCameraCalibrationData> cameraCalData;
    std::array<double, 2> intrinsicsPPCurrentConfig = {};

    static inline std::array<const ic::CommandRow*, 214> commandRows; ///< by opcode
    static inline char fwVersion[32], fwLinkedTime[32], fwToolChain[32], fwRepositories[128];
};
