#pragma once
// What the framework needs to know of the board. A platform links its own record, which then takes
// the place of the plain one in board.cpp.

#include "pellum/link/wire.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace pellum {

/// A channel between the firmware and its host.
struct ChannelRow {
    const char* name;
    CChannelManagerType direction;
    std::uint32_t group; ///< channels of one group share a manager and its doorbell
    std::uint32_t slots;
};

struct Board {
    /// Many fields that others read hold addresses in 32 bits. These two turn any pointer to the
    /// firmware's memory (heap blocks and constants too) into such an address and back.
    std::uint32_t (*address_of)(const void* pointer);
    void* (*pointer_to)(std::uint32_t address);

    /// Memory shared with the host lies here, at the same address for both.
    std::uint64_t shared_base = 0;
    std::uint64_t shared_size = 0;
    /// The same memory where the firmware sees it through its data cache.
    std::uint64_t (*cached_alias)(std::uint64_t shared) = nullptr;

    /// Whether the firmware has some of this for itself: its extra heap lies there, too.
    bool (*keeps)(std::uint64_t address, std::uint64_t length) = nullptr;

    std::span<const ChannelRow> channels = {};
    unsigned first_doorbell = 0; ///< interrupt source of the doorbell of group 0

    /// Whether all of it can be shared with the host.
    bool shares(std::uint64_t address, std::uint64_t length) const {
        return address >= shared_base && length <= shared_size &&
               address - shared_base <= shared_size - length;
    }
    /// Whether a message of the host's may lie there.
    bool takes(std::uint64_t address, std::uint64_t length) const {
        return shares(address, length) && !keeps(address, length);
    }
};

extern const Board board;

} // namespace pellum
