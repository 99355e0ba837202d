/*
 * Makes the control processor's power-down wait for the GPU's. The kernel's callback sorts each
 * change of state into coming up or going down. A processor that goes `off` posts an event and
 * blocks on `released`, which the GPU's power-off path signals; that path then blocks on
 * `returned` until the processor is up again. A processor that only goes `asleep` doesn't block,
 * but votes to stay awake when there is work left. Both semaphores have to be initialised before
 * the callback is registered.
 */
#include "graphics/power/local_power.h"

#include "graphics/core/core_bit.h"
#include "graphics/core/event_timer.h"
#include "graphics/core/gpu.h"
#include "graphics/core/mapping.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/recovery/pending_work.h"
#include "graphics/work/work_handlers.h"
#include "kernel/abort.h"
#include "kernel/power/power.h"
#include "kernel/power/power_context.h"
#include "kernel/sync/semaphore.h"

namespace graphics {

namespace {

// The kernel's states.
constexpr std::uint32_t running = 16, asleep = 9, off = 8;

_kor_semaphore released; ///< the GPU is off
_kor_semaphore returned; ///< the processor is back
bool vote_held;          ///< work keeps the processor awake

bool follows_local_power() { return kqoHostConfig.follow_local_power && is_power_managed(); }

/// What the power manager forgets when the processor is off.
void set_up_power_manager() {
    // 3 << 1 is 6, so the mask covers bits 1 and 2, and both are set to 0.
    constexpr std::uint32_t sleep_bits = 3 << 1;
    write(power_manager::control_50, 1, wire::Window::power_manager);
    change(power_manager::control_54, sleep_bits, 0, wire::Window::power_manager);
}

void report(bool up, std::uint32_t state) {
    kqoStatsAdd(Statistics::local_power, up, firmware_time());
    trace(TraceCode::local_power, up, state, power_record().duty_phase, vote_held);
}

void set_awake(bool awake) {
    kqoFirmwareArea->awake = awake;
    arch::barrier();
}

void come_up(std::uint32_t from) {
    reload_time_offset();
    report(true, from);
    // A wake from `asleep` without a held vote may have no purpose. With empty host queues or a
    // failed GPU the vote is false and the function leaves early, so `awake` stays false as
    // go_down() left it.
    if (from == asleep && !vote_held) {
        const bool is_needed = !are_host_queues_empty() && !has_failed();
        _kor_power_vote(is_needed);
        if (!is_needed) return;
    }
    if (from == off) {
        set_power_manager_value();
        set_up_power_manager();
        set_core_bit();
        // kqoReleaseLocalPowerDown() may be blocked on this. The power manager is set up first, so
        // the woken thread finds its registers written.
        KOR_semaphore_signal(&returned);
    }
    vote_held = false;
    kqoProcessMapRequests();
    kqoPostEvent(kqoMainEvents, main_event::all_queues);
    set_awake(true);
}

void wait_for_gpu_to_go_off() {
    kqoPostEvent(kqoMainEvents, main_event::queue_0);
    KOR_semaphore_wait(&released);
    // Whoever signals `released` must have stored state 0 already. kqoPowerOffGPU() does so in
    // switch_off(), before it releases the processor.
    if (power_record().performance_state != 0 && is_power_managed())
        KOR_abort("GPU is Powered On while we are about to Power down Gorrow");
    kqoFirmwareArea->sleep_held_up = 0;
    arch::barrier();
}

void go_down(std::uint32_t to) {
    // After a failure the GPU is off for good: its work isn't waited for, and nobody would say that
    // it is done.
    const bool has_gpu = !has_failed() || power_record().performance_state != 0;
    if (has_gpu && to == off) {
        wait_for_gpu_to_go_off();
    } else if (has_gpu && (has_unfinished_work() ||
                           power_record().duty_phase == wire::DutyPhase::off_requested)) {
        // With `off_requested` the GPU is off only for a phase of its duty cycle and a timer will
        // wake it, so the processor votes to stay although nothing may be unfinished.
        vote_held = true;
        _kor_power_vote(true);
    }
    report(false, to);
    set_awake(false);
}

bool are_data_masters_started() {
    return vertex_record().queues.initialised && pixel_record().queues.initialised &&
           compute_record().queues.initialised && kqoInitRecord->control_channel.queues.initialised;
}

// Handles both directions, despite its name. 16 to 9 goes down and 9 to 16 comes up, while a
// change between 9 and 8 matches neither branch and does nothing more.
void kqoPowerDownGorrow(void*, std::uint32_t previous, std::uint32_t next) {
    if (!are_data_masters_started()) kqoResetDataMasters();
    const auto is_sleep = [](std::uint32_t state) { return state == off || state == asleep; };
    if (is_sleep(previous) && next == running)
        come_up(previous);
    else if (previous == running && is_sleep(next))
        go_down(next);
}

void kqoRemotePowerCallback(void*, std::uint32_t previous, std::uint32_t next) {
    trace(TraceCode::host_power, previous, next);
}

std::uint32_t guard_time() {
    if (const std::uint32_t wanted = kqoHostConfig.guard_time) return wanted;
    return kqoHostConfig.no_power_block ? 400'000 : 40'000;
}

} // namespace

void set_power_manager_value() {
    // Only the low eight bits reach the register: 0x1a5 writes 0xa5. A configured value of 0 means
    // that nothing is written.
    constexpr std::uint64_t byte = 0xff;
    const std::uint64_t value = kqoHostConfig.power_manager_value;
    if (value)
        write(power_manager::control_4500, static_cast<std::uint32_t>(value & byte),
              wire::Window::power_manager);
}

void follow_local_power() {
    if (!follows_local_power()) return;
    KOR_semaphore_init(&released, 0);
    KOR_semaphore_init(&returned, 0);
    vote_held = false;
    set_up_power_manager();
    // Held until the function returns, so both callbacks are registered under one hold of the
    // lock.
    const kor_lock_guard guard(_kor_power.lock);
    KOR_power_register_callback(kqoPowerDownGorrow, nullptr);
    _kor_power_register_host_callback(kqoRemotePowerCallback, nullptr);
}

void kqoReleaseLocalPowerDown() {
    if (!follows_local_power()) return;
    // come_up() signals `returned` after every `off`, even if nobody waited here. Such a leftover
    // would end the wait below too early, so it is taken first, without blocking.
    KOR_semaphore_wait_timeout(&returned, 0); // from a sleep that didn't have to wait
    // KOR_ST_OK is taken to mean that a processor was waiting. With any other result there is no
    // return to wait for, and the guard timer is armed instead.
    if (KOR_semaphore_signal(&released) == KOR_ST_OK) {
        KOR_semaphore_wait(&returned);
        return;
    }
    trace(TraceCode::guard_time_begins);
    kqoPowerGuardTimer.arm(guard_time());
}

void hold_local_power() {
    // Takes back a signal that nobody has used, which would let the next wait pass at once. The
    // zero timeout keeps this from blocking when there is none.
    if (follows_local_power()) KOR_semaphore_wait_timeout(&released, 0);
}

void signal_local_power_release() {
    if (follows_local_power()) KOR_semaphore_signal(&released);
}

} // namespace graphics

void KOR_platform_set_minimum_power_state(std::uint32_t state) {
    using namespace graphics;
    // State 0 sets this bit. State 2 clears it, but only with a non-zero `arm_hb_sleep_count`. Any
    // other state leaves the register as it is.
    constexpr std::uint32_t may_go_off = 1;
    if (window(wire::Window::power_manager) == 0) return;
    if (state == 0)
        change(power_manager::minimum_power, may_go_off, may_go_off, wire::Window::power_manager);
    else if (state == 2 && arm_hb_sleep_count != 0)
        change(power_manager::minimum_power, may_go_off, 0, wire::Window::power_manager);
    else
        return;
    arch::barrier();
}
