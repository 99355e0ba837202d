#pragma once
// A piece of a buffer on its way through a shim. Never more than one page of memory.

#include "dmaio/ring.h"
#include "kernel/memory/mapping.h"

#include <cstddef>
#include <cstdint>

namespace dmaio {

struct dma_buffer;

/// How pages are mapped. What shares a cache line with other data goes around the inner cache.
namespace page_style {
inline constexpr std::uint32_t partial_lines = kor_map::read_write_all | kor_map::outer_write_back;
inline constexpr std::uint32_t to_device = kor_map::read_all | kor_map::inner_write_back;
inline constexpr std::uint32_t from_device = kor_map::read_write_all | kor_map::inner_write_back;
} // namespace page_style
static_assert(page_style::partial_lines == 1051 && page_style::to_device == 8201 &&
              page_style::from_device == 8219); // as reports show them

struct dma_page {
    struct Mapping {
        std::uint64_t frame; ///< of physical memory
        std::uint32_t style;
        bool operator==(const Mapping&) const = default;
    };
    std::uintptr_t slot; ///< where it is mapped
    Mapping mapping;     ///< of the slot; style 0: none
    dma_buffer* buffer;
    std::uint32_t style;
    std::byte* data;
    std::uint64_t physical;
    std::uint32_t done; ///< bytes that the shim has moved
    std::uint32_t length;
    std::uint64_t completion_time;
    bool without_memory;

    std::uint32_t left() const { return length - done; }
};

/// Where the pages of an endpoint are. The shim takes queued ones and adds completed ones, in
/// interrupt context.
struct dma_pages {
    static constexpr std::uint32_t slots = 16;
    using Queue = Ring<dma_page, slots>;
    Queue free, queued, completed;
};

} // namespace dmaio
