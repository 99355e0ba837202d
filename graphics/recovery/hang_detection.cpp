/*
 * Notices when a busy data master stands still. On each call the groups that should be moving are
 * counted, and at their interval the progress registers are summed over the running slots and
 * compared with the last look. No change, no waiting interrupt and no recent timing mark together
 * mean stopped. The states are kept in the progress checks, and the recovery thread is woken once
 * per call when a look asks for it.
 */
#include "graphics/recovery/hang_detection.h"

#include "graphics/core/events.h"
#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/recovery/pending_work.h"
#include "graphics/work/data_master_events.h"
#include "graphics/work/scheduler.h"

#include <algorithm>
#include <array>
#include <span>

namespace graphics {

namespace {

using wire::ProgressCheck;

/// Registers that change while a data master gets on, eight bytes apart.
struct Registers {
    // Both ends are included, so 0x14cf0 to 0x14d00 means three registers.
    std::uint32_t first;
    std::uint32_t last;
    std::uint32_t bank = 0; ///< 0: in none
};
constexpr Registers vertex_registers[] = {
    {0x10b38, 0x10b38}, {0x14cf0, 0x14d00}, {0x14838, 0x14840, 2}, {0x11218, 0x11218, 1}};
constexpr Registers pixel_registers[] = {
    {0x10b10, 0x10b10},    {0x16300, 0x16308},    {0x13020, 0x13020, 2}, {0x15150, 0x15150, 2},
    {0x15388, 0x15390, 2}, {0x15510, 0x15518, 2}, {0x11228, 0x11228, 1}};
constexpr Registers compute_registers[] = {{0x10b60, 0x10b60}, {0x11238, 0x11238, 1}};

struct Watched {
    DataMaster kind;
    // The first must be in no bank, because has_changed() reads it a second time without one.
    std::span<const Registers> registers; ///< the first tells the current work
    std::uint32_t events;                 ///< interrupts that haven't been served yet
    std::uint32_t interval;               ///< looks at the registers, counted in checks
};
constexpr Watched watched[] = {
    {DataMaster::vertex, vertex_registers, 0x333000, 10},
    {DataMaster::pixel, pixel_registers, 0x7000070, 10},
    {DataMaster::compute, compute_registers, 0x1, 250},
};

/// What was seen last.
using Signature = std::array<std::uint64_t, 11>;
struct Seen {
    std::array<Signature, 2> groups;
    std::uint32_t power_ups;
};
// Indexed by the data master's number, unlike the table above, which is only walked through.
std::array<Seen, std::size(watched)> seen;

/// Sums up all slots of the group that run something.
std::uint64_t sum(DataMaster kind, std::uint32_t group, std::uint32_t offset, std::uint32_t bank) {
    // Only equality with the last sum matters, so an overflow does no harm.
    std::uint64_t total = 0;
    for (std::uint32_t slot = 0; slot < slot_count(kind); ++slot)
        if ((scheduler(kind).slot_groups[group] >> slot & 1) && is_slot_in_use(kind, slot))
            total += bank ? read_banked(offset, slot, bank) : read_selected(offset, slot);
    return total;
}

/// Keeps what it sees. True when anything is different.
bool has_changed(const Watched& data_master, std::uint32_t group, Signature& signature) {
    // All values are compared and stored even after a difference is found, or the next look would
    // compare with stale ones. Pixel work needs the most room: ten registers and its sequence
    // number fill the eleven places of a Signature, so another register there needs a larger one.
    bool changed = false;
    auto* saved = signature.begin();
    const auto compare = [&](std::uint64_t value) {
        changed |= *saved != value;
        *saved++ = value;
    };
    for (const auto& [first, last, bank] : data_master.registers)
        for (std::uint32_t offset = first; offset <= last; offset += 8)
            compare(sum(data_master.kind, group, offset, bank));
    // By now the first place holds the value just read. Reading that register again shows whether
    // the work changed while the others were being read.
    changed |= sum(data_master.kind, group, data_master.registers[0].first, 0) != signature[0];
    if (data_master.kind == DataMaster::pixel) compare(pixel_record().sequence);
    return changed;
}

// Work that has ended but whose interrupt still waits must not pass for a hang.
bool has_events(const Watched& data_master) {
    return read(gpu::interrupt_status) & data_master.events;
}

/// The state of a group that stands still.
std::uint32_t judge(const Watched& data_master, std::uint32_t group, std::uint64_t now) {
    if (!kqoDataMasterBusy(data_master.kind, group) || has_events(data_master))
        return ProgressCheck::moving;
    constexpr std::uint64_t millisecond = 1000 * ticks_per_microsecond;
    // A standstill within a millisecond of the latest timing mark is only suspect; from a full
    // millisecond on it counts as stopped.
    return now - latest_timing_mark() < millisecond ? ProgressCheck::suspect
                                                    : ProgressCheck::stopped;
}

/// True when the recovery thread should know.
bool look(const Watched& data_master, std::uint32_t group, ProgressCheck& check) {
    Seen& known = seen[static_cast<std::size_t>(data_master.kind)];
    trace(TraceCode::hang_check, data_master.kind);
    // After a power-up the registers start anew, so the saved values are overwritten with all ones
    // and don't pass for a standstill. The count is raised by handle_power_up().
    if (known.power_ups != power_record().power_ups) {
        known.power_ups = power_record().power_ups;
        for (Signature& signature : known.groups)
            signature.fill(~std::uint64_t{0});
        check.cleared = 0;
    }
    // Returns before anything is saved, so state and signature stay as the last full look left
    // them.
    if (has_events(data_master)) return false;
    const std::uint32_t before = check.state;
    const bool moves = has_changed(data_master, group, known.groups[group]);
    // The time is taken under the lock, and the record's fields are written under it together.
    const kor_lock_guard guard(kqoInterruptLock);
    const std::uint64_t now = firmware_time();
    const std::uint32_t state = moves ? ProgressCheck::moving : judge(data_master, group, now);
    check.time = now;
    check.cleared = 0;
    check.state = state;
    // Every change of state is reported, a return to moving as well, and a stopped group again at
    // each look.
    return state != before || state == ProgressCheck::stopped;
}

bool check_group(const Watched& data_master, std::uint32_t group) {
    if (!should_move(data_master.kind, group)) return false;
    ProgressCheck& check = progress_checks(data_master.kind)[group];
    // With an interval of 10 the group is looked at on its first check and then on every tenth
    // after it. The count stands still while the group isn't expected to move.
    if (check.checks >= data_master.interval) check.checks = 0;
    const bool is_due = check.checks == 0;
    check.checks += 1;
    return is_due && look(data_master, group, check);
}

} // namespace

bool should_move(DataMaster kind, std::uint32_t group) {
    if (!kqoDataMasterBusy(kind, group)) return false;
    if (kind != DataMaster::vertex) return true;
    // The oldest slot ends first: what hangs there may be what younger work waits for.
    const kqoDataMasterScheduler& slots = scheduler(kind);
    // A group can be busy without any slot taken, and then there is nothing whose progress could
    // be judged.
    const std::uint32_t oldest = slots.oldest_slot(slots.all_slots);
    return oldest != no_slot && !is_without_memory(vertex_record().slots[oldest]);
}

void detect_hangs() {
    bool any = false;
    // The results are joined without a short cut, so one stopped group doesn't keep the others
    // from being counted and looked at.
    for (const Watched& data_master : watched)
        for (std::uint32_t group = 0; group < group_count(data_master.kind); ++group)
            any |= check_group(data_master, group);
    if (any) kqoPostEvent(kqoRecoveryEvents, recovery_event::stop);
}

} // namespace graphics
