/*
 * Runs firmware on this process's model of the processor and moves virtual time on while it
 * sleeps. start() switches the model on, and then each pause() either gives the firmware a turn or
 * lets time pass. During a turn the model calls back: read() and write() pass register accesses to
 * the device whose window has the address, alarm() rings what is due, and timer_output() sets the
 * connected line. What the firmware throws is kept until the turn is over.
 */
#include "chip/native/machine.h"

#include <stdexcept>
#include <utility>

namespace chip {

namespace native = arch::native;
using native::Turn;

namespace {

constexpr std::uint64_t ticks(std::chrono::microseconds time) {
    // Divides first, which keeps the product small but is exact only for a counter of whole
    // megahertz. At 24 MHz, 100 microseconds would be 2400 ticks.
    return static_cast<std::uint64_t>(time.count()) * (native::counter_hz / 1'000'000);
}

// While the firmware sleeps the host looks around this often, so that its own time limits and
// pauses end in time.
constexpr std::uint64_t nap = ticks(std::chrono::microseconds(100));
// Hosts wait with time limits of their own, up to some seconds. Beyond that nobody is waiting for a
// reason.
constexpr std::uint64_t patience = ticks(std::chrono::seconds(30));

/// The processor of this process belongs to one machine at a time.
Machine* powered = nullptr;
// Never goes back to false: a new Machine doesn't renew the static data that an earlier start has
// changed.
bool has_booted = false;

} // namespace

Machine::Machine(Firmware firmware, Starts starts)
    : firmware_(std::move(firmware)), starts_(starts) {
    if (std::exchange(powered, this) != nullptr)
        throw std::logic_error(
            "there is one processor in this process, and another machine has it");
}

Machine::~Machine() {
    // Members are destroyed after this body, so the model is off before the windows and the lent
    // memory go.
    native::power_off();
    powered = nullptr;
}

void Machine::attach(std::uint64_t address, std::uint64_t size, Device& device) {
    if (!windows_.add({address, address + size, &device}))
        throw std::logic_error("two devices at one address");
}

SharedMemory Machine::lend(std::size_t size) { return describe(lender_.lend(size), size); }

SharedMemory Machine::share(const SharedMemory& memory) {
    return describe(lender_.share(memory.data, memory.size), memory.size);
}

SharedMemory Machine::describe(const native::Range& range, std::size_t size) {
    // The host sees the size that it asked for, not the rounded one of the range.
    if (range.size() == 0) return {};
    return {native::host_view(range.begin, size), range.begin, size};
}

void Machine::take_back(const SharedMemory& memory) { lender_.take_back(memory.address); }

std::span<std::byte> Machine::memory(std::uint64_t address, std::size_t size) {
    std::byte* const data = native::host_view(address, size);
    return data == nullptr ? std::span<std::byte>{} : std::span(data, size);
}

void Machine::start(std::uint64_t argument) {
    if (has_booted && starts_ == Starts::once)
        throw std::logic_error("a firmware has started in this process before and has used up its "
                               "static data: run each test in a process of its own, as ctest does");
    has_booted = true;
    thrown_ = nullptr;
    native::power_on(
        *this,
        [](std::uint64_t value) {
            // The exception is kept here, so that it doesn't leave through the model's frames, and
            // pause() throws it to the host.
            try {
                powered->firmware_(value);
            } catch (...) {
                powered->thrown_ = std::current_exception();
            }
        },
        argument);
    // Setting a line to the level that it has still calls its pin, which tells the model again
    // after power_on().
    irq_.set(irq_.level); // the devices weren't reset
    fiq_.set(fiq_.level);
    // Neither stopped nor asleep, so the first pause() gives the firmware a turn.
    turn_ = Turn::relaxed;
    started_at_ = nothing_since_ = now();
}

void Machine::run(std::uint64_t argument) {
    start(argument);
    while (!stopped())
        pause();
}

bool Machine::waits() const {
    // A raised line ends a sleep, but not a stop.
    return turn_ == Turn::stopped || (turn_ == Turn::asleep && !irq_.level && !fiq_.level);
}

void Machine::pause() {
    if (now() - started_at_ > ticks(limit_)) give_up("the time limit is over");
    // Time may bring an alarm whose device raises a line. Hence the second look: the firmware then
    // runs in this same pause(). Otherwise the host gets control back after one nap at most.
    if (waits()) let_time_pass();
    if (waits()) return;
    nothing_since_ = now();
    turn_ = native::run();
    // Cleared as it is thrown, so that the host meets it once.
    if (thrown_ != nullptr) std::rethrow_exception(std::exchange(thrown_, nullptr));
}

void Machine::let_time_pass() {
    // An event ahead can still wake a sleeper, so patience starts anew. It can't wake a stopped
    // firmware, so there the 30 seconds of virtual time run on regardless, until a host that keeps
    // waiting is told.
    if (turn_ == Turn::asleep && native::next_event() != native::never)
        nothing_since_ = now();
    else if (now() - nothing_since_ > patience)
        give_up(stopped() ? "the firmware has stopped"
                          : "the firmware sleeps and no timer or device will wake it");
    // With a nap of 100 microseconds, an event 40 ahead is met exactly, and one 250 ahead in steps
    // of 100, 100 and 50.
    native::advance_to(std::min(native::next_event(), now() + nap));
}

void Machine::give_up(const std::string& reason) const {
    std::string text = "the host waits in vain: " + reason;
    if (!stop_text().empty()) text += "; its last words: " + stop_text();
    throw std::runtime_error(text);
}

bool Machine::read(std::uint64_t address, unsigned bytes, Word128& value) {
    const Window* const window = windows_.find(address);
    if (window == nullptr) return false;
    const std::uint64_t offset = address - window->begin;
    // Only an access of 16 bytes uses the whole Word128. Narrower ones travel in `low`.
    if (bytes == sizeof(Word128))
        value = window->device->read128(offset);
    else
        value.low = window->device->read(offset, bytes);
    return true;
}

bool Machine::write(std::uint64_t address, unsigned bytes, Word128 value) {
    const Window* const window = windows_.find(address);
    if (window == nullptr) return false;
    const std::uint64_t offset = address - window->begin;
    if (bytes == sizeof(Word128))
        window->device->write128(offset, value);
    else
        window->device->write(offset, bytes, value.low);
    return true;
}

void Machine::set_alarm(Alarm& alarm, std::uint64_t time) {
    alarms_.set(alarm, time);
    // The model knows a single time, so it needs the earliest one again after every change.
    native::set_alarm(alarms_.next());
}

void Machine::alarm() {
    alarms_.ring(now());
    // Those that rang are over, and their devices may have set new ones.
    native::set_alarm(alarms_.next());
}

void Machine::timer_output(arch::Timer timer, bool level) {
    // A timer that nobody has connected has no line, and its output is ignored.
    Line* const line = timers_[static_cast<std::size_t>(timer)];
    if (line != nullptr) line->set(level);
}

} // namespace chip
