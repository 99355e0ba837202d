/*
 * Carries colours to places on the chroma plane and back, and lamp temperatures to places on the
 * locus and back. On the way in, a triple passes through luma, logarithms and a rotation before an
 * Axis scales each direction to bins; the way back undoes these steps in reverse and recovers
 * green last. The inverse divides by the scales and by green's weight, so a plane should pass
 * sound() first. The locus needs entries that run from warm to cool, with x falling and
 * temperature rising.
 */
#include "camera/drivers/Algorithm/3A/white_balance/colour/chroma_plane.h"

namespace awb {

namespace {

constexpr float unitsAnOctave = 32;

/// One of the plane's directions: from a rotated logarithm to bins, and back.
class Axis {
  public:
    // Taking 16 / scale off the offset moves the result by 16 bins once it is scaled. With the
    // default x values the scale is 0.25 and the offset 28592 / 256 = 111.69, less 64 is 47.69, so
    // a logarithm of 0 lands at bin 11.9.
    Axis(u32 scale, s16 offset, u16 scaleSel)
        : scale_(float(scale) / 65536), unit_(scaleSel > 256 ? 256 : 1) {
        // An offset that is too large for whole logarithms has 8 fraction bits.
        const float given = unit_ == 1 && offset > 255 ? offset / 256.f : offset;
        // The plane starts at the 16th of the hardware's bins.
        offset_ = given - 16 / scale_;
    }
    float to_bins(float logarithm) const { return scale_ * (unit_ * logarithm + offset_); }
    float from_bins(float bins) const { return (bins / scale_ - offset_) / unit_; }

  private:
    float scale_, unit_, offset_;
};

Axis x_axis(const ChromaPlane& it) { return {it.histScaleX, it.histOffsetX, it.histScaleSel}; }
Axis y_axis(const ChromaPlane& it) { return {it.histScaleY, it.histOffsetY, it.histScaleSel}; }

float exact_log2(float value) { return unitsAnOctave * aaa::logarithm2(value); }
float antilog(float units) { return aaa::exponential2(units / unitsAnOctave); }

float mired(u32 cct) { return 1e6f / float(cct); }

} // namespace

// The header's extern declaration gives the table external linkage, which constexpr alone would
// not. Entries 0 and 1 are set by hand, as 0 has no logarithm. Entry 3 is 50.7 rounded to 51, and
// the last ones are capped at 255.
constexpr std::array<u16, 256> log2Lut = [] {
    std::array<u16, 256> table = {0, 16};
    for (std::size_t i = 2; i < table.size(); ++i)
        table[i] =
            static_cast<u16>(std::min(255.0, unitsAnOctave * __builtin_log2(double(i)) + 0.5));
    return table;
}();

// The values are matched to the fields by position, so a new order of fields needs a new order
// here.
ChromaPlane ChromaPlane::of(const sSlaveCameraColorConfig& config, u16 histScaleSel) {
    return {config.ccm[3],     config.ccm[4],      config.ccm[5],      config.csc[3],
            config.csc[6],     config.histOffsetX, config.histOffsetY, histScaleSel,
            config.histScaleX, config.histScaleY};
}

bool ChromaPlane::sound() const {
    return histScaleX != 0 && histScaleY != 0 && cscWeightG != 0 && weight_sum() != 0;
}

float ChromaPlane::luma(Rgb it) const {
    return (it.r * cscWeightR + it.g * cscWeightG + it.b * cscWeightB) / weight_sum();
}

float ChromaPlane::green(Rgb ryb) const {
    return (ryb.g * weight_sum() - ryb.r * cscWeightR - ryb.b * cscWeightB) / cscWeightG;
}

// The stages run one after another from the state the triple is in, so the order of the
// enumerators matters.
Point ChromaPlane::GetBinIndices(Rgb it, eAWBStatState state, Logarithm logarithm) const {
    if (state <= AWB_STAT_GAINS) {
        // A grey's raw colour is the reciprocal of its gains. The channel with the smallest gain
        // becomes 200: gains of 2, 1 and 1.6 give 100, 200 and 125.
        const float level = std::min({it.r, it.g, it.b}) * 200;
        it = {level / it.r, level / it.g, level / it.b};
    }
    if (state <= AWB_STAT_RGB) it.g = std::min(luma(it), 255.f);
    if (state <= AWB_STAT_RYB) {
        const auto log = logarithm == Logarithm::exact ? exact_log2 : interpolated_log2;
        it = {log(it.r), log(it.g), log(it.b)};
    }
    // Differences of logarithms are ratios, so the brightness of the colour cancels out.
    const float c1 = it.r - it.g, c2 = it.b - it.g;
    return {x_axis(*this).to_bins((c1 * cscRot0 - c2 * cscRot1) / 4096),
            y_axis(*this).to_bins((c1 * cscRot1 + c2 * cscRot0) / 4096)};
}

Point ChromaPlane::bin_of_rounded(Rgb it) const {
    const auto log = [](float value) { return float(log2Lut[rounded<u8>(value)]); };
    return GetBinIndices({log(it.r), log(luma(it)), log(it.b)}, AWB_STAT_LOGARITHMS);
}

Gains ChromaPlane::ComputeChannelGainsfromHistWP(Point white) const {
    const float p = x_axis(*this).from_bins(white.x), q = y_axis(*this).from_bins(white.y);
    // Turns back by the transposed rotation, which is its inverse as long as the squares of cosine
    // and sine add up to about 4096 squared. Luma counts as 1 here, so red and blue are ratios to
    // it.
    const float red = antilog((p * cscRot0 + q * cscRot1) / 4096);
    const float blue = antilog((q * cscRot0 - p * cscRot1) / 4096);
    const float level = green({red, 1, blue});
    return {level / red, level / blue};
}

u32 Locus::GetCCTFromColorRatio(float x) const {
    const s32 place = rounded<s32>(x * 256);
    if (place >= entries.front().x) return entries.front().cct;
    if (place <= entries.back().x) return entries.back().cct;

    // The returns above ensure that an entry is found and that it isn't the first, so the one
    // before it exists and their x values differ.
    const auto cooler = std::ranges::find_if(entries, [=](auto it) { return it.x <= place; });
    const auto warmer = cooler - 1;
    const float part = float(place - warmer->x) / float(cooler->x - warmer->x);
    // Halfway between 2500 and 5000 K is 300 mired, thus 3333 K and not 3750.
    return rounded<u32>(1e6f / mix(mired(warmer->cct), mired(cooler->cct), part));
}

Point Locus::white(u32 cct) const {
    const auto point = [](auto entry) { return Point{entry.x / 256.f, entry.y / 256.f}; };
    // Also catches a temperature of 0 before mired() would divide by it.
    if (cct <= entries.front().cct) return point(entries.front());
    if (cct >= entries.back().cct) return point(entries.back());

    const auto cooler = std::ranges::find_if(entries, [=](auto it) { return it.cct >= cct; });
    const auto warmer = cooler - 1;
    const float from = mired(warmer->cct);
    return mix(point(*warmer), point(*cooler),
               unit((mired(cct) - from) / (mired(cooler->cct) - from)));
}

} // namespace awb
