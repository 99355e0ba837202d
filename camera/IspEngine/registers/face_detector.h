#pragma once
// The face detector's registers. They lie apart from the banks, in several windows.

#include <cstdint>

namespace isp::face_detector {

inline constexpr std::uintptr_t core = 0x22BF80000;           ///< 64 words that have no bank
inline constexpr std::uintptr_t pre_processing = 0x22BF17000; ///< has no bank either

// From `pre_processing` on. The first eight words are settings.
inline constexpr std::uintptr_t pixel_format = 0x04, luma_stride = 0x08, chroma_strides = 0x0C,
                                input_addresses = 0x14, status = 0x20, bank_select = 0x30,
                                ninth_setting = 0x34;

/// 64 words: the addresses of seven outputs, and after the first three their strides.
constexpr std::uintptr_t outputs(unsigned int bank) { return core + 0x300 + 0x100 * bank; }
/// 21 words, and 3 more at `map_tail`. Writing the first one takes them all over.
constexpr std::uintptr_t maps(unsigned int bank) { return 0x22BF1E000 + 0x1000ul * bank; }
inline constexpr std::uintptr_t map_tail = 0x100;

} // namespace isp::face_detector
