#pragma once
// The registers of a statistics engine, counted from its base. Values have 16 bits inside the
// engine; matrices have 12 fraction bits, gains and filter taps 14.
//
//   raw: linearisation, decimation, black level -+- shading, inverse black level -> quads
//                                                +- focus black level -> focus filters
//   quads -+- (raw RGB)
//          +- matrix (linear RGB) - gamma (gamma RGB) - converter (YC1C2)
//          +- second converter (camera YC1C2)
//          +- local matrix -> thumbnails, local histograms

#include "camera/IspEngine/registers/stages.h"

namespace isp::statistics {

using Coefficient = Field<std::int16_t>;
constexpr Coefficient coefficient(std::uint32_t offset) { return {offset, 0, 16}; }
constexpr Field<> half_word(std::uint32_t offset) { return {offset, 0, 16}; }
/// One of a row of like regions whose starts and ends lie in rows of their own.
constexpr Region region_at(std::uint32_t start, std::uint32_t end) {
    Region it(start);
    it.end = Pair(end);
    return it;
}

/// The second engine's are 12 higher.
enum TableId : std::uint32_t {
    linearisation_table = 0,
    gamma_table = 5,
    colour_histogram_table = 6,
    focus_table = 8,
    histogram_table = 9,
    second_histogram_table = 10,
    tables_of_an_engine = 12,
};

// --- the pixels are prepared ---
inline constexpr Pair input_size = {0x0, 14, 13};
inline constexpr Field<> first_pixel = {0x4, 0, 2};
inline constexpr Flag linearisation_bypass = {0x54}, defects_bypass = {0x1A8};
inline constexpr Field<> defect_count = {0x1C0}; ///< by colour

namespace decimation {
inline constexpr Flag bypass = {0x260, 0}, across = {0x260, 1}, down = {0x260, 2};
inline constexpr Flag keep_clipped = {0x260, 4};
inline constexpr Pair start = {0x264, 12}, end = {0x268};
} // namespace decimation

inline constexpr std::uint32_t linearisation_stage = 0x54, phase_pixel_stage = 0x94,
                               defect_stage = 0x1A8, black_level_stage = 0x274,
                               focus_black_level_stage = 0x9A8, shading_stage = 0xA30,
                               white_balance_stage = 0xAB0, first_matrix_stage = 0xB48,
                               second_matrix_stage = 0xBD4, inverse_black_level_stage = 0xC50;
inline constexpr GainStage black_level = GainStage::raw(black_level_stage);
inline constexpr GainStage focus_black_level = GainStage::raw(focus_black_level_stage);
inline constexpr GainStage inverse_black_level = GainStage::raw(inverse_black_level_stage);
inline constexpr ShadingStage shading{shading_stage};

// --- colour spaces ---
inline constexpr Pair measured_size = {0x4000, 14, 13};
inline constexpr Field<> measured_first_pixel = {0x4004, 0, 2};

inline constexpr Coefficient ccm = coefficient(0x405C);
inline constexpr Field<> ccm_offset_in = half_word(0x4080), ccm_offset_out = half_word(0x408C);
inline constexpr Flag gamma_bypass = {0x40B0};

/// From RGB to luma and two chromas.
struct Converter {
    Flag bypass, option;
    Coefficient matrix;
    Field<> offset_in, offset_out, minimum, maximum;
    Pair chroma_scale; ///< 13 fraction bits

    constexpr Converter(std::uint32_t at, std::uint32_t offsets_at)
        : bypass{at, 0}, option{at, 8}, matrix(coefficient(at + 4)),
          offset_in(half_word(offsets_at)), offset_out(offset_in[3]), minimum(offset_in[6]),
          maximum(offset_in[9]), chroma_scale(offset_in[12].offset, 16) {}
};
inline constexpr Converter csc = {0x40D4, 0x40FC}, csc2 = {0x4130, 0x4158};

/// What is added to each component of each of six colour spaces before it is summed, and its gain.
inline constexpr Field<> sum_offset = half_word(0x438C), sum_gain = half_word(0x43D4);
inline constexpr std::uint32_t colour_spaces = 6;

// --- what is measured ---
namespace colour_histogram {
inline constexpr Flag on = {0x418C, 0}, of_camera_space = {0x418C, 8};
inline constexpr Region region{0x4190};
inline constexpr std::uint32_t zones = 16;
inline constexpr Field<> luma_threshold = half_word(0x4198); ///< between the zones
inline constexpr Field<> zone_weight = {0x41D8, 0, 4};
inline constexpr Field<> offset_x = half_word(0x421C), scale_x = {0x4220, 0, 17},
                         offset_y = half_word(0x4224), scale_y = {0x4228, 0, 17};
} // namespace colour_histogram

/// Rows, by filter.
namespace pixel_filter {
inline constexpr std::uint32_t count = 8;
inline constexpr Flag condition = {0x4284, 0}, on = {0x4284, 1};
inline constexpr Field<> colour = {0x4284, 8, 3};
inline constexpr Pair first_chroma = {0x42A4, 16}, second_chroma = {0x42C4, 16}; ///< least, most
inline constexpr Field<> line_x = {0x42E4, 0, 17}, line_y = {0x4304, 0, 17};
inline constexpr Field<> line_offset = {0x4324}, line_distance = {0x4344};
inline constexpr Pair luma = {0x4364, 16};
/// Which filter feeds one of the four sums of a window or of the tiles.
constexpr Field<> selected(std::uint32_t control, std::uint32_t sum) {
    return {control, static_cast<std::uint8_t>(4 * sum), 4};
}
} // namespace pixel_filter

/// Exposure's and white balance's windows; rows, by window.
namespace window {
inline constexpr Field<> filters = half_word(0x441C);
inline constexpr Flag wide = {0x441C, 30}, on = {0x441C, 31};
constexpr Region region(std::uint32_t id) { return region_at(0x443C + 4 * id, 0x445C + 4 * id); }
/// The register with this word of a window's _AEAWB_Stat_Elem.
constexpr std::uint32_t result(std::uint32_t id, std::uint32_t word) {
    constexpr std::uint32_t groups[] = {0x4A00, 0x4A80, 0x4B00, 0x4B80, 0x4D80, 0x4E00};
    return groups[word / 4] + 16 * id + 4 * (word % 4);
}
} // namespace window

namespace tiles {
inline constexpr Field<> filters = half_word(0x447C);
inline constexpr Region region{0x4480};
inline constexpr Pair interval = {0x4488, 12};
} // namespace tiles

namespace luma_sums {
inline constexpr Flag rows = {0x448C, 0}, columns = {0x448C, 1};
inline constexpr Region region{0x4490};
} // namespace luma_sums

/// Counts three components. A value's bin is (value + offset) x scale / 2^16.
struct Histogram {
    Flag on;
    Field<> colour, offset, scale;
    Region region;

    constexpr explicit Histogram(std::uint32_t at)
        : on{at}, colour{at, 8, 3}, offset(half_word(at + 4)), scale{at + 0x10, 0, 17},
          region(at + 0x4C) {}
};
inline constexpr Histogram histogram{0x46EC}, second_histogram{0x4748};

namespace focus {

/// What the control registers of the windows and of the tiles have in common.
struct Control {
    Field<> horizontal_modes, bayer_modes, camera_modes, other_modes;
    Flag sums, squares, valid_count, camera_valid_count, on;

    constexpr explicit Control(std::uint32_t at)
        : horizontal_modes{at, 0, 4}, bayer_modes{at, 4, 2}, camera_modes{at, 6, 2},
          other_modes{at, 12, 4}, sums{at, 8}, squares{at, 9}, valid_count{at, 10},
          camera_valid_count{at, 11}, on{at, 31} {}
};
constexpr Control control(std::uint32_t id) { return Control(0x4498 + 4 * id); }
constexpr Region region(std::uint32_t id) { return region_at(0x44D8 + 4 * id, 0x4518 + 4 * id); }

inline constexpr Flag input = {0x4054, 8}; ///< 1: behind the focus black level, not the shading
inline constexpr Field<> threshold_modes = {0x4564, 0, 6};
inline constexpr Field<> horizontal_on = {0x4568, 4, 4}, camera_on = {0x4568, 8, 2},
                         bayer_on = {0x4568, 10, 2}, band_pass_on = {0x4568, 12, 2};
inline constexpr Flag horizontal_iir_on = {0x4568, 14}, vertical_iir_on = {0x4568, 15};
inline constexpr Flag iir_boundary = {0x456C}, table_bypass = {0x4570};

/// Four for each colour: the left half of seven symmetric taps, then the middle.
inline constexpr Coefficient horizontal_taps = coefficient(0x457C);
inline constexpr Coefficient luma_weights = coefficient(0x4604);
/// Nine. Space 0 is camera luma, 1 Bayer luma.
constexpr Coefficient square_taps(std::uint32_t space, std::uint32_t filter) {
    return coefficient((space == 0 ? 0x45BC : 0x4610) + 0x24 * filter);
}
/// The left half and the middle of 15 symmetric taps across, then three down.
constexpr Coefficient band_pass_across(std::uint32_t filter) {
    return coefficient(0x465C + 0x2C * filter);
}
constexpr Coefficient band_pass_down(std::uint32_t filter) { return band_pass_across(filter)[8]; }
inline constexpr Pair band_pass_config = {0x4658, 3};
inline constexpr Coefficient horizontal_iir = coefficient(0x4804),
                             vertical_iir = coefficient(0x481C);
inline constexpr std::uint32_t camera_output = 0x46B4, bayer_output = 0x46B8;

// Rows, by filter.
inline constexpr Field<> horizontal_threshold = {0x46BC}, bayer_threshold = {0x46CC},
                         band_pass_threshold = {0x46D4}, camera_threshold = {0x46DC},
                         iir_threshold = {0x46E4};
inline constexpr Field<> horizontal_clip = {0x47EC}, camera_clip = {0x47FC}, bayer_clip = {0x4800};

inline constexpr Control tile_control{0x4834};
inline constexpr Region tile_region{0x4838};
inline constexpr Pair tile_interval = {0x4840, 12};
inline constexpr Field<> tile_outputs = {0x4844}, tile_integrals = {0x4848};

inline constexpr std::uint32_t result_words = 63, no_result = 0;
/// The register with this word of a window's _AF_Stat_Elem_Esko.
constexpr std::uint32_t result(std::uint32_t id, std::uint32_t word) {
    const auto halves = [id](std::uint32_t at, std::uint32_t k) {
        return at + 0x200 * (k % 2) + 32 * id + 4 * (k / 2);
    };
    if (word < 16) return halves(0x5000, word);
    if (word < 20) return 0x5C00 + 0x40 * (word - 16) + 4 * id;
    if (word < 24) return 0x5D00 + 0x80 * (word % 2) + 8 * id + 4 * ((word - 20) / 2);
    if (word < 32)
        return word % 2 != 0 ? no_result : (word < 28 ? 0x5E00 : 0x5E80) + 8 * id + 2 * (word % 4);
    if (word < 44) return halves(0x5400, word - 32);
    if (word < 56) return halves(0x5800, word - 44);
    return 0x5F00 + 28 * id + 4 * ((word == 60 ? 61 : word == 61 ? 60 : word) - 56);
}

} // namespace focus

/// For tone mapping and shading.
namespace local {
inline constexpr Signed matrix = {0x4858, 0, 17}, offset_in = {0x487C, 0, 17},
                        offset_out = {0x4888, 0, 17};
inline constexpr Coefficient luma_weights = coefficient(0x60F0);

// Rows, by thumbnail.
inline constexpr Flag thumbnail_on = {0x6170};
inline constexpr Field<> thumbnail_input = {0x6170, 8, 3}, thumbnail_mode = {0x6170, 16, 2};
inline constexpr Region thumbnail_region{0x6188};
inline constexpr Pair thumbnail_middle = {0x6190}, thumbnail_step = {0x6194};
inline constexpr Field<> thumbnail_reciprocal = {0x6198};

inline constexpr Flag histogram_on = {0x619C};
inline constexpr Field<> histogram_input = {0x619C, 8, 3};
inline constexpr Region histogram_region{0x61A0};
inline constexpr Pair histogram_block = {0x61A8};
} // namespace local

/// From the first register of the engine's output channels.
namespace output {
inline constexpr std::uint32_t misc = 0xEC, tiles = 0x108, focus_tiles = 0x124, thumbnails = 0x140,
                               local_histograms = 0x15C, pixels = 0x178;
inline constexpr Pair luma_sum_words = {0x228};
/// Copies of three control registers tell the channel what the misc area holds.
inline constexpr std::uint32_t colour_histogram_control = 0x234, histogram_control = 0x238,
                               second_histogram_control = 0x23C;
} // namespace output
/// From the first register of its input channels.
inline constexpr std::uint32_t shading_input = 0x1C;

/// Bits of an engine's two status registers; interrupt_registers.h groups them into sources.
namespace done {
constexpr std::uint32_t window_status(std::uint32_t unit) { return 0x36C + 0x60 * unit; }
constexpr std::uint32_t focus_window(std::uint32_t id) { return 1u << id; }
constexpr std::uint32_t window(std::uint32_t id) { return 1u << (16 + id); }

constexpr std::uint32_t dma_status(std::uint32_t unit) { return 0x374 + 0x60 * unit; }
inline constexpr std::uint32_t focus_tiles = 1u << 14, local_histograms = 1u << 22,
                               thumbnails = 1u << 23, histogram = 1u << 24,
                               colour_histogram = 1u << 26, misc = 1u << 27, tiles = 1u << 30,
                               row_sums = 1u << 31;

inline constexpr std::uint32_t pipe_status = 0x68;
constexpr std::uint32_t pipe(std::uint32_t unit) { return 0x40u << unit; }
} // namespace done

// --- reset values ---

/// Filters 1 and 2 serve white balance. The taps, the filters and the regions are placeholders.
inline constexpr Resets front_resets = Resets{}
                                           .with({first_pixel(2),
                                                  {linearisation_bypass.offset, 0x80001},
                                                  {phase_pixel_stage, 1},
                                                  defects_bypass(true),
                                                  decimation::across(true) | decimation::down(true),
                                                  decimation::end(640, 480),
                                                  {white_balance_stage, 1},
                                                  {first_matrix_stage, 1},
                                                  {second_matrix_stage, 1}})
                                           .neutral(black_level)
                                           .neutral(focus_black_level)
                                           .neutral(inverse_black_level)
                                           .bypassed(shading);

inline constexpr Resets back_resets = [] {
    Resets all = Resets{}.with({
        measured_first_pixel(2),
        {ccm.offset, 4096, 3, 16},
        gamma_bypass(true),
        {csc.matrix.offset, 4096, 3, 16},
        {csc.maximum.offset, 0xFFFF, 3},
        csc.chroma_scale(0x2000, 0x2000),
        csc2.matrix[0](1365),
        csc2.matrix[1](1366),
        csc2.matrix[2](1365),
        {csc2.maximum.offset, 0xFFFF, 3},
        csc2.chroma_scale(0x2000, 0x2000),
        {sum_gain.offset, 0x4000, 3 * colour_spaces},
        colour_histogram::region.end(640, 480),
        {colour_histogram::zone_weight.offset, 1, colour_histogram::zones},
        colour_histogram::scale_x(0x10000),
        colour_histogram::scale_y(0x10000),

        {pixel_filter::on.offset, pixel_filter::on(true).bits, pixel_filter::count},
        {pixel_filter::on[1].offset, (pixel_filter::on(true) | pixel_filter::colour(1)).bits, 2},
        {pixel_filter::first_chroma.x.offset, 0xFFFF0000, 2 * pixel_filter::count},
        {pixel_filter::line_distance.offset, ~0u, pixel_filter::count},
        {pixel_filter::luma.x.offset, 0xFFFF0000, pixel_filter::count},
        pixel_filter::luma[1](0, 0xFA00),

        window::wide(true),
        window::region(0).end(320, 240),
        tiles::region.end(128, 64),
        tiles::interval(8, 4),
        luma_sums::region.end(640, 480),
        {histogram.on.offset, 0x403},
        {histogram.scale.offset, 256, 3},
        histogram.region.end(640, 480),
        second_histogram.colour(4),
        {second_histogram.scale.offset, 256, 3},
        second_histogram.region.end(640, 480),

        {focus::control(0).on.offset, 0x80000300},
        focus::region(0).end(160, 120),
        {focus::horizontal_on.offset, 0xFFF0},
        focus::table_bypass(true),
        focus::luma_weights[0](4899),
        focus::luma_weights[1](9617),
        focus::luma_weights[2](1868),
        {focus::horizontal_taps[2].offset, 0x10000 - 4096, 4, 16},
        {focus::horizontal_taps[3].offset, 8192, 4, 16},
        {focus::band_pass_across(0)[5].offset, 0x10000 - 4096, 2, 0x2C},
        {focus::band_pass_across(0)[7].offset, 8192, 2, 0x2C},
        {focus::band_pass_down(0)[1].offset, 1, 2, 0x2C},
        {focus::horizontal_iir[0].offset, 8192, 2, 24},
        {focus::horizontal_iir[2].offset, 0x10000 - 8192, 2, 24},
        {focus::horizontal_clip.offset, 0xFFFF, 6},

        {local::matrix.offset, 4096, 3, 16},
        local::luma_weights[0](872),
        local::luma_weights[1](2929),
        local::luma_weights[2](295),
        local::thumbnail_middle(8, 6),
        local::thumbnail_step(16, 10),
        local::thumbnail_reciprocal(0x6666666),
        local::histogram_block(64, 64),
    });
    for (const std::uint32_t space : {0, 1})
        all = all.with(
            {focus::square_taps(space, 0)[3](-16384), focus::square_taps(space, 0)[5](16384),
             focus::square_taps(space, 1)[1](-16384), focus::square_taps(space, 1)[7](16384)});
    return all;
}();

} // namespace isp::statistics
