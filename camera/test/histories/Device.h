#pragma once
// A device with all its cameras in somebody's hand, and the streams that its host has running.

#include "camera/controller/test/whole_camera.h"
#include "camera/test/histories/HandHeld.h"
#include "chip/host/camera/depth_camera.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::test {

/// Two of them can't stream at once: wide and infrared, tele and front.
inline constexpr const char* camera_names[] = {"wide", "tele", "front", "infrared"};
inline constexpr std::uint16_t cameras = std::size(camera_names);

class Device : public CameraDevice {
  public:
    /// It is on, and its cameras are set up. CAMERA_MODULES=1 gives it other sensors, unless
    /// somebody fits them.
    explicit Device(const std::function<void(chip::CameraSystem&)>& fit = nullptr);

    bool open();
    /// The session of these cameras ends, and begins anew, while the others go on.
    bool renew(std::uint32_t channels);
    /// It sleeps and wakes within the session, while no camera streams.
    bool nap();
    /// Its client goes without a word, and another comes.
    void abandon();
    /// What a stream may have beside its small preview.
    enum Extra : unsigned { stills_too = 1, second_preview = 2, colours = 4, pyramid = 8 };
    /// The infrared camera has none of all this: its projector shines.
    bool start(std::uint16_t channel, std::uint32_t configuration, unsigned extras = 0);
    /// With all that a host sends before a stream of pictures and photographs.
    bool start_as_usual(std::uint16_t channel, std::uint32_t configuration);
    bool start_as_usual(std::uint16_t channel) {
        return start_as_usual(channel, usual_configurations[channel]);
    }
    /// As it was configured before.
    bool start_again(std::uint16_t channel);
    /// The projector's usual patterns.
    bool light();
    /// Both stabilisers work and the lens is held in its place; before the start.
    void steady(std::uint16_t channel);
    void end(std::uint16_t channel);
    void end_all_but(std::optional<std::uint16_t> channel);
    bool runs(std::uint16_t channel) const { return runs_[channel]; }
    void show_the_usual();

    /// With these a camera is looked at, and so fast are they.
    std::array<std::uint32_t, cameras> usual_configurations = {binned}, usual_rates = {};
    struct Frame {
        std::span<std::byte> metadata;
        const chip::PreviewStream::Picture* picture; ///< null for the infrared camera's
    };
    unsigned picture_buffers = 4;            ///< for each stream
    std::uint32_t width = 528, height = 378; ///< of its pictures
    /// What a story has changed, by command and camera.
    std::map<std::pair<eCIspCmdID, std::uint16_t>, std::vector<std::uint32_t>> settings_before;
    std::vector<std::string> answers; ///< to a story's orders, in words
    std::function<void(std::uint16_t channel, const Frame&)> on_frame, on_still;
    /// Of any buffers, by another camera than the infrared one.
    std::function<void(std::uint16_t channel, const chip::CameraHost::Delivery&)> on_delivery;
    unsigned frames(std::uint16_t channel) const { return frames_[channel]; }
    unsigned stills(std::uint16_t channel) const {
        return streams_[channel].pictures(chip::PreviewStream::still);
    }
    /// So many more. False: none comes for too long.
    bool wait_for_frames(std::uint16_t channel, unsigned count);

    chip::DepthCamera depth{system};
    HandHeld hand{system};

  private:
    void fit_other_modules();
    bool add(std::uint16_t channel, unsigned extras);
    bool launch(std::uint16_t channel);
    void take(std::uint16_t channel, const Frame& frame);

    std::deque<chip::PreviewStream> streams_; ///< of all but the infrared camera
    std::array<bool, cameras> runs_ = {};
    std::array<unsigned, cameras> frames_ = {};
};

} // namespace camera::test
