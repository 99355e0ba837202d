#pragma once
// A device with three cameras, and the streams that its host has running.

#include "camera/controller/test/whole_camera.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::test {

inline constexpr const char* camera_names[] = {"wide", "tele", "front"};

class Device : public CameraDevice {
  public:
    /// It is on, and its cameras are set up.
    Device();

    bool open();
    /// With a small preview, and with stills of that size if it should.
    bool start(std::uint16_t channel, std::uint32_t configuration, bool withStills = false);
    /// As it was configured before.
    bool start_again(std::uint16_t channel);
    void end(std::uint16_t channel);
    void end_all_but(std::optional<std::uint16_t> channel);
    void show_the_usual();

    std::deque<chip::PreviewStream> streams; ///< one for each camera
    std::array<bool, std::size(camera_names)> runs = {};

  private:
    static constexpr std::uint32_t width = 528, height = 378;
};

} // namespace camera::test
