#pragma once
// The kinds of stages that occur in several blocks. Each takes its settings from a bank when it is
// built, and then works on single pixels.

#include "camera/IspEngine/registers/stages.h"
#include "chip/devices/isp/pixels.h"

#include <functional>
#include <memory>
#include <optional>

namespace chip::isp {

struct Point {
    std::int32_t x, y;
    bool operator==(const Point&) const = default;
};
using ::isp::get;
inline Point get(const Bank& bank, Pair pair, std::uint32_t base = 0) {
    return {static_cast<std::int32_t>(get(bank, pair.x.in(base))),
            static_cast<std::int32_t>(get(bank, pair.y.in(base)))};
}
/// Red, green and blue; or luma, Cb and Cr.
using Pixel = Triple;

/// Between two values, with 16 fraction bits.
constexpr std::int32_t blend(std::int32_t from, std::int32_t to, std::int32_t fraction) {
    return from + static_cast<std::int32_t>(std::int64_t{to - from} * fraction >> 16);
}

inline Point size_of(const Plane& plane) {
    return {static_cast<std::int32_t>(plane.width), static_cast<std::int32_t>(plane.height)};
}
/// Refuses a section that has been told another size than its neighbour delivers.
void check_size(std::uint32_t section, Point told, Point delivered);

/// Where a stage acts.
class Area {
  public:
    Area(const Bank& bank, Flag bypass, Region region, std::uint32_t base = 0);
    bool contains(Point at) const {
        return distance(start_.x, at.x) < width_ && distance(start_.y, at.y) < height_;
    }
    bool is_empty() const { return width_ == 0 || height_ == 0; }
    Point start() const { return start_; }

  private:
    /// What lies before is very far.
    static std::uint32_t distance(std::int32_t from, std::int32_t to) {
        return static_cast<std::uint32_t>(to) - static_cast<std::uint32_t>(from);
    }

    Point start_ = {};
    std::uint32_t width_ = 0, height_ = 0;
};

/// Its products have 12 fraction bits. What is added before and behind them is one summand.
class Clipping {
  protected:
    Clipping(const Bank& bank, const ClippingStage& stage, std::uint32_t base);
    std::int32_t finish(std::int64_t products, std::size_t colour) const {
        const Range& it = ranges_[colour];
        return static_cast<std::int32_t>(
            std::min(std::max((products + summands_[colour]) >> 12, it.min), it.max));
    }

    struct Range {
        std::int64_t min, max;
    };
    Area area_;
    std::int32_t first_[4] = {};
    std::int64_t summands_[4] = {};
    Range ranges_[4] = {};
};

class Gain : Clipping {
  public:
    Gain(const Bank& bank, const GainStage& stage, std::uint32_t base = 0);
    std::int32_t operator()(Point at, std::int32_t value, std::size_t colour) const {
        return area_.contains(at) ? finish(value * gain_[colour], colour) : value;
    }
    Pixel operator()(Point at, Pixel in) const {
        return {(*this)(at, in[0], 0), (*this)(at, in[1], 1), (*this)(at, in[2], 2)};
    }

  private:
    std::int64_t gain_[4] = {};
};

class ColourMatrix : Clipping {
  public:
    ColourMatrix(const Bank& bank, const MatrixStage& stage);
    Pixel operator()(Point at, Pixel in) const {
        if (!area_.contains(at)) return in;
        const std::int64_t a = in[0], b = in[1], c = in[2];
        const auto row = [&](std::size_t n) {
            return finish(a * rows_[n][0] + b * rows_[n][1] + c * rows_[n][2], n);
        };
        return {row(0), row(1), row(2)};
    }

  private:
    std::int32_t rows_[3][3] = {};
};

/// A table whose points span 16 bits, for each component. Below 0 its first segment goes on.
class Curves {
  public:
    Curves(Bank& bank, Flag bypass, int table, std::uint32_t base = 0);
    Curves(Bank& bank, const GammaStage& stage) : Curves(bank, stage.bypass, stage.table) {}
    Curves(Bank& bank, bool on, int table);

    std::int32_t operator()(std::int32_t value, std::size_t component) const {
        if (segments_ == 0) return value;
        const std::int32_t place = std::clamp(value, -0x10000, 0xFFFF) * segments_;
        const std::int32_t index = std::max(place, 0) >> 16;
        const std::int32_t* const point = &points_[component * (segments_ + 1) + index];
        return blend(point[0], point[1], place - (index << 16));
    }
    Pixel operator()(Pixel in) const {
        return {(*this)(in[0], 0), (*this)(in[1], 1), (*this)(in[2], 2)};
    }

  private:
    std::int32_t segments_ = 0;
    std::vector<std::int32_t> points_;
};

/// What has been worked out of a picture so far, for those that look at the same pixels again.
class KnownPixels {
  public:
    explicit KnownPixels(Point size)
        : size_(size), is_known_(std::size_t{1} * size.x * size.y),
          pixels_(std::make_shared_for_overwrite<Pixel[]>(is_known_.size())) {}

    template <typename Source>
    Pixel operator()(Point at, const Source& source) {
        if (at.x >= size_.x || at.y >= size_.y) return source(at);
        const std::size_t place = std::size_t{1} * at.y * size_.x + at.x;
        if (is_known_[place] == 0) {
            pixels_[place] = source(at);
            is_known_[place] = 1;
        }
        return pixels_[place];
    }

  private:
    Point size_;
    std::vector<std::uint8_t> is_known_;
    std::shared_ptr<Pixel[]> pixels_; ///< clearing so many would take long
};

/// A polyphase scaler. In exact detail it filters with all its taps. Otherwise it takes only the
/// centre one, weighted as all the taps of the phase together.
class Resampler {
  public:
    Resampler(const Bank& bank, const Scaler& scaler, bool on, Point input_size, Detail detail);

    template <typename Source>
    Pixel operator()(Point at, const Source& source) const {
        if (!on_) return source(at);
        const std::int64_t x = crop_x_ + at.x * step_x_, y = crop_y_ + at.y * step_y_;
        if (known_) return filtered(x, y, std::cref(source));
        const auto nearest = [](std::int64_t place) {
            return static_cast<std::int32_t>(
                std::min<std::int64_t>((place + 0x8000) >> 16, 0x7FFF));
        };
        Pixel pixel = source({nearest(x), nearest(y)});
        for (std::size_t n = 0; n < pixel.size(); ++n)
            pixel[n] =
                weighted(std::int64_t{pixel[n]} * weights(n, 0, x).sum * weights(n, 1, y).sum);
        return pixel;
    }

  private:
    struct Phase {
        std::int32_t taps[Scaler::taps], sum;
    };

    const Phase& weights(std::size_t component, std::size_t axis, std::int64_t place) const {
        return banks_[component != 0][axis][(place & 0xFFFF) * phases_ >> 16];
    }
    /// From a sum of products with two coefficients each.
    static std::int32_t weighted(std::int64_t sum) {
        return static_cast<std::int32_t>(std::clamp<std::int64_t>(sum >> 26, 0, 0xFFFF));
    }
    Pixel filtered(std::int64_t x, std::int64_t y, const std::function<Pixel(Point)>& source) const;

    bool on_;
    std::int64_t crop_x_, crop_y_, step_x_, step_y_;
    std::uint32_t phases_;
    Phase banks_[2][2][16] = {}; ///< luma and chroma; across and down
    Point input_size_;
    mutable std::optional<KnownPixels> known_; ///< of the input, in exact detail
};

} // namespace chip::isp
