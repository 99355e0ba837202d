#pragma once
// Processed pictures from one camera, on a channel that has been set up:
//
//     PreviewStream stream(camera, 0);
//     stream.on_picture = [](const PreviewStream::Picture& it) { it.save("camera.png"); };
//     stream.configure(0, 1056, 756) && stream.start() && stream.wait_for_pictures(1) &&
//     stream.stop();

#include "chip/host/camera/camera_stream.h"
#include "chip/host/png.h"

namespace chip {

/// Takes full-range BT.601.
Rgb8 rgb_of(const std::array<std::uint8_t, 3>& ycc);

class PreviewStream {
  public:
    enum Output : std::size_t { preview, second, still, outputs };

    PreviewStream(CameraHost& camera, std::uint16_t channel)
        : camera_(camera), channel_(channel), raw_(camera, channel) {}
    ~PreviewStream() { camera_.listen(channel_, nullptr); }
    PreviewStream(const PreviewStream&) = delete;
    PreviewStream& operator=(const PreviewStream&) = delete;

    /// Selects one of the sensor's configurations, and the size of the preview. The scalers reach
    /// down to a quarter of their input; a smaller picture shows only a part of it.
    bool configure(std::uint32_t configuration, std::uint32_t width, std::uint32_t height);
    /// Afterwards: another output, or other settings for the preview.
    bool set_output(Output output, std::uint32_t width, std::uint32_t height,
                    eCIspVOutputColorRangeModes range = CISP_COLOR_RANGE_FULL_601);
    /// Lends so many buffers for pictures, and as many for their metadata.
    bool start(unsigned buffers = 4);
    /// All buffers have come back afterwards, and are freed.
    bool stop();

    /// Takes the newest frame. Comes back when the still has arrived.
    bool take_still();
    /// So many more.
    bool wait_for_pictures(unsigned count, Output output = preview);
    unsigned pictures(Output output = preview) const { return pictures_[output]; }

    /// Two planes, 4:2:0. The memory is the firmware's again after the call.
    struct Picture {
        std::span<const std::byte> luma, chroma;
        std::span<std::byte> metadata; ///< of the same frame; empty if none has come with it
        std::uint32_t width, height, stride;
        Output output = preview;
        std::uint64_t arrival = 0; ///< by the coprocessor's clock
        bool overrun = false;      ///< something was written behind a row or behind a plane
        RawFrame raw = {};         ///< of the same frame; without memory if none has come with it

        std::array<std::uint8_t, 3> ycc(std::uint32_t x, std::uint32_t y) const;
        /// These two take it for full-range BT.601.
        Rgb8 rgb(std::uint32_t x, std::uint32_t y) const;
        /// As a PNG file; see chip/files.h.
        bool save(const char* path) const;
    };
    std::function<void(const Picture&)> on_picture;
    CameraHost::Listener on_delivery; ///< of any buffers
    /// Buffers for the stills' metadata. The history takes one for each frame that it keeps.
    unsigned still_blocks = 2;
    /// For raw frames, which then come with their pictures. Set it before configure().
    unsigned raw_buffers = 0;

  private:
    std::size_t luma_bytes(Output output) const {
        return std::size_t{output_[output].stride[0]} * output_[output].height;
    }
    void take(const CameraHost::Delivery& delivery);

    CameraHost& camera_;
    const std::uint16_t channel_;
    RawBuffers raw_;
    sCIspCmdChOutputConfigSet output_[outputs];
    unsigned pictures_[outputs] = {};
};

} // namespace chip
