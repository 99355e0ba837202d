#pragma once
// The ISP's configuration block, for its driver and for its model.

#include "camera/drivers/FE/fields.h"

namespace isp_config {

inline constexpr std::uintptr_t base = 0x22B800000;
inline constexpr std::uintptr_t size = 0x1000;

inline constexpr std::uintptr_t identification = 0x000; ///< generation and revision, 16 bits each
inline constexpr std::uintptr_t control = 0x008;
inline constexpr std::uint32_t control_on = 1;
inline constexpr std::uintptr_t timer_config = 0x0CC;
inline constexpr std::uint32_t timer_enable = 1u << 31;
inline constexpr std::uint32_t timer_divider = 0xF; ///< a power of two
inline constexpr std::uintptr_t time_code_low = 0x0D0, time_code_high = 0x0D4;
/// Two words: the time code at the start of a sensor interface's last frame.
constexpr std::uintptr_t frame_time_code(unsigned interface) { return 0x0D8 + 8 * interface; }

// Bus errors; a write of ones clears them.
inline constexpr std::uintptr_t front_end_errors = 0x01C, more_front_end_errors = 0x020;
inline constexpr std::uintptr_t back_end_errors = 0x5A4;

// Data sources (eDataSource) and destinations (eDataDestination). Where a word has a bit for each,
// bit 0 is the first.
inline constexpr unsigned first_source = 14, source_count = 29;
inline constexpr unsigned first_destination = 560, destination_count = 30;
constexpr std::uintptr_t source_control(unsigned source) {
    return 0x16C + 4 * (source - first_source);
}
inline constexpr std::uint32_t go = 1; ///< clears itself when the source has taken the order
inline constexpr fe::Field source_bank = {1, 1}, near_destinations = {4, 14};
/// The destinations that the control word has no room for.
constexpr std::uintptr_t far_destinations(unsigned source) {
    return 0x0F8 + 4 * (source - first_source);
}
inline constexpr std::uintptr_t busy_sources = 0x348, busy_destinations = 0x34C;

/// Has a go bit too.
constexpr std::uintptr_t side_band_control(std::uintptr_t block) { return 0x2C8 + 4 * block; }
inline constexpr fe::Field side_band_outputs = {4, 4};

// What feeds the destinations that have a choice.
constexpr std::uintptr_t interface_input(unsigned interface) { return 0x2FC + 4 * interface; }
constexpr std::uintptr_t raw_scaler_input(unsigned unit) { return 0x30C + 4 * unit; }
constexpr std::uintptr_t statistics_input(unsigned unit) { return 0x318 + 8 * unit; }
constexpr std::uintptr_t focus_statistics_input(unsigned unit) { return 0x31C + 8 * unit; }
inline constexpr std::uintptr_t back_end_input = 0x5E0;
constexpr std::uintptr_t vision_input(unsigned unit) { return 0x328 + 4 * unit; }

/// In each bank.
inline constexpr std::uintptr_t back_end_interface = 0x78004;
inline constexpr fe::Field back_end_format = {4, 1}, chroma_alignment = {9, 2};

/// The clock of the timers and the SMBus controllers, in Hz.
inline constexpr std::uint32_t reference_clock = 24'000'000;

// The front end's own two registers lie apart.
inline constexpr std::uintptr_t front_end = 0x22BAA4300;
inline constexpr std::uintptr_t front_end_size = 0x10;
inline constexpr std::uintptr_t front_end_reset = 0x0, front_end_control = 0x8;

// So do the words that force what the ISP asks of the memory bus. Each has two requests.
inline constexpr std::uintptr_t bandwidth_override = 0x22BAA5400, latency_override = 0x22BAA5500;
inline constexpr fe::Pair override_values = {0, 0x7F}, override_enables = {0, 0x8000};

} // namespace isp_config
