#include "dmaio/statistics.h"

#include "arch/processor.h"
#include "dmaio/clock.h"
#include "kernel/memory/cache.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace dmaio {

constinit host_region statistics_buffer;

namespace {

dma_perf_stats statistics;
std::uint64_t reset_at;

// When what is being measured began; 0: it hasn't.
std::uint64_t pass_start, wait_start, isr_start;
std::array<std::uint64_t, std::tuple_size_v<decltype(dma_perf_stats::in_shim)>> slot_starts;

std::uint64_t add_since(std::uint64_t& start, std::uint64_t& total) {
    const std::uint64_t end = now();
    if (start != 0) total += end - std::exchange(start, 0);
    return end;
}

// Every shim has one.
static_assert(shim_count * 2 <= std::tuple_size_v<decltype(slot_starts)>);
std::uint32_t slot_of(std::uint32_t shim_index, Direction direction) {
    return shim_index * 2 + static_cast<std::uint32_t>(+direction);
}

} // namespace

void stats_reset() {
    const arch::IrqMask masked;
    statistics = {};
    pass_start = 0;
    slot_starts = {};
    reset_at = now();
}

void stats_publish() {
    statistics.since_reset = now() - reset_at;
    const host_region& buffer = statistics_buffer;
    if (buffer.data == nullptr) return;
    const std::size_t size = std::min<std::uint64_t>(buffer.size, sizeof statistics);
    std::memcpy(buffer.data, &statistics, size);
    KOR_cache_clean(buffer.data, size);
}

void stats_pass_begin() { pass_start = now(); }
void stats_pass_end() { add_since(pass_start, statistics.working); }
void stats_wait_begin() { wait_start = now(); }
void stats_wait_end() { add_since(wait_start, statistics.waiting); }
void stats_count_pass() { ++statistics.passes; }
void stats_count_wait() { ++statistics.waits; }

void stats_isr_begin() { isr_start = now(); }
void stats_isr_end() { add_since(isr_start, statistics.in_service_interrupts); }

std::uint64_t stats_slot_begin(std::uint32_t shim_index, Direction direction) {
    return slot_starts[slot_of(shim_index, direction)] = now();
}
std::uint64_t stats_slot_end(std::uint32_t shim_index, Direction direction) {
    const std::uint32_t slot = slot_of(shim_index, direction);
    return add_since(slot_starts[slot], statistics.in_shim[slot]);
}

} // namespace dmaio
