#pragma once
// From raw pixels in memory to luma and chroma: the raw scalers, the Bayer block and the demosaic
// block.

#include "chip/devices/isp/stages/defects.h"
#include "chip/devices/isp/stages/highlights.h"

#include <memory>

namespace chip::isp {

/// Up to the end of the Bayer block.
class RawStages {
  public:
    RawStages(const Job& job, bool has_focus_pixels);

    /// A pixel in its own colour.
    std::int32_t operator()(Point at) const;
    /// In all three, from its neighbours.
    Pixel demosaiced(Point at) const;
    void report_defects(const Job& job) const {
        for (const Scaler& scaler : scalers_)
            scaler.input.report(job);
    }
    void collect_focus_pixels(const Job& job) const {
        for (const Scaler& scaler : scalers_)
            scaler.input.collect_focus_pixels(job);
    }

  private:
    struct Scaler {
        Scaler(const Job& job, int unit, std::uint32_t channel, bool has_focus_pixels);
        MendedReader input;
        Curves linearisation;
        std::int32_t offset[4] = {};
        Gain black_level;
        std::int64_t step;  ///< of the horizontal scaler
        std::int32_t first; ///< of its columns that are merged
    };
    struct Source {
        const Scaler& scaler;
        Point at;
    };

    std::uint32_t colour_at(Point at) const { return first_pixel_ ^ (at.x & 1) ^ (at.y & 1) << 1; }
    Source source_of(Point at) const;
    std::int32_t sample(Point at) const;
    using Neighbours = std::array<Triple, 3>; ///< rows, with the pixel in the middle
    Neighbours neighbours(Point at, const Source& source) const;
    std::int32_t corrected(Point at, const Source& source, std::int32_t value,
                           std::uint32_t colour) const;

    std::vector<Scaler> scalers_;
    std::int32_t seam_ = INT32_MAX; ///< the first column that is the second scaler's
    Point size_;
    std::uint32_t first_pixel_;
    Shading shading_;
    Gain white_balance_;
    Highlights highlights_;
};

class FrontHalf {
  public:
    FrontHalf(const Job& job, std::shared_ptr<const RawStages> raw, Detail detail);
    /// In the coordinates of the full-resolution scaler's output.
    Pixel operator()(Point at) const;
    Point size() const { return size_; }
    /// Whether the blocks behind it work on a picture of half the size.
    bool is_split() const { return split_; }
    const std::shared_ptr<const RawStages>& raw() const { return raw_; }

  private:
    std::shared_ptr<const RawStages> raw_;
    Curves gamma_;
    ColourMatrix to_ycc_;
    Resampler scaler_;
    Point size_;
    bool split_;
};

} // namespace chip::isp
