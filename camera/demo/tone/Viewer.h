#pragma once
// The wide camera's preview, and measurements of its last picture.

#include "chip/devices/scene/scene.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::demo {

class Viewer {
  public:
    static constexpr std::uint16_t wide = 0;
    static constexpr std::uint32_t whole_sensor = 0, width = 1056, height = 756;

    /// `saves` false: no picture gets fine detail, which takes most of the time.
    Viewer(chip::CameraSystem& system, bool saves);

    bool start(std::uint32_t configuration = whole_sensor);
    /// Lets so many pictures pass and keeps the last. With a path that one has fine detail, and is
    /// saved.
    bool look(unsigned pictures, const char* path = nullptr);
    /// Keeps a still instead.
    bool take_still();
    bool property(std::uint32_t id, std::uint32_t value);

    /// The level, up to 255, around a place that is given in fractions of the picture.
    chip::Rgb level(float x, float y) const;
    /// The luma of a part of the scene, in a picture of the whole sensor.
    float level(const chip::Area& area) const;
    /// The light in the corners against that in the centre, if the tone curve is BT.709.
    struct Corners {
        float green;  ///< their mean
        float uneven; ///< how far any colour in any of them is from 1
    };
    Corners corners() const;
    std::span<std::byte> metadata() { return metadata_; }

    chip::PreviewStream stream;

  private:
    void keep(const chip::PreviewStream::Picture& picture);

    chip::CameraSystem& system_;
    const bool saves_;
    std::vector<std::byte> luma_, chroma_, metadata_;
    chip::PreviewStream::Picture kept_ = {};
};

} // namespace camera::demo
