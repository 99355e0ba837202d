// What a coprocessor's own processor does between two stretches of firmware.
#include "arch/processor.h"
#include "chip/monitor/core.h"
#include "chip/monitor/semihosting.h"
#include "chip/monitor/world.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

extern "C" {
[[noreturn]] void monitor_enter_guest(chip::monitor::Frame* frame);
[[noreturn]] void monitor_core_main(chip::monitor::Core* core) { core->run(); }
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

enum class Trap : std::uint8_t {
    wait = 0x01,
    data = 0x24,
    instruction = 0x20,
};

} // namespace

/// The syndrome of an access that trapped.
struct Core::Access {
    explicit Access(std::uint64_t syndrome)
        : decoded(syndrome >> 24 & 1), bytes(1u << (syndrome >> 22 & 3)),
          extends(syndrome >> 21 & 1), register_(syndrome >> 16 & 31), wide(syndrome >> 15 & 1),
          writes(syndrome >> 6 & 1), unmapped((syndrome & 0x3c) == 0x04) {}
    bool decoded; ///< the fields above `writes` are valid: one register, no write-back
    unsigned bytes;
    bool extends;
    unsigned register_;
    bool wide;
    bool writes;
    bool unmapped;
};

namespace {

/// A load or store of two 64-bit registers without write-back.
struct PairedAccess {
    explicit PairedAccess(std::uint32_t instruction)
        : matches((instruction & 0xff800000) == 0xa9000000), loads(instruction >> 22 & 1),
          first(instruction & 31), second(instruction >> 10 & 31) {}
    bool matches;
    bool loads;
    unsigned first;
    unsigned second;
};

constexpr unsigned zero_register = 31;
std::uint64_t value(const Frame& frame, unsigned number) {
    return number == zero_register ? 0 : frame.x[number];
}
void assign(Frame& frame, unsigned number, std::uint64_t value) {
    if (number != zero_register) frame.x[number] = value;
}

void skip_instruction() { ARCH_WRITE(elr_el2, ARCH_READ(elr_el2) + 4); }

/// Where an address of the guest lies in the machine's memory; null when it has no translation.
const std::byte* translate(std::uint64_t address) {
    const auto own = ARCH_READ(par_el1); // the guest may be using it
    asm volatile("at s12e1r, %0\n\tisb" ::"r"(address) : "memory");
    const auto result = ARCH_READ(par_el1);
    ARCH_WRITE(par_el1, own);
    if (result & 1) return nullptr;
    return reinterpret_cast<const std::byte*>((result & 0x0000fffffffff000) | (address & 0xfff));
}

std::uint32_t instruction_at(std::uint64_t address) {
    std::uint32_t instruction = 0;
    if (const auto* place = translate(address))
        std::memcpy(&instruction, place, sizeof instruction);
    return instruction;
}

/// After wfi comes a branch to this wfi, or to the barrier before it: see arch::stop().
bool sleeps_in_a_closed_loop() {
    constexpr std::uint32_t back_to_sleep = 0x17ffffff, back_to_barrier = 0x17fffffe;
    const auto next = instruction_at(ARCH_READ(elr_el2) + 4);
    return next == back_to_sleep || next == back_to_barrier;
}

} // namespace

void Core::run() {
    Frame frame{};
    interrupts::initialise(index_);
    translation_.activate();
    ARCH_WRITE(tpidr_el2, reinterpret_cast<std::uint64_t>(this));
    ARCH_WRITE(vpidr_el2, settings_.identification);
    ARCH_WRITE(vmpidr_el2, 1u << 31);
    ARCH_WRITE(cnthctl_el2, 3); // the guest uses its timers by itself
    ARCH_WRITE(cntvoff_el2, 0);
    reset(frame);
    prepare_return(frame);
    monitor_enter_guest(&frame);
}

void Core::reset(Frame& frame) {
    frame = {};
    frame.x[0] = argument_;
    ARCH_WRITE(elr_el2, settings_.memory);
    ARCH_WRITE(spsr_el2, reset_state);
    ARCH_WRITE(sctlr_el1, reset_system_control);
    ARCH_WRITE(cntp_ctl_el0, 0);
    ARCH_WRITE(cntv_ctl_el0, 0);
    asm volatile("tlbi vmalls12e1\n\tic iallu\n\tdsb sy\n\tisb" ::: "memory");
    stopped_ = false;
}

void Core::prepare_return(Frame& frame) {
    if (restart_) {
        reset(frame);
        restart_ = false;
    }
    configure(guest_configuration | (irq_.raised() ? virtual_irq : 0) |
              (fiq_.raised() ? virtual_fiq : 0));
}

void Core::configure(std::uint64_t configuration) {
    if (configuration == configuration_) return;
    configuration_ = configuration;
    ARCH_WRITE(hcr_el2, configuration);
}

void Core::interrupted(Frame& frame) {
    take_interrupts();
    prepare_return(frame);
}

void Core::take_interrupts() {
    for (auto source = interrupts::take(); source != interrupts::Source::none;
         source = interrupts::take()) {
        const auto timer = std::ranges::find(timers_, source, &Timer::source);
        if (timer == timers_.end()) {
            interrupts::finish(source);
            continue;
        }
        timer->due = true;
        world::Turn turn;
        if (timer->line) timer->line->set(true);
    }
}

// The guest changes its timers without the monitor. But a due timer reaches it through a device,
// and so does whatever it needs to hear of the timer again: looking at every exit is enough.
void Core::watch_timers() {
    for (Timer& timer : timers_) {
        if (!timer.due) continue;
        const auto control = timer.source == interrupts::Source::physical_timer
                                 ? ARCH_READ(cntp_ctl_el0)
                                 : ARCH_READ(cntv_ctl_el0);
        if ((control & timer_control) == timer_is_due) continue;
        timer.due = false;
        if (timer.line) timer.line->set(false);
        interrupts::finish(timer.source);
    }
}

void Core::trapped(Frame& frame) {
    switch (static_cast<Trap>(ARCH_READ(esr_el2) >> 26)) {
    case Trap::wait:
        sleep();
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

void Core::sleep() {
    const bool for_good =
        (ARCH_READ(spsr_el2) & all_masked) == all_masked && sleeps_in_a_closed_loop();
    skip_instruction();
    if (for_good) {
        configure(guest_configuration); // a virtual interrupt would end every wfi here
        stopped_ = true;
        world::changed();
    }
    while (!restart_ && (for_good || !(irq_.raised() || fiq_.raised()))) {
        arch::wait_for_interrupt(); // interrupts are masked here: they only end the sleep
        take_interrupts();
    }
}

void Core::reach_device(Frame& frame) {
    const Access access(ARCH_READ(esr_el2));
    {
        const world::Turn turn;
        watch_timers();
        move(frame, access);
    }
    skip_instruction();
    if (access.writes) world::changed(); // what a read changes, the host sees when it looks again
}

void Core::move(Frame& frame, const Access& access) {
    const auto address = ARCH_READ(hpfar_el2) >> 4 << 12 | (ARCH_READ(far_el2) & 0xfff);
    const auto window = std::ranges::find_if(
        windows_, [address](const Window& w) { return address - w.address < w.size; });
    if (!access.unmapped || window == windows_.end())
        fail(frame, access.writes ? "wrote where nothing is" : "read where nothing is");

    Device& device = *window->device;
    const auto offset = address - window->address;
    if (!access.decoded) return move_pair(frame, device, offset);
    const auto unused = 64 - 8 * access.bytes;
    if (access.writes) {
        device.write(offset, access.bytes, value(frame, access.register_) << unused >> unused);
        return;
    }
    auto result = device.read(offset, access.bytes) << unused;
    result = access.extends
                 ? static_cast<std::uint64_t>(static_cast<std::int64_t>(result) >> unused)
                 : result >> unused;
    assign(frame, access.register_, access.wide ? result : static_cast<std::uint32_t>(result));
}

void Core::move_pair(Frame& frame, Device& device, std::uint64_t offset) {
    const PairedAccess pair(instruction_at(ARCH_READ(elr_el2)));
    if (!pair.matches) fail(frame, "reached a device in a way that isn't arch/mmio.h's");
    if (!pair.loads) {
        device.write128(offset, {value(frame, pair.first), value(frame, pair.second)});
        return;
    }
    const auto entry = device.read128(offset);
    assign(frame, pair.first, entry.low);
    assign(frame, pair.second, entry.high);
}

void Core::fail(const Frame& frame, const char* what) {
    std::printf("%s %s\n  pc %#lx  address %#lx (physical page %#lx)  syndrome %#lx  state %#lx\n",
                settings_.name, what, ARCH_READ(elr_el2), ARCH_READ(far_el2),
                ARCH_READ(hpfar_el2) >> 4 << 12, ARCH_READ(esr_el2), ARCH_READ(spsr_el2));
    for (std::size_t i = 0; i < frame.x.size(); ++i)
        std::printf("  x%-2zu %016lx%s", i, frame.x[i], i % 4 == 3 ? "\n" : "");
    std::printf("\n");
    semihosting::exit(1);
}

} // namespace chip::monitor

extern "C" {

using chip::monitor::Core;
using chip::monitor::Frame;

void monitor_guest_trapped(Frame* frame) {
    reinterpret_cast<Core*>(ARCH_READ(tpidr_el2))->trapped(*frame);
}
void monitor_guest_interrupted(Frame* frame) {
    reinterpret_cast<Core*>(ARCH_READ(tpidr_el2))->interrupted(*frame);
}
}
