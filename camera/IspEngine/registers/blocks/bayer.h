#pragma once
// Section 20: what is done to raw pixels at their final size. Noise, gains, shading, highlights.

#include "camera/IspEngine/registers/stages.h"

namespace isp::bayer {

inline constexpr Pair source_size = {0x38000};
inline constexpr Field<> first_pixel = {0x38008, 0, 2};

/// The raw noise filter, RNF.
namespace noise_filter {
inline constexpr Flag bypass = {0x3802C, 0};
inline constexpr Field<> options = {0x3802C, 1, 4}, radius_scale = {0x3802C, 8, 3};
inline constexpr Field<> mode = {0x3802C, 12, 3};
inline constexpr Field<> bypass_thresholds = {0x38038, 0, 16}; ///< by colour
inline constexpr Pair optical_centre = {0x38048, 14};
inline constexpr Pair pixel_pitch = {0x38054, 16};   ///< in 64ths, less 1
inline constexpr Field<> kernels = {0x38058, 0, 17}; ///< 3 x 3 for each colour
inline constexpr int radial_gain_table = 56, inverse_deviation_table = 57;
// The first registers of the STS parameters' groups.
inline constexpr std::uint32_t channel_levels = 0x380F0, weights = 0x38100;
inline constexpr std::uint32_t value_lists = 0x38138, byte_lists = 0x381E0;
inline constexpr std::uint32_t levels = 0x38218, noise_to_gain = 0x3821C, level_and_flag = 0x38220;
inline constexpr std::uint32_t k_first = 0x38224, k_second = 0x38228;
inline constexpr std::uint32_t limits = 0x3822C, value_and_count = 0x38230;
} // namespace noise_filter

/// The raw vertical filter, RVF.
namespace vertical_filter {
inline constexpr Flag bypass = {0x38238, 0};
inline constexpr Field<> first_mode = {0x38238, 4, 3}, second_mode = {0x38238, 8, 3};
inline constexpr Field<> first_coefficients = {0x3823C}, second_coefficients = {0x38250};
} // namespace vertical_filter

/// The demosaic that highlight recovery works on, HRD.
namespace highlight_demosaic {
inline constexpr Flag bypass = {0x38268, 0}, kernels_on = {0x38268, 1};
inline constexpr Field<> options = {0x38268, 2, 4}, table_options = {0x38268, 6, 5};
inline constexpr Field<> taps_on = {0x38268, 11, 8};
inline constexpr Field<> kernels = {0x38274, 0, 8}; ///< 5 x 5 for each colour
inline constexpr Field<> first_weight = {0x38404, 0, 7}, second_weight = {0x38404, 8, 7};
inline constexpr Pair grid_size = {0x38410, 12}, grid_step = {0x38414, 12};
inline constexpr Field<> fixed_tables = {0x38420}; ///< six of four words, and one word
inline constexpr Field<> first_curve = {0x38484}, second_curve = {0x384A4};
inline constexpr int threshold_table = 58;
} // namespace highlight_demosaic

inline constexpr std::uint32_t shading_stage = 0x384D8, white_balance_stage = 0x38558;
inline constexpr ShadingStage shading{shading_stage};
inline constexpr GainStage white_balance = GainStage::raw(white_balance_stage);

namespace highlights {
inline constexpr Flag bypass = {0x385E0, 0}, grid_on = {0x385E0, 2};
inline constexpr Field<> mode = {0x385E0, 16, 8};
inline constexpr Field<> clip_levels = {0x385EC, 0, 16}, clip_offsets = {0x385FC, 0, 16};
inline constexpr Pair cell_size = {0x3860C, 9, 13};
inline constexpr Field<> step_x = {0x38610}, step_y = {0x38614};
inline constexpr Field<> offset_x = {0x38618, 0, 29}, offset_y = {0x3861C, 0, 29};
inline constexpr Field<> log_slope = {0x38620, 0, 16}, white_level = {0x38624, 0, 16};
inline constexpr Field<> blend_ratio = {0x38630, 0, 12};
inline constexpr Field<> mixing_weights = {0x38664, 0, 15};
inline constexpr Field<> gain = {0x38670, 0, 16}, gain_ratio = {0x38674, 0, 16};
inline constexpr int mix_clip_table = 59, in_blend_table = 60, high_pass_blend_table = 61;
inline constexpr int recovery_tables = 62; ///< red, green, blue
inline constexpr int soft_clip_table = 65, band_pass_table = 66;
} // namespace highlights

inline constexpr Resets resets = Resets()
                                     .with({{0x38004, 0x2100},
                                            {0x38008, 1},
                                            {0x3802C, 0x141E},
                                            {0x38038, 0xFFFF, 4},
                                            {0x38054, 0x3F003F},
                                            {0x38068, 16384, 4, 36}, // the kernels' centres
                                            {0x38238, 1},
                                            {0x38268, 1},
                                            {0x385E0, 1}})
                                     .bypassed(shading)
                                     .neutral(white_balance);

inline constexpr Section section = {
    .id = 20,
    .pieces = Pieces()
                  .stages(0x38000, {0, 0x2C, 0x238, 0x268, 0x4D8, 0x558, 0x5E0, 0x678}, 0x6C0)
                  .then({reads(74, 0x783E0), reads(75, 0x78404), writes_linear(76, 0x79008),
                         writes(77, 0x79024), writes(78, 0x79058)}),
    // The ports are placeholders.
    .tables =
        {
            {56, 0x3804C, 257, 1, false, curves::unit_gains}, // noise filter: radial gains
            {57, 0x380E8, 33, 4},                             // inverse deviations
            {58, 0x385D0, 33},                                // thresholds of the HRD
            {59, 0x38678, 65},                                // highlights: mix clip
            {60, 0x38680, 129},                               // input blend
            {61, 0x38688, 129},                               // high-pass input blend
            {62, 0x38690, 289},                               // recovery of red
            {63, 0x38698, 289},                               // green
            {64, 0x386A0, 289},                               // blue
            {65, 0x386A8, 325},                               // soft clip
            {66, 0x386B0, 1089},                              // band-pass weights
            {67, 0x386B8, 64},                                // spare; the size is a placeholder
        },
    .resets = resets,
};

} // namespace isp::bayer
