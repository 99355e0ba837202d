/*
 * Builds an ideal lens whose gain grows with the square of the distance from the centre, and the
 * calibration, crops and lamp profiles that agree with it. `gain_at` is the common source:
 * `calibration` samples it at its nodes, and `lamp_gain` and `profiles` take their shape from
 * green's, so that a finished table can be compared with the formula.
 */
#pragma once
// A lens, and what a host would send for it.

#include "camera/wire/shading_commands.h"

#include <cmath>
#include <memory>

namespace shading_test {

inline constexpr std::uint16_t width = 4032, height = 3024;

/// The gain that makes up for the lens, at a pixel: 2 in green's corners.
inline double gain_at(std::size_t plane, double x, double y) {
    // Planes run GR, GB, R, B, as in `calibration`. The corner gains are 2, 2, 2.2 and 1.9;
    // halfway to a corner green has 1 + 0.5 * 0.5 = 1.25.
    constexpr double loss[LS_PLANE_TOT] = {1, 1, 1.2, 0.9};
    const double corner = std::hypot(width / 2, height / 2);
    return 1 + loss[plane] * std::pow(std::hypot(x - width / 2, y - height / 2) / corner, 2);
}

// Needs two columns and rows at least, as the intervals divide by one less. They count pairs of
// pixels and are rounded up, so that the last node reaches the edge: 2015 / 16 + 1 = 126, and 2 *
// 126 * 16 = 4032.
inline std::unique_ptr<sCIspCmdVemraChLSCConfigure> calibration(std::uint16_t columns = 17,
                                                                std::uint16_t rows = 13) {
    auto it = std::make_unique<sCIspCmdVemraChLSCConfigure>();
    it->lsCalibWidth = width;
    it->lsCalibHeight = height;
    sLSCChannel* const channels[] = {&it->channelGR, &it->channelGB, &it->channelR, &it->channelB};
    // Three spare entries end each row, so a reader that ignores the stride gets wrong gains.
    const std::uint16_t pitch = columns + 3;
    for (std::size_t plane = 0; plane < LS_PLANE_TOT; ++plane) {
        sLSCChannel& grid = *channels[plane];
        grid = {0,
                std::uint16_t((width / 2 - 1) / (columns - 1) + 1),
                std::uint16_t((height / 2 - 1) / (rows - 1) + 1),
                std::uint16_t(plane * rows * pitch),
                std::uint16_t(2 * pitch),
                0,
                0,
                columns,
                rows};
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column) {
                const auto gain = std::uint16_t(
                    0.5 + LSC_UNIT_GAIN * gain_at(plane, 2 * grid.gridIntervalX * column,
                                                  2 * grid.gridIntervalY * row));
                it->gains[grid.dataOffset + row * pitch + column] = gain;
                grid.maxGain = std::max(grid.maxGain, gain);
            }
    }
    return it;
}

// `binning` is a shift: 1 gives a picture of 2016 by 1512.
inline sLSParamsCropped whole_sensor(std::uint16_t binning = 0) {
    const std::uint16_t w = width >> binning, h = height >> binning;
    return {{width, height}, 0, 0,      binning, binning, {w, h}, {0, 0, w, h},
            {0, 0, w, h},    0, {w, h}, 0,       0};
}

/// The middle half, scaled to 1344 by 1008.
inline sLSParamsCropped zoomed() {
    sLSParamsCropped crop = whole_sensor();
    crop.sensorRect = {0, 0, 1344, 1008};
    crop.fesCrop = {width / 4, height / 4, width / 2, height / 2};
    return crop;
}

/// What red needs more under one of three lamps, at a pixel.
inline double lamp_gain(int lamp, double x, double y) {
    // Lamp 0 needs nothing more. Lamp 2 needs 1.08 in the corner and 1 in the centre.
    return 1 + 0.04 * lamp * (gain_at(LS_PLANE_GR, x, y) - 1);
}

/// Those lamps' profiles.
inline std::unique_ptr<sCIspCmdChAls2ProfileSet> profiles() {
    auto it = std::make_unique<sCIspCmdChAls2ProfileSet>();
    it->brightLevel = it->brightLevelHold = 100000;
    it->dimGain = 65535;
    it->profileCount = it->plainCount = 3;
    it->gridWidth = 22;
    it->gridHeight = 17;
    sALSDecomp& red = it->colours[0];
    red.scale = red.coefficientScale = 65535;
    for (int row = 0; row < it->gridHeight; ++row)
        for (int column = 0; column < it->gridWidth; ++column) {
            it->gridX[column] = std::uint16_t(192 * column);
            it->gridY[row] = std::uint16_t(189 * row);
            red.basis[0][row * it->gridWidth + column] =
                std::uint16_t(32768 * (gain_at(LS_PLANE_GR, 192 * column, 189 * row) - 1));
        }
    for (int lamp = 0; lamp < 3; ++lamp) {
        // Only red gets a basis and coefficients, so the second colour stays flat.
        red.means[lamp] = it->colours[1].means[lamp] = 32768;
        red.coefficients[0][lamp] = std::int16_t(0.04 * lamp * 32768);
    }
    return it;
}

} // namespace shading_test
