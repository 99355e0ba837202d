#pragma once
// Section 22: the temporal and spatial noise filters, between matrices and gammas.

#include "camera/IspEngine/registers/stages.h"

namespace isp::noise {

inline constexpr Pair source_size = {0x40004};

/// How the temporal filter's reference lies in memory: luma and chroma, each read and written.
struct ReferenceFormat {
    Field<> bits, format, flags;
    constexpr explicit ReferenceFormat(std::uint32_t at)
        : bits{at, 8, 8}, format{at, 16, 1}, flags{at, 17, 3} {}
};
inline constexpr ReferenceFormat luma_references[] = {ReferenceFormat{0x40024},
                                                      ReferenceFormat{0x40034}};
inline constexpr ReferenceFormat chroma_references[] = {ReferenceFormat{0x4002C},
                                                        ReferenceFormat{0x4003C}};

// In the pixels' order; the two filters lie between `to_ycc` and `back_to_rgb`.
inline constexpr MatrixStage to_rgb{0x40054};
inline constexpr GammaStage first_gamma = {0x400D0, 77};
inline constexpr MatrixStage to_ycc{0x400E0};
inline constexpr MatrixStage back_to_rgb{0x4060C};
inline constexpr GammaStage second_gamma = {0x40688, 92};
inline constexpr MatrixStage colour_correction{0x40698};

/// The temporal filter, CTF.
namespace temporal {
inline constexpr Flag bypass = {0x4015C, 0}, motion_history = {0x4015C, 13};
inline constexpr std::uint32_t control = 0x4015C;
inline constexpr Field<> options = {control, 11, 7};
inline constexpr Region region{0x40168};
inline constexpr Field<> blending_weights = {0x40188, 0, 8};
inline constexpr Signed chroma_in = {0x40194, 0, 8}, chroma_out = {0x401A0, 0, 8};
inline constexpr Field<> scales = {0x401B4}; ///< twelve words, a byte for each component
inline constexpr Field<> motion_selector = {0x40254, 0, 4}, motion_offset = {0x40254, 16, 16};
inline constexpr Field<> gain_index = {0x40258, 0, 4};
inline constexpr Field<> gain_references = {0x40288, 0, 16};
inline constexpr Field<> motion_thresholds = {0x40304}, motion_limits = {0x40344};
inline constexpr int motion_table = 79, luma_noise_table = 80, chroma_noise_table = 81;
inline constexpr int weight_table = 82, statistics_table = 84;
} // namespace temporal

/// The spatial filters of luma and chroma, NF and CNF.
namespace spatial {
inline constexpr std::uint32_t control = 0x40460;
inline constexpr Flag bypass = {control, 0}, chroma_on = {control, 2}, chroma_mix_on = {control, 8};
inline constexpr Field<> chroma_filters_on = {control, 5, 3};
inline constexpr Field<> chroma_modes = {control, 14, 2}, modes = {control, 16, 3};
inline constexpr Field<> luma_table_mode = {0x40474, 0, 3};
inline constexpr Field<> luma_kernel = {0x404E8, 0, 8}; ///< 5 x 5
inline constexpr Flag luma_tap_on = {0x404E8, 31};
inline constexpr Field<> centre_weight = {0x40550, 0, 15};
inline constexpr std::uint32_t chroma_options = 0x40554, chroma_window = 0x40558;
inline constexpr Field<> chroma_coefficients = {0x4055C, 0, 11};
inline constexpr Field<> minimum_counts = {0x40570}, chroma_strength = {0x40578};
inline constexpr Field<> chroma_clip_min = {0x4057C, 0, 17}, chroma_clip_max = {0x40584, 0, 16};
inline constexpr std::uint32_t horizontal_options = 0x4059C, horizontal_windows = 0x405A4;
inline constexpr Field<> horizontal_coefficient = {0x405A0, 0, 15};
inline constexpr Field<> horizontal_counts = {0x405AC, 0, 4}, horizontal_limit = {0x405B4};
inline constexpr Field<> vertical_table_mode = {0x405C0, 0, 3}, vertical_weights = {0x405C4};
inline constexpr Pair strengths = {0x405D0, 8}; ///< two registers
inline constexpr Field<> clip_min = {0x405D8, 0, 17}, clip_max = {0x405E4, 0, 16};
inline constexpr int luma_table = 86, cb_table = 88, cr_table = 89, vertical_table = 91;
} // namespace spatial

/// The filters work on linear light. The last matrix stretches white to the full range.
inline constexpr Resets resets =
    Resets()
        .with({{0x4015C, 0x80001}, {0x40460, 0x1C1E4}})
        .matrix(to_rgb, ycc_to_rgb, {floor_level, -grey_chroma, -grey_chroma}, {}, all(floor_level))
        .matrix(to_ycc, rgb_to_ycc, {}, {0, grey_chroma, grey_chroma}, {floor_level, 0, 0})
        .matrix(back_to_rgb, ycc_to_rgb, {0, -grey_chroma, -grey_chroma}, {}, all(floor_level))
        .matrix(colour_correction, diagonal(unit_gain * 65535 / white_level), {}, {}, {});

inline constexpr Section section = {
    .id = 22,
    .pieces =
        Pieces()
            .stages(0x40000, {0, 0x24, 0x54, 0xD0, 0xE0, 0x15C, 0x460, 0x60C, 0x688, 0x698}, 0x710)
            .then({reads(87, 0x7C06C), reads(88, 0x7C090).compressible(),
                   reads(90, 0x7C0D8).compressible().chroma(), writes(92, 0x7C4E8).compressible(),
                   writes(94, 0x7C540).compressible().chroma(), writes_linear(96, 0x7C598),
                   writes(97, 0x7C5B4)}),
    // Placeholders: the ports of 78 to 85, 87, 90 and 92, and the sizes of the spare tables.
    .tables =
        {
            {77, 0x400D4, 257, 3, false, curves::decoding}, // first gamma
            {78, 0x40244, 64},                              // spare
            {79, 0x4024C, 325},                             // temporal filter: motion
            {80, 0x4025C, 33},                              // noise of luma
            {81, 0x40264, 81},                              // of luma and chroma
            {82, 0x4026C, 33},                              //
            {83, 0x40274, 64},                              // spare
            result_table(84, 0x40450, 64),                  // its statistics
            result_table(85, 0x40458, 64),                  // spare
            {86, 0x4046C, 33},                              // spatial filter: noise of luma
            {87, 0x40478, 33},                              // spare
            {88, 0x40480, 289},                             // of Cb
            {89, 0x40488, 289},                             // of Cr
            {90, 0x40490, 64},                              // spare
            {91, 0x405B8, 65},                              // vertical filter
            {92, 0x4068C, 257, 3, false, curves::straight}, // second gamma
        },
    .resets = resets,
};

} // namespace isp::noise
