#include "chip/monitor/guest.h"

#include "arch/processor.h"
#include "chip/monitor/access.h"
#include "chip/monitor/address_map.h"
#include "chip/monitor/guest_memory.h"
#include "chip/monitor/processors.h"
#include "chip/monitor/semihosting.h"
#include "chip/monitor/world.h"

#include <algorithm>
#include <cstdio>

extern "C" {
[[noreturn]] void monitor_enter_guest(chip::monitor::Frame* frame); // start.S
}

namespace chip::monitor {

namespace {

// HCR_EL2: a 64-bit guest whose physical addresses are translated, whose interrupts come here and
// whose wfi is ours.
constexpr std::uint64_t guest_configuration = 1u << 31 | 1 << 13 | 1 << 5 | 1 << 4 | 1 << 3 | 1;
constexpr std::uint64_t virtual_irq = 1 << 7;
constexpr std::uint64_t virtual_fiq = 1 << 6;

constexpr std::uint64_t all_masked = 0xf << 6;               // SPSR: D, A, I, F
constexpr std::uint64_t reset_state = all_masked | 5;        // level 1 with its own stack pointer
constexpr std::uint64_t reset_system_control = 0x30d00800;   // translation and caches off
constexpr std::uint64_t timer_is_due = 5, timer_control = 7; // enabled, not masked, deadline passed

/// The emulator lets a busy processor run until some timer is due, and then the next one. Without a
/// timer of the monitor's own, one firmware's long calculation would keep all others waiting.
constexpr std::uint64_t longest_turn = 24 * 250; // counter ticks

enum class Trap : std::uint8_t {
    wait = 0x01,
    instruction = 0x20,
    data = 0x24,
};

void stop_timers() {
    ARCH_WRITE(cntp_ctl_el0, 0);
    ARCH_WRITE(cntv_ctl_el0, 0);
}

void skip_instruction() { ARCH_WRITE(elr_el2, ARCH_READ(elr_el2) + 4); }

/// Everything is masked, and after wfi comes a branch to it or to the barrier before it: see
/// arch::stop(). The processor may be at any of these instructions.
bool has_stopped() {
    constexpr std::uint32_t wfi = 0xd503207f;
    constexpr std::uint32_t back_to_wfi = 0x17ffffff, back_to_barrier = 0x17fffffe;
    if ((ARCH_READ(spsr_el2) & all_masked) != all_masked) return false;
    const auto here = ARCH_READ(elr_el2);
    for (const auto place : {here - 4, here, here + 4}) {
        if (instruction_at(place) != wfi) continue;
        const auto next = instruction_at(place + 4);
        return next == back_to_wfi || next == back_to_barrier;
    }
    return false;
}

} // namespace

// --- the host's part ---

Guest::Guest(const Settings& settings, AddressMap& map)
    : settings_(settings), map_(map), processor_(processors::take()) {}

Guest::~Guest() {
    switch_off();
    processors::give_back(processor_);
}

void Guest::switch_off() {
    if (!is_on_) return;
    call(Call::switch_off);
    while (processors::is_on(processor_))
        world::pause_without_alarms();
    is_on_ = false;
}

void Guest::start(std::uint64_t argument) {
    argument_ = argument;
    if (is_on_) return call(Call::start);
    is_on_ = true;
    stopped_ = false;
    processors::switch_on(processor_, *this);
}

void Guest::show() {
    if (is_on_) call(Call::show);
}

void Guest::look_inside(const std::function<void()>& function) {
    if (!is_on_) return;
    function_ = &function;
    call(Call::look_inside);
}

void Guest::look_after() {
    if (is_on_ && !stopped_ && interrupt_is_pending()) interrupts::wake(processor_);
}

// An emulated processor that waits for its turn inside the firmware would count the model's
// instructions as the firmware's.
void Guest::leave_firmware() {
    if (in_firmware_) interrupts::wake(processor_);
    while (in_firmware_)
        arch::relax();
}

void Guest::go_on() {
    if (waits_out_hold_) interrupts::wake(processor_);
}

void Guest::call(Call what) {
    call_ = what;
    interrupts::wake(processor_);
    while (call_ != Call::none)
        world::pause_without_alarms();
}

void Guest::Input::set(bool level) {
    if (level_.exchange(level) == level) return;
    // On its own processor the firmware sees the change when it goes on; elsewhere it is
    // interrupted.
    const bool here = ARCH_READ(tpidr_el2) == reinterpret_cast<std::uintptr_t>(&guest_);
    if (!here && guest_.is_on_) interrupts::wake(guest_.processor_);
}

// --- the guest's own processor ---

void Guest::run() {
    interrupts::initialise(processor_);
    map_.activate();
    ARCH_WRITE(tpidr_el2, reinterpret_cast<std::uintptr_t>(this));
    ARCH_WRITE(vpidr_el2, settings_.identification);
    ARCH_WRITE(vmpidr_el2, 1u << 31);
    ARCH_WRITE(cnthctl_el2, 3); // the firmware uses its timers by itself
    ARCH_WRITE(cntvoff_el2, 0);
    turn_is_limited_ = false;
    Frame frame;
    reset(frame);
    prepare_return(frame);
    monitor_enter_guest(&frame);
}

void Guest::reset(Frame& frame) {
    frame = {};
    frame.x[0] = argument_;
    ARCH_WRITE(elr_el2, settings_.entry);
    ARCH_WRITE(spsr_el2, reset_state);
    ARCH_WRITE(sctlr_el1, reset_system_control);
    stop_timers();
    asm volatile("tlbi vmalls12e1\n\tic iallu\n\tdsb sy\n\tisb" ::: "memory");
    stopped_ = false;
}

void Guest::trapped(Frame& frame) {
    in_firmware_ = false;
    switch (static_cast<Trap>(ARCH_READ(esr_el2) >> 26)) {
    case Trap::wait:
        sleep(frame);
        break;
    case Trap::data:
        reach_device(frame);
        break;
    case Trap::instruction:
        world::enter();
        fail(frame, "runs where it has no memory");
    default:
        world::enter();
        fail(frame, "did what this processor can't do");
    }
    prepare_return(frame);
}

void Guest::interrupted(Frame& frame) {
    in_firmware_ = false;
    take_interrupts();
    if (interrupt_is_pending() && has_stopped()) stop(frame);
    prepare_return(frame);
}

void Guest::prepare_return(Frame& frame) {
    for (;;) {
        if (call_ != Call::none) answer_call(frame);
        in_firmware_ = true;
        if (!world::time_is_held()) break;
        wait_out_hold();
    }
    world::catch_up();
    configure(guest_configuration | (irq_.raised() ? virtual_irq : 0) |
              (fiq_.raised() ? virtual_fiq : 0));
    if (!turn_is_limited_ && processors::are_shared()) limit_turn();
}

void Guest::limit_turn() {
    turn_is_limited_ = true;
    ARCH_WRITE(cnthp_cval_el2, arch::counter() + ARCH_READ(cntvoff_el2) + longest_turn);
    ARCH_WRITE(cnthp_ctl_el2, 1);
}

void Guest::wait_out_hold() {
    in_firmware_ = false;
    waits_out_hold_ = true;
    configure(guest_configuration); // a virtual interrupt would end every wfi here
    // Whatever ends the wait from now on stays pending, so that neither is missed.
    take_interrupts();
    if (world::time_is_held() && call_ == Call::none) arch::wait_for_interrupt();
    waits_out_hold_ = false;
}

void Guest::answer_call(Frame& frame) {
    const Call what = call_;
    if (what == Call::start) reset(frame);
    if (what == Call::show) {
        const world::Turn turn;
        print(frame, stopped_ ? "has stopped" : "is here");
    }
    if (what == Call::look_inside) {
        const world::Turn turn;
        (*function_)();
    }
    if (what == Call::switch_off) {
        // A timer that is due would keep its line raised for the next firmware.
        stop_timers();
        ARCH_WRITE(cnthp_ctl_el2, 0);
        for (const Timer& timer : timers_)
            if (timer.due) interrupts::finish(timer.source);
    }
    call_ = Call::none;
    if (what == Call::switch_off) processors::switch_off();
}

void Guest::configure(std::uint64_t configuration) {
    if (configuration == configuration_) return;
    configuration_ = configuration;
    ARCH_WRITE(hcr_el2, configuration);
}

void Guest::take_interrupts() {
    for (auto source = interrupts::take(); source != interrupts::Source::none;
         source = interrupts::take()) {
        const auto timer = std::ranges::find(timers_, source, &Timer::source);
        if (timer == timers_.end()) {
            if (source == interrupts::Source::host_timer) {
                ARCH_WRITE(cnthp_ctl_el2, 0);
                turn_is_limited_ = false;
            }
            interrupts::finish(source);
            continue;
        }
        const world::Turn turn;
        timer->due = is_due(*timer); // not if its deadline has passed only during a hold
        if (!timer->due)
            interrupts::finish(source);
        else if (timer->line)
            timer->line->set(true);
    }
}

bool Guest::is_due(const Timer& timer) {
    const auto control = timer.source == interrupts::Source::physical_timer
                             ? ARCH_READ(cntp_ctl_el0)
                             : ARCH_READ(cntv_ctl_el0);
    return (control & timer_control) == timer_is_due;
}

// The firmware changes its timers without the monitor. But a due timer reaches it through a device,
// and so does whatever it needs to hear of the timer again: looking at every access is enough.
void Guest::watch_timers() {
    for (Timer& timer : timers_) {
        if (!timer.due || is_due(timer)) continue;
        timer.due = false;
        if (timer.line) timer.line->set(false);
        interrupts::finish(timer.source);
    }
}

void Guest::sleep(Frame& frame) {
    if (has_stopped()) return stop(frame);
    skip_instruction();
    while (call_ == Call::none && !interrupt_is_pending()) {
        arch::wait_for_interrupt(); // interrupts are masked here: they only end the sleep
        take_interrupts();
    }
}

void Guest::stop(Frame& frame) {
    configure(guest_configuration); // a virtual interrupt would end every wfi here
    stopped_ = true;
    world::changed();
    while (stopped_) {
        arch::wait_for_interrupt();
        take_interrupts();
        if (call_ != Call::none) answer_call(frame);
    }
}

void Guest::reach_device(Frame& frame) {
    const Access access;
    {
        const world::Turn turn;
        watch_timers();
        const Window* const window = map_.device_at(access.address());
        if (!access.reaches_a_device() || window == nullptr)
            fail(frame, access.writes() ? "wrote where nothing is" : "read where nothing is");
        if (!access.perform(frame, *window->device, access.address() - window->begin))
            fail(frame, "reached a device in a way that isn't arch/mmio.h's");
    }
    skip_instruction();
    if (access.writes()) world::changed(); // what a read changes, the host sees when it looks again
}

void Guest::print(const Frame& frame, const char* what) const {
    std::printf("%s %s: pc %#lx, state %#lx\n", settings_.name, what, ARCH_READ(elr_el2),
                ARCH_READ(spsr_el2));
    for (std::size_t i = 0; i < frame.x.size(); ++i)
        std::printf("  x%-2zu %016lx%s", i, frame.x[i], i % 4 == 3 ? "\n" : "");
    std::printf("\n");
}

void Guest::fail(const Frame& frame, const char* what) const {
    print(frame, what);
    std::printf("  address %#lx, physical page %#lx, syndrome %#lx\n", ARCH_READ(far_el2),
                ARCH_READ(hpfar_el2) >> 4 << 12, ARCH_READ(esr_el2));
    semihosting::exit(1);
}

} // namespace chip::monitor

// --- from start.S ---

extern "C" {

using chip::monitor::Frame;
using chip::monitor::Guest;

static Guest& current_guest() { return *reinterpret_cast<Guest*>(ARCH_READ(tpidr_el2)); }

[[noreturn]] void monitor_run_guest(Guest* guest) { guest->run(); }
void monitor_guest_trapped(Frame* frame) { current_guest().trapped(*frame); }
void monitor_guest_interrupted(Frame* frame) { current_guest().interrupted(*frame); }
}
