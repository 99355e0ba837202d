#pragma once
// One camera as its host uses it, on a channel that has been set up:
//
//     CameraStream stream(camera, 0);
//     stream.configure(6) && stream.start() && stream.wait_for_frames(10) && stream.stop();
//
// Raw frames come one by one, as the pipeline lets go of them.

#include "arch/round_up.h"
#include "chip/host/camera/camera_host.h"

namespace chip {

/// A sample of 16 bits for each pixel. The memory is the firmware's again after the call.
struct RawFrame {
    std::span<const std::byte> memory;
    std::uint32_t width, height, stride;

    std::uint16_t at(std::uint32_t x, std::uint32_t y) const;
};

/// The host's own buffers for a configuration's raw frames.
class RawBuffers {
  public:
    RawBuffers(CameraHost& camera, std::uint16_t channel) : camera_(camera), channel_(channel) {}

    /// After the configuration has been selected.
    bool configure(std::uint32_t configuration);
    bool lend(unsigned count);
    /// Without memory if none has come.
    RawFrame frame_in(const CameraHost::Delivery& delivery) const {
        return {delivery.of(CISP_POOL_RAW), configuration_.width, configuration_.height, stride()};
    }
    const sCIspCmdChCameraConfigGet& configuration() const { return configuration_; }

  private:
    std::uint32_t stride() const { return arch::round_up(2 * configuration_.width, 64); }

    CameraHost& camera_;
    const std::uint16_t channel_;
    sCIspCmdChCameraConfigGet configuration_ = {};
};

class CameraStream {
  public:
    CameraStream(CameraHost& camera, std::uint16_t channel)
        : camera_(camera), channel_(channel), raw_(camera, channel) {}
    ~CameraStream() { camera_.listen(channel_, nullptr); }
    CameraStream(const CameraStream&) = delete;
    CameraStream& operator=(const CameraStream&) = delete;

    /// Selects one of the sensor's configurations, with raw frames in the host's own buffers.
    bool configure(std::uint32_t configuration);
    /// Lends so many buffers for raw frames, and as many for their metadata.
    bool start(unsigned buffers = 3);
    bool standby(bool enter);
    /// All buffers have come back afterwards, and are freed.
    bool stop();

    /// So many more.
    bool wait_for_frames(unsigned count);
    unsigned frames() const { return frames_; }

    using RawFrame = chip::RawFrame;
    std::function<void(const RawFrame&)> on_frame;
    CameraHost::Listener on_delivery; ///< of any buffers

    const sCIspCmdChInfoGet& info() const { return info_; }
    const sCIspCmdChCameraConfigGet& configuration() const { return raw_.configuration(); }

  private:
    void take(const CameraHost::Delivery& delivery);

    CameraHost& camera_;
    const std::uint16_t channel_;
    RawBuffers raw_;
    sCIspCmdChInfoGet info_;
    unsigned frames_ = 0;
};

} // namespace chip
