/*
 * Keeps the register state of a power manager and a force-wake block, and tells connected blocks
 * when their power or reset changes. A write to a state register is settled within the same call:
 * the request becomes the actual state, an event is recorded, and the block's callback runs last.
 * ForceWake works by time instead: the request stores when it began, and a later status read
 * compares that with the clock, so no alarm is needed.
 */
#include "chip/devices/hub/power.h"

#include "alwayson/kernel/pmgr_registers.h"
#include "chip/devices/core/refuse.h"

#include <bit>
#include <utility>

namespace chip::hub {

namespace pmgr = pmgr_registers;
using zeph::board::PowerEntry;

PowerManager::PowerManager(Coprocessor& coprocessor, std::uint64_t address,
                           std::span<const PowerEntry> table)
    : table_(table) {
    // A negative offset means the entry lacks that register; at() then refuses accesses there.
    for (const PowerEntry& entry : table_)
        for (const std::int32_t offset : {entry.configuration, entry.state, entry.control})
            if (offset >= 0) registers_[static_cast<std::uint64_t>(offset)] = 0;
    coprocessor.attach(address, zeph::board::window_size, *this);
}

std::uint32_t& PowerManager::at(std::uint64_t offset) {
    if (!registers_.contains(offset)) refuse("power manager", offset, "there is no such register");
    return registers_[offset];
}

std::uint32_t PowerManager::state(std::uint32_t key) {
    for (const PowerEntry& entry : table_)
        if (entry.key == key) return at(static_cast<std::uint64_t>(entry.state)) & pmgr::requested;
    return pmgr::state_off;
}

std::uint64_t PowerManager::read(std::uint64_t offset, unsigned) { return at(offset); }

void PowerManager::write(std::uint64_t offset, unsigned, std::uint64_t wide) {
    const auto value = static_cast<std::uint32_t>(wide);
    const std::uint32_t before = std::exchange(at(offset), value);
    // `before` holds the old word, so a changed request can be told from a repeated one.
    for (const PowerEntry& entry : table_) {
        if (entry.state != static_cast<std::int64_t>(offset)) continue;
        const std::uint32_t state = value & pmgr::requested;
        const bool has_changed = state != (before & pmgr::requested);
        const std::uint32_t event = !has_changed              ? 0
                                    : state == pmgr::state_on ? pmgr::event_0
                                                              : pmgr::event_1;
        // Event bits are cleared by writing ones: old events survive only where the value has
        // zeros, and the new event is added afterwards. A request of 4 shows 4 << 4 = 0x40 as the
        // actual state.
        at(offset) = (value & ~(pmgr::actual | pmgr::events)) | state << 4 |
                     (before & ~value & pmgr::events) | event;
        // Called even when the state stays the same, since the reset bit alone may have changed.
        if (blocks_.contains(entry.key))
            blocks_[entry.key](state != pmgr::state_off && !(value & pmgr::reset));
    }
}

ForceWake::ForceWake(Coprocessor& coprocessor) : clock_(coprocessor) {
    coprocessor.attach(zeph::board::force_wake, zeph::board::window_size, *this);
}

std::uint64_t ForceWake::read(std::uint64_t offset, unsigned) {
    for (const Domain* const domain : {&host, &dram}) {
        const zeph::board::Domain& registers = domain->registers;
        if (offset == registers.request) return domain->is_held ? registers.request_bits : 0;
        if (offset != registers.status) continue;
        const bool is_awake =
            domain->is_held && clock_.now() - domain->held_since >= domain->wake_time;
        // Moves the awake value to the field's lowest bit: a field of 0x70 gives a shift of 4.
        return is_awake ? registers.awake << std::countr_zero(registers.status_field) : 0;
    }
    refuse("force wake", offset, "there is no such register");
}

void ForceWake::write(std::uint64_t offset, unsigned, std::uint64_t value) {
    for (Domain* const domain : {&host, &dram}) {
        if (offset != domain->registers.request) continue;
        const bool holds = value & domain->registers.request_bits;
        // Only the step from released to held starts the wait and counts as a request; repeating a
        // held request doesn't delay waking.
        if (!std::exchange(domain->is_held, holds) && holds) {
            domain->held_since = clock_.now();
            ++domain->requests;
        }
        return;
    }
    refuse("force wake", offset, "this register can't be written");
}

} // namespace chip::hub
