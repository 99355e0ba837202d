#pragma once
// The plane of 32 by 32 bins on which white points and histograms live. It is the middle of the
// statistics hardware's colour histogram: the logarithms of red and blue over luma, rotated so that
// lamps lie along x, then scaled and moved.

#include "camera/drivers/Algorithm/3A/white_balance/colour/numbers.h"
#include "camera/records/white_balance/tables.h"

#include <span>

namespace awb {

/// The hardware's logarithm: 32 units an octave.
extern const std::array<u16, 256> log2Lut;

/// The same between whole values. Those beyond 0 to 255 count as the nearer end.
inline float interpolated_log2(float value) {
    const float v = within(value, 0, 255);
    const auto below = static_cast<u32>(v);
    return mix(log2Lut[below], log2Lut[std::min(below + 1, 255u)], v - float(below));
}

/// How far a triple has come on its way to the plane.
enum eAWBStatState {
    AWB_STAT_GAINS,      ///< that make it grey; none is 0
    AWB_STAT_RGB,        ///< 0 to 255
    AWB_STAT_RYB,        ///< luma in the place of green, as pixel filters 1 and 2 have it
    AWB_STAT_LOGARITHMS, ///< of those
};

/// Until it is told otherwise, the plane is the one that the statistics start with.
struct ChromaPlane {
    s16 cscWeightR = 989, cscWeightG = 2994, cscWeightB = 113; ///< in luma
    s16 cscRot0 = 2213, cscRot1 = 3446; ///< cosine and sine; 12 fraction bits
    s16 histOffsetX = 28592, histOffsetY = 16989;
    u16 histScaleSel = 221;                     ///< above 256 the logarithms have 8 fraction bits
    u32 histScaleX = 16384, histScaleY = 65536; ///< 16 fraction bits

    /// A slave camera's. How fine the logarithms are is the same for all cameras.
    static ChromaPlane of(const sSlaveCameraColorConfig& config, u16 histScaleSel);
    /// Whether the transform has an inverse.
    bool sound() const;

    float weight_sum() const { return float(cscWeightR + cscWeightG + cscWeightB); }
    float luma(Rgb colour) const;
    /// From red, luma and blue.
    float green(Rgb ryb) const;

    /// With the hardware's table of logarithms, or with true ones.
    enum class Logarithm { table, exact };
    Point GetBinIndices(Rgb triple, eAWBStatState state, Logarithm = Logarithm::table) const;
    /// As the hardware would bin a colour: luma and the channels are rounded first.
    Point bin_of_rounded(Rgb colour) const;
    /// The gains that make a white point grey.
    Gains ComputeChannelGainsfromHistWP(Point white) const;
};

/// Keeps a white point a bin away from the plane's edges.
constexpr Point inside_plane(Point point) {
    return {within(point.x, 1, 30), within(point.y, 1, 30)};
}

/// Where the whites of lamps lie on a plane. Between its entries it is linear in mired.
struct Locus {
    std::span<const sCIspCmdVemraChAWBHistogramXToCCTLutEntry> entries; ///< at least two

    static constexpr u32 warmest = 2500, coolest = 6500; ///< kelvin
    static constexpr u32 limited(u32 cct) { return std::clamp(cct, warmest, coolest); }

    u32 GetCCTFromColorRatio(float x) const;
    Point white(u32 cct) const;
    float GetColorRatioXFromCCT(u32 cct) const { return white(cct).x; }
    float GetColorRatioYFromCCT(u32 cct) const { return white(cct).y; }
    float left_end() const { return entries.back().x / 256.f; }
    float right_end() const { return entries.front().x / 256.f; }
};

} // namespace awb
