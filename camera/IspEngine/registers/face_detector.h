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

} // namespace isp::face_detector
