#pragma once
// Where the host describes what is to be moved, and where it reads when that was done.

#include "dmaio/host_region.h"

namespace dmaio {

extern host_region segment_list;
extern host_region response_buffer;

// Records are named by the unit of the list that they start at. One that doesn't lie in the list as
// a whole stops the firmware.

dma_configuration read_configuration(std::uint32_t unit);

/// The host's description of a buffer.
struct Segments {
    const dma_segment* first; ///< may change at any time
    std::uint32_t count;
    bool without_memory;
};
Segments find_segments(std::uint32_t unit);

/// Where a buffer's description starts, for reports.
const std::byte* find_buffer(std::uint32_t unit);

/// Null when the response buffer has no such slot. A tag or an endpoint that there can't be stops
/// the firmware.
dma_response* find_response(std::uint32_t endpoint, std::uint32_t tag);

} // namespace dmaio
