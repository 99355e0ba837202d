#pragma once
// Section 21: demosaic, gamma, matrix, the full-resolution scaler and the split into bands.

#include "camera/IspEngine/registers/stages.h"

namespace isp::demosaic {

inline constexpr Pair source_size = {0x3C000};
inline constexpr Field<> first_pixel = {0x3C008, 0, 2};

inline constexpr Flag bypass = {0x3C04C, 0}, input_select = {0x3C04C, 16};
inline constexpr Flag green_mode = {0x3C04C, 22};
inline constexpr Field<> radius_scale = {0x3C050, 8, 3};
/// The two control registers as the stage starts; the bits outside the masks stay.
inline constexpr Setting start_control = {0x3C04C, 0x00BFFFFD, 0xFF00}, start_options = {0x3C050, 0x8FF, 0xFF};
inline constexpr Field<> edge_threshold = {0x3C05C, 0, 18};
inline constexpr std::uint32_t weight_count = 17;
inline constexpr Field<> energy_weights = {0x3C060, 0, 11};
inline constexpr Field<> second_weights = {0x3C0A4, 0, 16}, third_weights = {0x3C0E8, 0, 16};
inline constexpr Pair optical_centre = {0x3C12C, 14};
inline constexpr Field<> noise_levels = {0x3C13C}; ///< these three by component
inline constexpr Field<> noise_levels_low = {0x3C148, 0, 16}, noise_levels_high = {0x3C148, 16, 4};
inline constexpr Field<> start_words = {0x3C154};
inline constexpr int radial_gain_table = 68;

inline constexpr GammaStage gamma = {0x3C1E8, 69};
inline constexpr MatrixStage to_ycc{0x3C1F8};

/// The full-resolution scaler, FSCL.
inline constexpr Scaler scaler = {
    .bypass = {0x3C274, 0},
    .output_size = {0x3CB88},
    .crop_x = {0x3CB8C, 0, 30},
    .crop_y = {0x3CB90, 0, 30},
    .step_x = {0x3CB94},
    .step_y = {0x3CB98},
    .phases = 16,
    .luma_horizontal = {0x3C288, 0, 16},
    .luma_vertical = {0x3C708, 0, 16},
    .chroma_horizontal = {0x3C4C8, 0, 16},
    .chroma_vertical = {0x3C948, 0, 16},
};
namespace scaling {
inline constexpr Field<> mode = {0x3C274, 1, 2}; ///< 0 passes pixels through, 1 scales
inline constexpr Flag chroma_suppression_on = {0x3C274, 3}, dot_fix_on = {0x3C274, 4};
inline constexpr Field<> options = {0x3C274, 5, 6};
inline constexpr Signed decimation = {0x3CB9C, 0, 16};
inline constexpr Field<> dot_detection = {0x3CBB4, 0, 16}, chroma_suppression = {0x3CC38, 0, 8};
inline constexpr Pair grey = {0x3CC78, 16};
inline constexpr Signed high_frequency = {0x3CC7C, 0, 8};
inline constexpr Field<> target_mix_setting = {0x3CCA8, 0, 3};
inline constexpr Field<> high_frequency_setting = {0x3CCB4, 0, 3};
inline constexpr Field<> luminance_setting = {0x3CCC0, 0, 3};
inline constexpr int target_mix_table = 70, high_frequency_table = 71;
inline constexpr int luminance_table = 72, orientation_table = 73;
} // namespace scaling

/// The multi-band noise reduction, MBNR.
namespace band_noise {
inline constexpr Flag bypass = {0x3CCF8, 0};
inline constexpr Field<> filters_on = {0x3CCF8, 1, 2}, radius_scale = {0x3CCF8, 3, 3};
inline constexpr Field<> control = {0x3CD00}, offset = {0x3CD04};
inline constexpr Signed coefficients = {0x3CD08, 0, 8};
inline constexpr Field<> options = {0x3CD14, 0, 7}, radial_options = {0x3CD38, 0, 9};
inline constexpr Field<> first_scales = {0x3CD1C}, second_scales = {0x3CD28};
inline constexpr Pair optical_centre = {0x3CD30, 14};
inline constexpr Pair pixel_pitch = {0x3CD34, 8}; ///< in 64ths, less 1
inline constexpr int inverse_deviation_table = 74, radial_gain_table = 75;
} // namespace band_noise

/// The split into a picture of half the size and its fine band, SBS.
namespace split {
inline constexpr Flag bypass = {0x3CD44, 0}, early_bypass = {0x3CCD0, 0};
inline constexpr Flag filtered = {0x3CD44, 1}; ///< the fine band has passed the noise reduction
inline constexpr Field<> weights = {0x3CD48}, last_weight = {0x3CD4C, 0, 16};
inline constexpr BandWindow window{0x3CD50, 76};
} // namespace split

/// Luma leaves the block above the floor, so that the scaler needs no sign.
inline constexpr Resets resets =
    Resets()
        .with({{0x3C004, 0x2100},
               {0x3C008, 1},
               {0x3CB88, 0xF00140},
               {0x3CCD0, 1},
               {0x3CCF8, 1},
               {0x3CD34, 0x3F003F},
               {0x3CD44, 1}})
        .matrix(to_ycc, rgb_to_ycc, {}, {-floor_level, grey_chroma, grey_chroma}, {})
        .neutral(scaler);

inline constexpr Section section = {
    .id = 21,
    .pieces = Pieces()
                  .stages(0x3C000, {0, 0x2C, 0x4C, 0x1E8, 0x1F8, 0x274, 0xC34, 0xCD0, 0xCF8, 0xD44},
                          0xD68)
                  .then({reads(79, 0x7C000), reads(80, 0x7C024), reads(81, 0x7C048),
                         writes(82, 0x7C470), writes_linear(83, 0x7C4A4).companion(8).unit(1)}),
    // The ports are placeholders.
    .tables =
        {
            {68, 0x3C168, 257, 1, false, curves::unit_gains}, // radial gains
            {69, 0x3C1EC, 257, 3, false, curves::encoding},   // gamma
            {70, 0x3CCA0, 129},                               // scaler: target mix
            {71, 0x3CCAC, 129},                               // high frequencies
            {72, 0x3CCB8, 129},                               // luminance
            {73, 0x3CCC4, 32},                                // orientation
            {74, 0x3CCF0, 65},  // multi-band noise: inverse deviations
            {75, 0x3CD3C, 257}, // radial gains
            {76, 0x3CD64, 35},  // reciprocals of the split
        },
    .resets = resets,
};

} // namespace isp::demosaic
