#pragma once
// A group of cameras that stream together. Each has a capture filter, and all of them run on the
// wrapper's task, so what keeps them in step needs no lock. Within the group cameras count from 0.

#include "camera/bases/CICBase.h"

#include <optional>

class CImageCaptureAbrin;

inline constexpr std::size_t CICWRAPPER_CAM_MAX = 4;

class CImageCaptureWrapper : public CMultiFilter {
  public:
    CImageCaptureWrapper(const char* name, CObject* parent, int priority, std::size_t channelBase,
                         std::size_t chTot);
    ~CImageCaptureWrapper() override;

    /// Builds the capture filters, finds their sensors, and starts the task.
    void Run(bool);
    CICBase* CaptureFilterGet(std::size_t ch) const;

    int ChannelStartAsync(std::size_t ch);
    /// Until the camera's sensor has booted, too.
    int WaitForAsyncStartDone(std::size_t ch);
    /// This one takes a channel of the whole camera, and ignores those of other groups.
    int ChannelReset(std::size_t channel);
    int SessionStatusGet(sCICWrapperCmdSessionStatusGet* pSessionStatus);
    int BindOutput(std::size_t ch, std::size_t port, std::size_t pin, CPipe* pipe) override;
    int BindBufferPool(std::size_t ch, std::size_t port, std::size_t pin,
                       CBufferPool* pool) override;

    // On the wrapper's task.
    void ChannelStarted(std::size_t ch) override;
    void ChannelStopped(std::size_t ch) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) final;
    int SignalProcessor(SEMA semaphore) override;

  protected:
    friend class CImageCaptureFiskeStub;

    /// Fills hIC.
    virtual void InstallDevices() = 0;
    /// Exposures and zooms then wait for the group.
    virtual bool InStep() const { return false; }
    /// Whether the group starts that camera's sensor.
    virtual bool Follows(std::size_t /*ch*/) const { return false; }
    virtual bool IsSyncedFrame(std::size_t /*ch*/) const { return false; }
    virtual bool HoldsBurst() const { return false; }
    virtual void AllChannelsReady() {}
    /// True: the command was the group's, and doesn't go on to the camera.
    virtual bool GroupCommand(std::size_t /*ch*/, std::int32_t /*opcode*/, void* /*arguments*/) {
        return false;
    }
    /// The camera has been given one.
    virtual void CommandDone(std::size_t /*ch*/, std::int32_t /*opcode*/) {}
    void ApplySynchronizedZoom();
    /// For the destructor of a subclass: from here on the task calls nothing of it.
    void Retire();

    const std::size_t channelBaseNumber;
    std::array<CImageCaptureAbrin*, CICWRAPPER_CAM_MAX> hIC = {};
    std::uint32_t syncMode = 0; ///< not 0: the cameras are to run in step

  private:
    void CmdBindOutput(const camera::ChannelHead& head, std::size_t pin, CPipe* pipe);
    void CmdBindBufferPool(const camera::ChannelHead& head, std::size_t pin, CBufferPool* pool);
    void CmdWaitForStart(const camera::ChannelHead& head);
    void CmdSessionStatusGet(const camera::ChannelHead&, sCICWrapperCmdSessionStatusGet* status);
    void CmdMultiCamZoomUpdate(const camera::ChannelHead&, std::uint8_t count,
                               sMultiCamZoomCmdParam* zooms);
    /// Before a newer one that doesn't wait: else it would come after that. And before a stop, as
    /// the next stream goes on with it.
    void ApplyPendingZoom(std::size_t ch);

    std::array<std::optional<sZoomParam>, CICWRAPPER_CAM_MAX> pendingZoom;
};
