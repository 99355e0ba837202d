#pragma once
// A group of cameras that stream together, each with a capture filter.

#include "camera/bases/CICBase.h"
#include "camera/standins/StandIn.h"

class CImageCaptureWrapper : public camera::StandIn<CMultiFilter> {
  public:
    CImageCaptureWrapper(const char* name, CObject* parent, int priority, std::size_t channelBase,
                         std::size_t cameraCount);
    ~CImageCaptureWrapper() override;

    /// Builds the capture filters.
    void Run(bool);
    CICBase* CaptureFilterGet(std::size_t ch) const;
    int ChannelStartAsync(std::size_t camera) { return ChannelStart(camera); }
    int WaitForAsyncStartDone(std::size_t) { return 0; }
    int ChannelReset(std::size_t) { return 0; }

  private:
    const int priority_;
    const std::size_t channelBase_;
    CICBase* hIC_[4] = {};
};
