#pragma once
// Recovers highlights. Where the long exposure clips, the short one tells the colour that was
// there.
//
// Between the two blocks lies a small picture, the map of hues. Each of its cells stands for a quad
// of the thumbnails, with six samples: red, green and blue as the long exposure saw them, and as
// the short one did. The order is this model's own.

#include "chip/devices/isp/job.h"
#include "chip/devices/isp/stages/shading.h"

namespace chip::isp {

/// Makes the map.
class HueMap final : public Stage {
  public:
    void finish(const Job& job, std::uint32_t section) override;
};

/// The end of the Bayer block. White balance has left room for the highlights, and made the picture
/// darker by it, until tone mapping. Here it gets back what the shading's table lacks, and a soft
/// clip keeps the corners' highlights in range.
class Highlights {
  public:
    explicit Highlights(const Job& job);
    bool is_on() const { return map_.has_value(); }
    Pixel operator()(Point at, Pixel in, const Shading& shading) const;

  private:
    /// As the long exposure would have seen it.
    std::int32_t short_exposure(Point at, std::int32_t component) const;
    std::int32_t in_range(std::int64_t level) const;

    std::optional<Grid> map_;
    std::uint64_t step_x_ = 0, step_y_ = 0;        ///< in cells, with 32 fraction bits
    std::int64_t clips_[3] = {};                   ///< where each colour of the long exposure ends
    std::array<std::int32_t, 17> weights_[3] = {}; ///< of the short one, on the way there
    // With 12 fraction bits.
    std::int64_t short_gain_ = 0, shading_gain_ = 0, room_ = 0;
    std::int64_t white_ = 0, soft_from_ = 0;
    std::array<std::int64_t, 65> soft_clip_ = {}; ///< from there to the brightest highlight
};

} // namespace chip::isp
