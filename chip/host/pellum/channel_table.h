#pragma once
// The channels that a firmware has, from its table in shared memory.

#include "chip/coprocessor.h"
#include "chip/host/pellum/ring_end.h"

#include <string>
#include <vector>

namespace chip {

struct ChannelDescription {
    std::string name;
    CChannelManagerType direction;
    std::uint32_t group;
    std::uint32_t ring; ///< as the firmware sees it
    std::span<pellumIOPMessageEntry> slots;

    RingEnd host_end() const {
        return {slots,
                direction == CHANNEL_HOST_TO_TARGET ? RingEnd::Role::asks : RingEnd::Role::answers};
    }
};

/// Empty when the table, or a ring that it names, lies outside the coprocessor's memory.
std::vector<ChannelDescription> read_channel_table(Coprocessor& coprocessor, std::uint32_t address,
                                                   std::uint32_t count,
                                                   std::uint32_t descriptor_size);

} // namespace chip
