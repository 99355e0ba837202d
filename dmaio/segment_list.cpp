#include "dmaio/segment_list.h"

#include "kernel/abort.h"
#include "kernel/memory/cache.h"

#include <cstring>

namespace dmaio {

constinit host_region segment_list;
constinit host_region response_buffer;

namespace {

/// As the host has left it, not the cache.
const std::byte* find(std::uint32_t unit, std::uint64_t size) {
    const std::uint64_t start = std::uint64_t{unit} * segment_unit;
    if (start >= segment_list.size || size > segment_list.size - start)
        KOR_abort("Attempt to retrieve DMA buffer outside of segment list.");
    const std::byte* const record = segment_list.data + start;
    KOR_cache_clean_invalidate(record, size);
    return record;
}

template <typename Record>
Record read(std::uint32_t unit) {
    Record record;
    std::memcpy(&record, find(unit, sizeof record), sizeof record);
    return record;
}

} // namespace

dma_configuration read_configuration(std::uint32_t unit) { return read<dma_configuration>(unit); }

const std::byte* find_buffer(std::uint32_t unit) { return find(unit, sizeof(dma_buffer_header)); }

Segments find_segments(std::uint32_t unit) {
    const auto header = read<dma_buffer_header>(unit);
    constexpr std::uint32_t header_units = sizeof header / segment_unit;
    static_assert(header_units * segment_unit == sizeof header);
    const std::uint32_t count = header.segment_count;
    const std::byte* const first =
        count ? find(unit + header_units, std::uint64_t{count} * sizeof(dma_segment)) : nullptr;
    return {reinterpret_cast<const dma_segment*>(first), count,
            (header.flags & without_memory) != 0};
}

dma_response* find_response(std::uint32_t endpoint, std::uint32_t tag) {
    if (tag == 0 || tag > buffers_per_endpoint)
        KOR_abort("Endpoint Tag %d Overflows Response Buffer.", static_cast<int>(tag));
    if (endpoint >= endpoint_count)
        KOR_abort("Endpoint Index %d Overflows Response Buffer.", static_cast<int>(endpoint));
    const std::uint64_t start = response_slot(endpoint, tag) * sizeof(dma_response);
    if (response_buffer.data == nullptr || start + sizeof(dma_response) > response_buffer.size)
        return nullptr;
    return reinterpret_cast<dma_response*>(response_buffer.data + start);
}

} // namespace dmaio
