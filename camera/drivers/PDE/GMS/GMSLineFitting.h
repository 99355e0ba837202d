#pragma once
// Finds out from matched points how two cameras have drifted against each other. In a pair that is
// well aligned a match lies in the same row of both pictures. If it doesn't, one picture lies
// higher, or, where the difference grows with the row, is larger.

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

/// As the engine writes it.
struct sCIspGMSPoint {
    std::uint64_t word;
};
static_assert(sizeof(sCIspGMSPoint) == 8);

/// In the engine's pixels: where it is, and how far away in the other picture.
struct sUnpackedGMSPoint {
    float x, y, dx, dy;

    static sUnpackedGMSPoint of(sCIspGMSPoint point);
};

/// What there is to correct.
struct GMSFit {
    std::optional<double> step; ///< many matches lie at an edge of where they are looked for
    std::optional<double> scale;
    std::optional<double> meanDy;

    explicit operator bool() const { return step || scale || meanDy; }
};

class GMSLineFitting {
  public:
    /// `pixelScale` is the caller's pixels in one of the engine's. The first column and row of the
    /// matched part's last cell tell where the picture's centre is.
    GMSFit CalcScaleOffset(std::span<const sCIspGMSPoint> points, double pixelScale,
                           std::uint32_t x0, std::uint32_t y0);

  private:
    static constexpr std::size_t samples = 300, inliers = 270, too_few = 539;

    struct Sample {
        sUnpackedGMSPoint point;
        std::uint32_t distance; ///< from the first line, in millionths
    };
    /// dy by the row.
    struct Line {
        double slope, offset;
    };
    static Line LineThrough(std::span<const Sample> samples);
    static bool Covers(std::span<const Sample> samples, float cx, float cy, float threshold);

    std::array<Sample, samples> samples_;
};
