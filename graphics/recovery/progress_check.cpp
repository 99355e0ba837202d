/*
 * Runs on each tick of the progress timer and hands out whatever is due, from the hang check to
 * the host's tests. A single counter of accepted ticks drives all intervals, so they are measured
 * in ticks and not in time. The regular check first lets held compute work go on, then refreshes
 * priorities, and looks for hangs last. Options are refreshed before any interval is tested, so a
 * change by the host counts from the same tick.
 */
#include "graphics/recovery/progress_check.h"

#include "graphics/core/event_timer.h"
#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/core/translation_cache.h"
#include "graphics/power/idle_time.h"
#include "graphics/recovery/compute_watchdog.h"
#include "graphics/recovery/hang_detection.h"
#include "graphics/recovery/shader_core_dump.h"
#include "graphics/work/arbitration.h"
#include "graphics/work/control_channel.h"
#include "graphics/work/data_master_events.h"
#include "graphics/work/preemption.h"
#include "graphics/work/priority.h"
#include "graphics/work/scheduler.h"
#include "graphics/work/work_handlers.h"

namespace graphics {

namespace {

std::uint32_t checks;

// An interval of 0 switches the job off, and testing it first also prevents a division by zero. An
// interval of 4 is due at checks 4, 8, 12 and so on.
bool every(std::uint32_t interval) { return interval && checks % interval == 0; }

void refresh_priorities() {
    constexpr std::uint32_t leaves = power_state::draining | power_state::going_off;
    // Priorities are left alone while either of these power states is set, even when the host
    // wants them refreshed.
    if (!kqoHostConfig.refresh_priorities || (kqoPowerState & leaves)) return;
    for (const DataMaster kind : {DataMaster::pixel, DataMaster::vertex, DataMaster::compute})
        kqoPriorityTick(priorities(kind), kind);
}

void check_work() {
    // With power management the sampling has its own interval in KQOAcceleratorCheckGPUProgress,
    // so it is done here only without it.
    if (!is_power_managed()) kqoSampleUtilisation();
    release_compute();
    refresh_priorities();
    if (!kqoOptions.share_mode) kqoUpdateArbitrationUsage(false);
    watch_compute();
    if (kqoHostConfig.hang_detection) detect_hangs();
}

// --- what the host can switch on to test the firmware --------------------------------------------

/// Data masters stop now and then, as if somebody more urgent had come.
void stop_for_test() {
    struct Stop {
        DataMaster kind;
        StopReason reason;
    };
    constexpr Stop stops[] = {{DataMaster::vertex, StopReason::vertex},
                              {DataMaster::pixel, StopReason::pixel},
                              {DataMaster::compute, StopReason::compute}};
    // The bit number in the mask is the numeric value of the data master, so one round can stop
    // several of them.
    for (const auto& [kind, reason] : stops)
        if (kqoOptions.stop_test_mask >> static_cast<unsigned>(kind) & 1)
            kqoStopDataMaster(kind, nullptr, reason);
}

void toggle_compute_bit() {
    constexpr Register32 place{0x10910};
    // The record remembers the bit written last: after 0 comes 1, after any other value 0. It is
    // updated together with the register so that the next turn writes the opposite.
    const std::uint32_t bit = compute_record().toggle == 0;
    change(place, 1, bit);
    compute_record().toggle = bit;
}

/// One data master gets more of the GPU than the others, at random.
void shuffle_shares() {
    // Vertex and pixel, in sixteenths: by who is first and who of the others is second.
    constexpr std::uint8_t table[3][2] = {{0x94, 0x92}, {0x29, 0x49}, {0x42, 0x24}};
    const std::uint64_t cycles = gpu_cycles(), mixed = cycles ^ cycles >> 8;
    // The remainder by 3 picks the row and the lowest bit the column. Entry 0x94 gives vertex 9
    // and pixel 4, which leaves 16 - 9 - 4 = 3 for compute; the register then gets 9 << 10 | 4 <<
    // 5 | 3 = 0x2483. A new entry must leave a sum of at most 16 for vertex and pixel, or the
    // subtraction wraps.
    const std::uint8_t shares = table[mixed % 3][mixed & 1];
    const std::uint32_t vertex = shares >> 4, pixel = shares & 0xf;
    change(gpu::shares, 0x7fff, vertex << 10 | pixel << 5 | (16 - vertex - pixel));
}

// The meaning of share_argument depends on the mode: the register value itself for to_be_set, an
// interval in ticks for shuffled.
void test_shares() {
    enum : std::uint32_t { shuffled = 1, to_be_set, set };
    if (kqoOptions.share_mode == to_be_set) {
        write(gpu::shares, kqoOptions.share_argument);
        // The mode moves on in the local options and in the firmware area alike. If only the local
        // one changed, reading the options again could bring to_be_set back and repeat the write.
        kqoOptions.share_mode = set;
        kqoFirmwareArea->options.share_mode = set;
    }
    if (kqoOptions.share_mode == shuffled && every(kqoOptions.share_argument)) shuffle_shares();
}

void run_tests() {
    if (kqoOptions.stop_test_mask && every(kqoOptions.stop_test_interval)) stop_for_test();
    if (every(kqoHostConfig.flush_interval)) {
        // The block ends the lock right after the flush, so the tests below run without it.
        const kor_lock_guard guard(kqoInterruptLock);
        kqoFlushGPUCaches();
    }
    if (every(kqoOptions.compute_toggle_interval)) toggle_compute_bit();
    if (kqoOptions.acknowledge == 1) {
        kqoOptions.acknowledge = 2;
        kqoFirmwareArea->options.acknowledge = 2;
    }
    test_shares();
    if (every(kqoHostConfig.random_state_interval)) post(PowerEvent::random_state);
}

} // namespace

// Each early return leaves compute_stop set, so the next check tries again.
void release_compute() {
    wire::PriorityTable& compute = priorities(DataMaster::compute);
    if (!compute.compute_stop) return;
    constexpr std::uint32_t background = 0xff000000;
    const std::uint32_t stopped = compute.in_flight_classes;
    // Classes 24 to 31 are the background. 0x01000000 is only background, 0x01000001 isn't, and
    // neither is 0: then compute doesn't have to give way to graphics here.
    const bool only_background = (stopped & background) && !(stopped & ~background);
    const bool graphics_is_urgent = ((priorities(DataMaster::vertex).in_flight_classes |
                                      priorities(DataMaster::pixel).in_flight_classes) &
                                     ~background) != 0;
    // Urgent graphics work keeps background compute held, except while vertex work is waiting.
    if (only_background && graphics_is_urgent && !is_vertex_waiting()) return;
    // The word is all that remembers the hold, so the two go together.
    if (!kqoCanStartWork(DataMaster::compute)) return;
    compute.compute_stop = 0;
    trace(TraceCode::compute_held, 2);
    hold_new_work(Scheduler::compute, false);
    post_commands();
}

// After a failure the timer is cancelled for good measure of nothing more to watch. Ticks without
// power or with the timer not armed return before the counter moves, so they don't bring any
// interval closer.
void KQOAcceleratorCheckGPUProgress(std::uint32_t, std::uint32_t*) {
    if (has_failed()) return kqoProgressTimer.cancel();
    if (!(kqoPowerState & power_state::on) || !kqoProgressTimer.is_armed()) return;
    ++checks;
    trace(TraceCode::progress_check_begins);
    refresh_options();
    if (every(kqoOptions.compute_stop_interval)) kqoStopComputeForGraphics();
    if (is_power_managed() && every(kqoHostConfig.utilisation_interval)) kqoSampleUtilisation();
    if (every(kqoHostConfig.check_interval)) check_work();
    run_tests();
    trace(TraceCode::progress_check_ends);
    // A dump request is looked at on every accepted tick, whatever the intervals are.
    if (kqoFirmwareArea->dump_request) dump_shader_cores();
}

} // namespace graphics
