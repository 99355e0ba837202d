/*
 * Keeps a counter without ever ticking it: the count is worked out from the clock when a register
 * is touched or the alarm rings. Reads, writes and the alarm first catch up under the old
 * settings, and only then change registers and update the interrupt and the next alarm. Catching
 * up after a change would count the time gone by at the new rate.
 */
#include "chip/devices/camera/isp_timer.h"

namespace chip {

namespace {

enum : std::size_t { config, control, count, target, enables, status }; // a word each

constexpr std::uint32_t divisor_field = 0xff, reloads = 1 << 8, triggered = 1 << 16;
constexpr std::uint32_t enable = 1, clear = 0x10;
constexpr std::uint32_t target_reached = 0x10;

} // namespace

std::uint64_t IspTimer::read(std::uint64_t offset, unsigned) {
    catch_up();
    update();
    return registers_[offset / 4];
}

void IspTimer::write(std::uint64_t offset, unsigned, std::uint64_t value) {
    catch_up();
    const auto word = static_cast<std::uint32_t>(value);
    switch (offset / 4) {
    case control:
        if (word & clear) registers_[count] = 0;
        registers_[control] = word & ~clear;
        break;
    case status:
        registers_[status] &= ~word;
        break;
    default:
        registers_[offset / 4] = word;
    }
    update();
}

void IspTimer::reset() {
    registers_ = {};
    update();
}

void IspTimer::ring() {
    catch_up();
    update();
}

// The field holds one less than the divisor: 0 counts each tick, 23 counts every 24th.
std::uint64_t IspTimer::ticks_a_count() const { return (registers_[config] & divisor_field) + 1; }

bool IspTimer::runs() const {
    return (registers_[control] & enable) && !(registers_[config] & triggered) &&
           registers_[count] < registers_[target];
}

void IspTimer::catch_up() {
    const std::uint64_t now = clock_.now();
    if (!runs()) {
        counted_until_ = now;
        return;
    }
    const std::uint64_t counts = (now - counted_until_) / ticks_a_count();
    // Only whole counts are used up. With 24 ticks a count and 60 gone by, the count rises by 2
    // and the other 12 ticks stay for next time.
    counted_until_ += counts * ticks_a_count();
    std::uint64_t reached = registers_[count] + counts;
    if (reached >= registers_[target]) {
        registers_[status] |= target_reached;
        // A target of 10 reached with 23 leaves 3 when reloading; otherwise the count stays at 10,
        // which stops the timer. The target can't be 0 here, since runs() needs a count below it.
        reached = registers_[config] & reloads ? reached % registers_[target] : registers_[target];
    }
    registers_[count] = static_cast<std::uint32_t>(reached);
}

void IspTimer::update() {
    interrupt_.set((registers_[status] & registers_[enables]) != 0);
    // Wraps when the count is above the target, but then runs() is false and the value goes
    // unused.
    const std::uint64_t left = registers_[target] - registers_[count];
    clock_.set_alarm(*this, runs() ? counted_until_ + left * ticks_a_count() : Clock::never);
}

} // namespace chip
