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

    std::int32_t width = 0, height = 0;
};

class SensorInput final : public RawInput {
  public:
    SensorInput(const Scene& scene, const SensorFrame& frame, const Cutout& cutout);
    void set_footprint(float pixels) override;
    Quad at(float x, float y) override;

  private:
    const Scene& scene_;
    const SensorFrame& frame_;
    const Cutout cutout_;
    std::optional<Shot> shot_;
};

/// Takes the nearest quad, whatever the footprint.
class MemoryInput final : public RawInput {
  public:
    MemoryInput(const isp::PixelReader& reader, const Cutout& cutout);
    void set_footprint(float) override {}
    Quad at(float x, float y) override;

  private:
    const isp::PixelReader reader_;
    const Cutout cutout_;
};

} // namespace chip::statistics
