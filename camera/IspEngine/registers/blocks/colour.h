#pragma once
// Section 25: tone mapping, colour, histograms and sharpening.

#include "camera/IspEngine/registers/stages.h"

namespace isp::colour {

inline constexpr Pair source_size = {0x50004};

/// Local tone mapping, LTM.
namespace tone {
inline constexpr Flag bypass = {0x50030, 0}, local_curves_on = {0x50030, 1};
inline constexpr Field<> local_matrices_on = {0x50030, 2, 2};
inline constexpr Flag horizontal_filter_on = {0x50030, 6}, mix_select = {0x50030, 8};
inline constexpr Flag mix_table_on = {0x50030, 9}, mix_option = {0x50030, 10};
inline constexpr Flag global_curve_on = {0x50030, 11};
inline constexpr Field<> luma_shift = {0x50030, 12, 4};
inline constexpr Region region{0x50038, 12};
inline constexpr Signed average_weights = {0x50040, 0, 16}; ///< of red, green and blue
inline constexpr Field<> maximum_weights = {0x50050, 0, 16};
inline constexpr Signed grid_offset_x = {0x50088, 0, 26}, grid_offset_y = {0x5008C, 0, 26};
inline constexpr Field<> grid_step_x = {0x50090}, grid_step_y = {0x50094}; ///< 2^32 / a cell's size
inline constexpr Flag replicate_border = {0x50098, 0};
inline constexpr Pair grid_size = {0x5009C, 7};
inline constexpr Signed linear_filter = {0x500D0, 0, 16}; ///< three taps; the first is a gain
inline constexpr Field<> compensation_step_x = {0x500FC}, compensation_step_y = {0x50100};
inline constexpr int mix_table = 97, global_curve_table = 98, compensation_table = 101;
} // namespace tone

// What tone mapping lives on, HITH: thumbnails, and local and global histograms.
namespace thumbnails {
inline constexpr std::uint32_t count = 6;
inline constexpr Flag on = {0x501BC, 0}; ///< these three for each
inline constexpr Field<> input = {0x501BC, 8, 3}, mode = {0x501BC, 16, 2};
inline constexpr Region region{0x501D4};
inline constexpr Pair first_centre = {0x501DC}, cell_size = {0x501E0};
inline constexpr Field<> cell_reciprocal = {0x501E4}; ///< 2^32 / a cell's pixels
} // namespace thumbnails
namespace local_histograms {
inline constexpr Flag on = {0x501E8, 0};
inline constexpr Field<> input = {0x501E8, 8, 3}, count_shift = {0x501E8, 16, 3};
inline constexpr Region region{0x501EC};
inline constexpr Pair block_size = {0x501F4}, block_stride = {0x501F8};
inline constexpr Field<> offset = {0x501FC, 0, 16}, scale = {0x50200, 0, 17};
} // namespace local_histograms
namespace global_histogram {
inline constexpr Flag on = {0x50204, 0};
inline constexpr Field<> offsets = {0x50208, 0, 16}, scales = {0x50218, 0, 16}; ///< four of each
inline constexpr Region region{0x50228};
inline constexpr int table = 102;
} // namespace global_histogram

// In the pixels' order, with the look-up between the matrix and the second gain.
inline constexpr std::uint32_t first_gain_stage = 0x5023C, second_gain_stage = 0x50364;
inline constexpr GainStage first_gain = GainStage::rgb(first_gain_stage);
inline constexpr MatrixStage correction{0x502A0};
inline constexpr GainStage second_gain = GainStage::rgb(second_gain_stage);
inline constexpr GammaStage gamma = {0x503C8, 105};
inline constexpr MatrixStage to_ycc{0x504DC};

/// The colour look-up table, CLUT.
namespace look_up {
inline constexpr Flag bypass = {0x5031C, 0};
inline constexpr Flag first_option = {0x5031C, 8}, second_option = {0x5031C, 4};
inline constexpr Signed first_offset = {0x50320, 0, 17}, second_offset = {0x5032C, 0, 17};
inline constexpr int table = 103, gamma_table = 104;
inline constexpr std::uint32_t side = 17; ///< nodes along each axis, 4096 apart
constexpr std::uint32_t node(std::uint32_t r, std::uint32_t g, std::uint32_t b) {
    return (r * side + g) * side + b;
}
} // namespace look_up

/// Counts the output's three components.
namespace histogram {
inline constexpr Flag bypass = {0x503D8, 0};
inline constexpr Signed offsets = {0x503DC, 0, 17};
inline constexpr Field<> scales = {0x503EC, 0, 17};
inline constexpr Region region{0x503FC};
inline constexpr int table = 106;
} // namespace histogram
namespace b_histogram {
inline constexpr Flag bypass = {0x54208, 0};
inline constexpr Region region{0x54224};
inline constexpr int table = 117;
} // namespace b_histogram

/// Local contrast enhancement, LCE.
namespace contrast {
inline constexpr Flag bypass = {0x50558, 0};
inline constexpr Field<> options = {0x50558, 1, 2};
inline constexpr Field<> kernel = {0x5055C}; ///< 5 x 5
inline constexpr Field<> threshold = {0x505C0, 0, 19}, centre_weight = {0x505C4, 0, 15};
inline constexpr Pair strength = {0x505C8, 10};
inline constexpr int table = 108;
} // namespace contrast

/// The merge of a picture of half the size with its fine band, SBM.
namespace merge {
inline constexpr Pair source_size = {0x54000}, output_size = {0x54004};
inline constexpr Flag band_from_raw = {0x54008, 0}, band_from_multi_scale = {0x54008, 1};
inline constexpr Flag bypass = {0x5402C, 0};
inline constexpr BandWindow window{0x54030, 109};
inline constexpr Signed first_offset = {0x54070, 0, 17}, second_offset = {0x540A0, 0, 17};
inline constexpr Signed matrix = {0x5407C, 0, 16}; ///< back to RGB, for the mix
inline constexpr int mix_table = 110;
} // namespace merge

/// The gain of the fine band, from a grid: HPP.
namespace high_pass {
inline constexpr Flag on = {0x54048, 0};
inline constexpr Field<> options = {0x54048, 1, 12};
inline constexpr Flag mix_table_on = {0x54048, 1}, mix_select = {0x54048, 2};
inline constexpr Flag local_matrices_on = {0x54048, 4}, mix_option = {0x54048, 8};
inline constexpr Field<> gains_on = {0x54048, 6, 2};
inline constexpr Field<> grid_step_x = {0x5404C}, grid_step_y = {0x54050};
inline constexpr Pair grid_size = {0x54054, 7};
inline constexpr Signed grid_offset_x = {0x54058, 0, 26}, grid_offset_y = {0x5405C, 0, 26};
inline constexpr Region region{0x54060};
inline constexpr Field<> border = {0x54068};
} // namespace high_pass

/// Luma's sharpening, YSH.
namespace sharpening {
inline constexpr Flag bypass = {0x540B0, 0};
inline constexpr Field<> inverse_deviations = {0x540B4}; ///< 33
inline constexpr Field<> kernel = {0x54138, 0, 8};       ///< 5 x 5
inline constexpr Flag tap_on = {0x54138, 8};
inline constexpr Field<> threshold = {0x5419C}, centre_weight = {0x541A0};
inline constexpr Field<> curve_mode = {0x541AC, 0, 2}, first_gain_mode = {0x541B8, 0, 2};
inline constexpr Field<> second_gain_mode = {0x541C4, 0, 2};
inline constexpr int curve_table = 111, first_gain_table = 112, second_gain_table = 113;
} // namespace sharpening

inline constexpr Flag chroma_bypass = {0x541DC, 0}, hue_table_on = {0x541DC, 18};
inline constexpr Flag decimation_bypass = {0x54238, 0};

/// The side output in tiles.
namespace tiles {
inline constexpr Flag bypass = {0x5425C, 0}, mode = {0x5425C, 1}, is_420 = {0x5425C, 2};
inline constexpr Field<> route = {0x5D8, 4, 2};
} // namespace tiles

/// Full-range BT.601 leaves the block.
inline constexpr Resets resets =
    Resets()
        .with({tone::bypass(true) | tone::luma_shift(11), tone::average_weights[0](436),
               tone::average_weights[1](1464), tone::average_weights[2](147),
               tone::linear_filter(unit_gain), look_up::bypass(true), histogram::bypass(true),
               b_histogram::bypass(true), contrast::bypass(true), merge::bypass(true),
               sharpening::bypass(true), chroma_bypass(true), decimation_bypass(true),
               tiles::bypass(true)})
        .with({{tone::maximum_weights.offset, 2048, 3}})
        .everywhere(tone::region)
        .neutral(first_gain)
        .matrix(correction, diagonal(unit_gain), {}, {}, {})
        .neutral(second_gain)
        .matrix(to_ycc, rgb_to_ycc, {}, {0, grey_chroma, grey_chroma}, {});

inline constexpr Section section = {
    .id = 25,
    .pieces =
        Pieces()
            .stages(0x50000,
                    {0, 0x30, 0x100, 0x23C, 0x2A0, 0x31C, 0x3B8, 0x3C8, 0x3D8, 0x4DC, 0x558}, 0x5D4)
            .stages(0x50600, {0}, 0xA4) // ports
            .stages(0x54000, {0, 0x2C, 0x48, 0x70, 0xB0, 0x1DC, 0x208}, 0x270)
            .then({reads(132, 0x7C37C), reads(133, 0x7C3A0),
                   reads_linear(134, 0x7C3C4).companion(4).unit(1), reads(138, 0x7C404),
                   writes_linear(139, 0x7C868), writes_linear(140, 0x7C884),
                   Range{0x7C8A0, 0x7C8BC}, writes(141, 0x7C8C0).compressible(),
                   writes(143, 0x7C918).compressible().chroma(), writes(145, 0x7C970),
                   writes(146, 0x7C9A4).chroma()}),
    // Placeholders: all ports but the gamma's, and the sizes of the spare tables.
    .tables =
        {
            {97, 0x50600, 257},                                // tone mapping: mix
            {98, 0x50608, 257, 1, false, curves::straight},    // global curve
            {99, 0x50610, 64},                                 // spare
            {100, 0x50618, 64},                                // spare
            {101, 0x50620, 81, 1, false, curves::unit_gains},  // compensation gains
            result_table(102, 0x50628, 1024),                  // global histogram
            {103, 0x50630, 17 * 17 * 17, 3},                   // colour look-up
            {104, 0x50638, 65, 3, false, curves::straight_65}, // its gamma
            {105, 0x503CC, 257, 3, false, curves::straight},   // gamma
            result_table(106, 0x50640, 1024),                  // histograms of the output
            result_table(107, 0x50648, 64),                    // spare
            {108, 0x50650, 65},                                // local contrast
            {109, 0x50658, 35},                                // merge of bands: reciprocals
            {110, 0x50660, 257},                               // mix
            {111, 0x50668, 129},                               // sharpening
            {112, 0x50670, 65},
            {113, 0x50678, 65},
            {114, 0x50680, 64},              // spare
            {115, 0x50688, 64},              // spare
            {116, 0x50690, 64},              // spare
            result_table(117, 0x50698, 256), // B histogram
        },
    .results = {{0x7C914, 0x7C914}, {0x7C96C, 0x7C96C}}, // ends of compressed outputs
    .resets = resets,
};

} // namespace isp::colour
