#pragma once
// The way from the camera to the encoder: every preview becomes a frame of one H.265 stream.

#include "camera/records/host_sections_3a.h"
#include "chip/demo/whole_chip.h"
#include "chip/host/camera/preview_stream.h"

namespace chip::demo {

class Recorder {
  public:
    static constexpr std::uint32_t width = 352, height = 288, frame_rate = 30;

    /// What the metadata of the newest frames say.
    struct Reading {
        sCIspMetaDataSharedAE exposure;
        sCIspMetaDataSharedAWB balance;
        sCIspMetaDataSharedAF focus;
    };

    explicit Recorder(WholeChip& chip);

    /// Begins a take, with exposure and white balance in the loop.
    bool start();
    /// Starts one search.
    bool focus_once();
    bool place_lens(std::uint8_t position);
    /// Waits for a preview, and hands all that have come to the encoder.
    bool next();
    /// Ends the take. False unless each of the sensor's frames has been coded.
    bool stop();

    /// How finely the models draw the frames that the sensor hasn't sent yet.
    void set_detail(Detail detail);
    const Reading& reading() const { return reading_; }
    /// All that the camera has delivered.
    const std::vector<VideoPicture>& pictures() const { return pictures_; }
    /// Of the takes that have ended.
    const std::vector<std::uint8_t>& stream() const { return stream_; }

  private:
    void take(const PreviewStream::Picture& picture);
    bool hand_over();

    WholeChip& chip_;
    CameraHost& camera_ = chip_.camera.camera;
    PreviewStream preview_;
    std::optional<EncoderSession> session_;

    Reading reading_{};
    std::vector<VideoPicture> pictures_;
    std::size_t first_of_take_ = 0, handed_over_ = 0;
    std::optional<std::uint32_t> last_frame_; ///< by the firmware's count
    bool is_whole_ = true;
    std::vector<std::uint8_t> stream_;
};

/// These pictures side by side, as a PNG file.
std::vector<std::byte> strip_of(std::span<const VideoPicture> pictures);

} // namespace chip::demo
