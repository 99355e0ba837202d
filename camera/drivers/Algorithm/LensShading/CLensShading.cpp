/*
 * Works out grids of lens-shading gains for one crop from a stored calibration. A valid
 * calibration has to be stored first, since later steps divide by its lengths, intervals and
 * counts without checking them again. For a profile, the code first settles the geometry and the
 * window of nodes under the picture, then reads the gains, either straight from the calibration
 * or, for a scaled picture, from planes resampled onto a grid of its own. Strength, the smallest
 * colour ratios and normalisation follow in that order. The resampled planes are kept with the
 * crop they were made for, and a new calibration drops them.
 */
#include "camera/drivers/Algorithm/LensShading/CLensShading.h"

#include "arch/saturate.h"
#include "camera/drivers/Algorithm/CInterpolation.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstring>
#include <tuple>

namespace {

using Calibration = CLensShading::Calibration;

/// By eLSPlane.
constexpr sLSCChannel Calibration::*channel_of[] = {&Calibration::channelGR,
                                                    &Calibration::channelGB, &Calibration::channelR,
                                                    &Calibration::channelB};

// Gains that outgrow 16 bits stop at 65535 instead of wrapping round to small ones. LayoutFor puts
// intervals and crop origins through the same limit.
constexpr std::uint16_t gain16(std::uint64_t gain) {
    return static_cast<std::uint16_t>(std::min<std::uint64_t>(gain, 65535));
}
// A divisor of 0 gives 0, so a node or record without gains ends up with gains of 0 and not with a
// division by zero.
constexpr std::uint32_t quotient(std::uint32_t dividend, std::uint32_t divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}

/// The raw scaler has made the picture, of a part of the sensor.
bool is_scaled(const sLSParamsCropped& crop) {
    return crop.sensorRect.width != crop.rawSize.width ||
           crop.sensorRect.height != crop.rawSize.height;
}

/// Where the nodes of a grid over a scaled picture lie on the sensor, in one direction.
struct ScaledAxis {
    // Lengths are in pixels, but intervals and places count pairs of pixels, hence the halves. The
    // added 1 makes the grid reach the picture's end: 4000 pixels and 33 nodes give 4000 / 64 + 1
    // = 63, and 32 cells of 2 * 63 pixels cover 4032. A valid grid has at least two nodes, so the
    // divisor isn't 0. A negative start counts as 0.
    ScaledAxis(std::uint32_t nodes, std::uint32_t length, std::int32_t start, std::uint32_t shown,
               std::uint32_t origin, std::uint16_t binning)
        : interval((length / (2 * nodes - 2) + 1) << binning),
          scale((std::uint64_t{shown} << 10) / length),
          first(origin / 2 + (std::uint64_t(std::max(start, 0)) << binning) / 2) {}

    static ScaledAxis across(const sLSParamsCropped& it, const sLSCChannel& grid) {
        return {grid.gridCountX, it.sensorRect.width, it.fesCrop.x, it.fesCrop.width,
                it.cropX,        it.binningH};
    }
    static ScaledAxis down(const sLSParamsCropped& it, const sLSCChannel& grid) {
        return {grid.gridCountY, it.sensorRect.height, it.fesCrop.y, it.fesCrop.height,
                it.cropY,        it.binningV};
    }

    // The source nodes on either side of a place, and how far past the lower one it lies, in pairs
    // of pixels.
    struct Cell {
        std::uint32_t lower, upper;
        std::int32_t inside;
    };
    // With a scale of 1024, an interval of 63 and `first` 0, node 2 lies at 126; in a source of
    // interval 64 that is 62 past node 1. From the source's last node on, `lower` and `upper` are
    // both that node, so the edge's gain carries on whatever `inside` is.
    Cell cell_of(std::uint32_t node, std::uint32_t sourceInterval,
                 std::uint32_t sourceNodes) const {
        const std::uint64_t place = first + ((node * scale * interval + 512) >> 10);
        const auto lower =
            std::uint32_t(std::min<std::uint64_t>(place / sourceInterval, sourceNodes - 1));
        return {lower, std::min(lower + 1, sourceNodes - 1), std::int32_t(place % sourceInterval)};
    }

    std::uint32_t interval;
    std::uint64_t scale; ///< 10 fraction bits
    std::uint64_t first;
};

// `pitch` counts gains, not bytes, and belongs to the source alone. The output is packed,
// gridCountX gains to a row, and has as many nodes as the source.
void resample(const std::uint16_t* gains, std::size_t pitch, const sLSCChannel& grid,
              const sLSParamsCropped& crop, std::uint16_t* out) {
    const ScaledAxis across = ScaledAxis::across(crop, grid), down = ScaledAxis::down(crop, grid);
    const _BIDataPointsCoord cell = {0, 0, grid.gridIntervalX, grid.gridIntervalY};
    for (std::uint32_t column = 0; column < grid.gridCountX; ++column) {
        const auto x = across.cell_of(column, grid.gridIntervalX, grid.gridCountX);
        for (std::uint32_t row = 0; row < grid.gridCountY; ++row) {
            const auto y = down.cell_of(row, grid.gridIntervalY, grid.gridCountY);
            const std::uint16_t *const above = gains + y.lower * pitch, *const below =
                                                                            gains + y.upper * pitch;
            out[row * grid.gridCountX + column] = std::uint16_t(CInterpolation::BilinearInterpolate(
                {below[x.lower], above[x.lower], below[x.upper], above[x.upper]}, cell, x.inside,
                y.inside));
        }
    }
}

/// How much larger than the calibration's picture the sensor's whole one is; 256 is as large. The
/// lengths are in the array's pixels, and as much is left out behind the picture as before it.
std::uint32_t magnification(std::uint32_t length, std::uint32_t origin, std::uint32_t calibrated,
                            const char* complaint) {
    // A picture of 4000 pixels with 16 left out on each side makes 4032. Against a calibration of
    // 4000 that is 258, which counts as 256; against one of 2016 it is 512, and the intervals
    // double.
    const std::uint32_t whole = length + 2 * origin, times = whole * 256 / calibrated;
    // A grid that covers the picture is used as it is, unless it comes from a binned one.
    if (times <= 256 || (calibrated >= length && times < 384)) return 256;
    // A ratio that isn't whole is only reported; the value, rounded down, is used all the same.
    if (calibrated < length && whole % calibrated != 0)
        CLogger::Print(complaint, whole, calibrated);
    return times;
}

/// The nodes that a stretch of pixels lies between: the first, and how many.
std::pair<std::int32_t, std::uint32_t> nodes_under(std::uint32_t origin, std::uint32_t length,
                                                   std::uint32_t offset, std::uint32_t interval,
                                                   std::uint32_t nodes, int halve) {
    // Intervals count pairs of pixels, so nodes are twice that many pixels apart. With interval
    // 32, origin 128, length 1000, offset 0 and 33 nodes, the first node is 2 and the last 2 + 16
    // = 18. The answer is {2, 17}, or {1, 9} when halved.
    const std::uint32_t step = 2 * interval;
    // An origin before the grid's offset counts as the offset, which keeps the unsigned difference
    // from wrapping. Both ends stop at the last node, so the window has at least one.
    const std::uint32_t first = std::min((std::max(origin, offset) - offset) / step, nodes - 1);
    const std::uint32_t last = std::min(first + (length + step - 1) / step, nodes - 1);
    return {first >> halve, (last >> halve) - (first >> halve) + 1};
}

// Finds the least r/g, r/b, g/r, g/b, b/r and b/g in the window, in that order and with 29
// fraction bits. Red of 16384 against green of 8192 makes 65536 * 16384, which is 2 to the 30th, a
// ratio of 2. Ratios of 8 or more don't fit 32 bits and leave the starting maximum in place. A
// divisor of 0 makes the ratio 0.
void find_smallest_ratios(sLensShadingProfile& profile, const sBTRect& window) {
    std::array<std::uint32_t, 6> smallest;
    smallest.fill(0xFFFFFFFF);
    for (std::uint32_t row = 0; row < window.height; ++row) {
        const std::size_t first = (window.y + row) * profile.layout.columns + window.x;
        for (std::size_t i = first; i < first + window.width; ++i) {
            const std::uint64_t r = profile.gains[LS_PLANE_R][i], b = profile.gains[LS_PLANE_B][i];
            const std::uint64_t g =
                (profile.gains[LS_PLANE_GR][i] + profile.gains[LS_PLANE_GB][i]) / 2;
            const auto inverse = [](std::uint64_t gain) {
                return quotient(1 << 29, std::uint32_t(gain));
            };
            const auto keep = [&](std::size_t n, std::uint64_t ratio) {
                smallest[n] = std::uint32_t(std::min<std::uint64_t>(smallest[n], ratio));
            };
            keep(0, inverse(g) * r), keep(1, inverse(b) * r), keep(2, inverse(r) * g);
            keep(3, inverse(b) * g), keep(4, inverse(r) * b), keep(5, inverse(g) * b);
        }
    }
    std::ranges::copy(smallest, profile.layout.smallestRatios);
}

// Goes no further than the layout's nodes, because gains behind them may be left over from a
// larger grid.
std::uint16_t largest_gain(const sLensShadingProfile& profile) {
    std::uint16_t largest = 0;
    for (const auto& plane : profile.gains)
        for (const std::uint16_t gain : std::span(plane, profile.layout.nodes()))
            largest = std::max(largest, gain);
    return largest;
}

} // namespace

// --- what comes from outside ---------------------------------------------------------------------

bool CLensShading::IsValid(const Calibration& record, std::size_t gains) {
    // Green's first channel sets the geometry that the other three must share, since later code
    // takes counts and intervals from a single channel.
    const sLSCChannel& grid = record.channelGR;
    const std::uint32_t columns = grid.gridCountX, rows = grid.gridCountY;
    // Lengths and intervals are divisors later on, and so is the number of cells, which is why
    // each direction needs two nodes.
    if (record.lsCalibWidth == 0 || record.lsCalibHeight == 0 || grid.gridIntervalX == 0 ||
        grid.gridIntervalY == 0 || columns < 2 || columns >= LENS_SHADING_MAX_GRID_POINTS_X ||
        rows < 2 || rows >= LENS_SHADING_MAX_GRID_POINTS_Y ||
        2 * rows * PitchOf(columns) > LSC_TABLE_SIZE)
        return false;
    return std::ranges::all_of(channel_of, [&](auto member) {
        const sLSCChannel& it = record.*member;
        // rowPitch is in bytes and a gain takes two, hence the half. The last row needs its
        // columns but no full pitch: 33 rows of 128 bytes with 40 columns end 32 * 64 + 40 = 2088
        // gains after dataOffset.
        const std::size_t end = it.dataOffset + (rows - 1) * (it.rowPitch / 2) + columns;
        return it.gridCountX == columns && it.gridCountY == rows &&
               it.gridIntervalX == grid.gridIntervalX && it.gridIntervalY == grid.gridIntervalY &&
               it.gridOffsetX == grid.gridOffsetX && it.gridOffsetY == grid.gridOffsetY &&
               it.rowPitch % 2 == 0 && it.rowPitch / 2 >= columns &&
               end <= std::min(gains, std::size(record.gains));
    });
}

bool CLensShading::IsValid(const sLSParamsCropped& crop) {
    constexpr std::uint32_t most_binning = 3;
    // The OR exceeds 0xFFFF exactly when one of the values does, so a single comparison checks
    // them all: 0x10000 | 5 is 0x10005.
    const std::uint32_t all = crop.cropSize.width | crop.cropSize.height | crop.cropX | crop.cropY |
                              crop.sensorRect.width | crop.sensorRect.height | crop.fesCrop.width |
                              crop.fesCrop.height;
    // ScaledAxis divides by the lengths of sensorRect. Binning is a shift, so 3 means eight pixels
    // to one.
    return all <= 0xFFFF && crop.sensorRect.width != 0 && crop.sensorRect.height != 0 &&
           crop.binningH <= most_binning && crop.binningV <= most_binning;
}

bool CLensShading::SetLSParamFullImage(const Calibration& record) {
    if (!IsValid(record)) return false;
    calibration_ = record;
    calibrated_ = true;
    // The resampled planes came from the old record. Without this, the next profile for the same
    // crop would still use them.
    croppedFor_.reset();
    return true;
}

std::array<const sLSCChannel*, 4> CLensShading::GetOrderedCoeffs(eFEFirstPixelType first,
                                                                 const Calibration& record) {
    const sLSCChannel* const cell[] = {&record.channelGR, &record.channelR, &record.channelB,
                                       &record.channelGB};
    // Flipping bit 0 moves to the other column of the cell and flipping bit 1 to the other line,
    // so a phase of 1 gives R, GR, GB, B.
    const std::uint32_t phase = first & 3;
    return {cell[phase], cell[phase ^ 1], cell[phase ^ 2], cell[phase ^ 3]};
}

std::uint16_t CLensShading::Normalised(std::uint32_t gain, const Calibration& record) {
    // The record's maxGain fields decide here, not the gains themselves. A largest of 20000 makes
    // the divisor about 22000, so a gain of 20000 becomes about 10/11 of LSC_UNIT_GAIN. If the
    // four are 0, the result is 0.
    const std::uint16_t largest = std::max({record.channelGR.maxGain, record.channelR.maxGain,
                                            record.channelB.maxGain, record.channelGB.maxGain});
    const auto divisor = arch::saturate<std::uint32_t>(largest * 1.1f);
    return gain16(quotient(gain * LSC_UNIT_GAIN + divisor / 2, divisor));
}

// --- grids for scaled pictures -------------------------------------------------------------------

void CLensShading::GenerateLSParamFESCroppedImage(const sLSParamsCropped& crop) {
    // The planes are made again only when the crop's bytes change. A difference in mere padding
    // would cost a needless pass, but couldn't leave an outdated grid.
    if (croppedFor_ && std::memcmp(&*croppedFor_, &crop, sizeof(crop)) == 0) return;
    croppedFor_ = crop;
    for (std::size_t plane = 0; plane < LS_PLANE_TOT; ++plane) {
        const sLSCChannel& grid = calibration_.*channel_of[plane];
        resample(calibration_.gains + grid.dataOffset, grid.rowPitch / 2, grid, crop,
                 cropped_[plane]);
    }
}

bool CLensShading::GenerateLSParamFESCroppedImage_flash(
    const sCIspCmdVemraChFlashLSCConfigure& record, const sLSParamsCropped& crop, bool normalise,
    std::span<std::uint16_t, LSC_MAX_NODES> out) {
    if (!IsValid(record)) return false;
    // The flash has one plane, read from the start of the gains with gridCountX to a row. Its
    // output is packed in the same way, and what lies behind the last node stays untouched.
    const sLSCChannel& grid = record.channelGR;
    resample(record.gains, grid.gridCountX, grid, crop, out.data());
    if (normalise)
        for (std::uint16_t& gain : out.first(grid.gridCountX * grid.gridCountY))
            gain = Normalised(gain, record);
    return true;
}

// --- profiles ------------------------------------------------------------------------------------

sLensShadingLayout CLensShading::LayoutFor(const sLSParamsCropped& crop, bool halfGrid,
                                           sBTRect& window) const {
    const sLSCChannel& grid = calibration_.channelR;
    const sRectSize picture = {crop.sensorRect.width, crop.sensorRect.height};
    const std::uint64_t scaleX =
        crop.halfSize
            ? 128
            : magnification(picture.width << crop.binningH, crop.cropX, calibration_.lsCalibWidth,
                            "CLensShading::GenerateLSProfile ERROR: fullResWidth %d "
                            "lsCalibWidth %d not match!\n");
    const std::uint64_t scaleY =
        crop.halfSize
            ? 128
            : magnification(picture.height << crop.binningV, crop.cropY, calibration_.lsCalibHeight,
                            "CLensShading::GenerateLSProfile ERROR: fullResHeight %d  "
                            "lsCalibHeight %d not match!\n");
    // The scale has 8 fraction bits, and 128 rounds to the nearest. At least one binned pixel must
    // remain, because the binned intervals below are stored less one and would wrap at 0.
    const auto interval = [](std::uint64_t scaled, std::uint16_t binning) {
        return std::max(gain16((scaled + 128) >> 8), std::uint16_t(1 << binning));
    };

    const bool scaled = is_scaled(crop);
    sLensShadingLayout it = {};
    it.binningH = crop.binningH;
    it.binningV = crop.binningV;
    it.cropSize = scaled ? picture : crop.cropSize;
    // The grid of a scaled picture is laid over the picture itself and the crop is already in its
    // resampled gains, so it starts at 0.
    it.cropX = scaled ? 0 : gain16(crop.cropX);
    it.cropY = scaled ? 0 : gain16(crop.cropY);
    it.intervalX =
        interval(scaleX * (scaled ? ScaledAxis::across(crop, grid).interval : grid.gridIntervalX),
                 it.binningH);
    it.intervalY =
        interval(scaleY * (scaled ? ScaledAxis::down(crop, grid).interval : grid.gridIntervalY),
                 it.binningV);
    // This must come before cropX is halved: nodes_under takes full positions and the full number
    // of columns, and halves the node numbers itself.
    std::tie(window.x, window.width) = nodes_under(it.cropX, it.cropSize.width, grid.gridOffsetX,
                                                   it.intervalX, grid.gridCountX, halfGrid);
    std::tie(window.y, window.height) = nodes_under(it.cropY, it.cropSize.height, grid.gridOffsetY,
                                                    it.intervalY, grid.gridCountY, 0);
    // A half grid takes every second node but also halves the positions across, so intervalX stays
    // as it is.
    it.cropX >>= halfGrid;
    it.gridOffsetX = grid.gridOffsetX >> halfGrid;
    it.gridOffsetY = grid.gridOffsetY;
    // 33 columns leave nodes 0, 2 and so on to 32, which makes 17. 32 columns make 17 too; the
    // last would be node 32, and GenerateLSProfile takes node 31 for it.
    it.columns = halfGrid ? grid.gridCountX / 2 + 1 : grid.gridCountX;
    it.rows = grid.gridCountY;
    it.windowColumns = std::uint16_t(window.width);
    it.windowRows = std::uint16_t(window.height);
    it.binnedCropX = std::uint16_t(it.cropX >> it.binningH);
    it.binnedCropY = std::uint16_t(it.cropY >> it.binningV);
    // Rounded up: a grid that is too narrow has no gain for the last columns.
    it.binnedIntervalX = (it.intervalX - 1) >> it.binningH;
    // Both binned intervals are stored less one: 65 at a binning of 1 gives 64 >> 1 = 32, which
    // means 33 binned pixels.
    it.binnedIntervalY = (it.intervalY - 1) >> it.binningV;
    return it;
}

void CLensShading::GenerateLSProfile(const sLSParamsCropped& crop, bool normalise, float scale,
                                     std::uint32_t strength, bool halfGrid,
                                     sLensShadingProfile& out) {
    halfGrid = halfGrid && crop.halfGrid;
    sBTRect window;
    // The layout goes into `out` before any gains, as the helpers below take the number of columns
    // and nodes from there.
    sLensShadingLayout& layout = out.layout = LayoutFor(crop, halfGrid, window);
    const bool scaled = is_scaled(crop);
    if (scaled) GenerateLSParamFESCroppedImage(crop);

    strength = std::min(strength, LSC_FULL_STRENGTH);
    const std::uint32_t columns = calibration_.channelR.gridCountX;
    for (std::size_t row = 0, node = 0; row < layout.rows; ++row) {
        const std::uint16_t* from[LS_PLANE_TOT];
        for (std::size_t plane = 0; plane < LS_PLANE_TOT; ++plane) {
            const sLSCChannel& grid = calibration_.*channel_of[plane];
            from[plane] = scaled ? &cropped_[plane][row * columns]
                                 : &calibration_.gains[grid.dataOffset + row * (grid.rowPitch / 2)];
        }
        // Green's gain is what makes up for the light; all four lose the same share of it.
        for (std::uint32_t column = 0; column < layout.columns; ++column, ++node) {
            const std::uint32_t at = std::min(column << halfGrid, columns - 1);
            // At a strength of 128, a green of 2 units makes the common factor (128 * 2 + 128 * 1)
            // / (256 * 2) = 0.75: green drops to 1.5 units, and a red of 3 to 2.25. At full
            // strength the factor is 1. It is also 1 where green is 0; the 1 put in its place only
            // serves as a divisor.
            const std::uint64_t green = std::max<std::uint64_t>(from[LS_PLANE_GR][at], 1);
            const std::uint64_t left =
                from[LS_PLANE_GR][at] == 0
                    ? LSC_FULL_STRENGTH
                    : strength * green + (LSC_FULL_STRENGTH - strength) * LSC_UNIT_GAIN;
            for (std::size_t plane = 0; plane < LS_PLANE_TOT; ++plane)
                out.gains[plane][node] =
                    gain16(from[plane][at] * left / (LSC_FULL_STRENGTH * green));
        }
    }
    // Done before normalising, which would leave the ratios alone but for the precision that
    // rounding costs.
    find_smallest_ratios(out, window);

    layout.normalised = normalise;
    layout.normGain = LSC_UNIT_GAIN;
    if (!normalise) return;
    // The largest gain is sought in the whole layout, not just the window. For 16384 and a scale
    // of 1, the factor is 32768, and that gain becomes 32768 * 16384 >> 16 = 8192. If the largest
    // is 0, so are the factor and the gains.
    layout.normGain = arch::saturate<std::uint32_t>(largest_gain(out) * scale + 0.5f);
    const std::uint64_t factor = quotient(1 << 29, layout.normGain);
    for (auto& plane : out.gains)
        for (std::uint16_t& gain : std::span(plane, layout.nodes()))
            gain = gain16(factor * gain >> 16);
}

eLSCNormalizationType CLensShading::NormalizeAdjustedProfile(sLensShadingProfile& profile,
                                                             bool perNode, eLSNormSelect select,
                                                             bool normalised, std::uint16_t* map) {
    const std::size_t nodes = profile.layout.nodes();
    // Nothing is divided here, so the map holds the unit throughout. The automatic choice still
    // reports a global type for a normalised profile, whose gains have had their common divisor
    // already.
    if (select > LS_NORM_SELECT_GLOBAL || (select == LS_NORM_SELECT_AUTO && !perNode)) {
        if (map != nullptr) std::fill_n(map, nodes, LSC_UNIT_GAIN);
        return select == LS_NORM_SELECT_AUTO && normalised ? LSC_NORM_GLOBAL : LSC_NORM_NONE;
    }
    // Indexed by `select`, the automatic choice first. That one divides a normalised profile by
    // each node's largest gain, so that none exceeds the unit, and others by the smallest, so that
    // none falls below it unless the divisor is 0.
    const eLSCNormalizationType by_select[] = {normalised ? LSC_NORM_NODE_MAX : LSC_NORM_NODE_MIN,
                                               LSC_NORM_NODE_MAX, LSC_NORM_NODE_MIN,
                                               LSC_NORM_GLOBAL};
    const eLSCNormalizationType type = by_select[select];
    // Taken before the loop, which overwrites the gains it is sought in.
    const std::uint16_t largest = type == LSC_NORM_GLOBAL ? largest_gain(profile) : 0;
    auto& [gr, gb, r, b] = profile.gains;
    for (std::size_t i = 0; i < nodes; ++i) {
        // For a list, std::minmax returns copies, so writing to the planes below doesn't change
        // the divisor halfway through a node.
        const auto [least, most] = std::minmax({gr[i], gb[i], r[i], b[i]});
        const std::uint16_t divisor = type == LSC_NORM_GLOBAL     ? largest
                                      : type == LSC_NORM_NODE_MAX ? most
                                                                  : least;
        for (auto& plane : profile.gains)
            plane[i] = gain16(quotient(plane[i] * LSC_UNIT_GAIN, divisor));
        if (map != nullptr) map[i] = divisor;
    }
    return type;
}

// Copies just the nodes that the layout counts; gains behind them in `to` keep their old values.
void CLensShading::Copy(const sLensShadingProfile& from, sLensShadingProfile& to) {
    to.layout = from.layout;
    for (std::size_t plane = 0; plane < LS_PLANE_TOT; ++plane)
        std::copy_n(from.gains[plane], from.layout.nodes(), to.gains[plane]);
}
