/*
 * Simulates the ranging chip through its registers: a write to certain addresses acts at once or
 * starts a scan, whose results appear when the alarm rings. A scan's end time is fixed at its
 * start, but ring() reads the timing, trim and gain registers again when it works out the counts.
 * The surroundings, the cover glass and the noise supply the light. Powering up, a soft reset and
 * a new scan all clear the status, which also releases the active-low interrupt line.
 */
#include "chip/devices/hub/proximity_front_end.h"

#include "alwayson/proximity/detector/attenuation.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace chip::hub {

namespace {

namespace tof = vl62l0;

// All of these are placeholders.
constexpr std::uint8_t tof_revision = 0x14, tof_base_step = 14, tof_usual_trim = 40;
constexpr double tof_usual_megahertz = 13.09;
// The first five groups are whole channels, 31 in all; the last three are attenuated, 7 in all.
constexpr std::uint8_t tof_group_sizes[tof::channel_groups] = {16, 8, 4, 2, 1, 4, 2, 1};
constexpr std::size_t tof_whole_groups = 5;
constexpr double tof_rate_per_lux = 0.02, tof_reference_rate = 15'000;
/// The rate at which a channel, which is blind for a while after each count, loses half of them.
constexpr double tof_half_rate = 20'000;
constexpr std::uint64_t tof_boot_ticks = 24 * 800;

// Each trim step multiplies the frequency by 1 - trim_step, so trim 40 gives 13.09 MHz. describe()
// inverts this.
double trimmed_megahertz(int trim) {
    return tof_usual_megahertz * std::pow(1 - double{tof::trim_step}, trim - tof_usual_trim);
}

/// Attenuated ones, and whole ones.
std::array<std::uint8_t, 2> channels_in(std::uint8_t mask) {
    // The comparison serves as the index: 0 for attenuated, 1 for whole. Mask 0x21 selects groups
    // 0 and 5 and gives {4, 16}.
    std::array<std::uint8_t, 2> counts{};
    for (std::size_t group = 0; group < tof::channel_groups; ++group)
        if (mask >> group & 1) counts[group < tof_whole_groups] += tof_group_sizes[group];
    return counts;
}

} // namespace

// describe() reads settings_, so that member has to stay declared before nvm_. ready_at_ starts at
// 0, so the chip is powered and booted from the beginning.
ProximityFrontEnd::ProximityFrontEnd(Clock& clock, const Surroundings& world, Line& interrupt,
                                     const Settings& settings)
    : SmbusRegisters(1), clock_(clock), world_(world), interrupt_(interrupt), settings_(settings),
      nvm_(settings.nvm.value_or(describe())) {
    reset();
}

ProximityFrontEnd::Nvm ProximityFrontEnd::describe() const {
    namespace at = tof::nvm;
    const std::uint8_t controller = settings_.controller_revision;
    Nvm made{};
    made[at::controller_revision] = controller;
    for (const at::OscillatorChannel& channel : at::channels(controller)) {
        // The nearest whole trim step is stored first, then what it leaves over in
        // ten-thousandths. A ratio of 1.0012 is stored as 12; one of 0.9988 as 244, which is -12
        // in a byte.
        const auto steps = std::lround(std::log(channel.megahertz / tof_usual_megahertz) /
                                       std::log(1 - double{tof::trim_step}));
        made[channel.trim] = static_cast<std::uint8_t>(tof_usual_trim + steps);
        if (channel.fraction != 0)
            made[channel.fraction] = static_cast<std::uint8_t>(std::lround(
                (channel.megahertz / trimmed_megahertz(made[channel.trim]) - 1) * 10'000));
    }
    // Eight counts per delay step above the base: 8 * (24 - 14) = 80.
    made[at::step_count] = 8 * (usual_delay_step - tof_base_step);
    made[at::base_step] = 2 << 6 | tof_base_step;
    made[at::good_channels + 4] = 1 << 6; // the second choice is a bad one
    made[controller >= 39 ? at::channel_count : at::early_channel_count] = 5;
    made[at::distance_offset] =
        static_cast<std::uint8_t>(distance_offset * (controller >= 33 ? 2 : 5));

    constexpr std::string_view alphabet = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
    for (std::size_t bit = 0; bit < 6 * (sizeof serial_number - 1); ++bit) {
        const char character = serial_number[bit / 6];
        const std::size_t code = controller >= 33 ? alphabet.find(character) : character - ' ';
        made[at::serial_number + bit / 8] |= (code >> (5 - bit % 6) & 1) << (7 - bit % 8);
    }
    return made;
}

// --- registers --------------------------------------------------------------------------------

void ProximityFrontEnd::reset() {
    forget();
    clock_.set_alarm(*this, Clock::never);
    set_status(0);
}

void ProximityFrontEnd::set_status(std::uint8_t status) {
    (*this)[tof::interrupt_status] = status;
    interrupt_.set(!(status & tof::has_results));
}

std::uint8_t ProximityFrontEnd::fetch(std::uint16_t address) {
    // Covers both booting and being off, as ready_at_ is Clock::never without power.
    if (clock_.now() < ready_at_) return 0;
    if (address == tof::identity) return tof::identity_value;
    if (address == tof::revision) return tof_revision;
    const std::uint8_t value = SmbusRegisters::fetch(address);
    // Reading the status acknowledges it, so the value is taken before it is cleared.
    if (address == tof::interrupt_status) set_status(0);
    return value;
}

void ProximityFrontEnd::store(std::uint16_t address, std::uint8_t value) {
    // Only a real change of power counts: switching on again during the boot doesn't extend it.
    // Either change sets ready_at_ to a later time, so the write ends at the check below and isn't
    // stored.
    if (address == tof::power_switch && (value == tof::power_on) != is_powered()) {
        ready_at_ = is_powered() ? Clock::never : clock_.now() + tof_boot_ticks;
        reset();
    }
    if (clock_.now() < ready_at_) return;
    // Stored before the commands are looked at, since they read their parameters back from the
    // registers.
    SmbusRegisters::store(address, value);
    const auto is = [&](std::uint16_t number, std::uint8_t wanted) {
        return address == number && value == wanted;
    };

    if (is(tof::soft_reset, 1)) reset();
    if (is(tof::weigh, 1)) latch_weight();
    if (is(tof::command, tof::start_scan)) start_scan();
    if (is(tof::sequencer, tof::run_validation) && settings_.fails_validation)
        set_number(tof::interrupt_status, 2, tof::validation_failed * 0x101);
    // The address counts groups of four bytes, so 3 copies bytes 12 to 15, and the modulo wraps
    // past the end. Without both clock bytes and the oscillator the strobe does nothing.
    if (is(tof::nvm_strobe, 1) && number(tof::nvm_clock, 2) == 0x101 &&
        number(tof::oscillator) == tof::oscillator_on)
        for (unsigned i = 0; i < 4; ++i)
            (*this)[tof::nvm_data + i] = nvm_[(4 * number(tof::nvm_address) + i) % nvm_.size()];
    // The write of the second byte starts the measurement, so the step has to be written first. At
    // 25 degrees the ideal step is 24: a register value of 10 meets the target exactly, and 12
    // exceeds it by 32. The floor of 0 keeps the conversion to unsigned valid.
    if (is(tof::delay_step + 1, tof::measure_delay)) {
        const double beyond = tof_base_step + number(tof::delay_step) - ideal_delay_step();
        set_number(tof::delay_count, 4,
                   static_cast<std::uint32_t>(std::max(tof::delay_target + 16 * beyond, 0.)));
    }
}

void ProximityFrontEnd::latch_weight() {
    const auto [attenuated, whole] = channels_in((*this)[tof::gain_mask]);
    set_number(tof::channel_weight, 2, attenuated << 8 | whole);
}

double ProximityFrontEnd::weight(std::uint8_t gainMask) {
    const auto [attenuated, whole] = channels_in(gainMask);
    return whole + attenuated * double{tof::attenuated_weight};
}

// Moves one step for every 8 degrees, rounded: 24 at 25 degrees, 26 at 41.
double ProximityFrontEnd::ideal_delay_step() const {
    return usual_delay_step +
           std::round((world_.temperature.at(seconds_of(clock_.now())) - 25) / 8);
}

// --- the oscillator ---------------------------------------------------------------------------

double ProximityFrontEnd::megahertz() const {
    return trimmed_megahertz(static_cast<int>(number(tof::trim))) *
           (1 + settings_.oscillator_error);
}

void ProximityFrontEnd::Pulse::set(bool level) {
    const std::uint64_t now = owner.clock_.now();
    // A repeated high level keeps the first rise. A low level takes the time out, so a second low
    // finds none and leaves the count alone.
    const auto began =
        std::exchange(rose_at, level ? std::optional(rose_at.value_or(now)) : std::nullopt);
    const bool counts = owner.number(tof::pulse_enable) == tof::count_pulse &&
                        owner.number(tof::operating_mode) == tof::pulse_mode &&
                        owner.number(tof::pulse_route_a, 2) == 0x101 &&
                        owner.number(tof::oscillator) == tof::oscillator_on && !owner.misses_pulses;
    if (level || !began) return;
    // The settings are judged at the falling edge; if one is wrong the count becomes 0. A pulse of
    // 1 ms at 13.09 MHz counts 13090.
    const double counted = counts ? seconds_of(now - *began) * owner.megahertz() * 1e6 : 0;
    owner.set_number(tof::pulse_count, 2, static_cast<std::uint32_t>(std::lround(counted)));
}

// --- scans ------------------------------------------------------------------------------------

ProximityFrontEnd::Reading ProximityFrontEnd::reading(const Surroundings::Object& object,
                                                      double lux, double time) const {
    constexpr double table_end = 200;
    // Past 200 mm the echo falls further with the square of the distance: at 400 mm it is divided
    // by 4.
    const double distance = object.distance * 1000, beyond = std::max(distance / table_end, 1.);
    const double echo = 100 * object.reflectance *
                        quenti::attenuation(static_cast<float>(distance)) / (beyond * beyond);
    const Echo cover = glass.at(time);
    const double signal = echo + cover.signal, ambient = lux * tof_rate_per_lux;
    // Signal and ambient light share the loss: a total rate of 5000 keeps 1 / 1.25 = 80 percent of
    // each.
    const double counted = 1 / (1 + (signal + ambient) / tof_half_rate);
    return {signal * counted, ambient * counted,
            (echo * distance + cover.signal * cover.distance) / signal - distance_offset};
}

// The first register is an exponent, the second a factor: 3 and 10 give (10 << 3) + 1 = 81.
// Capping the exponent at 12 keeps cycles() - 1 within the three bytes that ring() stores.
std::uint32_t ProximityFrontEnd::cycles() const {
    return (number(tof::timing + 1) << std::min(number(tof::timing), 12u)) + 1;
}

tof::Integration ProximityFrontEnd::integration() const {
    return tof::Integration::of(number(tof::integration) == tof::short_integration);
}

void ProximityFrontEnd::start_scan() {
    set_status(0);
    // No alarm is set, so this command brings neither results nor an interrupt.
    if (loses_scans) return;
    const auto [pulses, ambient_pulses] = integration();
    const double microseconds = 6. * (pulses + ambient_pulses) * cycles() / (64 * megahertz());
    const std::uint64_t end = clock_.now() + static_cast<std::uint64_t>(24 * microseconds);
    scan_ = {seconds_of(clock_.now()), seconds_of(end)};
    clock_.set_alarm(*this, end);
}

void ProximityFrontEnd::ring() {
    // The conditions at the middle of the scan stand for all of it.
    const double time = (scan_.start + scan_.end) / 2;
    Reading found = reading(world_.nearest_object.at(time), world_.light.at(time), time);
    if (projector(scan_)) found = {noise_.between(500, 5000), found.ambient, noise_.between(0, 50)};

    // Microseconds with the emitter, and without it.
    const auto [pulses, ambient_pulses] = integration();
    const double unit = 1 / (64 * megahertz()), all_pulses = double(pulses) * cycles();
    const double lit = unit * 6 * all_pulses, dark = unit * 4 * ambient_pulses * cycles();
    // Dividing by 1000 turns thousands of counts a second into counts a microsecond, to match lit
    // and dark.
    const double gain = weight((*this)[tof::gain_mask]) / 1000 *
                        (1 + tof::gain_per_delay_step * (ideal_delay_step() - usual_delay_step));
    const double signal = found.signal * gain * lit, ambient = found.ambient * gain * dark;
    // The ambient light is taken off the signal, but its shot noise stays.
    const double deviation = std::sqrt(signal + ambient * (lit / dark) * (1 + lit / dark) * 4 / 9);
    // The distance noise follows the signal's relative error: 10,000 counts without ambient light
    // deviate by 100, which gives 1 mm. The floor of 1 avoids dividing by almost nothing.
    const double distance = found.distance + noise_.value(100 * deviation / std::max(signal, 1.));
    const double reference = tof_reference_rate / 1000 * lit, phase = 8 * all_pulses;

    // The first count exceeds the fourth by the light's travel time there and back, in clock
    // units, summed over all pulses.
    const double counts[] = {phase + distance * 2 / tof::light_speed / unit * all_pulses,
                             signal + noise_.value(deviation),
                             ambient + noise_.value(std::sqrt(ambient)),
                             phase,
                             reference + noise_.value(std::sqrt(reference)),
                             0};
    // Adding 0.5 rounds; the clamp stops noise from making a count negative and keeps it within 32
    // bits.
    for (std::uint16_t i = 0; i < std::size(counts); ++i)
        set_number(tof::results + 4 * i, 4,
                   static_cast<std::uint32_t>(std::clamp(counts[i] + 0.5, 0., 4e9)));
    set_number(tof::results + 24, 3, cycles() - 1);
    set_number(tof::results + 27, 3, cycles() - 1);
    latch_weight();
    (*this)[tof::interrupt_status] = tof::scan_done;
    // Comes after the registers are filled and before the line falls, so a listener's changes are
    // in place when the interrupt is seen.
    on_scan(scan_);
    interrupt_.set(false);
}

} // namespace chip::hub
