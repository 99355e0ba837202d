#pragma once
// How the model of a chip drives the processor of this process: power, interrupt inputs, time, and
// turns. The model and the host driver run on the caller's own stack; the firmware runs only inside
// run(), until it waits for others.

#include "arch/mmio.h"
#include "arch/processor.h"

#include <chrono>
#include <cstdint>

namespace arch::native {

/// What the processor meets outside.
class Surroundings {
  public:
    virtual ~Surroundings() = default;
    /// Register accesses at physical addresses, of 1 to 16 bytes. False where no device answers.
    virtual bool read(std::uint64_t address, unsigned bytes, Word128& value) = 0;
    virtual bool write(std::uint64_t address, unsigned bytes, Word128 value) = 0;
    /// The interrupt output of a generic timer has changed.
    virtual void timer_output(Timer timer, bool level) = 0;
    /// The time of set_alarm() has come.
    virtual void alarm() {}
};

inline constexpr std::uint32_t counter_hz = 24'000'000;
inline constexpr std::uint64_t never = ~0ull;

/// Resets the processor and puts it before entry(argument): thread context, all interrupts masked.
/// Memory stays as it is; threads of an earlier run are forgotten. The surroundings must outlive
/// the last run().
void power_on(Surroundings& surroundings, void (*entry)(std::uint64_t), std::uint64_t argument);
/// Forgets the firmware and its surroundings. Needed before the latter go.
void power_off();

/// For a forked process, before anything else: the firmware goes on in both, each with memory of
/// its own. Until this comes back the other process has to stand still.
void go_on_after_fork();

/// Why the firmware has given the others their turn.
enum class Turn : std::uint8_t {
    relaxed, ///< it polls, or has run for a while
    asleep,  ///< it waits for an interrupt and none is pending
    stopped, ///< it will never run again
};
Turn run();

/// Levels of the interrupt inputs.
void set_irq(bool level);
void set_fiq(bool level);

std::uint64_t now();
/// When the surroundings want to be called next; `never` when they don't.
void set_alarm(std::uint64_t time);
/// When the next timer output changes by itself, or the alarm rings; `never` when none will.
std::uint64_t next_event();
/// Moves the clock on while the firmware doesn't run.
void advance_to(std::uint64_t time);

/// Firmware that runs for this long, on this machine's clock, without a single access to a register
/// or the counter is taken to spin for ever, and stops.
void limit_spinning(std::chrono::milliseconds processor_time);

/// The text of the last call of last_words() since the power was switched on.
const char* stop_text();

} // namespace arch::native
