/*
 * Records trace events into a ring that the host empties. _kor_kdebug_record() checks the host's
 * filter, lets write() claim and fill a slot, and asks the device for a flush when room runs low.
 * Until the ring has memory for events, they go to the early buffer if there is one.
 * KOR_kdebug_init() sizes the ring, starts the device and registers the power callback.
 */
#include "kernel/diagnostics/kdebug.h"

#include "arch/processor.h"
#include "kernel/devices/timebase.h"
#include "kernel/link/kdebug_endpoint.h"
#include "kernel/power/power.h"
#include "kernel/threads/scheduler.h"

#include <cstdarg>
#include <iterator>

constinit kor_kdebug_ring _kor_kdebug;

namespace {

bool is_wanted(std::uint32_t code) {
    // One bit covers 0x10000 codes: for 0x250000 that is byte 4, bit 5.
    return !_kor_kdebug.filter || (_kor_kdebug.filter[code >> 19] >> (code >> 16 & 7) & 1);
}

void ask_for_room() {
    KOR_DEV_CALL("kdebug", kor_dispatch, _kor_kdebug.device, KOR_KDEBUG_FLUSH, 0, nullptr);
}

std::uint32_t room() {
    const kor_kdebug_ring& ring = _kor_kdebug;
    // Equal indexes mean empty, so one slot stays unused: with 9 slots, read 2 and write 7, the
    // room is 3.
    return (ring.read_index + ring.slots - ring.write_index - 1) % ring.slots;
}

/// Where the next event goes. IRQ is masked.
kor_status take_slot(kor_kdebug_event** slot) {
    kor_kdebug_ring& ring = _kor_kdebug;
    if (ring.events) {
        if (!ring.enabled) return KOR_ST_NOT_ACTIVE;
        if (room() == 0) return KOR_ST_FULL;
        *slot = &ring.events[ring.write_index];
        // The index moves on before the event is complete, so a reader must go by the event's
        // time, not by the index alone.
        ring.write_index = (ring.write_index + 1) % ring.slots;
        return KOR_ST_OK;
    }
    if (!ring.early_events) return KOR_ST_NOT_PRESENT;
    *slot = &ring.early_events[ring.early_count++ % ring.early_slots];
    return KOR_ST_OK;
}

kor_status write(std::uint32_t code, std::uint32_t argument_count, std::va_list arguments) {
    const arch::IrqMask masked;
    kor_kdebug_event* slot = nullptr;
    if (const kor_status status = take_slot(&slot)) return status;
    slot->code = code;
    slot->thread =
        static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(_kor_current_thread));
    for (std::uint32_t i = 0; i < std::size(slot->arguments); ++i)
        slot->arguments[i] = i < argument_count ? va_arg(arguments, std::uint32_t) : 0;
    const std::uint64_t time = KOR_DEV_CALL("kdebug", kor_time::get_ticks, KOR_DEV_TIMEBASE);
    __atomic_store_n(&slot->time, time, __ATOMIC_RELEASE); // now the host may read it
    return KOR_ST_OK;
}

/// The host can't read while the coprocessor sleeps deeply, or its endpoints are stopped.
void power_changed(void* device, std::uint32_t previous, std::uint32_t next) {
    if (previous == next || previous == KOR_POWER_IDLE || next == KOR_POWER_IDLE) return;
    const bool wakes = next == KOR_POWER_ON;
    // Only steps into or out of the fully on state matter; one between two other states sends
    // nothing.
    if (wakes || previous == KOR_POWER_ON)
        KOR_DEV_CALL("kdebug", kor_dispatch, static_cast<kor_device*>(device),
                     wakes ? KOR_DEV_RESUME : KOR_DEV_HIBERNATE, next, nullptr);
}

} // namespace

kor_status KOR_kdebug_init(std::uint32_t entries, kor_device* device) {
    kor_kdebug_ring& ring = _kor_kdebug;
    // ~0 would make `slots` wrap to 0, which is the divisor in room().
    if (entries == 0 || entries == ~0u) return KOR_ST_INVALID_ARGUMENT;
    if (ring.events) return KOR_ST_ALREADY_BUILT;
    ring.slots = entries + 1;
    ring.low_water = entries / 10;
    ring.device = device;
    if (const kor_status status =
            KOR_DEV_CALL("kdebug", kor_dispatch, device, KOR_DEV_START, 0, &ring))
        return status;
    ring.enabled = 1;
    return KOR_power_register_callback(power_changed, device);
}

void KOR_kdebug_set_time_type(std::uint32_t type) { _kor_kdebug.time_type = type; }

kor_status _kor_kdebug_record(std::uint32_t code, std::uint32_t argument_count, ...) {
    if (!is_wanted(code)) return KOR_ST_FILTERED;
    std::va_list arguments;
    va_start(arguments, argument_count);
    const kor_status status = write(code, argument_count, arguments);
    va_end(arguments);
    const bool is_ring = _kor_kdebug.events && (status == KOR_ST_OK || status == KOR_ST_FULL);
    // A full ring asks too, since the event just refused found no room. write() has lifted its IRQ
    // mask by now.
    if (is_ring && room() <= _kor_kdebug.low_water) ask_for_room();
    return status;
}
