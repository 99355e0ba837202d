/*
 * Turns register contents into LED currents, and those into light for the scene. Both store() and
 * restart() end in follow_registers(), which puts a timestamped State at the front of states_.
 * integral() walks this history backwards over a span of ticks, and charge() and Led::dose()
 * differ in the effect they have it sum. Torch current counts for as long as its state lasts,
 * armed current only during the pulse.
 */
#include "chip/devices/flash/flash_chip.h"

#include <algorithm>

namespace chip {

namespace {

constexpr double ticks_a_second = 24e6;
constexpr std::size_t states_kept = 64;
constexpr std::uint16_t enable_register = 0x01, lm3567_mode = 0x02;

// A current is offset + slope * code, so flash code 127 in the first layout gives 10.9 + 11.725 *
// 127, about 1500 mA. Bit n of warm_outputs stands for output n.
struct Layout {
    unsigned outputs, warm_outputs;
    struct Codes {
        std::uint16_t first;
        double offset, slope; ///< mA
    } flash, torch;
    unsigned code_mask;
    std::uint16_t first_fault, last_fault, revision;
    double time_out; ///< seconds
};
// Indexed by Kind, so the rows must keep the order of that enum.
constexpr Layout layouts[] = {
    {2, 0b10, {0x03, 10.9, 11.725}, {0x05, 0.977, 1.4}, 0x7F, 0x0A, 0x0B, 0x0C, 0.35},
    {4, 0b1100, {0x05, 7.325, 7.8}, {0x09, 0.525, 1.41}, 0xFF, 0x14, 0x16, 0x1B, 0.15},
};
const Layout& layout_of(FlashChip::Kind kind) { return layouts[static_cast<int>(kind)]; }

/// At one metre. An LED is the less efficient the more current it gets: half as efficient at
/// `droop` mA. At 1 A a phone's cool one gives some 300 lm, of which its lens brings two thirds
/// into the 1.1 sr that the wide camera sees: 180 lux.
constexpr struct {
    double kelvin, lux_a_milliampere, droop;
} cool_led = {5000, 0.35, 1050}, warm_led = {2300, 0.24, 630};

} // namespace

FlashChip::FlashChip(Clock& clock, Kind kind, Scene& scene, std::function<Pulse()> pulse)
    : PoweredChip(1), warm_outputs(layout_of(kind).warm_outputs), clock_(clock), kind_(kind),
      scene_(scene), pulse_(std::move(pulse)) {
    scene_.lamps.insert(scene_.lamps.end(), {&cool_, &warm_});
}

// The scene holds plain pointers to two members of this chip, so they must leave its list before
// the members are gone.
FlashChip::~FlashChip() {
    std::erase_if(scene_.lamps, [&](const Lamp* lamp) { return lamp == &cool_ || lamp == &warm_; });
}

void FlashChip::restart() {
    if (kind_ == Kind::lm3567) (*this)[0x00] = 0x80; // not set up
    follow_registers();
}

void FlashChip::store(std::uint16_t address, std::uint8_t value) {
    PoweredChip::store(address, value);
    follow_registers();
}

std::uint8_t FlashChip::fetch(std::uint16_t address) {
    const Layout& layout = layout_of(kind_);
    if (address == layout.revision) return revision;
    const std::uint8_t value = PoweredChip::fetch(address);
    if (address >= layout.first_fault && address <= layout.last_fault) (*this)[address] = 0;
    return value;
}

void FlashChip::set_faults(std::initializer_list<std::uint8_t> flags) {
    std::uint16_t address = layout_of(kind_).first_fault;
    for (const std::uint8_t value : flags)
        (*this)[address++] = value;
}

void FlashChip::follow_registers() {
    const Layout& layout = layout_of(kind_);
    const unsigned enable = number(enable_register);
    State state = {.start = clock_.now()};
    for (unsigned output = 0; output < layout.outputs; ++output) {
        // Two bits for each output: 0b1110 makes output 0 a torch (2) and arms output 1 (3). The
        // lm3566 ignores this and takes one mode for both outputs from the enable register: 0x0B
        // lights both as torches, 0x23 arms both.
        const unsigned mode = number(lm3567_mode) >> 2 * output & 3;
        const bool shines = kind_ == Kind::lm3566 ? (enable & 0x0C) == 0x08 : mode == 2;
        const bool waits = kind_ == Kind::lm3566 ? (enable & 0x2C) == 0x20 : mode == 3;
        if ((enable >> output & 1) == 0 || !(shines || waits)) continue;
        const Layout::Codes& codes = shines ? layout.torch : layout.flash;
        Currents& currents = shines ? state.torch : state.armed;
        (warm_outputs >> output & 1 ? currents.warm : currents.cool) +=
            codes.offset + codes.slope * (number(codes.first + output) & layout.code_mask);
    }
    states_.push_front(state);
    // Time before the oldest state kept adds nothing to an integral.
    if (states_.size() > states_kept) states_.pop_back();
}

double FlashChip::integral(std::uint64_t from, std::uint64_t until, auto effect) const {
    const auto seconds = [](std::uint64_t first, std::uint64_t last) {
        // The ticks are unsigned, so an empty or reversed span must give 0 before the subtraction
        // can wrap.
        return last > first ? static_cast<double>(last - first) / ticks_a_second : 0;
    };
    double sum = 0;
    // Each state lasts until the next newer one starts, hence the shrinking `until`. With states
    // from 100 and 40, the span 50 to 130 takes 30 ticks from the first and 50 from the second,
    // then stops.
    for (const State& state : states_) {
        const std::uint64_t start = std::max(state.start, from);
        sum += effect(state.torch) * seconds(start, until);
        if (const double lit = effect(state.armed); lit != 0) {
            const Pulse pulse = pulse_();
            const auto longest =
                static_cast<std::uint64_t>(layout_of(kind_).time_out * ticks_a_second);
            // The time-out runs from the start of the pulse, even if the chip was armed later.
            sum += lit * seconds(std::max(start, pulse.from),
                                 std::min({until, pulse.until, pulse.from + longest}));
        }
        if (state.start <= from) break;
        until = std::min(until, state.start);
    }
    return sum;
}

FlashChip::Currents FlashChip::charge(std::uint64_t from, std::uint64_t until) const {
    return {integral(from, until, [](const Currents& currents) { return currents.cool; }),
            integral(from, until, [](const Currents& currents) { return currents.warm; })};
}

Lamp::Dose FlashChip::Led::dose(std::uint64_t from, std::uint64_t until) const {
    const auto& led = warm ? warm_led : cool_led;
    // Light doesn't grow in proportion to current, so it must be worked out for each state and
    // can't be had from charge(). No current gives exactly 0, which lets integral() skip the
    // pulse.
    const auto lux = [&](const Currents& currents) {
        const double current = warm ? currents.warm : currents.cool;
        return led.lux_a_milliampere * current / (1 + current / led.droop);
    };
    return {chip.integral(from, until, lux), led.kelvin};
}

} // namespace chip
