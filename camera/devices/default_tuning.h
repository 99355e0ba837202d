#pragma once
// The tuning of a sensor that has none: what does nothing, or what the filter that reads it starts
// with anyway.

#include "camera/records/exposure/messages.h"
#include "camera/records/tuning.h"

#include <array>

namespace default_tuning {

inline constexpr sLuxCalcParams lux = {.scale = 472, .shift = 5};

// All of the shading is corrected, in any light.
inline constexpr sLSCModulationTable shading = {2, 128, {110, 10}, {256, 256}};
inline constexpr sLSCLuxModulationTable shading_by_lux = {1, {0.0f}, {1.0f}};
inline constexpr sLSCPolynomialCoeff shading_polynomial = {{1.0}};

inline constexpr sToneCurveLuxAdapationTable tone_curve[TONE_CURVE_PARAM_TOT] = {
    {1, {0}, {12}},  // black level
    {1, {0}, {160}}, // weight of white
    {1, {0}, {192}}, // linearity of white
    {1, {0}, {260}}, // largest adjustment
    {1, {0}, {72}},  // linearity of black
};
inline constexpr sToneCurveLuxAdapationTableBias tone_curve_bias[TONE_CURVE_PARAM_TOT] = {};

inline constexpr sAWBTuningParams white_balance = {
    .desatOffset = 0,
    .desatExponent = 128,
    .gainThreshold = 1023,
    .darkTileLevel = 0,
    .fdAWBEnable = false,
    .spatialCCMEnable = false,
    .flickerAWBEnable = false,
    .unlockWPEnable = false,
    .lowLightWPBlending = {3, {10, 20, 30}, {256, 256, 256}},
    .ccmStrength = {4, {5, 10, 30, 100}, {313, 341, 392, 455}},
    .skinFlag = false,
    .skinValue = 0};

/// By eLuxScale. Each knob stands in its middle.
inline constexpr auto knobs = [] {
    std::array<sLATable, LA_TABLE_ID_TOT> tables;
    tables.fill({1, {0}, {128}});
    return std::array{tables, tables};
}();

inline constexpr sRNFSettings raw_noise = {.sigma = 0x18000};
inline constexpr sRVFConfig raw_vertical_filter = {};
inline constexpr sHRDConfig highlight_demosaic[2] = {}; ///< binned, and not
inline constexpr sBCFPurpleFringeCoeff purple_fringe = {};
inline constexpr sCTFTuningParams temporal_filter = {};

/// High frequencies pass whole up to entry 4, and not at all from 32 on.
inline constexpr sFSCLSettings raw_scaler = [] {
    sFSCLSettings settings = {{{8, 6}, {6, 6}, {6, 6}, {6, 6}}, {}};
    for (int i = 0; i < 32; ++i)
        settings.highFrequency[i] = static_cast<std::uint16_t>(i < 4 ? 512 : 512 * (32 - i) / 28);
    return settings;
}();

inline constexpr sLegacyTuning legacy[2] = {};

} // namespace default_tuning
