#pragma once
// Algorithm control's own arithmetic. Pure functions.

#include "camera/filters/AlgoControl/parameters.h"

#include <span>

namespace algo {

/// A divisor of 0 gives 0.
template <typename T>
constexpr T quotient(T dividend, std::type_identity_t<T> divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}
template <typename T>
constexpr T capped(u64 value) {
    return static_cast<T>(std::min<u64>(value, std::numeric_limits<T>::max()));
}

/// Stretches what lies above a black level to the pipeline's white; 12 fraction bits.
constexpr u32 BlackLevelGain(std::int64_t black) {
    return black < 65535 ? static_cast<u32>((std::int64_t{57087} << 12) / (65535 - black)) : 0;
}

/// None for a mode that there isn't.
std::optional<sCLRProcColorRangeSetting> MapColorRange(u32 mode);

/// What two rectangles share; empty, if nothing.
sBTRect Intersection(const sBTRect& a, const sBTRect& b);
constexpr bool lies_within(const sBTRect& rect, u32 width, u32 height) {
    return rect.x >= 0 && rect.y >= 0 && rect.width != 0 && rect.height != 0 &&
           u64(rect.x) + rect.width <= width && u64(rect.y) + rect.height <= height;
}

/// The weight of the average so far when frame `frames` + 1 is added.
void MakeAverageMotiontable(std::span<u16> table, u32 frames);
/// For each of five bands, how much of the earlier frame is kept over the difference to it. Answers
/// the strength that it has used.
float MakeMotiontable(std::span<u16, MOTION_TABLE_SIZE> table, std::span<const float, 5> maxima,
                      float strength, std::span<const float, 5> sigma);

/// How often a picture is to be halved to come nearest to a size: 0 to 3.
u32 GetKeySubsampleFactor(sSize16 size, sSize16 target);

/// The lines that multi-scale noise reduction keeps. No level at all for a picture too small.
sMsMbnrM$ConfigInfo ComputeMsMbnrM$Config(u32 width, u32 height, bool bmsMbnrTHEn, bool bNFEn,
                                          bool bLceEn, u32 maxLevels);

/// How much a scene needs a high dynamic range, from 0 to 1, by its histograms of red, green and
/// blue. -1 for a camera that has no weights.
float CalculateHDRScore(std::size_t ch, std::span<const u32, 3 * 256> histograms);

/// The defects that lie in a window, counted from its corner and in the order of the pixels. `out`
/// has room for one more than the list; answers how many it has got.
std::size_t DefectsInWindow(std::span<const u32> list, const sBTRect& window, std::span<u32> out);

/// The ratio between the exposure that a frame shows and the one that it has had.
float computeExposureRatio(const sMetaData& meta);

} // namespace algo
