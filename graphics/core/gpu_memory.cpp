#include "graphics/core/gpu_memory.h"

#include "graphics/board.h"
#include "graphics/core/gpu.h"
#include "graphics/core/host_page.h"
#include "graphics/core/mapping.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "kernel/abort.h"

#include <algorithm>

namespace graphics {

namespace {

// --- the GPU's page tables ----------------------------------------------------------------------

constexpr std::uint32_t table_flags = kor_mc::direct | kor_mc::read_only;

std::uint64_t page_of(std::uint64_t physical) { return physical & ~(wire::host_page - 1); }

std::uint64_t read_entry(std::uint64_t physical) {
    const HostPage page(page_of(physical), table_flags);
    const std::size_t offset = physical % wire::host_page;
    const kor_status status =
        offset > wire::host_page - sizeof(std::uint64_t) ? KOR_ST_MISALIGNED : page.status();
    if (status != KOR_ST_OK)
        KOR_abort("Unable to register PA_%llX size:%u in order to read u64 at PA_%llX, "
                  "status:0x%X",
                  static_cast<unsigned long long>(page_of(physical)),
                  static_cast<unsigned>(wire::host_page), static_cast<unsigned long long>(physical),
                  status);
    return *page.at<wire::u64>(offset);
}

/// The first table of each address space stays mapped as long as the host leaves it where it is.
class FirstTables {
  public:
    std::uint32_t entry(std::uint32_t context, std::uint64_t index) {
        Table& table = tables_[context];
        const std::uint64_t physical = (*kqoFirmwareArea->page_tables)[context];
        if (table.physical != physical || physical == 0) map(table, physical);
        constexpr std::size_t entries = wire::host_page / sizeof(wire::u32);
        return reinterpret_cast<const wire::u32*>(table.address)[index % entries];
    }

  private:
    struct Table {
        std::uint64_t physical = 0;
        std::uintptr_t address = 0;
        kor_mc_cookie cookie = KOR_MC_INVALID_COOKIE;
    };

    static void map(Table& table, std::uint64_t physical) {
        if (table.physical) {
            KOR_mc_release(table.cookie);
            _kor_mc_unregister(table.cookie);
        }
        const kor_status status =
            physical == 0 ? KOR_ST_INVALID_ARGUMENT
                          : KOR_mc_register_remote(physical, wire::host_page, &table.address,
                                                   &table.cookie, table_flags);
        if (status != KOR_ST_OK)
            KOR_abort("Error mapping firmware GART physical address PA_%llX size:%u, status:0x%X",
                      static_cast<unsigned long long>(physical),
                      static_cast<unsigned>(wire::host_page), status);
        KOR_mc_assume(table.cookie);
        table.physical = physical;
    }

    std::array<Table, wire::context_id_count> tables_;
} first_tables;

/// The host gives all shifts: those that make no sense leave nothing.
constexpr std::uint64_t shift_right(std::uint64_t value, int by) {
    if (by < 0) return by > -64 ? value << -by : 0;
    return by < 64 ? value >> by : 0;
}

/// Physical address of a page, 0 where the GPU sees nothing.
std::uint64_t translate(std::uint64_t address, std::uint32_t context) {
    const wire::InitHeader& h = kqoInitHeader;
    const std::uint64_t first =
        first_tables.entry(context, shift_right(address, h.level1_index_shift));
    const std::uint64_t second = read_entry(
        shift_right(first & h.level1_address_mask, h.level1_shift_a - h.level1_shift_b) +
        shift_right(address & h.level2_index_mask, h.level2_index_shift) * h.level2_entry_size);
    if ((second & h.level2_valid_mask) == 0) return 0;
    return read_entry((second & h.level2_address_mask) +
                      shift_right(address & h.level3_index_mask, h.level3_index_shift) *
                          h.level3_entry_size) &
           h.level3_address_mask;
}

// --- the firmware's windows on it ---------------------------------------------------------------

constexpr std::size_t window_size = 8 << 20;
constexpr std::size_t windows_per_context = 2;

struct Range {
    std::uint64_t gpu_address; ///< 0: free
    std::uint32_t context;
    std::uint32_t page_count;
};
std::array<std::array<Range, windows_per_context>, wire::context_count> ranges;

std::uintptr_t place_of(std::size_t owner, std::size_t index) {
    return board::gpu_windows + (owner * windows_per_context + index) * window_size;
}

/// The GPU may still have something in its caches that belongs into the memory.
void flush(std::uint32_t context) {
    write(gpu::flush_request, context << gpu::flush::context_shift | gpu::flush::context);
    wait_until_set(gpu::flush_done, 1);
}

} // namespace

std::byte* kqoMapFirmwareRegion(std::uint64_t gpu_address, std::uint32_t context,
                                std::size_t length) {
    const auto owner = static_cast<std::size_t>(current_context());
    auto& mine = ranges[owner];
    const auto range = std::ranges::find(mine, std::uint64_t{0}, &Range::gpu_address);
    const std::size_t page = kqoInitHeader.page_size;
    if (range == mine.end() || gpu_address == 0 || length > window_size) return nullptr;
    if (page == 0 || page % wire::host_page) {
        kqoLogPrintf("ERROR: no GPU pages of %zu bytes", page);
        return nullptr;
    }
    if (context >= wire::context_id_count) {
        kqoLogPrintf("ERROR: no GPU context %u", context);
        return nullptr;
    }
    const std::size_t offset = gpu_address % page;
    const std::size_t count = (offset + length + page - 1) / page;
    if (count * page > window_size) return nullptr;

    flush(context);
    const std::uintptr_t place = place_of(owner, static_cast<std::size_t>(range - mine.begin()));
    const auto host_pages = static_cast<std::uint32_t>(page / wire::host_page);
    for (std::size_t i = 0; i < count; ++i)
        kqoMapPages(place + i * page, host_pages, translate(gpu_address + i * page, context),
                    false);
    *range = {gpu_address, context, static_cast<std::uint32_t>(count) * host_pages};
    return reinterpret_cast<std::byte*>(place + offset);
}

void kqoUnmapFirmwareRegion(std::uint64_t gpu_address, std::uint32_t context) {
    const auto owner = static_cast<std::size_t>(current_context());
    auto& mine = ranges[owner];
    const auto range = std::ranges::find_if(mine, [&](const Range& each) {
        return each.gpu_address == gpu_address && each.context == context;
    });
    if (range == mine.end() || gpu_address == 0) return;
    unmap_pages(place_of(owner, static_cast<std::size_t>(range - mine.begin())), range->page_count);
    *range = {};
}

} // namespace graphics
