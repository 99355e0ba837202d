#pragma once
// The camera's previews: what comes of each frame, with none missing.

#include "camera/records/host_sections_3a.h"
#include "chip/demo/whole_chip.h"
#include "chip/host/camera/preview_stream.h"

namespace chip::demo {

class Previews {
  public:
    static constexpr std::uint32_t width = 352, height = 288, frame_rate = 30;

    /// What the metadata of the newest frames say.
    struct Reading {
        std::uint64_t began_at = 0; ///< when the sensor began to send the frame, in time codes
        sCIspMetaDataSharedAE exposure{};
        sCIspMetaDataSharedAWB balance{};
        sCIspMetaDataSharedAF focus{};
    };

    struct Size {
        std::uint32_t width = Previews::width, height = Previews::height;
    };

    explicit Previews(CameraSystem& camera) : Previews(camera, Size()) {}
    Previews(CameraSystem& camera, Size size);

    /// With exposure and white balance in the loop.
    bool start();
    /// From now on the firmware itself decides when a search is due.
    bool focus_continuously();
    bool place_lens(std::uint8_t position);
    bool stop();

    /// Whether the next streams' frames are warped against the shaking of the hand. The hub has to
    /// tell the camera how the device moves.
    void steady(bool on) { is_steady_ = on; }
    /// How finely the models draw the frames that the sensor hasn't sent yet.
    void set_detail(Detail detail);
    const Reading& reading() const { return reading_; }
    /// Hears of each picture. None is kept here.
    std::function<void(VideoPicture)> on_picture = [](VideoPicture) {};
    /// How many the camera has delivered.
    std::size_t count() const { return count_; }
    /// Frames of the sensor's that didn't come, or were spoilt.
    unsigned missing() const { return missing_; }

  private:
    void take(const PreviewStream::Picture& picture);
    bool switch_stabiliser();

    CameraSystem& system_;
    CameraHost& camera_ = system_.camera;
    PreviewStream stream_;
    const Size size_;
    bool is_steady_ = false;
    Reading reading_{};
    std::size_t count_ = 0;
    std::optional<std::uint32_t> last_frame_; ///< by the firmware's count
    unsigned missing_ = 0;
};

} // namespace chip::demo
