#pragma once
// The way from the camera to the encoder: every preview becomes a frame of one H.265 stream.

#include "chip/demo/previews.h"

namespace chip::demo {

class Recorder {
  public:
    explicit Recorder(WholeChip& chip) : chip_(chip) {}

    /// Begins a take.
    bool start();
    /// Waits for a preview, and hands all that have come to the encoder.
    bool next();
    /// Ends the take. False unless each of the sensor's frames has been coded.
    bool stop();

    /// Where the pictures come from.
    Previews& camera() { return camera_; }
    const Previews& camera() const { return camera_; }
    /// Hears of each coded frame.
    std::function<void()> on_coded = [] {};
    /// The takes that have ended, one behind the other.
    const std::vector<std::uint8_t>& stream() const { return stream_; }

  private:
    bool hand_over();

    WholeChip& chip_;
    Previews camera_{chip_.camera};
    std::optional<EncoderSession> session_;
    std::size_t first_of_take_ = 0, handed_over_ = 0;
    std::vector<std::uint8_t> stream_;
};

/// These pictures side by side, as a PNG file.
std::vector<std::byte> strip_of(std::span<const VideoPicture> pictures);

} // namespace chip::demo
