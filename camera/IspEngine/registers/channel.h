#pragma once
// The registers of a DMA channel, from its first one on. Where a field lies depends on the kind.

#include "camera/IspEngine/registers/description.h"

namespace isp::dma {

// --- all kinds; the first three words are tuned, and otherwise keep their reset values ---
inline constexpr Flag enable = {0x0, 0};
inline constexpr std::uint32_t tuned_words = 3;
inline constexpr std::array<std::uint32_t, tuned_words> tuned_bits = {0xFFFFFFFE, 0x07FF07FF,
                                                                      0x01FF00FF};
inline constexpr std::uint32_t address_alignment = 64;

// --- linear channels ---
inline constexpr std::uint8_t linear_bytes = 28;
inline constexpr Field<> linear_address = {0x10}, linear_size = {0x14, 0, 26};
inline constexpr Flag linear_bit = {0x18, 0};

// --- picture channels, from the format word on ---
inline constexpr Field<> format_mark = {0, 0, 8}, pixel_format = {0, 8, 8};
inline constexpr std::uint32_t format_mark_value = 2;
inline constexpr Flag unpacked = {0, 16}, format_bit17 = {0, 17}, compand = {0, 18},
                      compand_16_to_10 = {0, 19};
inline constexpr Field<> address = {0x4}, stride = {0x8, 0, 16};

/// Where the other fields of a picture channel lie.
struct Layout {
    std::uint32_t format;
    Field<> offset_x, offset_y, width, height;
    std::uint32_t scale;
    // Only channels that write have a window; an end of 0 stands for the whole picture.
    Field<> reset_bits = {0}, start_x = {0}, start_y = {0}, end_x = {0}, end_y = {0};
};
// From the scale word on.
inline constexpr Field<> sample_offset = {0, 0, 16}, sample_scale = {0, 16, 4};
inline constexpr Flag replicate = {0, 20};

// clang-format off
inline constexpr Layout reading = {
    0x0C, {0x18, 0, 13}, {0x18, 16, 13}, {0x1C, 0, 14}, {0x1C, 16, 14}, 0x20};
inline constexpr Layout reading_wide = {
    0x0C, {0x18, 0, 20}, {0x1C, 0, 20}, {0x20, 0, 16}, {0x24, 0, 16}, 0x28};
inline constexpr Layout writing = {
    0x10, {0x1C, 0, 13}, {0x1C, 16, 13}, {0x20, 0, 14}, {0x20, 16, 14}, 0x24,
    {0x28, 0, 2}, {0x2C, 0, 13}, {0x2C, 16, 13}, {0x30, 0, 14}, {0x30, 16, 14}};
inline constexpr Layout writing_wide = {
    0x10, {0x1C, 0, 20}, {0x20, 0, 20}, {0x24, 0, 16}, {0x28, 0, 16}, 0x2C,
    {0x30, 0, 2}, {0x34, 0, 16}, {0x3C, 0, 16}, {0x38, 0, 16}, {0x40, 0, 16}};
// clang-format on

/// Null for linear channels and for the blocks behind a channel.
constexpr const Layout* layout_of(const Channel& channel) {
    if (channel.writes)
        return channel.bytes == 52 ? &writing : channel.bytes == 68 ? &writing_wide : nullptr;
    return channel.bytes == 36 ? &reading : channel.bytes == 44 ? &reading_wide : nullptr;
}

// --- the block behind a compressible channel; the header lies at the channel's address ---
inline constexpr std::uint8_t compression_bytes = 36;
inline constexpr std::uint32_t compression_alignment = 128;
struct CompressionLayout {
    std::uint32_t control;
    Field<> header_stride, payload, payload_end, header_end;
};
inline constexpr CompressionLayout read_compression = {0x0C, {0x10, 0, 30}, {0x00}, {0x04}, {0x08}};
inline constexpr CompressionLayout write_compression = {0x0, {0x04, 0, 30}, {0x08}, {0x0C}, {0x10}};
// From the control word on.
inline constexpr Flag compress = {0, 0}, header_flag = {0, 1};
inline constexpr Field<> header_mode = {0, 2, 2};
// Channels that write have two words that keep their reset values, and where the payload ends, once
// a job has ended.
inline constexpr std::uint32_t tuned_compression_words[] = {0x18, 0x1C};
inline constexpr Field<> tile_offset = {0x20, 0, 28};

// --- the blocks behind a companion channel ---
inline constexpr std::uint8_t companion_bytes = 12, context_bytes = 20;
inline constexpr Flag companion_compress = {0, 0};
inline constexpr Field<> companion_compression = {0, 8, 8};
inline constexpr Flag companion_enable = {0, 0}, companion_context = {0, 1};
inline constexpr Field<> companion_blocks = {0x4, 6, 26}, companion_block_parameter = {0x8, 0, 13};

} // namespace isp::dma
