#include "graphics/work/page_array.h"

#include "graphics/core/gpu_memory.h"
#include "graphics/core/reports.h"

#include <algorithm>

namespace graphics {

namespace {

using wire::PageRingEntry;

/// How a ring entry is to be read.
struct Runs {
    std::uint32_t count, pages_each;
    std::uint32_t pages() const { return count * pages_each; }
};

void expand(const PageRingEntry& entry, Runs runs, wire::u32* pages) {
    for (std::uint32_t run = 0; run < runs.count; ++run) {
        const std::uint32_t first = entry.runs[run];
        for (std::uint32_t page = 0; page < runs.pages_each; ++page)
            *pages++ = first + page;
    }
}

} // namespace

std::uint32_t append_pages(wire::ParameterBuffer& buffer, std::uint32_t context,
                           std::uint32_t position, std::uint32_t end) {
    constexpr std::uint32_t smallest_run = PageRingEntry::bytes / PageRingEntry{}.runs.size();
    const std::uint32_t run_size = buffer.run_size, ring_size = buffer.ring_size;
    std::uint32_t read = buffer.read_position;
    if (read == end) return 0;
    if (run_size < smallest_run || read >= ring_size || end >= ring_size) {
        kqoLogPrintf("ERROR: page ring of %u entries at %u of %u, with pages of %u bytes",
                     ring_size, read, end, run_size);
        return 0;
    }
    const std::uint64_t address = buffer.array;
    const std::uint32_t size = buffer.array_size;
    auto* const array = reinterpret_cast<wire::u32*>(kqoMapFirmwareRegion(address, context, size));
    if (!array) {
        kqoLogPrintf("ERROR: no page array of %u bytes at %llx", size,
                     static_cast<unsigned long long>(address));
        return 0;
    }

    // The array grows by what is listed, wherever that is.
    const std::uint64_t used = std::max<std::uint32_t>(position, buffer.page_count);
    const Runs runs{PageRingEntry::bytes / run_size, run_size / PageRingEntry::page};
    std::uint32_t appended = 0;
    for (; read != end; read = (read + 1) % ring_size) {
        if (used + appended + runs.pages() > size / sizeof *array) {
            kqoLogPrintf("ERROR: page array of %u bytes is full", size);
            break;
        }
        expand(buffer.ring[read], runs, array + position + appended);
        appended += runs.pages();
    }
    buffer.read_position = read;
    kqoUnmapFirmwareRegion(address, context);
    return appended;
}

} // namespace graphics
