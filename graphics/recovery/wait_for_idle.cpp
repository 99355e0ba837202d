/*
 * Captures faults, has the stop evaluated and, if the GPU has failed, goes through the whole
 * recovery in a fixed order. First the failure is counted and the area of vertex work is cleared,
 * then the host is told and waited for, and only then is the GPU switched off and the firmware's
 * state set up again. The recovery shares its event words with the interrupt, power and main
 * threads, so these are brought to rest before their events are dropped.
 */
#include "graphics/recovery/wait_for_idle.h"

#include "arch/processor.h"
#include "graphics/core/events.h"
#include "graphics/core/exceptions.h"
#include "graphics/core/gpu_memory.h"
#include "graphics/core/host_messages.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/power/local_power.h"
#include "graphics/power/performance_state.h"
#include "graphics/recovery/failure_report.h"
#include "graphics/recovery/fault_capture.h"
#include "graphics/recovery/pending_work.h"
#include "graphics/recovery/stop_evaluation.h"
#include "graphics/registers.h"
#include "graphics/sampling/sampler.h"
#include "graphics/work/arbitration.h"
#include "graphics/work/priority.h"
#include "graphics/work/queues.h"
#include "graphics/work/work_handlers.h"
#include "kernel/interrupts/handlers.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace graphics {

std::uint32_t kqoFaultStatus;

namespace {

void count_failure() {
    wire::FirmwareStatus& status = firmware_status();
    // The order must match the values of DataMaster, which serve as index. A data master counts
    // once however many of its groups are raised: two raised pixel groups add 1 to pixel_failures.
    wire::u32* const counts[] = {&status.vertex_failures, &status.pixel_failures,
                                 &status.compute_failures};
    for (const DataMaster kind : all_data_masters)
        if (std::ranges::any_of(progress_checks(kind),
                                [](const auto& check) { return check.state; }))
            *counts[static_cast<std::size_t>(kind)] += 1;
    status.failures += 1;
}

/// Half-written geometry must not reach the next render.
void clear_area_of(const wire::VertexCommand& work) {
    const std::uint64_t address = work.cleared_area;
    const std::uint32_t size = work.cleared_size, context = work.context;
    std::byte* const area = kqoMapFirmwareRegion(address, context, size);
    // An area that can't be mapped is skipped, and there is then nothing to unmap.
    if (!area) return;
    std::memset(area, 0, size);
    kqoUnmapFirmwareRegion(address, context);
}

/// Drops everything that the thread was asked for but a reset, and waits until that is done.
void reset_thread(Context context, kqoEventWord& word, std::uint32_t reset) {
    // A plain store instead of an added bit is what drops the other events. It comes before the
    // wakeup, so the thread finds only the reset when it runs.
    __atomic_store_n(&word, reset, __ATOMIC_RELEASE);
    _kor_thread_wakeup(&word);
    kqoRunThreadUntilWaiting(thread_of(context));
}

void restart_threads() {
    reset_thread(Context::interrupt, kqoInterruptEvents, interrupt_event::reset);
    reset_thread(Context::power, kqoPowerEvents, bit(PowerEvent::reset));
    reset_thread(Context::background, kqoMainEvents, main_event::reset);
    stop_sampler();
    kqoSampler.deferred_start = false;
    clear_slot_accounting();
    // Cleared last, so that events which the threads posted to each other during their resets are
    // dropped too. The main thread's word isn't among them.
    for (kqoEventWord* const word : {&kqoRecoveryEvents, &kqoInterruptEvents, &kqoPowerEvents})
        __atomic_store_n(word, 0, __ATOMIC_RELEASE);
}

void say_what_is_missing() {
    static bool said = false;
    // Said once at most, and not while the performance state is 0, which leaves the message for a
    // later failure.
    if (said || power_record().performance_state == 0) return;
    said = true;
    kqoLogPrintf("%s is NOT Implemented for %s", "KQOHALWaitForIdle", "Q24");
}

void wait_for_host() {
    wire::MapRequestRing& ring = *kqoMapRequestRing;
    // The request is written before the token changes, with a barrier between them, so a host that
    // sees the new token also sees the request.
    ring.reset_request = 1;
    arch::barrier();
    ring.token += 1;
    arch::barrier();
    // Recovery goes on only when the host has answered. The answer is then set back to 0, or the
    // next recovery would take it for its own.
    while (!ring.reset_acknowledge)
        arch::relax();
    ring.reset_acknowledge = 0;
}

/// Steps aside until all threads that use the GPU wait for events.
void let_others_finish() {
    constexpr std::uint32_t below_them = 14;
    // Read before it is lowered, since the second call has to restore it. Between the two calls,
    // threads above 14 that are ready get to run.
    const std::uint32_t own = thread_of(Context::recovery)->rt_base_priority;
    _kor_thread_set_base_priority(nullptr, below_them);
    _kor_thread_set_base_priority(nullptr, own);
}

/// Without power its registers can't be read: not for samples, nor for what it has said meanwhile,
/// nor by a thread that the failure has interrupted. A fault among that belongs to this failure.
void leave_gpu_alone() {
    // The order matters: pending power steps are withdrawn before the other threads run, so that
    // the power thread doesn't take them up, and the interrupt is disabled after they have run.
    // Only then are the interrupt events and the fault status cleared, as nothing should add to
    // them any more.
    stop_sampler();
    constexpr std::uint32_t power_steps =
        bit(PowerEvent::powered_up) | bit(PowerEvent::idle) | bit(PowerEvent::drained);
    __atomic_fetch_and(&kqoPowerEvents, ~power_steps, __ATOMIC_ACQ_REL);
    let_others_finish();
    KOR_interrupt_disable(interrupt_line::gpu); // the interrupt thread may have enabled it again
    __atomic_store_n(&kqoInterruptEvents, 0, __ATOMIC_RELEASE);
    // Only the fault bit goes. A stop request that came in meanwhile stays and is handled
    // afterwards.
    __atomic_fetch_and(&kqoRecoveryEvents, ~recovery_event::fault, __ATOMIC_ACQ_REL);
    kqoFaultStatus = 0;
}

void start_anew() {
    constexpr std::uint32_t microseconds = 1000;
    leave_gpu_alone();
    wire::PowerRecord& power = power_record();
    // Read before the change to 0, as the time spent so far has to be added to the old state.
    const std::uint32_t previous = performance_state();
    kqoSetPerformanceState(0, Poll::after, microseconds);
    add_residency(power, previous, power.change_started);
    for (const DataMaster kind : all_data_masters)
        kqoPriorityTableInit(priorities(kind));
    // Tables and handlers are reset while the GPU is off and before the host is attached again.
    // The event for the main thread comes last, when all of it is ready for new work.
    kqoResetWorkHandlers();
    signal_local_power_release();
    attach_host();
    kqoPostEvent(kqoMainEvents, main_event::queue_0);
}

void recover() {
    std::array<wire::Command*, 2> vertex_work{};
    count_failure();
    // A GPU that is off already, after an earlier failure, has nothing that could be half-written.
    const bool is_on = power_record().performance_state != 0;
    // The limit of 2 keeps the span inside the array even if the count is larger, and a GPU that
    // is off gives an empty span, so the loop below does nothing.
    const std::uint32_t count = is_on ? kqoFindOldestWork(DataMaster::vertex, {}, vertex_work) : 0;
    const auto found = std::span(vertex_work).first(std::min<std::size_t>(count, 2));
    for (const wire::Command* const command : found)
        if (command) clear_area_of(command->vertex);
    detach_host();
    KOR_interrupt_disable(interrupt_line::gpu);
    // The threads are reset only if the host has set this switch; leave_gpu_alone brings them to
    // rest in either case.
    if (kqoFirmwareArea->restart_threads) restart_threads();
    say_what_is_missing();

    // With stop_requested set no failure is reported, but the steps below are the same.
    if (!firmware_status().stop_requested) report_failure(found);
    // The cache is written back before the host is asked to act, so that it finds the report and
    // the cleared areas in memory.
    clean_whole_cache();
    wait_for_host();
    start_anew();
}

} // namespace

// The faults are captured first, because recover sets kqoFaultStatus back to 0. If the evaluation
// ends in stopping or normal, nothing is reset and the GPU goes on with its work.
void KQOHALWaitForIdle() {
    capture_faults(kqoFaultStatus);
    evaluate_stop();
    if (has_failed()) recover();
}

} // namespace graphics
