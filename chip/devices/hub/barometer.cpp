/*
 * Simulates a pressure sensor that is reached through registers. Writing the control register sets
 * an alarm on the clock; when it rings, the surroundings are turned into raw counts by searching
 * the compensation formula backwards, and six data bytes are filled. Reading those bytes clears
 * the pending flag, and report() then works out the level of the ready pin anew. The settings
 * choose one of two layouts, which differ in coefficients, count width and byte order.
 */
#include "chip/devices/hub/barometer.h"

namespace chip::hub {

namespace bmp = bmp284_registers;

namespace {

constexpr std::uint64_t conversion_ticks = 24 * 5000;

/// The count of so many bits at which a monotonic function comes to the wanted value.
template <typename Function>
std::uint32_t count_for(double wanted, unsigned bits, Function value_of) {
    const bool rises = value_of(1u << (bits - 1)) > value_of(0);
    std::uint32_t count = 0;
    // From the top bit down, a bit stays while the value hasn't passed the wanted one. With 3
    // bits, a value of 10n and 45 wanted, 4 stays (40) but 6 and 5 don't (60, 50), so the answer
    // is 4. Wanted values out of range end at 0 or at all ones.
    for (std::uint32_t bit = 1u << (bits - 1); bit != 0; bit >>= 1)
        if ((value_of(count | bit) < wanted) == rises) count |= bit;
    return count;
}

} // namespace

Barometer::Barometer(Clock& clock, const Surroundings& world, Line& ready, const Settings& settings)
    : clock_(clock), world_(world), ready_(ready), settings_(settings) {
    place(bmp::device, std::array{bmp::device_id, bmp::version_id});
    if (!settings.floating_layout) {
        place(bmp::legacy_coefficients, settings.legacy);
        return;
    }
    place(bmp::floating_coefficients, settings.floating);
    at(bmp::revision) = 0x41;
}

std::uint8_t Barometer::fetch(std::uint8_t first, std::size_t index) {
    if ((first | bmp::read_bit) != bmp::data) return at(first + index);
    // Reading any data byte takes the whole sample, so the pin is updated at once.
    has_data_ = false;
    report();
    return data_[index % data_.size()];
}

std::uint64_t Barometer::period() {
    constexpr std::uint64_t milliseconds[] = {40, 100, 200, 300, 500, 1000, 2000, 4000};
    const bool is_fastest = (at(bmp::control) & ~bmp::mode) == 0x28;
    // The top three bits are the index: 0xa0 gives 5, so 1000 ms or 24,000,000 ticks.
    return 24'000 * (is_fastest ? 8 : milliseconds[at(bmp::configuration) >> 5]);
}

void Barometer::store(std::uint8_t address, std::uint8_t value) {
    const std::uint8_t name = address | bmp::read_bit;
    if (name == bmp::configuration && is_measuring()) return;
    at(address) = value;
    if (name == bmp::latch && value == 0) has_data_ = false;
    if (name == bmp::control)
        clock_.set_alarm(*this, next_ = value & bmp::mode ? clock_.now() + conversion_ticks
                                                          : Clock::never);
    report();
}

bmp::Counts Barometer::measure(double time) const {
    const unsigned bits = settings_.floating_layout ? 24 : 20;
    const auto reading = [this](bmp::Counts counts) {
        return settings_.floating_layout ? settings_.floating.compensate(counts)
                                         : settings_.legacy.compensate(counts);
    };
    // The temperature count has to be found first, because the pressure formula depends on it.
    const std::uint32_t warmth = count_for(world_.temperature.at(time), bits, [&](std::uint32_t n) {
        return reading({0, n}).celsius;
    });
    return {count_for(world_.pressure(time), bits,
                      [&](std::uint32_t n) {
                          return reading({n, warmth}).pascal;
                      }),
            warmth};
}

void Barometer::ring() {
    if (next_ > clock_.now()) return;
    const bmp::Counts counts = fixed_counts.value_or(measure(seconds_of(next_)));
    // 24-bit counts go low byte first. 20-bit ones fill three bytes from the top, high byte first:
    // 0x12345 becomes 12 34 50.
    for (std::size_t i = 0; i < data_.size(); ++i) {
        const std::uint32_t count = i < 3 ? counts.pressure : counts.temperature;
        data_[i] = static_cast<std::uint8_t>(
            settings_.floating_layout ? count >> 8 * (i % 3) : count << 4 >> 8 * (2 - i % 3));
    }
    has_data_ = true;
    // Counting on from next_ instead of the present keeps a late alarm from shifting the later
    // samples.
    next_ = (at(bmp::control) & bmp::mode) == bmp::normal ? next_ + period() : Clock::never;
    clock_.set_alarm(*this, next_);
    report();
}

void Barometer::report() {
    const bool is_active = has_data_ && at(bmp::interrupts) == bmp::data_ready;
    ready_.set(is_active != (at(bmp::pin_mode) == bmp::active_low));
}

} // namespace chip::hub
