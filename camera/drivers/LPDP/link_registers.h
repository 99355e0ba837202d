#pragma once
// The link receiver's blocks, and the offsets of their registers.

#include "camera/drivers/RegisterBlock.h"

namespace lpdp {

inline constexpr int phy_lanes = 8, logical_lanes = 4, front_ends = 4, side_bands = 4;

// Where the blocks lie.
constexpr std::uintptr_t front_end_at(int n) { return 0x22BC10000 + 0x40000ul * n; }
constexpr std::uintptr_t decoder_at(int n) { return 0x22BD30000 + 0x4000ul * n; }
constexpr std::uintptr_t phy_at(int lane) { return 0x22BD59000 + 0x800ul * lane; }
inline constexpr std::uintptr_t routing_at = 0x22BD50000, lane_controls_at = 0x22BD54000;

constexpr RegisterBlock front_end(int n) { return RegisterBlock(front_end_at(n)); }
namespace fe {
enum : std::uintptr_t {
    interrupt_enable = 0x10,
    rate_code = 0x10400,
    link_configuration = 0x10408,
    stream_enable = 0x10428,
    streams = 0x1042C, ///< four
    alpm = 0x10458,
    sink_enable = 0x109C0,
    link_reset = 0x30018,
    unused_lanes = 0x30024,
    link_control = 0x30114,
    link_status = 0x30118,
    link_status_mask = 0x3011C,
    decoder_enable = 0x30180,
};
} // namespace fe

constexpr RegisterBlock decoder(int n) { return RegisterBlock(decoder_at(n)); }

/// Four bits for each decoder or PHY lane name its front end.
inline constexpr RegisterBlock routing{routing_at};
namespace route {
enum : std::uintptr_t {
    lane_maps = 0x00, ///< one for each front end
    decoder_sources = 0x10,
    auxiliary_sources = 0x14,
    lane_owners = 0x18,
};
} // namespace route

inline constexpr RegisterBlock lane_controls{lane_controls_at};
struct LaneControl {
    std::uintptr_t control, second, status;
};
/// The last three lanes were added behind the others' registers.
inline constexpr LaneControl lane_control[phy_lanes] = {
    {0x00, 0x14, 0x30}, {0x04, 0x18, 0x34}, {0x08, 0x1C, 0x38}, {0x0C, 0x20, 0x3C},
    {0x10, 0x24, 0x40}, {0x60, 0x64, 0x68}, {0x90, 0x94, 0x98}, {0x9C, 0xA0, 0xA4},
};
inline constexpr std::uint32_t lane_enable = 1, lane_marked = 1 << 6, lane_parked = 1 << 10,
                               lane_held = 1 << 22, ACK_STS = 1 << 24;
inline constexpr std::uintptr_t power_control = 0x28;
inline constexpr std::uint32_t power_request = 1, power_run = 1 << 8, APB_RESET_N_STS = 1 << 21;

inline constexpr RegisterBlock phy_common{0x22BD58000};
constexpr RegisterBlock phy(int lane) { return RegisterBlock(phy_at(lane)); }
namespace lane {
enum : std::uintptr_t {
    rate_range = 0x004,
    auxiliary = 0x00C,
    error_control = 0x040,
    error_count = 0x044,
    mode = 0x200,
    calibration = 0x258,
    equaliser = 0x404,
    equaliser_taps = 0x420,
    adaptation = 0x640,
    adapted_1 = 0x694,
    adapted_2 = 0x698,
};
inline constexpr std::uint32_t equaliser_bypass = 1 << 28; ///< of `mode`
} // namespace lane

/// A row of a table of analog settings.
struct Field {
    std::uint32_t offset, mask, value;
};
constexpr Field set_bits(std::uint32_t offset, std::uint32_t bits) { return {offset, bits, bits}; }
constexpr Field clear_bits(std::uint32_t offset, std::uint32_t bits) { return {offset, bits, 0}; }

template <std::size_t rows>
void apply(RegisterBlock block, const Field (&fields)[rows]) {
    for (const Field& field : fields)
        block.change(field.offset, field.mask, field.value);
}

} // namespace lpdp
