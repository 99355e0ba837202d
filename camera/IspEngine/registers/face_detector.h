#pragma once
// The face detector's registers. They lie apart from the banks, in several windows.

#include "camera/IspEngine/registers/field.h"

namespace isp::face_detector {

/// 64 words that have no bank.
inline constexpr std::uintptr_t core = 0x22BF80000;

/// Has no bank either. The first eight words are settings.
inline constexpr std::uintptr_t pre_processing = 0x22BF17000;
inline constexpr Field<> pixel_format = {0x04}, luma_stride = {0x08}, input_address = {0x14};
inline constexpr Field<> chroma_stride[] = {{0x0C, 0, 16}, {0x0C, 16, 16}};
inline constexpr std::uintptr_t status = 0x20, bank_select = 0x30, ninth_setting = 0x34;

/// 64 words. They begin with where three maps and four lists of results go.
constexpr std::uintptr_t outputs(unsigned int bank) { return core + 0x300 + 0x100 * bank; }
inline constexpr unsigned int map_count = 3;
inline constexpr Field<> map_address = {0x00}, map_stride = {0x0C}, result_address = {0x18};

/// 21 words, and 3 more at `map_tail`. The first one is written last.
constexpr std::uintptr_t maps(unsigned int bank) { return 0x22BF1E000 + 0x1000ul * bank; }
inline constexpr std::uintptr_t map_tail = 0x100;

/// The same registers as its driver sees them: in an image, from byte `window` on.
namespace pre {
inline constexpr std::uint32_t window = 0x100;
inline constexpr Field<> cache_attributes = {0x100, 14, 4}, plane_options = {0x104, 0, 2};
inline constexpr Pair strides = {0x108, 16}, options = {0x110, 16};
inline constexpr Field<> variance = {0x120};
inline constexpr Flag streaming = {0x124, 1};

/// What one size of maps shows of the picture.
struct Level {
    Pair columns, rows; ///< the first and the last
    Field<> phase;
    Flag on, keeps_width, keeps_height;
    Pair step;         ///< 6 fraction bits
    Pair inverse_step; ///< 14
    Pair size;
    Field<> commit;

    constexpr Level(std::uint32_t at, std::uint8_t size_bits)
        : columns(at), rows(at + 4), phase{at + 8}, on{at + 12, 0}, keeps_width{at + 12, 1},
          keeps_height{at + 12, 2}, step(at + 16, 12), inverse_step(at + 20, 14),
          size(at + 24, size_bits), commit{at + 36} {}
};
/// The first of them is the first of maps(); `format` is the first at `map_tail`.
inline constexpr std::uint32_t first_of_maps = 0x128;
inline constexpr Level levels[] = {{0x150, 11}, {first_of_maps, 12}};
inline constexpr Field<> coefficient = {0x178, 0, 8}, parameter = {0x178, 8, 19};
inline constexpr Flag map_on[] = {{0x178, 27}, {0x178, 28}, {0x178, 29}};
inline constexpr Field<> format = {0x17C, 0, 2}, chroma_alignment = {0x184, 0, 3};
inline constexpr Pair source_size = {0x180};
} // namespace pre

} // namespace isp::face_detector
