#pragma once
// The camera's previews: what comes of each frame, with none missing.
//
// Usually they show the middle third of the view, from each of the sensor's pixels. The firmware
// focuses by phase, with the host's help, finds faces while it is bound to the accelerator, and
// keeps the picture steady while the hub tells it how the device moves.

#include "camera/records/host/sections_3a.h"
#include "chip/demo/whole_chip.h"
#include "chip/host/camera/preview_stream.h"

namespace chip::demo {

class Previews {
  public:
    static constexpr std::uint32_t width = 352, height = 264, frame_rate = 30;

    /// What the metadata of the newest frames say.
    struct Reading {
        std::uint32_t frame = 0;    ///< by the firmware's count
        std::uint64_t began_at = 0; ///< when the sensor began to send it, in time codes
        sCIspMetaDataSharedAE exposure{};
        sCIspMetaDataSharedAWB balance{};
        sCIspMetaDataSharedAF focus{};
    };
    /// In the preview's pixels.
    struct Face {
        std::uint32_t frame;
        float left, top, right, bottom;
    };

    explicit Previews(CameraSystem& camera) : Previews(camera, close_up) { steady(true); }
    /// The whole view from joined pixels, without faces and focus.
    Previews(CameraSystem& camera, std::uint32_t its_width, std::uint32_t its_height)
        : Previews(camera, {its_width, its_height, binned}) {}

    /// With exposure and white balance in the loop.
    bool start();
    bool stop();

    /// Whether the next streams' frames are warped against the shaking of the hand.
    void steady(bool on) { is_steady_ = on; }
    /// How finely the models draw the frames that the sensor hasn't sent yet.
    void set_detail(Detail detail);
    const Reading& reading() const { return reading_; }
    /// Hears of each picture. None is kept here.
    std::function<void(VideoPicture)> on_picture = [](VideoPicture) {};
    /// Hears of the first face of each frame that has one, after its picture.
    std::function<void(const Face&)> on_face = [](const Face&) {};
    /// How many the camera has delivered.
    std::size_t count() const { return count_; }
    /// Frames of the sensor's that didn't come, or were spoilt.
    unsigned missing() const { return missing_; }

  private:
    static constexpr std::uint32_t binned = 8, unbinned = 6; ///< the sensor's configurations
    struct View {
        std::uint32_t width, height, configuration;
        float zoom = 1;
    };
    /// The scalers reach down to a quarter.
    static constexpr View close_up = {width, height, unbinned, 2.875f};

    Previews(CameraSystem& camera, const View& view);
    bool is_close() const { return view_.zoom > 1; }
    bool zoom_in();
    bool look_for_faces();
    bool help_to_focus();
    bool focus_by_phase();
    bool switch_stabiliser();
    void take(const PreviewStream::Picture& picture);
    void take_faces(const CameraHost::Delivery& delivery);

    CameraSystem& system_;
    CameraHost& camera_ = system_.camera;
    PreviewStream stream_;
    const View view_;
    bool is_steady_ = false;
    Reading reading_{};
    std::size_t count_ = 0;
    std::optional<std::uint32_t> last_frame_; ///< by the firmware's count
    unsigned missing_ = 0;
};

/// For the previews' usual view: a textured board with a colour chart and a face on it.
Surfaces board_at(float x, float y, float metres);

/// How the device had turned when it took the frame.
Rotation turn_at(WholeChip& chip, const Previews::Reading& reading);

} // namespace chip::demo
