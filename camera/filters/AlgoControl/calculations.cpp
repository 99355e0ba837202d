/*
 * Works out numbers that image stages are set up with: colour matrices, output formats, shading
 * grids, scaling steps, blending tables, line caches and defect lists. Results depend on the
 * arguments alone and nothing is kept between calls, so no order of calls is needed. A grid from
 * StretchedGrid has the type that ShadingWindow takes, which turns it into fixed-point steps for
 * one part of the picture. Both vision scalings split a reduction into halvings and a remainder,
 * then let within_reach accept or refuse the split. A request that can't be met is answered with
 * an empty optional, a zero or -1, not with an error.
 */
#include "camera/filters/AlgoControl/calculations.h"

#include "arch/saturate.h"
#include "camera/drivers/FE/lsc_grid.h"
#include "camera/records/channels.h"
#include "camera/records/pipeline/defect_list.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/objects/CLogger.h"

#include <cmath>
#include <numeric>

namespace algo {

// Coefficients have 12 fraction bits: the first luma row adds up to 4096, which is 1.0. The other
// two luma rows add up to 3518, or 219/255 of that, and the chroma rows add up to 0, so that grey
// stays without colour.
std::optional<sCLRProcColorRangeSetting> MapColorRange(u32 mode) {
    // BT.601 in the full range, BT.601 and BT.709 in the range of video.
    constexpr Matrix3 matrices[] = {{1225, 2404, 467, -691, -1357, 2048, 2048, -1715, -333},
                                    {1052, 2065, 401, -607, -1192, 1799, 1799, -1506, -293},
                                    {748, 2516, 254, -412, -1387, 1799, 1799, -1634, -165}};
    if (mode >= std::size(matrices)) return {};
    sCLRProcColorRangeSetting setting = {.matrix = matrices[mode]};
    // Video range puts black at 16 of 256, which is 0x1000 in 16 bits.
    setting.levels.outputOffset[0] = mode != 0 ? 0x1000 : 0;
    return setting;
}

// Code 0 is a valid format, so an unknown code has to be told by the empty optional and not by a
// zero.
std::optional<BESParams::Output> ycc_output_of(u32 code) {
    constexpr auto packed = BES_PROC_OUTPUT_PACKED, unpacked = BES_PROC_OUTPUT_UNPACKED;
    constexpr struct {
        u32 code, format;
        eBESProcOutputPackType packType;
    } formats[] = {{0, 4, unpacked},  {1, 0, unpacked}, {18, 5, unpacked}, {19, 5, packed},
                   {25, 3, unpacked}, {26, 2, packed},  {27, 1, unpacked}};
    for (const auto& it : formats)
        if (it.code == code)
            return BESParams::Output{.outFormat = eBESProcOutputFormat{it.format},
                                     .packType = it.packType};
    return {};
}

BESParams::Output general_output_of(const sMetaData& meta) {
    // An unknown code leaves the format at its default, but the size is still filled in.
    BESParams::Output out = ycc_output_of(meta.proc.gpOutputFormat).value_or(BESParams::Output{});
    out.outWidth = static_cast<u16>(meta.zoom.windows.outputSize[0].width);
    out.outHeight = out.refHeight = static_cast<u16>(meta.zoom.windows.outputSize[0].height);
    return out;
}

// Finds for each output step the two input nodes around its radius and interpolates between them.
// With a 4000x3000 image the half diagonal is 2500; at radiusScale 4, step 100 is radius 1600,
// which lies between node 163 (radius 1591) and node 164 (radius 1601), so it takes 9/10 of the
// difference.
std::array<u16, 257> ComputeRNFRadialGain(const std::array<u16, 257>& gains, sSize16 image,
                                          u8 radiusScale) {
    using s64 = std::int64_t;
    const s64 radius =
        arch::saturate<s32>(std::hypot(double(image.width / 2), double(image.height / 2)));
    if (radius == 0) return gains;
    std::array<u16, 257> resampled;
    for (s64 i = 0; i < std::ssize(resampled); ++i) {
        // Stopping k at 255 keeps k + 1 inside the table. Beyond the corner of the image the last
        // segment is therefore extended in a straight line, which is why the gain is limited to 0
        // and to 16 bits below.
        const s64 at = i << std::min<u8>(radiusScale, 16),
                  k = std::min<s64>(at * 256 / radius, 255);
        const s64 from = k * radius >> 8, to = (k + 1) * radius >> 8;
        // With a radius below 256 two nodes can fall on the same pixel; quotient then adds nothing
        // instead of dividing by zero.
        const s64 gain = gains[k] + quotient((gains[k + 1] - gains[k]) * (at - from), to - from);
        resampled[i] = capped<u16>(std::max<s64>(gain, 0));
    }
    return resampled;
}

ShadingWindow::ShadingWindow(const uLensShadingConfiguration& grid, const sBTRect& pixels,
                             u8 shiftX, u8 shiftY) {
    const auto place = [](auto& axis, u32 interval, u32 spacing, s32 first, u32 length, u8 shift) {
        // The interval is stored as one less than the pixels in a cell. Interval 63 without a
        // shift gives a cell of 64 and a step of 2^32 / 64.
        const u32 cell = (interval >> shift) + 1;
        // The offset is rounded to the nearest value: first pixel 100 in cells of 64 gives 51200,
        // which is 1.5625 with 15 fraction bits. A start before the grid counts as 0.
        axis = {static_cast<u32>((u64{1} << 32) / cell),
                static_cast<u32>(((u64(std::max(first >> shift, 0)) << 17) / cell / 2 + 1) / 2)};
        return LSCGridWindow(axis.step, spacing >> shift, axis.offset, 0, length >> shift);
    };
    const sLSCGridWindow columns =
        place(x, grid.intervalX, grid.spacingX, pixels.x + grid.offsetX, pixels.width, shiftX);
    const sLSCGridWindow rows =
        place(y, grid.intervalY, grid.spacingY, pixels.y + grid.offsetY, pixels.height, shiftY);
    table = {grid.tableAddress, LSC_TABLE_SIZE, u16(grid.tableSize), columns.first, rows.first,
             columns.size,      rows.size};
}

// Each axis is stretched by a whole factor, so nodes stay on whole pixels, and the gains
// themselves aren't touched. One axis being larger is enough to get a grid; the other may then
// have factor 1.
std::optional<uLensShadingConfiguration> StretchedGrid(const sLensShadingMeta& shading,
                                                       sSize16 measured, sSize16 picture) {
    constexpr u32 both_sides = 4; // the crop counts pairs of pixels
    const sLensShadingLayout& layout = shading.baseProfile.layout;
    const u32 width = picture.width + both_sides * layout.cropX,
              height = picture.height + both_sides * layout.cropY;
    if (measured.width == 0 || measured.height == 0 ||
        (width <= measured.width && height <= measured.height))
        return {};
    uLensShadingConfiguration grid = shading.baseConfig;
    const auto stretch = [](u16& interval, u16& offset, u32 whole, u32 from, u32 length) {
        // Rounded up, so that the stretched grid covers the whole width. Measured 2016, picture
        // 4000 and a crop of 8 pairs make 4032 and factor 2: interval 63 becomes 127, and the
        // offset (4032 - 4000) / 2 = 16 centres the picture.
        const u32 factor = (whole + from - 1) / from;
        interval = static_cast<u16>((interval + 1u) * factor - 1);
        offset = static_cast<u16>((factor * from - length) / 2);
    };
    stretch(grid.intervalX, grid.offsetX, width, measured.width, picture.width);
    stretch(grid.intervalY, grid.offsetY, height, measured.height, picture.height);
    return grid;
}

// Window positions count binned pixels, so they are multiplied by the binning before the start of
// the sensor's readout is added. With binning 2, x = 100 lies 200 pixels after that start.
PDAF::ISP::Window PhaseWindow(const PDAF::Sensor& sensor, const sBTRect& pixels) {
    const auto& [rect, binningX, binningY] = sensor.config;
    return {rect.start.x + binningX * pixels.x,
            rect.start.y + binningY * pixels.y,
            binningX * s32(pixels.width),
            binningY * s32(pixels.height),
            binningX,
            binningY};
}

namespace {

// The crop must be less than 8 times the output in each direction; exactly 8 is refused. An empty
// crop, or one that leaves the source, is refused too.
std::optional<VisionScaling> within_reach(const VisionScaling& it, sRectSize output) {
    constexpr u32 largest_step = 8, largest_factor = 3;
    const bool fits = lies_within(it.crop, it.source.width, it.source.height) &&
                      it.crop.width < largest_step * output.width &&
                      it.crop.height < largest_step * output.height &&
                      std::max(it.factorX, it.factorY) <= largest_factor;
    return fits ? std::optional(it) : std::nullopt;
}

} // namespace

std::optional<VisionScaling> RawResizeScaling(sRectSize input, sRectSize output, bool force) {
    if (output.width == 0 || output.height == 0) return {};
    // The smaller ratio gives the largest part of the input that has the output's shape. Its sides
    // are then rounded down to even numbers.
    const float scale = std::min(float(input.width) / float(output.width),
                                 float(input.height) / float(output.height));
    const u32 width = u32(scale * float(output.width)) & ~1u,
              height = u32(scale * float(output.height)) & ~1u;
    const bool wide = input.width > 4096;
    // The first halving makes luma of Bayer quads, in both directions.
    const auto halvings = [force](u32 ratio) {
        // Ratios up to 7 need no halving, 8 to 15 one, 16 to 31 two. This leaves the resizer less
        // than 8, as within_reach demands; from 128 on, four halvings no longer suffice and the
        // request fails there.
        return std::clamp(int(std::bit_width(ratio)) - 3, int{force}, 4);
    };
    const int y = halvings(height / output.height);
    // The two directions are tied together: x follows y up to two halvings, and down is at least 1
    // as soon as x is. So either both directions are halved or neither is, apart from the extra
    // step for a wide input.
    const int x = std::max(halvings(width / output.width >> wide), std::min(y, 2)),
              across = x + wide;
    const int down = std::max(y, std::min(x, 1));
    // The factors count the halvings after the first, so a single one is given as 0 with
    // `subsamples` set. For 3840x2160 to 320x180 the ratio is 12: one halving each way, a source
    // of 1920x1080, and 6 left to the resizer.
    return within_reach(
        {u8(std::max(x - 1, 0)),
         u8(std::max(down - 1, 0)),
         x != 0,
         wide,
         {input.width >> across, input.height >> down},
         {s32((input.width - width) / 2 & ~1u) >> across,
          s32((input.height - height) / 2 & ~1u) >> down, width >> across, height >> down}},
        output);
}

// Unlike in RawResizeScaling, the factors here are the plain numbers of halvings. 4032x3024 to
// 640x480 needs one across because of the width limit and one down because 3024 / 480 is 6, which
// gives a source of 2016x1512.
std::optional<VisionScaling> DepthScaling(sRectSize input, const sBTRect& crop, sRectSize output) {
    constexpr u32 widest = 2048, smallest = 16;
    // Without this, width - 1 would wrap around below.
    if (input.width == 0) return {};
    // Down to a ratio of at most 4.
    const auto halvings = [](u32 ratio) {
        return ratio <= 4 ? 0 : u32(std::bit_width(ratio - 1)) - 2;
    };
    const u32 first = (input.width - 1) / widest,
              y = halvings(quotient(input.height, output.height));
    // What the width limit takes is counted first, and only the remaining ratio is halved further.
    // A vertical halving needs at least one across as well.
    const u32 x =
        std::max(first + halvings(quotient(input.width >> first, output.width)), std::min(y, 1u));
    const sRectSize source = {input.width >> x, input.height >> y};
    if (source.width % 2 != 0 || std::min(source.width, source.height) < smallest) return {};
    return within_reach({u8(x),
                         u8(y),
                         x != 0,
                         false,
                         source,
                         {crop.x >> x, crop.y >> y, crop.width >> x, crop.height >> y}},
                        output);
}

sRectSize DepthInputSize(std::size_t ch, u32 board, sRectSize shape) {
    // The limit is a ratio of 1.4, in whole numbers: 4:3 stays below it, 16:9 lies above.
    const bool oblong = 10 * u64{shape.width} > 14 * u64{shape.height};
    if (ch != WIDE_CAM_CH) return {640, oblong ? 360u : 480u};
    if (camera::traits_of(board).wide_depth_input) return {672, oblong ? 360u : 480u};
    return {640, oblong ? 400u : 512u};
}

sBTRect Intersection(const sBTRect& a, const sBTRect& b) {
    using s64 = std::int64_t;
    // The sums are made in 64 bits, since a position plus a width can exceed 32. Rectangles that
    // don't meet give a side of 0, but x and y still hold the larger corner.
    const s32 x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    const s64 right = std::min(s64{a.x} + a.width, s64{b.x} + b.width);
    const s64 bottom = std::min(s64{a.y} + a.height, s64{b.y} + b.height);
    return {x, y, u32(std::max<s64>(right - x, 0)), u32(std::max<s64>(bottom - y, 0))};
}

void MakeAverageMotiontable(std::span<u16> table, u32 frames) {
    // With 3 frames the weight is 3/4, or 49152; with 0 it is 0, so the new frame counts alone.
    // The quotient stays below 65536 and fits the table.
    std::ranges::fill(table, static_cast<u16>(quotient(u64{frames} << 16, frames + 1)));
}

// Each band has 65 points of the curve 0.9 * maximum / (1 + x^4), flat at first and then falling
// steeply. With strength 0.05 and sigma 1, point 10 has x = 1 and keeps half of what point 0 does.
// A sigma that isn't positive counts as 1.
float MakeMotiontable(std::span<u16, MOTION_TABLE_SIZE> table, std::span<const float, 5> maxima,
                      float strength, std::span<const float, 5> sigma) {
    constexpr std::size_t points = 65;
    const float k = 2 * strength;
    for (std::size_t band = 0; band < maxima.size(); ++band) {
        const float inverse = sigma[band] > 0 ? 1 / sigma[band] : 1;
        for (std::size_t i = 0; i < points; ++i) {
            const float x = inverse * k * float(i), square = x * x;
            table[points * band + i] =
                arch::saturate<u16>(0.9f * maxima[band] / (square * square + 1) * 65535);
        }
    }
    return k;
}

u32 GetKeySubsampleFactor(sSize16 size, sSize16 target) {
    if (target.width == 0 || target.height == 0) return 0;
    if (size.width <= target.width && size.height <= target.height) return 0;
    const auto distance = [&](u32 k) {
        const std::int64_t dx = (size.width >> k) - target.width,
                           dy = (size.height >> k) - target.height;
        return dx * dx + dy * dy;
    };
    u32 k = 0;
    // Stops at the first halving that brings no gain, or that would leave a side empty. 1920x1080
    // for 640x360 gives 2: 480x270 is nearer than 960x540, though it is smaller than the target.
    while (k < 3 && std::min(size.width, size.height) >> (k + 1) != 0 &&
           distance(k + 1) < distance(k))
        ++k;
    return k;
}

namespace {

/// What the lines take of the cache that the flow has for them.
void LinesReport(const sMsMbnrM$ConfigInfo& it, int level) {
    // Counts blocks of 64 bytes, rounded up; 16 of them make the KB of the last line.
    const auto blocks = [](u32 lines, u32 size) { return (lines * size + 63) / 64; };
    const u32 last = it.NumMsMBNRLevels;
    u32 total = 0;
    for (u32 i = 0; i <= last; ++i) {
        const u32 taken = blocks(it.sbsHP$Lines[i], it.sbsHP$LineSize[i]);
        total += taken;
        PELLUM_ALGO(level,
                    " sbsHP$Lines[%d]=%d,sbsHP:W=%d,H=%d,sbsHP$LineSize[%d]=%d, NumBlocks=%d", i,
                    it.sbsHP$Lines[i], it.width[i], it.height[i], i, it.sbsHP$LineSize[i], taken);
    }
    const u32 low = blocks(it.msSbsLP$Lines, it.msSbsLP$LineSize);
    PELLUM_ALGO(level, " msSbsLP$Lines=%d,w=%d,h=%d,msSbsLP$LineSize=%d, NumBlocks=%d",
                it.msSbsLP$Lines, it.width[last], it.height[last], it.msSbsLP$LineSize, low);
    PELLUM_ALGO(level, " TotM$=%dKB\n", (total + low) / 16);
}

} // namespace

// The delay of the deepest level sets how many lines level 0 keeps, and each level below keeps
// half, rounded up. For 1920x1080 with 5 levels allowed and all options off, the last level is 3:
// max(45, 33 + 16) + 1 = 50, so the levels keep 100, 50, 25 and 13 lines and the low pass 7.
sMsMbnrM$ConfigInfo ComputeMsMbnrM$Config(u32 width, u32 height, bool bmsMbnrTHEn, bool bNFEn,
                                          bool bLceEn, u32 maxLevels, int debugLevel) {
    constexpr u32 smallest[] = {127, 253, 505, 1009, 2017};
    constexpr struct {
        u32 pyramid, noise, k, lines;
    } delays[] = {{6, 3, 1, 6}, {20, 13, 2, 19}, {48, 33, 4, 45}, {104, 73, 8, 97}};

    sMsMbnrM$ConfigInfo config = {};
    u32 w = width, h = height;
    for (u8 level = 0; level < std::size(smallest); ++level, w = (w + 1) / 2, h = (h + 1) / 2) {
        config.width[level] = static_cast<u16>(w);
        config.height[level] = static_cast<u16>(h);
        config.sbsHP$LineSize[level] = (level == 0 ? 2 : 4) * w;
        // The thresholds rise with the level, so enabled levels have no gaps and the last one set
        // is the deepest.
        config.levelEnable[level] =
            std::min(width, height) + 1 > smallest[level] && level < maxLevels;
        if (config.levelEnable[level]) config.NumMsMBNRLevels = level;
    }
    const u32 last = config.NumMsMBNRLevels;
    // Level 0 alone needs no lines. Leaving here also keeps the index last - 1 valid.
    if (last == 0) return config;

    const auto& delay = delays[last - 1];
    const u32 noise = delay.noise + (bmsMbnrTHEn ? (1 | 2 * delay.k) + delay.pyramid : 0);
    const u32 lines = std::max(delay.lines, noise + 4 * delay.k) + 1 + 2 * bNFEn + 2 * bLceEn;
    config.sbsHP$Lines[0] = static_cast<u16>(2 * lines);
    for (u32 level = 1; level <= last; ++level)
        config.sbsHP$Lines[level] = static_cast<u16>((config.sbsHP$Lines[level - 1] + 1) / 2);
    config.msSbsLP$Lines = static_cast<u16>((config.sbsHP$Lines[last] + 1) / 2);
    config.msSbsLP$LineSize = 8 * ((config.width[last] + 1u) / 2);
    config.msSbsLPHeight = static_cast<u16>((config.height[last] + 1u) / 2);
    PELLUM_ALGO(debugLevel, " w=%d,h=%d,bmsMbnrTHEn=%d,bNFEn=%d,bLceEn=%d,NumMsMBNRLevels=%d",
                width, height, bmsMbnrTHEn, bNFEn, bLceEn, last);
    PELLUM_ALGO(debugLevel, " lastSBSLevel=%d,pyrThDelay=%d,mbnrThDelay=%d,mbnr3rdThLine=%d", last,
                delay.pyramid, noise, noise + 4 * delay.k);
    LinesReport(config, debugLevel);
    return config;
}

float CalculateHDRScore(std::size_t ch, const sRGBHistStats& histograms) {
    // For the two brightest bins of each colour.
    constexpr float wide[] = {-0.36525f, 1.3629f, 0.91765f, -1.2352f, -0.31802f, 0.97048f};
    constexpr float others[] = {-0.11724f, 0.86547f, 0.40305f, -0.10341f, 0.17414f, 0.32938f};
    // Has to come before the weights are chosen, as any other channel would get those of `others`.
    if (ch > 2) return -1;
    const u64 total =
        std::accumulate(std::begin(histograms.bins[0]), std::end(histograms.bins[0]), u64{0});
    if (total == 0) return 0;
    float score = -0.002257f;
    // Bins 254 and 255 of each colour are taken in turn. The fourth root makes small highlights
    // count: a share of 0.0001 becomes 0.1. All shares are relative to the total of the first
    // colour.
    for (std::size_t i = 0; i < std::size(wide); ++i) {
        const float share = float(histograms.bins[i / 2][254 + i % 2]) / float(total);
        score += (ch == WIDE_CAM_CH ? wide : others)[i] * std::sqrt(std::sqrt(share));
    }
    return std::clamp(score, 0.0f, 1.0f);
}

sRawProcDPCFrame DefectFrameOf(const sMetaData& meta, sSize16 size) {
    const sAEMetaData& ae = meta.ae;
    // The size comes from the caller and not from the metadata. The number of dynamic defects and
    // the noise key flag start at 0.
    return {.rawParams = {size.width, size.height},
            .frame = {ae.luxLevel, 0, 0, ae.integrationTimeUs, 0, ae.gainAnalog, ae.gainSensor,
                      ae.gainDigi, meta.blc.gain},
            .frameCount = s32(meta.frameCount),
            .dynListNumDefects = 0,
            .whiteBalance = std::bit_cast<sBTRGGB16>(meta.wbGains),
            .hdrRatio = ae.hdrRatio,
            .noiseFromTables = meta.slin.isHDR,
            .binned = meta.binW != 0 || meta.binH != 0,
            .noiseKeyFlag = 0,
            .configIndex = meta.configIndex,
            .sensorId = meta.sensorId,
            .firstPixel = eFEFirstPixelType{meta.format.firstPixel & 3u}};
}

// Works in the caller's buffer without allocating. The window must be narrow enough for a column
// to fit in column_bits, or columns would run into the rows.
std::size_t DefectsInWindow(std::span<const u32> list, const sBTRect& window, std::span<u32> out) {
    using namespace defect_list;
    std::size_t count = 0;
    for_each(list, [&](u32 column, u32 row) {
        // A defect left of or above the window wraps to a huge unsigned number, so one comparison
        // checks both sides: column 90 in a window at 100 gives 4294967286.
        const u32 dx = column - u32(window.x), dy = row - u32(window.y);
        if (dx < window.width && dy < window.height && count < out.size())
            out[count++] = dx | dy << column_bits;
    });
    const auto kept = out.first(count);
    // The row is in the high bits, so sorting the plain numbers gives rows first and columns
    // within them.
    std::ranges::make_heap(kept);
    std::ranges::sort_heap(kept);
    const std::size_t lower =
        std::ranges::lower_bound(kept, rows_in_part << column_bits) - kept.begin();
    if (lower == count) return count;
    // The separator takes a place of its own. If `out` is already full, the last defect is dropped
    // for it.
    count = std::min(count + 1, out.size());
    // Runs from the end, so that no entry is overwritten before it has been moved.
    for (std::size_t i = count - 1; i > lower; --i)
        out[i] = out[i - 1] & separator;
    out[lower] = separator;
    return count;
}

} // namespace algo
