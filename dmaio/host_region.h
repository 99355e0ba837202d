#pragma once
// Memory that the host gives by two configuration items: a page number, then a size.

#include "dmaio/protocol.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace dmaio {

struct host_region {
    std::uint64_t address = 0;
    std::uint64_t size = 0;
    std::byte* data = nullptr; ///< null until both are known

    /// Each once; 0 leaves it open. False when it is known already or there is no such memory.
    bool set_address(std::uint64_t value) { return set(address, value); }
    bool set_size(std::uint64_t value) { return set(size, value); }

  private:
    bool set(std::uint64_t& half, std::uint64_t value);
};

struct RegionItem {
    std::uint8_t item; ///< the page number; the next item is the size
    host_region* region;
    std::uint32_t unit = 1; ///< that the size counts, in bytes
    std::uint32_t least = 0, most = ~0u;
    void (*apply)() = nullptr; ///< when the region has come to be known
};

/// False when the value can't be accepted, or none of the regions has this item.
bool set_region_item(std::span<const RegionItem> regions, std::uint8_t item, std::uint32_t value);

} // namespace dmaio
