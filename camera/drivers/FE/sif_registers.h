#pragma once
// The sensor interfaces with their pre-processing (FEP) and their side bands, for the drivers and
// for the models. Their DMA channels are those of dma_registers.h.

#include "camera/drivers/FE/fields.h"

namespace fe::sif {

inline constexpr unsigned count = 4;

/// From the start of a bank.
struct Places {
    std::uintptr_t input_dma, output_dma, thumbnail_dma, fep;
};
inline constexpr Places places[count] = {
    {0x780E8, 0x7862C, 0x785F8, 0x0C000},
    {0x78130, 0x78708, 0x786D4, 0x10000},
    {0x78178, 0x787E4, 0x787B0, 0x14000},
    {0x7819C, 0x788C0, 0x7888C, 0x18000},
};

/// The chip's later revision has one word more in each interface.
struct Layout {
    std::uintptr_t stride;
    std::uintptr_t latency_tolerance; ///< in the block of queues
    std::uintptr_t bandwidth, format;
    Pair size;

    /// From the start of a bank.
    constexpr std::uintptr_t place(unsigned index) const { return 0x8000 + stride * index; }
};
constexpr Layout layout(std::uint32_t revision) {
    return revision == 0 ? Layout{0x74, 0x10, 0x28, 0x2C, {0x30, size_bits}}
                         : Layout{0x78, 0x14, 0x2C, 0x30, {0x34, size_bits}};
}

inline constexpr std::uintptr_t control = 0x00;
inline constexpr std::uint32_t enable = 1, second_enable = 1 << 4;
inline constexpr std::uintptr_t input = 0x04;
inline constexpr Field input_select = {0, 2};                   ///< 0: MIPI, 2: low-power link
inline constexpr Field read_rate = {0, 7}, write_rate = {8, 7}; ///< in hundreds
inline constexpr Field pixel_format = {8, 4};                   ///< eFEPixelFormat

/// The interfaces' receive queues: a block apart from the banks, with the same stride.
inline constexpr std::uintptr_t queues = 0x22B7F0000, queues_size = 0x200;
inline constexpr std::uintptr_t queue_chain = 0x08; ///< two words, a bit for each queue
inline constexpr Field tolerance = {0, 16};

} // namespace fe::sif

namespace fe::fep {

inline constexpr std::uintptr_t control = 0x00;
inline constexpr std::uint32_t bypass = 1, binning = 3 << 2, binning_mode = 1 << 4;
inline constexpr std::uint32_t enabled = 1 << 8, dma_packed = 1 << 10;
inline constexpr Pair source_size = {0x04, size_bits};
inline constexpr Pair crop_start = {0x08, size_bits}, crop_end = {0x0C, size_bits};

// Where the phase-detection pixels lie: three arrays.
inline constexpr unsigned pdm_count = 16;
inline constexpr std::uintptr_t pdm_parameters = 0x10;
inline constexpr std::uint32_t pdm_parameter_bits = 0x1FFFFFF7;
inline constexpr Pair pdm_positions = {0x50, position_bits}, pdm_sizes = {0x90, 0x7FF};

inline constexpr Pair binned_size = {0xF8, size_bits};
inline constexpr std::uintptr_t scale = 0xFC;
inline constexpr Field pixel_offset = {0, 16}, pixel_scale = {16, 4};

inline constexpr std::uintptr_t thumbnail = 0x110;
inline constexpr Field thumbnail_on = {0, 1}, thumbnail_flag = {1, 1}, thumbnail_mode = {8, 4};
inline constexpr Pair thumbnail_input = {0x114, size_bits}, thumbnail_output = {0x118, size_bits};
inline constexpr Pair down_scale = {0x11C, 0xFF}, twice_down_scale = {0x124, 0xFE};

inline constexpr unsigned pre_clip_count = 4;
inline constexpr std::uintptr_t pre_clip_low = 0x128, pre_clip_high = 0x138; ///< by colour
inline constexpr Field pre_clip_level = {0, 16};
inline constexpr std::uintptr_t pre_clip = 0x148;
inline constexpr Field pre_clip_parameter = {0, 14};

} // namespace fe::fep

namespace fe::side_band {

inline constexpr unsigned count = 4;
constexpr std::uintptr_t input(std::uintptr_t block) { return 0x22B8181BC + 0xA0 * block; }
constexpr std::uintptr_t output(std::uintptr_t block) { return 0x22B818158 + 0xA0 * block; }
constexpr std::uintptr_t output_dma(std::uintptr_t block) { return 0x22B8786B8 + 0xDC * block; }

inline constexpr std::uintptr_t control = 0x00; ///< of all three
inline constexpr std::uint32_t enable = 1;      ///< of an input and of a DMA channel

// An input. Its go bit is in the configuration block.
inline constexpr unsigned stream_count = 8;
inline constexpr std::uintptr_t streams = 0x04; ///< a word for each
inline constexpr Field stream_on = {0, 1}, stream_valid = {2, 1};
inline constexpr Field stream_destination = {3, 2}, stream_id = {5, 8};

// An output.
inline constexpr std::uint32_t output_held = 1 << 9;
inline constexpr std::uintptr_t queue_chain = 0x04; ///< two words, a bit for each queue
inline constexpr std::uintptr_t bandwidth = 0x28;   ///< with the fields of a sensor interface's
inline constexpr std::uintptr_t stream_size = 0x30;
inline constexpr Field sixteens = {0, 24};

// Its DMA channel.
inline constexpr std::uintptr_t dma_address = 0x10, dma_size = 0x14;
inline constexpr Field eights = {0, 26};

} // namespace fe::side_band
