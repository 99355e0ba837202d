/*
 * Takes the GPU from off to ready for work in one fixed sequence. The state is marked as on and
 * the power thread is told, then the host's register writes are replayed, followed by the
 * firmware's own registers, address spaces and priorities. Interrupts, sampling and the progress
 * timer come only after that, and compute is released last. A second call while the state is on
 * returns at once.
 */
#include "graphics/power/power_up.h"

#include "graphics/core/event_timer.h"
#include "graphics/core/gpu.h"
#include "graphics/core/host_page.h"
#include "graphics/core/interrupts.h"
#include "graphics/core/register_steps.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/core/translation_cache.h"
#include "graphics/power/register_set_up.h"
#include "graphics/recovery/pending_work.h"
#include "graphics/recovery/progress_check.h"
#include "graphics/recovery/wait_for_idle.h"
#include "graphics/sampling/counters.h"
#include "graphics/sampling/sampler.h"
#include "graphics/sampling/timeline.h"
#include "graphics/work/arbitration.h"
#include "graphics/work/parameter_buffers.h"
#include "graphics/work/priority.h"
#include "graphics/work/scheduler.h"
#include "graphics/work/work_handlers.h"
#include "kernel/abort.h"

namespace graphics {

namespace {

/// One of the host's register writes. False at the end.
bool replay(const wire::SequenceRecord& record) {
    using wire::SequenceRecord;
    // The fields are copied into locals first, so the type that is switched on is also the one
    // named by the abort message.
    const std::uint32_t type = record.type, offset = record.offset;
    const std::uint64_t value = record.value;
    switch (type) {
    case SequenceRecord::end:
        return false;
    case SequenceRecord::write32:
        run(write32(offset, static_cast<std::uint32_t>(value)));
        return true;
    case SequenceRecord::write64:
        run(write64(offset, value));
        return true;
    case SequenceRecord::write64_shifted:
        // The mask keeps the shift within 0 to 63, since shifting a 64-bit value by 64 or more is
        // undefined. A value of 0x12345000 with shift 12 is written as 0x12345; a shift of 64
        // counts as 0.
        run(write64(offset, value >> (record.shift & 63)));
        return true;
    default:
        KOR_abort("KQOAInitSequence unknown seq type %u", type);
    }
}

/// The host knows this GPU better.
void replay_host_sequence() {
    const std::uint64_t physical = kqoInitHeader.init_sequence;
    const HostPage page(physical, kor_mc::direct | kor_mc::read_only);
    if (page.status() != KOR_ST_OK)
        KOR_abort("Unable to register init sequence memory at addr %llX size:%u, status:0x%X",
                  static_cast<unsigned long long>(physical), static_cast<unsigned>(wire::host_page),
                  page.status());
    const auto* const records = page.at<wire::SequenceRecord>(0);
    // The loop ends at the record for which replay() returns false. If the last record that fits
    // still isn't the end, it aborts before reading further: with room for four, that is after
    // index 3.
    for (std::uint32_t i = 0; replay(records[i]); ++i)
        if (i + 1 == wire::most_sequence_records)
            KOR_abort("KQOAInitSequence unknown seq type %u", ~0u); // it goes on behind its page
}

void load_contexts() {
    copy_translation_words();
    // The index is tested before it is lowered, so it runs from the count minus one down to 0
    // without an unsigned wrap; a count of four gives 3, 2, 1, 0.
    for (std::uint32_t context = wire::context_id_count; context-- > 0;)
        load_context(context);
}

void restore_scheduling() {
    for (const DataMaster kind : {DataMaster::vertex, DataMaster::pixel, DataMaster::compute})
        kqoPriorityTableInit(priorities(kind));
    // A stop of compute that is noted in the priorities outlasts the power-off, so new work is
    // held again before anything can start.
    if (priorities(DataMaster::compute).compute_stop) hold_new_work(Scheduler::compute, true);
    if (!are_shares_fixed()) kqoUpdateArbitration();
}

// Sampling by thread doesn't start the counter block here: with the deferred flag it leaves a mark
// for the sampler, without it nothing more is done. Otherwise the block starts right away.
void restart_sampling() {
    const wire::SamplingRecord& sampling = kqoInitRecord->sampling;
    if (!sampling.enabled) return;
    kqoSetUpCounters();
    if (!(sampling.options & wire::sampling_option::by_thread))
        kqoStartCounterBlock();
    else if (sampling.flags & wire::sampling_flag::deferred)
        kqoSampler.deferred_start = true;
}

} // namespace

void KQOAInitSequence() {
    if (kqoPowerState & power_state::on) return;
    reload_time_offset();
    copy_options();
    kqoResetWorkHandlers();
    // This comes before the failure check, so the state stays on even when that check ends the
    // sequence early.
    kqoPowerState = power_state::on;
    // The power thread answers with handle_power_up(), which holds local power and sees to a
    // performance state.
    post(PowerEvent::powered_up);
    if (has_failed()) return; // the host has just stopped it: there is no power
    kqoResetDataMasters();
    forget_parameter_buffers();

    replay_host_sequence();
    kqoFlushGPUCaches();
    set_up_registers();
    load_contexts();
    restore_scheduling();
    // Old events and fault bits are cleared while interrupts are still off; cleared later, they
    // could take a fresh interrupt's mark with them.
    kqoGPUEvents = 0;
    kqoFaultStatus = 0;
    enable_interrupts();
    restart_sampling();
    // The host gives the period in ticks and the timer wants microseconds; the division drops any
    // remainder.
    kqoProgressTimer.arm_periodically(kqoHostConfig.progress_period / ticks_per_microsecond);
    kqoEndIdlePeriods();
    release_compute(); // a short on phase may be over before the first progress check
}

} // namespace graphics
