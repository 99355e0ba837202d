#pragma once
// The capture filter of a camera in a group. It has no task: its commands go to the group's
// wrapper, which calls it back on its own.

#include "camera/filters/IC/CImageCaptureFiske.h"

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

    void NewFrameProcessing(eStreamingMode mode) override;
    void AEUpdateSplitAndEnque(sAEMetaDataExt& ae, bool force) override;

    CImageCaptureWrapper& wrapper_;
    const std::size_t camera_; ///< within the group
    /// While the cameras run in step, an exposure waits here for that of the others. Without flags:
    /// none does.
    sAEMetaDataExt deferredAE = {};
};
