#pragma once
// What the rear and the front pair of cameras have in common. The two run each by itself: a request
// to run them in step is refused.

#include "camera/filters/IC/CImageCaptureWrapper.h"

class CImageCaptureFiskeStub;

class CImageCaptureFiskePair : public CImageCaptureWrapper {
  public:
    static constexpr std::size_t cameras = 2;

    ~CImageCaptureFiskePair() override { Retire(); }

  protected:
    using Names = std::array<const char*, cameras>;
    /// With `boardNames` the others are only for cameras that the board gives none.
    CImageCaptureFiskePair(const char* name, CObject* parent, int priority, std::size_t channelBase,
                           std::size_t chTot, const Names& names, bool boardNames);

    void InstallDevices() override;
    bool GroupCommand(std::size_t ch, std::int32_t opcode, void* arguments) override;

    std::size_t ClockSyncMasterCam = 0; ///< whose sensor gives the frames their time
    std::size_t masterCamPreview = 0;
    std::array<float, 2> exposureRatio = {2.8286f, 1};
    bool longExposure = false;

  private:
    CImageCaptureFiskeStub& Camera(std::size_t ch) const;
    bool PropertyWrite(std::size_t ch, std::uint32_t id, std::uint32_t value);
    std::optional<std::uint32_t> PropertyRead(std::uint32_t id) const;

    const Names names_;
    const bool boardNames_;
};
