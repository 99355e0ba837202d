/*
 * Collects a region's address and size as they arrive, in either order, and maps the memory once
 * both are nonzero.
 */
#include "dmaio/host_region.h"

#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"

namespace dmaio {

bool host_region::set(std::uint64_t& half, std::uint64_t value) {
    if (half != 0) return false;
    half = value;
    if (address == 0 || size == 0) return true;
    data = reinterpret_cast<std::byte*>(KOR_vm_map_memory(address, size));
    if (data == nullptr) {
        // Only the half just given is forgotten, so it can be given again while the other stays.
        half = 0;
        return false;
    }
    KOR_cache_clean_invalidate(data, size);
    return true;
}

bool set_region_item(std::span<const RegionItem> regions, std::uint8_t item, std::uint32_t value) {
    for (const RegionItem& entry : regions) {
        host_region& region = *entry.region;
        if (item == entry.item) {
            // The product has 64 bits: page number 0x100000 becomes address 0x100000000.
            if (!region.set_address(value * item_page_size)) return false;
        } else if (item == entry.item + 1) {
            // 0 passes even when it is below least, since set() takes it as still open.
            const bool fits = value == 0 || (value >= entry.least && value <= entry.most);
            if (!fits || !region.set_size(std::uint64_t{value} * entry.unit)) return false;
        } else {
            continue;
        }
        // Runs for whichever of the two items completes the region; one that leaves it open is
        // accepted without it.
        if (entry.apply && region.data) entry.apply();
        return true;
    }
    return false;
}

} // namespace dmaio
