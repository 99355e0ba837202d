#pragma once
// The properties that the controller keeps or writes itself.

#include <cstdint>

namespace camera::property {

// The controller's own.
inline constexpr std::uint32_t streaming_mode = 0x0001;
inline constexpr std::uint32_t statistics_decimation = 0x0004;
inline constexpr std::uint32_t side_by_side = 0x1100;
inline constexpr std::uint32_t raw_compression = 0x1101;
inline constexpr std::uint32_t pyramid = 0x1419;
inline constexpr std::uint32_t wait_for_devices = 0x6080;
inline constexpr std::uint32_t test_conditions = 0x6400; ///< and the 255 that follow

// The capture filter's.
inline constexpr std::uint32_t metadata_section = 0x502; ///< writing a section's number toggles it
inline constexpr std::uint32_t statistics_on = 0x507;
inline constexpr std::uint32_t frame_skipping = 0x509;
inline constexpr std::uint32_t metadata_reset = 0x50E;
inline constexpr std::uint32_t sync = 0x533; ///< 2: alone; 3: in step with its partner
inline constexpr std::uint32_t sensor_sync = 0x540;
inline constexpr std::uint32_t wake_up = 0x541;
inline constexpr std::uint32_t statistics_master = 0x545;

// The focus filter's.
inline constexpr std::uint32_t lit_by_torch = 0x749;

} // namespace camera::property
