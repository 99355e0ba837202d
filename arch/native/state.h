#pragma once
// The model of the processor, for the sources that make it up. Nobody else needs this.

#include "arch/native/control.h"
#include "arch/native/processor.h"

#include <array>

namespace arch::native {

// Context::state, the processor's status word. The first two are also the interrupt inputs.
inline constexpr std::uint32_t irq_bit = 1;
inline constexpr std::uint32_t fiq_bit = 2;
inline constexpr std::uint32_t serror_bit = 4;
inline constexpr std::uint32_t exception_bit = 8; ///< not in thread context
inline constexpr std::uint32_t all_masked = irq_bit | fiq_bit | serror_bit;

// Each register or counter access takes 0.25 us, near enough to a real bus; a polling loop sees
// time pass in microseconds.
inline constexpr std::uint64_t access_ticks = 6;
inline constexpr std::uint64_t relax_ticks = 24;

struct GenericTimer {
    std::uint64_t deadline = 0;
    std::uint32_t control = 0;
    bool output = false;

    static constexpr std::uint32_t enable = 1, mask = 2, met = 4;

    bool is_met(std::uint64_t time) const {
        return (control & enable) != 0 && static_cast<std::int64_t>(time - deadline) >= 0;
    }
    bool level(std::uint64_t time) const { return is_met(time) && (control & mask) == 0; }
    std::uint64_t next_event(std::uint64_t time) const {
        return (control & (enable | mask)) == enable && !is_met(time) ? deadline : never;
    }
};

struct Processor {
    std::uint64_t time = 0;
    std::uint64_t next_check = never; ///< nothing changes by itself before
    std::uint32_t state = 0;
    std::uint32_t inputs = 0;
    bool running = false; ///< the firmware, that is: the host otherwise
    Vectors vectors;
    Context* current = nullptr;
    Context boot;     ///< keeps the boot context until a kernel provides a place
    Context firmware; ///< keeps whatever the firmware does while the host has its turn
    Context host;
    Turn turn = Turn::stopped;
    std::uint64_t turn_end = never;
    std::array<GenericTimer, 2> timers;
    std::uint64_t alarm = never; ///< of the surroundings
    Surroundings* surroundings = nullptr;
    void (*entry)(std::uint64_t) = nullptr;
    std::uint64_t argument = 0;
    std::array<char, 1024> last_words = {};
};
extern Processor cpu;

/// Moves the clock on by what the running code has just done. Timers may change their outputs, and
/// the host may get its turn.
void check_time();
inline void spend(std::uint64_t ticks) {
    cpu.time += ticks;
    if (cpu.time >= cpu.next_check) [[unlikely]]
        check_time();
}
void update_timers();

/// Takes every interrupt that is pending and not masked.
void take_pending();
inline void take_interrupts() {
    if ((cpu.inputs & ~cpu.state) != 0) [[unlikely]]
        take_pending();
}

/// From the firmware to the host. Returns when the firmware has its next turn.
void give_turn(Turn why);

/// An access that nothing answers.
[[noreturn]] void bus_fault(std::uintptr_t address, bool write);
/// Memory faults of the firmware come here by themselves once catch_faults() was called.
[[noreturn]] void enter_fault(const Fault& fault);
void catch_faults();

/// Something that only firmware can do was done by the test itself.
[[noreturn]] void fail_without_firmware(const char* what);

} // namespace arch::native
