#pragma once
// Where the two processors' registers are, for both firmwares and their host.

#include <cstdint>

namespace neighbour {

/// A processor's interrupt for its neighbour's messages: the one sets its bit, the other clears it.
struct Doorbell {
    static constexpr std::uint64_t set_bank = 0x900, clear_bank = 0x980;

    std::uint64_t wrapper;
    unsigned interrupt;

    constexpr std::uint32_t bit() const { return 1u << interrupt % 32; }
    constexpr std::uint64_t clear() const { return wrapper + clear_bank + interrupt / 32 * 4; }
    /// As the neighbour sees it.
    constexpr std::uint32_t window() const {
        return static_cast<std::uint32_t>(wrapper) | 0xf0000000;
    }
    constexpr std::uint32_t set() const { return window() + set_bank + interrupt / 32 * 4; }
};
inline constexpr Doorbell camera_doorbell{0x22b400000, 102};
inline constexpr Doorbell neural_doorbell{0x281400000, 104};
static_assert(camera_doorbell.clear() == 0x22b40098c && neural_doorbell.clear() == 0x28140098c);

/// The host keeps to the memory that both can reach, also in a process.
inline constexpr std::uint32_t shared_base = 0x20000000, shared_size = 0x1e000000;

} // namespace neighbour
