#pragma once
// The capture filter of a camera in a group. It has no task: its commands go to the group's
// wrapper, which calls it back on its own.

#include "camera/filters/IC/CImageCaptureFiske.h"
#include "camera/filters/IC/algorithms/exposure_matching.h"

class CImageCaptureWrapper;

class CImageCaptureFiskeStub final : public CImageCaptureFiske {
  public:
    CImageCaptureFiskeStub(const char* name, CObject* parent, int priority, std::size_t virtualCh,
                           CImageCaptureWrapper* wrapper);

    int Cmd(sCIOObjectCmd* cmd, int timeout) override;
    void CmdDeferringRequest() override;
    void CmdAcknowledge() override;
    void CmdRefuse() override;
    void CmdAbandon() override;
    int Start() override { return 0; }
    int Stop() override { return 0; }
    int ChannelStart(std::size_t) override;
    int ChannelStop(std::size_t, int timeout = PELLUM_FOR_EVER) override;
    int BindInput(std::size_t, std::size_t port, std::size_t pin, CPipe* pipe) override;
    int BindOutput(std::size_t, std::size_t port, std::size_t pin, CPipe* pipe) override;
    int BindBufferPool(std::size_t, std::size_t port, std::size_t pin, CBufferPool* pool) override;

  private:
    friend class CImageCaptureFiskePair;
    friend class CImageCaptureFiskeDualFront;
    friend class CImageCaptureFiskeDualPrime;

    using CImageCaptureFiske::SignalProcess;
    bool SensorProgram() override;
    void StartStreaming() override;
    void Restart() override;
    /// Programs the sensor anew, on the task "Capture_start": the partner's frames go on meanwhile.
    void Reprogram();
    /// Counts from the sensor's next start.
    void SensorRoleSet(u32 role);
    /// Starts a sensor that runs in another role anew after this frame, as after a fault of its
    /// link.
    void SensorRoleApply();
    /// Its frames come, and will go on coming.
    bool IsRunning() const;
    ic::SensorTiming Timing() const;

    void DeferredApply();
    /// Its own exposure is due again, as it was asked for last. Light is only the host's: exposure
    /// control measures no follower, and would leave its own on.
    void DeferredReturn();
    /// Even while the cameras run in step.
    void AeControlNow(const sAEMetaDataExt& result);
    void DeferredFollow(CImageCaptureAEMultiQ& queue);

    void NewFrameProcessing(eStreamingMode mode) override;
    void AEUpdateSplitAndEnque(sAEMetaDataExt& ae, bool force) override;
    void PendingExposureTake(sAEMetaData& ae) override;
    void PendingLightEnd() override;
    bool BurstWaits() override;

    CImageCaptureWrapper& wrapper_;
    const std::size_t camera_; ///< within the group
    /// While the cameras run in step, an exposure waits here for that of the others; while the
    /// sensor is programmed anew, for its start. Without flags: none does, and this is the last. It
    /// is never a burst's. 0: the stream hasn't begun.
    sAEMetaDataExt deferredAE = {};
    bool bypassesDeferral_ = false;
    bool awaitsMaster = false; ///< it is to stream, and the pair will start it
    bool readsFewRows_ = false;
    u32 sensorRole_ = 0, roleInForce_ = 0;
};
