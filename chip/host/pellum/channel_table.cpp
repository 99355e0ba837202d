#include "chip/host/pellum/channel_table.h"

#include <cstring>
#include <utility>

namespace chip {

namespace {

std::span<pellumIOPMessageEntry> find_slots(Coprocessor& coprocessor,
                                            const pellumIOPChannelDescriptor& descriptor) {
    const std::size_t size = std::size_t{descriptor.slots} * sizeof(pellumIOPMessageEntry);
    const auto bytes = coprocessor.memory(descriptor.ring, size);
    if (bytes.empty()) return {};
    return {reinterpret_cast<pellumIOPMessageEntry*>(bytes.data()), descriptor.slots};
}

} // namespace

std::vector<ChannelDescription> read_channel_table(Coprocessor& coprocessor, std::uint32_t address,
                                                   std::uint32_t count,
                                                   std::uint32_t descriptor_size) {
    std::vector<ChannelDescription> channels;
    for (std::uint32_t index = 0; index < count; ++index) {
        pellumIOPChannelDescriptor descriptor;
        const auto place = coprocessor.memory(address + std::uint64_t{index} * descriptor_size,
                                              sizeof(descriptor));
        if (place.empty()) return {};
        std::memcpy(&descriptor, place.data(), sizeof(descriptor));
        const auto slots = find_slots(coprocessor, descriptor);
        if (slots.empty()) return {};
        std::string name(descriptor.name, strnlen(descriptor.name, sizeof(descriptor.name)));
        channels.push_back(
            {std::move(name), descriptor.direction, descriptor.group, descriptor.ring, slots});
    }
    return channels;
}

} // namespace chip
