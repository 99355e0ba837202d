#pragma once
// Algorithm control's own arithmetic. Pure functions.

#include "camera/filters/AlgoControl/parameters.h"
#include "camera/records/focus_pixels/settings.h"
#include "camera/records/pipeline/shading_grid.h"

#include <limits>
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

/// As the gain stages take a negative offset: in 17 bits.
constexpr u32 minus(s32 offset) { return static_cast<u32>(-offset) & 0x1FFFF; }

constexpr bool is_420(eBESProcOutputFormat format) { return format >= BES_PROC_OUTPUT_YCC420; }

inline constexpr eDMAPixelFormat no_dma_format{0xFFFFFFFF};
constexpr eDMAPixelFormat dma_format_of(eBESProcOutputFormat format) {
    constexpr u8 formats[] = {16, 18, 17, 19, 20, 21, 5};
    return format < std::size(formats) ? eDMAPixelFormat{formats[format]} : no_dma_format;
}
/// Translates the sensor interface's code for its pixels.
constexpr eDMAPixelFormat dma_format_of(const sCaptureFormat& format) {
    constexpr std::int8_t formats[] = {0, 1, 2, 3, 9, -1, -1, 18, -1, -1, -1, 16, -1, -1, 10, 4};
    return format.pixelFormat < std::size(formats)
               ? eDMAPixelFormat{u32(formats[format.pixelFormat])}
               : no_dma_format;
}
constexpr bool main_scaler_writes(eBESProcOutputFormat format) {
    return format != BES_PROC_OUTPUT_YCC422 && format != BES_PROC_OUTPUT_YCC422_10;
}
/// Which scaler makes a frame's only picture.
constexpr u8 scaler_for(eBESProcOutputFormat format) {
    return main_scaler_writes(format) ? VFLOWFISKE_BES_SCL : VFLOWFISKE_AUX_SCL;
}
/// What the host's code for a picture's format means, if anything; the size is left open.
std::optional<BESParams::Output> ycc_output_of(u32 code);
/// What the host wants of a raw picture of its own.
BESParams::Output general_output_of(const sMetaData& meta);
/// The buffer that a frame of the host's brings is a plain one.
constexpr bool is_compressed(const BESParams::Output& out, const sMetaData& meta) {
    return out.cmpEnable && !meta.out.bReprocess;
}

/// In 16-bit values: six for each cell of two by two pixels of the short exposure.
constexpr sSize16 hue_map_size(const RawParams& raw, const sHighResMeta& hr) {
    return {u16(6 * (quotient<u32>(raw.inWidth, hr.downSampleX) / 2)),
            u16(quotient<u32>(raw.inHeight, hr.downSampleY) / 2)};
}

/// From gains over half the diagonal of `image` to gains over the filter's steps of radius.
std::array<u16, 257> ComputeRNFRadialGain(const std::array<u16, 257>& gains, sSize16 image,
                                          u8 radiusScale);

/// How the grid of shading gains lies over a part of the sensor's pixels, decimated by these
/// shifts.
struct ShadingWindow {
    ShadingWindow(const uLensShadingConfiguration& grid, const sBTRect& pixels, u8 shiftX = 0,
                  u8 shiftY = 0);

    /// Nodes from pixel to pixel with 32 fraction bits, and at the first pixel with 15.
    struct {
        u32 step, offset;
    } x, y;
    sFlowTable table; ///< the nodes that are needed
};

/// The grid for a picture of the host's, stretched from the smaller one on which it was measured.
/// Nothing for a picture that isn't larger.
std::optional<uLensShadingConfiguration> StretchedGrid(const sLensShadingMeta& shading,
                                                       sSize16 measured, sSize16 picture);

/// A part of the frame, as the sensor's pattern of focus pixels counts.
PDAF::ISP::Window PhaseWindow(const PDAF::Sensor& sensor, const sBTRect& pixels);

/// How the vision pipe shares a reduction between its subsampler, which halves, and its resizer.
struct VisionScaling {
    u8 factorX, factorY; ///< as the subsampler is told
    bool subsamples, wide;
    // As the resizer sees them.
    sRectSize source;
    sBTRect crop;
};
/// Scales the middle of a raw frame, with the output's shape. None when the pipe can't do that.
std::optional<VisionScaling> RawResizeScaling(sRectSize input, sRectSize output, bool force);
std::optional<VisionScaling> DepthScaling(sRectSize input, const sBTRect& crop, sRectSize output);
/// What the depth engine takes from a camera whose pictures have this shape.
sRectSize DepthInputSize(std::size_t ch, u32 board, sRectSize shape);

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
                                          bool bLceEn, u32 maxLevels, int debugLevel = 0);

/// How much a scene needs a high dynamic range, from 0 to 1, by its histograms of red, green and
/// blue. -1 for a camera that has no weights.
float CalculateHDRScore(std::size_t ch, const sRGBHistStats& histograms);

/// What the correction of the frame's defects depends on. `size` is what the raw scalers take.
sRawProcDPCFrame DefectFrameOf(const sMetaData& meta, sSize16 size);

/// The defects that lie in a window, counted from its corner and in the order of the pixels. `out`
/// has room for one more than the list; answers how many it has got.
std::size_t DefectsInWindow(std::span<const u32> list, const sBTRect& window, std::span<u32> out);

} // namespace algo
