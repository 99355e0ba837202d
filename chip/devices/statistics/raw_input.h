#pragma once
// The frame that reaches an engine: from a sensor, or from memory.

#include "chip/devices/front_end/sensor_interface.h"
#include "chip/devices/scene/shot.h"

namespace chip::statistics {

/// A value for each place of a 2 x 2 quad, row by row; 16 bits with the pedestal.
using Quad = std::array<std::int32_t, 4>;

class RawInput {
  public:
    virtual ~RawInput() = default;
    /// The points that follow stand for squares of so many pixels.
    virtual void set_footprint(float pixels) = 0;
    /// Pixel n lies from n to n + 1.
    virtual Quad at(float x, float y) = 0;
    /// What a point of exact detail stands for, once it is decimated: four quads.
    static bool is_decimated_pixel(float footprint) { return footprint > 2 && footprint <= 4; }

    std::int32_t width = 0, height = 0;
};

class SensorInput final : public RawInput {
  public:
    SensorInput(const Scene& scene, const SensorFrame& frame, const Cutout& cutout);
    void set_footprint(float pixels) override;
    Quad at(float x, float y) override;

  private:
    using Codes = std::array<std::uint16_t, 4>;
    Codes codes_at(float x, float y);

    const Scene& scene_;
    const SensorFrame& frame_;
    const Cutout cutout_;
    bool exact_ = false;
    std::optional<Shot> shot_;
};

/// Averages the four quads of a decimated pixel. Of a larger footprint it takes the nearest one.
class MemoryInput final : public RawInput {
  public:
    MemoryInput(const isp::PixelReader& reader, const Cutout& cutout);
    void set_footprint(float pixels) override;
    Quad at(float x, float y) override;

  private:
    Quad nearest(float x, float y) const;

    bool averages_ = false;
    const isp::PixelReader reader_;
    const Cutout cutout_;
};

} // namespace chip::statistics
