#pragma once
// Sections 29 to 36: the blocks that prepare pictures for computer vision. Placeholders: all ports
// but those of the gain tables and of table 123, and the sizes of tables 124 to 127.

#include "camera/IspEngine/registers/blocks/phase_pixels.h"

namespace isp::vision {

inline constexpr std::uint32_t pipe_bases[] = {0x5C000, 0x60000};

constexpr int pipe_input(int unit) { return 176 + 3 * unit; }
constexpr int pipe_output(int unit) { return pipe_input(unit) + 2; }
/// The interrupt source of both pipes, and its bit for the end of a picture.
inline constexpr std::uint32_t interrupt_source = 54, output_done = 1 << 2;

// From a pipe's base on.
inline constexpr Pair input_size = {0x0, 14, 13};
inline constexpr Field<> input_select = {0x4, 0, 2};
inline constexpr std::uint32_t phase_pixel_stage = 0x2C, resizer_stage = 0x3B0;
inline constexpr Field<> down_size = {0x1F8, 0, 2}, pixel_type = {0x1F8, 2, 2};
inline constexpr Flag subsample_wide = {0x1F8, 4};
inline constexpr Field<> subsample_x = {0x1F8, 8, 2}, subsample_y = {0x1F8, 10, 2};
inline constexpr Field<> subsample_offset_x = {0x1FC, 0, 3}, subsample_offset_y = {0x1FC, 4, 3};
/// Red, green and blue, in sixteenths.
inline constexpr Field<> luma_weights[] = {{0x200, 0, 8}, {0x200, 8, 8}, {0x200, 16, 8}};
inline constexpr Flag defects_bypass = {0x140, 0};
inline constexpr Flag look_up_bypass = {0x208, 0}, noise_filter_bypass = {0x218, 0};

/// What is measured of a picture: six rows, with a register for each component.
struct Measured {
    Field<> count;
    Pair range; ///< the least value and the greatest
    Field<> sum_low, sum_high, squares_low, squares_high;

    constexpr Measured(std::uint32_t first, std::uint32_t components)
        : count{first}, range(count[components].offset, 16), sum_low(count[2 * components]),
          sum_high(count[3 * components]), squares_low(count[4 * components]),
          squares_high(count[5 * components]) {}
};

/// Minimum, maximum and sum of a part of the output.
namespace extremes {
inline constexpr Flag on = {0x3D8, 0};
inline constexpr Field<> input_width = {0x3DC, 0, 12};
inline constexpr Pair start = {0x3E0, 12, 13}, size = {0x3E4, 12, 13}, valid = {0x3E8, 16};
inline constexpr Field<> results = {0x3EC};
inline constexpr Measured measured = {results.offset, 1};
} // namespace extremes

/// From a resizer's first register on.
namespace resizer {
inline constexpr Flag bypass = {0x0, 0}, enlarges_x = {0x0, 4}, enlarges_y = {0x0, 5};
inline constexpr Pair source_size = {0x4}, output_size = {0x8};
inline constexpr Field<> start_x = {0xC, 0, 17}, start_y = {0x10, 0, 17}; ///< in eighths
inline constexpr Field<> step_x = {0x14, 0, 19}, step_y = {0x18, 0, 19};
inline constexpr Field<> inverse_step_x = {0x1C, 0, 19}, inverse_step_y = {0x20, 0, 19};
} // namespace resizer

constexpr Section pipe(int unit) {
    const int dma = pipe_input(unit);
    const std::uint32_t in = 0x78428 + 0x40 * unit;
    return {
        .id = 29 + unit,
        .base = pipe_bases[unit],
        .pieces = Pieces()
                      .stages(pipe_bases[unit], {0, 0x2C, 0x140, 0x1F8, 0x208, 0x218, 0x3B0, 0x3D8},
                              0x404)
                      .then({reads(dma, in), reads_linear(dma + 1, in + 0x24),
                             writes(dma + 2, 0x7908C + 0x34 * unit)}),
        .tables = {phase_pixels::gain_table(118 + 2 * unit, 0x2C), {119 + 2 * unit, 0x20C, 65}},
    };
}

/// The detector of key points. It has 5 x 5 tiles, whose registers lie row by row.
namespace key {
inline constexpr std::uint32_t base = 0x64000, stage = 0x64018, resizer_stage = 0x64124;
inline constexpr std::uint32_t last = 0x64148, tiles = 5;
inline constexpr int input = 182, points_output = 183, first_picture_output = 184, table = 122;
inline constexpr Pair input_size = {base, 14, 13};
inline constexpr Flag input_is_luma = {base + 4, 0};

// From `stage` on.
inline constexpr Flag bypass = {0x0, 0}, flow = {0x0, 3}, suppress = {0x0, 6};
inline constexpr Field<> mode = {0x0, 4, 2}, response_shift = {0x0, 8, 4};
inline constexpr Flag look_up_bypass = {0x0, 14}, pared_grid_on = {0x0, 16};
inline constexpr Field<> subsample_x = {0x0, 17, 2}, subsample_y = {0x0, 19, 2};
inline constexpr Flag response_output[] = {{0x0, 24}, {0x0, 25}};
inline constexpr Field<> pared_grid_outputs = {0x0, 28, 3};
inline constexpr Field<> channels = {0x4, 0, 2}, bit_width = {0x4, 4, 1};
inline constexpr Field<> blur_kernel[] = {{0x4, 8, 3}, {0x4, 11, 2}, {0x4, 13, 2}};
inline constexpr Flag blur_output[] = {{0x4, 16}, {0x4, 17}}, extra_test = {0x4, 20};
inline constexpr Field<> extra_test_threshold = {0x4, 21, 6};
inline constexpr Pair source_size = {0x8, 14, 13};
inline constexpr Pair tiles_start = {0x14, 11, 12}, tile_size = {0x18, 9, 10};
inline constexpr Field<> thresholds = {0x1C, 0, 16}, tile_counts = {0x80, 0, 16};
inline constexpr Field<> clipped = {0xE4}, count = {0xF8};
inline constexpr Field<> norm[] = {{0xE8, 0, 10}, {0xE8, 10, 10}}, output_shift = {0xEC, 0, 4};
inline constexpr Field<> most = {0xF0, 0, 20}, most_in_row = {0xF4, 0, 11};
inline constexpr Pair pared_grid_start = {0xFC, 11, 12}, pared_cell_size = {0x100, 12, 13};
inline constexpr Field<> pared_columns = {0x104, 0, 7}, pared_rows = {0x104, 8, 7};
// Those of `points_output`, whose size counts points, not bytes.
inline constexpr Flag output_on = {0x150DC, 0};
inline constexpr Field<> output_address = {0x150EC, 6, 26};
} // namespace key

inline constexpr Section key_points = {
    .id = 31,
    .pieces = Pieces()
                  .stages(0x64000, {0, 0x18, 0x124}, 0x148)
                  .then({reads(182, 0x784A8), writes_linear(183, 0x790F4), writes(184, 0x79110),
                         writes(185, 0x79144), writes(186, 0x79178), writes(187, 0x791AC)}),
    .tables = {{122, 0x64010, 65}},
    // Each tile's count and that of clipped responses, then that of all points.
    .results = {{key::stage + key::tile_counts.offset, key::stage + key::clipped.offset},
                {key::stage + key::count.offset, key::stage + key::count.offset}},
};

/// The channel that can read patches, its two registers and the table of their places.
inline constexpr int patch_channel = 182, patch_table = 124;
inline constexpr std::uint32_t patch_control = 0x14568, patch_control_off = 0x8010;
// From `patch_control` on.
inline constexpr Flag patch_enable = {0, 0};
inline constexpr Field<> patch_geometry[] = {{0, 1, 11}, {0, 12, 11}, {4, 0, 12}};

inline constexpr Section patches = {
    .id = 32,
    .pieces = Pieces()
                  .stages(0x68000, {0, 0x2C, 0x80}, 0x98)
                  .then({reads_wide(188, 0x784CC), Range{0x784F8, 0x78508},
                         writes_wide(189, 0x791E0), writes_wide(190, 0x79224)}),
    .tables = {{patch_table, 0x68090, 1024}},
};

inline constexpr Section matching = {
    .id = 33,
    .pieces = Pieces()
                  .stages(0x6C000, {0, 0x2C, 0xA0}, 0xBC)
                  .then({reads_wide(191, 0x7850C), Range{0x78538, 0x78548},
                         reads_wide(192, 0x7854C), Range{0x78578, 0x78588},
                         writes_linear(193, 0x79268), writes_wide(194, 0x79284)}),
    .tables = {{125, 0x6C0A8, 64}, {126, 0x6C0B0, 64}},
};

inline constexpr std::uint32_t cv_bases[] = {0x24000, 0x2E1C0};

/// From a CV pipe's base on. It scales luma and chroma, and converts them to red, green and blue.
namespace cv {
/// Luma; chroma and the output follow.
constexpr int first_channel(int unit) { return 195 + 3 * unit; }
inline constexpr Field<> input_format = {0x0, 4, 3};
inline constexpr Pair input_size = {0x4, 14, 13};
inline constexpr Field<> input_options[] = {{0x1C, 0, 4}, {0x20, 0, 5}};
inline constexpr std::uint32_t scaler_stage = 0x28, last = 0x124;
inline constexpr Pair output_size = {0x2C, 12, 13};
/// Luma's, then chroma's, each in its own plane's samples. Starts are in eighths; steps have 14
/// fraction bits.
inline constexpr Pair start = {0x30, 16}, step = {0x38, 16};
inline constexpr MatrixStage conversion{0x44};

inline constexpr Flag extremes_on = {0xC0, 0};
inline constexpr Field<> extremes_width = {0xC4, 0, 12};
inline constexpr Pair extremes_start = {0xC8, 12, 13}, extremes_size = {0xCC, 12, 13};
inline constexpr Pair extremes_valid = {0xD0, 16};
inline constexpr Measured measured = {0xDC, 3};
} // namespace cv

constexpr Section cv_pipe(int unit) {
    const int dma = cv::first_channel(unit);
    const std::uint32_t in = 0x78240 + 0xD0 * unit;
    return {
        .id = 34 + unit,
        .base = cv_bases[unit],
        .pieces = Pieces()
                      .stages(cv_bases[unit], {0, 0x28, 0x50, 0xC0}, 0x124)
                      .then({reads_wide(dma, in), reads(dma + 1, in + 0x2C).chroma(),
                             writes(dma + 2, 0x78B14 + 0x260 * unit)}),
    };
}

inline constexpr Section look_up = {
    .id = 36,
    .pieces = Pieces()
                  .stages(0x74000, {0, 0x10}, 0x30)
                  .then({reads(201, 0x7858C), Range{0x785B0, 0x785C0}, writes_wide(202, 0x792C8)}),
    .tables = {{123, 0x7401C, 8192}, {127, 0x74028, 64}},
};

} // namespace isp::vision
