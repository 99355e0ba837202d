#pragma once
// The host's copy of the focus pixels: room is set aside when a frame is set up, and filled when
// its job has ended.

#include "camera/records/host/sections_for_depth.h"

#include <cstring>

namespace algo {

/// Describes a raw scaler's outputs, behind the `used` bytes of those before. One that doesn't fit
/// is left out.
inline void FocusPixelRoomSet(sFocusPixelScaler& to, const PDAF::ISP::PDC& pdc, std::size_t room,
                              std::uint32_t& used) {
    const auto describe = [&](sFocusPixelDMA& dma, std::uint32_t size, const void* description) {
        const std::uint64_t rounded = (std::uint64_t{size} + 7) & ~std::uint64_t{7};
        dma = {};
        if (size == 0 || rounded > room - used) return;
        dma.offset = used;
        dma.size = size;
        std::memcpy(dma.description, description, sizeof(dma.description));
        used += static_cast<std::uint32_t>(rounded);
    };
    // The collector's description goes on in its window.
    const auto* const afe = reinterpret_cast<const std::byte*>(&pdc.afe);
    to.pdc = pdc;
    describe(to.fpc, pdc.fpc.dmaByteSize, pdc.fpc.dmaDescription);
    describe(to.afe, pdc.afe.dmaByteSize, afe + offsetof(PDAF::ISP::AFE, dmaDescription));
}

/// The description has been in the host's memory meanwhile, so it is read once and checked.
inline void FocusPixelsCopy(const volatile sFocusPixelDMA& dma, std::span<const std::byte> from,
                            std::span<std::byte> data) {
    const std::size_t offset = dma.offset, size = dma.size;
    if (size != 0 && size <= from.size() && offset <= data.size() && size <= data.size() - offset)
        std::memcpy(data.data() + offset, from.data(), size);
}

} // namespace algo
