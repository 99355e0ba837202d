#pragma once
// Section 26: the scaler that also warps. Section 27: the auxiliary one with its pyramid, and
// section 41 its inputs from memory. Section 28: the way to the face detector.

#include "camera/IspEngine/registers/stages.h"

namespace isp::back_end_scaler {

struct BackEndScaler : Scaler {
    Pair source_size;
    Field<> config;
    Flag output_420, input_420;
    Flag chroma_offset_x, chroma_offset_y;
    Field<> luma_taps, chroma_taps; ///< vertical ones
    Flag tiles_compressed, tiles_input_420, tiles_output_420;
};

/// The main one, which also warps, and the auxiliary one.
inline constexpr BackEndScaler scalers[] = {
    {{.bypass = {0x4C000, 0},
      .output_size = {0x4C008},
      .crop_x = {0x4C4D4, 0, 30},
      .crop_y = {0x4C4DC, 0, 30},
      .step_x = {0x4C4D8, 0, 24},
      .step_y = {0x4C4E0, 0, 24},
      .phases = 8,
      .luma_horizontal = {0x4C010, 0, 16},
      .luma_vertical = {0x4C130, 0, 16},
      .chroma_horizontal = {0x4C250, 0, 16},
      .chroma_vertical = {0x4C370, 0, 16}},
     /* source_size */ {0x4C004},
     /* config */ {0x4C000},
     /* 4:2:0 */ {0x4C000, 1},
     {0x4C000, 2},
     /* chroma offsets */ {0x4C000, 3},
     {0x4C000, 4},
     /* taps */ {0x4C000, 5, 3},
     {0x4C000, 8, 3},
     /* tiles */ {0x4C4EC, 0},
     {0x4C4EC, 1},
     {0x4C4EC, 2}},
    {{.bypass = {0x58000, 0},
      .output_size = {0x58008},
      .crop_x = {0x5800C, 0, 30},
      .crop_y = {0x58014, 0, 30},
      .step_x = {0x58010, 0, 24},
      .step_y = {0x58018, 0, 24},
      .phases = 8,
      .luma_horizontal = {0x5801C, 0, 16},
      .luma_vertical = {0x5813C, 0, 16},
      .chroma_horizontal = {0x5825C, 0, 16},
      .chroma_vertical = {0x5837C, 0, 16}},
     /* source_size */ {0x58004},
     /* config */ {0x58000},
     /* 4:2:0 */ {0x58000, 1},
     {0x58000, 3},
     /* chroma offsets */ {0x58000, 4},
     {0x58000, 5},
     /* taps */ {0x58000, 6, 3},
     {0x58000, 9, 3},
     /* tiles */ {0x58534, 0},
     {0x58534, 1},
     {0x58534, 2}},
};

namespace warp {
inline constexpr Field<> line_config = {0x4C000, 11, 2};
inline constexpr Flag streaming = {0x4C000, 13};
inline constexpr Field<> grid_mode = {0x4C4D0, 0, 2};
inline constexpr Flag grid_in_words = {0x4C4D0, 2};
} // namespace warp

/// Up to four more pictures behind the auxiliary scaler, each of half the size before it.
namespace pyramid {
inline constexpr Flag bypass = {0x584AC, 0};
inline constexpr Flag chroma_output = {0x58000, 2}, chroma_bypass = {0x58000, 15};
inline constexpr Field<> last_level = {0x58000, 13, 2}; ///< their number, less 1
} // namespace pyramid

// Where compressed outputs of the main scaler end.
inline constexpr Field<> luma_tile_offset = {0x7C7A4}, chroma_tile_offset = {0x7C7FC};

/// A small processor in the block, by physical addresses. It belongs to neither bank.
struct Core {
    std::uintptr_t memory;
    std::uint32_t memory_words;
    std::uintptr_t control;
    static constexpr std::uint32_t hold = 14, release = 1;
};
inline constexpr Core warp_core = {0x22BA40000, 1023, 0x22BA50008};
inline constexpr Core sensor_core = {0x22BA60000, 4095, 0x22BA70008};

// The way to the face detector.
inline constexpr Pair interface_source_size = {0x70000, 12, 13};
inline constexpr Flag interface_off = {0x70004, 4};
inline constexpr Field<> interface_mode = {0x70004, 9, 2};

inline constexpr Resets main_resets = Resets().with({{0x4C000, 0x27E2}}).neutral(scalers[0]);
inline constexpr Resets auxiliary_resets =
    Resets().with({{0x58000, 0xFC1}, {0x584AC, 1}}).neutral(scalers[1]);

inline constexpr Section main = {
    .id = 26,
    .pieces =
        Pieces()
            .stages(0x4C000, {0, 0x10, 0x4D0}, 0x4F0)
            .then({reads(147, 0x7C288).compressible(), reads(149, 0x7C2D0).compressible().chroma(),
                   reads(151, 0x7C318), reads(152, 0x7C33C).chroma(), reads_linear(153, 0x7C360),
                   writes(154, 0x7C750).compressible(),
                   writes(156, 0x7C7A8).compressible().chroma(), writes(158, 0x7C800),
                   writes(159, 0x7C834).chroma()}),
    .results = {{0x7C7A4, 0x7C7A4}, {0x7C7FC, 0x7C7FC}}, // ends of compressed outputs
    .resets = main_resets,
};

inline constexpr Section auxiliary = {
    .id = 27,
    .pieces =
        Pieces()
            .stages(0x58000, {0, 0x1C, 0x4AC}, 0x538)
            .then(
                {writes(162, 0x7C9D8).compressible(), writes(164, 0x7CA30).compressible().chroma(),
                 writes(166, 0x7CA88), writes(167, 0x7CABC).chroma(), writes(168, 0x7CAF0),
                 writes(169, 0x7CB24).chroma(), writes(170, 0x7CB58), writes(171, 0x7CB8C).chroma(),
                 writes(172, 0x7CBC0), writes(173, 0x7CBF4).chroma(), writes(174, 0x7CC28),
                 writes(175, 0x7CC5C).chroma()}),
    .results = {{0x7CA2C, 0x7CA2C}, {0x7CA84, 0x7CA84}}, // ends of compressed outputs
    .resets = auxiliary_resets,
};

inline constexpr Section auxiliary_inputs = {
    .id = 41, .pieces = Pieces().then({reads(160, 0x7C428), reads(161, 0x7C44C).chroma()})};

inline constexpr Section interface = {
    .id = 28, .pieces = Pieces().then({Range{0x70000, 0x70014}, Range{0x7C120, 0x7C130}})};

} // namespace isp::back_end_scaler
