#pragma once
// Processed pictures from one camera, on a channel that has been set up:
//
//     PreviewStream stream(camera, 0);
//     stream.on_picture = [](const PreviewStream::Picture& it) { it.save("camera.png"); };
//     stream.configure(0, 1056, 756) && stream.start() && stream.wait_for_pictures(1) &&
//     stream.stop();

#include "chip/host/camera/camera_host.h"
#include "chip/host/png.h"

namespace chip {

class PreviewStream {
  public:
    PreviewStream(CameraHost& camera, std::uint16_t channel) : camera_(camera), channel_(channel) {}
    ~PreviewStream() { camera_.listen(channel_, nullptr); }
    PreviewStream(const PreviewStream&) = delete;
    PreviewStream& operator=(const PreviewStream&) = delete;

    /// Selects one of the sensor's configurations, and the size of the pictures.
    bool configure(std::uint32_t configuration, std::uint32_t width, std::uint32_t height);
    /// Lends so many buffers for pictures, and as many for their metadata.
    bool start(unsigned buffers = 4);
    /// All buffers have come back afterwards, and are freed.
    bool stop();

    /// So many more.
    bool wait_for_pictures(unsigned count);
    unsigned pictures() const { return pictures_; }

    /// Full-range BT.601 in two planes, 4:2:0. The memory is the firmware's again after the call.
    struct Picture {
        std::span<const std::byte> luma, chroma;
        std::span<std::byte> metadata; ///< of the same frame; empty if none has come with it
        std::uint32_t width, height, stride;

        std::array<std::uint8_t, 3> ycc(std::uint32_t x, std::uint32_t y) const;
        Rgb8 rgb(std::uint32_t x, std::uint32_t y) const;
        /// As a PNG file; see chip/files.h.
        bool save(const char* path) const;
    };
    std::function<void(const Picture&)> on_picture;

  private:
    std::size_t luma_bytes() const { return std::size_t{output_.stride[0]} * output_.height; }
    void take(const CameraHost::Delivery& delivery);

    CameraHost& camera_;
    const std::uint16_t channel_;
    sCIspCmdChOutputConfigSet output_;
    unsigned pictures_ = 0;
};

} // namespace chip
