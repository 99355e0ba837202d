/*
 * Lends pieces of one region, in whole pages and at the first gap that is wide enough, and turns
 * the device's addresses back into host pointers. Both count from the base that place_at sets.
 */
#include "chip/host/encoder/shared_region.h"

#include "arch/round_up.h"

#include <algorithm>

namespace chip {

SharedRegion::~SharedRegion() {
    if (region_) real_.take_back(region_);
}

void SharedRegion::place_at(std::uint64_t address) {
    base_ = address;
    lent_.clear();
}

SharedMemory SharedRegion::lend(std::size_t size) {
    constexpr std::size_t page = 0x4000;
    const std::size_t whole_pages = arch::round_up(std::max<std::size_t>(size, 1), page);
    std::size_t offset = 0;
    for (const auto& [first, length] : lent_) {
        if (first - offset >= whole_pages) break;
        offset = first + length;
    }
    if (whole_pages > region_.size - offset) return {};
    lent_[offset] = whole_pages;
    std::fill_n(region_.data + offset, size, std::byte{});
    return {region_.data + offset, base_ + offset, size};
}

std::span<std::byte> SharedRegion::memory(std::uint64_t address, std::size_t size) {
    // An address below base_ wraps to a huge difference, so this comparison catches both ends.
    if (size > region_.size || address - base_ > region_.size - size) return {};
    return {region_.data + (address - base_), size};
}

} // namespace chip
