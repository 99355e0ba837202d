#pragma once
// What the steps of local tone mapping hand each other. Levels go from 0 to 1.

#include "camera/drivers/Algorithm/LTM/ltm_blocks.h"

#include <array>
#include <span>

namespace ltm {

inline constexpr std::size_t bins = 32, blocks = LTM_BLOCKS_X * LTM_BLOCKS_Y;

using Bins = std::array<float, bins>;      ///< a value for each 32nd of the input's range
using Knots = std::array<float, bins + 1>; ///< a curve, at their edges
using Lut = std::array<float, 257>;
template <typename T>
using PerBlock = std::array<T, blocks>; ///< row after row

/// Shares of the pixels: red, green, blue and luma.
using GlobalHistograms = std::array<std::array<float, 256>, 4>;

/// Four by four pixels for each block.
struct Thumbnail {
    enum Sample { luma, red, green, blue, second_luma, samples };
    static constexpr std::size_t width = 4 * LTM_BLOCKS_X, height = 4 * LTM_BLOCKS_Y,
                                 pixels = width * height;

    const std::uint16_t* data;
    std::size_t pixelStride; ///< at least `samples`

    const std::uint16_t* operator[](std::size_t pixel) const { return data + pixel * pixelStride; }
};

struct Statistics {
    Thumbnail thumbnail;
    const PerBlock<Bins>& local;
    const GlobalHistograms& global;
    sRectSize picture = {};            ///< its size; 0: the one that the core is set to
    sFloatRect preview = {0, 0, 1, 1}; ///< the part of the picture that the preview shows
};

/// The curve that changes nothing.
template <typename Curve>
inline constexpr Curve straight = [] {
    Curve curve = {};
    for (std::size_t i = 0; i < curve.size(); ++i)
        curve[i] = float(i) / float(curve.size() - 1);
    return curve;
}();

} // namespace ltm

enum eRGBToneCurveState : std::uint32_t {
    RGB_TONE_CURVE_DEFAULT,
    RGB_TONE_CURVE_RUNNING,
    RGB_TONE_CURVE_HELD
};

/// What the core is told of a frame.
struct sImageMetaData {
    bool still = false;
    float filterStrength = 0; ///< the share of the last tables, 0 to 1
    std::uint64_t exposureProduct = 0;
    float sceneBrightness = 1000, baseBrightness = 1000; ///< lux; the second is without a flash
    bool brightnessBlend = false;                        ///< a flash adds to it

    /// Their product is the headroom: how far the picture lies below the level that it is to get.
    float exposureRatio = 1, exposureBias = 1, digitalGainLimit = 1, faceExposureRatio = 1;
    /// The thumbnail's colours and its luma have yet to be multiplied by these.
    float hardGain = 1, highlightScale = 1;
    bool halfScale = false; ///< and the colours by 2

    bool gamutBoundary = false, globalCurveOnly = false, genRGBToneCurve = false, hlg = false;
    eRGBToneCurveState rgbToneCurveState = RGB_TONE_CURVE_DEFAULT;

    /// Blocks get a matrix that moves their white point: those near faces, or those that a flash
    /// lights.
    bool lutCcm = false, slowSyncFlash = false;
    float redRatio = 1, blueRatio = 1; ///< of the other white point's gains to those applied
    std::array<float, 9> ccm = {};
    float ccmStrength = 1;
    std::array<std::int16_t, 256> flashMap = {}; ///< 16 by 16; 1024 is all
};
