#pragma once

#include <cstdint>

/// Codes of the firmware's events in the kernel's trace.
namespace dmaio::trace {

inline constexpr std::uint32_t wait_begins = 0x81000008, wait_ends = 0x8100000c;
inline constexpr std::uint32_t endpoint_activated = 0x81000010; ///< argument: its index
inline constexpr std::uint32_t endpoint_deactivated = 0x81000014;
inline constexpr std::uint32_t shim_configured = 0x8100002c; ///< argument: its index

} // namespace dmaio::trace
