#include "camera/filters/IC/CImageCaptureFiskeStub.h"

#include "camera/filters/IC/CImageCaptureWrapper.h"
#include "camera/filters/IC/core/common.h"

CImageCaptureFiskeStub::CImageCaptureFiskeStub(const char* name, CObject* parent, int priority,
                                               std::size_t virtualCh, CImageCaptureWrapper* wrapper)
    : CImageCaptureFiske(name, parent, priority, virtualCh, false), wrapper_(*wrapper),
      camera_(virtualCh - wrapper->channelBaseNumber) {
    PELLUM_CHECK(PRE, virtualCh >= wrapper->channelBaseNumber);
}

/// The camera travels beside the arguments: not all commands have a channel among them.
int CImageCaptureFiskeStub::Cmd(sCIOObjectCmd* cmd, int timeout) {
    cmd->message.route = static_cast<u16>(camera_ + 1);
    return wrapper_.Cmd(cmd, timeout);
}

void CImageCaptureFiskeStub::CmdDeferringRequest() { wrapper_.CmdDeferringRequest(); }
void CImageCaptureFiskeStub::CmdAcknowledge() { wrapper_.CmdAcknowledge(); }
void CImageCaptureFiskeStub::CmdRefuse() { wrapper_.CmdRefuse(); }
void CImageCaptureFiskeStub::CmdAbandon() { wrapper_.CmdAbandon(); }

int CImageCaptureFiskeStub::ChannelStart(std::size_t) { return wrapper_.ChannelStart(camera_); }
int CImageCaptureFiskeStub::ChannelStop(std::size_t, int timeout) {
    return wrapper_.ChannelStop(camera_, timeout);
}
int CImageCaptureFiskeStub::BindInput(std::size_t, std::size_t port, std::size_t pin, CPipe* pipe) {
    return wrapper_.BindInput(camera_, port, pin, pipe);
}
int CImageCaptureFiskeStub::BindOutput(std::size_t, std::size_t port, std::size_t pin,
                                       CPipe* pipe) {
    return wrapper_.BindOutput(camera_, port, pin, pipe);
}
int CImageCaptureFiskeStub::BindBufferPool(std::size_t, std::size_t port, std::size_t pin,
                                           CBufferPool* pool) {
    return wrapper_.BindBufferPool(camera_, port, pin, pool);
}

void CImageCaptureFiskeStub::AEUpdateSplitAndEnque(sAEMetaDataExt& ae, bool force) {
    if (wrapper_.syncMode == 0 || force)
        return CImageCaptureFiske::AEUpdateSplitAndEnque(ae, force);
    if (ae.updateFlags != 0) deferredAE = ae;
}

/// One frame of each period is captured, and every one that belongs to a capture of the group.
void CImageCaptureFiskeStub::NewFrameProcessing(eStreamingMode mode) {
    constexpr u32 fewRows = 8;
    if (wrapper_.IsSyncedFrame(camera_)) sync.skipCounter = 0;
    const bool skipped = sync.skipCounter != 0 ||
                         (sync.frameSkippingInterval == 0 && !wrapper_.IsSyncedFrame(camera_));
    CImageCaptureFiske::NewFrameProcessing(skipped ? STREAMING_MODE_STANDBY : mode);
    if (wrapper_.syncMode != 0 && skipped) {
        SensorWindowSet({0, 0, config.sensorWidth, fewRows}, true);
        zoom.sensorWindowed = zoom.sensorCropChanged = true;
    }
    hSensor->UpdateQuietTime();
    sync.previousSkipCounter = sync.skipCounter;
    sync.skipCounter =
        sync.skipCounter + 1 >= sync.frameSkippingInterval ? 0 : sync.skipCounter + 1;
}
