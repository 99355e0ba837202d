#pragma once
// What the rear and the front pair of cameras have in common. In step, one sensor gives the pulse
// on which the other starts its frames. At the end of the master's frame the pair decides what the
// next frames of both are, and the slave's frame waits with its own end until then.

#include "camera/filters/IC/CImageCaptureFiskeStub.h"
#include "camera/filters/IC/CImageCaptureWrapper.h"
#include "camera/filters/IC/pairs/machines.h"
#include "camera/records/exposure/tele_light.h"
#include "camera/wire/properties.h"

class CImageCaptureFiskePair : public CImageCaptureWrapper {
  public:
    static constexpr std::size_t cameras = 2;

    /// Written to any camera's filter. Masters are named by their channels.
    enum Property : std::uint32_t {
        SENSOR_INTERFACE = camera::property::sensor_interface,
        FRAME_PERIOD = camera::property::frame_skipping,
        SYNC_CONTROL = camera::property::sync, ///< SyncControl; reads as SyncMode
        EXPOSURE_RATIO = camera::property::exposure_ratio,
        CLOCK_MASTER = camera::property::clock_master,
        PREVIEW_MASTER = camera::property::preview_master,
        EXPOSURE_TIME_RATIO = camera::property::exposure_time_ratio,
        LONG_EXPOSURE = camera::property::gain_priority,
        SENSOR_SYNC_MODE = camera::property::sensor_sync,
        STATISTICS_MASTER = camera::property::statistics_master, ///< can only be read
    };
    enum SyncControl : std::uint32_t {
        SYNC_CAPTURE = 1,
        SYNC_STOP,
        SYNC_START,
        SYNC_START_OWN_RATE
    };
    enum SyncMode : std::uint32_t { SYNC_OFF, SYNC_HARDWARE, SYNC_OWN_RATE, SYNC_CAPTURE_ONLY };

    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    void ChannelStopped(std::size_t ch) override;
    using CObject::Info;
    int Info() const override;

  protected:
    using u32 = ic::u32;
    using Stub = CImageCaptureFiskeStub;
    using Event = ic::SyncEvent;
    using Names = std::array<const char*, cameras>;

    /// What tells one kind of pair from the other.
    struct Kind {
        Names names;
        bool boardNames;     ///< the names above are only for cameras that the board gives none
        ic::u16 slavePeriod; ///< of the camera that isn't previewed, unless the host has set one
        const sCFSMElem *masterTable, *slaveTable;
    };
    CImageCaptureFiskePair(const char* name, CObject* parent, int priority, std::size_t channelBase,
                           std::size_t chTot, const Kind& kind);

    /// A camera's part in the pair; the master has one, too.
    struct Slave {
        CImageCaptureFiskePair* pair = nullptr;
        std::size_t camera = 0;
        ic::Machine<ic::SlaveState, Event> hFSM;
        ic::u64 framesRemaining = 0; ///< of a capture of both
        bool capturePending = false;
        bool syncedFrame = false; ///< the next is one of those
        /// Its exposure is due even without a new result, and in the front pair its projector goes
        /// dark with that.
        bool rematch = false;
        HeldBuffer cachedAE; ///< has come while the pair was falling out of step

        void CountFrame();
        void FSMSlaveHWSyncTrigger();
        void FSMSlaveSyncingRising();
        void FSMSlaveSyncProcessFrame();
        void FSMSlaveSyncExit();
    };

    // --- CImageCaptureFiskePair.cpp: devices and commands ---
    void InstallDevices() override;
    bool GroupCommand(std::size_t ch, std::int32_t opcode, void* arguments) override;
    void CommandDone(std::size_t ch, std::int32_t opcode) override;
    virtual void SyncControlSet(u32 control);
    virtual void PreviewMasterChanged() {}
    void StreamEnds(std::size_t ch);

    // --- pairs/in_step.cpp ---
    bool InStep() const override { return syncMode != SYNC_OFF && hFSMMaster.Active(); }
    bool Follows(std::size_t ch) const override { return InStep() && ch == SlaveCam(); }
    bool IsSyncedFrame(std::size_t ch) const override { return slaves[ch].syncedFrame; }
    bool HoldsBurst() const override { return bool(bracketingRequest); }
    void TriggerSyncStart();
    void SyncStop(bool followerGoesOn);
    void FSMMasterHWSyncTrigger();
    void FSMMasterCaptureFrame();
    void FSMMasterSyncingRising();
    void FSMMasterSyncProcessFrame();
    void FSMMasterSyncExit();
    void CameraLeave(std::size_t ch);
    u32 MasterSlaveSynchronousUpdate(std::size_t ch);
    void PeriodSet(std::size_t ch, bool everyFrame);
    /// Keeps a signal from the slave's filter, until SlaveRelease().
    void SlaveHold(ic::Signal signal) { heldSignals_ |= 1u << signal; }
    bool SlaveIsHeld() const { return heldSignals_ != 0; }
    void SlaveRelease();
    /// The slave's filter has seen the end of its frame.
    void FlashCatchUp();
    /// Whose signal it is.
    std::optional<std::pair<std::size_t, ic::Signal>> SignalOf(SEMA semaphore) const;

    /// Settles who does what in the next frames, and answers the camera whose exposure counts.
    virtual std::size_t RolesAssign() = 0;
    std::size_t AwakeCam(std::size_t ch) const;
    std::size_t PreviewCam() const { return AwakeCam(masterCamPreview); }
    /// Whose frames exposure and white balance measure for that camera.
    virtual std::size_t MeteredCam(std::size_t ch) const { return ch; }
    /// Starts the slave's sensor, at the end of a master's frame.
    virtual void SlaveStart(std::size_t reference) = 0;
    /// Queues the reference's exposure and, where both capture, the other camera's.
    virtual void ExposuresApply(std::size_t reference, bool both) = 0;
    virtual void BracketApply(std::size_t reference, sAEMetaDataExt& request, bool both) = 0;
    /// Whether the history is to wait for that camera's next frame.
    virtual bool NextFrameCounts(std::size_t ch) const;
    /// Makes `followerResult` a bracket for the other camera. Null: the request has none for it.
    EITUpdateParams* FollowerFrames(std::size_t follower, const sAEMetaDataExt& request);
    static bool HasSlaveFrames(const sAEMetaDataExt& request);

    Stub& Camera(std::size_t ch) const { return static_cast<Stub&>(*hIC[ch]); }
    std::size_t SlaveCam() const { return 1 - ClockSyncMasterCam; }

    std::size_t ClockSyncMasterCam = 0; ///< whose sensor gives the frames their time
    std::size_t masterCamPreview = 0;
    std::size_t flashCam = 0;
    /// How much more light the slave needs, and how much of that may be time.
    static constexpr std::array<float, 2> usualRatio = {tele_exposure_ratio, 1};
    std::array<float, 2> exposureRatio = usualRatio;
    bool longExposure = false;

    ic::Machine<ic::MasterState, Event> hFSMMaster;
    std::array<Slave, cameras> slaves;
    bool slaveStarting = false; ///< its sensor has been started, and has sent nothing yet
    ic::u64 masterFrameStart = 0;
    ic::u64 framesToCapture = 0;
    u32 syncTagCounter = 0;
    sAEMetaDataExt followerResult = {}; ///< too large for the stack

  private:
    bool PropertyWrite(std::size_t ch, std::uint32_t id, std::uint32_t& value);
    std::optional<std::uint32_t> PropertyRead(std::size_t ch, std::uint32_t id) const;
    bool BothCapture() const { return Camera(0).IsCapturing() && Camera(1).IsCapturing(); }
    bool AeIntercept(std::size_t ch, CBuffer* buffer);
    void BracketRun();
    void BracketMissed(std::size_t ch, const sAEMetaDataExt& request);

    const Kind kind_;
    u32 heldSignals_ = 0;
    HeldBuffer bracketingRequest;
    std::size_t bracketCam = 0; ///< for which it was made
};
