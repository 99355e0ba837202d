#pragma once
// The firmware's handles for the hardware in board.h.

#include "dmaio/board.h"
#include "kernel/devices/device.h"

namespace dmaio {

enum class Direction : std::uint8_t { from_device = 0, to_device = 1 };
inline constexpr std::array directions{Direction::from_device, Direction::to_device};
inline constexpr std::size_t direction_count = directions.size();
constexpr std::size_t operator+(Direction direction) { return static_cast<std::size_t>(direction); }

struct BlockDevice : kor_device {
    constexpr explicit BlockDevice(const ShimBlock& block);

    const ShimBlock& layout;
    const std::uint64_t shims;                              ///< their bits, by index
    std::array<std::uint32_t, direction_count> fifo_used{}; ///< of its FIFO memory
    bool attached = false;                                  ///< its interrupts have handlers

    /// The others' places are known only to the host.
    constexpr bool is_built_in() const { return &layout < &shim_blocks[built_in_blocks]; }
};

extern std::array<BlockDevice, shim_blocks.size()> blocks;
extern kor_device shim_control_device;
extern kor_device shim_fabric_device;
extern kor_device power_manager_device;

/// The order in which reports number them.
extern const std::array<kor_device*, 8> devices;

/// Only the host knows where this one is. It is mapped when its first shim is configured.
inline bool is_given(const kor_device& device) { return device.registers != 0; }

/// Two of these bring earlier writes to the shims before later ones.
void order_shim_accesses();

} // namespace dmaio
