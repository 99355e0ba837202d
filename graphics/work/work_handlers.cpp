#include "graphics/work/work_handlers.h"

#include "graphics/core/events.h"
#include "graphics/core/threads.h"
#include "graphics/power/idle_time.h"
#include "graphics/recovery/pending_work.h"
#include "graphics/work/data_master_events.h"
#include "graphics/work/parameter_buffers.h"
#include "graphics/work/priority.h"
#include "graphics/work/queues.h"
#include "graphics/work/scheduler.h"
#include "graphics/work/stamps.h"

namespace graphics {

namespace {

void release_all_queues() {
    for (const DataMaster kind : all_data_masters)
        release_queue_entries(kind);
}

/// Slots that have stood still and have no work any more are not stuck.
void drop_suspicions() {
    bool any = false;
    for (const DataMaster kind : all_data_masters)
        for (std::uint32_t group = 0; group < group_count(kind); ++group) {
            wire::u32& state = progress_checks(kind)[group].state;
            if (state == wire::ProgressCheck::moving || kqoDataMasterBusy(kind, group)) continue;
            state = wire::ProgressCheck::moving;
            any = true;
        }
    if (any) kqoPostEvent(kqoRecoveryEvents, recovery_event::stop);
}

void idle_without_work(DataMaster kind) {
    if (!priorities(kind).in_flight) become_idle(kind);
}

} // namespace

void kqoInitDataMasters() {
    const kor_lock_guard guard(kqoInterruptLock);
    reset_schedulers();
    for (const DataMaster kind : all_data_masters)
        kqoRepublishQueues(queue_table(kind), scheduler_of(kind));
    // A stop that was asked for earlier has lost its meaning.
    wire::QueueTable& control = kqoInitRecord->control_channel.queues;
    control.initialised = 0;
    kqoRepublishQueues(control, Scheduler::control);
}

void kqoResetDataMasters() {
    release_all_queues(); // only the schedulers know what has run already
    kqoInitDataMasters();
}

void kqoResetWorkHandlers() {
    if (!kqoFirmwareArea->reset_work) return;
    reset_stamps();
    kqoFirmwareArea->reset_work = 0;
}

bool kqoCanStartWork(DataMaster kind) {
    using wire::FirmwareStatus;
    if (has_failed()) return false;
    if (!(kqoPowerState & (power_state::draining | power_state::going_off))) {
        // Work may have ended before the recovery thread could judge it.
        if (is_anything_raised()) drop_suspicions();
        if (firmware_status().state == FirmwareStatus::normal && !is_anything_raised()) return true;
    }
    // What would give a vertex slot its memory must run, or that slot never comes to an end.
    return kind != DataMaster::vertex && is_vertex_waiting();
}

void become_idle(DataMaster kind) {
    for (wire::ProgressCheck& check : progress_checks(kind))
        check.checks = 0;
    start_idle_period(kind);
}

void kqoVertexIdle() { idle_without_work(DataMaster::vertex); }
void kqoPixelIdle() { idle_without_work(DataMaster::pixel); }
void kqoComputeIdle() { idle_without_work(DataMaster::compute); }

void kqoRetireAllBeforePowerDown() {
    for (const DataMaster kind : all_data_masters)
        start_idle_period(kind);
    save_idle_times(*kqoInitRecord->utilisation);
    free_all_stamps();
    release_all_queues();
    const kor_lock_guard guard(kqoInterruptLock);
    KQOParameterBufferCleanup(nullptr);
}

} // namespace graphics
