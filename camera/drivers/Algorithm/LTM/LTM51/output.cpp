// A frame's curves, smoothed with those before, as the hardware's tables.

#include "arch/round_up.h"
#include "arch/saturate.h"
#include "camera/drivers/Algorithm/LTM/LTM51/CLTMCoreLTM51.h"
#include "camera/drivers/Algorithm/LTM/LTM51/tone_model.h"
#include "camera/numerics/curves.h"

#include <cmath>
#include <utility>

using namespace ltm;

namespace {

constexpr std::size_t grid_columns = LTM_BLOCKS_X + LTM_BORDER,
                      grid_rows = LTM_BLOCKS_Y + LTM_BORDER;

/// In entries; rows start at multiples of 64 bytes.
constexpr std::uint32_t ComputeLUTOutAlignedWidth(std::uint32_t entries) {
    return arch::round_up(entries, 32);
}

/// Rounding must not make a table fall.
void write_rising(std::span<std::uint16_t> table, auto level_at) {
    // The callers' functions may advance a smoothed value, so level_at must be called exactly once
    // for each entry.
    std::uint16_t highest = 0;
    for (std::size_t i = 0; i < table.size(); ++i)
        table[i] = highest = std::max(highest, arch::saturate<std::uint16_t>(level_at(i) * 65535));
}

bool is_sound(std::span<const float> curve) {
    return std::ranges::all_of(curve, [](float value) { return std::isfinite(value); });
}

std::uint16_t* cell_of(std::uint16_t* grid, const sLTMMetaData& header, std::size_t row,
                       std::size_t column) {
    // The stride is in bytes and an entry has two, hence the half.
    return grid + row * (header.stride / 2) + column * header.cell_entries();
}
std::uint16_t* cell_of(sLTMMetaDataBuffer& out, std::size_t block) {
    return cell_of(out.luts, out.meta, block / LTM_BLOCKS_X + 1, block % LTM_BLOCKS_X + 1);
}

/// The border repeats the nearest block. The grid for brackets has the same matrices, and straight
/// curves.
void complete_grids(sLTMMetaDataBuffer& out) {
    static constexpr auto unchanged = [] {
        std::array<std::uint16_t, LTM_CURVE_ENTRIES> curve = {};
        for (std::size_t k = 0; k < curve.size(); ++k)
            curve[k] = std::uint16_t(std::min<std::size_t>(2048 * k, 65535));
        return curve;
    }();
    const std::size_t entries = out.meta.cell_entries();
    for (std::size_t row = 0; row < grid_rows; ++row)
        for (std::size_t column = 0; column < grid_columns; ++column) {
            // Inner cells are their own nearest and border cells are never a source, so the order
            // of the loop doesn't matter. The corner at (0, 0) takes its content from (1, 1).
            const std::uint16_t* const nearest =
                cell_of(out.luts, out.meta, std::clamp<std::size_t>(row, 1, LTM_BLOCKS_Y),
                        std::clamp<std::size_t>(column, 1, LTM_BLOCKS_X));
            std::uint16_t* const cell = cell_of(out.luts, out.meta, row, column);
            if (cell != nearest) std::copy_n(nearest, entries, cell);
            std::uint16_t* const bracket = cell_of(out.bracketLuts, out.meta, row, column);
            std::copy(cell + unchanged.size(), cell + entries,
                      std::ranges::copy(unchanged, bracket).out);
        }
}

} // namespace

void CLTMCoreLTM51::Output(const sImageMetaData& frame, std::span<const sCIspFDRect> faces,
                           const Statistics& statistics, sLTMMetaDataBuffer& out) {
    sLTMMetaData& header = out.meta;
    header.lutCcm = frame.lutCcm;
    // Must be set before any cell is written: cell_of() finds its place by the header's stride and
    // cell_entries().
    header.stride = 2 * ComputeLUTOutAlignedWidth(grid_columns * header.cell_entries());
    header.mode = mode_;
    header.blockWidth = std::uint16_t(grid_->block.width);
    header.blockHeight = std::uint16_t(grid_->block.height);
    header.offsetX = std::uint16_t(grid_->phaseX);
    header.offsetY = std::uint16_t(grid_->phaseY);
    header.lutsCountX = LTM_BLOCKS_X;
    header.lutsCountY = LTM_BLOCKS_Y;
    header.outputGain = 1024;
    std::ranges::fill(header.compensationGains, LTM_NO_COMPENSATION);
    header.rgbToneCurveValid = frame.genRGBToneCurve;

    // Comes before the writing, which feeds the new values into the smoothed state.
    KeepLastIfBroken(frame.genRGBToneCurve);
    write_rising(out.ltmGlobalLUT, [&](std::size_t i) {
        return lastScale_[i].Next(scale_[i], frame.filterStrength, frame.still);
    });
    write_rising(out.globalCurve, [&](std::size_t k) { return global_[k]; });
    if (frame.genRGBToneCurve) WriteRgbCurve(frame, out.rgbToneCurve);
    WriteCurves(frame, out);
    if (frame.lutCcm) WriteMatrices(frame, faces, statistics, out);
    // Comes last, as it copies the curves and matrices of the inner cells.
    complete_grids(out);
}

/// What isn't a number would stay in the smoothed curves for ever.
void CLTMCoreLTM51::KeepLastIfBroken(bool rgbCurve) {
    // The global curve is the mean of the local ones.
    if (is_sound(global_) && is_sound(scale_) && (!rgbCurve || is_sound(rgb_))) return;
    // All curves fall back together, even if just one is broken, so that the tables still belong
    // to the same frame.
    local_ = lastLocal_;
    global_ = lastGlobal_;
    std::ranges::transform(lastScale_, scale_.begin(), &Smoothed::Last);
    std::ranges::transform(lastRgb_, rgb_.begin(), &Smoothed::Last);
}

void CLTMCoreLTM51::WriteRgbCurve(const sImageMetaData& frame, ToneCurve& out) {
    const float inertia = frame.rgbToneCurveState == RGB_TONE_CURVE_HELD ? 1 : 0;
    // Runs for the default state as well, though its output is then replaced: the smoothed values
    // keep up with the frames and are ready when the state changes.
    write_rising(out,
                 [&](std::size_t i) { return lastRgb_[i].Next(rgb_[i], inertia, frame.still); });
    if (frame.rgbToneCurveState != RGB_TONE_CURVE_DEFAULT) return;
    write_rising(out, [&](std::size_t i) {
        return frame.hlg ? hlg(straight<Lut>[i]) : default_rgb_curve[i];
    });
    // The table ends at full scale whatever the curve's last value was rounded to.
    out.back() = 65535;
}

void CLTMCoreLTM51::WriteCurves(const sImageMetaData& frame, sLTMMetaDataBuffer& out) {
    // The last curves were made for another exposure: they are read where the same light fell then.
    float shift = 1;
    // A still leaves the stored exposure and curves alone, so the next preview goes on from the
    // preview before it.
    if (!frame.still && frame.exposureProduct != 0) {
        const std::uint64_t before = std::exchange(exposureProduct_, frame.exposureProduct);
        // If the product doubles from 1000 to 2000, the shift is 0.5: light that is now at knot 16
        // was at knot 8 in the last curve.
        if (before != 0) shift = float(before) / float(frame.exposureProduct);
    }
    // The loop below sets only the inner knots, so the ends stay at 0 and 1.
    Knots mixed = straight<Knots>;
    for (std::size_t block = 0; block < blocks; ++block) {
        const Knots& curve = frame.globalCurveOnly ? global_ : local_[block];
        const Knots& last = frame.globalCurveOnly ? lastGlobal_ : lastLocal_[block];
        for (std::size_t k = 1; k < bins; ++k)
            mixed[k] = Smoothed(camera::look_up(last, float(k) * shift))
                           .Next(curve[k], frame.filterStrength, frame.still);
        write_rising({cell_of(out, block), mixed.size()}, [&](std::size_t k) { return mixed[k]; });
        // Stored only after the whole curve is mixed, because `last` may refer to this very
        // element and a shift reads other knots than the one being written. With a single global
        // curve each block gets a copy, from which local curves can go on later.
        if (!frame.still) lastLocal_[block] = mixed;
    }
    // Has to wait until after the loop: with globalCurveOnly each block reads the last global
    // curve and must find the same one.
    if (!frame.still) lastGlobal_ = frame.globalCurveOnly ? mixed : global_;
}

void CLTMCoreLTM51::WriteMatrices(const sImageMetaData& frame, std::span<const sCIspFDRect> faces,
                                  const Statistics& statistics, sLTMMetaDataBuffer& out) {
    const ColourMatrix matrix = ccmWithNewWhitePoint(frame.ccm, frame.redRatio, frame.blueRatio);
    // A zoom may leave less of the sensor's rows than there were at the last reset.
    const auto [width, height] = statistics.picture;
    // Falls back to the grid of the last reset when the current picture is too small for one of
    // its own.
    const sBTRect grid = ltm_takes(width, height) ? GetLTMBlockSize(width, height).thumbnailRegion
                                                  : grid_->thumbnailRegion;
    if (frame.slowSyncFlash) // exposure's tiles lie over the preview
        calculateSpatialCCMWeightMapForSlowSyncFlash(frame.flashMap, statistics.preview, weights_);
    else
        calculateSpatialCCMWeightMap(faces, grid, weights_);

    for (std::size_t block = 0; block < blocks; ++block) {
        // With slow sync flash the map alone decides, and ccmStrength has no influence.
        const float weight = weights_[block] * (frame.slowSyncFlash ? 1 : frame.ccmStrength);
        // The matrix follows the curve in the same cell, with three entries for each of its
        // values.
        std::uint16_t* entry = cell_of(out, block) + LTM_CURVE_ENTRIES;
        for (std::size_t i = 0; i < matrix.size(); ++i) {
            // The diagonal of the identity, where 4096 stands for one. A weight of 0.25 and a
            // matrix value of 6144 there give 3072 + 1536 = 4608.
            const float unchanged = i % 4 == 0 ? 4096 : 0;
            // The lower limit leaves room for the subtraction below: -32767 becomes -32768, which
            // still fits into 16 bits, while -32768 would wrap round to 32767.
            const int value = std::max<int>(
                arch::saturate<std::int16_t>((1 - weight) * unchanged + weight * float(matrix[i])),
                -32767);
            // The hardware wants one's complement, three times.
            entry = std::fill_n(entry, 3, std::uint16_t(value < 0 ? value - 1 : value));
        }
    }
}
