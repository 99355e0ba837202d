// Cameras without sensors: no frame is captured.

#include "camera/filters/IC/CImageCaptureWrapper.h"

#include <new>

namespace {

class CaptureStandIn final : public camera::StandIn<CICBase> {
  public:
    using StandIn::StandIn;
    void Run() override {}
};

} // namespace

CImageCaptureWrapper::CImageCaptureWrapper(const char* name, CObject* parent, int priority,
                                           std::size_t channelBase, std::size_t cameraCount)
    : StandIn(name, parent, priority, cameraCount, 0, 1, 0, 12, 0, 0), priority_(priority),
      channelBase_(channelBase) {}

CImageCaptureWrapper::~CImageCaptureWrapper() {
    Stop();
    for (std::size_t i = 0; i < in_.channels && hIC_[i] != nullptr; ++i) {
        hIC_[i]->Stop();
        delete hIC_[i];
    }
}

void CImageCaptureWrapper::Run(bool) {
    constexpr int raw_pools = 10;
    for (std::size_t i = 0; i < in_.channels; ++i) {
        char name[nameSize];
        const std::size_t channel = channelBase_ + i;
        hIC_[i] = new (std::nothrow) CaptureStandIn(NameAppend(name, "", static_cast<int>(channel)),
                                                    this, priority_, channel, 1, raw_pools);
        PELLUM_CHECK(ASSERT, hIC_[i] != 0);
    }
}

CICBase* CImageCaptureWrapper::CaptureFilterGet(std::size_t ch) const {
    PELLUM_CHECK_TEXT(PRE, "ch < cameraTot", ch < in_.channels);
    return hIC_[ch];
}
