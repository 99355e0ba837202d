#pragma once
// Where a preview of the wide camera's whole view has the colour chart, and what it should show.

#include "chip/devices/scene/shot.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::demo {

class Chart {
  public:
    using Picture = chip::PreviewStream::Picture;
    static constexpr unsigned patches = 24, blue = 12, green = 13, red = 14, white = 18, black = 23;

    /// Compares the scene as it is now, and a frame of the sensor's with the picture's exposure.
    Chart(const chip::Scene& scene, const chip::SensorFrame& frame, const Picture& picture);

    struct Pixel {
        std::uint32_t x, y;
    };
    Pixel middle_of(unsigned patch) const;
    chip::Rgb8 shown(unsigned patch) const;
    /// From the scene and from the gains, matrix and curve that the picture's metadata report. It
    /// knows neither shading nor local tones.
    chip::Rgb8 expected(unsigned patch);
    /// By how many pixels the white patch's four edges are off, at most.
    float edge_error() const;

  private:
    chip::Shot::Point place_of(float x, float y) const;

    chip::Shot shot_;
    const Picture& picture_;
    const float scale_;
};

std::uint32_t frame_number(const chip::PreviewStream::Picture& picture);

} // namespace camera::demo
