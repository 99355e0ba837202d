#include "graphics/core/bodies.h"
#include "graphics/core/event_timer.h"
#include "graphics/core/host_queues.h"
#include "graphics/core/mapping.h"
#include "graphics/core/reports.h"
#include "graphics/power/foreground.h"
#include "graphics/recovery/pending_work.h"
#include "graphics/recovery/progress_check.h"
#include "graphics/work/control_channel.h"
#include "graphics/work/data_master_events.h"
#include "graphics/work/scheduler.h"
#include "graphics/work/work_handlers.h"

#include <algorithm>

namespace graphics {

namespace {

constexpr Scheduler data_masters[] = {Scheduler::vertex, Scheduler::pixel, Scheduler::compute};

/// No slot runs work.
bool is_gpu_idle() {
    const auto& vertex = vertex_record().slots;
    return !vertex[0].flag_a && !vertex[1].flag_a && !compute_record().slots[0].flag_b &&
           std::ranges::none_of(pixel_record().slots, [](const auto& slot) { return slot.state; });
}

void hold(Scheduler which, DataMaster kind, StopReason reason) {
    if (scheduler(which).hold_new_work) return;
    hold_new_work(which, true);
    kqoStopDataMaster(kind, nullptr, reason);
}

// --- switching the GPU off -----------------------------------------------------------------------

void prepare_power_down() {
    kqoProgressTimer.cancel();
    kqoRetireAllBeforePowerDown();
}

void go_on_draining() {
    if (is_vertex_waiting()) {
        for (const Scheduler which : {Scheduler::pixel, Scheduler::compute}) {
            if (!scheduler(which).hold_new_work) continue;
            hold_new_work(which, false);
            post_commands();
        }
    } else {
        hold(Scheduler::pixel, DataMaster::pixel, StopReason::pixel);
        hold(Scheduler::compute, DataMaster::compute, StopReason::compute);
    }
    const bool is_drained =
        is_gpu_idle() && std::ranges::all_of(data_masters, [](Scheduler which) {
            return scheduler(which).hold_new_work && !scheduler(which).waiting_slots;
        });
    if (!is_drained) return;
    prepare_power_down();
    kqoPowerState = power_state::going_off;
    post(PowerEvent::drained);
}

void leave_idle_gpu() {
    const bool may_power_down = kqoOptions.power_down && !kqoFirmwareArea->keep_on;
    const auto is_empty = [](const auto& record) {
        return reinterpret_cast<const wire::u64&>(record) == 0;
    };
    trace(may_power_down ? TraceCode::idle_powers_down : TraceCode::idle_stays_on,
          is_empty(vertex_record()), is_empty(pixel_record()), is_empty(compute_record()));
    if (!may_power_down) return enter_foreground_idle();
    prepare_power_down();
    kqoPowerState = power_state::off;
    post(PowerEvent::idle);
}

void consider_power_down() {
    if (!is_power_managed() || has_failed()) return;
    if (kqoPowerState & power_state::draining) go_on_draining();
    constexpr std::uint32_t news = main_event::all_queues | main_event::reset;
    if (kqoPowerState == power_state::on && is_gpu_idle() && !kqoWorkPending() &&
        (__atomic_load_n(&kqoMainEvents, __ATOMIC_ACQUIRE) & news) == 0)
        leave_idle_gpu();
}

// --- events --------------------------------------------------------------------------------------

/// Drops what was asked for: the work itself is still in the queues.
void kqoResetPowerState(std::uint32_t, std::uint32_t* pending) {
    kqoPowerState = power_state::off;
    kqoProgressTimer.cancel();
    *pending = 0;
    __atomic_store_n(&kqoMainEvents, 0, __ATOMIC_RELEASE);
}

void start_draining() {
    kqoPowerState |= power_state::draining;
    hold_new_work(Scheduler::vertex, true);
    if (is_vertex_waiting()) {
        kqoPostEvent(kqoMainEvents, main_event::all_queues);
    } else {
        hold_new_work(Scheduler::pixel, true);
        hold_new_work(Scheduler::compute, true);
        kqoStopDataMaster(DataMaster::pixel, nullptr, StopReason::pixel);
    }
    kqoStopDataMaster(DataMaster::vertex, nullptr, StopReason::vertex);
    kqoStopDataMaster(DataMaster::compute, nullptr, StopReason::compute);
}

void drain() {
    if (kqoPowerState & power_state::on) return start_draining();
    if (kqoPowerState & power_state::off) kqoPowerState = power_state::going_off;
    if (kqoPowerState & power_state::going_off) post(PowerEvent::drained);
}

void re_evaluate() {
    kqoPowerState = power_state::off;
    if (kqoWorkPending())
        kqoPostEvent(kqoMainEvents, main_event::all_queues);
    else
        post(PowerEvent::idle);
}

void kqoHandlePowerTransition(std::uint32_t event, std::uint32_t*) {
    trace(TraceCode::main_event_begins, event);
    event == main_event::drain ? drain() : re_evaluate();
    trace(TraceCode::main_event_ends, event);
}

constexpr kqoEventHandlerEntry kqoMainEventTable[] = {
    {main_event::reset, kqoResetPowerState, 0},
    {main_event::re_evaluate, kqoHandlePowerTransition, main_event::re_evaluate},
    {main_event::drain, kqoHandlePowerTransition, main_event::drain},
    {main_event::check_progress, KQOAcceleratorCheckGPUProgress, 0},
    {main_event::queue_1, kqoProcessHostQueue, 1},
    {main_event::queue_0, kqoProcessHostQueue, 0},
    {main_event::queue_2, kqoProcessHostQueue, 2},
};

} // namespace

void kqoMainEventLoop() {
    if (kqoWorkPending()) {
        kqoEndIdlePeriods();
        kqoProcessMapRequests();
        kqoPostEvent(kqoMainEvents, main_event::all_queues);
    } else {
        post(PowerEvent::off_at_start);
    }
    for (;;) {
        const std::uint32_t pending = kqoWaitEvents(kqoMainEvents) & ~main_event::wake;
        kqoProcessMapRequests();
        dispatch(kqoMainEventTable, pending);
        consider_power_down();
    }
}

} // namespace graphics
