/*
 * Counts without ticking: each access first calls catch_up(), which adds the events between the
 * last time seen and now. Since a write catches up before it stores, the time already gone is
 * counted under the old settings and the new ones apply from now on. The events, enables, values
 * and overflow flags all live in the register block.
 */
#include "chip/devices/core/performance_monitor.h"

#include <array>

namespace chip {

namespace {

constexpr unsigned counters = 10;
constexpr std::uint32_t enable = 0x08, control = 0x18, low_events = 0x50, high_events = 0x60,
                        overflows = 0xd0, first_value = 0x100;
constexpr std::uint32_t value_of(unsigned counter) { return first_value + 8 * counter; }
constexpr std::uint64_t overflow_bit(unsigned counter) {
    // Counter 0 reports in bit 31, the others in the bit of their own number.
    return 1u << (counter == 0 ? 31 : counter);
}

constexpr auto descriptions = [] {
    std::array<RegisterDescription, counters + 5> all = {{{"enable", enable, 8},
                                                          {"control", control, 8},
                                                          {"events", low_events},
                                                          {"events", high_events},
                                                          {"overflows", overflows}}};
    for (unsigned counter = 0; counter < counters; ++counter)
        all[5 + counter] = {"value", value_of(counter)};
    return all;
}();

} // namespace

PerformanceMonitor::PerformanceMonitor(Clock& clock)
    : clock_(clock), registers_("performance monitor", descriptions) {}

std::uint64_t PerformanceMonitor::read(std::uint64_t offset, unsigned bytes) {
    catch_up();
    return registers_.read(offset, bytes);
}

void PerformanceMonitor::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    catch_up();
    registers_.write(offset, bytes, value);
    // Values lie 8 bytes apart: a write to 0x110 gives 0x10 / 8 = counter 2.
    if (offset >= first_value) // a count that starts anew hasn't overflowed
        registers_[overflows] &= ~overflow_bit(static_cast<unsigned>(offset - first_value) / 8);
}

void PerformanceMonitor::catch_up() {
    const std::uint64_t now = clock_.now();
    for (unsigned counter = 0; now != seen_ && counter < counters; ++counter) {
        if (!runs(counter)) continue;
        std::uint64_t& value = registers_[value_of(counter)];
        // The difference of two totals keeps the rounding from adding up. One tick gives 22
        // cycles, but 24 single ticks still sum to 533, not 24 * 22 = 528.
        value += events_until(counter, now) - events_until(counter, seen_);
        // The sum is held in 64 bits, so a carry out of the lower 32 shows here before it is cut
        // off.
        if (value >> 32 != 0) registers_[overflows] |= overflow_bit(counter);
        value &= 0xffffffff;
    }
    seen_ = now;
}

bool PerformanceMonitor::runs(unsigned counter) {
    // Two bits, eight apart, must both be set. Counter 2 needs bits 10 and 18; counters 8 and 9
    // continue in the upper half, with 40 and 48 for counter 8.
    const std::uint64_t bits = std::uint64_t{0x101} << (counter < 8 ? counter + 8 : counter + 32);
    return (registers_[control] & bits) == bits && (registers_[enable] & 0xff) != 0;
}

std::uint64_t PerformanceMonitor::events_until(unsigned counter, std::uint64_t time) {
    constexpr std::uint64_t processor_mhz = 533, clock_mhz = 24, divider = 64;
    constexpr std::uint8_t cycle = 0x11, bus_cycle = 0x1d;
    const std::uint64_t cycles = time * processor_mhz / clock_mhz;
    // Counter 0 advances once in 64 processor cycles, and counter 1 stands still.
    if (counter < 2) return counter == 0 ? cycles / divider : 0;
    const std::uint64_t events = registers_[high_events] << 32 | registers_[low_events];
    // One byte selects the event for each counter from 2 on: counter 6 shifts by 32 and so takes
    // the lowest byte of the high register. Unknown events count nothing.
    const auto event = static_cast<std::uint8_t>(events >> 8 * (counter - 2));
    return event == cycle ? cycles : event == bus_cycle ? time : 0;
}

} // namespace chip
