#pragma once
// Stops the firmware when a workloop stops turning. Each period, every watched loop is signalled,
// and must have answered when the period is over.

#include "kernel/threads/workloop.h"
#include "kernel/time/timer.h"

/// One watched loop.
struct kor_pulse : kor_event_source {
    bool pulsed = false;
    kor_link<kor_pulse> beside{};
};

struct kor_heartbeat {
    std::uint64_t period = 0; ///< microseconds
    /// May forgive a loop that hasn't answered, with bit 0 of its answer. Interrupt context.
    std::uint32_t (*verdict)(const kor_workloop* stalled) = nullptr;

    kor_lock lock{};
    std::uint32_t pauses = 0;
    kor_timer timer{};
    kor_list<kor_pulse, &kor_pulse::beside> pulses{};
};

// Thread context.
/// The pulse belongs to the caller and stays for good.
void _kor_heartbeat_watch(kor_heartbeat* heartbeat, kor_pulse* pulse, kor_workloop* workloop);
/// Around work that blocks a loop for long. Pauses nest: the last restart begins a new period.
void _kor_heartbeat_stop(kor_heartbeat* heartbeat);
void _kor_heartbeat_restart(kor_heartbeat* heartbeat);
