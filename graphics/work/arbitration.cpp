/*
 * Turns the busy counters of the slots into shares of the GPU for vertex, pixel and compute work.
 * Readings first gather in an account, update_usage moves their sum to a priority class, and
 * kqoUpdateArbitration compares classes and usage and writes the shares to a register. That last
 * step also picks the class that later time is charged to, so time that hasn't been moved by then
 * counts for the new class. The arrays hold vertex, pixel and compute in this order.
 */
#include "graphics/work/arbitration.h"

#include "graphics/core/gpu.h"
#include "graphics/core/threads.h"
#include "graphics/work/bits.h"
#include "graphics/work/priority.h"
#include "graphics/work/scheduler.h"

#include <algorithm>
#include <utility>

namespace graphics {

namespace {

/// Under kqoSlotAccountingLock, which also keeps a selector and its value together.
struct Account {
    std::array<wire::u64*, slots_per_data_master> busy_time; ///< of the work in each slot
    std::uint64_t total;                                     ///< that isn't in the usage yet
};
std::array<Account, 3> accounts;

struct Usage {
    std::array<std::uint32_t, class_count> by_class;
    std::uint32_t top_class; ///< at the last update of the shares
};
std::array<Usage, 3> usages;
std::uint32_t usage_updates;

// The caller holds the lock. For compute one counter is read, as slot 0, whatever `slots` says. A
// reading is added whole, so the sums count on it covering just the time since the one before.
void account(DataMaster kind, std::uint32_t slots) {
    Account& of_kind = accounts[index_of(kind)];
    const Register64 counter = kind == DataMaster::vertex ? gpu::vertex_busy : gpu::pixel_busy;
    const bool is_compute = kind == DataMaster::compute;
    for (const std::uint32_t slot : members(is_compute ? 1 : slots & all_slots_of(kind))) {
        const std::uint64_t busy =
            is_compute ? read(gpu::compute_busy) : read_selected(counter.offset, slot);
        if (busy == 0) continue;
        if (of_kind.busy_time[slot]) *of_kind.busy_time[slot] += busy;
        of_kind.total += busy;
    }
}

constexpr unsigned class_shift = 29; ///< in a key

/// Who has the smallest goes first: by class, then by what it has had.
std::uint32_t key_of(Usage& usage, std::uint32_t in_flight_classes) {
    // Class 3 reaches at most 0x7fffffff, so a data master without work sorts behind those that
    // have some.
    constexpr std::uint32_t no_work = 1u << 31;
    // A count of 2 in class 2 is 0x00020000, whose lowest bit is 17, and 17 / 8 gives 2. The class
    // is also stored, because update_usage charges to it until the next call.
    usage.top_class = in_flight_classes ? lowest(in_flight_classes) / 8 : class_count - 1;
    return (in_flight_classes ? usage.top_class << class_shift : no_work) |
           usage.by_class[usage.top_class];
}

} // namespace

void kqoAccountSlotCounters(DataMaster kind, std::uint32_t slots) {
    const kor_lock_guard guard(kqoSlotAccountingLock);
    account(kind, slots);
}

void account_slot_to(DataMaster kind, std::uint32_t slot, wire::u64* busy_time) {
    const kor_lock_guard guard(kqoSlotAccountingLock);
    // Time up to now belongs to the work that had the slot before, so it is collected before the
    // place changes.
    account(kind, 1u << slot);
    accounts[index_of(kind)].busy_time[slot] = busy_time;
}

void clear_slot_accounting() {
    const kor_lock_guard guard(kqoSlotAccountingLock);
    accounts = {};
}

void update_usage(DataMaster kind) {
    const kor_lock_guard guard(kqoSlotAccountingLock);
    account(kind, ~0u);
    Usage& usage = usages[index_of(kind)];
    // Short work may pass for hours without a progress check, which would clear the table. Its
    // numbers must not grow into the class that stands above them in a key.
    std::uint32_t& used = usage.by_class[usage.top_class];
    // The sum is formed in 64 bits, so it can't wrap before the limit applies. The exchange
    // empties the total, or the same time would be charged again.
    used = static_cast<std::uint32_t>(std::min<std::uint64_t>(
        used + std::exchange(accounts[index_of(kind)].total, 0), (1u << class_shift) - 1));
}

void kqoUpdateArbitrationUsage(bool keep_shares) {
    constexpr std::uint32_t remembered_updates = 4;
    if (are_shares_fixed()) return;
    // Every fourth call empties the table before the new time goes in, so the time since the third
    // call survives.
    if (++usage_updates % remembered_updates == 0)
        for (Usage& usage : usages)
            usage.by_class = {};
    for (const DataMaster kind : all_data_masters)
        update_usage(kind);
    if (!keep_shares) kqoUpdateArbitration();
}

void kqoUpdateArbitration() {
    const std::uint32_t active[] = {priorities(DataMaster::vertex).in_flight_classes,
                                    priorities(DataMaster::pixel).in_flight_classes,
                                    priorities(DataMaster::compute).in_flight_classes};
    if ((active[0] | active[1] | active[2]) == 0) return;
    const std::uint32_t keys[] = {key_of(usages[0], active[0]), key_of(usages[1], active[1]),
                                  key_of(usages[2], active[2])};
    // The best key weighs 255, so the sum can't be zero, and a key 255 or more behind gets
    // nothing. With keys 100 for vertex, 150 for pixel and compute idle, the weights are 255, 205
    // and 0. Vertex gets 255 * 16 / 460 = 8, compute 0 and pixel the other 8.
    const auto weight = [best = std::ranges::min(keys)](std::uint32_t key) {
        constexpr std::uint32_t full = 255;
        return full - std::min(key - best, full);
    };
    constexpr std::uint32_t whole = 16, fields = 0x7fff, valid = 1 << 26;
    const std::uint32_t sum = weight(keys[0]) + weight(keys[1]) + weight(keys[2]);
    const std::uint32_t vertex = weight(keys[0]) * whole / sum;
    const std::uint32_t compute = weight(keys[2]) * whole / sum;
    const std::uint32_t pixel = whole - vertex - compute; // with what rounding has left
    change(gpu::shares, fields, valid | vertex << 10 | pixel << 5 | compute);
}

void arbitrate_for(DataMaster kind, std::uint32_t priority_class) {
    const std::uint32_t active = priorities(kind).in_flight_classes;
    if ((active == 0 || (active & more_urgent_than(priority_class))) && !are_shares_fixed())
        kqoUpdateArbitration();
}

std::uint32_t arbitration_usage(DataMaster kind, std::uint32_t priority_class) {
    return usages[index_of(kind)].by_class[priority_class];
}

} // namespace graphics
