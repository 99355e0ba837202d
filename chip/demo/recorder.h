#pragma once
// The way from the camera to the encoder: every preview becomes a frame of one H.265 stream.

#include "chip/demo/previews.h"

#include <deque>

namespace chip::demo {

class Recorder {
  public:
    explicit Recorder(WholeChip& chip) : chip_(chip) {
        camera_.on_picture = [this](VideoPicture it) { waiting_.push_back(std::move(it)); };
    }

    /// Begins a take.
    bool start();
    /// Waits for a preview, and hands all that have come to the encoder.
    bool next();
    /// Ends the take. False unless each of the sensor's frames has been coded.
    bool stop();

    /// Where the pictures come from.
    Previews& camera() { return camera_; }
    const Previews& camera() const { return camera_; }
    // A long recording doesn't fit into memory, so nothing of it is kept here.

    /// Hears of each picture when the encoder gets it.
    std::function<void(const VideoPicture&)> on_picture = [](const VideoPicture&) {};
    /// Hears of each coded frame.
    std::function<void()> on_coded = [] {};
    /// Hears the stream, piece by piece.
    std::function<void(std::span<const std::uint8_t>)> on_stream = [](auto) {};

  private:
    bool hand_over();
    void pass_on_stream();

    WholeChip& chip_;
    Previews camera_{chip_.camera};
    std::optional<EncoderSession> session_;
    std::deque<VideoPicture> waiting_; ///< for the encoder
    std::size_t coded_ = 0;
};

/// Draws where the face is.
void frame(VideoPicture& picture, const Previews::Face& face);
/// These pictures side by side, as a PNG file.
std::vector<std::byte> strip_of(std::span<const VideoPicture> pictures);

} // namespace chip::demo
