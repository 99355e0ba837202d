#pragma once
// The firmware's own log: text in a buffer of the host's, which crash logs take along.

#include "dmaio/host_region.h"

namespace dmaio {

struct Log {
    host_region buffer;
    std::uint32_t position = 4; ///< the first word is the host's
};
extern Log log;

/// Up to 63 characters at a time. Dropped without a buffer, and when it is full.
[[gnu::format(printf, 1, 2)]] void dma_log_printf(const char* format, ...);

} // namespace dmaio
